global type w_orders from window
string title = "Orders"
windowtype windowtype = mdihelp!
string menuname = "m_orders"
integer width = 4096
integer height = 2730
end type

event open;
constant integer VIEW_MENU = 3 // It lists the sheet.

OpenSheet(w_book, this, VIEW_MENU, layered!)
end event
