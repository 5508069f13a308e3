// A session with the system type group, for tests of classes: the classes that the engine itself asks for,
// with their true ids, first fields and slots, and a type table in every group.
//
// Nothing stands behind their functions. The library list has the engine's own library alone: the system
// types are found there by name, the test's groups aren't.
#pragma once

#include "classes/routines/obproto.h"
#include "classes/types/obancest.h"
#include "classes/types/obclass.h"
#include "classes/types/obenum.h"
#include "classes/types/obfield.h"
#include "classes/types/obtype.h"
#include "core/arrays/obarray.h"
#include "core/context/obroutine.h"
#include "core/values/otcells.h"
#include "numbers/classes.h"
#include "shr/text/shr_format.h"
#include "shr/text/shr_text.h"
#include "support/bare_session.h"

#include <deque>

namespace system_types {

// Builds a session whose system group holds a small set of system classes, taken from the tables
// below. The constructor makes that group, enters it in the context and in the library list,
// declares a type for every handle up to systemfunctions, and then completes the listed classes
// with the contents that the test chose. Declaring by rising index keeps the handles equal to the
// numbers in the tables. Afterwards a test adds groups with make_group and classes with
// declare_class, and joins groups with refer_to.
constexpr uint16_t KORVOBJECT = classes::korvobject;
constexpr uint16_t NONVISUALOBJECT = 0x407F;
constexpr uint16_t GRAPHICOBJECT = 0x4080;
constexpr uint16_t CLASSDEFINITION = 0x40D4; // known by its number only
constexpr uint16_t ACCESSIBLEROLE = 0x4000;  // this and the others are enumerations
constexpr uint16_t OBJECT = 0x404A;
constexpr uint16_t TRIGEVENT = 0x4068;

struct Class {
    uint16_t handle;
    const char16_t* name;
    uint16_t ancestor;
};
// The constructor completes the classes in this order, and each ancestor stands above its
// descendants: korvobject, then graphicobject, then window. A new row has to keep to that.
constexpr Class CLASSES[] = {
    {ACCESSIBLEROLE, u"accessiblerole", OB_NO_CLASS},
    {OBJECT, u"object", OB_NO_CLASS},
    {TRIGEVENT, u"trigevent", OB_NO_CLASS},
    {classes::korvobject, u"korvobject", OB_NO_CLASS},
    {classes::function_object, u"function_object", classes::korvobject},
    {classes::structure, u"structure", classes::korvobject},
    {NONVISUALOBJECT, u"nonvisualobject", classes::korvobject},
    {GRAPHICOBJECT, u"graphicobject", classes::korvobject},
    {classes::application, u"application", classes::korvobject},
    {classes::window, u"window", GRAPHICOBJECT},
    {classes::menu, u"menu", GRAPHICOBJECT},
    {classes::systemfunctions, u"systemfunctions", OB_NO_CLASS},
};

struct EnumValue {
    uint16_t handle;
    const char16_t* name;
    uint16_t value;
};
// Rows are picked by their handle and declared in the order found here. The values are given
// outright, so gaps such as the one between 5 and 10 are fine.
constexpr EnumValue ENUM_VALUES[] = {
    {ACCESSIBLEROLE, u"roledefault", 0}, {ACCESSIBLEROLE, u"roletitlebar", 1}, {OBJECT, u"application", 2},
    {OBJECT, u"datastore", 17},          {TRIGEVENT, u"clicked", 4},           {TRIGEVENT, u"close", 5},
    {TRIGEVENT, u"constructor", 10},     {TRIGEVENT, u"destructor", 17},
};

struct Field {
    uint16_t owner;
    const char16_t* name;
    uint16_t type;
    bool array = false;
};
// Fields are declared in this order within their class. The last row gives menu an array of its
// own type, which works because all types are declared before the first field.
constexpr Field FIELDS[] = {
    {NONVISUALOBJECT, u"proxyname", OB_STRING},
    {GRAPHICOBJECT, u"__hwnd", OB_ULONG},
    {GRAPHICOBJECT, u"tag", OB_STRING},
    {GRAPHICOBJECT, u"visible", OB_BOOL},
    {classes::application, u"appname", OB_STRING},
    {classes::application, u"toolbartext", OB_BOOL},
    {classes::window, u"accessiblename", OB_STRING},
    {classes::window, u"accessibledescription", OB_STRING},
    {classes::window, u"accessiblerole", ACCESSIBLEROLE},
    {classes::window, u"x", OB_INT},
    {classes::window, u"y", OB_INT},
    {classes::menu, u"text", OB_STRING},
    {classes::menu, u"enabled", OB_BOOL},
    {classes::menu, u"checked", OB_BOOL},
    {classes::menu, u"default", OB_BOOL},
    {classes::menu, u"shortcut", OB_INT},
    {classes::menu, u"item", classes::menu, true},
};

// In the order of their slots. An event has the number of the system event that fires it, or none.
constexpr uint16_t FUNCTION = 0xFFFE;
// Goes into the prototype's event id as it stands, like a real event number. FUNCTION must differ
// from both, since it alone tells functions from events.
constexpr uint16_t EVENT = OB_NO_ID;
// The handles in these tables leave this bit free. declare_routine takes it off again before the
// type reaches the engine.
constexpr uint16_t BY_REFERENCE = 0x8000; // on an argument's type
// There is no count of arguments: the first OB_VOID ends them, and a row with three fills the
// array. A routine with four needs a larger array here and in declare_routine.
struct Routine {
    uint16_t owner;
    const char16_t* name;
    uint16_t kind;
    uint16_t return_type;
    uint16_t arguments[3] = {};
};
// Overloads are rows of their own, told apart by their argument types. Each row must give a new
// prototype, so the same name with the same arguments may not stand twice for one class.
constexpr Routine ROUTINES[] = {
    {KORVOBJECT, u"create", EVENT, OB_VOID},
    {KORVOBJECT, u"destroy", EVENT, OB_VOID},
    {KORVOBJECT, u"classname", FUNCTION, OB_STRING},
    {KORVOBJECT, u"postevent", FUNCTION, OB_BOOL, {OB_STRING}},
    {KORVOBJECT, u"postevent", FUNCTION, OB_BOOL, {OB_STRING, OB_HANDLE, OB_HANDLE}},
    {KORVOBJECT, u"postevent", FUNCTION, OB_BOOL, {OB_STRING, OB_HANDLE, OB_STRING}},
    {KORVOBJECT, u"postevent", FUNCTION, OB_BOOL, {TRIGEVENT}},
    {KORVOBJECT, u"postevent", FUNCTION, OB_BOOL, {TRIGEVENT, OB_HANDLE, OB_HANDLE}},
    {KORVOBJECT, u"postevent", FUNCTION, OB_BOOL, {TRIGEVENT, OB_HANDLE, OB_STRING}},
    {KORVOBJECT, u"triggerevent", FUNCTION, OB_INT, {OB_STRING}},
    {KORVOBJECT, u"triggerevent", FUNCTION, OB_INT, {OB_STRING, OB_HANDLE, OB_HANDLE}},
    {KORVOBJECT, u"triggerevent", FUNCTION, OB_INT, {OB_STRING, OB_HANDLE, OB_STRING}},
    {KORVOBJECT, u"triggerevent", FUNCTION, OB_INT, {TRIGEVENT}},
    {KORVOBJECT, u"triggerevent", FUNCTION, OB_INT, {TRIGEVENT, OB_HANDLE, OB_HANDLE}},
    {KORVOBJECT, u"triggerevent", FUNCTION, OB_INT, {TRIGEVENT, OB_HANDLE, OB_STRING}},
    {KORVOBJECT, u"typeof", FUNCTION, OBJECT},
    {KORVOBJECT, u"getparent", FUNCTION, KORVOBJECT},
    {KORVOBJECT, u"getcontextservice", FUNCTION, OB_INT, {OB_STRING, KORVOBJECT | BY_REFERENCE}},
    {KORVOBJECT, u"getclassdefinition", FUNCTION, CLASSDEFINITION},
    {NONVISUALOBJECT, u"constructor", 76, OB_LONG},
    {NONVISUALOBJECT, u"destructor", 168, OB_LONG},
    {GRAPHICOBJECT, u"hide", FUNCTION, OB_INT},
    {GRAPHICOBJECT, u"show", FUNCTION, OB_INT},
    {classes::application, u"close", EVENT, OB_VOID},
    {classes::application, u"idle", EVENT, OB_VOID},
    {classes::application, u"open", EVENT, OB_VOID, {OB_STRING}},
    {classes::window, u"activate", 0, OB_LONG},
    {classes::window, u"clicked", 354, OB_LONG, {OB_ULONG, OB_INT, OB_INT}},
    {classes::window, u"close", 70, OB_LONG},
    {classes::window, u"closequery", 71, OB_LONG},
    {classes::menu, u"clicked", EVENT, OB_VOID},
    {classes::menu, u"selected", EVENT, OB_VOID},
    {classes::systemfunctions, u"abs", FUNCTION, OB_DOUBLE, {OB_DOUBLE}},
    {classes::systemfunctions, u"acos", FUNCTION, OB_DOUBLE, {OB_DOUBLE}},
    {classes::systemfunctions, u"asc", FUNCTION, OB_INT, {OB_STRING}},
};

} // namespace system_types

