/*
 * Exercises the life of class instances through the engine's own calls: creation, field access,
 * copying, comparison, destruction and the group's list of live ones. The fixture declares a
 * structure and a class directly through the type functions, without compiling a source, and
 * builds an instance image for both before a test creates anything. Tests make instances through
 * the session, mostly keep them in a counted word, and compare their contents as one line of text.
 * The destroy event is a C++ callback that tests replace to see when and how often it runs.
 */
#include "api/kxmodules.h"
#include "core/values/otassign.h"
#include "engine/errors/rterror.h"
#include "numbers/classes.h"
#include "support/script_session.h"
#include "support/typed_values.h"

#include <algorithm>

namespace {

// A class with a field for each way to hold a value, behind the one that it inherits.
class Instances : public ::testing::Test {
protected:
    // Tests use these numbers as field indexes, so the order has to be that of the declare_field
    // calls in the constructor. INHERITED takes 0 for the ancestor's field, which makes number 1.
    // FIELDS comes to 10, which is the count and also the first index out of range.
    enum Field : uint32_t {
        INHERITED,
        NUMBER,
        TEXT,
        BLOB,
        PRICE,
        ANYTHING,
        NAMES,
        BOUNDED,
        POINT,
        OTHER,
        FIELDS
    };

    // Stays the first member: those below are initialised from it and are destroyed before it.
    ScriptSession session;
    COB_THIS* ctx = session.ctx;
    OB_GROUP* group = session.make_group(u"n_object");
    ScriptClass point{session, group, u"str_point", classes::structure};
    ScriptClass type{session, group, u"n_object", system_types::NONVISUALOBJECT};
    uint32_t destroy_event = 0;
    int destroyed = 0;

    // str_point is finished first, because n_object declares a field of that type and each of its
    // instances comes with a point already made.
    Instances() {
        ob_type_init_process(ctx, group, point.handle, false);
        point.complete();
        declare_field(ctx, point, u"x", OB_LONG);
        build(point);

        ob_type_init_process(ctx, group, type.handle, false);
        destroy_event = type.declare(u"destroy", {}, {}, true);
        type.complete();
        session.set_script(type, destroy_event, [this] { ++destroyed; });
        const OB_ARRAYDEF unbounded = {0, 0};
        // The bounds 1 to 3 have to lie directly behind the header, since declare_field gets just
        // the header's address. The struct keeps the two together in memory.
        struct {
            OB_ARRAYDEF header;
            OB_BOUNDS bounds;
        } const three = {{0x4001, 0}, {1, 3}};
        declare_field(ctx, type, u"number", OB_LONG);
        declare_field(ctx, type, u"text", OB_STRING);
        declare_field(ctx, type, u"blob", OB_BINARY);
        declare_field(ctx, type, u"price", OB_DEC);
        declare_field(ctx, type, u"anything", OB_ANY);
        declare_field(ctx, type, u"names", OB_STRING, &unbounded);
        declare_field(ctx, type, u"bounded", OB_LONG, &three.header);
        declare_field(ctx, type, u"point", point.handle);
        declare_field(ctx, type, u"other", type.handle);
        // Comes after the last declaration, so that the image has a place for each field.
        build(type);
    }

    // A function of its own because ASSERT_EQ returns without a value, which a constructor doesn't
    // allow. A failure leaves this function, not the constructor that called it.
    void build(const ScriptClass& built) { ASSERT_EQ(ob_build_instance_image(ctx, group, built.handle), 0u); }

    // Held by a word of the test.
    struct Held {
        COB_THIS* ctx;
        OB_OBJECT* word;
        // Registers the address of the member, not just a count, so the engine can set `word` to
        // null when the instance ends. A null instance is accepted and registers nothing.
        Held(COB_THIS* ctx, OB_OBJECT* instance) : ctx(ctx), word(instance) {
            if (word)
                ob_insert_instance_ref(ctx, word, &word);
        }
        ~Held() { ob_clear_instance_ref(ctx, &word); }
        // A copied Held would have a word that was never registered, and its destructor would give
        // up a reference that it never took.
        Held(const Held&) = delete;
        Held& operator=(const Held&) = delete;
        OB_OBJECT* operator->() const { return word; }
        operator OB_OBJECT*() const { return word; }
    };

