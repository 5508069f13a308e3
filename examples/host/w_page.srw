// It counts down, and then closes itself.
global type w_page from window
windowtype windowtype = child!
integer left = 3
end type

event open;
st_left.text = String(left)
Timer(1, this)
end event

event timer;
left -= 1
st_left.text = String(left)
if left = 0 then Close(this)
end event

type st_left from statictext within w_page
integer x = 60
integer y = 60
integer width = 400
integer height = 140
end type
