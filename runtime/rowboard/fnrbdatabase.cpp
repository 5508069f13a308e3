// The script functions that connect an object to its source of rows, retrieve them and write them back.
#include "classes/instances/obcreate.h"
#include "classes/queries/obclassinfo.h"
#include "classes/types/obancest.h"
#include "core/arrays/otarray.h"
#include "core/context/obroutine.h"
#include "groups/loading/obgrptab.h"
#include "native/results/kxresultset.h"
#include "numbers/classes.h"
#include "numbers/fields.h"
#include "numbers/slots.h"
#include "ole/client/kxroidsp.h"
#include "rowboard/fnrbcall.h"
#include "rowboard/sql/rtdb_session.h"
#include "rowboard/sql/rtdb_transaction.h"

namespace {

using field = fields::transaction;

// 0 means no instance, so callers can compare the class without testing for null first.
uint16_t class_of(COB_THIS* ctx, OB_OBJECT* instance) {
    return instance ? ob_get_obinst_system_class(ctx, instance) : 0;
}

// These functions reach a database, which a protected session may not.
uint32_t unless_forbidden(COB_THIS* ctx, const char16_t* name, auto call) {
    // The test comes before `call`, so in a forbidden session the arguments are not even read and
    // the engine is not asked.
    return fn_rb_is_forbidden(ctx, FN_RB_NO_OUTPUT, name) ? 0 : call();
}

// For a function whose one argument is an object that must be there.
uint32_t with_source(COB_THIS* ctx, const char16_t* name, int32_t (*body)(COB_THIS*, RbHandle, OB_OBJECT*)) {
    return unless_forbidden(ctx, name, [&] {
        FnRbArguments in(ctx);
        OB_OBJECT* source = in.next<OB_OBJECT*>();
        // A missing object raises the script error, and the function still goes on to return a
        // result.
        if (!source)
            rt_error(ctx, errors::null_object);
        // The body is called only with both objects present. Its answer is then reduced to its
        // sign: -3 becomes -1, while 0 and 7 both become 1.
        const int32_t answer = source && in.object ? body(ctx, in.object, source) : RB_FAILED;
        return fn_return(ctx, static_cast<int16_t>(fn_rb_sign(answer)), in.met_null());
    });
}

// --- Retrieving --------------------------------------------------------------------------------------------

RbType argument_type(FnValue value) {
    switch (value.type()) {
    case OB_STRING: return RbType::String;
    case OB_DATE: return RbType::Date;
    case OB_TIME: return RbType::Time;
    case OB_DATETIME: return RbType::DateTime;
    case OB_DEC:
    // A longlong travels as a decimal, and the argument's `is_longlong` keeps the difference.
    case OB_LONGLONG: return RbType::Decimal;
    case OB_FLOAT: return RbType::Real;
    default: return value.is_number() || value.type() == OB_BOOL ? RbType::Number : RbType::None;
    }
}

DbValue argument_value(FnValue value) {
    // A null is treated as None whatever its type, so it yields an empty value.
    switch (value.is_null() ? RbType::None : argument_type(value)) {
    case RbType::None: return {};
    case RbType::String: return std::u16string(value.as<FnText>());
    case RbType::Decimal: return value.as<ShrDecimal>();
    case RbType::Real: return value.as<float>();
    // Both branches have the common type double, so a boolean true is passed as 1.0 and false as
    // 0.0. The argument's `is_boolean` tells them from real numbers.
    case RbType::Number: return value.type() == OB_BOOL ? value.as<bool>() : value.as<double>();
    // Date, Time and DateTime all end here and share one representation; the argument's type tells
    // which of them is meant.
    default: return value.as<ShrDateTime>();
    }
}

// A child has no events.
bool scripts_each_row(COB_THIS* ctx, OB_OBJECT* target) {
    const uint16_t type = class_of(ctx, target);
    // DataStores and Rowboards number this event differently. A child falls into the second case
    // too, but its slot is never used, as the test below rules it out first.
    const uint32_t slot = type == classes::datastore ? uint32_t{slots::datastore::on_retrieverow}
                                                     : uint32_t{slots::rowboard::on_retrieverow};
    return type != classes::rowboardchild &&
           ob_is_event_scripted(ctx, ob_get_obinst_class_hndl(ctx, target), slot);
}

// A reference that leads to no object still has the class that it was declared with.
bool next_is_rowboard(COB_THIS* ctx, FnArguments& in) {
    // The argument is only peeked at, so it is still the next one when retrieve goes on to read
    // it.
    if (!in.has_more() || !in.peek().cell().is_object())
        return false;
    const OBDATA& reference = in.peek().cell();
    // A declared type number has a meaning only within a group, so the argument's own group is
    // sought first, and the current one serves when none is recorded.
    const uint16_t known_in = rt_argument_group(ctx->args, ctx->args.next);
    OB_GROUP* group = known_in == OB_NO_GROUP ? ctx->curr_group : ob_group_data(ctx, known_in);
    // An existing instance tells its actual class, and the declared type is consulted only for an
    // empty reference.
    const uint16_t type = reference.instance ? class_of(ctx, reference.instance)
                                             : ob_get_ancestor_system_class(ctx, &group, reference.type);
    return type == classes::rowboard || type == classes::datastore || type == classes::rowboardchild;
}

uint32_t retrieve(COB_THIS* ctx) {
    FnArguments in(ctx);
    OB_OBJECT* target = ctx->curr_instance;
    bool is_null = !target;
    // The object to fill is either the current instance or, when the first argument is of such a
    // class, that argument. It is then consumed and does not count as a retrieval argument.
    if (next_is_rowboard(ctx, in)) {
        // This must be asked before next, which moves on to the following argument.
        is_null = in.peek().is_null();
        target = in.next<OB_OBJECT*>();
    }
    const RbHandle object = FN_RowboardEngineObject(ctx, target);
    // A null reference gives a null result, while an instance without an engine object gives
    // RB_FAILED.
    if (!object)
        return fn_return(ctx, RB_FAILED, is_null);

    const bool row_events = scripts_each_row(ctx, target);
    RbArguments arguments;
    while (in.has_more()) {
        const FnValue value = in.next<FnValue>();
        // The value has been consumed already, so has_more being false means that it was the last
        // one. Only in that place does an OLE object serve as the source of rows.
        if (OB_OBJECT* ado = value.as<OB_OBJECT*>();
            !in.has_more() && class_of(ctx, ado) == classes::oleobject)
            return fn_return(ctx, fn_rb_neg(fn_rb(rbpos::retrieve_ado, object, row_events,
                                                  KXROI_ConnectedObject(ctx, ado))));
        std::optional<RbArgument> argument = FN_RowboardArgument(ctx, value);
        if (!argument)
            return fn_return(ctx, RB_FAILED);
        arguments.push_back(std::move(*argument));
    }
    // Without arguments the engine gets a null pointer and not an empty list. A count such as 25
    // is returned as it is, and any negative answer becomes -1.
    return fn_return(
        ctx, fn_rb_neg(fn_rb(rbpos::retrieve, object, row_events, arguments.empty() ? nullptr : &arguments)));
}

// --- Transactions ------------------------------------------------------------------------------------------

int32_t pass_login(COB_THIS* ctx, RbHandle object, OB_OBJECT* transaction) {
    // The engine gets the address of a local, which is valid only during this call.
    const DBI_LOGIN login = rtdb_login_of(ctx, transaction);
    return fn_rb(rbpos::set_login, object, &login,
                 ob_get_longptr_field(ctx, transaction, field::adoconnectionhandle));
}

// The transaction's `dberror` may destroy it.
int32_t pass_connection(COB_THIS* ctx, RbHandle object, OB_OBJECT* given) {
    const WeakHolder transaction(given);
    // An open connection takes precedence. Only when there is none does a stored ADO handle lead
    // to the login being passed instead; with neither, the answer is RB_FAILED.
    if (const RTDB_TRANS* trans = rtdb_transaction_resolve(ctx, given, true))
        return fn_rb(rbpos::set_connection, object, trans->connection.get());
    // The holder is tested first, because `given` may point to a destroyed object once the
    // transaction has been resolved.
    const bool has_ado = transaction && ob_get_longptr_field(ctx, given, field::adoconnectionhandle);
    return has_ado ? pass_login(ctx, object, given) : RB_FAILED;
}

int16_t get_login(RbHandle object, COB_THIS* ctx, OB_OBJECT* transaction) {
    const auto copy = [&](auto measure, auto fetch, uint32_t number) {
        const int32_t length = fn_rb(measure, object);
        // A setting that is empty or can't be measured leaves the transaction's field as it was
        // and does not clear it.
        if (length <= 0)
            return;
        DbSecret text;
        text.resize(length);
        // The size includes the terminator: a length of 5 gives a text of 5 characters and a size
        // of 6.
        fn_rb(fetch, object, text.data(), static_cast<uint32_t>(length) + 1);
        rtdb_set_text_field(ctx, transaction, number, text);
    };
    if (!transaction)
        return -1;
    copy(rbpos::dbms_length, rbpos::dbms, field::dbms);
    copy(rbpos::logid_length, rbpos::logid, field::logid);
    copy(rbpos::logpass_length, rbpos::logpass, field::logpass);
    copy(rbpos::servername_length, rbpos::servername, field::servername);
    copy(rbpos::database_length, rbpos::database, field::database);
    copy(rbpos::userid_length, rbpos::userid, field::userid);
    copy(rbpos::dbpass_length, rbpos::dbpass, field::dbpass);
    copy(rbpos::dbparm_length, rbpos::dbparm, field::dbparm);
    return 1;
}

int32_t pass_web_service(COB_THIS* ctx, RbHandle object, OB_OBJECT* connection) {
    using Class = fields::wsconnection;
    const FN_FIELDS in = {ctx, connection};
    // The values are matched by position, so their order must follow the members of RbWebService.
    // Several neighbours are texts, and swapping two of them would still compile.
    const RbWebService service = {in.text(Class::endpoint),
                                  in.flag(Class::usewindowsintegratedauthentication),
                                  in.text(Class::authenticationmode),
                                  in.text(Class::userdomain),
                                  in.text(Class::username),
                                  in.text(Class::password),
                                  in.text(Class::clientcertificatefile),
                                  in.text(Class::proxyserverhostname),
                                  static_cast<uint16_t>(in.integer(Class::proxyserverport)),
                                  in.text(Class::proxyserverusername),
                                  in.text(Class::proxyserverpassword),
                                  in.integer(Class::timeout)};
    return fn_rb(rbpos::set_web_service, object, &service);
}

FnNewText syntax_from_sql(COB_THIS* ctx, FnThis self, const char16_t* sql, const char16_t* presentation,
                          std::optional<FnRef> told) {
    RbErrors errors = {};
    char16_t* syntax = nullptr;
    const RTDB_TRANS* trans = rtdb_transaction_resolve(ctx, self.instance, true);
    // Both a connected transaction and a loaded engine are needed; otherwise `syntax` stays null
    // and an empty text is returned.
    if (trans && FN_RowboardEngineLoad())
        syntax = fn_rb(rbpos::syntax_from_sql, ctx, trans->connection.get(), sql, presentation, &errors);
    // The script may leave this reference out. The fixed message covers only a missing connection;
    // in the other cases it gets what `errors` holds, which was zeroed at the start.
    if (told)
        told->set(trans ? FnText(errors.data()) : FnText(u"Transaction not connected"));
    return syntax ? FnNewText{syntax} : fn_new_text(ctx, 0);
}

// The field keeps the address only as a sign that there is such a connection.
bool set_ado_connection(COB_THIS* ctx, FnThis self, OB_OBJECT* connection) {
    constexpr KX_GUID ADO_CONNECTION = {
        0xDFF29F73, 0xD3F8, 0x4CCB, {0xA6, 0x07, 0x2F, 0x11, 0x86, 0x43, 0xBB, 0xDF}};
    IDispatch* dispatch = connection ? KXROI_ConnectedObject(ctx, connection) : nullptr;
    Counted<KX_UNKNOWN> answer;
    // The interface is requested only as a test of the object's kind, and a negative answer means
    // that it is something else. The field then keeps its former value.
    if (!dispatch || dispatch->QueryInterface(ADO_CONNECTION, reinterpret_cast<void**>(answer.receive())) < 0)
        return false;
    ob_set_longptr_field(ctx, self.instance, field::adoconnectionhandle,
                         reinterpret_cast<uintptr_t>(dispatch));
    return true;
}

int16_t make_result_set(RbHandle object, COB_THIS* ctx, FnRef variable, RbBuffer buffer) {
    Counted<IKX_ResultSet> table;
    const RbStatus status = fn_rb(rbpos::make_result_set, object, buffer, table.receive());
    OB_OBJECT* made = nullptr;
    // No object is created after the engine has failed. A status below RB_FAILED is kept by the
    // minimum, while a successful status with no object made turns into RB_FAILED.
    if (status < 0 || !ob_instantiate_system_object(ctx, classes::resultset, &made))
        return static_cast<int16_t>(std::min(status, RB_FAILED));
    kx_set_result_set(ctx, made, table.get());
    ob_set_obinst_field(ctx, made, fields::resultset::source, ctx->curr_instance);
    // The variable is set last, so the script never sees a result set that lacks its table or its
    // source. If setting it fails, the result is -1.
    return variable.set(FnObject<classes::resultset>{made}) ? 1 : -1;
}

} // namespace

