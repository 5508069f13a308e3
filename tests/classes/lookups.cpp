// What the development environment asks about the names and routines of compiled classes.
#include "api/kxmodules.h"
#include "api/kxtools.h"
#include "classes/calls/obsearch.h"
#include "classes/instances/obobjloc.h"
#include "classes/queries/obclassinfo.h"
#include "classes/routines/obprotoquery.h"
#include "classes/sources/obscript.h"
#include "classes/types/obfield.h"
#include "engine/errors/rterror.h"
#include "support/source_library.h"

namespace {

// Compiles a small library for each test: an application with global variables and an external
// function, a global function, and n_heir below n_base, each with a nested class part. The name
// twice is both a global variable and a shared variable of n_base, which shows where a search
// looks first.
class Lookups : public SourceLibrary {
protected:
    // Both keys exist only once SetUp has compiled the library.
    OB_CLASS_KEY base = OB_NO_CLASS_KEY;
    OB_CLASS_KEY heir = OB_NO_CLASS_KEY;

    void SetUp() override {
        // The tests look up global variables and getpid from other classes. These come from world,
        // so it is made the default application.
        ob_set_default_appl(ctx, library(), u"world");
        compile({{u"world.apl", R"(global variables
long everywhere, twice
end variables
global type world from application
end type
global world world
type prototypes
function long getpid () library "libc.so.6"
end prototypes)"},
                 {u"half.fun", R"(global type half from function_object
end type
global function double half (double n);
return n / 2
end function)"},
                 {u"n_base.udo", R"(shared variables
long twice
end variables
global type n_base from nonvisualobject
event changed ()
end type
type prototypes
function long getuid () library "libc.so.6"
end prototypes
type variables
constant long LIMIT = 3
privatewrite long count
end variables
subroutine clear ();
end subroutine
event changed;
count++
end event
type part from nonvisualobject within n_base
end type)"},
                 {u"n_heir.udo", R"(global type n_heir from n_base
end type
event changed;
return
end event
type part from n_base`part within n_heir
end type)"}});
        base = key(u"n_base");
        heir = key(u"n_heir");
    }

    // The name is resolved in the group of `outer`, so n_base and n_heir each give their own part.
    OB_CLASS_KEY part_of(OB_CLASS_KEY outer) { return ob_class_reference(ctx, ob_key_group(outer), u"part"); }

    // The names in a list of slots of the base class, behind those of the system classes.
    std::u16string names(uint16_t* slots, const uint32_t& count) {
        std::u16string all;
        // `count` is a reference because callers write it next to the call that fills it. The
        // order in which arguments are evaluated isn't fixed, so a plain value could be read too
        // early.
        for (const uint16_t id : std::span(slots, count)) {
            // An id that is also a valid event of nonvisualobject comes from the system class and
            // would only clutter the comparison.
            if (!ob_is_valid_event_index(ctx, system_class(u"nonvisualobject"), id))
                all.append(ob_get_routine_name(ctx, base, id)).append(u" ");
        }
        // The queries leave their list to the caller, so this helper ends its life.
        ob_free_memory(ctx, slots);
        return all;
    }
};

// From n_base the shared twice hides the global one; from n_heir the global one is found, as
// shared variables aren't inherited. In the kinds 1 is global, 2 shared, 3 a field of the class or
// its ancestor, 4 a field seen from a nested class and 0 nothing.
TEST_F(Lookups, OfVariables) {
    struct Case {
        OB_CLASS_KEY from;
        const char16_t* name;
        uint32_t kind;
        uint32_t constant = 0;
        uint32_t restricted = 0;
    };
    // LIMIT is found as limit, since case doesn't count. The flag behind its kind marks the
    // constant; the last one marks count, which n_base declares privatewrite and so closes to
    // n_heir for writing.
    const Case cases[] = {{base, u"everywhere", 1},    {base, u"twice", 2},       {heir, u"twice", 1},
                          {heir, u"limit", 3, 1},      {heir, u"count", 3, 0, 1}, {heir, u"nothing", 0},
                          {part_of(heir), u"count", 4}};
    for (const Case& c : cases) {
        OB_SYMBOL_FOUND found;
        EXPECT_EQ(ob_symbol_search_extended(ctx, c.from, false, c.name, false, false, &found), c.kind != 0);
        EXPECT_EQ(std::tie(found.kind, found.field_flag, found.restricted_write),
                  std::tie(c.kind, c.constant, c.restricted))
            << shr_to_utf8(c.name);
    }
}

// The origin is 0 for a system function, 1 for an external function of the application and 2 for a
// global function.
TEST_F(Lookups, OfFunctionsWithoutAnObject) {
    const auto origin = [&](const char16_t* name, std::vector<uint16_t> types) { // or minus the status
        uint16_t result;
        uint32_t status;
        OB_FUNCCALL_INFO* info =
            ob_func_search(ctx, name, types.data(), static_cast<uint32_t>(types.size()), &result, &status);
        // The minus works on an unsigned number and wraps around; the cast makes it negative
        // again. A status of 1 becomes 4294967295 and then -1, which no origin can be.
        const auto told = static_cast<int32_t>(info ? info->origin : -status);
        ob_del_funccall_info(ctx, info);
        return told;
    };
    EXPECT_EQ(origin(u"trim", {OB_STRING}), 0);
    EXPECT_EQ(origin(u"getpid", {}), 1);
    // An int is accepted for the double parameter. The date on the next line isn't, and that gives
    // another status than an unknown name.
    EXPECT_EQ(origin(u"half", {OB_INT}), 2);
    EXPECT_EQ(origin(u"half", {OB_DATE}), -int{OB_TYPES_DIFFER});
    EXPECT_EQ(origin(u"nothing", {}), -int{OB_NAME_UNKNOWN});
}

TEST_F(Lookups, OfSlotsAndEvents) {
    uint32_t count;
    // n_heir has no function of its own: this pair of flags brings the inherited clear, the pair
    // on the next line nothing. The external getuid is in none of these lists.
    EXPECT_EQ(names(ob_get_function_vtable_ids(ctx, heir, false, true, &count), count), u"clear ");
    EXPECT_EQ(names(ob_get_function_vtable_ids(ctx, heir, true, false, &count), count), u"");
    EXPECT_EQ(names(ob_get_function_vtable_ids_for_ide(ctx, base, true, false, &count), count), u"clear ");
    EXPECT_EQ(names(ob_get_event_vtable_ids(ctx, heir, false, &count), count), u"changed ");
    // An unknown slot gives a text and not null, so the result can be used without a check.
    EXPECT_EQ(std::u16string(ob_get_routine_name(ctx, heir, 999)), u"<UNKNOWN EVENT>");
    EXPECT_TRUE(ob_has_events(ctx, base));
    EXPECT_FALSE(ob_has_events(ctx, heir)) << "it only scripts one";

    OB_CLASS_KEY first = heir;
    // `first` goes in as the class to start from and comes back as the one that declares the
    // event. The slot is the same number in both classes.
    EXPECT_EQ(ob_find_first_event(ctx, &first, u"changed"), slot(heir, u"+changed"));
    EXPECT_EQ(first, base);
    // This search looks for the nearest script, not the declaration. n_heir scripts the event
    // itself, so the reference comes back unchanged.
    OB_CLASS_REF nearest = ob_resolve_class(ctx, heir);
    uint32_t resolved;
    EXPECT_NE(ob_type_event_script_srch(ctx, &nearest.group, &nearest.handle, u"changed", &resolved),
              OB_NO_ID);
    EXPECT_EQ(nearest, ob_resolve_class(ctx, heir));
}

TEST_F(Lookups, OfWhatASlotHolds) {
    // The order matters: the values are compared directly with what ob_get_routine_type returns, 0
    // for a function, 1 for an event and 2 for neither.
    enum : uint32_t { FUNCTION, EVENT, NOTHING };
    struct Case {
        uint32_t slot;
        uint32_t kind;
        std::u16string name;
    };
    const uint32_t clear = slot(base, u"clear");
    // Slots of n_base are asked of n_heir below, which works because an inherited routine keeps
    // its number.
    for (const Case& c : {Case{clear, FUNCTION, u"clear"}, Case{slot(base, u"+changed"), EVENT, u"changed"},
                          Case{999, NOTHING, u"none"}}) {
        // Has no starting value, so the call must write it even for the unknown slot 999, where
        // the name is null.
        bool is_event;
        const char16_t* name = ob_get_proto_name_info(ctx, heir, c.slot, &is_event);
        EXPECT_EQ(name ? name : u"none", c.name);
        EXPECT_EQ(is_event, c.kind == EVENT);
        EXPECT_EQ(ob_get_routine_type(ctx, heir, c.slot), c.kind);
        EXPECT_FALSE(ob_get_proto_is_external_event(ctx, heir, c.slot));
    }
    // The answer for n_base is its external function; n_heir declares no function and gets
    // OB_NO_ID.
    EXPECT_EQ(ob_get_curr_function(ctx, base), slot(base, u"getuid"));
    EXPECT_EQ(ob_get_curr_function(ctx, heir), OB_NO_ID);
}

// What is declared in a namespace has it in its name, which its own group need not say.
TEST_F(Lookups, OfAnEntrysOwnNameInItsNamespace) {
    compile({{u"tools::n_tool.udo", R"(namespace tools
end namespace

global type n_tool from nonvisualobject
end type
)"}});
    OB_SYMBOL_FOUND found;
    // The short name is enough within the class's own group, and the answer has the namespace in
    // front.
    EXPECT_TRUE(ob_symbol_search_extended(ctx, key(u"tools::n_tool"), true, u"n_tool", false, false, &found));
    EXPECT_EQ(found.qualified_name, std::u16string_view(u"tools::n_tool"));
    // The qualified name is a separate allocation that the caller has to free.
    ob_free_memory(ctx, found.qualified_name);
    uint32_t kind, field_flag;
    EXPECT_TRUE(
        ob_symbol_search(ctx, key(u"tools::n_tool"), true, u"n_tool", false, false, &kind, &field_flag));
    EXPECT_EQ(kind, 1u);
    EXPECT_FALSE(
        ob_symbol_search(ctx, key(u"tools::n_tool"), true, u"n_hammer", false, false, &kind, &field_flag));
}

TEST_F(Lookups, OfFieldsThatShowOnTheScreen) {
    const auto shows = [&](const char16_t* type, uint32_t field) {
        return ob_field_requires_update_notification(ctx, ctx->sys_group, system_type(type), field);
    };
    // Asking for 999 as well shows that the answer depends on the field and isn't a yes for the
    // whole class.
    for (const char16_t* type : {u"application", u"window", u"graxis", u"grdispattr"})
        EXPECT_TRUE(shows(type, 0) && !shows(type, 999)) << shr_to_utf8(type);
    EXPECT_FALSE(shows(u"transaction", 0));
}

TEST_F(Lookups, AProtectedSessionCallsOnlyItsOwnFunctions) {
    OB_OBJECT* instance = ob_create_obinst(ctx, heir);
    // From here on the session counts as protected: the declared external getuid is refused, while
    // typeof of the system class still runs.
    ctx->service_flags = 1;
    OBDATA result;
    EXPECT_EQ(ob_invoke_dynamic(instance, nullptr, 0, u"getuid", 0, nullptr, &result), KX_FAIL);
    // Takes the error away too, so the next call starts without one.
    EXPECT_EQ(rt_take_error(ctx), 20570u);
    EXPECT_EQ(ob_invoke_dynamic(instance, nullptr, 0, u"typeof", 0, nullptr, &result), KX_OK);
    // Lifted before the instance is destroyed, so the cleanup runs as in an ordinary session.
    ctx->service_flags = 0;
    ob_destroy_obinst(ctx, instance);
}

} // namespace
