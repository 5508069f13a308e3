// An account that may be overdrawn up to its credit, for a yearly fee.
global type n_account from nonvisualobject
event year_ended ()
end type

type variables
string owner
protected:
dec{2} balance, credit = 500
end variables

public subroutine deposit (dec amount);
balance += amount
end subroutine

public subroutine withdraw (dec amount) throws n_overdrawn;
n_overdrawn refusal

if amount > balance + credit then
    refusal = create n_overdrawn
    refusal.SetMessage(owner + " can't pay")
    refusal.missing = amount - balance - credit
    throw refusal
end if
balance -= amount
end subroutine

public function string statement ();
return owner + ", " + ClassName() + ": " + String(balance, "#,##0.00;(#,##0.00)")
end function

event year_ended;
balance -= 12
end event
