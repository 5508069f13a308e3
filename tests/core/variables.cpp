/*
 * Checks how variables are declared, found, given values and turned into constants, in a group's
 * shared table and in the table of an open routine. The fixture makes one group and declares
 * through the same helpers everywhere; whether a variable or a constant lands in the routine or in
 * the group depends on ctx->curr_routine, which OpenRoutine sets for the length of a scope.
 * Variables are then addressed by the number that their declaration returned, counted from 0 in
 * each table. Later tests follow references, through global symbols to another group's variables
 * and through packets to a caller's variable or to an instance's field.
 */
#include "api/kxmodules.h"
#include "api/kxtools.h"
#include "core/arrays/otarray.h"
#include "core/context/obcurent.h"
#include "core/values/otassign.h"
#include "kx_log.h"
#include "support/bare_session.h"
#include "support/plain_instance.h"
#include "support/typed_values.h"

namespace {

constexpr uint16_t BY_REFERENCE = OB_REF_PACKET;

// A routine that can be opened for declarations.
class OpenRoutine {
public:
    // From here until the destructor, declarations and new constants go to this routine, because
    // ctx->curr_routine points at it. The destructor sets that pointer to null and doesn't restore
    // an earlier routine, so two of these must not be nested.
    explicit OpenRoutine(COB_THIS* ctx) : ctx_(ctx) {
        ob_init_looksym(ctx, &routine.variables, 8, 16, 100, SHR_BASE_POOL);
        routine.pool = ob_init_conpool(ctx, 100, SHR_BASE_POOL);
        ctx->curr_routine = &routine;
    }
    // The context lets go of the routine first. Then the variables' data is freed while the table
    // that leads to it still exists, and the table goes after that.
    ~OpenRoutine() {
        ctx_->curr_routine = nullptr;
        ob_looksym_free_var_data(ctx_, &routine.variables);
        ob_del_looksym(ctx_, &routine.variables);
        ob_del_conpool(ctx_, routine.pool);
    }

    OB_ROUTINE_ENTRY routine{};

private:
    COB_THIS* ctx_;
};

// Group w_main is the one that the helpers declare in when no routine is open.
class Variables : public ::testing::Test {
protected:
    BareSession session;
    COB_THIS* const ctx = session.ctx;
    OB_GROUP* group = session.make_group(u"w_main");

    // Walks the slots of the context, so groups that a test made for itself are cleared too. This
    // body runs before the session member is destroyed, so ctx is still valid, and the count of
    // live instances is taken once the variables have let go of theirs.
    ~Variables() override {
        for (uint32_t id = 0; id < ctx->group_slots->count; ++id)
            ob_looksym_free_var_data(ctx, ob_group_slot(ctx, id)->shared);
        EXPECT_EQ(PlainInstance::alive, 0);
    }

    // Returns the variable's number. The storage bits come from the type and are joined with the
    // caller's flags. The 7 is an arbitrary mark that a lookup must give back in
    // found.declaration.
    uint32_t declare(const char16_t* name, uint16_t type, uint16_t flags = 0) {
        const uint16_t storage = ot_type_node_flags(ctx, ob_class_key(OB_NO_GROUP, type));
        return ob_local_var_declare(ctx, group, name, flags | storage, 7, type, nullptr);
    }
    // The bounds stand right behind the definition, as bounds() expects them: one dimension from 1
    // to upper, so that upper 5 is read back as 5. A declaration other than 0 matters to the
    // conversion into constants.
    uint32_t declare_array(const char16_t* name, uint16_t type, int32_t upper, uint16_t declaration = 0) {
        struct {
            OB_ARRAYDEF definition;
            OB_BOUNDS bounds;
        } shape = {{0x4001, 0}, {1, upper}};
        const uint16_t flags = ot_type_node_flags(ctx, ob_class_key(OB_NO_GROUP, type)) | OB_IS_ARRAY;
        return ob_local_array_declare(ctx, group, name, flags, declaration, type, &shape.definition, nullptr);
    }

    // A variable of the group that stands for one of `owner`, whose symbol is resolved already.
    uint32_t refer_to(OB_GROUP* owner, const char16_t* name, uint16_t id) {
        // The way to the target has three steps: the variable holds the number of a symbol, the
        // symbol names the owner's group, and its id is the variable's number there. Both are
        // declared as OB_LONG whatever the target is, so a type seen through the reference has to
        // come from the target.
        const uint32_t symbol = ob_add_glbsym_var(ctx, group, name, OB_GLBSYM_REFERENCE, OB_LONG, id);
        ob_glbsym_entry(group->globals, symbol)->group = owner->id;
        ob_glbsym_entry(group->globals, symbol)->flags |= OB_GLBSYM_RESOLVED;
        const uint32_t variable = ob_global_var_declare(ctx, group, name, OB_REF_GLOBAL, 0, OB_LONG, nullptr);
        // Puts the symbol's number into the variable's cell, where a test can read it back as the
        // cell's value.
        ob_global_set_id_var(ctx, group, variable, static_cast<uint16_t>(symbol));
        return variable;
    }

