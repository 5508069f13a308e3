/*
 * Checks how value cells get their flags, their initial data and their storage, and who frees what
 * they point to. A cell's word may hold the value itself, an address, an index or a reference into
 * a group's constant pool, and the flags and type tell which. The helpers make cells as
 * declarations leave them, or cells that refer to a constant put into the pool of the current
 * group, which therefore has to be set first. Later tests take such cells through resolving,
 * copying, converting and storing, and free each one at the end.
 */
#include "api/kxmodules.h"
#include "core/context/obcurent.h"
#include "core/context/obmemory.h"
#include "core/values/otcells.h"
#include "core/values/otconstants.h"
#include "core/values/otconvert.h"
#include "engine/calls/rtargs.h"
#include "kx_log.h"
#include "numbers/classes.h"
#include "shr/text/shr_text.h"
#include "support/type_library.h"

#include <cstring>

namespace {

// A variable's cell as its declaration leaves it, with its initial value.
OBDATA declare(COB_THIS* ctx, uint16_t type, uint16_t subkind = 0) {
    // The flags come from the type; a subkind, such as the places of a decimal, is put into them
    // before the cell is initialised, because the initial value depends on it.
    uint16_t flags = ot_type_node_flags(ctx, ob_class_key(OB_NO_GROUP, type));
    if (subkind)
        flags = ob_with_subkind(flags, subkind);
    OBDATA node;
    ot_init_data_node(ctx, &node, type, flags);
    EXPECT_EQ(ot_init_var_node(ctx, ctx->curr_group, &node), 1u);
    return node;
}

OBDATA text_constant(COB_THIS* ctx, const char16_t* text) {
    // The size is in bytes and includes the terminator, without which the text couldn't be read
    // back: the 8 characters of u"constant" need (8 + 1) * 2 = 18.
    const auto size = static_cast<uint32_t>((shr_str_length(text) + 1) * sizeof(char16_t));
    const uint32_t reference = ob_set_const(ctx, ctx->curr_group, text, OB_CONST_TEXT, 1, size);
    // The cell gets the reference, not an address, so it has to be resolved in its group before
    // the text can be used.
    return ob_node(reference, ob_with_storage(0, OB_KIND_CONSTANT), OB_STRING);
}

OBDATA statement_constant(COB_THIS* ctx, uint16_t type) {
    uint8_t record[64];
    // A recognisable filling, so that a test can see whether the whole record was copied.
    std::memset(record, 0xAB, sizeof record);
    const uint32_t reference =
        ob_set_const(ctx, ctx->curr_group, record, OB_CONST_STATEMENT, 1, sizeof record);
    return ob_node(reference, ob_with_storage(0, OB_KIND_CONSTANT), type);
}

TEST(Values, TypesAreKnownByWord) {
    BareSession session;
    COB_THIS* ctx = session.ctx;
    // Bits 10 to 12 of the flags give the storage kind, as in 0x1C00 for 7. It equals the kind in
    // arrays except for OB_BINARY, 3 against 7, and OB_HANDLE, 6 against 7.
    const struct {
        uint16_t type;
        const char16_t* name;
        uint16_t flags;
        uint16_t kind_in_arrays;
        uint32_t attribute;
        uint32_t out_of_line;
    } types[] = {
        {OB_VOID, u"\1void", 0x0C00, 3, 0, 0},
        {OB_INT, u"integer", 0x0400, 1, 1, 0},
        {OB_LONG, u"long", 0x1C00, 7, 1, 0},
        {OB_FLOAT, u"real", 0x0800, 2, 1, 0},
        {OB_DOUBLE, u"double", 0x0C00, 3, 1, 1},
        {OB_DEC, u"decimal", 0x0C3E, 3, 1, 1},
        {OB_STRING, u"string", 0x0C00, 3, 3, 1},
        {OB_BOOL, u"boolean", 0x0400, 1, 2, 0},
        {OB_ANY, u"any", 0x0400, 1, 0, 0},
        {OB_UINT, u"unsignedinteger", 0x0400, 1, 1, 0},
        {OB_ULONG, u"unsignedlong", 0x1C00, 7, 1, 0},
        {OB_BINARY, u"blob", 0x0C00, 7, 2, 1},
        {OB_DATE, u"date", 0x0C00, 3, 3, 1},
        {OB_TIME, u"time", 0x0C00, 3, 3, 1},
        {OB_DATETIME, u"datetime", 0x0C00, 3, 3, 1},
        {OB_CURSOR, u"\1cursor", 0x1000, 4, 2, 1},
        {OB_PROC, u"\1dbproc", 0x1000, 4, 2, 1},
        {OB_BASIC, u"\1basictype", 0x0C00, 3, 0, 0},
        {OB_CHAR, u"character", 0x0400, 1, 3, 0},
        {OB_HANDLE, u"longptr", 0x1800, 7, 1, 0},
        {OB_LONGLONG, u"longlong", 0x0C00, 3, 1, 1},
        {OB_BYTE, u"byte", 0x0400, 1, 1, 0},
    };
    for (const auto& t : types) {
        SCOPED_TRACE(t.type);
        EXPECT_EQ(std::u16string(ot_get_class_name(ctx, nullptr, t.type)), t.name);
        EXPECT_EQ(ot_type_srch(t.name), t.type);
        EXPECT_EQ(ot_type_node_flags(ctx, ob_class_key(OB_NO_GROUP, t.type)), t.flags);
        EXPECT_EQ(ot_type_storage_kind(ctx, nullptr, t.type), t.kind_in_arrays);
        EXPECT_EQ(ot_type_attr(t.type), t.attribute);
        const OBDATA node = ob_node(uint64_t{0}, t.flags, t.type);
        EXPECT_EQ(ot_type_loc(&node), t.out_of_line);

        // Starts as a long with the value 0x55, so that a cell left alone can be told from one
        // that was cleared.
        OBDATA initialised = ob_node(0x55, OB_NEW_LONG, OB_LONG);
        ot_init_node_of_type(ctx, &initialised, t.type);
        // Types with attribute 0 and those of kind 4, cursors and procedures, have no empty value.
        // Their word and flags stay as they were, and only the type changes.
        const bool has_empty_value = t.attribute != 0 && t.kind_in_arrays != 4;
        EXPECT_EQ(initialised.value, has_empty_value ? 0u : 0x55u);
        EXPECT_EQ(initialised.flags, has_empty_value ? t.flags : 0x1C00);
        EXPECT_EQ(initialised.type, t.type);
    }

    // Every keyword must be found, which needs them in order.
    for (const OB_TYPE_NAME& keyword : ob_type_keywords)
        EXPECT_EQ(ot_type_srch(keyword.name), keyword.type) << shr_to_utf8(keyword.name);
    // The search is exact: a capital letter or a further character is enough to miss, and so is a
    // name behind the last keyword.
    for (const char16_t* name : {u"", u"Long", u"longs", u"zzz"})
        EXPECT_EQ(ot_type_srch(name), OB_NO_ID) << shr_to_utf8(name);

    EXPECT_EQ(ot_type_attr(0x407C), OT_ATTR_EXACT);
    EXPECT_EQ(ot_type_attr(0x8001), OT_ATTR_EXACT);
    EXPECT_EQ(ot_type_attr(OB_NO_CLASS), OT_ATTR_OPEN);
    EXPECT_EQ(ot_type_attr(0x0100), OT_ATTR_OPEN);
    // Both are class types, so the flags decide: an instance is kept behind a pointer, an
    // enumerated value in the cell itself.
    const OBDATA instance = ob_node(uint64_t{0}, OB_NEW_POINTER, 0x407C);
    const OBDATA enumerated = ob_node(uint64_t{0}, OB_NEW_ENUM, 0x4001);
    EXPECT_EQ(ot_type_loc(&instance), 1u);
    EXPECT_EQ(ot_type_loc(&enumerated), 0u);
}

TEST(Values, ClassesSayHowVariablesHoldThem) {
    TypeLibrary session(TypeLibrary::TYPES);
    COB_THIS* ctx = session.ctx;
    // An enumerated class is held as a word, kind 1, while the structure and the window are held
    // by pointer, kind 3. The low bits 0x0002 and 0x0004 come from the class too.
    const struct {
        uint16_t type;
        uint16_t flags;
    } classes[] = {
        {system_types::ACCESSIBLEROLE, 0x0402}, {classes::structure, 0x0C04}, {classes::window, 0x0C00}};
    for (const auto& c : classes) {
        SCOPED_TRACE(c.type);
        EXPECT_EQ(ot_type_node_flags(ctx, ob_class_key(OB_NO_GROUP, c.type)), c.flags);
        EXPECT_EQ(ot_type_storage_kind(ctx, nullptr, c.type), ob_storage(c.flags));
        OBDATA node;
        ot_init_node_of_type(ctx, &node, c.type);
        EXPECT_EQ(node.flags, c.flags);
    }
}

TEST(Values, AutomaticInstancesComeWithTheirVariables) {
    TypeLibrary session;
    COB_THIS* ctx = session.ctx;
    // In this mode the declaration makes no instance, so the variable stays null until it is
    // initialised again in run mode.
    ctx->mode = OB_MODE_MINIMUM;
    OBDATA variable = declare(ctx, classes::structure);
    EXPECT_EQ(variable.instance, nullptr);

    ctx->mode = OB_MODE_RUN;
    ASSERT_EQ(ot_init_var_node(ctx, ctx->sys_group, &variable), 1u);
    OB_OBJECT* instance = variable.instance;
    ASSERT_NE(instance, nullptr);
    // The variable is the one holder, and the instance isn't held as a root besides.
    EXPECT_EQ(instance->holderCount(), 1u);
    EXPECT_EQ(instance->rootCount(), 0u);
    // Initialising again must keep the instance, or the first one would be replaced under its
    // holder.
    ot_init_var_node(ctx, ctx->sys_group, &variable);
    EXPECT_EQ(variable.instance, instance);
    ot_free_out_node(ctx, &variable);
    EXPECT_EQ(variable.instance, nullptr);
}

TEST(Values, VariablesStartWithTheirTypesValue) {
    BareSession session;
    COB_THIS* ctx = session.ctx;

    // Without a scale of its own a decimal starts with two places; with 4 given, it starts with
    // four.
    const struct {
        uint16_t places;
        const char16_t* value;
    } decimals[] = {{OB_DEC_NO_SCALE, u"0.00"}, {4, u"0.0000"}};
    for (const auto& d : decimals) {
        OBDATA decimal = declare(ctx, OB_DEC, d.places);
        EXPECT_EQ(shr_dec_to_text(*decimal.decimal), d.value);
        ot_free_out_node(ctx, &decimal);
    }

    // Dates start at the first of January 1900, times with all fields 0, and a datetime takes the
    // same start as a date.
    const ShrDateTime first_day = shr_datetime_set(1900, 1, 1, 0, 0, 0, 0);
    const ShrDateTime midnight = shr_datetime_set(0, 0, 0, 0, 0, 0, 0);
    for (const auto& [type, value] :
         {std::pair(OB_DATE, first_day), {OB_TIME, midnight}, {OB_DATETIME, first_day}}) {
        OBDATA time = declare(ctx, type);
        EXPECT_EQ(std::memcmp(time.datetime, &value, sizeof value), 0) << type;
        ot_free_out_node(ctx, &time);
    }

    OBDATA string = declare(ctx, OB_STRING);
    // The initial string is an empty text in memory, not a null pointer, so it can be read at once
    // and has to be freed.
    EXPECT_EQ(string.text[0], 0);
    ot_free_out_node(ctx, &string);

    EXPECT_EQ(declare(ctx, OB_ANY).declared, OB_DECLARED_ANY);
    EXPECT_EQ(declare(ctx, OB_INT).declared, 0u);
}

TEST(Values, FixedBlobsKeepTheirLength) {
    BareSession session;
    COB_THIS* ctx = session.ctx;
    // Before it is made, a fixed blob is null and its word holds its length, here 10, instead of
    // an address.
    OBDATA declared =
        ob_node(10, ob_with_subkind(ob_with_storage(OB_NULL, OB_KIND_LONG), OB_BINARY_FIXED), OB_BINARY);

    // Made, thrown away, made again; and the same after a stay in a library.
    for (OBDATA blob : {declared, ob_load_node(ob_store_node(declared))}) {
        for (int round = 0; round < 2; ++round) {
            ASSERT_EQ(ot_init_var_node(ctx, nullptr, &blob), 1u);
            EXPECT_FALSE(blob.is_null());
            ASSERT_EQ(blob.blob->size, 10u);
            EXPECT_EQ(std::string(blob.blob->bytes(), blob.blob->bytes() + 10), std::string(10, '\0'));
            // Even with the blob in place, storing gives the length and not the address.
            EXPECT_EQ(ob_store_node(blob).value, 10u);
            ot_free_out_node(ctx, &blob);
            // Marks the cell as null again, as before the first round. The length is still in
            // declared, and the second round makes its blob from it.
            blob.flags |= OB_NULL;
            EXPECT_EQ(blob.declared, 10u);
        }
    }

    OBDATA plain = declare(ctx, OB_BINARY);
    EXPECT_EQ(plain.blob->size, 0u);
    ot_free_out_node(ctx, &plain);
}

TEST(Values, StoredCellsHoldNoAddresses) {
    int anything;
    // The kind says pointer, but for a global the word is the index of a symbol, so it has to
    // survive storing. The same goes for an entry of a class.
    const uint16_t symbol = OB_REF_GLOBAL | ob_with_storage(0, OB_KIND_POINTER);
    const uint16_t class_entry = OB_ENTRY_FLAGS | OB_ENTRY_INHERITED;
    // The stored word has 32 bits and the loaded one 64. A handle is extended by its sign, so that
    // ~0 comes back as ~0, while a long of 0xFFFFFFFF gets no upper bits. Addresses, and words of
    // packet references, become 0; the constant reference 0x80000010 keeps its value.
    const struct {
        OBDATA node;
        uint32_t stored;
        uint64_t loaded;
    } cells[] = {
        {ob_node(0xFFFF, OB_NEW_WORD, OB_INT), 0xFFFF, 0xFFFF},
        {ob_node(0xFFFFFFFF, OB_NEW_LONG, OB_LONG), 0xFFFFFFFF, 0xFFFFFFFF},
        {ob_node(~uint64_t{0}, OB_NEW_HANDLE, OB_HANDLE), 0xFFFFFFFF, ~uint64_t{0}},
        {ob_node(0x10001, OB_NEW_HANDLE, OB_HANDLE), 0x10001, 0x10001},
        {ob_node(&anything, OB_NEW_POINTER, OB_STRING), 0, 0},
        {ob_node(&anything, OB_REF_PACKET | OB_NEW_WORD, OB_INT), 0, 0},
        {ob_node(7, symbol, OB_STRING), 7, 7},
        {ob_node(3, class_entry, 0x8001), 3, 3},
        {ob_node(0x80000010, ob_with_storage(0, OB_KIND_CONSTANT), OB_STRING), 0x80000010, 0x80000010},
    };
    for (const auto& cell : cells) {
        const OB_STORED_NODE stored = ob_store_node(cell.node);
        EXPECT_EQ(stored.value, cell.stored);
        EXPECT_EQ(stored.flags, cell.node.flags);
        EXPECT_EQ(stored.type, cell.node.type);
        const OBDATA loaded = ob_load_node(stored);
        EXPECT_EQ(loaded.value, cell.loaded);
        EXPECT_EQ(loaded.flags, cell.node.flags);
        EXPECT_EQ(loaded.type, cell.node.type);
    }
    // What a damaged library has in place of an address isn't taken for one.
    EXPECT_EQ(ob_load_node({0x1234, OB_NEW_POINTER, OB_STRING}).value, 0u);
}

TEST(Values, OnlyDataOfTheCellIsFreed) {
    BareSession session;
    COB_THIS* ctx = session.ctx;
    session.make_group(u"values");
    // Gives the context a value stack of four slots, so that an address inside one of them can be
    // recognised as not belonging to a cell.
    auto stack = std::make_unique<OB_VALUE_SLOT[]>(4);
    ctx->stack_base = stack.get();
    ctx->stack_capacity = 4;
    OB_VALUE_SLOT slot;

    // A double in the slot's own room, one in a slot of the stack, and a string still in its pool.
    slot.node = ob_node(slot.room, OB_NEW_POINTER, OB_DOUBLE);
    OBDATA in_stack = ob_node(stack[2].room, OB_NEW_POINTER, OB_DOUBLE);
    OBDATA borrowed = text_constant(ctx, u"constant");
    // Replaces the reference by an address inside the pool, which the cell only borrows.
    ot_deref_const_node(ctx, ctx->curr_group, &borrowed);
    session.keep_log(OB_LOG_MEMORY);
    for (OBDATA* node : {&slot.node, &in_stack, &borrowed}) {
        // Emptied each time, so that the lines counted below belong to one call.
        session.log_lines.clear();
        EXPECT_FALSE(ot_owns_data(ctx, node));
        ot_free_val_ptr(ctx, node);
        // The word is cleared even when nothing was freed, so no borrowed address stays behind.
        EXPECT_EQ(node->value, 0u);
        EXPECT_EQ(session.log_lines.size(), 4u);
    }
    shr_log_enable(ctx->log, false);

    // A null value has none, whatever its word says.
    OBDATA null = ob_node(slot.room, OB_NEW_POINTER | OB_NULL, OB_STRING);
    ot_free_out_node(ctx, &null);
    // The null flag is looked at before the address, so the word isn't even cleared.
    EXPECT_EQ(null.data, slot.room);

    // The cell's new data is its own again.
    borrowed.data = ob_dup_string(ctx, u"variable");
    EXPECT_TRUE(ot_owns_data(ctx, &borrowed));
    ot_free_val_ptr(ctx, &borrowed);
}

TEST(Values, BorrowedConstantsOutliveTheirCells) {
    BareSession session;
    COB_THIS* ctx = session.ctx;
    session.make_group(u"values");
    const OBDATA constant = text_constant(ctx, u"constant");

    // Given away by value, taken over, copied, and freed: the constant stands.
    OBDATA arguments[3];
    // All three cells borrow the same text in the pool, so a write or a free through one of them
    // would harm the others.
    for (OBDATA& argument : arguments) {
        argument = constant;
        ot_deref_const_node(ctx, ctx->curr_group, &argument);
    }
    ot_set_arglist(ctx, {arguments, sizeof(OBDATA), 3, nullptr, 0});
    uint32_t null;
    char16_t* taken = ot_get_valptr_arg(ctx, &null);
    EXPECT_EQ(std::u16string(taken), u"constant");
    // The argument was given as a copy: this write must not reach the pool, and the copy is freed
    // on its own.
    taken[0] = u'C';
    ob_free_memory(ctx, taken);
    ot_get_longarg(ctx, &null);
    // Puts a copy in place of the borrowed address, so the cell may be written to and now owns its
    // text.
    ASSERT_EQ(ot_dup_node_data(ctx, &arguments[2]), 1u);
    arguments[2].text[0] = u'C';
    for (OBDATA& argument : arguments)
        rtDataFree(ctx, &argument);

    // Resolves the untouched reference again. A write that had reached the pool would show as a
    // capital C here.
    EXPECT_EQ(std::u16string(reinterpret_cast<char16_t*>(ot_get_valptr(ctx, &constant))), u"constant");
}

TEST(Values, DamagedReferencesFindNothing) {
    BareSession session;
    COB_THIS* ctx = session.ctx;
    OB_GROUP* group = session.make_group(u"values");
    // The pool ends with a blob of 4 bytes that says it has 8, and with text that doesn't end.
    const uint32_t blob[] = {8, 0x41414141};
    // The size is given in full, 8 bytes: the length word and the 4 bytes behind it. No terminator
    // follows them.
    const uint32_t last = ob_set_const(ctx, group, blob, OB_CONST_TEXT, 1, sizeof blob);
    const uint16_t flags = ob_with_storage(0, OB_KIND_CONSTANT);
    // The blob would need 4 + 8 bytes where 8 are left, and the text at last + 4 has no end. The
    // others ask for a type that the constant can't hold, lie beyond the pool, carry an offset
    // near the limit of 31 bits, or name a routine's pool.
    const struct {
        uint64_t reference;
        uint16_t type;
    } damaged[] = {
        {last, OB_BINARY},
        {last + 4, OB_STRING},
        {last, OB_DEC},
        {last, OB_CURSOR},
        {last + 0x1000, OB_DOUBLE},
        {OB_GROUP_CONST | 0x7FFFFFFF, OB_STRING},
        {last & ~OB_GROUP_CONST, OB_DOUBLE}, // no routine is open
    };
    for (const auto& d : damaged) {
        SCOPED_TRACE(d.type);
        OBDATA node = ob_node(d.reference, flags, d.type);
        // Each way of reading has to give its own empty result, 0, null or 0.0, and none may read
        // past the pool.
        EXPECT_EQ(ot_get_valptr(ctx, &node), 0u);
        EXPECT_EQ(ot_resolve_const_node(ctx, group, &node), nullptr);
        EXPECT_EQ(ot_get_double_value(ctx, &node), 0.0);
        ot_free_out_node(ctx, &node);
    }
}

TEST(Values, StatementsRememberTheirGroup) {
    BareSession session;
    COB_THIS* ctx = session.ctx;
    OB_GROUP* using_group = session.make_group(u"using");
    OB_GROUP* owner = session.make_group(u"owner");
    owner->types = ob_init_typedef(ctx, 8, 8, owner->subpool);
    // Constants go into the pool of the current group, so the owner is current while the
    // statements are made, and the using group from then on.
    ctx->curr_group = owner;
    OBDATA direct = statement_constant(ctx, OB_CURSOR);
    OBDATA procedure = statement_constant(ctx, OB_PROC);
    ctx->curr_group = using_group;

    // The current group refers to both through one symbol for their owner.
    OBDATA indirect = direct;
    for (OBDATA* node : {&indirect, &procedure}) {
        uint32_t ok = 0;
        // Needs the owner's id, because the reference alone doesn't say in which pool it lies.
        ot_image_make_indirect_const(ctx, node, owner->id, &ok);
        ASSERT_EQ(ok, 1u);
        EXPECT_EQ(node->flags, 0x1002);
    }
    // Both references name the same owner, so the second has to reuse the symbol made for the
    // first.
    ASSERT_EQ(using_group->globals->used, 1u);
    // Marked by hand, as the references through the symbol are followed below without the step
    // that would resolve it.
    ob_glbsym_entry(using_group->globals, 0)->flags |= OB_GLBSYM_RESOLVED;

    // A direct constant is copied by naming its group, the indirect ones are found through the
    // symbol. Either way the cell gets a statement that can be changed.
    ASSERT_TRUE(ot_copy_const_from_group(ctx, &direct, owner->id));
    ASSERT_TRUE(ot_resolve_const_node(ctx, using_group, &indirect));
    ASSERT_TRUE(ot_resolve_const_node(ctx, using_group, &procedure));
    for (OBDATA* node : {&direct, &indirect, &procedure}) {
        // Changed after resolving, so that the copy below must come from this statement and not
        // from the pool, where the value isn't 3.
        node->statement->columns = 3;
        OBDATA copy = *node;
        ASSERT_EQ(ot_dup_node_data(ctx, &copy), 1u);
        // The names in a statement belong to the group it came from, so a copy has to keep the
        // owner's id even though another group is current.
        EXPECT_EQ(copy.statement->group, owner->id);
        EXPECT_EQ(copy.statement->columns, 3u);
        EXPECT_EQ(copy.statement->record[63], 0xAB);

        // Starts as 1, so that the 0 expected below must have been written by the call.
        uint32_t ok = 1;
        ot_image_node_to_const(ctx, node, &ok);
        EXPECT_EQ(ok, 0u) << "names of one group stored in another";
        // The copy has data of its own, so both cells are freed.
        ot_free_out_node(ctx, &copy);
        ot_free_out_node(ctx, node);
    }
}

// The road of any value: declared, converted, stored in the pool, taken from there, and freed.
TEST(Values, EveryTypeTravels) {
    BareSession session;
    COB_THIS* ctx = session.ctx;
    OB_GROUP* group = session.make_group(u"values");
    int conversions = 0;
    for (uint16_t from = 0; from < OB_VALUE_TYPES; ++from) {
        const bool is_statement = from == OB_CURSOR || from == OB_PROC;
        // A declaration gives cursors and procedures no statement, so theirs comes from a
        // constant, which initialising the cell then resolves.
        OBDATA declared = is_statement ? statement_constant(ctx, from) : declare(ctx, from);
        ASSERT_TRUE(!is_statement || ot_init_var_node(ctx, group, &declared));
        for (uint16_t to = 0; to < OB_VALUE_TYPES; ++to) {
            // An empty entry means that there is no conversion between the two types.
            const OT_CONVERSION convert = ot_conversions[from][to];
            if (!convert)
                continue;
            SCOPED_TRACE(testing::Message() << from << " to " << to);
            ++conversions;

            OBDATA value = declared;
            // Each conversion works on its own copy, so declared can serve for every target type
            // and is freed once at the end.
            ASSERT_EQ(ot_dup_node_data(ctx, &value), 1u);
            // Keeps the old address, because the conversion puts new data into the value without
            // freeing the old. Between equal types both cells share the same data, and freeing it
            // here would leave the value with a dead address.
            OBDATA before = value;
            ASSERT_EQ(convert(ctx, &value), 1u);
            EXPECT_EQ(value.type, to);
            if (from != to)
                ot_free_out_node(ctx, &before);

            uint32_t ok = 0;
            // Remembered because a value kept in the cell itself must pass through storing
            // unchanged, whereas one kept outside it has its word replaced by a reference.
            const uint64_t word = value.value;
            ot_node_to_const(ctx, &value, &ok);
            EXPECT_EQ(ok, 1u);
            if (ob_type_info(to).is_out_of_line()) {
                EXPECT_EQ(value.storage(), OB_KIND_CONSTANT);
                // Brings the data back from the pool, so that the value is read and freed below as
                // any resolved constant is.
                EXPECT_TRUE(ot_resolve_const_node(ctx, group, &value));
            } else {
                EXPECT_EQ(value.value, word);
            }
            // Every value travelling here started empty or as a statement, so as a number each
            // must read as 0.
            EXPECT_EQ(ot_get_double_value(ctx, &value), 0.0);
            ot_free_out_node(ctx, &value);
        }
        ot_free_out_node(ctx, &declared);
    }
    // Counts the entries of the table that were tried, so one that goes missing can't be skipped
    // unnoticed. A new conversion has to raise this number.
    EXPECT_EQ(conversions, 82);
}

} // namespace