class TypeLibrary : public BareSession {
public:
    // What the system classes have beside their names and ancestors. Without routines no class gets a virtual
    // table, without fields none an instance image.
    enum Contents : uint32_t { TYPES = 0, FIELDS = 1, ROUTINES = 2, ENUM_VALUES = 4, EVERYTHING = 7 };

    explicit TypeLibrary(uint32_t contents = EVERYTHING) : contents_(contents) {
        // 220 instead of the usual 10, since this group takes an entry for each system handle,
        // listed or not.
        OB_GROUP* group = make_group(u"_typedef", u".grp", 220);
        ctx->curr_group = nullptr; // the first group that the test makes
        // Must be set before the steps below: list_library and declare_type read the system group
        // from the context.
        ctx->sys_group = group;
        ctx->sys_group_id = group->id;
        list_library();
        // The loop stops at systemfunctions. A class with a higher index would never be declared,
        // so adding one means moving this limit.
        for (uint32_t index = 0; index <= ob_handle_index(classes::systemfunctions); ++index)
            declare_type(ob_make_handle(OB_HANDLE_SYSTEM, index));
        // Types without a row in CLASSES aren't completed: they keep their places in the numbering
        // and have neither routines nor fields.
        for (const system_types::Class& type : system_types::CLASSES)
            complete(type.handle);
    }

