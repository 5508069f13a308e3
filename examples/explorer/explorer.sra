// Browses the folder that the command line names, or else the working one. A click on a title sorts the files.
// A file that is dragged onto the tab gets a page of its own, and a double click on its title closes that.
global type explorer from application
end type

event open;
string top = "."

if commandline <> "" then top = commandline
if Left(top, 1) = '"' then top = Mid(top, 2, Len(top) - 2) // a path with a blank arrives in quotes
OpenWithParm(w_explorer, top)
end event
