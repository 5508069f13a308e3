// Objects, inheritance and exceptions: two kinds of account, and a transfer that can fail.
global type bank from application
end type

private subroutine transfer (n_account source, n_account target, dec amount);
try
    source.withdraw(amount)
    target.deposit(amount)
    print(source.owner + " pays " + target.owner + " " + String(amount, "#,##0.00"))
catch (n_overdrawn refusal)
    print(refusal.GetMessage() + ": " + String(refusal.missing, "#,##0.00") + " short")
end try
end subroutine

event open;
n_account accounts[]
long i

accounts = {create n_account, create n_savings}
accounts[1].owner = "Ada"
accounts[2].owner = "Ben"
accounts[2].deposit(2500)

transfer(accounts[1], accounts[2], 120.50) // within her credit
transfer(accounts[2], accounts[1], 3000)   // savings have none

for i = 1 to UpperBound(accounts)
    accounts[i].event year_ended()
    print(accounts[i].statement())
next

try
    print(accounts[3].statement())
catch (runtimeerror problem)
    print("No third account: error " + String(problem.number) + " in line " + String(problem.line))
finally
    print("The books are closed")
end try
end event
