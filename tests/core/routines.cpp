/*
 * Declares routines in classes built by hand, opens and closes them as a call would, and checks
 * what the context holds meanwhile and afterwards. A class is completed after its routines are
 * declared and before one is opened. Opening makes the routine current and, for a call, gives it
 * variables of its own that take over the arguments; closing restores the caller. Further tests
 * follow references from group to group, look for scripted events up the ancestors, and run a
 * recursion that fails, to see that nothing stays behind.
 */
#include "core/context/obroutine.h"
#include "engine/errors/rterror.h"

#include "classes/calls/obframe.h"
#include "core/context/objapi.h"
#include "core/values/otassign.h"
#include "core/values/otconvert.h"
#include "numbers/classes.h"
#include "support/plain_instance.h"
#include "support/script_class.h"
#include "support/typed_values.h"

namespace {

class Routines : public ::testing::Test {
protected:
    // Must come first: the context and the group below are taken from it.
    TypeLibrary session{TypeLibrary::ROUTINES};
    COB_THIS* const ctx = session.ctx;
    OB_GROUP* const group = session.make_group(u"n_main", u".udo");

    ~Routines() override {
        EXPECT_EQ(ctx->call_depth, 0u);
        EXPECT_EQ(PlainInstance::alive, 0);
        // The recursion test has freed the list already and set it to null, so this also runs with
        // null.
        shr_list_destroy(ctx->routines_in_use);
    }

    // Returns 1 on success. Values are consumed whether or not the open succeeds, while packets
    // and read-only arguments stay the caller's to free.
    uint32_t open(const ScriptClass& type, uint32_t id, std::vector<OBDATA>& arguments) {
        return ob_open_routine_inst(ctx, group, type.type, id, arguments.data(), sizeof(OBDATA),
                                    static_cast<uint32_t>(arguments.size()), 1);
    }
    // Valid only while a routine is open. Arguments take the first numbers and locals follow: with
    // four parameters, the first local is 4.
    OBDATA& local(uint32_t id) { return ctx->curr_routine->variables.lookup->entries[id].node; }
};

} // namespace

TEST_F(Routines, AreToldApartByNameKindAndPrototype) {
    ScriptClass type(session, group, u"n_main", classes::userobject);
    // The event is filed under its name with a plus sign, which keeps it apart from the functions;
    // those share one name and are walked with the next reference.
    const uint32_t event = type.declare(u"open", {}, {}, true);
    const uint32_t function = type.declare(u"open", {});
    const uint32_t overload = type.declare(u"open", {{u"n", OB_LONG}});
    type.complete();
    LookSymTable* names = &type.type->modules;
    EXPECT_EQ(ob_looksym_reference(ctx, names, u"+open"), event);
    EXPECT_EQ(ob_looksym_reference(ctx, names, u"open"), function);
    EXPECT_EQ(ob_looksym_next_reference(ctx, names, function), overload);
    EXPECT_EQ(std::u16string(ob_get_class_name_ptr(ctx, type.type, event)), u"+open");

    // Declared again: the same name and routine, which keeps its code unless asked otherwise.
    OB_ROUTINE_DECLARATION again = {};
    // Not what the routine is found by: the alternative name and the prototype lead to the
    // overload already there. The prototype's number is the low 16 bits of the name's value.
    again.name = u"ignored";
    again.alternative = u"open";
    again.prototype = ob_looksym_entry(names, overload)->node.value & 0xFFFF;
    uint16_t routine = 0;
    uint32_t error = 7;
    EXPECT_EQ(ob_rout_declare(ctx, group, type.type, &again, &routine, &error), overload);
    EXPECT_EQ(error, 0u);
    EXPECT_EQ(routine, ob_routine_prototype(type.type, overload)->routine);
    OB_ROUTINE_ENTRY* entry = ob_open_routine(ctx, type.type, overload);
    EXPECT_EQ(entry, ob_fetch_routine(type.type, routine, nullptr));
    EXPECT_EQ(ctx->curr_routine, entry);

    // Asking for full reuse drops the code, so the overload can't be opened any more. Neither
    // failed open changes the current routine, and one close is enough to end the first.
    again.reuse_full = true;
    ob_rout_declare(ctx, group, type.type, &again, &routine, &error);
    EXPECT_EQ(ob_open_routine(ctx, type.type, overload), nullptr); // no code now
    EXPECT_EQ(ob_open_routine(ctx, type.type, 99), nullptr);
    EXPECT_EQ(ctx->curr_routine, entry);
    ob_close_routine(ctx);
    EXPECT_EQ(ctx->curr_routine, nullptr);
}

