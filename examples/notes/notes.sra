// Keeps notes in text files: a frame with a menu and a toolbar, and a sheet for each note.
global type notes from application
end type

event open;
Open(w_notes)
end event
