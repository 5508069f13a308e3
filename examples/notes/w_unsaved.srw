// Answers "save", "discard" or "cancel".
global type w_unsaved from window
string title = "Unsaved note"
windowtype windowtype = response!
integer width = 1560
integer height = 520
boolean center = true
end type

event open;
st_question.text = 'Save the note "' + Message.StringParm + '" before it is closed?'
end event

type st_question from statictext within w_unsaved
integer x = 60
integer y = 60
integer width = 1400
integer height = 140
end type

type cb_save from commandbutton within w_unsaved
integer x = 200
integer y = 230
integer width = 400
integer height = 112
integer taborder = 10
string text = "&Save"
boolean default = true
end type

event clicked;
CloseWithReturn(parent, "save")
end event

type cb_discard from commandbutton within w_unsaved
integer x = 630
integer y = 230
integer width = 400
integer height = 112
integer taborder = 20
string text = "&Discard"
end type

event clicked;
CloseWithReturn(parent, "discard")
end event

type cb_cancel from commandbutton within w_unsaved
integer x = 1060
integer y = 230
integer width = 400
integer height = 112
integer taborder = 30
string text = "Cancel"
boolean cancel = true
end type

event clicked;
CloseWithReturn(parent, "cancel")
end event