    ~TypeLibrary() {
        while (OB_END_HOOK* hook = ctx->end_hooks) {
            // The hook leaves the list before it runs, so the context never points to a deleted
            // one, and a hook added meanwhile is still found by the loop.
            ctx->end_hooks = hook->next;
            hook->run(ctx, hook->data);
            delete hook;
        }
        // This runs before the destructor of BareSession. The library itself is a member, so only
        // its lists are destroyed.
        for (ShrList* list : {ctx->lib_list, library_.ids, library_.directory, ctx->group_stack})
            shr_list_destroy(list);
    }

    OB_GROUP* make_group(const char16_t* name, const char16_t* extension = u".win", uint32_t types = 10) {
        OB_GROUP* group = BareSession::make_group(name);
        // Needed before any class is declared in the group, as the type table is where its handles
        // come from.
        group->types = ob_init_typedef(ctx, types, types, group->subpool);
        // A deque doesn't move its elements when it grows at the end. In a vector a short name,
        // which lies inside the string object, would move, and the pointers set below would
        // dangle.
        std::u16string& entry = entries_.emplace_back(std::u16string(name) + extension);
        OB_GROUP_SLOT* slot = ob_group_slot(ctx, group->id);
        // Group, slot and reference share one text, for example "w_main.win" for the group w_main.
        // It belongs to entries_, so nothing else may free it.
        group->entry_name = slot->entry_name = slot->reference->entry_name = entry.data();
        return group;
    }

    // A class of one of the test's groups. The one named like its group is declared to other groups.
    uint16_t declare_class(OB_GROUP* group, const char16_t* name, uint16_t ancestor,
                           uint16_t enclosing = OB_NO_CLASS) {
        const OB_TYPE_DECLARATION declaration = {name, OB_HANDLE_GROUP, OB_TYPE_CLASS, ancestor, enclosing};
        uint32_t status;
        // Goes by the same flag as the system classes: with ROUTINES the class is declared on top
        // of ancestors that have their routines, otherwise only as a type.
        const uint16_t handle = contents_ & ROUTINES
                                    ? ob_type_declare(ctx, group, &declaration, &status)
                                    : ob_type_declare_class(ctx, group, &declaration, &status);
        if (shr_names_equal(name, group->name_text())) {
            // A copy, because the call below gets its address and may change it, while the symbol
            // must still be entered for the class's own group.
            OB_GROUP* owner = group;
            const uint16_t system_class = ob_get_ancestor_system_class(ctx, &owner, handle);
            ob_add_glbsym_class(ctx, group, name, OB_GLBSYM_DECLARATION, 0, group->id, handle, system_class);
        }
        return handle;
    }

