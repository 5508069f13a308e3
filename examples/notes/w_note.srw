// The file has a line each for subject, topic, urgency and whether it is done. The rest is the note's text.
global type w_note from window
string title = "New note"
integer width = 2500
integer height = 1700
end type

type variables
string path
string stored // what the file has
boolean is_unwanted // its changes are
end variables

public function string contents ();
return sle_subject.text + "~n" + ddlb_topic.text + "~n" + String(rb_urgent.checked) + "~n" + &
    String(cbx_done.checked) + "~n" + mle_text.text
end function

private function string next_line (ref string rest);
string first
long line_end

line_end = Pos(rest + "~n", "~n")
first = Left(rest, line_end - 1)
rest = Mid(rest, line_end + 1)
return first
end function

private subroutine load ();
blob bytes
string rest
integer file

file = FileOpen(path, streammode!)
FileReadEx(file, bytes)
FileClose(file)
rest = String(bytes, encodingutf8!)
sle_subject.text = next_line(rest)
ddlb_topic.text = next_line(rest)
rb_urgent.checked = next_line(rest) = "true"
rb_normal.checked = not rb_urgent.checked
cbx_done.checked = next_line(rest) = "true"
mle_text.text = rest
title = sle_subject.text
end subroutine

// False when the note is still unsaved.
public function boolean save ();
constant ulong ASK_BEFORE_REPLACING = 8192
string name
integer file
long written

if path = "" then
    if GetFileSaveName("Save the note", path, name, "note", w_notes.FILTER, "", ASK_BEFORE_REPLACING) <> 1 then &
        return false
end if
file = FileOpen(path, streammode!, write!, lockwrite!, replace!)
written = FileWriteEx(file, Blob(contents(), encodingutf8!))
if FileClose(file) <> 1 or written < 0 then
    MessageBox("Notes", path + " can't be written.", exclamation!)
    path = ""
    return false
end if
stored = contents()
title = sle_subject.text
w_notes.SetMicroHelp("Saved as " + path)
return true
end function

event open;
path = Message.StringParm
if path <> "" then load()
stored = contents()
end event

event closequery;
if contents() = stored then return 0
is_unwanted = false
OpenWithParm(w_unsaved, sle_subject.text)
choose case Message.StringParm
case "save"
    if save() then return 0
case "discard"
    is_unwanted = true
    return 0
end choose
return 1
end event

// When the user logs out, nobody answers that question and the window closes all the same: so the note is saved,
// a new one in the user's home, since the working folder may be one in which he can't write.
event close;
contextkeyword keyword
string home[]
long number

if contents() = stored or is_unwanted then return
GetContextService("Keyword", keyword)
if keyword.GetContextKeywords("HOME", home) < 1 then home[1] = GetCurrentDirectory()
do while path = ""
    number++
    path = home[1] + "/Unsaved note " + String(number) + ".note"
    if FileExists(path) then path = ""
loop
save()
end event

event resize;
constant integer GAP = 40

sle_subject.width = newwidth - sle_subject.x - GAP
mle_text.Resize(newwidth - 2 * GAP, newheight - mle_text.y - GAP)
end event

type st_subject from statictext within w_note
integer x = 40
integer y = 56
integer width = 260
integer height = 72
string text = "&Subject"
end type

type sle_subject from singlelineedit within w_note
integer x = 320
integer y = 40
integer width = 2000
integer height = 100
integer taborder = 10
end type

type st_topic from statictext within w_note
integer x = 40
integer y = 228
integer width = 260
integer height = 72
string text = "Topic"
end type

type ddlb_topic from dropdownlistbox within w_note
integer x = 320
integer y = 212
integer width = 600
integer height = 420
integer taborder = 20
string item[] = {"Home", "Ideas", "Work"}
string text = "Home"
end type

type gb_urgency from groupbox within w_note
integer x = 980
integer y = 160
integer width = 820
integer height = 180
integer taborder = 30
string text = "Urgency"
end type

type rb_normal from radiobutton within w_note
integer x = 1020
integer y = 232
integer width = 360
integer height = 80
string text = "Normal"
boolean checked = true
end type

type rb_urgent from radiobutton within w_note
integer x = 1400
integer y = 232
integer width = 360
integer height = 80
string text = "Urgent"
end type

type cbx_done from checkbox within w_note
integer x = 1880
integer y = 232
integer width = 360
integer height = 80
integer taborder = 40
string text = "&Done"
end type

type mle_text from multilineedit within w_note
integer x = 40
integer y = 380
integer width = 2280
integer height = 1000
integer taborder = 50
boolean vscrollbar = true
boolean autovscroll = true
end type
