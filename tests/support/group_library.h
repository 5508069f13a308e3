// Libraries on disk for tests that save and load whole groups: one with the system types, and sessions that
// run with it and a library of the test's own.
#pragma once

#include "api/kxtools.h"
#include "classes/instances/obcreate.h"
#include "classes/routines/obproto.h"
#include "classes/routines/obroutlist.h"
#include "classes/types/obfield.h"
#include "classes/types/obtype.h"
#include "core/context/obcontext.h"
#include "core/context/obcurent.h"
#include "core/context/obmemory.h"
#include "core/context/obroutine.h"
#include "core/symbols/obglbsym.h"
#include "engine/instructions/rtopcodes.h"
#include "groups/loading/obgrptab.h"
#include "groups/loading/obliblist.h"
#include "groups/loading/obloader.h"
#include "groups/reports/obdump.h"
#include "groups/storage/obgroupio.h"
#include "groups/storage/obgroupops.h"
#include "numbers/classes.h"
#include "support/library_file.h"
#include "support/type_library.h"

// The file that stands in for the engine's own module. It is made once for a test program.
inline const char16_t* system_library() {
    // Both statics come into being at the first call. The file stays until the program ends,
    // because the sessions are given its path.
    static LibraryFile file;
    static const bool written = [] {
        // This context serves only to write the system types and is gone before a session opens
        // the file.
        TypeLibrary types;
        const uint32_t error = file.write(types.ctx, u"_typedef.grp", [&] {
            EXPECT_EQ(ob_group_write(types.ctx, types.ctx->sys_group), 0u);
        });
        return error == 0;
    }();
    // The check stands outside the initializer, so a failed write is reported at each call and not
    // just in the first test that came here.
    EXPECT_TRUE(written);
    return file.path();
}

// A session owns its log, heap and context. Members are initialized in the order of their
// declaration, and the context needs the two before it.
class GroupSession {
public:
    ShrLog* const log = shr_log_create();
    ShrHeap* const heap = shr_heap_create(0x10000);
    COB_THIS* const ctx = ob_mgr_init_ex(log, heap, system_library());

    // Sessions with equal lists share their groups.
    explicit GroupSession(std::initializer_list<const char16_t*> libraries) {
        // The library list comes first, then the group with the system types is opened from the
        // system library. Both calls give 1 for success.
        EXPECT_EQ(ob_set_liblist(ctx, std::data(libraries), static_cast<uint32_t>(libraries.size()), false),
                  1u);
        EXPECT_EQ(ob_open_typedef_group(ctx, system_library(), u"_typedef.grp", 0), 1u);
    }
    explicit GroupSession(const char16_t* library) : GroupSession(std::initializer_list{library}) {}
    ~GroupSession() {
        // The context goes before the blocks are counted, or what it still holds would count as
        // leaked. The heap and the log go last, as the context was made with them.
        ob_mgr_terminate(ctx);
        EXPECT_EQ(shr_get_memory_stats(heap).blocks, 0u) << "blocks that nobody freed";
        shr_heap_destroy(heap);
        shr_log_destroy(log);
    }

    OB_GROUP* load(const LibraryFile& library, const char16_t* entry) {
        return ob_group_load_by_name(ctx, library.path(), entry, OB_LOCK_NONE, false);
    }
    // The slot is read without a check, so the id must be one that has a slot in this context.
    bool has_loaded(uint32_t id) const { return ob_group_slot(ctx, id)->reference; }
    // An instance of the group's main class, which nobody holds.
    OB_OBJECT* create(OB_GROUP* group) {
        // The main class bears the name of its group, so the group's own name is enough to find
        // the type. Its reference and the group's id together make the class key.
        return ob_create_obinst(ctx,
                                ob_class_key(group->id, ob_type_reference(ctx, group, group->name_text())));
    }