std::optional<RbArgument> FN_RowboardArgument(COB_THIS* ctx, FnValue value) {
    OB_NARRAY* array = value.as<OB_NARRAY*>();
    // A single value is passed as a list of one. When it is null, the list holds an empty value
    // while the type is still that of the argument.
    if (!array)
        return RbArgument{.type = argument_type(value),
                          .values = {argument_value(value)},
                          .is_boolean = value.type() == OB_BOOL,
                          .is_longlong = value.type() == OB_LONGLONG};
    RbArgument argument = {.is_array = true, .values = {}};
    std::optional<uint16_t> common;
    for (uint32_t index = 0; index < ot_array_num_items(ctx, array); ++index) {
        const FnValue item(ctx, ot_array_index(ctx, array, index));
        // Nulls are added as well, so that each item keeps its place, but they have no say in the
        // type. An array that is empty or holds only nulls leaves the type at its default.
        argument.values.push_back(argument_value(item));
        if (item.is_null())
            continue;
        // The first item that isn't null is compared with itself and passes. Each later one is
        // compared with its predecessor, so a string after a date ends here. Script types are
        // compared, so two number types count as different even though both would become
        // RbType::Number.
        if (std::exchange(common, item.type()).value_or(item.type()) != item.type())
            return std::nullopt;
        argument.type = argument_type(item);
        argument.is_boolean = item.type() == OB_BOOL;
        argument.is_longlong = item.type() == OB_LONGLONG;
    }
    return argument;
}

