// Who owns what when values travel through the fields, packets and calls of compiled classes.
#include "api/kxmodules.h"
#include "classes/instances/obcreate.h"
#include "classes/instances/obobjloc.h"
#include "core/context/objapi.h"
#include "core/values/otquery.h"
#include "engine/calls/rthost.h"
#include "groups/loading/obcollect.h"
#include "numbers/classes.h"
#include "support/script_values.h"
#include "support/source_library.h"
#include "support/typed_values.h"

#include <thread>

namespace {

// Compiles one structure and one class for a test and keeps the structure's group current until
// TearDown. The helpers name a field by its position among the declared ones, so they serve both
// types.
class Ownership : public SourceLibrary {
protected:
    // The order must follow the `type variables` block below, as the value is added to the index
    // of the first user field. The positions also fit s_pair, where 0 is amount and 1 is label.
    enum Field : uint32_t { PRICE, NAME, CODE, EXTRA, NEXT };

    void SetUp() override {
        // `open(1, trail)` has to pick the overload with two parameters; the other one would leave
        // its own text in the trail. At level 3 nothing has set `link`, so writing `link.name`
        // fails there, and the line after the `if` must not run at any level.
        compile(
            {{u"s_pair.str", "global type s_pair from structure\ndec{2} amount\nstring label\nend type\n"},
             {u"n_item.udo", R"(global type n_item from nonvisualobject
event open ( ref string trail )
end type
type variables
dec{2} price
string name
blob{4} code
any extra
n_item link
end variables
event open;open(1, trail)
end event
subroutine open (ref string trail);trail = "the wrong one"
end subroutine
subroutine open (long level, ref string trail);string own = "x"
trail += own
if level < 3 then
    open(level + 1, trail)
else
    link.name = own
end if
trail += "never"
end subroutine
)"}});
        ob_push_current_group(ctx, group(u"s_pair"));
    }
    void TearDown() override { ob_pop_current_group(ctx); }

    OB_OBJECT* create(const char16_t* name) const { return ob_create_obinst(ctx, key(name)); }
    OBDATA object(OB_OBJECT* item) const {
        return ob_node(item, OB_NEW_POINTER, ob_key_type(key(u"n_item")));
    }

    uint32_t number(OB_OBJECT* instance, uint32_t own) const {
        return ob_get_first_user_field(ctx, instance) + own;
    }
    OBDATA* field(OB_OBJECT* instance, uint32_t own) const {
        return ob_get_field_data(ctx, instance, number(instance, own));
    }
    // Reads the field back after the store, so the text shows the value as the field's declaration
    // left it, not as it was passed.
    std::string assigned(OB_OBJECT* instance, Field own, OBDATA value) const {
        EXPECT_EQ(ot_set_obinst_var(ctx, instance, number(instance, own), &value), 1u);
        return tell(*field(instance, own));
    }

    uint64_t blocks() const { return shr_get_memory_stats(heap).blocks; }
};

// Keeps an instance, or with OB_HOLDER_WEAK only sees it go.
struct Holder {
    // What is registered is the address of the member `instance`, through which it is set to null
    // when the instance goes. A Holder therefore has to stay where it was built; a copy would
    // carry the pointer without being registered.
    Holder(COB_THIS* ctx, OB_OBJECT* held, OB_HOLDER_KIND kind = OB_HOLDER_ROOT) : ctx(ctx), instance(held) {
        instance->insertReference(&instance, kind);
    }
    ~Holder() { ob_clear_instance_ref(ctx, &instance); }

    COB_THIS* const ctx;
    OB_OBJECT* instance;
};

TEST_F(Ownership, FieldsKeepTheirDeclarations) {
    const Holder item(ctx, create(u"n_item"));
    EXPECT_EQ(assigned(item.instance, PRICE, decimal(ctx, u"1.005")), "decimal 1.01");
    EXPECT_EQ(assigned(item.instance, NAME, word(OB_CHAR, 'x')), "string x");
    EXPECT_EQ(assigned(item.instance, CODE, blob(ctx, "abcdef")), "blob abcd");
    EXPECT_EQ(assigned(item.instance, CODE, null_value(OB_BINARY)), "blob null");
    // The declared size outlasts the null: two bytes are stored as four, and the added ones print
    // as dots.
    EXPECT_EQ(assigned(item.instance, CODE, blob(ctx, "ab")), "blob ab..");
    OBDATA* code = field(item.instance, CODE);
    EXPECT_EQ(ot_assign_lvalue_blob(ctx, code, blob(ctx, "12345").blob, 0), 1u);
    EXPECT_EQ(tell(*code), "blob 1234");
    EXPECT_EQ(ot_assign_lvalue_blob(ctx, code, nullptr, 1), 1u);
    EXPECT_EQ(tell(*code), "blob null");
    EXPECT_EQ(assigned(item.instance, EXTRA, text(ctx, u"abc")), "string abc");
    EXPECT_EQ(assigned(item.instance, EXTRA, word(OB_HANDLE, 0x123456789)), "longptr 4886718345");

    const Holder next(ctx, create(u"n_item"), OB_HOLDER_WEAK);
    EXPECT_EQ(assigned(item.instance, NEXT, object(next.instance)), "object");
    EXPECT_EQ(next.instance->holderCount(), 1u);
    // The link was all that kept the instance, so emptying it ends the instance at once, without a
    // run of the collector.
    EXPECT_EQ(assigned(item.instance, NEXT, object(nullptr)), "object none");
    EXPECT_EQ(next.instance, nullptr);
}

TEST_F(Ownership, AFieldPassedByReferenceIsRoundedAndToldOnce) {
    // Static so that the callback can reach it without a capture. The count outlives a run of the
    // test, so it is set to 0 before the store.
    static int updates;
    const Holder item(ctx, create(u"n_item"));
    auto* price = static_cast<OB_MEMBER_REFPAK*>(
        ot_build_field_refpak(ctx, OB_NO_GROUP, item.instance, number(item.instance, PRICE), true));
    price->update = [](COB_THIS*, OB_OBJECT*, uint32_t, uint32_t) {
        return ++updates;
    };
    updates = 0;
    // A double can't hold 2.675 exactly and lies just below it; the extra millionth makes 2.68 the
    // plain result of rounding. The 1 returned is the callback's own answer, its first count.
    EXPECT_EQ(ot_assign_ref_double(ctx, price, 2.675001, 0), 1);
    EXPECT_EQ(tell(*field(item.instance, PRICE)), "decimal 2.68");
    EXPECT_EQ(updates, 1);
    ot_free_refpak(ctx, price);
}

TEST_F(Ownership, AnInstanceMadeIntoAFieldStaysWhateverTheCallbackSays) {
    const Holder item(ctx, create(u"n_item"));
    auto* next = static_cast<OB_MEMBER_REFPAK*>(
        ot_build_field_refpak(ctx, group(u"n_item")->id, item.instance, number(item.instance, NEXT), true));
    next->update = [](COB_THIS*, OB_OBJECT*, uint32_t, uint32_t) {
        return 0;
    };
    // The callback answers 0, which doesn't undo the store: the field holds the new instance and
    // the caller gets the same pointer.
    OB_OBJECT* made = ot_create_obinst_at_lval(ctx, next, nullptr);
    EXPECT_NE(made, nullptr);
    EXPECT_EQ(field(item.instance, NEXT)->instance, made);
    EXPECT_EQ(ot_create_obinst_with_name(ctx, next, u"n_none", nullptr), nullptr);
    EXPECT_EQ(rt_take_error(ctx), 20522u);
    ot_free_refpak(ctx, next);
}

TEST_F(Ownership, ArraysOfArraysBecomeStructures) {
    const auto pairs = [&](const char* values) {
        OBDATA any = make_value(ctx, values);
        return ot_convert_any_to_unbounded(ctx, &any, key(u"s_pair"));
    };
    // Each inner array fills one structure in the order of its fields. 1.005 becomes 1.01 under
    // dec{2}, and the second array has no value for label, which stays an empty string.
    OB_NARRAY* first = pairs(R"({{1.005 "a"} {2}})");
    ASSERT_NE(first, nullptr);
    ASSERT_EQ(first->used(), 2u);
    EXPECT_EQ(tell(*field(ob_narray_cell(first, 0)->instance, 0)), "decimal 1.01");
    EXPECT_EQ(tell(*field(ob_narray_cell(first, 0)->instance, 1)), "string a");
    EXPECT_EQ(tell(*field(ob_narray_cell(first, 1)->instance, 1)), "string ");

    // A copy has structures of its own, which are equal by their fields.
    uint32_t null;
    OB_NARRAY* copy = ot_copy_array(ctx, first);
    EXPECT_EQ(ot_is_array_eq(ctx, first, copy, &null), 1u);
    assigned(ob_narray_cell(copy, 1)->instance, NAME, text(ctx, u"b"));
    EXPECT_EQ(ot_is_array_eq(ctx, first, copy, &null), 0u);
    ob_free_array_nodes(ctx, copy);
    ob_free_array_nodes(ctx, first);

    // An item that isn't an array, three values for two fields, and a string where the decimal
    // belongs.
    for (const char* unfit : {R"({{1 "a"} 2})", R"({{1 "a" 3}})", R"({{1 "a"} {"a" 1}})"}) {
        EXPECT_EQ(pairs(unfit), nullptr) << unfit;
        EXPECT_EQ(rt_take_error(ctx), 20549u) << unfit;
    }
}

TEST_F(Ownership, AnArrayBecomesOneStructureOfItsSize) {
    // The number is the error expected, 0 for success. One value for two fields is refused here,
    // whereas an inner array that is too short was accepted above; in `{1 2}` the 2 doesn't fit
    // the string label.
    const std::pair<const char*, uint32_t> cases[] = {{R"({1 "a"})", 0}, {"{1}", 20548}, {"{1 2}", 20549}};
    for (const auto& [values, error] : cases) {
        OB_NARRAY* array = make_array(ctx, OB_ANY, values);
        OB_OBJECT* pair = ot_convert_array_to_object(ctx, array, ob_key_type(key(u"s_pair")));
        // Freed before the structure is read, so the label must not depend on the array's memory.
        ob_free_array_nodes(ctx, array);
        EXPECT_EQ(rt_take_error(ctx), error) << values;
        ASSERT_EQ(!pair, error != 0) << values;
        if (pair) {
            EXPECT_EQ(tell(*field(pair, 1)), "string a");
            ob_destroy_rtinst(ctx, pair);
        }
    }
}

TEST_F(Ownership, InstancesThatOnlyHoldEachOtherAreCollected) {
    const Holder a(ctx, create(u"n_item"), OB_HOLDER_WEAK);
    const Holder b(ctx, create(u"n_item"), OB_HOLDER_WEAK);
    {
        // Only this holder keeps the pair during the first collection. When it ends, each instance
        // is still held by a field of the other, so neither goes until the collector runs again.
        const Holder root(ctx, a.instance);
        assigned(a.instance, NEXT, object(b.instance));
        assigned(b.instance, EXTRA, object(a.instance));
        ob_run_garbage_collection(ctx, 1);
    }
    ASSERT_TRUE(a.instance && b.instance);
    ob_run_garbage_collection(ctx, 1);
    EXPECT_EQ(a.instance, nullptr);
    EXPECT_EQ(b.instance, nullptr);
}

// The event calls the overloaded function of its name, which calls itself and fails at the third level.
TEST_F(Ownership, AnErrorDeepInARecursionEndsEveryCall) {
    const Holder item(ctx, create(u"n_item"));
    const OB_GROUP* const current = ctx->curr_group;
    OBDATA trail = text(ctx, u"");
    OBDATA argument;
    rtReferenceArgCreate(ctx, &argument, &trail);
    const RT_CALL call = {0, item.instance};
    EXPECT_NE(rtRoutineExecByName(ctx, u"open", &call, &argument, 1, 1, 0), RT_RAN);
    EXPECT_EQ(rt_take_error(ctx), 20502u);
    // Levels 1, 2 and 3 each append an x before going deeper; a `never` in the text would mean
    // that a caller went on after the error.
    EXPECT_EQ(tell(trail), "string xxx");
    EXPECT_EQ(shr_list_count(ctx->routines_in_use), 0u);
    EXPECT_EQ(ctx->curr_routine, nullptr);
    EXPECT_EQ(ctx->curr_group, current);
    EXPECT_EQ(ctx->call_depth, 0u);
    EXPECT_EQ(ctx->stack_top, ctx->stack_base);
    rtReferenceArgFree(ctx, &argument);
    ot_free_out_node(ctx, &trail);
}

TEST_F(Ownership, RefusedStoresReturnWithLockAndMemoryFree) {
    const Holder item(ctx, create(u"n_item"));
    const Holder unfit(ctx, create(u"s_pair"));
    OB_REFPAK* next =
        ot_build_field_refpak(ctx, group(u"n_item")->id, item.instance, number(item.instance, NEXT), true);
    const auto refused = [&] {
        // Taken twice on one thread, so a store that leaves early must give back exactly the
        // levels it took itself.
        const SessionLock outer(ctx);
        const SessionLock inner(ctx);
        return !ot_assign_ref_obinst(ctx, next, unfit.instance, 0, ob_key_type(key(u"s_pair"))) &&
               rt_take_error(ctx) == 20523;
    };
    const auto state = [&] {
        ob_run_garbage_collection(ctx, 1); // exceptions that were taken are the collector's
        // The holder count shows a refused store that kept its reference to the instance, the
        // block count one that kept memory.
        return std::tuple(blocks(), ctx->call_depth, ctx->stack_top, ctx->curr_group, ctx->curr_routine,
                          ctx->curr_instance, ctx->pending_exception, ctx->stop.load(),
                          unfit.instance->holderCount());
    };
    ASSERT_TRUE(refused()); // the first error makes the classes of exceptions
    const auto before = state();
    for (int round = 0; round < 10'000; ++round)
        ASSERT_TRUE(refused());
    EXPECT_EQ(state(), before);
    // Tried from another thread, because this one could enter the recursive lock again even if a
    // level had been left behind.
    std::thread([&] {
        EXPECT_TRUE(std::unique_lock(*ctx->session_cs, std::try_to_lock).owns_lock());
    }).join();
    ot_free_refpak(ctx, next);
}

TEST(SharedTypes, OutliveTheSessionThatSharedThem) {
    // On the heap so that it can end before `session`, which is declared later and would otherwise
    // be destroyed first.
    auto parent = std::make_unique<RunningSession>();
    Session session;
    ASSERT_EQ(ob_share_typedef_group(session.ctx, parent->ctx), 1u);
    parent.reset();
    const SessionLock lock(session.ctx);
    EXPECT_EQ(ob_root_context(session.ctx), session.ctx);
    EXPECT_EQ(ob_type_reference(session.ctx, session.ctx->sys_group, u"userobject"), classes::userobject);
}

} // namespace
