/*
 * Fills a group with the system's enumerations and classes in two passes. The first declares the
 * bare types in the order of their handles and notes each handle by name; the second adds fields
 * and routines, whose types are looked up among those names. Handles and slots are given out by
 * the order of declaration, while the tables state fixed numbers, so both are compared and a
 * difference throws. Routines bound to a body also get their p-code here.
 */
#include "typegroup.h"

#include "body.h"
#include "classes/routines/obproto.h"
#include "classes/routines/obroutlist.h"
#include "classes/types/obenum.h"
#include "classes/types/obfield.h"
#include "classes/types/obtype.h"
#include "core/context/obcurent.h"
#include "core/context/obroutine.h"
#include "core/symbols/obconst.h"
#include "core/symbols/obglbsym.h"
#include "core/symbols/obsymtab.h"
#include "engine/calls/rtargs.h"
#include "host/events/fnevent.h"
#include "numbers/classes.h"

#include <map>

namespace {

// For slots of the kind "hidden"; the others get 0.
constexpr uint32_t SYSTEM_ACCESS = 3;
constexpr OB_ARRAYDEF UNBOUNDED = {0, 0};

// The word is a built-in type or the handle of a declared one. Being an array is kept apart, as it
// goes into flags and array definitions.
struct Type {
    uint16_t word;
    bool array;
};

// The name is empty for a variable list.
struct Parameter {
    std::u16string name;
    Type type;
    OB_PASSING passing;
};

// No source can spell a name that begins with U+0001, and listings of fields leave it out.
std::u16string stored_name(const FieldRow& field) {
    const bool internal = field.name.starts_with(u"__") || field.name.starts_with(u"init_");
    return internal ? u'\1' + field.name : field.name;
}

class TypeGroup {
public:
    TypeGroup(COB_THIS* ctx, OB_GROUP* group) : ctx_(ctx), group_(group) {}

    // Every type stands before the first one gets its members, which name later ones.
    void declare(const Definition& definition) {
        // One enumeration has a row for each value, all with the same handle. The pointers lead
        // into the definition, which outlives this call.
        std::map<uint16_t, std::vector<const EnumRow*>> enumerations;
        for (const EnumRow& value : definition.enum_values)
            enumerations[value.handle].push_back(&value);

        auto next_class = definition.classes.begin();
        const size_t count = enumerations.size() + definition.classes.size();
        // The next type declared gets the next handle, so this walks the handles from index 0.
        // Where an enumeration owns the handle it is declared, and a gap takes the next class of
        // the table. With enumerations at 0 and 2 and the classes A and B, the order is
        // enumeration, A, enumeration, B. The handles of enumerations have to lie below count, or
        // the classes would run out.
        for (uint32_t index = 0; index < count; ++index) {
            const auto values = enumerations.find(ob_make_handle(OB_HANDLE_SYSTEM, index));
            if (values != enumerations.end())
                declare_enumeration(values->first, values->second);
            else
                declare_class(*next_class++);
        }
        for (const ClassRow& row : definition.classes)
            declare_members(row);
    }

private:
    // --- Types ---------------------------------------------------------------------------------------------

    void declare_type(uint16_t handle, const OB_TYPE_DECLARATION& declaration) {
        uint32_t status;
        // A wrong order in the tables shows here, before anything refers to the handle.
        require(ob_type_declare_class(ctx_, group_, &declaration, &status) == handle, "wrong handle for",
                declaration.name);
        const uint32_t symbol = ob_add_glbsym_class(ctx_, group_, declaration.name, OB_GLBSYM_DECLARATION, 0,
                                                    group_->id, handle, handle);
        require(symbol != OB_NO_ID, "no global symbol for", declaration.name);
        // From here on, type_named and descendants can find the type.
        handles_[declaration.name] = handle;
    }

