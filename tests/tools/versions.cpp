// Applications of several files that were built at different times, with classes that have changed between.
#include "os/os_module.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <filesystem>
#include <fstream>
#include <map>
#include <sstream>

namespace fs = std::filesystem;

namespace {

using Sources = std::map<std::string, std::string>;

// Each test has a folder of its own, in which build() makes the applications and libraries and
// shell() runs them. A test mostly builds a library with one version of some classes and an
// application with another, then compares what the message boxes say.
class Versions : public testing::Test {
protected:
    Versions() {
        char name[] = "/tmp/kxtestXXXXXX";
        folder_ = mkdtemp(name);
    }
    ~Versions() override { fs::remove_all(folder_); }

    // Everything that the programs say, which is their message boxes' captions and texts.
    std::string shell(const std::string& command) const {
        // The parentheses make one command of what they hold, so that both streams of all its
        // parts land in `said`, which each call writes anew. The exit status is dropped: tests
        // judge by the text alone.
        std::ignore = std::system(("cd " + folder_.string() + " && (" + command + ") >said 2>&1").c_str());
        return (std::stringstream() << std::ifstream(folder_ / "said").rdbuf()).str();
    }

    // A library's application has nothing but its name.
    void build(const std::string& name, Sources sources) const {
        // The sources are a copy so that they can be completed: a library "plugin" without an .sra
        // file gets plugin.sra.
        if (std::ranges::none_of(sources, [](const auto& each) { return each.first.ends_with(".sra"); }))
            sources[name + ".sra"] = "global type " + name + " from application\nend type\n";
        fs::remove_all(folder_ / "sources");
        fs::create_directory(folder_ / "sources");
        for (const auto& [file, text] : sources)
            std::ofstream(folder_ / "sources" / file) << text;
        const fs::path engine = fs::path(os_program_path()).parent_path().parent_path();
        // A build must say nothing. This is an expectation and no assertion, so the test goes on
        // after a failure, and its later output may differ for that reason alone.
        EXPECT_EQ(shell("'" + (engine / "kxbuild").string() + "' sources -o " + name), "");
    }

private:
    fs::path folder_;
};

// Variables and routines come as whole lines with their line breaks, because they are joined
// without one. No variables means no block for them at all.
std::string user_object(const std::string& name, const std::string& ancestor, const std::string& variables,
                        const std::string& routines) {
    return "global type " + name + " from " + ancestor + "\nend type\n" +
           (variables.empty() ? "" : "type variables\n" + variables + "end variables\n") + routines;
}

// What both applications have in their own version.
constexpr char LOG_ROUTINES[] = R"(public function long add (string text);
lines = lines + text
written = written + 1
return written
end function
public function string head (long count);
return Left(lines, count)
end function
public function string head (string last);
return Left(lines, Pos(lines, last))
end function
event type long noted (long level);
return level
end event
)";

// n_user reaches n_log from outside, by its fields, two overloads of head and an event; n_heir
// does so from within, as a descendant that overrides and calls super. Both are compiled with this
// n_log, whose first field is lines, and later meet the application's.
const Sources PLUGIN = {
    {"n_log.sru", user_object("n_log", "nonvisualobject", "string lines\nlong written\n", LOG_ROUTINES)},
    {"s_point.srs", "global type s_point from structure\nlong x\nlong y\nend type\n"},
    {"f_twice.srf", "global type f_twice from function_object\nend type\n"
                    "global function string f_twice (string text);\nreturn text + text\nend function\n"},
    {"n_user.sru", user_object("n_user", "nonvisualobject", "", R"(public function string use (n_log log);
s_point p
p.x = 3
p.y = 4
log.add("b;")
log.lines = log.lines + "c"
return log.lines + String(log.written) + log.head(1) + log.head(";") + String(log.event noted(p.x * 10 + p.y))
end function
public function string twice ();
return f_twice("z")
end function
)")},
    {"n_heir.sru",
     user_object("n_heir", "n_log", "long own = 10\n", R"(public function long add (string text);
own = own + 1
return super::add("<" + text + ">") + own
end function
public function string more ();
this.add("x")
return lines + String(own) + String(written)
end function
event type long noted (long level);
return super::event noted(level) + 1
end event
)")},
};

// The rest of a function that does one case after the other, and returns what each has `seen` or raised.
std::string tells_each(int count, const std::string& cases, const std::string& catches = "") {
    // The script before this has to declare `i` and `seen`, and this text ends its function. An
    // error ends only its own case: a value of 10 and then an error 11 give "10, error 11, ".
    // Handlers in `catches` stand before the general one, so that they get their errors first.
    return "for i = 1 to " + std::to_string(count) + "\n    try\n        choose case i\n" + cases +
           "        end choose\n" + catches + R"(    catch (runtimeerror e)
        seen += "error " + String(e.number)
    end try
    seen += ", "
next
return seen
end function
)";
}

// The source of an application that puts questions to an object of a library's class.
std::string asks(const std::string& type, const std::string& listing, const std::string& questions) {
    // The class is named in a string and created at run time, since the application is built
    // without it. `listing` has to put the library on the list before that, and the questions find
    // the object in `other`.
    return "global type app from application\nend type\nevent open;\nstring name = \"" + type +
           "\"\nnonvisualobject other\n" + listing + "\nother = create using name\n" + questions +
           "\nend event\n";
}

// The first log is of the application's own n_log, and the plugin's code gets it as an argument.
// The two try blocks are apart, so that an error with n_user still lets n_heir be tried.
const std::string MAIN = R"(global type app from application
end type
event open;
n_log log
nonvisualobject other
string name = "n_user"
AddToLibraryList("plugin")
other = create using name
log = create n_log
log.add("a")
try
    MessageBox("uses", other.dynamic use(log))
    MessageBox("calls", other.dynamic twice())
catch (runtimeerror problem)
    MessageBox("error", String(problem.number))
end try
try
    name = "n_heir"
    log = create using name
    MessageBox("heir", String(log.add("a")) + log.lines + log.head(2) + String(log.event noted(7)))
    other = log
    MessageBox("own", other.dynamic more())
catch (runtimeerror refusal)
    MessageBox("error", String(refusal.number))
end try
end event
)";

