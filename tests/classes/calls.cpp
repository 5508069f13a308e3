// Calls from outside the scripts: their arguments prepared, and the life of the instance that gets them.
#include "api/kxmodules.h"
#include "classes/calls/obcallarg.h"
#include "engine/errors/rterror.h"
#include "groups/loading/obcollect.h"
#include "numbers/classes.h"
#include "support/declared_class.h"
#include "support/script_session.h"
#include "support/source_library.h"
#include "support/typed_values.h"

namespace {

// The flag is set in a copy, so the original stays writable. Both share the same text, which the
// owner of the original still has to free.
OBDATA read_only(OBDATA value) {
    value.flags |= OB_REF_READONLY;
    return value;
}

// --- Preparation -------------------------------------------------------------------------------------------

class Preparation : public testing::Test {
protected:
    ScriptSession session;
    COB_THIS* const ctx = session.ctx;
    OB_GROUP* const group = session.make_group(u"n_callee");
    // The slots follow this order: the four forms of f have 0 to 3, g has 4 and the private h has
    // 5. The tests below name slots by these numbers, so a routine added in between would shift
    // them.
    const uint16_t handle =
        declare_class(session, group, u"n_callee", OB_NO_CLASS,
                      {"f(string, double)", "f(ref long)", "f(readonly string, date)", "f(boolean, ...)",
                       "g(string, readonly dec, date)", "private h()"});
    OBDATA number = word(OB_LONG, 7);
    OBDATA name = text(ctx, u"name");
    // The packets point at the two variables above, so these must be declared first.
    const OBDATA to_number = reference(&number);
    const OBDATA to_name = reference(&name);

    // The packets and the name belong to the fixture and aren't consumed by the calls. They are
    // freed here, while the session still exists.
    ~Preparation() override {
        ot_free_refpak(ctx, to_number.packet);
        ot_free_refpak(ctx, to_name.packet);
        ot_free_out_node(ctx, &name);
    }

    // The variable is referred to, not copied, and has to outlive the packet.
    OBDATA reference(OBDATA* variable) {
        return ob_node(ot_build_simple_refpak(ctx, variable, group->id), variable->flags | OB_REF_PACKET,
                       variable->type);
    }

    // The slot and each argument with its owner, or the failure. Plain arguments are consumed either way, so
    // that the session finds any block that is left.
    std::string prepare(const char16_t* routine, std::vector<OBDATA> arguments,
                        OB_CALL_REQUEST request = {}) {
        request.group = group;
        request.handle = handle;
        request.name = routine;
        // With a name, the slot is searched for and written back into the request, from where it
        // is told below. Without one, the slot and the conversion flag come from the caller's
        // request.
        if (routine) {
            request.vtable_id = OB_BY_NAME;
            request.convert = true;
        }
        request.arguments = arguments.data();
        request.count = static_cast<uint32_t>(arguments.size());
        OB_PREPARED_CALL call;
        // After a failure there is no prepared call to free. The code is returned as eight
        // hexadecimal digits.
        if (const int32_t result = ob_prepare_call(ctx, &request, &call))
            return shr_to_utf8(shr_format(u"%08X", result));
        std::string told = std::to_string(request.vtable_id);
        for (uint32_t i = 0; i < request.count; ++i) {
            // The order matches the values in copies: 0 is an argument that stays the caller's, 1
            // one handed to the routine, and 2 one that the call keeps for the routine to borrow.
            constexpr const char* OWNERS[] = {", caller's ", ", routine's ", ", call's "};
            const OBDATA& argument = call.arguments[i];
            told += OWNERS[call.copies[i]];
            told += argument.is_packet() ? "ref " + tell(*argument.packet->cell) : tell(argument);
        }
        ob_free_call_arguments(ctx, &call, request.count);
        return told;
    }