    // What the log gets of these categories while `work` runs.
    template <class Work>
    std::vector<std::u16string> logged(std::initializer_list<uint32_t> categories, Work work) {
        std::vector<std::u16string> lines;
        // The lambda captures nothing, so that it can be passed as a plain function; the vector
        // reaches it through `data`.
        const auto keep = [](uint32_t, const char16_t* line, void* data) {
            static_cast<std::vector<std::u16string>*>(data)->emplace_back(line);
        };
        shr_log_open_writer(log, keep, &lines);
        shr_log_enable(log, true);
        for (const uint32_t category : categories)
            shr_log_set_category(log, category, true);
        work();
        // The writer has the address of `lines`, a local variable, so the log is turned to another
        // target before this returns.
        std::ignore = shr_log_open(log, u"nul");
        shr_log_enable(log, false);
        // The earlier state isn't restored: the log and these categories are off afterwards, even
        // if they were on before the call.
        for (const uint32_t category : categories)
            shr_log_set_category(log, category, false);
        return lines;
    }
    std::vector<std::u16string> dump(const OB_GROUP* group) {
        return logged({OB_LOG_DUMP_GROUP, OB_LOG_DUMP_CLASSES, OB_LOG_DUMP_ROUTINES},
                      [&] { ob_dump_group(ctx, group); });
    }

    // A copy would have the same context, heap and log, and its destructor would free them a
    // second time.
    GroupSession(const GroupSession&) = delete;
    GroupSession& operator=(const GroupSession&) = delete;
};

// Declares a group as the compiler does.
class GroupBuilder {
public:
    GroupBuilder(COB_THIS* ctx, const char16_t* library, const char16_t* entry, uint16_t system_class)
        : ctx(ctx), group(ob_new_group(ctx, library, entry, OB_LOCK_NONE, OB_LOAD_FULL)) {
        group->system_class = system_class;
        group->set_build_state(OB_BUILD_COMPLETE);
        // The main class takes the group's name, and the symbol added next makes that name known
        // with the group's id and this class.
        main_class = declare_class(group->name_text(), system_class);
        ob_add_glbsym_class(ctx, group, group->name_text(), OB_GLBSYM_DECLARATION, 0, group->id, main_class,
                            system_class);
    }

    uint16_t declare_class(const char16_t* name, uint16_t ancestor, uint16_t enclosing = OB_NO_CLASS) {
        const OB_TYPE_DECLARATION declaration = {name, OB_HANDLE_GROUP, OB_TYPE_CLASS, ancestor, enclosing};
        uint32_t status;
        const uint16_t handle = ob_type_declare(ctx, group, &declaration, &status);
        EXPECT_NE(handle, OB_NO_CLASS);
        return handle;
    }

    // The main class descends from that of another group, which is in the library list.
    GroupBuilder& inherit(const char16_t* ancestor) {
        uint32_t status;
        // This declares the main class once more, now with the ancestor's local handle. The result
        // is dropped, and `main_class` keeps the handle from the constructor.
        declare_class(group->name_text(), ob_get_local_class(ctx, group, ancestor, 2, &status));
        // This changes the newest entry of the symbol table, so no other symbol may be added just
        // before it.
        ob_glbsym_update_access(ctx, group->globals, group->globals->used - 1, 0, true);
        return *this;
    }

    GroupBuilder& refer_to(const char16_t* name, OB_GLBSYM_KIND kind, uint32_t access = 2) {
        // Only a class takes `access`; for the other kinds it is ignored. Whatever is neither a
        // class nor a function is entered as a variable.
        if (kind == OB_GLBSYM_CLASS)
            ob_add_glbsym_class(ctx, group, name, OB_GLBSYM_REFERENCE, access, OB_NO_GROUP, OB_NO_CLASS, 0);
        else
            (kind == OB_GLBSYM_FUNC ? ob_add_glbsym_func : ob_add_glbsym_var)(
                ctx, group, name, OB_GLBSYM_REFERENCE, OB_NO_CLASS, OB_NO_ID);
        return *this;
    }

    // As if its source was changed at one time and compiled at another.
    uint32_t save(int64_t changed = 1000, int64_t compiled = 2000) {
        group->modified_time = changed;
        group->ancestor_time = compiled;
        const std::u16string library = ob_get_group_lib(ctx, group->id);
        EXPECT_EQ(ob_group_save(ctx, group->id, library.c_str(), nullptr), 1u);
        // The library has just changed, so what the list keeps of the directories is dropped
        // before anyone looks there again.
        ob_liblist_clear_dirs(ctx);
        return group->id;
    }

