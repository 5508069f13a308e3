// What both grids have in common: they tell their errors, and check themselves before they are saved.
global type u_board from rowboard
boolean vscrollbar = true
end type

// False leaves the user in the cell that isn't right yet.
public function boolean is_complete ();
long row = 1
integer column = 1
string name

if AcceptText() < 0 then return false
FindRequired(currentrows!, row, column, name, true)
if row = 0 then return true
ScrollToRow(row)
SetColumn(column)
SetFocus()
MessageBox("Orders", "The column " + Describe(name + ".title") + " needs a value.", exclamation!)
return false
end function

public function boolean is_changed ();
return AcceptText() < 0 or ModifiedCount() + DeletedCount() > 0
end function

public subroutine begin_row (long row, string column);
ScrollToRow(row)
SetColumn(column)
SetFocus()
end subroutine

event constructor;
SetTransObject(sqlca)
end event

event dberror;
MessageBox("Orders", sqlerrtext, stopsign!)
return 1
end event
