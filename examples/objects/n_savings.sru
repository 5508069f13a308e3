// An account without credit, which earns interest.
global type n_savings from n_account
dec credit = 0
end type

type variables
constant dec RATE = 0.035
end variables

event year_ended;
deposit(balance * RATE)
call super::year_ended
end event

public function string statement ();
return super::statement() + " at " + String(RATE, "0.0%")
end function