    // Values can be added only between the init and the closing process call. The name is taken
    // from the first row, as the rows of one handle share it.
    void declare_enumeration(uint16_t handle, const std::vector<const EnumRow*>& values) {
        declare_type(handle, {values.front()->type.c_str(), OB_HANDLE_SYSTEM, OB_TYPE_ENUM});
        ob_type_init_process(ctx_, group_, handle, true);
        for (const EnumRow* value : values) {
            require(ob_enum_entry_decl(ctx_, group_, handle, value->name.c_str(), true,
                                       static_cast<uint16_t>(value->number)),
                    "can't declare the value", value->name);
        }
        ob_enum_decl_process(ctx_, group_, handle);
    }

    void declare_class(const ClassRow& row) {
        OB_TYPE_DECLARATION declaration = {row.name.c_str(), OB_HANDLE_SYSTEM, OB_TYPE_CLASS};
        // An ancestor has to be declared earlier, thus have a lower handle than its descendants;
        // otherwise at() throws.
        declaration.ancestor = row.ancestor == NONE ? OB_NO_CLASS : handles_.at(row.ancestor);
        declaration.automatic = row.handle == classes::structure;
        declare_type(row.handle, declaration);
    }

    // "string[]" gives the word of string with array set. Built-in names are tried first, so they
    // win over a declared type of the same name, and a name known to neither throws.
    Type type_named(std::u16string name) const {
        if (name == u"none")
            return {OB_VOID, false};
        const bool array = name.ends_with(u"[]");
        name.resize(name.size() - (array ? 2 : 0));
        const uint16_t built_in = ot_type_srch(name.c_str());
        return {built_in != OB_NO_ID ? built_in : handles_.at(name), array};
    }

    // Asks the group for the type's kind, so the type has to be declared already.
    uint16_t flags_of(Type type) const {
        const uint16_t flags = OB_DEFINED | ot_type_node_flags(ctx_, ob_class_key(group_->id, type.word));
        return type.array ? flags | OB_IS_ARRAY : flags;
    }

    // Fields come before routines, and the instance image is built once the declarations are
    // closed, since it is made from them.
    void declare_members(const ClassRow& row) {
        ob_type_init_process(ctx_, group_, row.handle, false);
        for (const FieldRow& field : row.fields)
            declare_field(row.handle, field);
        for (const SlotRow& slot : row.slots)
            declare_routine(row, slot);
        ob_type_decl_process(ctx_, group_, row.handle);
        require(ob_build_instance_image(ctx_, group_, row.handle) == 0, "no instance image for", row.name);

        const OB_TYPE_DESCRIPT* type = ob_declared_descriptor(group_, row.handle);
        // Comes before the loop, which indexes the prototypes by the rows.
        require(type->class_decl->prototypes == row.slots.size(), "prototypes got lost in", row.name);
        for (size_t i = 0; i < row.slots.size(); ++i)
            require(type->prototypes[i].vtable_id == row.slots[i].number, "wrong slot for",
                    row.name + u'.' + row.slots[i].name);
    }

    // --- Fields --------------------------------------------------------------------------------------------

    void declare_field(uint16_t owner, const FieldRow& row) {
        const Type type = type_named(row.type);
        const std::u16string name = stored_name(row);
        // The declaration borrows the name and the array definition, hence the local string and
        // the address of a constant.
        const OB_FIELD_DECLARATION declaration = {name.c_str(), flags_of(type),
                                                  row.stored ? uint16_t{0} : OB_FIELD_INDIRECT, type.word,
                                                  type.array ? &UNBOUNDED : nullptr};
        uint32_t has_value;
        uint32_t status;
        const uint32_t id = ob_type_field_decl(ctx_, group_, owner, &declaration, &has_value, &status);
        require(id != OB_NO_ID, "can't declare the field", row.name);
        // The last column has two meanings: the functions of a property, or the initial value of a
        // stored field.
        if (!row.stored)
            name_functions(owner, id, row.initial);
        else if (row.initial != NONE)
            set_initial_value(owner, id, type, row.initial);
    }

