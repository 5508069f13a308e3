#include "distrib/oborequest.h"

#include "classes/instances/obobjloc.h"
#include "classes/queries/obclassinfo.h"
#include "core/values/otassign.h"
#include "engine/calls/rthost.h"
#include "groups/loading/obcollect.h"
#include "kx_trace.h"

#include <deque>

// --- In the object's session -------------------------------------------------------------------------------

namespace {

// The arguments of a call, with the variables behind those passed by reference.
class ArrivedArguments {
public:
    explicit ArrivedArguments(COB_THIS* ctx) : ctx_(ctx) {}
    ~ArrivedArguments() {
        for (OBDATA& cell : cells) {
            if (cell.is_packet())
                rtReferenceArgFree(ctx_, &cell);
            else
                rtDataFree(ctx_, &cell);
        }
    }

    bool receive(const std::vector<OB_OBJECT_OPERATION::Argument>& arguments) {
        const CollectorPause pause(ctx_);
        cells.resize(arguments.size());
        for (size_t i = 0; i < cells.size(); ++i) {
            if (!receive(arguments[i], &cells[i]))
                return false;
        }
        return true;
    }

    bool send_back(std::vector<OB_OBJECT_OPERATION::Argument>& arguments) const {
        auto variable = variables_.begin();
        for (auto& [value, by_reference] : arguments) {
            if (by_reference && !ob_marshal(ctx_, variable->cell, variable->group, &value))
                return false;
            variable += by_reference;
        }
        return true;
    }

    std::vector<OBDATA> cells;

private:
    bool receive(const OB_OBJECT_OPERATION::Argument& argument, OBDATA* cell) {
        if (uint16_t group; !argument.by_reference)
            return ob_unmarshal(ctx_, argument.value, cell, &group, OB_HOLDER_ROOT);
        ArrivedValue& variable = variables_.emplace_back(ctx_);
        return variable.receive(argument.value) &&
               rtReferenceArgCreate(ctx_, cell, &variable.cell, variable.group);
    }