    // The handle under which `group` knows a class of another group, as after the first use of the reference.
    uint16_t refer_to(OB_GROUP* group, OB_GROUP* other, uint16_t handle) {
        const char16_t* name = ob_class_name(ctx, other->id, handle);
        uint32_t status;
        const uint16_t reference = ob_add_external_class_ref(ctx, name, group, other->id, handle, 2, &status);
        // The entry's value is the index of the reference among the group's global symbols.
        const OB_LOOKUP_ENTRY* entry = ob_class_table_entry(group, reference);
        // Marks the reference as found already. A search by name goes through the library list,
        // and that doesn't hold the test's groups.
        ob_glbsym_entry(group->globals, static_cast<uint32_t>(entry->node.value))->flags |=
            OB_GLBSYM_RESOLVED;
        return reference;
    }

private:
    void list_library() {
        const auto make_list = [this] {
            return shr_list_create(ctx->heap, ctx->table_subpool);
        };
        library_ = {1, library_name_, make_list(), make_list(), false};
        // The id is stored plus one, so that a group with the id 0 doesn't become a null pointer
        // in the list.
        std::ignore = shr_list_add(library_.ids, reinterpret_cast<void*>(uintptr_t{ctx->sys_group_id} + 1));
        ctx->lib_list = make_list();
        // The list holds the address of a member, so this object must stay where it is as long as
        // the session uses the list.
        std::ignore = shr_list_add(ctx->lib_list, &library_);
    }

    // Every type comes to stand before the first one is completed, since routines name later ones.
    void declare_type(uint16_t handle) {
        // Must live until the end of the function, because the declaration points into it. The
        // handle 0x40D4, which has no row, would give "type_16596".
        const std::u16string dummy = shr_format(u"type_%u", uint32_t{handle});
        // The enumerations are the handles below korvobject; complete divides them in the same
        // way.
        const bool is_enum = handle < system_types::KORVOBJECT;
        OB_TYPE_DECLARATION declaration = {dummy.c_str(), OB_HANDLE_SYSTEM,
                                           is_enum ? OB_TYPE_ENUM : OB_TYPE_CLASS};
        // A row replaces the made-up name and also enters a global symbol. Types without a row get
        // no symbol.
        for (const system_types::Class& type : system_types::CLASSES) {
            if (type.handle == handle) {
                declaration.name = type.name;
                declaration.ancestor = type.ancestor;
                declaration.automatic = handle == classes::structure;
                // The handle is given twice: as the class, and as its system class, which for a
                // system class is itself.
                ob_add_glbsym_class(ctx, ctx->sys_group, type.name, OB_GLBSYM_DECLARATION, 0,
                                    ctx->sys_group_id, handle, handle);
            }
        }
        uint32_t status;
        // Fails when the numbering has slipped. ASSERT_EQ returns from the function, so it may
        // stand in this void helper but not in the constructor, which goes on with the next handle
        // after a failure.
        ASSERT_EQ(ob_type_declare_class(ctx, ctx->sys_group, &declaration, &status), handle);
    }

    // Does nothing to a class when only TYPES was asked for. Otherwise the order is fixed: start
    // the declaration, add routines and close them, add fields, and build the image last.
    void complete(uint16_t handle) {
        if (handle < system_types::KORVOBJECT) {
            if (contents_ & ENUM_VALUES)
                declare_enum_values(handle);
            return;
        }
        if (contents_ & (FIELDS | ROUTINES))
            ob_type_init_process(ctx, ctx->sys_group, handle, false);
        if (contents_ & ROUTINES) {
            for (const system_types::Routine& routine : system_types::ROUTINES) {
                if (routine.owner == handle)
                    declare_routine(routine);
            }
            // Outside the loop, so it also runs for a class without rows of its own, such as
            // structure.
            ob_type_decl_process(ctx, ctx->sys_group, handle);
        }
        if (contents_ & FIELDS) {
            for (const system_types::Field& field : system_types::FIELDS) {
                if (field.owner == handle)
                    declare_field(field);
            }
            // Comes after all fields, since the image is laid out from them. 0 means that it was
            // built.
            ASSERT_EQ(ob_build_instance_image(ctx, ctx->sys_group, handle), 0u);
        }
    }

