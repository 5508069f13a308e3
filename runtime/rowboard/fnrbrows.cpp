// The script functions for rows, their states, the selection and the current cell.
#include "classes/instances/obcreate.h"
#include "numbers/classes.h"
#include "numbers/enums.h"
#include "numbers/fields.h"
#include "rowboard/fnrbcall.h"

namespace {

// The five scroll functions come here and differ only in `how`. Each reads a row argument, those
// for the next and prior row or page included, and hands it to the engine.
uint32_t scroll(COB_THIS* ctx, RbScroll how) {
    return fn_rb_call(ctx, -1, [&](RbHandle object, int32_t row) {
        return fn_rb_neg(fn_rb(rbpos::scroll, object, how, row));
    });
}

// A null argument counts as 0 here.
template <class Position>
uint32_t convert_id(COB_THIS* ctx, Position position) {
    // Row to id and id to row both take a number and a buffer, so one body serves the two
    // directions and only the position differs.
    return fn_rb_call(ctx, 0, [&](RbHandle object, FnNullable<int32_t> number, FnNullable<RbBuffer> buffer) {
        return fn_rb(position, object, number.value, buffer.value);
    });
}

uint32_t transfer(COB_THIS* ctx, RbTransfer how) {
    FnRbArguments in(ctx);
    // Each `next` takes the following script argument, so these lines must keep the order of the
    // script's parameters. Declarators in one declaration run from left to right; as arguments of
    // a single call, the two `next` would have no fixed order, and start and end could change
    // places.
    const auto start = in.next<int32_t>(), end = in.next<int32_t>();
    const auto buffer = in.next<RbBuffer>();
    OB_OBJECT* instance = in.next<OB_OBJECT*>();
    const auto before = in.next<int32_t>();
    const auto target_buffer = in.next<RbBuffer>();
    // A null target is raised as a script error, unlike an instance without an engine object,
    // which only gives RB_FAILED below.
    if (!instance)
        rt_error(ctx, errors::null_object);
    const RbHandle target = FN_RowboardEngineObject(ctx, instance);
    // The engine is called only when there is a target and no argument was null. A null among them
    // is also passed to fn_return, along with the number.
    const int32_t answer = target && !in.met_null() ? fn_rb(rbpos::transfer_rows, in.object, start, end,
                                                            buffer, target, before, target_buffer, how)
                                                    : RB_FAILED;
    // The answer goes through fn_rb_sign before it is narrowed to 16 bits. Narrowed as it is,
    // 70000 would become 4464.
    return fn_return(ctx, static_cast<int16_t>(fn_rb_sign(answer)), in.met_null());
}

int16_t find_required(RbHandle object, RbBuffer buffer, FnRef row, FnRef column, FnRef name,
                      bool changed_only) {
    // Row and column are both input and result: the variables' values tell the engine where to
    // begin, and what it leaves in them goes back. A script can so use the answer of one call as
    // the start of the next.
    auto row_number = row.value().as<int32_t>();
    auto column_number = column.value().as<RbColumn>();
    // Filled with zeros, so that the name is an empty text when the engine writes none.
    RbColumnName found = {};
    const RbStatus status =
        fn_rb(rbpos::find_required, object, buffer, &row_number, &column_number, &found, changed_only);
    // The three variables are set whatever the status is. If the engine changed neither number,
    // the script gets its own two back.
    row.set(row_number);
    column.set(column_number);
    name.set(FnText(found.data()));
    return static_cast<int16_t>(fn_rb_done(status));
}

// A variable that holds no child yet gets one.
int16_t get_child(RbHandle object, COB_THIS* ctx, const char16_t* column, FnRef variable) {
    RbHandle child = 0;
    RbWindow window = 0;
    fn_rb(rbpos::child, object, column, &child, &window);
    // Tested before the variable is looked at, so a column without a child leaves the variable as
    // it was.
    if (!child)
        return -1;
    OB_OBJECT* instance = variable.value().as<OB_OBJECT*>();
    // Has to be noted before `instance` is filled in. A child that the variable already holds is
    // given the new handle and window in place, so other references to it see them too; only a new
    // one must be put into the variable.
    const bool is_new = !instance;
    if (is_new && !ob_instantiate_system_object(ctx, classes::rowboardchild, &instance))
        return -1;
    FN_RowboardSetEngineObject(ctx, instance, child);
    ob_set_longptr_field(ctx, instance, fields::rowboardchild::hwnd, window);
    // For a child that was there, the `||` skips the `set` and the answer is 1. For a new one the
    // answer is 1 only if the variable took it.
    return !is_new || variable.set(FnObject<classes::rowboardchild>{instance}) ? 1 : -1;
}

} // namespace

