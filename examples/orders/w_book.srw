// The customers, the orders of the current one, and two graphs that follow every change.
global type w_book from window
string title = "Order book"
boolean titlebar = false
boolean controlmenu = false
boolean minbox = false
boolean maxbox = false
boolean resizable = false
boolean border = false
event show_graphs ()
end type

type variables
constant integer ORDERED = 1, PAID = 2, AVERAGE = 3 // the series of the months
double averages[12]
end variables

// --- Showing -----------------------------------------------------------------------------------------------

private function long customer ();
if rb_customers.GetRow() = 0 then return 0
return rb_customers.GetItemNumber(rb_customers.GetRow(), "id")
end function

private subroutine show_orders ();
rb_orders.SetFilter("customer = " + String(customer()))
rb_orders.Filter()
rb_orders.ScrollToRow(1)
rb_customers.SelectRow(0, false)
if customer() > 0 then
    rb_customers.SelectRow(rb_customers.GetRow(), true)
    st_orders.text = "Orders of " + rb_customers.GetItemString(rb_customers.GetRow(), "name")
end if
event show_graphs()
end subroutine

// It counts from 1 for the eleventh month before this one.
private function long month_of (date day);
return 12 - (Year(Today()) - Year(day)) * 12 - (Month(Today()) - Month(day))
end function

private subroutine add_up (graph shown, integer series, long item, double amount);
shown.ModifyData(series, item, shown.GetData(series, item) + amount)
end subroutine

private subroutine begin_graphs (rowboardchild teas);
integer month
long row

gr_months.Reset(resetwholegraph!)
gr_months.AddSeries("Ordered")
gr_months.AddSeries("Paid")
gr_months.AddSeries("Average customer")
gr_months.SetSeriesStyle(ORDERED, graphforecolor!, Rgb(174, 203, 243))
gr_months.SetSeriesStyle(PAID, graphforecolor!, Rgb(59, 125, 221))
gr_months.SetSeriesStyle(AVERAGE, graphforecolor!, Rgb(242, 153, 74))
gr_months.SetSeriesStyle(AVERAGE, true)
for month = 1 to 12
    gr_months.AddCategory(String(Date(2000, Mod(Month(Today()) + month - 1, 12) + 1, 1), "mmm"))
    gr_months.AddData(ORDERED, 0)
    gr_months.AddData(PAID, 0)
    gr_months.AddData(AVERAGE, averages[month])
next
gr_teas.Reset(resetwholegraph!)
gr_teas.AddSeries("Amount")
for row = 1 to teas.RowCount()
    gr_teas.AddData(1, 0, teas.GetItemString(row, "name"))
next
end subroutine

event show_graphs;
rowboardchild teas
long row, month, tea
double amount

rb_orders.GetChild("product", teas)
begin_graphs(teas)
for row = 1 to rb_orders.RowCount()
    amount = rb_orders.GetItemNumber(row, "amount")
    month = month_of(rb_orders.GetItemDate(row, "day"))
    tea = teas.Find("id = " + String(rb_orders.GetItemNumber(row, "product")), 1, teas.RowCount())
    if IsNull(amount) or IsNull(month) or IsNull(tea) then continue
    add_up(gr_months, ORDERED, month, amount)
    if rb_orders.GetItemString(row, "state") = "paid" then add_up(gr_months, PAID, month, amount)
    add_up(gr_teas, 1, tea, amount)
next
end event

public subroutine show_lines (boolean wanted);
if wanted then gr_months.graphtype = graphline! else gr_months.graphtype = graphcolumn!
end subroutine

// --- Changing ----------------------------------------------------------------------------------------------

public subroutine add_customer ();
long row, highest

if not rb_customers.is_complete() or not rb_orders.is_complete() then return
for row = 1 to rb_customers.RowCount()
    highest = Max(highest, rb_customers.GetItemNumber(row, "id"))
next
row = rb_customers.InsertRow(0)
rb_customers.SetItem(row, "id", highest + 1)
rb_customers.SetItem(row, "name", "New customer")
rb_customers.begin_row(row, "name")
end subroutine

public subroutine add_order ();
if customer() = 0 or not rb_orders.is_complete() then return
rb_orders.InsertRow(1)
rb_orders.SetItem(1, "customer", customer())
rb_orders.SetItem(1, "day", Today())
rb_orders.begin_row(1, "product")
end subroutine

public subroutine delete_order ();
rb_orders.DeleteRow(0)
event show_graphs()
end subroutine

// --- The database ------------------------------------------------------------------------------------------

