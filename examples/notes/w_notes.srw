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

// An empty path stands for a new note.
public subroutine show_note (string path);
w_note sheet

OpenSheetWithParm(sheet, path, this, 0, original!)
end subroutine

event open;
show_note("")
end event