    // Null for an index out of range or an instance that has lost its fields, so only callers that
    // know the field is there may dereference it.
    OBDATA* field(OB_OBJECT* instance, uint32_t index) { return ob_instance_lv(ctx, instance, index); }
    int32_t set(OB_OBJECT* instance, uint32_t index, OBDATA value) {
        const int32_t result = instance->setProperty(index, &value);
        // A successful setProperty takes the data over and leaves the node empty; a refused value
        // still belongs to the caller. Freeing the node here is right in both cases.
        ot_free_out_node(ctx, &value);
        return result;
    }
    // Leaves out INHERITED and OTHER. The point itself shows only as "object", so its x is added
    // at the end: with x = 9 the text ends in "object; 9".
    std::string show(OB_OBJECT* instance) {
        std::string shown;
        for (uint32_t i = NUMBER; i < OTHER; ++i)
            shown += tell(*field(instance, i)) + "; ";
        return shown + std::to_string(ob_get_long_field(ctx, field(instance, POINT)->instance, 0));
    }
};

// Changes the first instance in each kind of field, down to an array element and the nested
// structure. The second must keep its starting values, and so must one made afterwards, which
// shows that the image itself wasn't written to.
TEST_F(Instances, HaveValuesOfTheirOwn) {
    const Held first(ctx, session.create(type));
    const Held second(ctx, session.create(type));
    // Nine declared fields and the inherited one make 10.
    ASSERT_EQ(ob_get_no_fields(ctx, first), FIELDS);
    const std::string initial =
        "long 0; string ; blob ; decimal 0.00; any 0; string []; long [long 0, long 0, long 0]; object; 0";
    EXPECT_EQ(show(first), initial);

    EXPECT_EQ(set(first, NUMBER, word(OB_LONG, 5)), KX_OK);
    EXPECT_EQ(set(first, TEXT, text(ctx, u"abc")), KX_OK);
    EXPECT_EQ(set(first, BLOB, blob(ctx, "xy")), KX_OK);
    EXPECT_EQ(set(first, PRICE, decimal(ctx, u"1.5")), KX_OK);
    EXPECT_EQ(set(first, ANYTHING, text(ctx, u"any")), KX_OK);
    // The unbounded array is still empty. Asking for item 1 makes room for it, so the text goes
    // from "string []" to "string [string one]".
    OBDATA name = text(ctx, u"one");
    ot_set_lvalue(ctx, OB_NO_GROUP, ob_array_index(ctx, field(first, NAMES)->array, 1, nullptr), &name,
                  false);
    // Items are counted from 1 here, so 2 is the middle one of the three.
    ob_array_index(ctx, field(first, BOUNDED)->array, 2, nullptr)->value = 7;
    ob_set_long_field(ctx, field(first, POINT)->instance, 0, 9);
    const std::string changed = "long 5; string abc; blob xy; decimal 1.5; string any; string [string one]; "
                                "long [long 0, long 7, long 0]; object; 9";
    EXPECT_EQ(show(first), changed);
    EXPECT_EQ(show(second), initial);
    // The temporary Held lives until the whole expression is done, so the instance is still held
    // while show reads it.
    EXPECT_EQ(show(Held(ctx, session.create(type))), initial);

    // A copy shares nothing with it either.
    const Held copy(ctx, ob_copy_rtinst(ctx, first));
    EXPECT_NE(copy.word, first.word);
    EXPECT_EQ(show(copy), changed);
    set(copy, TEXT, text(ctx, u"other"));
    // The nested structure must have been copied too; a shared one would turn the 9 in `first`
    // into 1.
    ob_set_long_field(ctx, field(copy, POINT)->instance, 0, 1);
    EXPECT_EQ(show(first), changed);
    // Nobody holds this instance, so no copy is made and the same pointer comes back. `first`
    // above was held and gave a new one.
    OB_OBJECT* unheld = session.create(type);
    EXPECT_EQ(ob_copy_rtinst(ctx, unheld), unheld);
    EXPECT_EQ(ob_copy_rtinst(ctx, nullptr), nullptr);
}

TEST_F(Instances, TakeWhatFitsTheirFields) {
    const Held instance(ctx, session.create(type));
    OBDATA node;
    // The node has no starting value. A failed read must still write null into it.
    EXPECT_EQ(instance->getProperty(FIELDS, &node), KX_FAIL);
    EXPECT_TRUE(node.is_null());
    EXPECT_EQ(set(instance, FIELDS, word(OB_LONG, 1)), KX_FAIL);
    EXPECT_EQ(ob_instance_lv(ctx, instance, FIELDS), nullptr);

    // Whole arrays and null only; a refused value leaves the field as it was and is still the caller's.
    EXPECT_EQ(set(instance, NAMES, text(ctx, u"text")), KX_FAIL);
    EXPECT_EQ(tell(*field(instance, NAMES)), "string []");
    // Null replaces the array as a whole; the field doesn't go back to three zeros.
    EXPECT_EQ(set(instance, BOUNDED, null_value(OB_LONG)), KX_OK);
    EXPECT_TRUE(field(instance, BOUNDED)->is_null());
    OBDATA value = text(ctx, u"mine");
    // Remembers the address to show that the string is moved: afterwards the caller's node is
    // empty and the field has the very same data.
    const void* data = value.data;
    EXPECT_EQ(instance->setProperty(TEXT, &value), KX_OK);
    EXPECT_EQ(value.data, nullptr);
    EXPECT_EQ(field(instance, TEXT)->data, data);

    // From outside only what the declaration allows, converted.
    const auto set_checked = [&](uint32_t index, OBDATA checked) {
        const int32_t result = ob_set_field_checked(ctx, instance, index, &checked);
        ot_free_out_node(ctx, &checked);
        return result;
    };
    // Converting to long cuts the fraction off: 2.75 becomes 2, not 3.
    EXPECT_EQ(set_checked(NUMBER, number(ctx, 2.75)), KX_OK);
    EXPECT_EQ(tell(*field(instance, NUMBER)), "long 2");
    // Numbers convert among themselves, but text isn't read as a number, nor does a number become
    // text on the next line.
    EXPECT_EQ(set_checked(NUMBER, text(ctx, u"3")), KX_FAIL);
    EXPECT_EQ(set_checked(TEXT, word(OB_LONG, 3)), KX_FAIL);
    EXPECT_EQ(set_checked(TEXT, null_value(OB_STRING)), KX_OK);
    EXPECT_EQ(set_checked(ANYTHING, word(OB_LONG, 3)), KX_OK);
    // The instance is now in its own field, which the last line of the test undoes.
    EXPECT_EQ(set_checked(OTHER, ob_node(instance.word, OB_NEW_POINTER, type.handle)), KX_OK);
    const Held stranger(ctx, session.create(point));
    // A str_point isn't an n_object. The refusal leaves the earlier reference in the field.
    EXPECT_EQ(set_checked(OTHER, ob_node(stranger.word, OB_NEW_POINTER, point.handle)), KX_FAIL);
    EXPECT_EQ(field(instance, OTHER)->instance, instance.word);
    // Breaks the circle made above before `instance` gives up its reference.
    ot_assign_lvalue_obinst(ctx, field(instance, OTHER), nullptr, 1);
}

// Whoever ends an instance, and from wherever, its event runs once and all who know it learn of it.
TEST_F(Instances, EndOnce) {
    // Four places will know this instance: a counted word, a traced local word, an object on the
    // evaluation stack and the address of one of its fields. After the end each of them has to be
    // null.
    OB_OBJECT* word = session.create(type);
    ob_insert_instance_ref(ctx, word, &word);
    OB_OBJECT* traced = word;
    ob_insert_local_inst_ref_dbg(ctx, traced, &traced);
    // Empties the stack so that the two nodes land at stack_base[0] and [1], where they are
    // checked later.
    ctx->stack_top = ctx->stack_base;
    ASSERT_TRUE(rt_grow_eval_stack(ctx, 2));
    ctx->stack_top[0].node = ob_node(word, OB_NEW_POINTER, type.handle);
    // This node points into the instance's memory, and its slot marks it as an lvalue. Left alone,
    // it would outlive the field that it points to.
    ctx->stack_top[1].node = ob_node(field(word, NUMBER), OB_NEW_LONG, OB_LONG);
    ctx->stack_top[1].node.slot = {OB_NO_GROUP, OB_SLOT_LVALUE, 0};
    // Only what lies below the top counts as being on the stack.
    ctx->stack_top += 2;

    session.set_script(type, destroy_event, [&] {
        ++destroyed;
        // Ending the instance from inside its own event reports success but must not start the
        // event again, or `destroyed` would pass 1.
        EXPECT_EQ(ob_destroy_obinst(ctx, ctx->curr_instance), 1u); // destroy this
        OB_OBJECT* last = ctx->curr_instance;
        // Takes a reference and gives it up while the instance is already ending, which must not
        // end it a second time.
        ob_insert_instance_ref(ctx, last, &last);
        ob_clear_instance_ref(ctx, &last);
    });
    EXPECT_EQ(ob_destroy_obinst(ctx, word), 1u);
    EXPECT_EQ(destroyed, 1);
    EXPECT_EQ(word, nullptr);
    EXPECT_EQ(traced, nullptr);
    EXPECT_EQ(ctx->stack_base[0].node.instance, nullptr);
    EXPECT_EQ(ctx->stack_base[1].node.cell, nullptr);
    EXPECT_EQ(ob_destroy_obinst(ctx, nullptr), 1u);
    EXPECT_EQ(ctx->call_depth, 0u);
    EXPECT_EQ(ob_group_slot(ctx, group->id)->instances.live, 0u);
}

// A failed event makes the first attempt return 0. The instance stays but has no fields any more,
// and the second attempt removes it without running the event again.
TEST_F(Instances, StayEmptyWhenTheirEventFails) {
    session.set_script(type, destroy_event, [&] {
        ++destroyed;
        session.fail_block();
    });
    OB_OBJECT* instance = session.create(type);
    EXPECT_EQ(ob_destroy_rtinst(ctx, instance), 0u);
    EXPECT_EQ(ob_get_no_fields(ctx, instance), 0u);
    EXPECT_EQ(ob_instance_lv(ctx, instance, NUMBER), nullptr);
    EXPECT_EQ(set(instance, TEXT, text(ctx, u"late")), KX_FAIL);
    EXPECT_EQ(ob_destroy_rtinst(ctx, instance), 1u);
    EXPECT_EQ(destroyed, 1);

    EXPECT_EQ(session.create(type)->destroy(false, true), OB_LEFT_EXCEPTION); // and gone
    EXPECT_EQ(destroyed, 2);
}

// The event runs with the stop request put aside, so it sees 0, and the request of 1 is back
// afterwards. A stop that the event itself asks for stays, and the destruction then returns 0.
TEST_F(Instances, RunTheirEventWhileTheRunStops) {
    ctx->stop = 1;
    // 99 can't come from the event, so a 0 later proves that it ran.
    uint32_t seen = 99;
    session.set_script(type, destroy_event, [&] { seen = ctx->stop; });
    OB_OBJECT* instance = session.create(type);
    EXPECT_EQ(ob_destroy_rtinst(ctx, instance), 1u);
    EXPECT_EQ(seen, 0u);
    EXPECT_EQ(ctx->stop, 1u);
    ctx->stop = 0;
    session.set_script(type, destroy_event, [&] { ctx->stop = 5; });
    EXPECT_EQ(ob_destroy_rtinst(ctx, session.create(type)), 0u);
    EXPECT_EQ(ctx->stop, 5u);
    ctx->stop = 0;
}

TEST_F(Instances, KnowTheirContainers) {
    OB_OBJECT* window = nullptr;
    OB_OBJECT* inner = nullptr;
    ASSERT_GE(OB_OBJECT_LOCAL::create(ctx, group, type.handle, nullptr, &window), 0);
    ASSERT_GE(OB_OBJECT_LOCAL::create(ctx, group, type.handle, window, &inner), 0);
    const Held held(ctx, inner);
    const Held copy(ctx, ob_copy_rtinst(ctx, inner));
    EXPECT_EQ(ob_get_primary_rtinst(ctx, inner), window);
    EXPECT_EQ(OB_OBJECT_LOCAL::outerContainer(inner), window);
    // One for `inner` and one for its copy, which has the same container.
    EXPECT_EQ(window->holderCount(), 2u);
    // Both outlive their container because Held keeps them. The pointer `window` must not be used
    // from here on.
    ob_destroy_obinst(ctx, window);
    EXPECT_EQ(ob_get_parent_obinst(ctx, inner), nullptr);
    EXPECT_EQ(ob_get_parent_obinst(ctx, copy), nullptr);
    EXPECT_EQ(ob_get_primary_rtinst(ctx, inner), inner);
}

// Two points with x = 0 are equal until one gets x = 1. Two n_object instances with the same
// contents differ, since for them only being the same instance counts.
TEST_F(Instances, AreEqualByTheirValuesIfStructures) {
    const Held a(ctx, session.create(point));
    const Held b(ctx, session.create(point));
    EXPECT_EQ(ob_object_compare(ctx, a, b), 1u);
    ob_set_long_field(ctx, b, 0, 1);
    EXPECT_EQ(ob_object_compare(ctx, a, b), 0u);
    const Held c(ctx, session.create(type));
    const Held d(ctx, session.create(type));
    EXPECT_EQ(ob_object_compare(ctx, c, d), 0u);
    EXPECT_EQ(ob_object_compare(ctx, c, c), 1u);
    EXPECT_EQ(ob_object_compare(ctx, a, nullptr), 0u);
    EXPECT_TRUE(ob_is_rtinst_autoinstantiate(ctx, a));
    EXPECT_FALSE(ob_is_rtinst_autoinstantiate(ctx, c));
}

// Packets for arguments passed by reference, as compiled code makes them.
TEST_F(Instances, LendTheirFields) {
    const Held instance(ctx, session.create(type));
    OBDATA packet;
    // The packet refers to the field itself, so an assignment through it shows in the instance.
    // Each packet has to be freed before the node is used for the next one.
    ob_instance_fldupdate_refpkt(ctx, &packet, instance, NUMBER);
    ASSERT_TRUE(packet.is_packet());
    EXPECT_EQ(packet.type, OB_LONG);
    EXPECT_EQ(ot_assign_ref_long(ctx, packet.packet, 12, 0), 1);
    ot_free_refpak(ctx, packet.packet);
    // Items are counted from 0 in this call, so 1 is the middle one, unlike in ob_array_index.
    ob_instance_flditemupdate_refpkt(ctx, &packet, instance, BOUNDED, 1);
    EXPECT_EQ(ot_assign_ref_long(ctx, packet.packet, 13, 0), 1);
    ot_free_refpak(ctx, packet.packet);
    ob_instance_simple_refpkt(ctx, &packet, instance, TEXT);
    // The string is handed over and the test keeps no pointer to it, hence a duplicate and not the
    // literal.
    EXPECT_EQ(ot_assign_ref_string(ctx, packet.packet, ob_dup_string(ctx, u"new"), 0), 1);
    ot_free_refpak(ctx, packet.packet);
    // The first 24 characters cover the two changed fields and the start of the blob.
    EXPECT_EQ(show(instance).substr(0, 24), "long 12; string new; blo");
    EXPECT_EQ(tell(*field(instance, BOUNDED)), "long [long 0, long 13, long 0]");

    // An index out of range gives a null node without a packet, so there is nothing to free.
    ob_instance_simple_refpkt(ctx, &packet, instance, FIELDS);
    EXPECT_TRUE(packet.is_null());
    EXPECT_EQ(packet.packet, nullptr);
}

TEST_F(Instances, AreListedWithTheirGroup) {
    const OB_INSTANCE_LIST* list = &ob_group_slot(ctx, group->id)->instances;
    std::vector<OB_OBJECT*> made;
    for (int i = 0; i < 30; ++i)
        made.push_back(session.create(point));
    // Counts places, not live instances: it stays 30 while `live` falls to 27, and the next
    // instance takes a free place instead of a new one.
    const uint32_t entries = list->entries.count;
    // The exchange puts null into `made` first, so the search below never meets a pointer to an
    // ended instance.
    for (const int i : {3, 17, 4})
        ob_destroy_obinst(ctx, std::exchange(made[i], nullptr));
    EXPECT_EQ(list->live, 27u);
    made[4] = session.create(point);
    EXPECT_EQ(list->entries.count, entries);
    EXPECT_EQ(list->at(static_cast<OB_OBJECT_SYSTEM*>(made[4])->list_index), made[4]);

    uint32_t index = 0;
    uint32_t seen = 0;
    // The call moves `index` on and passes over free places: 28 instances come out of 30 entries.
    while (OB_OBJECT_SYSTEM* instance = ob_next_instance(ctx, list, &index)) {
        EXPECT_NE(std::ranges::find(made, instance), made.end());
        EXPECT_NE(instance->serial, 0u);
        ++seen;
    }
    EXPECT_EQ(seen, 28u);
}

} // namespace