    // "of_get/-" makes two records, the second without a function. Position tells the functions
    // apart, so a missing one needs its dash. The names go into the pool of the field's own symbol
    // table, not into the group's.
    void name_functions(uint16_t owner, uint32_t field, const std::u16string& names) {
        OB_CONPOOL* pool = ob_get_field_symtab(ctx_, group_, owner)->pool;
        std::vector<OB_INDIRECT_FUNCTION> records;
        for (const std::u16string& name : split(names, u"/"))
            records.push_back(
                {name == NONE ? OB_NO_CONST : ob_add_const_text(ctx_, pool, name.c_str()), 0, {}});
        ob_field_decl_indattr_funcs(ctx_, group_, owner, field, records.data(),
                                    static_cast<uint32_t>(records.size()));
    }

    void set_initial_value(uint16_t owner, uint32_t field, Type type, const std::u16string& text) {
        if (type.word == OB_STRING) {
            // A string's cell holds a reference into the group's pool, marked as such by
            // OB_GROUP_CONST.
            const uint32_t constant = ob_add_const_text(ctx_, group_->pool, text.c_str()) | OB_GROUP_CONST;
            ob_set_field_init_value(ctx_, group_, owner, field, constant);
            return;
        }
        OBDATA* cell = ob_get_field_init_value(ctx_, group_, owner, field);
        // Only values that fit into the cell itself can be written below; types that keep theirs
        // elsewhere are refused.
        require(!ot_type_loc(cell), "no initial values for the type of", text);
        // For a boolean, any text but "true" means false. Numbers keep their bits: "-1" is stored
        // as 0xFFFFFFFF.
        cell->value = type.word == OB_BOOL ? text == u"true" : static_cast<uint32_t>(to_number(text));
    }

    // --- Routines ------------------------------------------------------------------------------------------

    std::vector<Parameter> parameters_of(const SlotRow& slot) const {
        std::vector<Parameter> parameters;
        if (slot.arguments == NONE)
            return parameters;
        for (const std::u16string& argument : split(slot.arguments, u", ")) {
            const std::vector<std::u16string> words = split(argument, u" ");
            // Tested first, since this is a single word and the other branches read a second or
            // third.
            if (argument == u"...")
                parameters.push_back({u"", {OB_VOID, false}, OB_VARIABLE_LIST});
            else if (words.size() == 2)
                parameters.push_back({words[1], type_named(words[0]), OB_BY_VALUE});
            else
                parameters.push_back(
                    {words[2], type_named(words[1]), words[0] == u"ref" ? OB_BY_REFERENCE : OB_READ_ONLY});
        }
        return parameters;
    }

    OB_ARGUMENT argument_for(const Parameter& parameter) {
        OB_CONPOOL* pool = group_->types->pool;
        // The last member packs the passing above the array bit: a passing of 1 for an array gives
        // 1 << 1 | 1 = 3.
        OB_ARGUMENT argument = {OB_NO_CONST, 0, parameter.type.word,
                                static_cast<uint16_t>(parameter.passing << 1 | parameter.type.array)};
        if (!parameter.name.empty())
            argument.name = ob_add_const_text(ctx_, pool, parameter.name.c_str());
        if (parameter.type.array) {
            // Describes the elements, so their flags are asked for without the array bit.
            const OB_ARRAYDEF array = {0, flags_of({parameter.type.word, false})};
            argument.arraydef = ob_add_const_data(ctx_, pool, &array, OB_CONST_ARRAYDEF, 1, sizeof array);
        }
        return argument;
    }

