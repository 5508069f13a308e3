global type w_notes from window
string title = "Notes"
windowtype windowtype = mdihelp!
string menuname = "m_notes"
integer width = 3900
integer height = 2600
end type

type variables
constant string FILTER = "Notes (*.note),*.note"
end variables

// An empty path stands for a new note. One that is open comes to the front.
public subroutine show_note (string path);
constant integer WINDOW_MENU = 2 // It lists the notes.
w_note sheet, open_sheet

open_sheet = GetFirstSheet()
do while IsValid(open_sheet)
    if path <> "" and open_sheet.path = path then
        open_sheet.SetFocus()
        return
    end if
    open_sheet = GetNextSheet(open_sheet)
loop
OpenSheetWithParm(sheet, path, this, WINDOW_MENU, original!)
end subroutine

event open;
show_note("")
end event