TEST_F(Routines, TakeTheirArgumentsOver) {
    ScriptClass type(session, group, u"n_main", classes::userobject);
    const uint32_t id = type.declare(
        u"f",
        {{u"name", OB_STRING}, {u"number", OB_LONG}, {u"any", OB_ANY}, {u"out", OB_LONG, OB_REF_PACKET}},
        {{u"text", OB_STRING}, {u"count", OB_LONG}});
    type.complete();
    OBDATA variable = ob_node(uint64_t{1}, OB_NEW_LONG, OB_LONG);
    OBDATA packet = ob_node(ot_build_simple_refpak(ctx, &variable, OB_NO_GROUP), 0x0D80, OB_LONG);
    std::vector<OBDATA> arguments = {text(ctx, u"abc"), word(OB_INT, -5), text(ctx, u"any"), packet};
    ASSERT_EQ(open(type, id, arguments), 1u);
    // A value taken over is set to 0 in the caller's array, so it can't be freed by both.
    EXPECT_EQ(arguments[0].value, 0u);
    EXPECT_EQ(arguments[2].value, 0u);
    EXPECT_EQ(tell(local(0)), "string abc");
    EXPECT_EQ(tell(local(1)), "long -5");
    EXPECT_EQ(tell(local(2)), "string any");
    // The packet isn't copied: the call uses the caller's, which the test frees after closing.
    EXPECT_EQ(local(3).packet, packet.packet);
    EXPECT_EQ(tell(local(4)), "string ");
    EXPECT_EQ(tell(local(5)), "long 0");

    // Names are found in the call's own table, and more variables can be declared there.
    EXPECT_EQ(ob_looksym_reference(ctx, &ctx->curr_routine->variables, u"text"), 4u);
    for (const char16_t* name : {u"a", u"b", u"c"})
        ob_local_var_declare(ctx, group, name, 0x0C00, 0, OB_STRING, nullptr);
    EXPECT_EQ(tell(local(0)), "string abc");
    ob_close_routine_inst(ctx);
    EXPECT_EQ(ctx->curr_routine, nullptr);
    // The class's own table still has its 4 parameters and 2 locals; the three variables added
    // went to the call's copy.
    EXPECT_EQ(ob_fetch_routine(type.type, 0, nullptr)->variables.lookup->used, 6u);
    ot_free_refpak(ctx, packet.packet);
}

// What a read-only argument refers to is neither copied nor freed.
TEST_F(Routines, BorrowReadOnlyArguments) {
    ScriptClass type(session, group, u"n_main", classes::userobject);
    const uint32_t id = type.declare(u"f", {{u"name", OB_STRING, OB_REF_READONLY}});
    type.complete();
    OBDATA name = text(ctx, u"abc");
    std::vector<OBDATA> arguments = {name};
    arguments[0].flags |= OB_REF_READONLY;
    ASSERT_EQ(open(type, id, arguments), 1u);
    EXPECT_EQ(local(0).text, name.text);
    ob_close_routine_inst(ctx);
    EXPECT_EQ(tell(name), "string abc");
    ot_free_out_node(ctx, &name);
}

// Whichever argument doesn't fit: all of them are consumed, and no frame stays.
TEST_F(Routines, RefusedArgumentsAreFreedAllTheSame) {
    ScriptClass type(session, group, u"n_main", classes::userobject);
    const std::vector<ScriptClass::Variable> parameters = {
        {u"a", OB_STRING}, {u"b", OB_STRING}, {u"c", OB_STRING}};
    const uint32_t id = type.declare(u"f", parameters, {{u"d", OB_STRING}});
    type.complete();
    // A blob takes the place of the first, second or third string in turn, so cleaning up has to
    // cover the arguments on both sides of the wrong one.
    for (size_t wrong = 0; wrong < 3; ++wrong) {
        std::vector<OBDATA> arguments = {text(ctx, u"a"), text(ctx, u"b"), text(ctx, u"c")};
        ot_free_out_node(ctx, &arguments[wrong]);
        arguments[wrong] = blob(ctx, "xyz");
        EXPECT_EQ(open(type, id, arguments), 0u);
        EXPECT_EQ(ctx->curr_frame, nullptr);
        EXPECT_EQ(ctx->call_depth, 0u);
        rt_take_error(ctx);
    }
    std::vector<OBDATA> arguments = {text(ctx, u"a")};
    EXPECT_EQ(open(type, 99, arguments), 0u);
}

