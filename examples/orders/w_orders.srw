global type w_orders from window
string title = "Orders"
windowtype windowtype = mdihelp!
string menuname = "m_orders"
integer width = 4096
integer height = 2730
end type

event open;
OpenSheet(w_book, this, 0, layered!)
end event
