#include "distrib/protocol/dkxweb.h"

#include "classes/calls/obsearch.h"
#include "classes/instances/obobjloc.h"
#include "core/arrays/obarray.h"
#include "core/arrays/otarray.h"
#include "core/values/otassign.h"
#include "distrib/oborequest.h"
#include "distrib/protocol/dkxservice.h"
#include "distrib/protocol/dkxvalues.h"
#include "engine/calls/fncall.h"
#include "engine/calls/rthost.h"
#include "groups/loading/obgrptab.h"
#include "h/rtdb.h"
#include "shr/text/shr_text.h"
#include "shr/values/shr_scan.h"

#include <map>

namespace {

// --- Arguments ---------------------------------------------------------------------------------------------

using DKX_WEB_ARG = std::vector<std::u16string>; // a value for each time that its name has come

class DKX_WEB_ARGLIST {
public:
    // Values may be passwords or cookies, so the journal tells only their lengths.
    void read(SMI_MESSAGE_ITER& body, SMI_JOURNAL& journal, uint32_t heading) {
        uint32_t left = body.readULong();
        journal.printMessage(SMI_JOURNAL_WEB, heading, left);
        for (; left && body.status() >= 0; --left) {
            const std::optional<std::u16string> name = body.readString();
            const std::optional<std::u16string> value = body.readString();
            if (journal.isOn(SMI_JOURNAL_WEB))
                journal.printMessage(
                    SMI_JOURNAL_WEB, errors::journal_web_argument, name ? name->c_str() : u"<noName>",
                    value ? shr_format(u"<%u characters>", value->size()).c_str() : u"<null>");
            add(name.value_or(u""), value.value_or(u""));
        }
    }

    bool isPositional() const { return is_positional_; }
    const DKX_WEB_ARG* at(size_t position) const {
        return position < parameters_.size() ? &parameters_[position] : nullptr;
    }
    const DKX_WEB_ARG* find(const char16_t* name) const {
        const auto found = name ? positions_.find(name) : positions_.end();
        return found == positions_.end() ? nullptr : at(found->second);
    }

private:
    struct IgnoringCase {
        bool operator()(const std::u16string& a, const std::u16string& b) const {
            return shr_compare_lowered(a.c_str(), b.c_str()) < 0;
        }
    };

    void add(const std::u16string& name, std::u16string value) {
        is_positional_ |= name.empty();
        const size_t next = parameters_.size();
        const size_t position = name.empty() ? next : positions_.emplace(name, next).first->second;
        (position == next ? parameters_.emplace_back() : parameters_[position]).push_back(std::move(value));
    }

    bool is_positional_ = false; // some parameter has no name
    std::vector<DKX_WEB_ARG> parameters_;
    std::map<std::u16string, size_t, IgnoringCase> positions_;
};

// Nothing for a text that is no value of the type. An empty one is null.
std::optional<OB_MARSHALED> dkx_web_text_to_value(const std::u16string& text, uint16_t type) {
    const auto of = [type](const auto& data) {
        return dkx_data_value(type, &data, sizeof data);
    };
    const auto moment = [&](ShrMomentKind kind) {
        const std::optional<ShrDateTime> parsed = shr_datetime_parse(text, kind);
        return parsed ? std::optional(of(*parsed)) : std::nullopt;
    };
    if (text.empty())
        return dkx_null_value(OB_STRING);
    switch (type) {
    case OB_STRING:
    case OB_ANY: return dkx_text_value(text);
    case OB_CHAR: return dkx_word_value(type, text.front());
    case OB_BINARY:
        return dkx_blob_value(
            {reinterpret_cast<const uint8_t*>(text.data()), text.size() * sizeof(char16_t)});
    case OB_DATE: return moment(SHR_DATE);
    case OB_TIME: return moment(SHR_TIME);
    case OB_DATETIME: return moment(SHR_DATETIME);
    }

    if (!shr_is_number_text(text))
        return std::nullopt;
    const int64_t whole = shr_text_to_longlong(text);
    switch (type) {
    case OB_BOOL: return dkx_word_value(type, whole != 0);
    case OB_INT:
    case OB_UINT: return dkx_word_value(type, static_cast<uint16_t>(whole));
    case OB_LONG:
    case OB_ULONG: return dkx_word_value(type, static_cast<uint32_t>(whole));
    case OB_FLOAT:
        return dkx_word_value(type, std::bit_cast<uint32_t>(static_cast<float>(shr_text_to_double(text))));
    case OB_DOUBLE: return of(shr_text_to_double(text));
    case OB_DEC:
        if (ShrDecimal number; shr_dec_from_text(&number, text.c_str()))
            return of(number);
    }
    return std::nullopt;
}

// The arguments for one call of a method.
class BoundArguments {
public:
    BoundArguments(COB_THIS* ctx, const RT_ROUTINE_INFO& method)
        : cells(static_cast<size_t>(method.argument_count)), ctx_(ctx), method_(method),
          next_bounds_(method.array_bounds) {}
    ~BoundArguments() {
        for (OBDATA& cell : cells)
            rtDataFree(ctx_, &cell);
    }