    std::string value_of(uint32_t id) { return tell(*ob_shared_lv(ctx, group, id)); }
};

} // namespace

TEST_F(Variables, AreDeclaredInTheOpenRoutineOrInTheGroup) {
    EXPECT_EQ(declare(u"shared", OB_INT), 0u);
    EXPECT_EQ(declare(u"other", OB_INT), 1u);
    {
        const OpenRoutine open(ctx);
        EXPECT_EQ(declare(u"local", OB_STRING), 0u);
        EXPECT_EQ(declare_array(u"list", OB_LONG, 5), 1u);
        // The number needs more than 32 bits, so a cell that kept only the lower half would show.
        ob_local_set_var(ctx, group, 0, 0x123456789);
        EXPECT_EQ(open.routine.variables.lookup->entries[0].node.value, 0x123456789u);
        // The cell belongs to a string. The number must be gone before OpenRoutine frees the
        // table's data, or it would be taken for the string's pointer.
        open.routine.variables.lookup->entries[0].node.value = 0;

        OB_VARIABLE found{};
        EXPECT_EQ(ob_local_var_reference(ctx, u"local", &found), 0u);
        EXPECT_EQ(found.type, OB_STRING);
        EXPECT_EQ(found.declaration, 7);
        EXPECT_EQ(found.cell, &open.routine.variables.lookup->entries[0].node);
        EXPECT_EQ(found.extra, nullptr);
        EXPECT_EQ(ob_local_var_reference(ctx, u"list", &found), 1u);
        EXPECT_EQ(static_cast<const OB_ARRAYDEF*>(found.extra)->bounds()->upper, 5);
        // Neither lookup falls back on the other table: the shared name is unknown among the
        // locals, and the local one in the group.
        EXPECT_EQ(ob_local_var_reference(ctx, u"shared", &found), OB_NO_ID);
        EXPECT_EQ(ob_shared_var_reference(ctx, group, u"local", &found), OB_NO_ID);
    }
    OB_VARIABLE found{};
    EXPECT_EQ(ob_local_var_reference(ctx, u"local", &found), OB_NO_ID);
    EXPECT_EQ(ob_shared_var_reference(ctx, group, u"other", &found), 1u);
    EXPECT_EQ(found.cell, ob_shared_lv(ctx, group, 1));
    // This lookup answers 1 or 0 and not a number of a variable. The group has variables 0 and 1,
    // so 2 is the first that it must refuse.
    EXPECT_EQ(ob_lookup_shared_var_info(ctx, group->id, 0, &found), 1u);
    EXPECT_EQ(found.type, OB_INT);
    EXPECT_EQ(ob_lookup_shared_var_info(ctx, group->id, 2, &found), 0u);
    EXPECT_EQ(ob_lookup_shared_var_info(ctx, OB_NO_GROUP, 0, &found), 0u);
}

TEST_F(Variables, OneFamilyOfSharedOnesIsCleared) {
    declare(u"a", OB_INT);
    declare(u"b", OB_INT, OB_SHARED_KIND);
    declare(u"c", OB_INT);
    // Takes away only b, which was declared with OB_SHARED_KIND. The others keep their numbers: c
    // is still 2 although 1 is empty. The next call, with 1, clears a and c.
    ob_clear_shared_vars(ctx, group, 2);
    EXPECT_EQ(ob_shared_lv(ctx, group, 1), nullptr);
    EXPECT_NE(ob_shared_lv(ctx, group, 2), nullptr);
    ob_clear_shared_vars(ctx, group, 1);
    EXPECT_EQ(ob_shared_lv(ctx, group, 0), nullptr);
    EXPECT_EQ(ob_shared_lv(ctx, group, 2), nullptr);
}

// --- Constants ---------------------------------------------------------------------------------------------

