// How a dispatcher calls methods, and reads and writes properties.
#include "core/arrays/obarray.h"
#include "engine/calls/fncall.h"
#include "numbers/texts.h"
#include "ole/client/kxoledispatcher.h"
#include "ole/floor/kxoleservices.h"
#include "shr/text/shr_text.h"

#include <functional>
#include <memory_resource>
#include <ranges>

using Action = enums::exceptionaction;

namespace {

// The arguments of one call, added in their order. The server gets variants that own nothing; a reference
// among them points at the value that is kept here.
class Arguments {
public:
    explicit Arguments(size_t count) : values_(count, &memory_), passed_(count, &memory_) {}

    ComValue& operator[](size_t position) { return values_[position]; }
    bool is_reference(size_t position) const { return passed_.rbegin()[position].type & VT_BYREF; }

    void pass(size_t position, KXOLE_PASSING passing = KXOLE_PASSING::Value) {
        ComVariant& value = values_[position];
        const uint16_t type = passing == KXOLE_PASSING::VariantReference ? VT_VARIANT : value.type;
        void* place = com_type_size(type) == sizeof value ? static_cast<void*>(&value) : &value.ui8;
        passed_.rbegin()[position] =
            passing == KXOLE_PASSING::Value ? value : com_variant_reference(type, place);
    }
    void pass_indexes(std::span<const int32_t> indexes) {
        for (size_t position = 0; position < indexes.size(); ++position) {
            values_[position] = ComValue(com_variant(indexes[position]));
            pass(position);
        }
    }

    std::span<ComVariant> passed() { return passed_; }

private:
    std::byte room_[256];
    std::pmr::monotonic_buffer_resource memory_{room_, sizeof room_};
    std::pmr::vector<ComValue> values_;
    std::pmr::vector<ComVariant> passed_;
};

bool is_marker(const OBDATA* argument) {
    return argument->type == type_id(enums::olecallkind{}) && !argument->is_array();
}

bool is_type_failure(int32_t status) {
    return status == DISP_E_TYPEMISMATCH || status == DISP_E_BADVARTYPE || status == DISP_E_OVERFLOW;
}

bool is_count_failure(int32_t status) {
    return status == DISP_E_BADPARAMCOUNT || status == DISP_E_PARAMNOTOPTIONAL;
}

int32_t repeat(ComException* last, const auto& attempt) {
    const KXOLE_KEPT_BINDING binding;
    std::optional<int32_t> code;
    while (!code) {
        com_exception_clear(last);
        code = attempt();
    }
    return *code;
}

} // namespace

// One use of a member, which may take several forms until the server accepts one.
class KXOLEDISPATCHER::Invocation {
public:
    Invocation(KXOLEDISPATCHER& dispatcher, COB_THIS* ctx, int32_t id, std::span<ComVariant> arguments)
        : answer(ctx), dispatcher_(dispatcher), object_(dispatcher.dispatch_), id_(id),
          arguments_(arguments) {}
    ~Invocation() { com_exception_clear(&exception_); }

    void invoke(uint16_t flags, bool wants_result) {
        com_exception_clear(&exception_);
        result = ComValue();
        com_set_error(nullptr); // It may be of an earlier call that has succeeded all the same.
        int32_t put = DISPID_PROPERTYPUT;
        uint32_t bad_argument = 0;
        ComCall call = {arguments_.data(), &put, static_cast<uint32_t>(arguments_.size()),
                        (flags & (DISPATCH_PROPERTYPUT | DISPATCH_PROPERTYPUTREF)) != 0};
        status = OLE_E_NOTRUNNING;
        const auto body = [&] {
            status = object_->Invoke(id_, IID_NULL, dispatcher_.locale_, flags | dispatcher_.own_flag(),
                                     &call, wants_result ? &result : nullptr, &exception_, &bad_argument);
            if (status == DISP_E_EXCEPTION && exception_.fill)
                exception_.fill(&exception_);
        };
        if (!object_ || !os_run_guarded(body))
            return;
        // What a server has written before it crashed can't be trusted, not even to be freed.
        std::ignore = result.release();
        exception_ = {.code = UINT16_MAX, .scode = E_UNEXPECTED};
        status = DISP_E_EXCEPTION;
    }