TEST_F(Routines, ReferencesToOtherGroupsAreFollowedToTheEnd) {
    OB_GROUP* groups[] = {group, session.make_group(u"f_second", u".fun"),
                          session.make_group(u"f_third", u".fun")};
    OB_TYPE_DESCRIPT* types[3];
    uint16_t handles[3];
    for (int i = 0; i < 3; ++i) {
        handles[i] = session.declare_class(groups[i], groups[i]->name_text(), classes::function_object);
        types[i] = ob_declared_descriptor(groups[i], handles[i]);
    }
    // The first one refers to the second, that to the third.
    const auto refer = [&](int from, int to, uint16_t id) {
        const uint32_t symbol =
            ob_add_glbsym_func(ctx, groups[from], u"f", OB_GLBSYM_REFERENCE, handles[to], id);
        OB_GLBSYM_ENTRY* entry = ob_glbsym_entry(groups[from]->globals, symbol);
        // The group and the flag are set by hand, so the symbol counts as resolved when it is
        // followed.
        entry->group = groups[to]->id;
        entry->flags |= OB_GLBSYM_RESOLVED;
        OB_ROUTINE_DECLARATION name = {};
        name.name = u"f";
        name.indirect = true;
        name.external = static_cast<uint16_t>(symbol);
        uint32_t error;
        uint16_t routine = 0;
        const uint32_t declared = ob_rout_declare(ctx, groups[from], types[from], &name, &routine, &error);
        EXPECT_EQ(routine, OB_NO_ID);
        return declared;
    };
    OB_ROUTINE_DECLARATION direct = {};
    // Declared before f so that the target has another id than the references; following that
    // changed only the group would show.
    direct.name = u"g";
    uint32_t error;
    ob_rout_declare(ctx, groups[2], types[2], &direct, nullptr, &error);
    direct.name = u"f";
    const uint32_t target = ob_rout_declare(ctx, groups[2], types[2], &direct, nullptr, &error);
    refer(1, 2, static_cast<uint16_t>(target));
    const uint32_t first = refer(0, 1, 0);

    // The group, the type and the id are changed in place, so each call starts from fresh ones.
    const auto follow = [&](uint32_t* id, OB_GROUP** at) {
        OB_TYPE_DESCRIPT* type = types[0];
        *at = group;
        *id = first;
        return ob_func_indirect(ctx, at, &type, id);
    };
    uint32_t id;
    OB_GROUP* at;
    EXPECT_EQ(follow(&id, &at), 1u);
    EXPECT_EQ(at, groups[2]);
    EXPECT_EQ(id, target);

    refer(1, 0, static_cast<uint16_t>(first)); // the same reference, now in a circle
    EXPECT_EQ(follow(&id, &at), 0u);
}

TEST_F(Routines, EventsAreScriptedByAClassOrItsAncestor) {
    ScriptClass type(session, group, u"n_main", system_types::NONVISUALOBJECT);
    type.declare(u"constructor", {}, {}, true);
    type.complete();
    OB_GROUP* other = session.make_group(u"n_child", u".udo");
    ScriptClass child(session, other, u"n_child", session.refer_to(other, group, type.handle));
    child.complete();
    const uint32_t slot = ob_routine_prototype(type.type, 0)->vtable_id;
    const OB_CLASS_KEY keys[] = {ob_class_key(group->id, type.handle), ob_class_key(other->id, child.handle),
                                 ob_class_key(ctx->sys_group_id, system_types::NONVISUALOBJECT)};
    // In the order of `keys`: the class with the script, its descendant, and their system
    // ancestor. The descendant has no script itself and counts only when ancestors are searched.
    const uint32_t itself[] = {1, 0, 0};
    const uint32_t anywhere[] = {1, 1, 0};
    for (int i = 0; i < 3; ++i) {
        EXPECT_EQ(ob_does_event_script_exist(ctx, keys[i], slot), itself[i]) << i;
        EXPECT_EQ(ob_is_event_scripted(ctx, keys[i], slot), anywhere[i]) << i;
        EXPECT_EQ(ob_is_event_scripted(ctx, keys[i], 5000), 0u);
    }
    EXPECT_EQ(ob_does_event_script_exist(ctx, ob_class_key(OB_NO_GROUP, type.handle), slot), 0u);

    // Where the sources are at hand, a script that isn't compiled doesn't count.
    ob_fetch_routine(type.type, 0, nullptr)->pcode->code_size = 0;
    // Still 1 without any code, since the flag for loaded sources isn't set; setting it turns the
    // answer to 0.
    EXPECT_EQ(ob_does_event_script_exist(ctx, keys[0], slot), 1u);
    ob_group_slot(ctx, group->id)->sources_loaded = 1;
    EXPECT_EQ(ob_does_event_script_exist(ctx, keys[0], slot), 0u);
}