TEST_F(Variables, ConstantsAreReadWhereTheyWereStored) {
    const uint32_t number = 77;
    // No routine is open yet, so the constant goes to the group's pool and its number carries
    // OB_GROUP_CONST. The same call below, with a routine open, gives a number without that bit.
    // The bit alone tells ob_get_const which pool to read.
    const uint32_t shared = ob_set_const(ctx, group, &number, OB_CONST_U32, 1, sizeof number);
    EXPECT_TRUE(shared & OB_GROUP_CONST);
    uint32_t local;
    {
        const OpenRoutine open(ctx);
        const uint32_t other = 78;
        local = ob_set_const(ctx, group, &other, OB_CONST_U32, 1, sizeof other);
        EXPECT_FALSE(local & OB_GROUP_CONST);
        EXPECT_EQ(*static_cast<const uint32_t*>(ob_get_const(ctx, group, local)), 78u);
        EXPECT_EQ(*static_cast<const uint32_t*>(ob_get_const(ctx, group, shared)), 77u);
        // The used size taken as a number points just behind the last constant, the nearest one
        // that must give null.
        EXPECT_EQ(ob_get_const(ctx, group, open.routine.pool->used), nullptr);
        EXPECT_EQ(ob_get_const(ctx, group, 0x7FFFFFFF), nullptr);
    }
    // The routine is closed, so a number without the group bit has no pool to be read from.
    EXPECT_EQ(ob_get_const(ctx, group, local), nullptr);
    EXPECT_EQ(ob_get_const(ctx, group, group->pool->used | OB_GROUP_CONST), nullptr);
    EXPECT_EQ(ob_get_const(ctx, nullptr, shared), nullptr);
    EXPECT_EQ(ob_get_const_in_group(ctx, group->id, shared), ob_get_const(ctx, group, shared));
    EXPECT_EQ(ob_get_const_in_group(ctx, OB_NO_GROUP, shared), nullptr);
}

TEST_F(Variables, ValuesBecomeConstantsAndValuesAgain) {
    declare(u"text", OB_STRING);
    declare(u"number", OB_LONG);
    declare(u"amount", OB_DEC);
    declare_array(u"list", OB_STRING, 2);
    // Differs from list only in its name and its declaration of 2, which keeps it from becoming a
    // constant: its cell still holds a pointer after the conversion.
    declare_array(u"kept", OB_STRING, 2, 2);
    ob_init_global_vars(ctx, group, &group->shared, nullptr);
    OBDATA value = text(ctx, u"abc");
    ot_set_lvalue(ctx, OB_NO_GROUP, ob_shared_lv(ctx, group, 0), &value, false);
    value = text(ctx, u"first");
    ot_set_lvalue(ctx, OB_NO_GROUP, ob_narray_cell(ob_shared_lv(ctx, group, 3)->array, 0), &value, false);

    // Another group's pool must not get them, whatever is current.
    ctx->curr_group = session.make_group(u"w_other");
    EXPECT_EQ(ob_convert_vars_to_const(ctx, group), 1u);
    EXPECT_NE(ctx->curr_group, group);
    // The long, number 1, is left out, and only its value is checked below. For the others the
    // cell now holds a number in the pool of this group, which is why it is looked up there and
    // not in the current group.
    for (const uint32_t id : {0u, 2u, 3u}) {
        EXPECT_EQ(ob_shared_lv(ctx, group, id)->storage(), OB_KIND_CONSTANT) << id;
        EXPECT_NE(ob_get_const(ctx, group, static_cast<uint32_t>(ob_shared_lv(ctx, group, id)->value)),
                  nullptr);
    }
    EXPECT_EQ(ob_shared_lv(ctx, group, 4)->storage(), OB_KIND_POINTER);

    for (int i = 0; i < 2; ++i) { // the second time they have their values
        ob_init_global_vars(ctx, group, &group->shared, nullptr);
        EXPECT_EQ(value_of(0), "string abc");
        EXPECT_EQ(value_of(1), "long 0");
        EXPECT_EQ(value_of(2), "decimal 0.00");
        EXPECT_EQ(value_of(3), "string [string first, string ]");
        EXPECT_EQ(value_of(4), "string [string , string ]");
    }
}

// One value without a constant form doesn't keep the others from it, nor does it get lost in their success.
TEST_F(Variables, TheFirstFailedConversionIsTold) {
    declare_array(u"bad", OB_ANY, 1);
    declare(u"good", OB_STRING);
    ob_init_global_vars(ctx, group, &group->shared, nullptr);
    // An integer array without elements, put into the only cell of an array of any. This is the
    // value that has no constant form.
    OBDATA list =
        ob_node(ot_array_create_unbounded(ctx, ob_class_key(OB_NO_GROUP, OB_INT), 0), OB_NEW_ARRAY, OB_INT);
    ot_set_lvalue(ctx, OB_NO_GROUP, ob_narray_cell(ob_shared_lv(ctx, group, 0)->array, 0), &list, false);

    // The answer is 0 although the second variable is converted: the later success must not hide
    // the earlier failure. The failed one keeps its value.
    EXPECT_EQ(ob_convert_vars_to_const(ctx, group), 0u);
    EXPECT_EQ(value_of(0), "any [integer []]");
    EXPECT_EQ(ob_shared_lv(ctx, group, 1)->storage(), OB_KIND_CONSTANT);
}