    bool bind(const DKX_WEB_ARGLIST& user, const DKX_WEB_ARGLIST& gateway) {
        for (size_t i = 0, position = 0; i < cells.size(); ++i) {
            const char16_t* name = method_.argument_names[i];
            const DKX_WEB_ARG* given = gateway.find(name);
            if (!given)
                given = user.isPositional() ? user.at(position++) : user.find(name);
            if (!bind_argument(method_.arguments[i], given ? *given : DKX_WEB_ARG(), &cells[i]))
                return false;
        }
        return true;
    }

    std::vector<OBDATA> cells;

private:
    bool bind_argument(const OBDATA& parameter, const DKX_WEB_ARG& given, OBDATA* cell) {
        if (parameter.is_packet())
            return false;
        if (!parameter.is_array())
            return bind_value(given.empty() ? u"" : given.front(), parameter.type, cell);
        const OB_ARRAYDEF* bounds = *next_bounds_++;
        *cell = ob_node(nullptr, OB_NEW_ARRAY, parameter.type);
        cell->array =
            bounds ? ob_init_array(ctx_, bounds, ob_group_data(ctx_, method_.group), parameter.type, true)
                   : ot_array_create_unbounded(ctx_, ob_class_key(method_.group, parameter.type), 0);
        for (uint32_t i = 0; cell->array && i < given.size(); ++i) {
            if (cell->array->kind != OB_NARRAY_DYNAMIC && i >= cell->array->used())
                break;
            ArrivedValue value(ctx_);
            OBDATA* element = ot_array_index(ctx_, cell->array, i);
            if (!element || !bind_value(given[i], parameter.type, &value.cell) ||
                !ot_set_lvalue(ctx_, method_.group, element, &value.cell, false))
                return false;
        }
        return cell->array;
    }

    bool bind_value(const std::u16string& text, uint16_t type, OBDATA* cell) {
        const std::optional<OB_MARSHALED> value = dkx_web_text_to_value(text, type);
        SMI_ERROR fault;
        uint16_t group;
        return value && ob_unmarshal({ctx_, &fault}, *value, {ob_class_key(method_.group, type)}, cell,
                                     &group, OB_HOLDER_ROOT);
    }

    COB_THIS* const ctx_;
    const RT_ROUTINE_INFO& method_;
    const OB_ARRAYDEF* const* next_bounds_;
};

// --- The request -------------------------------------------------------------------------------------------

enum ReplyKind : uint8_t { STRING_REPLY = 0xF0, BLOB_REPLY = 0xF1, ERROR_REPLY = 0xF2 };

class WebRequest final : public OB_REQUEST {
public:
    WebRequest(SMI_ICONNECTION& link, uint32_t answered)
        : OB_REQUEST(REMOTE), link_(&link), answered_(answered) {}

    bool read(SMI_MESSAGE_ITER& body) {
        class_name_ = dkx_read_text(body);
        method_name_ = dkx_read_text(body);
        journal(errors::journal_web_request, class_name_.c_str(), method_name_.c_str());
        user_.read(body, link_->getJournal(), errors::journal_web_user_arguments);
        gateway_.read(body, link_->getJournal(), errors::journal_web_gateway_arguments);
        if (SMI_ERROR error; dkx_check(body, &error) < 0)
            send_error(shr_format(u"Error reading message '%s'", error.getErrorText().c_str()));
        return body.status() >= 0;
    }

    void refuse_object() {
        send_error(shr_format(u"Could not create remote Korvex object '%s'", class_name_.c_str()));
    }

    int32_t execute(COB_THIS* ctx) override {
        RootHolder object;
        if (begin(ctx) && create(ctx, &object)) {
            const bool is_answered = invoke(ctx, object);
            if (!is_answered)
                rtdb_roll_back_all(ctx); // Nobody else could.
            work(ctx, [&] {
                if (object)
                    ob_destroy_rtinst(ctx, object.get());
            });
            if (is_answered)
                work(ctx, [&] { dkx_connection_end(ctx, {}); });
        } else {
            refuse_object();
        }
        return abort(ctx);
    }

    int32_t abort(COB_THIS* ctx) override {
        link_->close();
        ob_get_local_session(ctx)->close();
        return KX_OK;
    }
    void cancel(COB_THIS*) override { link_->close(); }

private:
    static bool work(COB_THIS* ctx, const std::function<void()>& scripts) {
        return !ob_work_for(ctx, OB_CALLER::Outside, scripts);
    }

    bool begin(COB_THIS* ctx) {
        uint8_t privilege = DKX_REFUSED;
        if (!work(ctx, [&] { privilege = dkx_connection_begin(ctx, {}); }))
            return fail(u"Runtime error calling ConnectionBegin for method '%s' in object '%s'");
        if (privilege == DKX_REFUSED)
            return fail(u"Connect disallowed in ConnectionBegin() event. (trying to "
                        u"call method '%s' in object '%s')");
        link_->setPeer(SMI_PEER::Admitted);
        return true;
    }

