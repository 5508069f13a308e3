// Clients keep books in a database, through objects of the engine.
#include "ole/floor/kxoledata.h"
#include "ole/server/kxoleserver.h"
#include "support/automation_client.h"
#include "support/ole_classes.h"
#include "support/script_caller.h"
#include "support/working_folder.h"

namespace {

// Each routine runs its statement and then `check`, which turns a negative sqlcode into an
// exception that carries the database's text; codes from 0 up pass. The cursor `owners` belongs to
// the object, so `next_owner` goes on where the last fetch stopped.
constexpr char BOOKS[] = R"(global type n_books from nonvisualobject
end type
type variables
declare owners cursor for select owner from account order by owner;
end variables
private subroutine check ();
runtimeerror failure
if sqlca.sqlcode >= 0 then return
failure = create runtimeerror
failure.SetMessage(sqlca.sqlerrtext)
throw failure
end subroutine
public subroutine log_in (string parameters);
sqlca.dbms = "sqlite"
sqlca.database = "T:\books.db"
sqlca.dbparm = parameters
connect;
check()
end subroutine
public subroutine run (string statement);
execute immediate :statement;
check()
end subroutine
public subroutine enter (string owner, long balance);
insert into account values (:owner, :balance);
check()
end subroutine
public subroutine keep ();
commit;
check()
end subroutine
public subroutine drop ();
rollback;
check()
end subroutine
public function string first_owner ();
open owners;
check()
return next_owner()
end function
public function string next_owner ();
string owner
fetch owners into :owner;
check()
return owner
end function
public function long total ();
long sum
select sum(balance) into :sum from account;
check()
return sum
end function
)";

class Books : public ScriptCaller {
protected:
    // Leaves a committed table with Ada at 10 and Ben at 20. Nothing calls `keep` here: the work
    // is committed when `books` ends with this method. A failed ASSERT_TRUE leaves only this
    // method, not the test that called it.
    void prepare(const std::vector<std::string>& scripts = {}) {
        ASSERT_TRUE(register_ole_classes());
        compile_scripts(scripts, {{u"n_books.udo", BOOKS}});
        const Counted books = open_books(u"create=1");
        EXPECT_EQ(
            use(books, u"run", {text(u"create table account (owner text primary key, balance integer)")}),
            "");
        // Success gives an empty text, so the sum of both is empty only if neither failed.
        EXPECT_EQ(enter(books, u"Ada", 10) + enter(books, u"Ben", 20), "");
    }
    // Each call makes a session of its own, and so a separate connection and transaction. With
    // "timeout=0" a locked database is reported at once, which the tests of locking count on.
    Counted<IDispatch> open_books(const char16_t* parameters = u"timeout=0") {
        const Counted session = create(u"Korvex.Application");
        EXPECT_EQ(put(session, u"LibraryList", {text(library())}), "");
        ComValue books;
        EXPECT_EQ(com_call(session.get(), u"CreateObject", USE, {text(u"n_books")}, &books), S_OK);
        EXPECT_EQ(use(books.dispatch, u"log_in", {text(parameters)}), "");
        return books.dispatch;
    }
    static std::string enter(const Counted<IDispatch>& books, std::u16string_view owner, int32_t balance) {
        return use(books, u"enter", {text(owner), com_variant(balance)});
    }
    // What the client is told of a call that has just failed.
    static std::string reason() {
        // Takes the pending error, so it should be asked once, straight after the failure. The
        // text is cut at the first " : ". The colon in "UNIQUE constraint failed: account.owner"
        // has no space before it and stays.
        ComOwnedText description;
        com_take_error()->GetDescription(description.receive());
        const std::string all = shr_to_utf8(description.view());
        return all.substr(0, all.find(" : "));
    }

    const WorkingFolder folder;
};