    static OB_CALL_REQUEST by_slot(uint32_t slot, bool convert = false) {
        OB_CALL_REQUEST request = {};
        request.vtable_id = slot;
        // The two flags go together here: a call from outside has its arguments converted and
        // can't reach private routines.
        request.convert = request.outside = convert;
        return request;
    }
};

TEST_F(Preparation, ChoosesAnOverloadAndConverts) {
    // Plain arguments are consumed, so each call needs a new date.
    const auto day = [&] {
        return date(ctx, OB_DATE, 2004, 2, 1);
    };
    EXPECT_EQ(prepare(u"F", {text(ctx, u"a"), word(OB_INT, 2)}),
              "0, routine's string a, routine's double 2.000000");
    // References given to value parameters are read: the text is copied and the long becomes a
    // double. A null stays a null of its own type and isn't converted, as the next case shows.
    EXPECT_EQ(prepare(u"f", {to_name, to_number}), "0, routine's string name, routine's double 7.000000");
    EXPECT_EQ(prepare(u"f", {read_only(name), null_value(OB_LONG)}),
              "0, routine's string name, caller's long null");
    EXPECT_EQ(prepare(u"f", {to_number}), "1, caller's ref long 7");
    // A read-only parameter can borrow the caller's string. A char first has to become a string,
    // and as the routine won't free a read-only argument, that new string belongs to the call.
    EXPECT_EQ(prepare(u"f", {read_only(name), day()}), "2, caller's string name, routine's date 2004-2-1");
    EXPECT_EQ(prepare(u"f", {word(OB_CHAR, 'c'), day()}), "2, call's string c, routine's date 2004-2-1");
    EXPECT_EQ(prepare(u"f", {word(OB_BOOL, 1)}), "3, caller's boolean 1");
    // The arguments behind the boolean fall under the "..." and keep their types. The reference is
    // passed on as a reference.
    EXPECT_EQ(prepare(u"f", {word(OB_BOOL, 1), text(ctx, u"a"), to_number}),
              "3, caller's boolean 1, routine's string a, caller's ref long 7");
    // The calls so far read the name through copies and references and must have left it intact.
    EXPECT_EQ(tell(name), "string name");
}

TEST_F(Preparation, OfAPostedCallBorrowsNothing) {
    // A posted call runs later, when the caller's variables may be gone. What was "caller's" in
    // the test above is therefore copied, including the variable behind a reference.
    OB_CALL_REQUEST posted = {};
    posted.posted = true;
    EXPECT_EQ(prepare(u"f", {to_number}, posted), "1, call's ref long 7");
    EXPECT_EQ(prepare(u"f", {word(OB_BOOL, 1), read_only(name), to_name}, posted),
              "3, routine's boolean 1, call's string name, call's ref string name");
    // The third argument is text that is no date. The two before it have been dealt with by then
    // and must be freed again.
    posted = by_slot(4, true);
    posted.posted = true;
    EXPECT_EQ(prepare(nullptr, {to_name, to_number, read_only(name)}, posted), "80004005");
}

TEST_F(Preparation, FailsWithNothingLeft) {
    // The blob can't become a date, and the failure comes after the first two arguments were
    // prepared. Called by name, the same arguments give a code of their own.
    EXPECT_EQ(prepare(nullptr, {text(ctx, u"a"), word(OB_INT, 2), blob(ctx, "no date")}, by_slot(4, true)),
              "80004005");
    EXPECT_EQ(prepare(u"g", {text(ctx, u"a"), word(OB_INT, 2), blob(ctx, "no date")}), "80040C41");
    EXPECT_EQ(prepare(u"g", {text(ctx, u"a")}), "80040C43");
    // The only form of f that takes a single long wants a reference, so a plain long fits none. A
    // null reference doesn't fit either.
    EXPECT_EQ(prepare(u"f", {word(OB_LONG, 1)}), "80040C47");
    EXPECT_EQ(prepare(u"f", {ob_node(nullptr, OB_REF_PACKET | OB_NULL, OB_LONG)}), "80040C47");
    // A missing routine is no failure if the call is optional: the code lacks the high bit that
    // marks errors.
    OB_CALL_REQUEST optional = {};
    optional.event = OB_CALL_OPTIONAL;
    EXPECT_EQ(prepare(u"nothing", {text(ctx, u"a")}, optional), "00040C51");

    // Without conversion the arguments must have the exact form of the parameters: slot 1 refuses
    // a plain long, slot 0 refuses references, and h takes nothing at all.
    EXPECT_EQ(prepare(nullptr, {word(OB_LONG, 1)}, by_slot(1)), "80004005");
    EXPECT_EQ(prepare(nullptr, {to_name, to_number}, by_slot(0)), "80004005");
    EXPECT_EQ(prepare(nullptr, {text(ctx, u"a")}, by_slot(5)), "80004005");
    // The private routine can be reached by slot from inside but not from outside. Slot 6 is one
    // past the last.
    EXPECT_EQ(prepare(nullptr, {}, by_slot(5)), "5");
    EXPECT_EQ(prepare(nullptr, {}, by_slot(5, true)), "80040C46");
    EXPECT_EQ(prepare(nullptr, {}, by_slot(6)), "80040C4A");
}

// --- An instance that is being made ------------------------------------------------------------------------

TEST(Creation, KeepsItsMembersThroughCollections) {
    ScriptSession session;
    COB_THIS* ctx = session.ctx;
    OB_GROUP* group = session.make_group(u"n_whole");
    ScriptClass part(session, group, u"part", classes::structure);
    const uint32_t create = part.declare(u"create", {}, {}, true);
    part.complete();
    // Each part starts a collection while it is being created. The enclosing instance isn't
    // finished or referred to yet, and neither it nor its earlier parts may be collected.
    session.set_script(part, create, [&] { ob_run_garbage_collection(ctx, 1); });
    ScriptClass whole(session, group, u"n_whole", classes::korvobject);
    whole.complete();
    for (const char16_t* name : {u"a", u"b", u"c"})
        declare_field(ctx, whole, name, part.handle);
    // The image is built from the declared fields, so it comes after them and before the first
    // instance. It is built again below when part gets another field.
    ASSERT_EQ(ob_build_instance_image(ctx, group, whole.handle), 0u);

    OB_OBJECT* instance = session.create(whole);
    for (uint32_t field = 0; field < 3; ++field)
        EXPECT_NE(ob_instance_lv(ctx, instance, field)->instance, nullptr) << field;

    // One that contains itself can't be made, and takes no other along.
    declare_field(ctx, part, u"inner", part.handle);
    ASSERT_EQ(ob_build_instance_image(ctx, group, part.handle), 0u);
    EXPECT_EQ(session.create(part), nullptr);
    EXPECT_EQ(rt_take_error(ctx), 20597u);
    // One whole and its three parts. The failed attempt has left none of its instances behind.
    EXPECT_EQ(ob_group_slot(ctx, group->id)->instances.live, 4u);
}

// --- A life ------------------------------------------------------------------------------------------------

class Life : public SourceLibrary {
protected:
    OB_OBJECT* instance = nullptr; // watched, not held
    OBDATA result;

