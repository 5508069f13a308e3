// Items as people see and type them, and the moves of the current cell. All that has an object which isn't
// const may run scripts.
#pragma once

#include "rbe/object/rbe_object.h"

class FnValue;

namespace rbe {

// --- Values and their texts --------------------------------------------------------------------------------

struct Culture {
    TextView name;
    char16_t decimal_sign;
    char16_t group_sign;
    TextView short_date;
};
extern const Culture PLAIN_CULTURE; // of files
const Culture& user_culture();      // what people see until `SetCultureFormat` says otherwise

// What a format has made of a number, with the signs of the culture.
Text with_signs(const Culture& culture, Text number);

// Of a field or a formula. It is null where there is no such row, and for a formula that fails. A formula
// in a group counts over the group of that row, and one in the head or foot needs no row.
Value item_value(Object& object, int32_t row, RbColumn column, RbBuffer buffer = RbBuffer::Current,
                 bool retrieved = false);

// The text to be edited, and what is typed read back. An empty text is null; one that is no value of the
// item's type gives nothing.
Text plain_text(const Culture& culture, const Value& value);
std::optional<Value> read_value(const Culture& culture, const Item& item, TextView text);
Text plain_figures(const Item& item, TextView text); // what is typed, as scripts can read it too

// The value through the item's choices, and else through its format.
Text shown_text(Object& object, RbColumn column, const Value& value);

// The stored texts are plain ones, ready to become the edit.
std::vector<Choice> choices_of(Object& object, RbColumn field);

// Whether the field's rule lets that row have the value. The second asks for a row that isn't made yet.
bool passes_test(Object& object, int32_t row, RbColumn field, const Value& value);
bool passes_test(Object& object, std::span<const Value> new_row, RbColumn field);

// Makes a new row with the fields' start values, in the object's set or in one like it.
Slot make_new_row(const Definition& definition, Rows& rows);

// A script's value; an object, an array or a blob gives nothing.
std::optional<Value> value_of(const FnValue& given);

// --- The current cell --------------------------------------------------------------------------------------

Text cell_text(Object& object); // the edit, or else the current item's plain text

// A message box over the object's window.
void tell_person(Object& object, const Text& message);

// Gives the edit to its item, with `itemchanged`. False when it was refused, and so still stands.
bool accept_edit(Object& object);

// Accepts the edit, and moves there with the three focus events. False when the cursor stayed.
bool move_to(Object& object, Cell cell);

// The editable field with the lowest tab order, or 0.
RbColumn first_editable(const Definition& definition);

} // namespace rbe