// --- Retrieving and updating -------------------------------------------------------------------------------

// clang-format off
FN_RB_FORWARD(fnDBCancel,        int16_t, cancel,      neg,  -1)
FN_RB_FORWARD(fnSetSQLSelect,    int16_t, set_query,   sign,  1)
FN_RB_FORWARD(fnrbSetSQLPreview, int16_t, set_preview, sign, -1)
// clang-format on

uint32_t fnRetrieve(COB_THIS* ctx, uint32_t) {
    return unless_forbidden(ctx, u"Retrieve", [&] { return retrieve(ctx); });
}

uint32_t fnUpdate(COB_THIS* ctx, uint32_t) {
    const auto update = [](RbHandle object, std::optional<bool> accept,
                           std::optional<bool> reset) -> int16_t {
        // The engine takes the opposites of the script's flags. With both absent they count as
        // true and two falses are passed; for accept true and reset false, it gets false and true.
        return fn_rb_sign(fn_rb(rbpos::update, object, !accept.value_or(true), !reset.value_or(true)));
    };
    return unless_forbidden(ctx, u"Update", [&] { return fn_rb_call(ctx, 1, update); });
}

uint32_t fnrbGetUpdateStatus(COB_THIS* ctx, uint32_t) {
    return fn_rb_call(ctx, -1, [](RbHandle object, FnRef row, FnRef buffer) -> int16_t {
        int32_t row_number = -1, buffer_number = -1;
        fn_rb(rbpos::updating, object, &row_number, &buffer_number);
        // Both numbers start at -1 and must both be set by the engine before either variable is
        // written, so on failure the script's variables keep their values.
        if (row_number < 0 || buffer_number < 0)
            return -1;
        row.set(row_number);
        buffer.set(static_cast<int16_t>(buffer_number));
        return 1;
    });
}

