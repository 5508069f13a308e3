// What the debugger, reflection and others who look at running code are told of classes, instances and
// variables.
#include "api/kxmodules.h"
#include "api/kxtools.h"
#include "appserver/marshaling/zeptypes.h"
#include "classes/calls/obframe.h"
#include "classes/instances/obcreate.h"
#include "classes/queries/obclassinfo.h"
#include "classes/queries/obvarinfo.h"
#include "classes/routines/obroutlist.h"
#include "classes/sources/obscript.h"
#include "core/context/obcurent.h"
#include "core/context/objapi.h"
#include "core/context/obowned.h"
#include "core/context/obroutine.h"
#include "core/symbols/obconst.h"
#include "core/values/otassign.h"
#include "numbers/classes.h"
#include "ole/server/kxolemembers.h"
#include "support/source_library.h"

namespace {

// Compiles a library in which each query has something to tell apart: private, protected and
// constant fields, arrays with bounds, a nested class, shared and global variables, an external
// function under an alias, and an event that the heir scripts again.
class Queries : public SourceLibrary {
protected:
    void SetUp() override {
        compile({{u"n_base.udo", R"(global type n_base from nonvisualobject
event paid ( long amount )
end type
type variables
private long hidden = 1
constant string LABEL = "base"
protected alignment side = right!
end variables
protected function string f (ref long a, readonly string b[0 to 4, 3]) throws exception;long own
return ""
end function
)"},
                 {u"n_heir.udo", R"(forward
global type n_heir from n_base
end type
type n_part from nonvisualobject within n_heir
end type
end forward
shared variables
long counter = 4
n_base kept
end variables
global type n_heir from n_base
n_part n_part
end type
global n_heir n_heir
type variables
long grid[2 to 3, 4]
n_base other
end variables
event paid;return
end event
type n_part from nonvisualobject within n_heir
end type
)"},
                 {u"a_test.apl", R"(global variables
string title = "test"
end variables
global type a_test from application
end type
type prototypes
function long pid () library "libc.so.6" alias for "getpid"
end prototypes
)"},
                 {u"f_one.fun", "global type f_one from function_object\nend type\n"
                                "global function long f_one ();return 1\nend function\n"}});
        // title and pid belong to a_test, and the queries for global variables and external
        // functions take no class, so it has to be the default application.
        ob_set_default_appl(ctx, library(), u"a_test");
        heir = key(u"n_heir");
    }

    // Takes the list over. `ask` gets the place for the count.
    template <class Ask>
    auto list(Ask ask) {
        // Starts at 99, so a query that forgets to write the count doesn't pass for an empty list.
        uint32_t count = 99;
        auto* records = ask(&count);
        const std::vector copy(records, records + count);
        // Frees just the array. The copied records still point to their names, which are read
        // afterwards. The casts are there because some queries return an array of const elements.
        ob_free_memory(ctx, const_cast<void*>(static_cast<const void*>(records)));
        return copy;
    }
    template <class Ask>
    std::u16string names(Ask ask) {
        std::u16string all;
        for (const auto& record : list(ask))
            all += record.name + std::u16string(u" ");
        return all;
    }
    OB_VAR_INFO one(OB_VAR_INFO* record) {
        EXPECT_NE(record, nullptr);
        // Queries for a single record have no count, so this makes one: 1 for a record, 0 for
        // null. With 0 the list is empty, and at(0) throws instead of reading from null.
        return list([&](uint32_t* count) { return *count = record != nullptr, record; }).at(0);
    }
    // For texts that the caller has to free. Null, the answer where there is nothing to describe,
    // becomes "none".
    std::u16string take(char16_t* text) {
        const std::u16string copy = text ? text : u"none";
        ob_free_memory(ctx, text);
        return copy;
    }