// --- Functions that are one position -----------------------------------------------------------------------

// clang-format off
FN_RB_FORWARD(fnAcceptText,        int16_t, accept,          sign,   1)
FN_RB_FORWARD(fnDeletedCount,      int32_t, deleted_count,   as_is,  0)
FN_RB_FORWARD(fnDeleteRow,         int16_t, delete_row,      neg,   -1)
FN_RB_FORWARD(fnFilteredCount,     int32_t, filtered_count,  as_is,  0)
FN_RB_FORWARD(fnGetClickedColumn,  int16_t, clicked_column,  neg,   -1)
FN_RB_FORWARD(fnGetClickedRow,     int32_t, clicked_row,     neg,   -1)
FN_RB_FORWARD(fnGetColumn,         int16_t, current_column,  as_is,  0)
FN_RB_FORWARD(fnGetRow,            int32_t, current_row,     as_is,  0)
FN_RB_FORWARD(fnGetSelectedRow,    int32_t, next_selected,   neg,   -1)
FN_RB_FORWARD(fnInsertRow,         int32_t, insert_row,      as_is, -1)
FN_RB_FORWARD(fnModifiedCount,     int32_t, modified_count,  as_is,  0)
FN_RB_FORWARD(fnReselectRow,       int16_t, reselect_row,    neg,   -1)
FN_RB_FORWARD(fnReset,             int16_t, reset,           sign,   1)
FN_RB_FORWARD(fnRowCount,          int32_t, row_count,       as_is,  0)
FN_RB_FORWARD(fnSelectRow,         int16_t, select_row,      sign,   1)
FN_RB_FORWARD(fnSetColumn,         int16_t, set_column,      sign,   1)
FN_RB_FORWARD(fnSetRow,            int16_t, set_row,         sign,  -1)
FN_RB_FORWARD(fnSetSort,           int16_t, set_sort,        sign,   1)
FN_RB_FORWARD(fnSetText,           int16_t, set_edit_text,   sign,  -1)
FN_RB_FORWARD(fnSort,              int16_t, sort,            sign,   1)
FN_RB_FORWARD(fnrbFindGroupChange, int32_t, group_change,    as_is, -1)
FN_RB_FORWARD(fnrbGetNextModified, int32_t, next_modified,   neg,   -1)
FN_RB_FORWARD(fnrbGroupCalc,       int16_t, group_calc,      sign,  -1)
FN_RB_FORWARD(fnrbResetUpdate,     int16_t, reset_update,    sign,  -1)
FN_RB_FORWARD(fnrbRowsDiscard,     int16_t, discard_rows,    sign,  -1)
FN_RB_FORWARD(fnrbSetItemStatus,   int16_t, set_item_status, sign,  -1)
// clang-format on

// --- Finding and arranging ---------------------------------------------------------------------------------

uint32_t fnrbFind(COB_THIS* ctx, uint32_t) {
    // Written out instead of forwarded because the last argument may be null. The other three are
    // plain types and don't have this exception.
    return fn_rb_call(
        ctx, -1,
        [](RbHandle object, const char16_t* text, int32_t start, int32_t end, FnNullable<int32_t> flag) {
            return fn_rb(rbpos::find, object, text, start, end, flag.value);
        });
}

