// What development tools and later subsystems ask of classes, and nothing in the engine does.
#include "api/kxmodules.h"
#include "api/kxtools.h"
#include "classes/calls/obsearch.h"
#include "classes/instances/obobjloc.h"
#include "classes/instances/obrtclass.h"
#include "classes/queries/obclassinfo.h"
#include "classes/queries/obvarinfo.h"
#include "classes/routines/obproto.h"
#include "classes/routines/obprotoquery.h"
#include "classes/sources/obscript.h"
#include "classes/types/obclass.h"
#include "classes/types/obfield.h"
#include "classes/types/obvalidate.h"
#include "core/context/objapi.h"
#include "core/symbols/obsymtab.h"
#include "engine/errors/rterror.h"
#include "support/source_library.h"

namespace {

// Each test gets its own compiled library. n_base declares three event types but has a script for
// paid alone, and n_heir adds nothing, so tests can tell what is inherited from what is a class's
// own.
class Exports : public SourceLibrary {
protected:
    void SetUp() override {
        // The query for global variables is given no application, so the one named here decides
        // whose variables it sees.
        ob_set_default_appl(ctx, library(), u"app");
        compile({{u"app.apl", "global variables\nlong first, second\nstring third\nend variables\n"
                              "global type app from application\nend type\n"},
                 {u"f_one.fun", "global type f_one from function_object\nend type\n"
                                "global function long f_one (); return 1\nend function\n"},
                 {u"n_base.udo", R"(global type n_base from nonvisualobject
event type long paid (long amount)
event type long owed (long amount)
event type long lent (ref long amount)
end type
type variables
long count = 7
exception link
end variables
event paid; return f_one()
end event
)"},
                 {u"n_heir.udo", "global type n_heir from n_base\nend type\n"}});
        // The same class in two forms: some calls take a key, others the group together with the
        // type's handle in it. The handle is taken out of the key.
        base = group(u"n_base");
        handle = ob_key_type(key(u"n_base"));
    }

    OB_GROUP* base;
    uint16_t handle;
};

} // namespace

TEST_F(Exports, FindClassesAndGlobals) {
    uint32_t is_enumeration, count;
    // One lookup serves user classes, system enumerations and plain types. The flag separates
    // enumerations from the rest, and an unknown name gives OB_NO_CLASS_KEY.
    EXPECT_EQ(ob_get_class_from_name(ctx, u"n_base", &is_enumeration), key(u"n_base"));
    EXPECT_FALSE(is_enumeration);
    EXPECT_EQ(ob_get_class_from_name(ctx, u"alignment", &is_enumeration), system_class(u"alignment"));
    EXPECT_TRUE(is_enumeration);
    EXPECT_EQ(ob_key_type(ob_get_class_from_name(ctx, u"long", &is_enumeration)), OB_LONG);
    EXPECT_EQ(ob_get_class_from_name(ctx, u"nothing", &is_enumeration), OB_NO_CLASS_KEY);

    // Deliberately not 0: the first call has to set the position itself, and the next ones
    // continue from it.
    uint32_t position = 99;
    uint16_t type;
    OB_TYPE_KIND kind;
    const char16_t* name = ob_get_first_type(ctx, base, &position, &type, &kind);
    // Ends at the wanted handle or when the names run out. A null name therefore means the type
    // was not found, and the check below turns it into an empty string.
    while (name && type != handle)
        name = ob_get_next_type(ctx, base, &position, &type, &kind);
    EXPECT_EQ(std::u16string(name ? name : u""), u"n_base");

    char16_t** functions = ob_get_global_func_names_in_lib(ctx, library(), &count);
    ASSERT_EQ(count, 1u);
    EXPECT_EQ(std::u16string(functions[0]), u"f_one");
    OB_VAR_INFO* variables;
    // The string third is left out, which makes the count 2 and puts second at index 1.
    ASSERT_EQ(ob_get_global_vars_of_class(ctx, OB_LONG, &variables), 2u);
    EXPECT_EQ(std::u16string(variables[1].name), u"second");
    // Both arrays are the caller's to free, each in one call; the names in them are not freed one
    // by one.
    ob_free_memory(ctx, functions);
    ob_free_memory(ctx, variables);
}