uint32_t fnDBErrorCode(COB_THIS* ctx, uint32_t) {
    return fn_rb_call(ctx, 0, [](RbHandle object) {
        // The code is the call's answer, so the text isn't wanted, and the size of 1 leaves room
        // for no more than a terminator.
        char16_t nothing;
        return fn_rb(rbpos::db_error, object, &nothing, 1u);
    });
}

uint32_t fnDBErrorMessage(COB_THIS* ctx, uint32_t) {
    return fn_rb_call(ctx, FnNewText{}, [&](RbHandle object) {
        return fn_rb_text(ctx, fn_rb(rbpos::db_error_length, object), [&](char16_t* text, uint32_t size) {
            fn_rb(rbpos::db_error, object, text, size); // Its answer is the error's code, of any sign.
            // fn_rb_text empties the text when its callback answers with a negative number. An
            // error code such as -3 would therefore erase the message that was just written.
            return RB_DONE;
        });
    });
}

// --- SQL ---------------------------------------------------------------------------------------------------

uint32_t fnrbGetSQLPreview(COB_THIS* ctx, uint32_t) {
    return fn_rb_call(ctx, u"", [](RbHandle object) { return fn_rb_lent(fn_rb(rbpos::preview, object)); });
}

uint32_t fnGetSQLSelect(COB_THIS* ctx, uint32_t) {
    return fn_rb_call(ctx, FnNewText{}, [&](RbHandle object) {
        const char16_t* sql = nullptr;
        // The text belongs to the engine's answer, so it must be copied before free_answer is
        // called. A failed query gives an empty text, and the answer is freed in that case too.
        const FnNewText copy = fn_join(ctx, {fn_rb(rbpos::query, object, &sql) < 0 ? u"" : fn_rb_lent(sql)});
        fn_rb(rbpos::free_answer, object);
        return copy;
    });
}

