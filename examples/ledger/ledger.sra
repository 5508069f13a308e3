// Embedded SQL: transfers between accounts, each a transaction, and a report through a cursor.
// It keeps its books in an SQLite file beside the program. For a server, name a file on the command line
// whose section [database] has the login: see docs/databases.md.
global type ledger from application
end type

private subroutine check ();
runtimeerror failure

if sqlca.sqlcode >= 0 then return
failure = create runtimeerror
failure.SetMessage(sqlca.sqlerrtext)
throw failure
end subroutine

private subroutine log_in (string settings);
sqlca.dbms = ProfileString(settings, "database", "dbms", "sqlite")
sqlca.servername = ProfileString(settings, "database", "servername", "")
sqlca.database = ProfileString(settings, "database", "database", "ledger.db")
sqlca.userid = ProfileString(settings, "database", "userid", "")
sqlca.dbpass = ProfileString(settings, "database", "dbpass", "")
sqlca.dbparm = ProfileString(settings, "database", "dbparm", "create=1")
connect;
check()
end subroutine

private subroutine open_books ();
execute immediate "drop table if exists ledger_account";
execute immediate "create table ledger_account (owner text primary key, balance decimal(12,2) check (balance >= 0))";
check()
insert into ledger_account values ('Ada', 500), ('Ben', 80), ('Chie', 0);
check()
commit;
check()
end subroutine

// The database refuses an overdraft, and then the credit before it is taken back too.
private subroutine transfer (string payer, string payee, dec amount);
string line

line = payer + " pays " + payee + " " + String(amount, "#,##0.00")
try
    update ledger_account set balance = balance + :amount where owner = :payee;
    check()
    update ledger_account set balance = balance - :amount where owner = :payer;
    check()
    commit;
    check()
    print(line)
catch (runtimeerror refusal)
    rollback;
    print(line + ": rolled back")
end try
end subroutine

private subroutine report ();
string owner
dec balance
declare accounts cursor for select owner, balance from ledger_account order by balance desc;

open accounts;
check()
fetch accounts into :owner, :balance;
do while sqlca.sqlcode = 0
    print(Left(owner + Space(8), 8) + Right(Space(10) + String(balance, "#,##0.00"), 10))
    fetch accounts into :owner, :balance;
loop
check()
close accounts;
end subroutine

event open;
log_in(commandline)
open_books()
transfer("Ada", "Chie", 120.50)
transfer("Ben", "Ada", 300)
transfer("Chie", "Ben", 20.25)
report()
disconnect;
check()
end event