TEST_F(Exports, FunctionGroupsAreFoundAgainAfterAReset) {
    constexpr uint32_t CALLED = 1; // in the class's table of routine names, behind its script
    // The second round looks up the same routine name after its group was dropped, so an answer
    // remembered from the first round must not lead to the old group.
    for (int round = 0; round < 2; ++round) {
        const OB_RUNTIME_CLASS* function = ob_get_global_func_class(ctx, base, handle, CALLED);
        ASSERT_NE(function, nullptr);
        EXPECT_EQ(std::u16string(function->name), u"f_one");
        // Copied before the reset, because the slot is looked up by id once the group's reference
        // is gone.
        const uint32_t id = function->group->id;
        ob_reset_function_groups(ctx);
        EXPECT_EQ(ob_group_slot(ctx, id)->reference, nullptr);
        // The reset drops groups of functions, not those of other classes.
        EXPECT_NE(ob_group_slot(ctx, base->id)->reference, nullptr);
    }
}

TEST_F(Exports, TellOfEvents) {
    ASSERT_TRUE(ob_load_group_source(ctx, base->id));
    EXPECT_TRUE(ob_has_scripts(ctx, key(u"n_base")));
    // n_heir inherits the script for paid but has none of its own, and inherited ones don't count.
    EXPECT_FALSE(ob_has_scripts(ctx, key(u"n_heir")));

    const DeclaredClass declared(ctx, base, handle);
    // Finds an event by name alone, with no return type or arguments given. The result points into
    // the prototypes of declared, which therefore has to outlive it.
    const auto event = [&](const char16_t* name) {
        const OB_SIGNATURE named = {name, OB_EVENTS, base, OB_NO_ID, nullptr, 0};
        uint32_t mismatch;
        const uint32_t index = ob_prototype_search(ctx, base, declared.type, &named, &mismatch);
        EXPECT_NE(index, OB_NO_ID);
        return &declared.prototypes()[index];
    };
    const OB_ARGUMENT amount = {OB_NO_CONST, 0, OB_LONG, 0};
    // The name differs from that of the events on purpose: the match compares return type and
    // arguments. A long by value fits owed, not lent, whose argument is a ref, and a string result
    // no longer fits owed.
    OB_SIGNATURE signature = {u"any name", OB_EVENTS, base, OB_LONG, &amount, 1};
    EXPECT_TRUE(ob_prototype_match_for_event(ctx, base, event(u"+owed"), &signature));
    EXPECT_FALSE(ob_prototype_match_for_event(ctx, base, event(u"+lent"), &signature));
    signature.return_type = OB_STRING;
    EXPECT_FALSE(ob_prototype_match_for_event(ctx, base, event(u"+owed"), &signature));
}

TEST_F(Exports, MakeInstancesFromARebuiltImage) {
    // The image has to carry the initial values of inherited variables too: n_heir declares none,
    // yet its instance starts with count = 7.
    ob_rebuild_instance_image(ctx, key(u"n_heir"));
    OB_OBJECT* heir = ob_create_obinst(ctx, key(u"n_heir"));
    // User fields are numbered in order of declaration, so link directly follows count.
    const uint32_t count = ob_get_first_user_field(ctx, heir), link = count + 1;
    OBDATA field;
    heir->getProperty(count, &field);
    EXPECT_EQ(field.value, 7u);

    OB_OBJECT* child;
    // Creates the instance and stores it in the field in one step. The test destroys just the
    // heir, not the child.
    ASSERT_TRUE(ob_instantiate_child_object(ctx, heir, system_type(u"exception"), link, &child));
    heir->getProperty(link, &field);
    EXPECT_EQ(field.instance, child);
    EXPECT_EQ(ob_get_obinst_system_class(ctx, child), system_type(u"exception"));
    ob_destroy_obinst(ctx, heir);
}