    // The same frame as for a class: start, add the values, close. The true in the first call is
    // what sets an enumeration apart from a class there.
    void declare_enum_values(uint16_t handle) {
        ob_type_init_process(ctx, ctx->sys_group, handle, true);
        for (const system_types::EnumValue& value : system_types::ENUM_VALUES) {
            if (value.handle == handle)
                ob_enum_entry_decl(ctx, ctx->sys_group, handle, value.name, true, value.value);
        }
        ob_enum_decl_process(ctx, ctx->sys_group, handle);
    }

    void declare_field(const system_types::Field& field) {
        // The bounds 0 and 0 stand for an array without bounds. Only menu's item uses them.
        const OB_ARRAYDEF unbounded = {0, 0};
        OB_FIELD_DECLARATION declaration = {field.name, 0, 0, field.type};
        declaration.flags = OB_DEFINED | ot_type_node_flags(ctx, ob_class_key(ctx->sys_group_id, field.type));
        if (field.array) {
            declaration.flags |= OB_IS_ARRAY;
            declaration.array = &unbounded;
        }
        uint32_t has_value;
        uint32_t status;
        ASSERT_NE(ob_type_field_decl(ctx, ctx->sys_group, field.owner, &declaration, &has_value, &status),
                  OB_NO_ID);
    }

    // A function is bound by its prototype; an event has no script.
    void declare_routine(const system_types::Routine& routine) {
        // As many places as Routine has for arguments, so the loop can't run past the end.
        OB_ARGUMENT arguments[3] = {};
        OB_PROTO_DECLARATION declaration;
        declaration.name = routine.name;
        declaration.return_type = routine.return_type;
        declaration.arguments = arguments;
        for (const uint16_t type : routine.arguments) {
            if (type == OB_VOID)
                break;
            const OB_PASSING passing = type & system_types::BY_REFERENCE ? OB_BY_REFERENCE : OB_BY_VALUE;
            // getcontextservice gives two entries: a string by value, and a korvobject by
            // reference with the 0x8000 taken off its type.
            arguments[declaration.argument_count++] = {
                OB_NO_CONST, 0, static_cast<uint16_t>(type & ~system_types::BY_REFERENCE),
                static_cast<uint16_t>(passing << 1)};
        }
        declaration.event = routine.kind != system_types::FUNCTION;
        // A function names a library to be bound to, an event the number that fires it. The
        // constructor of nonvisualobject, for instance, gets the event id 76.
        if (declaration.event) {
            declaration.event_id = routine.kind;
        } else {
            declaration.kind = OB_ROUTINE_SYSTEM_DLL;
            declaration.library = u"kxvm126.dll";
        }
        uint32_t status;
        const uint32_t prototype =
            ob_type_proto_decl(ctx, ctx->sys_group, routine.owner, &declaration, &status);
        // Another status would mean that the class has this prototype already, and the ids below
        // would then go to the wrong one.
        ASSERT_EQ(status, OB_PROTO_NEW);

        OB_ROUTINE_DECLARATION name = {};
        name.name = routine.name;
        name.kind = declaration.event;
        name.prototype = static_cast<uint16_t>(prototype);
        // A copy again, since ob_get_class_entry gets its address and the context's own pointer
        // must stay as it is.
        OB_GROUP* group = ctx->sys_group;
        const uint32_t module = ob_rout_declare(ctx, group, ob_get_class_entry(ctx, &group, routine.owner),
                                                &name, nullptr, &status);
        // The id exists only after the routine is declared, so it is added to the prototype
        // afterwards. Unlike ScriptClass::declare, this asks for no place in the routine list.
        ob_update_proto_mod_id(ctx, prototype, static_cast<uint16_t>(module));
    }

    const uint32_t contents_;
    std::deque<std::u16string> entries_; // the groups' names in their library
    // Eleven characters and the terminator fill it exactly, so a longer name needs a larger array.
    // The prototypes of the system functions name the same library.
    char16_t library_name_[12] = u"kxvm126.dll";
    OB_LIBRARY library_ = {};
};
