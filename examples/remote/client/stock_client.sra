global type stock_client from application
end type

event open;
n_link stranger, customer, manager
n_stock stock
n_customer me
connectioninfo clients[]

if commandline = "" then commandline = "stock"
stranger = create n_link
customer = create n_link
manager = create n_link
stranger.log_in(commandline, "stranger")
if customer.log_in(commandline, "customer") <> 0 then return

// The stock lives in the server, and this is its proxy.
customer.CreateInstance(stock)
me = create n_customer
print("4 apples cost " + String(stock.buy(4, me)) + ", and " + String(stock.apples) + " are left.")
stock.buy(7, me)

// The manager's own connection is the first in the list.
manager.log_in(commandline, "manager")
print(String(manager.GetServerInfo(clients)) + " clients; the other one is " + clients[2].connectuserid + ".")
manager.RemoteStopConnection(clients[2].clientid)
customer.await_end()
manager.RemoteStopListening()
manager.await_end()
end event
