// A server: each client gets a session of its own, in which it creates and calls objects of this application.
global type stock_server from application
end type

type prototypes
function long StartServer (string driver, string location, string name, string options, string trace, ulong idle_ms) &
    library "kxvm126.dll" alias for "DKXStartServer"
function long IsServerListening () library "kxvm126.dll" alias for "DKXIsServerListening"
end prototypes

event open;
if commandline = "" then commandline = "stock"
message.longparm = StartServer("NamedPipes", "", commandline, "", "", 0)
do while IsServerListening() = 1
    Sleep(1)
loop
end event

// The pipe admits only the server's own user, so here a name is enough. Over a network, check the password.
event connectionbegin;
choose case userid
case "manager"
    return connectwithadminprivilege!
case "customer"
    return connectprivilege!
end choose
return noconnectprivilege!
end event
