global type hello from application
end type
event open;
MessageBox("Hello", "It is " + String(Now(), "hh:mm"))
end event
