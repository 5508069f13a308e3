// Stored procedures that scripts declare as functions of a transaction class.
#include "classes/routines/obproto.h"
#include "core/arrays/obarray.h"
#include "h/rtdb.h"
#include "rowboard/sql/rtdb_run.h"

namespace {

// Gives the room that the interface counts for each element of an array.
uint64_t element_bytes(const DBI_PARAM& array) {
    // Types without a case of their own, such as dates and decimals, count as this many bytes per
    // element.
    constexpr uint64_t WIDE_VALUE = 80;
    switch (array.type) {
    case DBI_BYTE:
    case DBI_INTEGER:
    case DBI_UINT: return sizeof(int16_t);
    case DBI_PROCEDURE_LONG:
    case DBI_ULONG:
    case DBI_REAL: return sizeof(int32_t);
    case DBI_DOUBLE: return sizeof(double);
    // Every element counts as wide as the longest one plus a terminator: for "ab" and "xyz" that
    // is (3 + 1) * 2 = 8 bytes each, 16 for the array.
    case DBI_VARCHAR: {
        size_t longest = 0;
        for (const DbValue& item : array.items)
            longest = std::max(longest, db_to_text(item).size());
        return (longest + 1) * sizeof(char16_t);
    }
    default: return WIDE_VALUE;
    }
}

// Turns the arguments of one call into parameters. What gives nothing has raised a run-time error.
class Binder {
public:
    // The procedure name is kept as a pointer and must outlive the binder; the capabilities are
    // copied.
    Binder(COB_THIS* ctx, const char16_t* procedure, const DBI_CAPABILITIES& capabilities)
        : ctx_(ctx), procedure_(procedure), capabilities_(capabilities) {}

    std::optional<DBI_TYPE> type_code(uint16_t type) const {
        // Handles are refused even if the lookup has a code for them.
        if (!rtdb_type_code(type) || type == OB_HANDLE)
            return refuse(errors::dll_unsupported_type);
        // A long gets a code of its own in procedure calls, which is why element_bytes lists
        // DBI_PROCEDURE_LONG and not DBI_LONG.
        return type == OB_LONG ? DBI_PROCEDURE_LONG : *rtdb_type_code(type);
    }

    std::optional<DBI_PARAM> bind(const OBDATA& argument, uint16_t type) const {
        const FnValue value(ctx_, &argument);
        const std::optional<DBI_TYPE> code = type_code(type);
        // type_code has already raised the error, so nothing more is reported here.
        if (!code)
            return std::nullopt;
        // An array of characters may stand for a string.
        const bool is_array = value.cell().is_array() && (type != OB_STRING || value.cell().type != OB_CHAR);
        std::optional<DBI_PARAM> parameter =
            is_array ? bind_array(value.as<OB_NARRAY*>(), type, *code) : bind_scalar(value, type);
        if (parameter) {
            // This replaces the type that rtdb_parameter chose for a scalar, so that a long goes
            // as DBI_PROCEDURE_LONG.
            parameter->type = *code;
            // Only an argument passed as a packet can take a value back; rtdb_rpc_copy_back relies
            // on this before it uses the packet.
            parameter->out = argument.is_packet();
        }
        return parameter;
    }

private:
    std::optional<DBI_PARAM> bind_scalar(const FnValue& value, uint16_t type) const {
        if (type == OB_BINARY && !capabilities_.blobs)
            return refuse(errors::dll_unsupported_type);
        // The size is checked before rtdb_parameter builds the parameter, so too large a blob is
        // refused first.
        if (!fits(u"blob", value.as<FnBytes>().size(), capabilities_.most_blob_bytes))
            return std::nullopt;
        return rtdb_parameter(value, type);
    }

    std::optional<DBI_PARAM> bind_array(const OB_NARRAY* array, uint16_t type, DBI_TYPE code) const {
        if (!capabilities_.arrays)
            return refuse(errors::no_procedure_arrays);
        // Only one dimension can be sent, and neither blobs nor single characters as elements.
        if ((array && array->dimensions > 1) || type == OB_BINARY || type == OB_CHAR)
            return refuse(errors::dll_unsupported_type);
        DBI_PARAM parameter;
        // The type must be set before the size check below, because element_bytes reads it.
        parameter.type = code;
        parameter.array = true;
        parameter.boolean = type == OB_BOOL;
        // A null array goes as an array without items; it isn't an error.
        for (uint32_t i = 0; array && i < array->used(); ++i)
            parameter.items.push_back(rtdb_parameter({ctx_, ob_narray_cell(array, i)}, type).value);
        if (!fits(u"array", parameter.items.size() * element_bytes(parameter),
                  capabilities_.most_array_bytes))
            return std::nullopt;
        return parameter;
    }

    bool fits(const char16_t* what, uint64_t bytes, std::optional<uint32_t> limit) const {
        // Without a limit any size passes, and a size equal to the limit still fits.
        if (!limit || bytes <= *limit)
            return true;
        _rt_formatted_error(ctx_, errors::procedure_argument_too_large, what, *limit,
                            static_cast<uint32_t>(bytes), procedure_);
        return false;
    }