// --- The whole road ----------------------------------------------------------------------------------------

// An overloaded function calls itself three levels deep, with its result by reference. The deepest call
// fails.
TEST_F(Routines, FailureInARecursionLeavesNothingBehind) {
    ScriptClass type(session, group, u"n_main", classes::userobject);
    const uint32_t event =
        type.declare(u"open", {{u"out", OB_STRING, OB_REF_PACKET}}, {{u"text", OB_STRING}}, true);
    type.declare(u"open", {});
    const uint32_t function = type.declare(u"open", {{u"level", OB_LONG}, {u"out", OB_STRING, OB_REF_PACKET}},
                                           {{u"text", OB_STRING}});
    type.complete();

    const uint32_t blocks = session.live_blocks();
    auto* instance = new PlainInstance(ctx, {OB_STRING});
    OB_OBJECT* held = instance;
    instance->insertReference(&held, OB_HOLDER_ROOT);

    const std::function<bool(uint32_t, OBDATA)> call = [&](uint32_t level, OBDATA out) {
        OB_ROUTINE_ENTRY* const caller = ctx->curr_routine;
        const uint32_t depth = ctx->call_depth;
        ob_set_curr_rtinst_and_return(ctx, instance);
        std::vector<OBDATA> arguments = {word(OB_LONG, level), out};
        bool ok = open(type, function, arguments) == 1;
        ob_push_current_group(ctx, group);
        if (ok) {
            // The event is open beneath, so level 1 makes two routines in use.
            EXPECT_EQ(shr_list_count(ctx->routines_in_use), level + 1);
            OBDATA value = text(ctx, u"level");
            // The store comes first, so each level writes through the shared packet before the
            // next opens. At level 3 the condition is false, which is the failure that travels
            // back through every caller.
            ok = ot_assign_ref_any(ctx, local(1).packet, &value) && level < 3 && call(level + 1, out);
            // Closed on failure too, but only when the open succeeded; the group and the instance
            // are given back in either case, in reverse order.
            ob_close_routine_inst(ctx);
        }
        ob_pop_current_group(ctx);
        ob_unset_curr_rtinst_and_return(ctx);
        EXPECT_EQ(ctx->curr_routine, caller);
        EXPECT_EQ(ctx->call_depth, depth);
        return ok;
    };
    OBDATA packet = ob_node(ot_build_field_refpak(ctx, OB_NO_GROUP, instance, 0, false), 0x0D80, OB_STRING);
    ob_set_curr_rtinst_and_return(ctx, instance);
    std::vector<OBDATA> arguments = {packet};
    ASSERT_EQ(open(type, event, arguments), 1u);
    EXPECT_FALSE(call(1, packet));
    EXPECT_EQ(tell(instance->fields[0]), "string level");
    ob_close_routine_inst(ctx);
    ob_unset_curr_rtinst_and_return(ctx);

    ot_free_refpak(ctx, packet.packet);
    EXPECT_EQ(shr_list_count(ctx->routines_in_use), 0u);
    EXPECT_EQ(ctx->curr_routine, nullptr);
    EXPECT_EQ(ctx->curr_frame, nullptr);
    EXPECT_EQ(ctx->curr_instance, nullptr);
    EXPECT_EQ(ctx->curr_group, group);
    ob_clear_instance_ref(ctx, &held);
    ob_free_rtinst_stack(ctx);
    // These lists would count as blocks left behind. Exchanging them for null keeps the fixture's
    // destructor from freeing the list of routines twice.
    shr_list_destroy(std::exchange(ctx->group_stack, nullptr));
    shr_list_destroy(std::exchange(ctx->routines_in_use, nullptr));
    EXPECT_EQ(session.live_blocks(), blocks);
}
