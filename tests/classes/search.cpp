/*
 * Matches calls with the routines of a class: by the cost of converting arguments, through
 * ancestors in other groups, by exact signature, and by name alone. Classes and calls are written
 * as text such as "f(int)". A search begins at the class given and moves owner and owner_class to
 * the class whose routine was chosen, while found receives its slot and status. These members hold
 * the last search only, so they have to be checked before the next one.
 */
#include "api/kxtools.h"
#include "distrib/obsession.h"
#include "numbers/classes.h"
#include "support/declared_class.h"
#include "support/plain_instance.h"

#include "classes/instances/obrtclass.h"
#include "classes/types/obclass.h"

namespace {

class Search : public ::testing::Test {
protected:
    TypeLibrary session;
    COB_THIS* ctx = session.ctx;
    OB_GROUP* group = session.make_group(u"w_main");
    // Each class takes the handle of the one before as its ancestor, so the order of these members
    // is the order of inheritance: n_leaf, n_mid, n_base, korvobject.
    uint16_t base = declare(u"n_base", classes::korvobject, {});
    uint16_t mid = declare(u"n_mid", base, {});
    uint16_t leaf = declare(u"n_leaf", mid, {});
    // The counter doesn't hide the namespace of the same name, since only namespaces and types are
    // considered before a double colon. The initialisers above use the form of declare with a
    // name, which doesn't touch the counter before it is set.
    int classes = 0;

    uint16_t declare(const char16_t* name, uint16_t ancestor, const std::vector<std::string>& routines) {
        return declare_class(session, group, name, ancestor, routines);
    }
    // Numbers the classes n_1, n_2 and so on, so that a test can declare one per case in the same
    // group without names meeting.
    uint16_t declare(const std::vector<std::string>& routines) {
        return declare(shr_format(u"n_%d", ++classes).c_str(), classes::korvobject, routines);
    }

    OB_SEARCH_RESULT found = {};
    OB_GROUP* owner = nullptr;
    uint16_t owner_class = 0;