    uint32_t declare_prototype(uint16_t owner, const SlotRow& slot,
                               const std::vector<Parameter>& parameters) {
        // The declaration below only points at these, so the vector has to be complete before
        // data() is taken and live until the prototype is declared.
        std::vector<OB_ARGUMENT> arguments;
        for (const Parameter& parameter : parameters)
            arguments.push_back(argument_for(parameter));
        OB_PROTO_DECLARATION declaration = {slot.name.c_str()};
        declaration.event = slot.kind == u"event";
        declaration.access = slot.kind == u"hidden" ? SYSTEM_ACCESS : 0;
        declaration.return_type = type_named(slot.result).word;
        declaration.arguments = arguments.data();
        declaration.argument_count = static_cast<uint32_t>(arguments.size());
        if (slot.event != NONE) {
            const uint32_t event = FN_SysEvtSrch(slot.event.c_str());
            require(event != FN_NO_EVENT, "unknown system event", slot.event);
            declaration.event_id = static_cast<uint16_t>(event);
        }
        // Just for these two bindings is served_by the name of a function in a library; for "body"
        // it holds the form that assemble_body reads.
        if (slot.binding == u"engine" || slot.binding == u"rowboard") {
            declaration.kind = OB_ROUTINE_SYSTEM_DLL;
            declaration.library = slot.binding == u"engine" ? u"kxvm126.dll" : u"kxrbe126.dll";
            declaration.alias = slot.served_by.c_str();
        }
        uint32_t status;
        const uint32_t index = ob_type_proto_decl(ctx_, group_, owner, &declaration, &status);
        // Anything but a new prototype is an error: a repeated one would leave the later slots
        // with wrong numbers.
        require(status == OB_PROTO_NEW, "can't declare the prototype", slot.name);
        return index;
    }

    // Declares prototype and routine and ties them together by the ids that the calls return.
    // Slots without a body are done then; the others also get variables and p-code.
    void declare_routine(const ClassRow& owner, const SlotRow& slot) {
        const std::vector<Parameter> parameters = parameters_of(slot);
        const uint32_t prototype = declare_prototype(owner.handle, slot, parameters);

        OB_ROUTINE_DECLARATION declaration = {};
        declaration.name = slot.name.c_str();
        declaration.kind = declaration.list_flag = slot.kind == u"event";
        declaration.prototype = static_cast<uint16_t>(prototype);
        OB_TYPE_DESCRIPT* type = ob_declared_descriptor(group_, owner.handle);
        const bool has_body = slot.binding == u"body";
        uint16_t index;
        uint32_t error;
        // The index is asked for only if there is a body, and is set only then.
        const uint32_t id =
            ob_rout_declare(ctx_, group_, type, &declaration, has_body ? &index : nullptr, &error);
        require(id != OB_NO_ID, "can't declare the routine", slot.name);
        ob_update_proto_mod_id(ctx_, prototype, static_cast<uint16_t>(id));
        if (!has_body)
            return;

        ob_update_proto_rout_id(ctx_, prototype, index);
        // The calls that declare, store and close the variables are given no routine, so the
        // current one has to be set before them.
        OB_ROUTINE_ENTRY* routine = ctx_->curr_routine = ob_fetch_routine(type, index, nullptr);
        // In the order of the parameters, which makes the first one variable 0, where a setter's
        // body looks for its value.
        for (const Parameter& parameter : parameters)
            ob_local_var_declare(ctx_, group_, parameter.name.c_str(), flags_of(parameter.type), 0,
                                 parameter.type.word, &error);
        assemble_body(ctx_, group_, owner, slot, routine);
        // After the body is assembled and before the routine is closed, while it still is the
        // current one.
        require(ob_convert_vars_to_const(ctx_, group_), "can't store the variables of", slot.name);
        ob_close_routine(ctx_);
    }

    COB_THIS* ctx_;
    OB_GROUP* group_;
    // Filled by the first pass and read by both: for ancestors, then for the types of fields,
    // arguments and results.
    std::map<std::u16string, uint16_t> handles_;
};

} // namespace

void declare_system_types(COB_THIS* ctx, OB_GROUP* group, const Definition& definition) {
    TypeGroup(ctx, group).declare(definition);
}