// --- Initial values ----------------------------------------------------------------------------------------

TEST_F(Variables, GroupsGetTheirValuesWhenTheyAreToRun) {
    declare(u"text", OB_STRING);
    declare(u"anything", OB_ANY);
    declare(u"blob", OB_BINARY);
    ob_shared_lv(ctx, group, 2)->flags =
        ob_with_subkind(ob_with_storage(ob_shared_lv(ctx, group, 2)->flags, OB_KIND_LONG), OB_BINARY_FIXED);
    // With the fixed subkind and a long's storage, the number in the cell is the size of the blob:
    // 3 becomes a blob of three bytes, told as three dots.
    ob_global_set_var(ctx, group, 2, 3);

    // Each row breaks one condition: the first has the right mode but no running application, the
    // others run in a wrong mode. The string's cell must then stay 0, not even an empty string.
    const struct {
        OB_MODE mode;
        uint32_t running;
    } without[] = {
        {OB_MODE_RUN, 0}, {OB_MODE_BUILD, 1}, {OB_MODE_COMPILE_LIST, 1}, {OB_MODE_REPORT_OBJECT, 1}};
    for (const auto& row : without) {
        ctx->mode = row.mode;
        ctx->runtime_on = row.running;
        ob_init_group_global_vars(ctx, group);
        EXPECT_EQ(ob_shared_lv(ctx, group, 0)->value, 0u) << row.mode;
    }
    // The last row has left runtime_on at 1, so the mode is all that still has to change.
    ctx->mode = OB_MODE_RUN;
    ob_init_group_global_vars(ctx, group);
    EXPECT_EQ(value_of(0), "string ");
    EXPECT_TRUE(ot_is_any(ob_shared_lv(ctx, group, 1)));
    EXPECT_EQ(value_of(2), "blob ...");
}

// --- Behind references -------------------------------------------------------------------------------------

TEST_F(Variables, OtherGroupsVariablesAreReachedThroughTheirSymbols) {
    OB_GROUP* owner = session.make_group(u"application");
    const uint32_t number = ob_global_var_declare(ctx, owner, u"g_number", OB_NEW_LONG, 0, OB_LONG, nullptr);
    const uint32_t name = ob_global_var_declare(ctx, owner, u"g_name", 0x0C00, 0, OB_STRING, nullptr);
    OBDATA* name_cell = ob_shared_lv(ctx, owner, name);
    // Three letters and the closing zero are four units of two bytes, hence the size 8. The cell
    // gets the constant's number and has to be marked as constant by hand, as the flags of the
    // declaration don't say so.
    name_cell->value = ob_set_const(ctx, owner, u"Ann", OB_CONST_TEXT, 1, 8);
    name_cell->flags = ob_with_storage(name_cell->flags, OB_KIND_CONSTANT);
    declare(u"own", OB_INT);
    const uint32_t reference = refer_to(owner, u"g_number", static_cast<uint16_t>(number));
    const uint32_t text_reference = refer_to(owner, u"g_name", static_cast<uint16_t>(name));

    // Goes in as the group that asks and comes out as the group that owns the variable found. It
    // stays the same for an own variable, changes to owner for a reference, and so must be set
    // back before the next lookup.
    OB_GROUP* seen_from = group;
    EXPECT_EQ(ob_get_var(ctx, &seen_from, &group->shared, 0), ob_shared_lv(ctx, group, 0));
    EXPECT_EQ(seen_from, group);
    EXPECT_EQ(ob_get_symtab(ctx, &group->shared, &seen_from, 0), &group->shared);
    EXPECT_EQ(ob_get_var(ctx, &seen_from, &group->shared, reference), ob_shared_lv(ctx, owner, number));
    EXPECT_EQ(seen_from, owner);
    seen_from = group;
    EXPECT_EQ(ob_get_local_symtab(ctx, &seen_from, reference), &owner->shared);

    // While the application runs, a value still in the pool is made the variable's own.
    const auto symbol = static_cast<uint32_t>(ob_shared_lv(ctx, group, text_reference)->value);
    EXPECT_EQ(ob_shared_global_lv(ctx, group, symbol)->storage(), OB_KIND_CONSTANT);
    ctx->runtime_on = 1;
    EXPECT_EQ(tell(*ob_shared_global_lv(ctx, group, symbol)), "string Ann");

    OBDATA slot = ob_node(uint64_t{0}, 0, OB_VOID);
    ob_local_global_refpkt(ctx, &slot, group, symbol);
    EXPECT_TRUE(slot.is_packet());
    // Both references were declared as long, so the string type shows that the packet describes
    // the target.
    EXPECT_EQ(slot.type, OB_STRING);
    EXPECT_EQ(slot.packet->cell, name_cell);
    ot_free_refpak(ctx, slot.packet);
}