uint32_t fnrbFindRequired(COB_THIS* ctx, uint32_t) {
    // The script's arguments are matched to the parameters of find_required, so a change in their
    // order or types changes what a script has to pass.
    return fn_rb_call(ctx, -1, find_required);
}

uint32_t fnSetFilter(COB_THIS* ctx, uint32_t) {
    // A null filter reaches the engine as a null pointer, and so stays distinct from an empty
    // text.
    return fn_rb_call(ctx, -1, [](RbHandle object, FnNullable<const char16_t*> text) -> int16_t {
        return fn_rb_sign(fn_rb(rbpos::set_filter, object, text.null ? nullptr : text.value));
    });
}

uint32_t fnFilter(COB_THIS* ctx, uint32_t) {
    // The engine's answer isn't looked at, and the fallback is 1 as well, so a script gets 1
    // either way.
    return fn_rb_call(ctx, 1, [](RbHandle object) -> int16_t {
        fn_rb(rbpos::filter, object);
        return 1;
    });
}

uint32_t fnrbGetRowId(COB_THIS* ctx, uint32_t) {
    return convert_id(ctx, rbpos::row_id);
}

uint32_t fnrbGetRowFromId(COB_THIS* ctx, uint32_t) {
    return convert_id(ctx, rbpos::row_of_id);
}

uint32_t fnrbRowsCopy(COB_THIS* ctx, uint32_t) {
    return transfer(ctx, RbTransfer::Copy);
}

uint32_t fnrbRowsMove(COB_THIS* ctx, uint32_t) {
    return transfer(ctx, RbTransfer::Move);
}

uint32_t fnrbGetChild(COB_THIS* ctx, uint32_t) {
    return fn_rb_call(ctx, -1, get_child);
}

// --- States ------------------------------------------------------------------------------------------------

uint32_t fnrbGetItemStatus(COB_THIS* ctx, uint32_t) {
    using Status = enums::rbitemstatus;
    return fn_rb_call(ctx, Status{}, [](RbHandle object, int32_t row, RbColumn column, RbBuffer buffer) {
        const int32_t status = fn_rb(rbpos::item_status, object, row, column, buffer);
        // A negative answer is a failure and no value of the enum. It leaves as an empty optional
        // instead of being cast to a status.
        return status < 0 ? std::nullopt : std::optional(static_cast<Status>(status));
    });
}

uint32_t fnIsSelected(COB_THIS* ctx, uint32_t) {
    // Failures are negative, so the comparison turns them into "not selected": -1 > 0 is false.
    return fn_rb_call(
        ctx, false, [](RbHandle object, int32_t row) { return fn_rb(rbpos::is_selected, object, row) > 0; });
}

// --- The current cell --------------------------------------------------------------------------------------

uint32_t fnGetColumnName(COB_THIS* ctx, uint32_t) {
    return fn_rb_call(ctx, u"",
                      [](RbHandle object) { return fn_rb_lent(fn_rb(rbpos::current_column_name, object)); });
}

uint32_t fnGetText(COB_THIS* ctx, uint32_t) {
    // The text is fetched through two positions, one for its length and one for its characters.
    // `ctx` is captured because the result is a new text, which the fallback matches in type.
    return fn_rb_call(ctx, FnNewText{}, [&](RbHandle object) {
        return fn_rb_text(ctx, rbpos::edit_text_length, rbpos::edit_text, object);
    });
}

uint32_t fnScrollToRow(COB_THIS* ctx, uint32_t) {
    return scroll(ctx, RbScroll::ToRow);
}

uint32_t fnScrollNextRow(COB_THIS* ctx, uint32_t) {
    return scroll(ctx, RbScroll::NextRow);
}

uint32_t fnScrollPriorRow(COB_THIS* ctx, uint32_t) {
    return scroll(ctx, RbScroll::PriorRow);
}

uint32_t fnScrollNextPage(COB_THIS* ctx, uint32_t) {
    return scroll(ctx, RbScroll::NextPage);
}

uint32_t fnScrollPriorPage(COB_THIS* ctx, uint32_t) {
    return scroll(ctx, RbScroll::PriorPage);
}