TEST_F(Exports, DeletedClassesHaveNoMoreInstances) {
    compile({{u"s_point.str", "global type s_point from structure\nlong x = 1\nend type\n"}});
    const OB_CLASS_KEY point = key(u"s_point");
    for (int round = 0; round < 2; ++round) // the second time the class is known already
        EXPECT_TRUE(ob_destroy_obinst(ctx, ob_create_obinst(ctx, point)));
    // Both rounds above have left the class known and ready for use, so the deletion has to undo
    // that as well; creation then gives null instead of an instance.
    ob_class_delete(ctx, point);
    EXPECT_EQ(ob_create_obinst(ctx, point), nullptr);
}

TEST_F(Exports, OneCreationCanRefuseMenusOfLockedGroups) {
    compile({{u"m_bar.mnu", "global type m_bar from menu\nend type\n"},
             {u"n_maker.udo",
              "global type n_maker from nonvisualobject\nend type\n"
              "on n_maker.create\nmenu lm_made\ncall super::create\nlm_made = create m_bar\nend on\n"}});
    // A refused menu shows as a pending error, not as a missing maker. Taking the error also
    // clears it, so the next call starts without one.
    const auto makes_menu = [&] {
        OB_OBJECT* maker = ob_create_obinst(ctx, key(u"n_maker"));
        RT_ERROR_STRUCT error;
        const bool refused = rt_take_pending_error(ctx, &error);
        ob_destroy_obinst(ctx, maker);
        return !refused;
    };
    // The request lasts for one creation. This one is spent on a menu whose group is not locked
    // yet, which passes.
    ob_check_for_locked_menu(ctx);
    EXPECT_TRUE(makes_menu());
    ASSERT_EQ(ob_lock_group(ctx, group(u"m_bar")->id, false), 1u);
    // The lock alone refuses nothing, since the earlier request is used up. After a new request
    // the next creation fails, and the one after that succeeds again.
    EXPECT_TRUE(makes_menu());
    ob_check_for_locked_menu(ctx);
    EXPECT_FALSE(makes_menu());
    EXPECT_TRUE(makes_menu());
}

TEST_F(Exports, ClearingInstanceVariablesLeavesNone) {
    // Fetched once and used on both sides of the clearing, which therefore has to empty this same
    // table rather than put another in its place.
    LookSymTable* fields = ob_get_field_symtab(ctx, base, handle);
    ASSERT_NE(ob_looksym_reference(ctx, fields, u"count"), OB_NO_ID);
    ob_type_field_clear_instvars(ctx, base, handle);
    EXPECT_EQ(ob_looksym_reference(ctx, fields, u"count"), OB_NO_ID);
}

// The declarations of an external event's type come between those of a class, and leave them as they were.
TEST_F(Exports, PrototypesAreTakenUpAgain) {
    // Counted before the reprocessing begins, as the number to compare with at the end.
    const size_t declared = DeclaredClass(ctx, base, handle).prototypes().size();
    const OB_PROTO_SKIP skip = {u"+owed", true};
    // Starts the prototypes of n_base over without +owed. They stay open until
    // ob_type_process_protos below, and the external event's type is declared in between.
    ASSERT_EQ(ob_type_reprocess_protos(ctx, base, handle, &skip), OB_PROTO_NEW);

    const uint16_t ancestor = system_type(u"nonvisualobject");
    const OB_TYPE_DECLARATION declaration = {u"n_event", OB_HANDLE_GROUP, OB_TYPE_CLASS, ancestor};
    uint32_t status;
    const uint16_t event = ob_type_declare_class(ctx, base, &declaration, &status);
    ob_declare_external_event_type(ctx, base, event, ancestor, &status);
    EXPECT_EQ(status, 0u);

    ob_type_process_protos(ctx, base, handle);
    // One less for the skipped +owed. Any other difference would mean that prototypes of n_event
    // had ended up in n_base or that some of its own were lost.
    EXPECT_EQ(DeclaredClass(ctx, base, handle).prototypes().size(), declared - 1);
}
