// A connection that waits for its server, and tells of all other errors.
global type n_link from connection
end type

type variables
long attempts, errors
end variables

public function long log_in (string name, string user);
this.driver = "NamedPipes"
this.application = name
this.userid = user
return ConnectToServer()
end function

// The news that the server has sent it away arrives when the session yields.
public subroutine await_end ();
do while errors = 0
    if not Yield() then Sleep(0)
loop
end subroutine

event error;
constant long SERVER_NOT_FOUND = 53
attempts++
if errornumber = SERVER_NOT_FOUND and attempts < 100 then
    Sleep(1)
    action = exceptionretry!
else
    errors++
    print(this.userid + " gets error " + String(errornumber))
    action = exceptionignore!
end if
end event