    // Returning nullopt_t lets one function end callers with different optional results.
    std::nullopt_t refuse(uint32_t error) const {
        _rt_formatted_error(ctx_, error, procedure_);
        return std::nullopt;
    }

    COB_THIS* ctx_;
    const char16_t* procedure_;
    const DBI_CAPABILITIES capabilities_;
};

// The arguments of a variable list go as what they are.
std::optional<DBI_PARAMS> rtdb_rpc_bind_args(COB_THIS* ctx, const Binder& binder,
                                             std::span<const OBDATA> arguments,
                                             std::span<const OB_ARGUMENT> declared) {
    DBI_PARAMS parameters;
    for (size_t i = 0; i < arguments.size(); ++i) {
        // With one declared long followed by a variable list, three arguments go as a long and
        // then two of their own types: the second meets the list, the third lies past the
        // declarations.
        const bool is_declared = i < declared.size() && declared[i].passing() != OB_VARIABLE_LIST;
        std::optional<DBI_PARAM> parameter = binder.bind(
            arguments[i], is_declared ? declared[i].type : FnValue(ctx, &arguments[i]).cell().type);
        // The first argument that can't be bound ends the work, so at most one of them raises an
        // error.
        if (!parameter)
            return std::nullopt;
        parameters.push_back(std::move(*parameter));
    }
    return parameters;
}

void rtdb_rpc_copy_back(COB_THIS* ctx, std::span<const OBDATA> arguments, const DBI_PARAMS& parameters) {
    // Parameters match the arguments by index, as binding made one for each. Storing can raise an
    // exception, and then the remaining arguments keep their old values.
    for (size_t i = 0; i < arguments.size() && !ctx->pending_exception; ++i) {
        if (parameters[i].out && parameters[i].array)
            rtdb_store_items(ctx, arguments[i].packet, parameters[i].items);
        else if (parameters[i].out)
            rtdb_store(ctx, arguments[i].packet, parameters[i].value);
    }
}

// Gives the procedure's result, which is null when it failed or was cancelled.
DbValue call(COB_THIS* ctx, RTDB_RUN& run, const char16_t* name, const std::u16string& database_name,
             std::span<const OBDATA> arguments, std::span<const OB_ARGUMENT> declared, uint16_t result_type) {
    const Binder binder(ctx, name, run.connection()->capabilities);
    // The preview comes before binding, so a cancelled call converts no arguments.
    if (!run.preview(enums::sqlfunction::sqldbrpc, u"RPCEXECUTE " + database_name))
        return {};
    std::optional<DBI_PARAMS> parameters = rtdb_rpc_bind_args(ctx, binder, arguments, declared);
    const bool has_result = result_type != OB_VOID;
    // A procedure without a result still needs some code to fill the column, so integer is used;
    // the column is then not handed to the call.
    const std::optional<DBI_TYPE> code = binder.type_code(has_result ? result_type : uint16_t{OB_INT});
    if (!parameters || !code)
        return {};
    DBI_COLUMN result = {*code, {}};
    shr_rpc_call(run.connection(), database_name, *parameters, has_result ? &result : nullptr);
    // Arguments are written back only after the status was reported as good, so a failed call
    // leaves the script's variables alone.
    if (!run.report(run.connection()->status))
        return {};
    rtdb_rpc_copy_back(ctx, arguments, *parameters);
    return result.value;
}

} // namespace

uint32_t ot_run_rpcfunccall(COB_THIS* ctx, OB_OBJECT* transaction, OB_GROUP* group, uint16_t,
                            const char16_t* name, OBDATA* arguments, uint32_t count, OB_PROTO_ENTRY* entry,
                            const char16_t* alias) {
    // Without a run there is no connection to report on, so the error is raised here with the
    // procedure's name.
    auto run = RTDB_RUN::on_transaction(ctx, transaction);
    if (!run) {
        _rt_formatted_error(ctx, errors::transaction_not_connected, name);
        return 0;
    }
    // The driver is asked before any argument is looked at.
    if (!shr_dbi_dispatch(run->connection(), DBI_ASK_PROCEDURES)) {
        rt_error(ctx, errors::no_remote_procedures);
        return 0;
    }
    const OB_PROTOTYPE& prototype = *entry->prototype;
    // A non-empty alias is the name that the database sees; errors still use the script's name.
    const DbValue result =
        call(ctx, *run, name, alias && *alias ? alias : name, {arguments, count},
             {ob_proto_arguments(group, &prototype), prototype.argument_count()}, prototype.return_type);
    // A null result may also come from a call that went well, so success is read from the context
    // instead.
    if (!rtdb_result(ctx))
        return 0;
    if (prototype.return_type == OB_VOID)
        ot_no_return_val(ctx);
    else
        rtdb_return(ctx, result, prototype.return_type);
    return 1;
}