    // A function or event of the main class with its code; after the last one, finish_routines.
    void add_routine(const char16_t* name, bool event, std::initializer_list<uint16_t> arguments,
                     std::initializer_list<uint16_t> code) {
        std::vector<OB_ARGUMENT> list;
        // All arguments get the same name; only their types differ. The list must outlast the
        // declaration below, which gets a bare pointer to it.
        for (const uint16_t type : arguments)
            list.push_back({ob_add_const_text(ctx, group->types->pool, u"argument"), 0, type, 0});
        OB_PROTO_DECLARATION prototype = {name};
        prototype.event = event;
        prototype.return_type = OB_LONG;
        prototype.arguments = list.data();
        prototype.argument_count = static_cast<uint32_t>(list.size());
        uint32_t status;
        // The prototype comes before the routine, which refers to it by index. A name that is
        // already declared gives another status, and the assertion then leaves before any code is
        // added.
        const uint32_t index = ob_type_proto_decl(ctx, group, main_class, &prototype, &status);
        ASSERT_EQ(status, OB_PROTO_NEW);

        OB_ROUTINE_DECLARATION routine = {};
        routine.name = name;
        routine.kind = event;
        routine.prototype = static_cast<uint16_t>(index);
        uint16_t number;
        const uint32_t module = ob_rout_declare(ctx, group, type(), &routine, &number, &status);
        // Now the prototype learns its routine's module and number, so that each leads to the
        // other.
        ob_update_proto_mod_id(ctx, index, static_cast<uint16_t>(module));
        ob_update_proto_rout_id(ctx, index, number);

        OB_ROUTINE_ENTRY* entry = ob_fetch_routine(type(), number, nullptr);
        OB_PCODE_BLOCK* block = entry->pcode;
        // The code is copied into the group's subpool, since the caller's list ends with the call.
        block->code = shr_alloc_array<uint16_t>(ctx->heap, code.size(), group->subpool);
        std::copy(code.begin(), code.end(), block->code);
        // The size is in bytes, not in words: the eight words of `of_add` make 16.
        block->code_size = static_cast<uint32_t>(code.size() * sizeof(uint16_t));
        block->lines = shr_alloc_array<OB_PCODE_LINE>(ctx->heap, 1, group->subpool);
        *block->lines = {1, 0};
        block->line_count = 1;
        // This is the same for all routines. `of_add` needs both places, for its two operands
        // before the addition; code that goes deeper needs a larger number.
        block->max_stack = 2;
        ob_var_declare(ctx, &entry->variables, u"li_count", 0x0500, 0, OB_INT, nullptr);
    }
    void finish_routines() { ob_type_decl_process(ctx, group, main_class); }

    void add_text_field(const char16_t* name, const char16_t* value) {
        const OB_FIELD_DECLARATION declaration = {name, 0x0D00, 0, OB_STRING};
        uint32_t has_value;
        uint32_t status;
        const uint32_t field = ob_type_field_decl(ctx, group, main_class, &declaration, &has_value, &status);
        ASSERT_NE(field, OB_NO_ID);
        // The field is given a constant from the group's pool, whereas `add_texts_field` gives its
        // cells copies of their own.
        ob_set_field_init_value(ctx, group, main_class, field, text_constant(value));
    }
    // With initial values that are the field's own, as outside a compilation.
    void add_texts_field(const char16_t* name, std::initializer_list<const char16_t*> values) {
        // The bounds must lie right behind the head, because the calls below get only a pointer to
        // the head. Two values give the bounds 1 to 2.
        const struct {
            OB_ARRAYDEF head;
            OB_BOUNDS bounds;
        } bounded = {{0x4001, 0x0D00}, {1, static_cast<int32_t>(values.size())}};
        OBDATA* node = add_field(name, OB_STRING, &bounded.head);
        node->array = ob_init_array(ctx, &bounded.head, group, OB_STRING, true);
        uint32_t index = 0;
        // Cells count from 0 although the bounds begin at 1, so the first value goes to cell 0.
        // The exchange puts a copy into the cell and hands the old text over to be freed;
        // otherwise it would be lost and the session's count of blocks would show it.
        for (const char16_t* value : values)
            ob_free_memory(
                ctx, std::exchange(ob_narray_cell(node->array, index++)->text, ob_dup_string(ctx, value)));
    }
    OBDATA* add_field(const char16_t* name, uint16_t type, const OB_ARRAYDEF* array = nullptr) {
        // The type contributes flags of its own, and an array definition adds the mark of an
        // array.
        const uint16_t flags =
            OB_DEFINED | ot_type_node_flags(ctx, ob_class_key(group->id, type)) | (array ? OB_IS_ARRAY : 0);
        const OB_FIELD_DECLARATION declaration = {name, flags, 0, type, array};
        uint32_t has_value;
        uint32_t status;
        const uint32_t field = ob_type_field_decl(ctx, group, main_class, &declaration, &has_value, &status);
        return ob_get_field_init_value(ctx, group, main_class, field);
    }
    // The image is built from the declared fields, so this comes after the last of them and after
    // their initial values.
    void finish_fields() { EXPECT_EQ(ob_build_instance_image(ctx, group, main_class), 0u); }