    uint32_t search(uint16_t handle, const std::string& call, uint32_t relation = OB_UNRESTRICTED,
                    bool exact_bounds = false) {
        const DeclaredRoutine routine(ctx, group, call);
        const std::vector<OB_ACTUAL> arguments = actuals(group, routine);
        // The search overwrites both, possibly with an ancestor in another group, so they are set
        // anew for every call.
        owner = group;
        owner_class = handle;
        ob_type_proto_ref(ctx, &owner, &owner_class, routine.name.c_str(), routine.event, relation,
                          arguments.data(), static_cast<uint32_t>(arguments.size()), exact_bounds, &found);
        return found.status;
    }
};

// Slots 0 to 18 are the root's, so the overloads follow from 19 on.
constexpr int FIRST = 19;

TEST_F(Search, OverloadsByCost) {
    struct Case {
        std::vector<std::string> overloads;
        const char* call;
        int expected; // which of them, or minus the status
    };
    // For f(int, string) the overload f(int, char) wins in both orders of declaration, so it is
    // the exact first argument that decides and not the slot. An ancestor goes before a
    // descendant: n_mid is passed to korvobject, two steps up, rather than to n_leaf, one step
    // down. For references to arrays the number of elements counts, so 0 to 9 fits 1 to 10, but an
    // array without bounds or with two dimensions doesn't.
    const Case cases[] = {
        {{"f(long)", "f(uint)"}, "f(int)", 1},
        {{"f(int, char)", "f(long, string)"}, "f(int, string)", 0}, // the first argument decides
        {{"f(long, string)", "f(int, char)"}, "f(int, string)", 1},
        {{"f(date, long)", "f(date, int)"}, "f(date, int)", 1},
        {{"f(date, double, double)", "f(date, double, dec)"}, "f(date, int, real)", 0},
        {{"f(string, longptr)", "f(string, long)"}, "f(string, long)", 0}, // a tie: the earlier slot
        {{"f(string)", "f()", "f(...)"}, "f()", 1},
        {{"f(...)", "f()"}, "f()", 1},
        {{"f(int, ...)", "f(any)"}, "f(int)", 0},
        {{"f(any, ...)", "f(any, any)"}, "f(int, int)", 1},
        {{"f(int, ...)"}, "f(int, date, string)", 0},
        {{"f(int, ...)", "f(int)"}, "f(int, date)", 0},
        {{"f(n_base)", "f(n_mid)"}, "f(n_leaf)", 1}, // the nearest ancestor
        {{"f(n_leaf)", "f(n_mid)"}, "f(n_base)", 1}, // the nearest descendant
        {{"f(n_leaf)", "f(korvobject)"}, "f(n_mid)", 1},
        {{"f(ref int)"}, "f(ref int)", 0},
        {{"f(ref n_base)"}, "f(ref n_leaf)", 0},
        {{"f(ref korvobject)"}, "f(ref n_leaf)", 0},
        {{"f(ref any)"}, "f(ref int)", 0},
        {{"f(ref int[1 to 10])"}, "f(ref int[0 to 9])", 0},
        {{"f(readonly date[])"}, "f(date[1 to 3])", 0},
        {{"f(int)"}, "g(int)", -int{OB_NAME_UNKNOWN}},
        {{"f(int)", "f(int, int, int)"}, "f()", -int{OB_COUNT_DIFFERS}},
        {{"f(int)"}, "f(int, int)", -int{OB_COUNT_DIFFERS}},
        {{"f(int)"}, "f(string)", -int{OB_TYPES_DIFFER}},
        {{"f(long)", "f(ref int)"}, "f(date)", -int{OB_NO_LVALUE}},
        {{"f(ref int)"}, "f(ref long)", -int{OB_REFERENCE_TYPE_DIFFERS}},
        {{"f(ref int)", "f(date)"}, "f(ref long)", -int{OB_REFERENCE_TYPE_DIFFERS}},
        {{"f(ref n_leaf)"}, "f(ref n_base)", -int{OB_REFERENCE_TO_ANCESTOR}},
        {{"f(ref n_leaf[])"}, "f(ref n_base[])", -int{OB_REFERENCE_TYPE_DIFFERS}},
        {{"f(ref int[1 to 10])"}, "f(ref int[])", -int{OB_TYPES_DIFFER}},
        {{"f(ref int[1 to 10])"}, "f(ref int[1 to 5, 1 to 2])", -int{OB_TYPES_DIFFER}},
    };
    for (const Case& c : cases) {
        const uint16_t handle = declare(c.overloads);
        const uint32_t status = search(handle, c.call);
        // A status other than zero is a failure and is shown as a negative number. Otherwise slot
        // 20, for example, gives 1, the second overload.
        const int result = status ? -static_cast<int>(status) : static_cast<int>(found.vtable_id) - FIRST;
        EXPECT_EQ(result, c.expected) << c.overloads[0] << " ... " << c.call;
        // Holds for failures too: in these cases the search ends at the class where it began.
        EXPECT_EQ(owner_class, handle) << c.call;
    }
}

TEST_F(Search, RulesOfTheCaller) {
    const uint16_t handle = declare({"f(ref int[1 to 10])", "setnull(ref int)", "f(ref any)"});
    // With exact bounds, 0 to 9 no longer fits 1 to 10 although both have ten elements. The search
    // falls back on f(ref any), the third routine.
    EXPECT_EQ(search(handle, "f(ref int[0 to 9])", OB_UNRESTRICTED, true), OB_FOUND);
    EXPECT_EQ(found.vtable_id, FIRST + 2u);
    ctx->mode = OB_MODE_MINIMUM; // there a variable of any type isn't taken
    EXPECT_EQ(search(handle, "f(ref int[0 to 9])", OB_UNRESTRICTED, true), OB_REFERENCE_TYPE_DIFFERS);
    // The mode belongs to the context that the whole test shares, so it is set back before the
    // next search.
    ctx->mode = OB_MODE_RUN;

    // The handle 0x8099 is no class of this group. Such an argument fits none of the overloads,
    // not even the one that takes any type.
    const OB_ACTUAL unknown = {0x8099, group->id, false, false, 0, nullptr};
    owner = group;
    owner_class = handle;
    EXPECT_EQ(ob_type_proto_search(ctx, &owner, &owner_class, u"f", false, 0, &unknown, 1, false, &found),
              nullptr);
    EXPECT_EQ(found.status, OB_TYPES_DIFFER);
}

TEST_F(Search, ThroughAncestorsAndGroups) {
    OB_GROUP* library = session.make_group(u"n_shape");
    const uint16_t shape =
        declare_class(session, library, u"n_shape", classes::korvobject,
                      {"area() double", "protected scale(double)", "private hide()", "event moved(int)"});
    // Here area has the same parameters as in n_shape and overrides it, while scale(int) is a
    // further overload beside the inherited scale(double).
    const uint16_t circle =
        declare(u"n_circle", session.refer_to(group, library, shape), {"area() double", "scale(int)"});

    EXPECT_EQ(search(circle, "Area()"), OB_FOUND); // overridden, in the ancestor's slot
    EXPECT_EQ(found.vtable_id, static_cast<uint32_t>(FIRST));
    EXPECT_EQ(found.return_type, OB_DOUBLE);
    EXPECT_EQ(owner, group);
    // The search still begins at n_circle, whatever the class before the colons. A real goes
    // better to double than to int, so the ancestor's overload wins and the owner moves to its
    // group.
    EXPECT_EQ(search(circle, "n_any::scale(real)"), OB_FOUND);
    EXPECT_EQ(owner, library);
    EXPECT_EQ(owner_class, shape);
    EXPECT_EQ(found.vtable_id, FIRST + 1u);

    EXPECT_EQ(search(circle, "hide()", OB_OUTSIDE), OB_ACCESS_DENIED);
    EXPECT_EQ(search(circle, "hide()", OB_DESCENDANT), OB_ACCESS_DENIED);
    EXPECT_EQ(search(circle, "hide()", OB_SAME_CLASS), OB_ACCESS_DENIED); // of another group
    // An outsider can't reach the protected scale(double), so the call isn't refused but goes to
    // scale(int), although that fits less well. For a descendant the protected one is within reach
    // and wins.
    EXPECT_EQ(search(circle, "scale(double)", OB_OUTSIDE), OB_FOUND);     // the public overload
    EXPECT_EQ(owner, group);
    EXPECT_EQ(search(circle, "scale(double)", OB_DESCENDANT), OB_FOUND);
    EXPECT_EQ(owner, library);

    // Functions and events are looked up apart: moved is found only when the call asks for an
    // event, and area only when it doesn't.
    EXPECT_EQ(search(circle, "moved(int)"), OB_NAME_UNKNOWN);
    EXPECT_EQ(search(circle, "event Moved(int)"), OB_FOUND);
    EXPECT_EQ(search(circle, "event area()"), OB_NAME_UNKNOWN);
}

// An event that the designer declared has no place among the routine names until it has a script.
TEST_F(Search, EventsWithoutScript) {
    const uint16_t handle =
        declare_class(session, group, u"n_new", classes::korvobject, {"f()", "event ue_paid(dec)"}, false);
    EXPECT_EQ(search(handle, "event ue_paid(int)"), OB_FOUND);
    // The event has its slot already, right after f, but no module, as there is no script to run.
    EXPECT_EQ(found.vtable_id, FIRST + 1u);
    EXPECT_EQ(found.module, OB_NO_ID);
}

TEST_F(Search, ConflictsWithAncestors) {
    // Each routine tests one difference between parent and child: f the return type, g the way the
    // argument is passed, h none, and ue_x the return type of an event.
    const uint16_t parent =
        declare(u"n_parent", classes::korvobject,
                {"f(int) long", "g(ref int)", "h(n_base) n_base", "event ue_x(int) long"});
    const uint16_t child =
        declare(u"n_child", parent, {"f(int) int", "g(int)", "h(n_base) n_base", "event ue_x(int)"});
    EXPECT_EQ(search(child, "f(int)"), OB_ANCESTOR_CONFLICT);
    // A conflict is reported without a slot, so nothing can be called by mistake.
    EXPECT_EQ(found.vtable_id, OB_NO_ID);
    EXPECT_EQ(search(child, "g(int)"), OB_ANCESTOR_CONFLICT);
    EXPECT_EQ(search(child, "h(n_base)"), OB_FOUND);
    // The missing return type would be a conflict for a function, as with f above, but isn't one
    // for an event.
    EXPECT_EQ(search(child, "event ue_x(int)"), OB_FOUND);

    // A class returned has another handle in each group.
    OB_GROUP* other = session.make_group(u"w_other");
    // Takes up a handle, so that n_base gets another number in this group than in its own. With
    // equal numbers the test would pass even if return types were compared by handle alone.
    session.declare_class(other, u"w_filler", classes::window);
    const uint16_t known = session.refer_to(other, group, base);
    const uint16_t heir = declare_class(session, other, u"w_other", session.refer_to(other, group, parent),
                                        {"h(n_base) n_base"});
    ASSERT_NE(known, base);
    const OB_ACTUAL argument = {known, other->id, false, false, 0, nullptr};
    owner = other;
    owner_class = heir;
    ob_type_proto_ref(ctx, &owner, &owner_class, u"h", false, 0, &argument, 1, false, &found);
    // The return type of h is n_base on both sides, under different handles. There is no conflict,
    // so the classes behind the handles must have been compared.
    EXPECT_EQ(found.status, OB_FOUND);
    EXPECT_EQ(owner, other);
}

TEST_F(Search, StatusPriorities) {
    // The first status is the one reached so far, the second a new one, and the result is
    // whichever ranks higher. The pair of OB_TYPES_DIFFER and OB_REFERENCE_TYPE_DIFFERS is tried
    // both ways round, since overloads may fail in either order. An unknown status such as 99
    // doesn't replace a known one.
    EXPECT_EQ(ob_proto_error_upgrade(ctx, OB_FOUND, OB_NAME_UNKNOWN), OB_NAME_UNKNOWN);
    EXPECT_EQ(ob_proto_error_upgrade(ctx, OB_COUNT_DIFFERS, OB_NAME_UNKNOWN), OB_COUNT_DIFFERS);
    EXPECT_EQ(ob_proto_error_upgrade(ctx, OB_REFERENCE_TYPE_DIFFERS, OB_TYPES_DIFFER), OB_TYPES_DIFFER);
    EXPECT_EQ(ob_proto_error_upgrade(ctx, OB_TYPES_DIFFER, OB_REFERENCE_TYPE_DIFFERS), OB_TYPES_DIFFER);
    EXPECT_EQ(ob_proto_error_upgrade(ctx, OB_TIE, OB_OLD_GROUP), OB_OLD_GROUP);
    EXPECT_EQ(ob_proto_error_upgrade(ctx, OB_TIE, 99), OB_TIE);
}

TEST_F(Search, BySignature) {
    const uint16_t handle = declare({"f(int)", "f(int, string)", "f(int[])", "event clicked(int)"});
    const OB_TYPE_DESCRIPT* type = ob_declared_descriptor(group, handle);
    struct Case {
        const char* wanted;
        OB_SIGNATURE_KIND kind;
        uint32_t index, mismatch;
    };
    // Types must agree exactly here, with no conversion: f(long) doesn't find f(int). A routine
    // that differs only in how an argument is passed or in what it returns is still found, and
    // mismatch says so with 1 or 2. When only events are asked for, clicked() finds clicked(int);
    // together with functions the arguments have to agree.
    for (const Case& c :
         {Case{"F(int, string)", OB_FUNCTIONS, 1, 0}, Case{"f(int, ref string)", OB_FUNCTIONS, 1, 1},
          Case{"f(int, string) long", OB_FUNCTIONS, 1, 2}, Case{"f(long)", OB_FUNCTIONS, OB_NO_ID, 0},
          Case{"f(int[])", OB_FUNCTIONS, 2, 0}, Case{"clicked()", OB_FUNCTIONS, OB_NO_ID, 0},
          Case{"clicked()", OB_EVENTS, 3, 0}, Case{"+clicked()", OB_EVENTS, 3, 0},
          Case{"clicked()", OB_FUNCTIONS_AND_EVENTS, OB_NO_ID, 0},
          Case{"clicked(int)", OB_FUNCTIONS_AND_EVENTS, 3, 0}}) {
        const DeclaredRoutine routine(ctx, group, c.wanted);
        const std::vector<OB_ARGUMENT> arguments = parameters(ctx, group, routine);
        const OB_SIGNATURE signature = {
            routine.name.c_str(), c.kind,           group,
            routine.return_type,  arguments.data(), static_cast<uint32_t>(arguments.size())};
        uint32_t mismatch;
        EXPECT_EQ(ob_prototype_search(ctx, group, type, &signature, &mismatch), c.index) << c.wanted;
        EXPECT_EQ(mismatch, c.mismatch) << c.wanted;
    }

    // Types are given by name here, and integer is another name for int. The argument's own name
    // may be null or given, though the declaration has none.
    const OB_ARGUMENT_NAMES names[] = {{u"integer", nullptr, OB_BY_VALUE, false},
                                       {u"string", u"name", OB_BY_VALUE, false}};
    uint32_t mismatch, prototype, vtable_id;
    const OB_CLASS_KEY key = ob_class_key(group->id, handle);
    EXPECT_TRUE(
        ob_find_routine(ctx, key, OB_FUNCTIONS, u"f", u"", 2, names, &mismatch, &prototype, &vtable_id));
    // The two numbers count differently: the prototype is 1 within the class, the slot 20, since
    // the root's slots come first.
    EXPECT_EQ(prototype, 1u);
    EXPECT_EQ(vtable_id, FIRST + 1u);
    // The function f isn't found among events, and the prototype is then set to OB_NO_ID rather
    // than left at the 1 from before.
    EXPECT_FALSE(
        ob_find_routine(ctx, key, OB_EVENTS, u"f", u"", 2, names, &mismatch, &prototype, &vtable_id));
    EXPECT_EQ(prototype, OB_NO_ID);
}

// --- Methods by name ---------------------------------------------------------------------------------------

TEST_F(Search, MethodsForCallersOutside) {
    const uint16_t handle = declare({"private pay(int) long", "pay(string) long", "pay(int, ...) long",
                                     "once(blob, int)", "event ue_paid(dec)"});
    OB_METHOD method;
    const auto find = [&](const char16_t* name, const char16_t* signature, bool public_only) {
        owner = group;
        owner_class = handle;
        return ob_find_method_by_name(ctx, &owner, &owner_class, name, signature, public_only, &method);
    };
    // Without a signature the first routine of that name is taken that the caller may see. The
    // private pay(int) is passed over here, but is the answer when private ones are allowed.
    EXPECT_EQ(find(u"Pay", u"", true), KX_OK);
    EXPECT_EQ(method.vtable_id, FIRST + 1u);
    EXPECT_EQ(find(u"pay", u"", false), KX_OK);
    EXPECT_EQ(method.vtable_id, static_cast<uint32_t>(FIRST));
    EXPECT_EQ(find(u"pay", u"LIV", true), KX_OK);
    EXPECT_EQ(method.vtable_id, FIRST + 2u);
    EXPECT_EQ(find(u"pay", u"LI", true), KX_FAIL);
    EXPECT_EQ(method.status, OB_TYPES_DIFFER);
    // The plus sign asks for an event; without it the same name is looked for among functions and
    // isn't found.
    EXPECT_EQ(find(u"+ue_paid", u"", true), KX_OK);
    EXPECT_EQ(find(u"ue_paid", u"", true), KX_FAIL);
    EXPECT_EQ(method.status, OB_NAME_UNKNOWN);

    PlainInstance instance(ctx, {});
    const Counted own(new OB_LOCAL_SESSION(ctx));
    // The instance has no class yet, so there is nothing to search. After the type is set, the
    // same name is found.
    EXPECT_EQ(ob_find_method_by_name_ex(own.get(), &instance, u"once", true, &method), OB_NO_ROUTINE);
    instance.type = ob_get_runtime_class(ctx, group, handle);
    EXPECT_EQ(ob_find_method_by_name_ex(own.get(), &instance, u"ONCE", true, &method), KX_OK);
    EXPECT_EQ(method.vtable_id, FIRST + 3u);
    // This call takes no signature and insists on a single candidate. Even without the private
    // overload two remain, so it picks neither and leaves the prototype null.
    EXPECT_EQ(ob_find_method_by_name_ex(own.get(), &instance, u"pay", true, &method), OB_NAME_NOT_UNIQUE);
    EXPECT_EQ(method.prototype, nullptr);
    EXPECT_EQ(ob_find_method_by_name_ex(own.get(), &instance, u"owe", true, &method), OB_NO_ROUTINE);

    OB_ROUTINE_LOOKUP lookup;
    EXPECT_EQ(ob_lookup_routine_by_name(ctx, &instance, u"Pay", &lookup), KX_OK);
    EXPECT_EQ(lookup.matches, 2u); // the private one isn't told
    EXPECT_EQ(lookup.vtable_id, FIRST + 1u);
    // The lookup allocates the argument types and leaves them to the caller, so they are freed
    // before the next lookup overwrites the pointer.
    shr_mem_delete(lookup.argument_types);
    EXPECT_EQ(ob_lookup_routine_by_name(ctx, &instance, u"once", &lookup), KX_OK);
    EXPECT_EQ(lookup.argument_count, 2u);
    EXPECT_EQ(lookup.argument_types[0], OB_BINARY);
    EXPECT_EQ(lookup.argument_types[1], OB_INT);
    shr_mem_delete(lookup.argument_types);
    // Unlike ob_find_method_by_name, this lookup finds an event without the plus sign and tells by
    // a flag that it is one.
    EXPECT_EQ(ob_lookup_routine_by_name(ctx, &instance, u"ue_paid", &lookup), KX_OK);
    EXPECT_TRUE(lookup.event);
    shr_mem_delete(lookup.argument_types);
    EXPECT_EQ(ob_lookup_routine_by_name(ctx, &instance, u"owe", &lookup), KX_FAIL);
}

} // namespace