TEST_F(Variables, ReferencesThatLeadNowhereGiveNothing) {
    OB_GROUP* owner = session.make_group(u"application");
    const uint32_t no_variable = refer_to(owner, u"g_gone", 5);
    const uint32_t no_group = refer_to(owner, u"g_lost", 0);
    // Symbol 1 is that of g_lost, the second reference made here; the order of the refer_to calls
    // matters. The three references break at different steps: no such variable in the owner, no
    // group, and no symbol 99.
    ob_glbsym_entry(group->globals, 1)->group = OB_NO_GROUP;
    const uint32_t no_symbol = refer_to(owner, u"g_odd", 0);
    ob_global_set_id_var(ctx, group, no_symbol, 99);

    session.keep_log(OB_LOG_ERRORS);
    for (const uint32_t id : {no_variable, no_group, no_symbol, 77u}) {
        OB_GROUP* seen_from = group;
        EXPECT_EQ(ob_get_var(ctx, &seen_from, &group->shared, id), nullptr);
    }
    // Four lookups give null, but just one of them writes to the log.
    EXPECT_EQ(session.log_lines,
              (std::vector<std::u16string>{u"Variable not resolved correctly in ob_global_indirect"}));
    OBDATA slot = ob_node(uint64_t{0}, 0, OB_VOID);
    ob_shared_refpkt(ctx, &slot, group, 77);
    EXPECT_TRUE(slot.is_packet());
    // The slot is a packet all the same, so whoever reads it has to check the pointer as well as
    // the flag.
    EXPECT_EQ(slot.packet, nullptr);
}

TEST_F(Variables, ArgumentsByReferenceLeadToTheCallersVariables) {
    // Nothing here deletes the instance itself. The fixture's count of live instances expects it
    // to be gone by the end, after the packets are freed.
    auto* instance = new PlainInstance(ctx, {OB_LONG, OB_STRING});
    OBDATA variable = ob_node(uint64_t{5}, OB_NEW_LONG, OB_LONG);
    OpenRoutine open(ctx);
    declare(u"number", OB_LONG, BY_REFERENCE);
    declare(u"field", OB_STRING, BY_REFERENCE);
    declare(u"missing", OB_STRING, BY_REFERENCE);
    declare(u"plain", OB_LONG);
    OB_REFPAK* packets[] = {ot_build_simple_refpak(ctx, &variable, OB_NO_GROUP),
                            ot_build_field_refpak(ctx, OB_NO_GROUP, instance, 1, false)};
    OBDATA* const targets[] = {&variable, &instance->fields[1]};
    for (uint32_t id = 0; id < 2; ++id) {
        open.routine.variables.lookup->entries[id].node.packet = packets[id];
        OB_GROUP* seen_from = group;
        EXPECT_EQ(ob_get_var(ctx, &seen_from, &open.routine.variables, id), targets[id]);
        // The packets were built with OB_NO_GROUP, so the lookup has no group to report and clears
        // the caller's.
        EXPECT_EQ(seen_from, nullptr);
        const OB_REFPAK* packet;
        EXPECT_EQ(ob_get_local_var_lvalue(ctx, &packet, id), targets[id]);
        EXPECT_EQ(packet, packets[id]);
        EXPECT_EQ(ob_get_instance_or_shared_var_cell(ctx, &seen_from, id)->packet, packets[id]);
    }
    // By reference but without a packet, not by reference, and never declared: each must give
    // null.
    for (const uint32_t id : {2u, 3u, 4u}) {
        const OB_REFPAK* packet;
        EXPECT_EQ(ob_get_local_var_lvalue(ctx, &packet, id), nullptr);
    }
    for (OB_REFPAK* packet : packets)
        ot_free_refpak(ctx, packet);
}