uint32_t fnrbSyntaxFromSQL(COB_THIS* ctx, uint32_t) {
    return fn_call(ctx, syntax_from_sql);
}

// --- Sources of rows ---------------------------------------------------------------------------------------

uint32_t fnSetTrans(COB_THIS* ctx, uint32_t) {
    // This passes on the login and an ADO handle without resolving the transaction, whereas
    // fnSetTransObject below hands over its open connection.
    return with_source(ctx, u"SetTrans", pass_login);
}

uint32_t fnSetTransObject(COB_THIS* ctx, uint32_t) {
    return with_source(ctx, u"SetTransObject", pass_connection);
}

uint32_t fnSetWSObject(COB_THIS* ctx, uint32_t) {
    return with_source(ctx, u"SetWSObject", pass_web_service);
}

uint32_t fnResetTransObject(COB_THIS* ctx, uint32_t) {
    return unless_forbidden(ctx, u"ResetTransObject", [&] {
        return fn_rb_forward<int16_t>(ctx, rbpos::forget_connection, fn_rb_sign);
    });
}

uint32_t fnGetTrans(COB_THIS* ctx, uint32_t) {
    return fn_rb_call(ctx, -1, get_login);
}

// None of our drivers has an ADO connection to give.
uint32_t fnGetAdoConnection(COB_THIS* ctx, uint32_t) {
    // The call is made for its effects alone. Its result is dropped, and the script gets null
    // whether or not the transaction is connected.
    rtdb_transaction_resolve(ctx, ctx->curr_instance, true);
    return fn_return(ctx, FnObject<classes::oleobject>{}, true);
}

uint32_t fnSetAdoConnection(COB_THIS* ctx, uint32_t) {
    return fn_call(ctx, set_ado_connection);
}

uint32_t fnBindAdoDataTable(COB_THIS* ctx, uint32_t) {
    const auto bind = [&](RbHandle object, OB_OBJECT* table) {
        IDispatch* dispatch = table ? KXROI_ConnectedObject(ctx, table) : nullptr;
        // The events are looked up on the current instance, because here, unlike in retrieve, no
        // argument can name another target.
        return fn_rb(rbpos::bind_ado, object, scripts_each_row(ctx, ctx->curr_instance), dispatch);
    };
    return unless_forbidden(ctx, u"BindAdoDataTable", [&] { return fn_rb_call(ctx, -1, bind); });
}

uint32_t fnGenerateResultSet_RS(COB_THIS* ctx, uint32_t) {
    return fn_rb_call(ctx, -1, make_result_set);
}

uint32_t fnGenerateResultSet(COB_THIS* ctx, uint32_t) {
    // Unlike with fn_rb_sign, a negative status reaches the script unchanged: -3 stays -3, and 0
    // becomes 1. The lambda must capture nothing, since the mapping is a plain function pointer.
    return fn_rb_forward<int16_t>(ctx, rbpos::send_result_set,
                                  [](RbStatus status) { return status < 0 ? status : 1; });
}