    bool create(COB_THIS* ctx, RootHolder* object) {
        const bool ran = work(ctx, [&] {
            if (OB_OBJECT * made; ob_get_local_session(ctx)->createInstance(class_name_.c_str(), &made) >= 0)
                object->reset(made);
        });
        return ran && *object;
    }

    bool invoke(COB_THIS* ctx, const RootHolder& object) {
        OB_METHOD found;
        const int32_t status = ob_find_method_by_name_ex(ob_get_local_session(ctx), object.get(),
                                                         method_name_.c_str(), true, &found);
        if (status == OB_NAME_NOT_UNIQUE)
            return fail(u"Multiple versions of remote method '%s' in object '%s'");
        const RT_CALL call = {0, object.get()};
        RT_ROUTINE_INFO method;
        if (status < 0 || !rtRoutineInfo(ctx, &call, found.vtable_id, &method))
            return fail(u"Remote Korvex method '%s' not found in object '%s'");

        Progress progress = Progress::More;
        if (method.return_type != OB_STRING && method.return_type != OB_BINARY) {
            fail(u"Korvex method needs to return a string or blob, method '%s' in object '%s'");
            progress = Progress::Failed;
        }
        while (progress == Progress::More)
            progress = call_once(ctx, object, found.vtable_id, method);
        rtRoutineInfoFree(ctx, &method);
        return progress != Progress::Failed;
    }

    enum class Progress { More, Done, Failed };

    // A gateway that has hung up wants no more.
    Progress call_once(COB_THIS* ctx, const RootHolder& object, uint32_t vtable_id,
                       const RT_ROUTINE_INFO& method) {
        std::optional<Progress> progress;
        work(ctx, [&] {
            BoundArguments arguments(ctx, method);
            const auto count = static_cast<uint32_t>(arguments.cells.size());
            if (!arguments.bind(user_, gateway_) || !object ||
                ob_invoke_checked(ctx, object.get(), vtable_id, nullptr, 0, count, arguments.cells.data(),
                                  nullptr) < 0)
                return;
            const OB_VALUE_SLOT* returned = rtReturnValGet(ctx);
            const FnValue result(ctx, returned ? &returned->node : nullptr);
            progress =
                method.return_type == OB_STRING ? send_string(result) : send_blob(result.as<FnBytes>());
            rtReturnValFree(ctx);
        });
        if (!progress)
            fail(u"Runtime error calling method '%s' in object '%s'");
        return progress.value_or(Progress::Failed);
    }

    // --- Replies ---

    template <class... Values>
    void journal(uint32_t message, Values... values) {
        link_->getJournal().printMessage(SMI_JOURNAL_WEB, message, values...);
    }

    Counted<SMI_MESSAGE> new_reply(ReplyKind kind, bool has_more = false) {
        const Counted<SMI_MESSAGE> reply = link_->createMessage();
        reply->initReply(DKX_SERVICE, kind != ERROR_REPLY, answered_, has_more);
        reply->writeByte(kind);
        return reply;
    }

    Progress send_string(const FnValue& result) {
        const Counted<SMI_MESSAGE> reply = new_reply(STRING_REPLY);
        reply->writeString(result.is_null() ? nullptr : result.as<const char16_t*>());
        link_->sendMessage(*reply, SMI_SEND::Asynchronous);
        journal(errors::journal_web_string_sent);
        return Progress::Done;
    }

    Progress send_blob(FnBytes bytes) {
        const Counted<SMI_MESSAGE> reply = new_reply(BLOB_REPLY, !bytes.empty());
        reply->writeBlob({reinterpret_cast<const uint8_t*>(bytes.data()), bytes.size()});
        const bool is_sent = link_->sendMessage(*reply, SMI_SEND::Asynchronous) >= 0;
        journal(errors::journal_web_blob_sent, bytes.empty() ? u"FALSE" : u"TRUE");
        return is_sent && !bytes.empty() ? Progress::More : Progress::Done;
    }

    void send_error(std::u16string text) {
        text.resize(std::min(text.size(), SMI_MAX_TEXT));
        const Counted<SMI_MESSAGE> reply = new_reply(ERROR_REPLY);
        reply->writeString(text.c_str());
        link_->sendMessage(*reply, SMI_SEND::Asynchronous);
        journal(errors::journal_web_error_sent, text.c_str());
    }

    // The text takes the method's name and the class's.
    bool fail(const char16_t* format) {
        send_error(shr_format(format, method_name_.c_str(), class_name_.c_str()));
        return false;
    }

    const Counted<SMI_ICONNECTION> link_;
    const uint32_t answered_;
    std::u16string class_name_;
    std::u16string method_name_;
    DKX_WEB_ARGLIST user_;
    DKX_WEB_ARGLIST gateway_;
};

} // namespace

void dkx_web_exec_request(SMI_ICONNECTION& link, SMI_MESSAGE& request, SMI_MESSAGE_ITER& body) {
    const Counted web(new WebRequest(link, request.getSequenceNumber()));
    if (web->read(body)) {
        Counted<OB_LOCAL_SESSION> session;
        if (link.getListener()->createSession(&session) >= 0 && session->postRequest(*web) >= 0)
            return;
        web->refuse_object();
    }
    link.close();
}