    // Another form is tried only when nothing can have run. Of two refusals the more telling one stands.
    void invoke_if_refused(uint16_t flags, bool wants_result) {
        const int32_t first = status;
        if (!is_refused())
            return;
        invoke(flags, wants_result);
        if (is_refused() && first != DISP_E_MEMBERNOTFOUND)
            status = first;
    }

    // There is a server that answers so when a method without a result is asked for one.
    bool has_refused_result() const {
        constexpr uint16_t NO_RESULT = 5007;
        return status == DISP_E_EXCEPTION && exception_.code == NO_RESULT &&
               shr_names_equal(com_text_view(exception_.source), kx_message(texts::ole_resultless_source));
    }

    // What is to come of the call. A success has nothing that would have to be ignored.
    std::optional<Action> conclude() {
        if (status >= 0)
            return std::nullopt;
        if (status == DISP_E_EXCEPTION)
            dispatcher_.FireExternalException(exception_, &answer);
        else if (const auto error = com_take_error(); error && com_query<ISupportErrorInfo>(object_.get()))
            com_exception_fill(&exception_, *error);
        std::swap(dispatcher_.exception_, exception_);
        return answer.action();
    }

    int32_t status = S_OK;
    ComValue result;
    KXROI_ANSWER answer;

private:
    bool is_refused() const {
        return status == DISP_E_MEMBERNOTFOUND || status == DISP_E_PARAMNOTFOUND ||
               status == DISP_E_TYPEMISMATCH || is_count_failure(status);
    }

    KXOLEDISPATCHER& dispatcher_;
    const Counted<IDispatch> object_;
    const int32_t id_;
    const std::span<ComVariant> arguments_;
    ComException exception_;
};

// --- Methods -----------------------------------------------------------------------------------------------

int32_t KXOLEDISPATCHER::CallMethod(const KXROI_DISPATCHCALL& request) {
    return repeat(&exception_, [&] { return try_call(request); });
}

std::optional<int32_t> KXOLEDISPATCHER::try_call(const KXROI_DISPATCHCALL& request) {
    COB_THIS* ctx = request.ctx;
    Member member;
    if (!Connection())
        return roi::not_connected;
    if (!request.name)
        return roi::no_method_name;
    if (LookupName(request.name, &member) < 0)
        return roi::method_not_found;
    if (request.count > (request.arguments ? request.arguments->used() : 0))
        return roi::argument_not_passable;

    const auto cells = std::views::iota(0u, request.count) | std::views::transform([&](uint32_t at) {
                           return ob_narray_cell(request.arguments, at);
                       });
    const size_t count = request.count - std::ranges::count_if(cells, is_marker);
    auto given = cells | std::views::filter(std::not_fn(is_marker));
    const bool is_described = member.parameters && member.parameters->size() == count;
    Arguments arguments(count);
    for (size_t position = 0; const OBDATA* cell : given) {
        const KXOLE_PARAMETER parameter =
            is_described ? (*member.parameters)[position] : KXOLE_PARAMETER{.keeps_unsigned = is_own_};
        KXOLE_PASSING passing;
        if (KXOLE_ObDataToTypedVariant(ctx, cell, &arguments[position], parameter, &passing))
            return roi::argument_not_passable;
        arguments.pass(position++, passing);
    }

    bool wants_result = count == request.count;
    Invocation call(*this, ctx, member.id, arguments.passed());
    call.invoke(DISPATCH_METHOD, wants_result);
    if (wants_result && call.has_refused_result()) {
        wants_result = false;
        call.invoke(DISPATCH_METHOD, false);
    }
    if (wants_result)
        call.invoke_if_refused(DISPATCH_METHOD | DISPATCH_PROPERTYGET, true);
    if (count)
        call.invoke_if_refused(DISPATCH_PROPERTYPUT, wants_result);

    const std::optional<Action> action = call.conclude();
    if (action == Action::exceptionretry)
        return std::nullopt;
    if (action == Action::exceptionfail)
        return is_type_failure(call.status)    ? roi::argument_type
               : is_count_failure(call.status) ? roi::argument_count
                                               : roi::call_failed;

    // A variable that can't hold its new value keeps the old one.
    for (size_t position = 0; const OBDATA* cell : given) {
        if (arguments.is_reference(position))
            KXOLE_CopyBackReferenceArgument(ctx, arguments[position], *cell);
        ++position;
    }
    if (!wants_result)
        fn_return(ctx, int16_t{0}, true);
    else if (action == Action::exceptionsubstitutereturnvalue)
        call.answer.return_value();
    else if (action)
        ot_set_return_null(ctx, OB_ANY);
    else
        return KXOLE_VariantToReturnValue(ctx, call.result, *this, is_own_);
    return 0;
}