private subroutine read_averages ();
date day
double amount, none[12]
declare months cursor for
    select min(day), sum(quantity * price) / (select count(*) from customer) from sale group by substr(day, 1, 7);

averages = none
open months;
fetch months into :day, :amount;
do while sqlca.sqlcode = 0
    if month_of(day) >= 1 and month_of(day) <= 12 then averages[month_of(day)] = amount
    fetch months into :day, :amount;
loop
close months;
end subroutine

public subroutine load ();
read_averages()
rb_orders.Retrieve()
rb_customers.Retrieve()
commit;
show_orders()
w_orders.SetMicroHelp(String(rb_customers.RowCount()) + " customers with " + &
    String(rb_orders.RowCount() + rb_orders.FilteredCount()) + " orders")
end subroutine

// Both grids are written in one transaction, and keep their changes unless that is committed.
public function boolean save ();
boolean is_written

if not rb_customers.is_complete() or not rb_orders.is_complete() then return false
if rb_customers.Update(true, false) = 1 then is_written = rb_orders.Update(true, false) = 1
if is_written then
    commit;
    is_written = sqlca.sqlcode = 0
    if not is_written then MessageBox("Orders", sqlca.sqlerrtext, stopsign!)
end if
if not is_written then
    rollback;
    return false
end if
rb_customers.ResetUpdate()
rb_orders.ResetUpdate()
w_orders.SetMicroHelp("All changes are saved")
return true
end function

// False when the user wants to go on editing.
public function boolean settle_changes ();
if not rb_customers.is_changed() and not rb_orders.is_changed() then return true
choose case MessageBox("Orders", "Save the changes first?", question!, yesnocancel!)
case 1
    return save()
case 2
    return true
end choose
return false
end function

public subroutine print_report ();
datastore report
long job

report = create datastore
report.dataobject = "d_report"
report.SetTransObject(sqlca)
report.Retrieve()
commit;
PrintSetPrinter("PDF")
job = PrintOpen("Open orders")
if PrintRowboard(job, report) < 0 then PrintCancel(job)
if PrintClose(job) = 1 then
    w_orders.SetMicroHelp("Printed to the PDF file ~"Open orders~"")
else
    MessageBox("Orders", "Nothing was printed.", exclamation!)
end if
destroy report
end subroutine

// --- The window --------------------------------------------------------------------------------------------

event open;
load()
rb_customers.SetFocus()
end event

event closequery;
if not settle_changes() then return 1
end event

// The application is nothing without its only sheet, which Ctrl+F4 closes.
event close;
Close(w_orders)
end event

event resize;
constant integer GAP = 48, HEADING = 88
integer left_width, upper_height, lower_y

left_width = (newwidth - 3 * GAP) * 0.57
upper_height = (newheight - 2 * HEADING - 2 * GAP) * 0.385
lower_y = GAP + HEADING + upper_height + GAP / 2
st_customers.Move(GAP, GAP - 12)
rb_customers.Move(GAP, st_customers.y + HEADING)
rb_customers.Resize(left_width, upper_height)
st_orders.Move(GAP, lower_y)
rb_orders.Move(GAP, lower_y + HEADING)
rb_orders.Resize(left_width, newheight - rb_orders.y - GAP)
st_teas.Move(left_width + 2 * GAP, st_customers.y)
gr_teas.Move(st_teas.x, rb_customers.y)
gr_teas.Resize(newwidth - gr_teas.x - GAP, upper_height)
st_months.Move(st_teas.x, lower_y)
gr_months.Move(st_teas.x, rb_orders.y)
gr_months.Resize(gr_teas.width, rb_orders.height)
end event

type st_customers from u_heading within w_book
string text = "Customers"
end type

type rb_customers from u_board within w_book
string dataobject = "d_customers"
integer taborder = 10
end type

event rowfocuschanging;
if not rb_orders.is_complete() then return 1
end event

event rowfocuschanged;
parent.post show_orders()
end event

type st_orders from u_heading within w_book
end type

type rb_orders from u_board within w_book
string dataobject = "d_orders"
integer taborder = 20
end type

// A tea brings its price with it.
event itemchanged;
long product
dec price

if rbo.name = "product" and data <> "" then
    product = Long(data)
    select price into :price from product where id = :product;
    if sqlca.sqlcode = 0 then SetItem(row, "price", price)
    commit;
end if
parent.post event show_graphs()
end event

type st_teas from u_heading within w_book
string text = "Sales by tea"
end type

type gr_teas from graph within w_book
graphtype graphtype = graphpie!
end type

type st_months from u_heading within w_book
string text = "Sales by month"
end type

type gr_months from graph within w_book
integer overlappercent = 100
end type