    OB_CLASS_KEY heir = OB_NO_CLASS_KEY;
};

TEST_F(Queries, TellTheFieldsOfAnInstance) {
    OB_OBJECT* instance = ob_create_obinst(ctx, heir);
    ASSERT_NE(instance, nullptr);
    EXPECT_EQ(ob_get_obinst_class_hndl(ctx, instance), heir);
    EXPECT_EQ(ob_get_obinst_class_name(ctx, instance), std::u16string(u"n_heir"));
    EXPECT_EQ(ob_get_obinst_system_class(ctx, instance), system_type(u"nonvisualobject"));
    // Only the end is compared, as the fields of the system class come first. Then follow those of
    // n_base, the private one included, and those of n_heir.
    EXPECT_TRUE(names([&](uint32_t* n) {
                    return ob_get_obinst_field_info(ctx, instance, n, false);
                }).ends_with(u"hidden label side n_part grid other "));
    const auto placed =
        list([&](uint32_t* n) { return ob_get_obinst_all_field_info(ctx, instance, n, true); });
    // Here only fields with a place in the instance are listed, in the order of their indexes. The
    // constant label has no place.
    ASSERT_EQ(placed.size(), ob_get_no_fields(ctx, instance));
    EXPECT_EQ(placed.back().index, placed.size() - 1);

    // Case doesn't count, and a private field of the ancestor is found as well. `access` tells
    // that it is private; it doesn't keep it out.
    const OB_VAR_INFO hidden = one(ob_named_field_info(ctx, instance, u"Hidden"));
    EXPECT_EQ(hidden.value.value, 1u);
    EXPECT_EQ(hidden.access, 1u);
    EXPECT_EQ(hidden.flags, OB_FIELD_CAN_SET | OB_FIELD_CAN_GET | OB_FIELD_INHERITED | OB_VAR_SHARED_KIND |
                                OB_VAR_IS_FIELD);
    ob_set_long_field(ctx, instance, hidden.index, 7);
    // The record still has the 1 from the time of the query. The current value, 7, has to be
    // fetched through it.
    EXPECT_EQ(ob_get_watchpoint_value(ctx, &hidden)->value, 7u);
    const OB_VAR_INFO label = one(ob_named_field_info(ctx, instance, u"label"));
    // A constant has no place in the instance, so the record has no index but carries the value
    // itself.
    EXPECT_EQ(label.index, OB_NO_ID);
    EXPECT_EQ(label.value.text, std::u16string(u"base"));
    EXPECT_TRUE(
        std::u16string(one(ob_named_field_info(ctx, instance, u"side")).enum_name).starts_with(u"right"));
    EXPECT_EQ(ob_named_field_info(ctx, instance, u"none"), nullptr);

    const OB_VAR_INFO grid = one(ob_named_field_info(ctx, instance, u"grid"));
    // A lower bound of 1 isn't written out, so the second dimension is just 4. For label, which is
    // no array, there is no text at all.
    EXPECT_EQ(take(ob_get_array_bounds_string(ctx, &grid)), u"[2 TO 3, 4]");
    EXPECT_EQ(take(ob_get_array_bounds_string(ctx, &label)), u"none");
    OB_ARRAY_INFO* array = ob_get_array_info(ctx, &grid.value);
    EXPECT_EQ(array->dimensions, 2u);
    EXPECT_EQ(array->bounds()[0].upper, 3);
    ob_free_memory(ctx, array);

    // "this" can only be found while there is a current instance. It is taken back before the
    // instance is destroyed.
    ob_set_curr_rtinst_and_return(ctx, instance);
    const OB_VAR_INFO self = one(ob_named_special_var_info(ctx, u"this"));
    EXPECT_EQ(self.value.instance, instance);
    EXPECT_EQ(ob_is_a_typedef(ctx, &self.value), 1u);
    // n_heir isn't nested in another class, so it has no parent.
    EXPECT_EQ(ob_named_special_var_info(ctx, u"parent"), nullptr);
    ob_unset_curr_rtinst_and_return(ctx);
    ob_destroy_obinst(ctx, instance);
}

// Other sessions read a group's tables without a lock while its code runs. The group of n_leaf has no name
// for n_page, which its ancestor got later, nor for n_far.
TEST_F(Queries, AddNothingToTheGroup) {
    compile({{u"n_root.udo", "global type n_root from nonvisualobject\nend type\n"},
             {u"n_far.udo", "global type n_far from nonvisualobject\nend type\n"},
             {u"n_leaf.udo", R"(shared variables
nonvisualobject kept
end variables
global type n_leaf from n_root
end type
)"}});
    OB_GROUP* own = group(u"n_leaf");
    OB_GROUP* root = group(u"n_root");
    const uint16_t main = ob_key_type(key(u"n_root"));
    // n_page is added to the loaded n_root after n_leaf was compiled, which is why the group of
    // n_leaf has no entry for it.
    const OB_TYPE_DECLARATION nested = {u"n_page", OB_HANDLE_GROUP, OB_TYPE_CLASS,
                                        system_type(u"nonvisualobject"), main};
    uint32_t status;
    const OB_CLASS_KEY page = ob_class_key(root->id, ob_type_declare(ctx, root, &nested, &status));
    // The new class needs its image before an object of it can be created further down.
    ASSERT_EQ(ob_build_instance_image(ctx, root, ob_key_type(page)), 0u);
    const auto declare_field = [&](const char16_t* name, uint16_t kind) {
        // The type is a number in the group of n_root. It means nothing without that group, and
        // least of all in the group of n_leaf.
        const OB_FIELD_DECLARATION field = {name, OB_NEW_POINTER, kind, ob_key_type(page)};
        uint32_t has_value;
        return ob_type_field_decl(ctx, root, main, &field, &has_value, &status);
    };
    // Counts the class names, types and globals of n_leaf's group. The numbers are taken before
    // anything is asked and compared at the very end, so any entry made on the way shows.
    const auto names = [&] {
        return std::tuple(own->types->classes.lookup->used, own->types->types->used, own->globals->used);
    };
    const auto before = names();

    const RootHolder instance = ob_create_obinst(ctx, key(u"n_leaf"));
    const uint32_t getter = ob_add_const_text(ctx, ob_get_field_symtab(ctx, root, main)->pool, u"get_cover");
    // Only the second accessor has a name; the first is left out by OB_NO_CONST.
    const OB_INDIRECT_FUNCTION accessors[] = {{OB_NO_CONST, 0, {}}, {getter, 0, {}}};
    ob_field_decl_indattr_funcs(ctx, root, main, declare_field(u"cover", OB_FIELD_INDIRECT), accessors, 2);
    const OB_VAR_INFO cover = one(ob_named_field_info(ctx, instance.get(), u"cover"));
    // Group and type have to be read together. The record points into the group of n_root instead
    // of giving a number of n_leaf's own.
    EXPECT_EQ(ob_class_key(cover.group, cover.type), page);
    const std::vector<KXOLE_MEMBER> members = KXOLE_BuildNameTable(ctx, instance.get());
    const auto member = std::ranges::find(members, u"cover", &KXOLE_MEMBER::name);
    ASSERT_NE(member, members.end());
    EXPECT_EQ(ob_class_key(member->group, member->type), page);

    OBDATA made;
    // The nested class is found by its bare name through the ancestor of the instance.
    EXPECT_EQ(ob_create_object_using(ctx, &made, instance.get(), u"n_page"), KX_OK);
    EXPECT_EQ(ob_get_obinst_class_hndl(ctx, made.instance), page);
    const OB_VAR_INFO kept = one(ob_named_shared_var_info(ctx, own->id, u"kept"));
    // The packet refers to the shared variable kept, whose type nonvisualobject takes an n_far.
    // The name comes as text, and the group of n_leaf must not gain an entry for it.
    OB_REFPAK* variable = ot_build_simple_refpak(ctx, ob_get_watchpoint_value(ctx, &kept), own->id);
    OB_OBJECT* far = ot_create_obinst_with_name(ctx, variable, u"n_far", nullptr);
    ASSERT_NE(far, nullptr);
    EXPECT_EQ(ob_get_obinst_class_hndl(ctx, far), key(u"n_far"));
    ot_free_refpak(ctx, variable);
    // Looks the name up without regard to case, again without adding it to the group.
    EXPECT_EQ(ob_validate_type_name(ctx, own->id, u"N_Far"), 1u);
    EXPECT_EQ(ob_validate_type_name(ctx, own->id, u"n_none"), 0u);

    // From here on the class is asked and not the instance, which was made before this field.
    declare_field(u"first", 0);
    const std::vector<OB_FIELD_INFO> fields = zep_fields_of(ctx, key(u"n_leaf"));
    const auto first = std::ranges::find(fields, std::u16string_view(u"first"), &OB_FIELD_INFO::name);
    ASSERT_NE(first, fields.end());
    EXPECT_EQ(ZEP_TYPE::of(ctx, *first).key, page);
    EXPECT_EQ(names(), before);
}

TEST_F(Queries, TellTheFieldsAndTypesOfAClass) {
    const uint32_t id = ob_key_group(heir);
    const auto variables = [&](uint32_t* n) {
        return ob_get_instance_field_info(ctx, heir, n);
    };
    // Unlike the list for an instance, this one leaves out the ancestor's private hidden, the
    // nested n_part and the fields of the system class.
    EXPECT_EQ(names(variables), u"label side grid other ");
    // The vector is a temporary that lives until the end of the statement, so the address stays
    // good for the call.
    EXPECT_EQ(take(ob_get_array_bounds_string(ctx, &list(variables).at(2))), u"[2 TO 3, 4]");
    EXPECT_EQ(
        names([&](uint32_t* n) { return ob_get_instance_field_info(ctx, ob_class_key(id, OB_LONG), n); }),
        u"");
    const uint16_t nonvisual = system_type(u"nonvisualobject");
    // Both fields hold a nonvisualobject; the family tells them apart. other is declared among the
    // variables, n_part in the body of the type.
    for (const auto& [family, name] :
         {std::pair{OB_INSTANCE_VARIABLES, u"other"}, {OB_OTHER_FIELDS, u"n_part"}}) {
        uint16_t* types;
        const auto found = list(
            [&](uint32_t* n) { return ob_fetch_fields_of_class(ctx, heir, nonvisual, family, &types, n); });
        // The types come in a second array, which `list` doesn't know about, so it is freed here
        // on each round.
        ob_free_memory(ctx, types);
        ASSERT_EQ(found.size(), 1u);
        EXPECT_EQ(found[0], std::u16string(name));
    }

    EXPECT_EQ(names([&](uint32_t* n) { return ob_get_classes_within_group(ctx, id, nonvisual, n); }),
              u"n_heir n_part ");
    EXPECT_EQ(names([&](uint32_t* n) { return ob_get_classes_within_group(ctx, id, classes::window, n); }),
              u"");
    // The system group has many enumerations, so only one known name is looked for.
    EXPECT_NE(names([&](uint32_t* n) {
                  return ob_get_enums_within_group(ctx, ctx->sys_group_id, n);
              }).find(u"alignment "),
              std::u16string::npos);
    EXPECT_NE(names([&](uint32_t* n) { return ob_get_enum_info(ctx, system_class(u"alignment"), n); }), u"");
    EXPECT_EQ(names([&](uint32_t* n) { return ob_get_enum_info(ctx, heir, n); }), u"");
    // A simple type is its own system class.
    EXPECT_EQ(ob_get_system_class(ctx, id, OB_LONG), OB_LONG);
}

TEST_F(Queries, TellVariables) {
    const uint32_t id = ob_key_group(heir);
    EXPECT_EQ(names([&](uint32_t* n) { return ob_get_shared_var_info(ctx, id, true, true, n); }),
              u"counter kept ");
    // With the first flag off nothing is left, as both variables are declared in this group
    // itself.
    EXPECT_EQ(names([&](uint32_t* n) { return ob_get_shared_var_info(ctx, id, false, true, n); }), u"");
    EXPECT_EQ(names([&](uint32_t* n) {
                  // Asking by class leaves out counter, which is a long.
                  return ob_get_shared_vars_of_class(ctx, id, true, true, classes::korvobject, n);
              }),
              u"kept ");
    const OB_VAR_INFO counter = one(ob_named_shared_var_info(ctx, id, u"COUNTER"));
    EXPECT_EQ(counter.value.value, 4u);
    EXPECT_EQ(one(ob_named_global_var_info(ctx, u"title")).value.text, std::u16string(u"test"));
    EXPECT_EQ(ob_named_global_var_info(ctx, u"n_base"), nullptr); // a class

    // A call of f, with the shared variable as its first argument.
    OB_GROUP* base = group(u"n_base");
    OB_TYPE_DESCRIPT* type = ob_declared_descriptor(base, ob_key_type(key(u"n_base")));
    OBDATA argument;
    // f takes its first argument by reference, so the argument is a packet that refers to counter
    // and not its value.
    ob_shared_refpkt(ctx, &argument, group(u"n_heir"), counter.index);
    OB_REFPAK* packet = argument.packet;
    // The group of the routine has to be current before its frame is opened. Both are taken back
    // in the reverse order below.
    ob_push_current_group(ctx, base);
    // Opens the frame of f without running its code. Only one of the two arguments is given, yet b
    // is listed with a and the local variable own.
    ASSERT_EQ(ob_open_routine_inst(ctx, base, type, ob_named_routines(type).at(0).prototype->module,
                                   &argument, sizeof argument, 1, 0),
              1u);
    EXPECT_EQ(names([&](uint32_t* n) { return ob_get_local_var_info(ctx, n); }), u"a b own ");
    const OB_VAR_INFO a = one(ob_named_local_var_info(ctx, u"a"));
    EXPECT_EQ(a.value.value, 4u);
    // The two addresses are the same: looking at a reference argument leads to the variable that
    // was passed, not to a copy.
    EXPECT_EQ(ob_get_watchpoint_value(ctx, &a), ob_get_watchpoint_value(ctx, &counter));
    ob_close_routine_inst(ctx);
    ob_pop_current_group(ctx);
    ob_free_memory(ctx, packet);
}

TEST_F(Queries, TellRoutines) {
    // Slots are inherited, so f is asked of n_heir although n_base declares it.
    const uint32_t f = slot(heir, u"f");
    OB_PROTO_INFO info;
    const auto arguments = list([&](uint32_t* n) {
        // This query puts the count into `info` rather than behind a pointer, so it is passed on
        // to `list` after the call.
        OB_ARGUMENT_INFO* records = ob_get_proto_info(ctx, heir, f, &info);
        return *n = info.argument_count, records;
    });
    EXPECT_EQ(info.name + std::u16string(u" ") + info.return_type, u"f string");
    // 2 stands for protected here, as 1 did for the private field hidden.
    EXPECT_TRUE(info.access == 2 && info.inherited && !info.event);
    ASSERT_EQ(arguments.size(), 2u);
    EXPECT_EQ(arguments[0].passing, OB_BY_REFERENCE);
    // The text of the bounds belongs to the caller, and take frees it.
    EXPECT_EQ(arguments[1].type + std::u16string(u" ") + arguments[1].name + take(arguments[1].bounds),
              u"string b[0 TO 4, 3]");
    uint32_t count;
    uint16_t id;
    // The result points to type numbers that have to be read in the group returned in `id`.
    const uint16_t* throws = ob_get_proto_throws_info(ctx, heir, f, &count, &id);
    ASSERT_EQ(count, 1u);
    EXPECT_EQ(ob_class_name(ctx, id, *throws), std::u16string(u"exception"));
    EXPECT_NE(ob_get_method_signature(ctx, heir, f), nullptr);
    EXPECT_EQ(ob_get_proto_info(ctx, heir, 900, &info), nullptr);

    std::u16string events;
    for (const OB_EVENT_INFO& event :
         list([&](uint32_t* n) { return ob_get_class_event_info(ctx, heir, n); }))
        events += event.name + std::u16string(u":") + event.system_event + u' ';
    // Each entry is the name, a colon and the system event behind it. paid belongs to no system
    // event, so a space follows its colon at once.
    EXPECT_NE(events.find(u"constructor:kxm_constructor "), events.npos);
    EXPECT_NE(events.find(u"paid: "), events.npos);
    EXPECT_EQ(events.find(u"paid: "), events.rfind(u"paid: ")) << "n_heir scripts it again";

    // The list gives the name declared in the application; the library's own name for it, getpid,
    // is in the routine's record below.
    EXPECT_EQ(list([&](uint32_t* n) { return ob_get_dll_func_names(ctx, n); }).at(0), std::u16string(u"pid"));
    ob_get_proto_info(ctx, key(u"a_test"), slot(key(u"a_test"), u"pid"), &info);
    EXPECT_EQ(info.external_name, std::u16string(u"getpid"));
    const uint32_t one = slot(key(u"f_one"), u"f_one");
    EXPECT_EQ(ob_get_global_func_index(ctx, u"f_one", &id), one);
    // Searching one library gives the same slot as searching by name alone, and OB_NO_ID for a
    // function that isn't there.
    EXPECT_EQ(ob_get_func_index_in_lib(ctx, u"f_one", library(), &id), one);
    EXPECT_EQ(ob_get_func_index_in_lib(ctx, u"f_two", library(), &id), OB_NO_ID);
}

TEST_F(Queries, TellAnEventThatItsAncestorHasChanged) {
    // Gives the source of n_bell with the argument type of its event left open, so the same class
    // can be compiled with another prototype.
    const auto bell = [](const std::string& type) {
        return Sources::value_type{u"n_bell.udo", "global type n_bell from nonvisualobject\nevent rung ( " +
                                                      type +
                                                      " times )\nend type\nevent rung;return\nend event\n"};
    };
    // Looks the keys up on each call, as the groups are compiled and loaded anew between the two
    // checks.
    const auto has_changed = [&] {
        return ob_was_event_prototype_changed(ctx, key(u"n_gong"), slot(key(u"n_gong"), u"+rung"));
    };
    compile({bell("long"),
             {u"n_gong.udo", "global type n_gong from n_bell\nend type\nevent rung;return\nend event\n"}});
    EXPECT_FALSE(has_changed());
    // Only the ancestor is compiled again. n_gong keeps what it knew when rung still took a long.
    compile({bell("string")});
    // The two compilations follow each other closely, so the time is moved ahead to make n_bell
    // clearly the newer one.
    group(u"n_bell")->modified_time += 10;
    // Stores the later time and drops the group, so the check meets n_bell as it is read from the
    // library.
    save_and_unload(u"n_bell");
    ob_set_runtime(ctx, 0);
    EXPECT_TRUE(has_changed());
}

} // namespace
