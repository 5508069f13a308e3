global type u_heading from statictext
integer width = 1600
integer height = 76
integer textsize = -10
integer weight = 700
end type