    COB_THIS* const ctx_;
    std::deque<ArrivedValue> variables_;
};

// A call by slot is one that the compiler has checked.
bool invoke(COB_THIS* ctx, OB_OBJECT* const& object, OB_OBJECT_OPERATION& call) {
    ArrivedArguments arguments(ctx);
    if (!arguments.receive(call.arguments) || !object)
        return false;
    const auto count = static_cast<uint32_t>(arguments.cells.size());
    OBDATA* cells = arguments.cells.data();
    ctx->call_return = nullptr;
    const int32_t status =
        call.member == OB_BY_NAME
            ? ob_invoke_checked(ctx, object, OB_BY_NAME, call.name.c_str(), call.event, count, cells, nullptr)
            : object->invokeStatic(nullptr, call.member, count, cells, nullptr);
    if (status < 0) {
        call.refusal = status == KX_FAIL || ctx->stop ? KX_OK : status; // those are no fault of the call
        return false;
    }
    uint16_t group;
    const OB_VALUE_SLOT* result = ot_take_return_val(ctx, &group);
    const bool sent =
        !result || result->node.type == OB_VOID || ob_marshal(ctx, result->node, group, &call.result);
    rtReturnValFree(ctx);
    return sent && arguments.send_back(call.arguments);
}

bool set_property(COB_THIS* ctx, OB_OBJECT* const& object, const OB_OBJECT_OPERATION& operation) {
    const CollectorPause pause(ctx);
    ArrivedValue value(ctx);
    if (!value.receive(operation.arguments.front().value) || !object)
        return false;
    if (!operation.item)
        return object->setProperty(operation.member, &value.cell) >= 0;
    const uint32_t group = ob_key_group(ob_get_obinst_class_hndl(ctx, object));
    OBDATA* element = ot_get_field_item_lv(ctx, object, operation.member, *operation.item);
    return element && object && ot_set_lvalue(ctx, group, element, &value.cell, false);
}

// The object is given by its holder, since scripts may destroy it meanwhile.
bool perform_on(COB_THIS* ctx, OB_OBJECT* const& object, OB_OBJECT_OPERATION& operation) {
    if (operation.kind == OB_OBJECT_OPERATION::DESTROY)
        return !object || ob_destroy_rtinst(ctx, object);
    if (!object) {
        operation.refusal = KX_BAD_POINTER;
        return false;
    }
    if (operation.kind == OB_OBJECT_OPERATION::INVOKE)
        return invoke(ctx, object, operation);
    if (operation.kind == OB_OBJECT_OPERATION::SET_PROPERTY)
        return set_property(ctx, object, operation);
    OBDATA field;
    return object->getProperty(operation.member, &field) >= 0 &&
           ob_marshal(ctx, field, ob_key_group(ob_get_obinst_class_hndl(ctx, object)), &operation.result);
}

void take_error(COB_THIS* ctx, OB_OBJECT_OPERATION& operation) {
    if (!ctx->pending_exception)
        return;
    OB_OBJECT_OPERATION::Error& error = operation.error.emplace();
    if (const char16_t* name = nullptr; ctx->pending_exception->getClassName(&name) >= 0 && name)
        error.class_name = name;
    if (rt_pending_error(ctx) == RT_NO_RUNTIME_ERROR &&
        !ob_marshal_copy(ctx, ctx->pending_exception, &error.copy))
        error.copy = {};
    rt_take_pending_error(ctx, &error.record);
    error.record.context = nullptr;
    kx_trace(ctx, OB_TRACE_ERRORS, u"%s\n", error.record.text.c_str());
}

// What the scripts leave uncaught is the caller's affair, and doesn't end this session.
int32_t perform(COB_THIS* ctx, OB_OBJECT_OPERATION& operation) {
    OB_LOCAL_SESSION& session = *operation.target->session;
    RT_HOST_FRAME frame;
    rt_host_call_begin(ctx, &frame);
    const uint32_t errors_to_caller = std::exchange(ctx->errors_to_caller, 1);
    const uint32_t unattended = std::exchange(ctx->unattended, 1);
    const bool done = perform_on(ctx, session.findObject(operation.target->id), operation);
    take_error(ctx, operation);
    ctx->errors_to_caller = errors_to_caller;
    ctx->unattended = unattended;
    rt_host_call_end(ctx, &frame);
    session.checkPrincipal();
    return done || operation.error || operation.refusal ? KX_OK : KX_FAIL;
}

class SentOperation final : public OB_LOCAL_REQUEST {
public:
    explicit SentOperation(OB_OBJECT_OPERATION operation) : operation(std::move(operation)) {}
    OB_OBJECT_OPERATION operation;

private:
    int32_t serve(COB_THIS* ctx) override { return perform(ctx, operation); }
};

class PostedOperation final : public OB_REQUEST {
public:
    explicit PostedOperation(OB_OBJECT_OPERATION operation)
        : OB_REQUEST(REMOTE), operation_(std::move(operation)) {}
    int32_t execute(COB_THIS* ctx) override { return perform(ctx, operation_); }

private:
    OB_OBJECT_OPERATION operation_;
};

} // namespace

// --- In the caller's ---------------------------------------------------------------------------------------

int32_t ob_send_operation(COB_THIS* ctx, OB_OBJECT_OPERATION* operation) {
    const Counted<OB_LOCAL_SESSION> session = operation->target->session;
    const Counted request(new SentOperation(std::move(*operation)));
    const int32_t result = request->exchange(ctx, session->queue());
    if (result >= 0)
        *operation = std::move(request->operation);
    return result;
}

int32_t ob_post_operation(OB_OBJECT_OPERATION operation) {
    const Counted<OB_LOCAL_SESSION> session = operation.target->session;
    return session->queue().add(new PostedOperation(std::move(operation)));
}