    void SetUp() override {
        ob_set_default_appl(ctx, library(), u"world");
        compile({{u"world.apl", R"(global variables
string journal
n_life keeper
end variables
global type world from application
end type
global world world)"},
                 {u"n_life.udo", R"(global type n_life from nonvisualobject
string name = "first"
event type long silent (string s)
event type long failing (string s)
end type

on n_life.create
journal += "created "
end on

on n_life.destroy
journal += name + " destroyed "
end on

event failing;
long zero
return 1 / zero
end event

function n_life twin (string called);
n_life other = create n_life
other.name = called
return other
end function

subroutine note (readonly string what);
journal += what
end subroutine

subroutine let_go ();
keeper = null
journal += name + " let go "
end subroutine)"}});
        start_application(u"world");
        instance = ob_create_obinst(ctx, key(u"n_life"));
        ASSERT_NE(instance, nullptr);
        // The address of the pointer is registered, so the pointer becomes null when the instance
        // is destroyed. The global variable keeper holds the only counted reference.
        ob_insert_weak_ref(ctx, instance, &instance);
        ot_assign_lvalue_obinst(ctx, ob_get_global_var_data(ctx, u"keeper"), instance, 0);
    }
    // After a test in which the instance was collected, the pointer is null here.
    void TearDown() override { ob_destroy_obinst(ctx, instance); }

    // What was written since it was last read.
    std::string journal() {
        const std::string all = shr_to_utf8(ob_get_global_var_data(ctx, u"journal")->text);
        // The journal only grows. The length at the last reading marks where the new part begins.
        return all.substr(std::exchange(read_, all.size()));
    }

    int32_t call(uint32_t event, const char16_t* name, const char16_t* argument) {
        OBDATA value = text(ctx, argument);
        return ob_invoke_dynamic(instance, nullptr, event, name, 1, &value, &result);
    }

private:
    size_t read_ = 0;
};

TEST_F(Life, FromCreationToCollection) {
    EXPECT_EQ(journal(), "created ");

    ctx->gc_last_tick -= ctx->gc_interval + 1; // a collection is due when the call returns
    // The new n_life is held by nothing but the result, so the collection that is due must spare
    // it.
    ASSERT_EQ(call(OB_CALL_REQUIRED, u"Twin", u"second"), KX_OK);
    ASSERT_NE(result.instance, nullptr);
    ob_run_garbage_collection(ctx, 1); // the last call's result stays until the next call
    EXPECT_EQ(journal(), "created ");

    OBDATA lent = text(ctx, u"posted ");
    // The text is only lent, and it is freed before the posted call runs. The journal shows
    // "posted " all the same, so the posted call had a copy.
    OBDATA argument = read_only(lent);
    ASSERT_EQ(ob_invoke_dynamicAsync(instance, nullptr, OB_CALL_REQUIRED, u"note", 1, &argument), KX_OK);
    ot_free_out_node(ctx, &lent);
    EXPECT_EQ(journal(), "");
    EXPECT_TRUE(execute_request(ctx));
    EXPECT_EQ(journal(), "posted ");

    // The routine clears keeper, the last reference to its own instance, and then reads name. The
    // instance must last until the routine has returned.
    ASSERT_EQ(ob_invoke_static(instance, nullptr, slot(key(u"n_life"), u"let_go"), 0, nullptr, &result),
              KX_OK);
    EXPECT_EQ(journal(), "first let go ");
    ASSERT_NE(instance, nullptr);
    EXPECT_EQ(ob_object_reference_count(ctx, instance), 0u);
    // Nothing refers to the first instance now, and later calls have replaced the result that held
    // the second. Both are destroyed, and the watching pointer is cleared.
    ob_run_garbage_collection(ctx, 1);
    ob_run_garbage_collection(ctx, 1);
    EXPECT_EQ(journal(), "first destroyed second destroyed ");
    EXPECT_EQ(instance, nullptr);
}

TEST_F(Life, LastsUntilAPostedCallHasRun) {
    ASSERT_EQ(ob_invoke_staticAsync(instance, nullptr, slot(key(u"n_life"), u"let_go"), 0, nullptr), KX_OK);
    // From here on only the posted request keeps the instance alive, and the collection must
    // respect that. Once the call has run, the instance is destroyed without another collection.
    ot_assign_lvalue_obinst(ctx, ob_get_global_var_data(ctx, u"keeper"), nullptr, 1);
    ob_run_garbage_collection(ctx, 1);
    EXPECT_TRUE(execute_request(ctx));
    EXPECT_EQ(journal(), "created first let go first destroyed ");
}

TEST_F(Life, EventsThatAreMissingUnscriptedOrFail) {
    // An event that doesn't exist leaves a result of no particular type. One that is declared
    // without a script gives a null of its declared type, long. Neither leaves an error pending.
    EXPECT_EQ(call(OB_CALL_OPTIONAL, u"nothing", u"a"), OB_NO_SCRIPT);
    EXPECT_EQ(result.type, OB_ANY);
    EXPECT_EQ(call(OB_CALL_OPTIONAL, u"silent", u"a"), OB_NO_SCRIPT);
    EXPECT_EQ(tell(result), "long null");
    EXPECT_EQ(rt_pending_error(ctx), 0u);

    // Being optional excuses only a missing script. An error inside an existing one, here a
    // division by zero, still fails the call.
    EXPECT_LT(call(OB_CALL_OPTIONAL, u"failing", u"a"), 0);
    // What is pending waits for the calls that follow, and outlasts their errors.
    EXPECT_EQ(call(OB_CALL_REQUIRED, u"note", u"noted"), KX_OK);
    EXPECT_EQ(call(OB_CALL_REQUIRED, u"nothing", u"a"), OB_NO_ROUTINE);
    // The first error, 20501, is still the pending one; the missing routine didn't replace it.
    // Once it is taken, the same call reports its own error, 20565.
    EXPECT_EQ(rt_take_error(ctx), 20501u);
    EXPECT_EQ(journal(), "created noted");

    EXPECT_EQ(call(OB_CALL_REQUIRED, u"nothing", u"a"), OB_NO_ROUTINE);
    EXPECT_EQ(rt_take_error(ctx), 20565u);
    EXPECT_EQ(ob_invoke_static(instance, nullptr, 999, 0, nullptr, &result), OB_UNKNOWN_NAME);
    EXPECT_EQ(rt_take_error(ctx), 20521u);
    // After the failures the call depth, the current instance and the reference count are as
    // before, so each failed call has undone what it set up.
    EXPECT_EQ(ctx->call_depth, 0u);
    EXPECT_EQ(ctx->curr_instance, nullptr);
    EXPECT_EQ(ob_object_reference_count(ctx, instance), 1u);
}

} // namespace