    OBDATA* add_shared_text(const char16_t* name, const char16_t* value) {
        uint32_t error;
        const uint32_t id = ob_global_var_declare(ctx, group, name, 0x1100, 0, OB_STRING, &error);
        ob_global_set_var(ctx, group, id, text_constant(value));
        // The id is also the index in the table of variables. The node stays the group's own and
        // isn't the caller's to free.
        return &ob_group_variables(ctx, group)->lookup->entries[id].node;
    }

    // The flag tells that the constant lies in the group's pool, not in that of its types, where
    // the argument names go.
    uint32_t text_constant(const char16_t* text) {
        return ob_add_const_text(ctx, group->pool, text) | OB_GROUP_CONST;
    }
    OB_TYPE_DESCRIPT* type() const { return ob_declared_descriptor(group, main_class); }

    // The builder owns neither of these and frees nothing; the group outlives it in the session's
    // context.
    COB_THIS* const ctx;
    OB_GROUP* const group;
    uint16_t main_class;
};

// A window with something of everything that a group can hold; nothing of it is in the library yet.
inline OB_GROUP* make_window(COB_THIS* ctx, const char16_t* library, const char16_t* entry = u"w_main.win") {
    GroupBuilder window(ctx, library, entry, classes::window);
    window.declare_class(u"str_point", classes::structure);
    // The third argument puts the button's class inside the window's class.
    window.declare_class(u"cb_ok", classes::korvobject, window.main_class);
    ob_type_init_process(ctx, window.group, window.main_class, false);
    // The code pushes locals 0 and 1, which are the two arguments, and returns their sum: 2 and 3
    // give 5.
    window.add_routine(
        u"of_add", false, {OB_INT, OB_LONG},
        {SM_PUSH_LOCAL_VAR, 0, SM_PUSH_LOCAL_VAR, 1, SM_ADD_LONG, SM_STORE_RETURN_VAL, 1, SM_RETURN});
    // The long constant takes two words of code, the low one first: 7 and 0 make 7.
    window.add_routine(u"ue_ready", true, {}, {SM_PUSH_CONST_LONG, 7, 0, SM_STORE_RETURN_VAL, 1, SM_RETURN});
    window.finish_routines();
    window.add_text_field(u"is_title", u"A title");
    window.add_texts_field(u"is_seasons", {u"spring", u"autumn"});
    window.finish_fields();
    window.add_shared_text(u"ss_greeting", u"Hello");

    // Without bounds the head is enough, so nothing has to follow it here.
    const OB_ARRAYDEF unbounded = {0, 0};
    uint32_t error;
    ob_global_var_declare(ctx, window.group, u"si_count", 0x0500, 0, OB_INT, &error);
    ob_global_array_declare(ctx, window.group, u"sl_sums", 0x3D00, 0, OB_LONG, &unbounded, &error);
    // Nothing here declares this function, so the group holds a reference that is still open.
    ob_add_glbsym_func(ctx, window.group, u"f_missing", OB_GLBSYM_REFERENCE, OB_NO_CLASS, OB_NO_ID);
    // This number has an exact binary form, so it can be compared for equality after it has been
    // saved and loaded.
    const double pi = 3.25;
    ob_add_const_data(ctx, window.group->pool, &pi, OB_CONST_DOUBLE, 1, sizeof pi);
    return window.group;
}