TEST_F(Books, AreKeptByClients) {
    prepare();
    Counted books = open_books();
    EXPECT_EQ(use(books, u"first_owner"), "Ada");
    EXPECT_EQ(enter(books, u"Chie", 30), "");
    // Only this insert fails. Chie's stays in the open transaction, and the total is 10 + 20 + 30
    // = 60.
    EXPECT_EQ(enter(books, u"Ada", 1), "80040200");
    EXPECT_EQ(reason(), "UNIQUE constraint failed: account.owner");
    EXPECT_EQ(use(books, u"next_owner"), "Ben");
    EXPECT_EQ(use(books, u"total"), "60");

    Counted other = open_books();
    // Chie isn't committed yet, so another connection still sees 30, and it can't write while
    // `books` does.
    EXPECT_EQ(use(other, u"total"), "30");
    EXPECT_EQ(enter(other, u"Dan", 1), "80040200");
    EXPECT_EQ(reason(), "database is locked");
    // Ends the other client's transaction too, so that it doesn't stand in the way when `books`
    // commits later.
    EXPECT_EQ(use(other, u"drop"), "");

    // The rollback also closes the cursor, so the next fetch fails with the message that it isn't
    // open.
    EXPECT_EQ(use(books, u"drop"), "");
    EXPECT_EQ(use(books, u"next_owner"), "80040200");
    EXPECT_EQ(reason(), "カーソルが開かれていません");
    EXPECT_EQ(enter(books, u"Eve", 40), "");
    // Ending the object commits Eve's 40, which the other client now sees: 10 + 20 + 40 = 70.
    books = nullptr;
    EXPECT_EQ(use(other, u"total"), "70");
    other = nullptr;
    // Holds only once both clients have let go of their objects.
    EXPECT_TRUE(KXOLE_GetApplicationData()->CanUnloadNow());
}

TEST_F(Books, AreKeptBesideTheClientScriptsOwnTransaction) {
    prepare({R"(oleobject app, books
string names[3], failure
long total
sqlca.dbms = "sqlite"
sqlca.database = "T:\books.db"
sqlca.dbparm = "timeout=0"
connect;
declare c cursor for select owner from account order by owner;
open c;
fetch c into :names[1];
app = create oleobject
app.ConnectToNewObject("Korvex.Application")
app.LibraryList = ")" +
             shr_to_utf8(library()) + R"("
books = app.CreateObject("n_books")
books.log_in("timeout=0")
names[2] = books.first_owner()
fetch c into :names[3];
rollback;
books.drop()
books.enter("Chie", 30)
insert into account values ('Dan', 40);
failure = sqlca.sqlerrtext
try
    books.enter("Ada", 1)
catch (OLERuntimeError e)
    failure += ", " + Left(e.Description, 6)
end try
books.drop()
select sum(balance) into :total from account;
disconnect;
return names[1] + names[2] + names[3] + " " + failure + " " + String(total))"});
    // Two separate cursors give Ada, Ada and Ben. Dan is refused because the object's transaction
    // holds the lock with Chie's entry, and the second Ada breaks the primary key. The object's
    // `drop` then takes Chie back, so the sum is 30 again.
    EXPECT_EQ(call(0), "\"AdaAdaBen database is locked, UNIQUE 30\"");
}

TEST_F(Books, TakeClientsOfManyThreads) {
    prepare();
    std::vector<std::thread> clients;
    for (int client = 0; client < 4; ++client) {
        // `client` is captured by value, because the loop changes it while the threads run.
        clients.emplace_back([&, client] {
            {
                // The inner block ends the object before this thread calls DllCanUnloadNow.
                const Counted books = open_books(u"");
                for (int i = 0; i < 20; ++i) {
                    // Owners such as "2.7" are unique over all threads, so the primary key never
                    // refuses one. The commit after each entry lets the other writers in.
                    EXPECT_EQ(enter(books, shr_format(u"%d.%d", client, i), 1), "");
                    EXPECT_EQ(use(books, u"keep"), "");
                }
            }
            DllCanUnloadNow();
        });
    }
    for (std::thread& client : clients)
        client.join();
    // The first 30 and 4 threads with 20 entries of 1 make 110.
    EXPECT_EQ(use(open_books(), u"total"), "110");
}

} // namespace
