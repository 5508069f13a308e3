// Customers and their orders, in an SQLite file that the first start makes beside the program: with ./run that is
// build/engine/applications/orders.db.
global type orders from application
string rbmessagetitle = "Orders"
end type

event open;
n_database database

database = create n_database
try
    database.open_file("orders.db")
catch (runtimeerror failure)
    MessageBox("Orders", "The database can't be opened: " + failure.GetMessage(), stopsign!)
    return
end try
Open(w_orders)
end event

event close;
disconnect;
end event
