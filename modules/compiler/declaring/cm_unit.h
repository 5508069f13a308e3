// The group being compiled, and what it sees of the engine's classes: types, fields, variables and routines
// found by name. Asking for the group's own number of something foreign makes the reference.
#pragma once

#include "classes/calls/obsearch.h"
#include "classes/types/obclass.h"
#include "compiler/checking/cm_type.h"

#include <map>
#include <span>

namespace cm {

// A field, or a variable of a group.
struct Member {
    Type type;
    uint32_t number = 0; // of the field in an instance, or of the variable in its group
    std::optional<Constant> constant;
    bool readable = true;
    bool writable = true;
    OB_GROUP* group = nullptr; // that declares it
    bool indirect = false;
    std::vector<Text> accessors; // by Accessor; empty ones are missing
    Text declaration;            // of a cursor or procedure, in SQL
};
enum Accessor { SETTER, GETTER, ELEMENT_GETTER, LOWER_BOUND, UPPER_BOUND, ACCESSORS };

class Unit {
public:
    Unit(COB_THIS* ctx, OB_GROUP* group, Errors& errors, bool declarations_only)
        : ctx(ctx), group(group), errors(errors), declarations_only(declarations_only) {}

    // --- Types ---

    Type type_of(OB_GROUP* seen_from, uint16_t code); // void for a class that isn't there
    Type system_class(uint16_t handle) { return type_of(ctx->sys_group, handle); }
    Type throwable() { return *find_type(u"throwable"); }
    std::optional<Type> find_type(const Text& name);
    uint16_t code_of(const Type& type);        // in this group
    uint16_t flags_of(const Type& type) const; // of a cell declared with it
    Text name_of(const Type& type) const;
    static OB_TYPE_DESCRIPT* descriptor(const Type& type);

    std::optional<Type> ancestor_of(const Type& type);
    std::optional<Type> enclosing_of(const Type& type);
    bool descends(const Type& type, const Type& ancestor) const; // or is that class; arrays by their elements
    OB_RELATION relation(const Type& caller, const Type& type);

    // --- Values ---

    std::optional<Member> find_field(const Type& type, const Text& name, OB_RELATION relation);
    std::optional<std::vector<Type>> field_types(const Type& type); // of a structure that inherits none
    std::optional<Member> find_own_variable(const Text& name);      // shared or global
    std::optional<Member> find_global_variable(const Text& name);
    std::optional<Type> type_of_local(const LookSymTable& variables, uint32_t id); // of a compiled routine
    uint16_t global_reference(const Text& name, const Type& type);
    std::optional<std::pair<Type, int64_t>> find_enum_value(const Text& name);
    std::optional<int64_t> enum_value_in(const Type& type, const Text& name) const;

    // --- Routines ---

    struct Search {
        std::optional<Prototype> found;
        uint32_t status = OB_NAME_UNKNOWN;
    };
    Search find_routine(const Type& type, const Text& name, bool event, OB_RELATION relation,
                        std::span<const OB_ACTUAL> arguments);
    std::vector<Prototype> routines_named(const Type& type,
                                          const Text& name); // events too; the class's own first
    std::optional<Prototype> find_event(const Type& type, const Text& name);
    std::optional<Type> find_function_class(const Text& name); // of a global function
    // The id under which the class's table of routine names leads to a function that needs no instance.
    uint16_t function_reference(const Type& caller, const Prototype& function);

    uint32_t next_cursor_number() { return ++cursors_; }

    // --- Names whose declaration had a mistake ---

    void doubt(const Text& name) { doubtful_.insert(name); }
    bool is_doubtful(const Text& name) const { return doubtful_.contains(name); }

    // A partial group is there for others to be compiled against: only a mistake in a class's own line fails
    // it.
    Errors& member_errors() { return declarations_only ? overlooked_ : errors; }

    COB_THIS* const ctx;
    OB_GROUP* const group;
    Errors& errors;
    const bool declarations_only; // the classes that it names may not be compiled yet

private:
    uint16_t find_handle(const Text& name);
    uint16_t find_inherited_handle(const Text& name);
    std::optional<Member> describe(OB_GROUP* owner, const LookSymTable& table, uint32_t id, Type type);
    Prototype describe(OB_GROUP* owner, uint16_t handle, const OB_PROTOTYPE& prototype);
    const void* data_of(OB_GROUP* owner, const OBDATA& cell) const;
    Constant constant_in(OB_GROUP* owner, const OBDATA& cell, const Type& type) const;

    std::map<Text, std::optional<Type>> types_;
    std::map<std::pair<OB_GROUP*, uint16_t>, uint16_t> handles_; // of foreign classes
    std::vector<OB_GROUP*> enumerating_groups_;                  // foreign ones whose enumerations were met
    std::map<Text, std::optional<Member>> globals_;
    std::map<Text, std::optional<Type>> function_classes_;
    std::set<Text> doubtful_;
    Errors overlooked_;
    uint32_t cursors_ = 0;
};

// The stored form of a type's bounds.
class ArrayDefinition {
public:
    ArrayDefinition(const Unit& unit, const Type& type);
    const OB_ARRAYDEF* get() const { return reinterpret_cast<const OB_ARRAYDEF*>(words_.data()); }
    uint32_t size() const { return static_cast<uint32_t>(words_.size() * sizeof words_[0]); }

private:
    std::vector<uint32_t> words_;
};

// A new variable of a routine or of the group: its id.
uint32_t declare_cell(Unit& unit, LookSymTable* table, const Text& name, Position at, const Type& type,
                      uint16_t more_flags, uint16_t declaration);
void declare_blob_length(OBDATA& cell, const Type& type);
// The out-of-line data of a constant, put into a pool: its offset.
uint32_t store_constant(Unit& unit, OB_CONPOOL* pool, const Constant& constant);
// Their references in the group's pool; that of no words is OB_NO_CONST.
uint32_t store_in_group(Unit& unit, OB_CONST_KIND kind, const void* data, size_t count, size_t size);
uint32_t store_in_group(Unit& unit, const Text& text);
uint32_t store_in_group(Unit& unit, std::span<const uint16_t> words);

} // namespace cm
