// Connects sqlca. A new file gets its tables, and the orders of a year to look at.
global type n_database from nonvisualobject
end type

private subroutine check ();
runtimeerror failure

if sqlca.sqlcode >= 0 then return
failure = create runtimeerror
failure.SetMessage(sqlca.sqlerrtext)
throw failure
end subroutine

private subroutine run_sql (string statement);
execute immediate :statement;
check()
end subroutine

private subroutine make_tables ();
run_sql("create table customer (id integer primary key, name text not null unique, city text, " + &
    "terms integer not null, credit decimal(12,2))")
run_sql("create table product (id integer primary key, name text not null, price decimal(12,2) not null)")
run_sql("create table sale (id integer primary key, customer integer not null references customer, " + &
    "day date not null, product integer not null references product, quantity integer not null, " + &
    "price decimal(12,2) not null, state text not null)")
end subroutine

// The same seed always gives the same orders.
private subroutine invent_orders (long customer, long seed);
long age, product, quantity
date day
string state

for age = 352 to 1 step -13
    seed = Mod(seed * 75 + 74, 65537)
    day = RelativeDate(Today(), - age - Mod(seed / 3, 12))
    product = 1 + Mod(seed, 5)
    quantity = 8 + Mod(seed / 7, 24) + (352 - age) / 20
    state = "paid"
    if age < 20 + Mod(seed, 90) then state = "open"
    insert into sale (customer, day, product, quantity, price, state)
        select :customer, :day, id, :quantity, price, :state from product where id = :product;
    check()
next
end subroutine

private subroutine fill_tables ();
long customer

insert into customer values (1, 'Aurora Tea Rooms', 'Edinburgh', 30, 12000), (2, 'Café Lumière', 'Lyon', 14, 8000),
    (3, 'Harbour Pantry', 'Wellington', 30, 5000), (4, 'Kaffeehaus Linde', 'Graz', 60, 15000),
    (5, 'La Tetera Azul', 'Valparaíso', 0, 2500), (6, 'Northlight Hotel', 'Tromsø', 30, 20000),
    (7, 'Saffron & Sage', 'Toronto', 14, 6500), (8, '喫茶ひだまり', '京都', 30, 9000);
check()
insert into product values (1, 'Assam', 18.5), (2, 'Darjeeling', 32), (3, 'Jasmine', 24.75), (4, 'Oolong', 28.4),
    (5, 'Sencha', 21.9);
check()
for customer = 1 to 8
    invent_orders(customer, 311 * customer)
next
end subroutine

public subroutine open_file (string name);
long tables

sqlca.dbms = "sqlite"
sqlca.database = name
sqlca.dbparm = "create=1"
connect;
check()
select count(*) into :tables from sqlite_master;
check()
if tables = 0 then
    make_tables()
    fill_tables()
end if
commit;
check()
end subroutine