// --- Properties --------------------------------------------------------------------------------------------

int32_t KXOLEDISPATCHER::GetProperty(const KXROI_DISPATCHPROP& request) {
    return repeat(&exception_, [&] { return try_get(request); });
}

std::optional<int32_t> KXOLEDISPATCHER::try_get(const KXROI_DISPATCHPROP& request) {
    Member member;
    if (!Connection())
        return roi::not_connected;
    if (!request.name)
        return roi::no_get_name;
    // Some servers tell the id although they miss their type library.
    if (const int32_t found = LookupName(request.name, &member);
        found < 0 && found != TYPE_E_LIBNOTREGISTERED)
        return roi::get_not_found;

    Arguments arguments(request.indexes.size());
    arguments.pass_indexes(request.indexes);
    Invocation call(*this, request.ctx, member.id, arguments.passed());
    call.invoke(DISPATCH_METHOD | DISPATCH_PROPERTYGET, true);

    const std::optional<Action> action = call.conclude();
    if (action == Action::exceptionretry)
        return std::nullopt;
    if (action == Action::exceptionfail)
        return is_count_failure(call.status) ? roi::get_index_count : roi::get_failed;
    if (action != Action::exceptionsubstitutereturnvalue)
        return KXOLE_VariantToReturnValue(request.ctx, call.result, *this, is_own_);
    call.answer.return_value();
    return 0;
}

int32_t KXOLEDISPATCHER::SetProperty(const KXROI_DISPATCHPROP& request) {
    return repeat(&exception_, [&] { return try_set(request); });
}

std::optional<int32_t> KXOLEDISPATCHER::try_set(const KXROI_DISPATCHPROP& request) {
    Member member;
    if (!Connection())
        return roi::not_connected;
    if (!request.name)
        return roi::no_put_name;
    if (LookupName(request.name, &member) < 0)
        return roi::put_not_found;

    const size_t last = request.indexes.size();
    Arguments arguments(last + 1);
    arguments.pass_indexes(request.indexes);
    // The server changes the value to its property's type, but can't know that a number was unsigned.
    const uint16_t type = FnValue(request.ctx, request.value).type();
    const bool is_unsigned = type == OB_UINT || type == OB_ULONG;
    KXOLE_PASSING passing;
    if (const int32_t code = KXOLE_ObDataToTypedVariant(
            request.ctx, request.value, &arguments[last],
            {is_unsigned ? member.property_type : uint16_t{VT_VARIANT}, false, is_own_}, &passing))
        return code;
    arguments.pass(last);
    const bool is_object = arguments[last].type == VT_DISPATCH;
    Invocation call(*this, request.ctx, member.id, arguments.passed());
    call.invoke(is_object ? DISPATCH_PROPERTYPUTREF : DISPATCH_PROPERTYPUT, false);
    if (is_object && call.status < 0)
        call.invoke(DISPATCH_PROPERTYPUT, false);

    const std::optional<Action> action = call.conclude();
    if (action == Action::exceptionretry)
        return std::nullopt;
    if (action != Action::exceptionfail)
        return 0;
    return is_type_failure(call.status)    ? roi::put_type
           : is_count_failure(call.status) ? roi::put_index_count
                                           : roi::put_failed;
}
