// Browses the folder that the command line names, or else the working one. A click on a title sorts the files.
// A file that is dragged onto the tab gets a page of its own, and a double click on its title closes that.
global type explorer from application
end type

event open;
string top = "."

if commandline <> "" then top = commandline
OpenWithParm(w_explorer, top)
end event