// The application's classes have gained members before those that both have.
TEST_F(Versions, AnAddedLibraryWorksWithClassesThatHaveGrown) {
    build("plugin", PLUGIN);
    // New fields, an overload of head and an event stand before the old ones, so a place that the
    // plugin counted for itself would lead to another member here: its first field of s_point is
    // x, the application's is name.
    build("app",
          {{"app.sra", MAIN},
           {"s_point.srs", "global type s_point from structure\nstring name\nlong x\nlong y\nend type\n"},
           {"n_log.sru", user_object("n_log", "nonvisualobject",
                                     "string prefix = \"pre\"\nlong others[]\nstring lines\nlong written\n",
                                     std::string(R"(public subroutine clear_all ();
lines = "cleared"
end subroutine
public function string head (boolean all);
return "all"
end function
event type long early (long level);
return -1
end event
)") + LOG_ROUTINES)}});
    // The log grows from "a" to "ab;" and "ab;c"; then come 2 for written, head(1) "a", head(";")
    // "ab;" and 3 * 10 + 4. In the heir, own rises from 10 to 11 and add returns 1 + 11 = 12;
    // more() makes own 12 and written 2, hence "122".
    EXPECT_EQ(shell("./app"), "uses\nab;c2aab;34\ncalls\nzz\nheir\n12<a><a8\nown\n<a><x>122\n");
}

// They had the same number when the library was built.
TEST_F(Versions, FieldsOfOneNameAreToldApart) {
    // `name` comes first in both classes in the plugin, but only n_a gains a field before it in
    // the application. The two reads have to be resolved by class: one place for both would miss
    // in one of them.
    const std::string name = "string name = \"";
    build("plugin", {{"n_a.sru", user_object("n_a", "nonvisualobject", name + "a\"\n", "")},
                     {"n_b.sru", user_object("n_b", "nonvisualobject", name + "b\"\n", "")},
                     {"n_reader.sru", user_object("n_reader", "nonvisualobject", "",
                                                  "public function string read (n_a a, n_b b);\n"
                                                  "return a.name + b.name\nend function\n")}});
    build("app", {{"app.sra", R"(global type app from application
end type
event open;
string name = "n_reader"
nonvisualobject reader
n_a a
n_b b
AddToLibraryList("plugin")
reader = create using name
a = create n_a
b = create n_b
MessageBox("names", reader.dynamic read(a, b))
end event
)"},
                  {"n_a.sru", user_object("n_a", "nonvisualobject", "long added\n" + name + "a\"\n", "")},
                  {"n_b.sru", user_object("n_b", "nonvisualobject", name + "b\"\n", "")}});
    EXPECT_EQ(shell("./app"), "names\nab\n");
}

// It has one in the older build alone, or in the newer.
TEST_F(Versions, AConstructorRunsOnceWhetherOrNotTheAncestorHasOne) {
    // ClassName() tells the object's class, so a script of n_base would say n_heir as well, and
    // only the count of messages shows whether one ran. The heir has both events itself, and
    // neither calls the ancestor's.
    const std::string events = "event constructor;\nMessageBox(ClassName(), \"made\")\nend event\n"
                               "event destructor;\nMessageBox(ClassName(), \"ended\")\nend event\n";
    for (const bool grown : {false, true}) {
        // With grown false the plugin's n_base has the events and the application's has none; with
        // true it is the other way round. The heir is the plugin's in both rounds.
        build("plugin", {{"n_base.sru", user_object("n_base", "nonvisualobject", "", grown ? "" : events)},
                         {"n_heir.sru", user_object("n_heir", "n_base", "", events)}});
        build("app", {{"app.sra", "global type app from application\nend type\nevent open;\n"
                                  "string name = \"n_heir\"\nn_base made\nAddToLibraryList(\"plugin\")\n"
                                  "made = create using name\nend event\n"},
                      {"n_base.sru", user_object("n_base", "nonvisualobject", "", grown ? events : "")}});
        EXPECT_EQ(shell("./app"), "n_heir\nmade\nn_heir\nended\n") << grown;
    }
}

// What has changed its type is an error, and never read as what it was.
TEST_F(Versions, AnAddedLibraryMeetsErrorsWhereMembersHaveChanged) {
    build("plugin", PLUGIN);
    // Here `lines` is a long, `head` is missing and f_twice has a long for a string. Each way gets
    // an object and a try block of its own, so an error in one doesn't hide the next.
    build("app",
          {{"app.sra", R"(global type app from application
end type
event open;
n_log log
nonvisualobject other
string name, way, ways[] = {"use", "twice", "more"}
long i
AddToLibraryList("plugin")
log = create n_log
for i = 1 to 3
    way = ways[i]
    name = "n_user"
    if way = "more" then name = "n_heir"
    other = create using name
    try
        choose case way
        case "use"; other.dynamic use(log)
        case "twice"; other.dynamic twice()
        case "more"; other.dynamic more()
        end choose
        MessageBox(way, "done")
    catch (runtimeerror problem)
        MessageBox(way, String(problem.number))
    end try
next
end event
)"},
           {"f_twice.srf", "global type f_twice from function_object\nend type\n"
                           "global function long f_twice (long number);\nreturn number\nend function\n"},
           {"n_log.sru", user_object("n_log", "nonvisualobject", "long lines\n",
                                     "public function long add (string text);\nlines = 5\nreturn 1\n"
                                     "end function\nevent type long noted (long level);\n"
                                     "return level\nend event\n")}});
    // Error 13 is that of a field whose type has changed, 21 that of a function that isn't there
    // with the expected parameters and result.
    EXPECT_EQ(shell("./app"), "use\n13\ntwice\n21\nmore\n13\n");
}

// An older build had the field in the common ancestor, so that its scripts use it in all heirs.
TEST_F(Versions, AFieldThatOnlyHeirsStillHaveIsFoundInEachOfThem) {
    // x is listed first in n_first but second in n_second, and n_third has none, so no single
    // place serves all the heirs.
    const auto heir = [](const std::string& name, const std::string& fields) {
        return "global type " + name + " from n_base\n" + fields + "end type\n";
    };
    const std::string own = "public function long own ();\nlong i\nfor i = 1 to 3\nx += 1\nnext\nreturn x\n"
                            "end function\n";
    build("plugin",
          {{"n_base.sru", "global type n_base from nonvisualobject\nlong x = 1\nlong y = 2\nend type\n"},
           {"n_first.sru", heir("n_first", "long x = 11\nlong a = 100\n") + own},
           {"n_second.sru", heir("n_second", "long b = 200\nlong x = 22\n") + own},
           {"n_third.sru", heir("n_third", "long c = 300\n") + own},
           {"n_reader.sru", user_object("n_reader", "nonvisualobject", "", R"(public function string read ();
n_base list[]
n_first first
n_second second
n_third third
string seen
long i
first = create n_first
second = create n_second
third = create n_third
list = {first, second, third, second}
for i = 1 to 4
    try
        list[i].x ++
        seen += String(list[i].x) + " "
    catch (runtimeerror problem)
        seen += "error " + String(problem.number) + " "
    end try
next
seen += String(first.own()) + " " + String(second.own()) + " "
try
    seen += String(third.own())
catch (runtimeerror lost)
    seen += "error " + String(lost.number)
end try
return seen
end function
)")}});
    build("app", {{"app.sra", asks("n_reader", R"(AddToLibraryList("plugin"))",
                                   R"(MessageBox("read", other.dynamic read()))")},
                  {"n_base.sru", "global type n_base from nonvisualobject\nlong y = 2\nend type\n"}});
    // x goes from 11 to 12 and from 22 to 23, is missing in n_third, and goes to 24 as n_second
    // comes round again after the error. own() then adds 3 to each: 15 and 27.
    EXPECT_EQ(shell("./app"), "read\n12 23 error 13 24 15 27 error 13\n");
}

// What the code relies on has changed, though the cells are read alike.
TEST_F(Versions, AFieldOrEventThatIsDeclaredOtherwiseIsAnError) {
    const std::string events = "event noted;\nend event\n";
    build("plugin",
          {{"n_old.sru", user_object("n_old", "nonvisualobject", "long number\n", "")},
           {"n_item.sru",
            "global type n_item from nonvisualobject\nevent noted (long number)\nevent lost ()\nend type\n"
            "type variables\nlong computed\nlong fixed\nlong grid[2, 3]\nlong week[1 to 3]\nn_old part\n"
            "long same = 5\nend variables\n" +
                events},
           {"n_user.sru", user_object("n_user", "nonvisualobject", "", R"(public function string use ();
n_item item
string seen
long i
item = create n_item
for i = 1 to 8
    try
        choose case i
        case 1; seen += String(item.same)
        case 2; seen += String(item.computed)
        case 3; item.fixed = 3
        case 4; item.grid[1, 2] += 1
        case 5; seen += String(item.week[1])
        case 6; item.part = create n_old
        case 7; item.event noted(3)
        case 8; item.event lost()
        end choose
        seen += ", "
    catch (runtimeerror problem)
        seen += "error " + String(problem.number) + ", "
    end try
next
item.dynamic event lost()
return seen
end function
)")}});
    // Only `same` is left as it was: `computed` goes through functions, `fixed` is constant, the
    // arrays have other bounds, `part` is of another class, noted returns a string and lost isn't
    // declared.
    build("app",
          {{"app.sra",
            asks("n_user", R"(AddToLibraryList("plugin"))", R"(MessageBox("use", other.dynamic use()))")},
           {"n_new.sru", user_object("n_new", "nonvisualobject", "string text\n", "")},
           {"n_item.sru",
            "global type n_item from nonvisualobject\nevent type string noted (long number)\nend type\n"
            "type variables\nindirect long computed {put, get}\nconstant long fixed = 1\nlong grid[3, 3]\n"
            "long week[0 to 3]\nn_new part\nlong same = 5\nend variables\n"
            "public function long get ();\nreturn 1\nend function\n"
            "public subroutine put (long value);\nend subroutine\nevent noted;\nreturn \"\"\nend event\n"}});
    // `same` gives 5, the five changed fields give 13 and the two events 21. The dynamic call of
    // lost after the loop is outside the try block, and the answer still arrives: an event that is
    // called dynamically may be missing.
    EXPECT_EQ(shell("./app"),
              "use\n5, error 13, error 13, error 13, error 13, error 13, error 21, error 21, \n");
}

// The application declares the variables that the library uses. It may make an object of its own class.
TEST_F(Versions, AGlobalVariableThatHasBecomeAnotherIsAnError) {
    const auto variables = [](const std::string& text) {
        return "global variables\n" + text + "end variables\n";
    };
    // The values differ from the application's so that a library with variables of its own would
    // show: `same` would be 1 instead of 10.
    build("plugin",
          {{"plugin.sra",
            variables("long same = 1\nlong one = 2\nlong several[2]\nlong grid[2, 3]\nlong object\n") +
                "global type plugin from application\nend type\n"},
           {"n_user.sru", user_object("n_user", "nonvisualobject", "", R"(public function string use ();
string seen
long i
)" + tells_each(6, R"(        case 1; seen += String(same)
        case 2; seen += ClassName(sqlca)
        case 3; one ++
        case 4; several[1] = 3
        case 5; seen += String(grid[1, 2])
        case 6; seen += String(object)
)"))}});
    // The order is another, and `same` alone is as the library declares it. sqlca may be an
    // n_login, which descends from transaction, but an array doesn't stand in for a single value,
    // nor an object for a long.
    build("app",
          {{"app.sra",
            "forward\nglobal type app from application\nend type\nglobal n_login sqlca\nend forward\n" +
                variables("long grid[3, 3]\nlong one[2]\nlong several\nlong same = 10\nn_login object\n") +
                asks("n_user", R"(AddToLibraryList("plugin"))", R"(MessageBox("use", other.dynamic use())
MessageBox("again", other.dynamic use()))")},
           {"n_login.sru", "global type n_login from transaction\nend type\n"}});
    // The second call runs the same code again and has to meet the same errors, not only on first
    // use.
    EXPECT_EQ(shell("./app"), "use\n10, n_login, error 11, error 11, error 11, error 11, \n"
                              "again\n10, n_login, error 11, error 11, error 11, error 11, \n");
}

// Between the calls another library takes the place of the one that has the class.
TEST_F(Versions, CodeThatHasRunMeetsAnotherVersionOfAClass) {
    const auto item = [](const std::string& variables) {
        return user_object("n_item", "nonvisualobject", variables, "");
    };
    const auto add = [&](const std::string& name, const std::string& variables) {
        build(name, {{"n_item.sru", item(variables)}});
    };
    // Both have x and y at other places than the plugin does, and with other values, so the sum
    // tells what was read: the plugin's first place holds `other` in the first library and would
    // give 100 * 99 = 9900.
    add("one", "long other = 99\nlong y = 20\nlong x = 10\n");
    add("two", "string name\nlong x = 100\nlong z\nlong y = 200\n");
    build("plugin", {{"n_item.sru", item("long x = 1\nlong y = 2\n")},
                     {"n_walker.sru", user_object("n_walker", "nonvisualobject", "",
                                                  "public function string walk (n_item item);\nlong i, sum\n"
                                                  "for i = 1 to 100\nsum += item.x\nitem.y ++\nnext\n"
                                                  "return String(sum) + \" \" + String(item.y)\n"
                                                  "end function\n")}});
    // The libraries are searched in the order of the list, so `one` and `two` hide the plugin's
    // n_item. The walker lives through the change, while the first item is destroyed before it, so
    // that its class is no longer in use.
    build("app", {{"app.sra", R"(global type app from application
end type
event open;
string walker_name = "n_walker", item_name = "n_item"
nonvisualobject walker, item
SetLibraryList("one,plugin")
walker = create using walker_name
item = create using item_name
MessageBox("one", walker.dynamic walk(item))
destroy item
SetLibraryList("two,plugin")
item = create using item_name
MessageBox("two", walker.dynamic walk(item))
end event
)"}});
    // 100 * 10 is 1000 and 20 + 100 is 120; then 100 * 100 is 10000 and 200 + 100 is 300.
    EXPECT_EQ(shell("./app"), "one\n1000 120\ntwo\n10000 300\n");
}

// Its numbers are those of the library that leaves the list, which the heirs' own code has in part not used
// yet. All else of that library goes.
TEST_F(Versions, AClassInUseKeepsItsAncestor) {
    const auto base = [](const std::string& variables, const std::string& name) {
        return user_object("n_base", "nonvisualobject", variables,
                           "public function string who ();\nreturn \"" + name + "\"\nend function\n");
    };
    // This function's answer follows the list and not the objects in use: "patch" at first, "main"
    // later, even when an object made under the patch calls it.
    const auto library = [](const std::string& name) {
        return "global type f_library from function_object\nend type\n"
               "global function string f_library ();\nreturn \" " +
               name + "\"\nend function\n";
    };
    build("patch", {{"f_library.srf", library("patch")},
                    {"n_base.sru", base("string added\nlong y = 20\nlong x = 10\n", "new")}});
    // some() reads x but neither y nor own, which all() first reads after the patch has left the
    // list. n_looked_into is at first only asked for its ancestor's name, and that is enough to
    // tie it to the patch's n_base.
    build("main",
          {{"f_library.srf", library("main")},
           {"n_base.sru", base("long x = 1\nlong y = 2\n", "old")},
           {"n_looked_into.sru", user_object("n_looked_into", "n_base", "",
                                             "public function string all ();\nreturn String(x) + who()\n"
                                             "end function\n")},
           {"n_heir.sru", user_object("n_heir", "n_base", "long own = 5\n",
                                      "public function string some ();\nreturn String(x) + f_library()\n"
                                      "end function\npublic function string all ();\n"
                                      "return String(x) + \" \" + String(y) + \" \" + String(own) + who() + "
                                      "f_library()\nend function\n")}});
    // Destroying the four objects and emptying the list lets go of the classes, so that the last
    // object is made with main's n_base.
    build("app", {{"app.sra", R"(global type app from application
end type
event open;
string heir = "n_heir", base = "n_base", other = "n_looked_into"
nonvisualobject first, second, third, fourth
SetLibraryList("patch,main")
first = create using heir
MessageBox("some", first.dynamic some() + " " + FindClassDefinition(other).ancestor.name)
SetLibraryList("main")
second = create using heir
third = create using base
fourth = create using other
MessageBox("all", first.dynamic all() + ", " + second.dynamic all() + ", " + third.dynamic who() + ", " + fourth.dynamic all())
destroy first
destroy second
destroy third
destroy fourth
SetLibraryList("")
SetLibraryList("main")
first = create using heir
MessageBox("anew", first.dynamic all())
end event
)"}});
    // Both heirs have x 10, y 20 and "new", even the second, which was created after the change,
    // because their class was in use. A plain n_base is looked up again and is "old". After the
    // new start the values are 1 and 2.
    EXPECT_EQ(shell("./app"), "some\n10 patch n_base\n"
                              "all\n10 20 5new main, 10 20 5new main, old, 10new\n"
                              "anew\n1 2 5old main\n");
}

// A patch comes while the application works: the classes that it has used by then keep their versions, and
// those that come later know the patch's.
TEST_F(Versions, WhatALatePatchHasIsOfTheSameClassesAsWhatWasThereBefore) {
    // n_value is autoinstantiate in main alone, which makes the assignment of case 11 an error for
    // code that knows the patch's. secret() is private, and ask() calls it on another object, so
    // the two have to count as the same class.
    const auto classes = [](const std::string& library, const std::string& point, const std::string& fields) {
        return Sources{{"s_point.srs", "global type s_point from structure\n" + point + "end type\n"},
                       {"e_side.srs", "global type e_side enumerated\nleft_side!,\nright_side!\nend type\n"},
                       {"n_base.sru", user_object("n_base", "nonvisualobject", fields,
                                                  "private function long secret ();\nreturn x\nend function\n"
                                                  "public function long ask (n_base other);\n"
                                                  "return other.dynamic secret()\nend function\n")},
                       {"n_heir.sru", user_object("n_heir", "n_base", "", "")},
                       {"n_value.sru", "global type n_value from nonvisualobject" +
                                           std::string(library == "main" ? " autoinstantiate" : "") +
                                           "\nend type\ntype variables\n" + fields + "end variables\n"},
                       {"n_problem.sru", user_object("n_problem", "runtimeerror", fields, "")}};
    };
    Sources sources = classes("main", "long x\nlong y\n", "long x\nlong lost\n");
    // n_maker is in main alone and is created before the patch comes, so what it makes is of the
    // classes known by then. It hands objects and structures out in each way there is here: as
    // results, in arrays of any, by throwing and by reference.
    sources["n_maker.sru"] =
        user_object("n_maker", "nonvisualobject", "", R"(public function s_point point (long n);
s_point made
made.x = n
made.y = 2
return made
end function
public function n_base heir (long n);
n_heir made
made = create n_heir
made.x = n
made.lost = 4
return made
end function
public function e_side side ();
return right_side!
end function
public function n_value value ();
n_value made
return made
end function
public function any things ();
any made[]
made = {point(5), heir(6), side()}
return made
end function
public subroutine fail ();
n_problem problem
problem = create n_problem
problem.x = 7
throw problem
end subroutine
public function string sum (s_point point, n_base base, s_point points[]);
return String(point.x + base.x + UpperBound(points))
end function
public function string move (ref s_point point, ref n_base base);
point.x++
base = heir(point.x)
return "moved"
end function
)");
    // The cases build on each other: base from case 6 serves 7 and 8, and own.x stays 1 until 9
    // and 10 raise it to 2 and 3. The two points of case 5 are counted in the sum 1 + 10 + 2 = 13.
    const std::string user = R"(public function string run (n_maker maker);
nonvisualobject other
string seen
s_point point, own, points[]
n_base base
n_heir heir
n_value value
e_side side
any things[]
long i
other = maker
own.x = 1
own.y = 2
)" + tells_each(12, R"(        case 1
            point = maker.point(1)
            seen += String(point.x) + String(point.y) + String(point = own) + String(maker.point(2) = own)
        case 2
            base = maker.heir(3)
            heir = base
            seen += String(heir.x)
        case 3
            things = maker.things()
            point = things[1]
            heir = things[2]
            side = things[3]
            seen += String(point.x) + String(heir.x) + String(things[3] = right_side!) + String(side = maker.side())
        case 4
            maker.fail()
        case 5
            points = {own, maker.point(3)}
            seen += String(points[1].x) + String(points[2].x)
        case 6
            base = create n_heir
            base.x = 10
            seen += maker.sum(own, base, points)
        case 7
            seen += other.dynamic sum(own, base, points)
        case 8
            seen += String(base.lost)
        case 9
            seen += maker.move(own, base) + String(own.x) + String(base.x)
        case 10
            seen += other.dynamic move(own, base) + String(own.x) + String(base.x)
        case 11
            value = maker.value()
        case 12
            heir = create n_heir
            seen += String(heir.ask(maker.heir(14)))
)",
                R"(    catch (n_problem problem)
        seen += "problem " + String(problem.x)
)");
    // One script under two names: n_early runs before the patch and keeps what it used, n_late is
    // first needed after it. The patch has neither, so both come from main.
    for (const std::string name : {"n_early", "n_late"})
        sources[name + ".sru"] = user_object(name, "nonvisualobject", "", user);
    build("main", sources);
    build("patch", classes("patch", "long y\nlong x\n", "string added\nlong x\n"));
    build("app", {{"app.sra", R"(global type app from application
end type
event open;
nonvisualobject maker, early, late
string name = "n_maker"
SetLibraryList("main")
maker = create using name
name = "n_early"
early = create using name
MessageBox("before", early.dynamic run(maker))
SetLibraryList("patch,main")
name = "n_late"
late = create using name
MessageBox("late", late.dynamic run(maker))
MessageBox("early", early.dynamic run(maker))
end event
)"}});
    const std::string all = "\n12truefalse, 3, 56truetrue, problem 7, 13, 13, 13, ";
    // Two cases tell the versions apart: `lost` is 0 in main's class and error 13 in the patch's,
    // and case 11 adds nothing to the text or is error 23. The early object answers alike before
    // and after the patch.
    const std::string without_patch = all + "0, moved22, moved33, , 14, \n";
    EXPECT_EQ(shell("./app"), "before" + without_patch + "late" + all +
                                  "error 13, moved22, moved33, error 23, 14, \nearly" + without_patch);
}

// The object's session has got the newer library, its caller works on with the older one.
TEST_F(Versions, AnObjectOfAnotherSessionMayHaveANewerClass) {
    build("older",
          {{"s_point.srs", "global type s_point from structure\nlong x\nlong y\nend type\n"},
           {"n_far.sru", R"(global type n_far from nonvisualobject
event type long noted (long level)
event gone ()
end type
type variables
long count = 1
long size = 2
end variables
public function string show (s_point point); return String(point.x) + String(point.y)
end function
public function string twice (long number); return String(2 * number)
end function
public function string lost (long number); return "lost"
end function
event noted; return level
end event
event gone; count = 0
end event
)"},
           {"n_caller.sru", user_object("n_caller", "nonvisualobject", "", R"(public function string run ();
n_far far
s_point point
string seen
long i
SharedObjectGet("far", far)
point.x = 1
point.y = 2
)" + tells_each(7, R"(        case 1; seen += far.show(point)
        case 2; far.count += 6; seen += String(far.count)
        case 3; seen += String(far.size)
        case 4; seen += far.twice(4)
        case 5; seen += far.lost(5)
        case 6; seen += String(far.event noted(6))
        case 7; far.event gone()
)"))}});
    // s_point has its fields the other way round; n_far has another type for size, other results
    // for twice and noted, and neither lost nor gone.
    build("newer", {{"s_point.srs", "global type s_point from structure\nlong y\nlong x\nend type\n"},
                    {"n_far.sru", R"(global type n_far from nonvisualobject
event type string noted (long level)
end type
type variables
string size = "large"
long count = 10
end variables
public function long twice (long number); return 2 * number
end function
public function string show (s_point point); return String(point.x) + String(point.y)
end function
event noted; return "noted"
end event
)"}});
    // The object is registered while `newer` leads the list, and the list changes before the
    // caller is created. That order is what gives the two sessions different classes.
    build("app", {{"app.sra", R"(global type app from application
end type
event open;
string name = "n_caller"
nonvisualobject caller
SetLibraryList("newer,older")
SharedObjectRegister("n_far", "far")
SetLibraryList("older")
caller = create using name
MessageBox("seen", caller.dynamic run())
end event
)"}});
    // The point arrives by the names of its fields, as "12" and not "21", and count is the
    // object's 10 + 6. A changed field is error 39 here, not the 13 that it is within one session;
    // functions and events are 21 as elsewhere.
    EXPECT_EQ(shell("./app"), "seen\n12, 16, error 39, error 21, error 21, error 21, error 21, \n");
}

// The caller has used its class before the patch came, and so keeps it. The object's session has the patch's.
TEST_F(Versions, AStructureComesBackFromAnotherSessionAsItsCallerKnowsIt) {
    const auto point = [](const std::string& fields) {
        return "global type s_point from structure\n" + fields + "end type\n";
    };
    build("patch", {{"s_point.srs", point("long y\nlong x\n")}});
    // The point crosses between the sessions four times: as argument, as result, into `kept` and
    // out of it. Unregistering the object at the end lets the second run start another session,
    // which has the patch by then.
    build("main",
          {{"s_point.srs", point("long x\nlong y\n")},
           {"n_far.sru", user_object("n_far", "nonvisualobject", "s_point kept\n",
                                     "public function s_point next (s_point point);\n"
                                     "point.x += 10\nreturn point\nend function\n")},
           {"n_caller.sru", user_object("n_caller", "nonvisualobject", "", R"(public function string run ();
n_far far
s_point point, other
SharedObjectRegister("n_far", "far")
SharedObjectGet("far", far)
point.x = 1
point.y = 2
far.kept = far.next(point)
other = far.kept
SharedObjectUnregister("far")
return String(other.x) + " " + String(other.y)
end function
)")}});
    build("app", {{"app.sra",
                   asks("n_caller", R"(SetLibraryList("main"))", R"(MessageBox("before", other.dynamic run())
SetLibraryList("patch,main")
MessageBox("after", other.dynamic run()))")}});
    // Both runs give 1 + 10 and 2. Copies by place instead of name would add the 10 to the 2 and
    // come back as "1 12" after the patch.
    EXPECT_EQ(shell("./app"), "before\n11 2\nafter\n11 2\n");
}

// The same classes, as they are in an older and in a newer build.
Sources late_classes(const std::string& variables, const std::string& early, const std::string& build) {
    // `early` stands before who() and so moves it. `build` is part of meet() itself, whose answer
    // thus tells which file n_late came from, while the names and numbers tell the same of
    // n_first.
    return {
        {"n_first.sru",
         user_object("n_first", "nonvisualobject", variables,
                     early + "public function string who ();\nreturn name + String(number)\nend function\n")},
        {"n_late.sru", user_object("n_late", "n_first", "",
                                   "public function string meet (n_first other);\nreturn \"" + build +
                                       " \" + name + String(number) + who() + other.name + "
                                       "String(other.number) + other.who()\nend function\n")},
    };
}

// The script puts the newer file into the place of the older one before it needs the second class.
TEST_F(Versions, AFileThatIsReplacedWhileItRunsHarmsNoRun) {
    const Sources older = late_classes("string name = \"one\"\nlong number = 1\n", "", "old");
    // Each shared member lies elsewhere than in the older file, and the fields have other values,
    // so a mixture of the two would show.
    const Sources newer = late_classes("long added\nlong number = 2\nstring name = \"two\"\n",
                                       "public function long early ();\nreturn added\nend function\n", "new");
    const auto build_with = [&](const std::string& name, Sources sources, const std::string& script) {
        sources["app.sra"] = "global type app from application\nend type\nevent open;\n"
                             "nonvisualobject first, late\nstring name = \"n_first\"\n" +
                             script + "end event\n";
        build(name, sources);
    };
    const auto script = [](const std::string& file) {
        // n_first is in use by the time the file goes; n_late is first needed when the newer file
        // has its name. The older file is deleted first to make room for the move.
        return "first = create using name\nFileDelete(\"" + file + "\")\nFileMove(\"newer\", \"" + file +
               "\")\nname = \"n_late\"\nlate = create using name\n"
               "MessageBox(\"late\", late.dynamic meet(first))\n";
    };
    build_with("newer", newer, "");
    build_with("app", older, script("app"));
    EXPECT_EQ(shell("./app"), "late\nold one1one1one1one1\n");

    // The first run moved `newer` away, so it is built again. This time a library is replaced, and
    // the application has neither of the two classes itself.
    build_with("newer", newer, "");
    build_with("plugin", older, "");
    build_with("app", {}, "AddToLibraryList(\"plugin\")\n" + script("plugin"));
    EXPECT_EQ(shell("./app"), "late\nold one1one1one1one1\n");
}

// Definitions that are still in use tell what they told. The next question, and the application's own list,
// get the file that lies there now.
TEST_F(Versions, ALibraryThatIsOnlyLookedIntoCanBeReplaced) {
    // The only function is named after its build, so the list of scripts tells which file it was
    // read from.
    const auto plugin = [](const std::string& member) {
        return Sources{{"n_tool.sru", user_object("n_tool", "nonvisualobject", "",
                                                  "public function string " + member + " ();\nreturn \"" +
                                                      member + "\"\nend function\n")}};
    };
    build("newer", plugin("second"));
    build("plugin", plugin("first"));
    // `kept` holds the first definitions. Only after it is null and the garbage is collected does
    // the same question reach the file that has since taken the name. The files change places
    // again before the library joins the list.
    build("app", {{"app.sra", R"(global type app from application
end type
event open;
classdefinition kept
nonvisualobject tool
string plugin[] = {"plugin"}, name = "n_tool"
kept = FindClassDefinition(name, plugin)
FileMove("plugin", "older")
FileMove("newer", "plugin")
MessageBox("in use", f_own(FindClassDefinition(name, plugin)))
kept = null
GarbageCollect()
MessageBox("then", f_own(FindClassDefinition(name, plugin)))
FileMove("plugin", "newer")
FileMove("older", "plugin")
GarbageCollect()
AddToLibraryList("plugin")
tool = create using name
MessageBox("made", tool.dynamic first())
end event
)"},
                  {"f_own.srf", R"(global type f_own from function_object
end type
global function string f_own (classdefinition of_class);
long i
for i = 1 to UpperBound(of_class.scriptlist)
    if of_class.scriptlist[i].islocallyscripted then return of_class.scriptlist[i].name
next
return "none"
end function
)"}});
    // The last answer comes from a function that runs, not from a definition: the older file is
    // back under its name, and nothing of "second" is left in the way.
    EXPECT_EQ(shell("./app"), "in use\nfirst\nthen\nsecond\nmade\nfirst\n");
}

// The classes of a window that descends from two others and has a user object. NEW stands for what the builds
// differ in.
Sources windows(const std::string& difference) {
    // Names and texts carry the difference, while the nesting is alike. tell() goes by place, with
    // control[1], and so works with each build; own() asks for a page by the name that it had in
    // its own build.
    Sources sources = {
        {"u_part.sru", R"(global type u_part from userobject
end type
type tab_NEW from tab within u_part
end type
type page from userobject within tab_NEW
string text = "NEW"
end type
)"},
        {"w_base.srw", R"(global type w_base from window
end type
type pages from tab within w_base
end type
type NEW from userobject within pages
string text = "NEW"
end type
type button from commandbutton within NEW
string text = "NEW"
end type
)"},
        {"w_middle.srw", "global type w_middle from w_base\nend type\n"},
        {"w_heir.srw", R"(global type w_heir from w_middle
end type
public function string tell ();
tab part_tab
commandbutton button
part_tab = part.control[1]
button = pages.control[1].control[1]
return ClassName(part_tab) + " " + part_tab.control[1].text + " " + pages.control[1].text + " " + button.text
end function
public function string own ();
return pages.NEW.text
end function
type part from u_part within w_heir
end type
type pages from w_middle`pages within w_heir
end type
type NEW from w_middle`NEW within pages
string text = "own"
end type
)"},
    };
    for (auto& [file, text] : sources) {
        // Each search starts from the beginning, so the loop ends only because the difference
        // doesn't contain NEW itself. "early" makes tab_NEW into tab_early.
        for (size_t at; (at = text.find("NEW")) != text.npos;)
            text.replace(at, 3, difference);
    }
    return sources;
}

TEST_F(Versions, AWindowOpensThoughItsAncestorsHaveOtherControls) {
    const auto build_with = [&](const std::string& name, const std::string& difference,
                                const std::string& script) {
        Sources sources = windows(difference);
        // Without w_heir the application has to take it from the plugin, whose copies of the
        // ancestors may differ from its own.
        if (name == "app")
            sources.erase("w_heir.srw");
        sources["app.sra"] = "global type app from application\nend type\n" + script;
        build(name, sources);
    };
    // All four pairs of builds: two that agree, and two in which the ancestors have controls that
    // the heir's code doesn't know.
    for (const std::string here : {"early", "late"}) {
        build_with("app", here, R"(event open;
w_middle w
AddToLibraryList("plugin")
Open(w, "w_heir")
try
    MessageBox("shown", w.dynamic tell())
    MessageBox("own", w.dynamic own())
catch (runtimeerror problem)
    MessageBox("error", String(problem.number))
end try
Close(w)
end event
)");
        for (const std::string there : {"early", "late"}) {
            build_with("plugin", there, "");
            // The application's ancestors decide what is in the window, so names and texts follow
            // `here`, in the user object's tab too.
            const std::string shown = "shown\ntab_" + here + " " + here + " ";
            // An empty DISPLAY makes the program run without a desktop, which it says first. If
            // the builds agree, the heir's text "own" is in the page; otherwise the page keeps its
            // ancestor's text, and own() asks for a name that the window lacks, which is error 13.
            EXPECT_EQ(shell("DISPLAY= ./app"), "There is no display, so windows aren't visible.\n" + shown +
                                                   (here == there ? "own " + here + "\nown\nown\n"
                                                                  : here + " " + here + "\nerror\n13\n"))
                << here << there;
        }
    }
}

} // namespace
