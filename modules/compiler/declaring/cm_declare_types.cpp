// Classes and enumerations, and how they descend from and lie in each other.
#include "classes/types/obancest.h"
#include "classes/types/obenum.h"
#include "classes/types/obtype.h"
#include "compiler/checking/cm_checker.h"
#include "compiler/declaring/cm_declare.h"
#include "compiler/syntax/cm_scanner.h"
#include "core/symbols/obglbsym.h"
#include "engine/calls/rtargs.h"
#include "groups/building/obcompiler.h"
#include "numbers/classes.h"

#include <map>
#include <set>

namespace cm {
namespace {

// Bounds how deep relate() and related_class() call each other. Steps to an ancestor and to an
// enclosing class count alike. The class the descent starts with has generation 0, so 100 still
// passes and 101 is refused.
constexpr uint32_t MAX_GENERATIONS = 100; // within one entry

// Works in passes: each class gets its handle, then its relations, then the entry's global type
// gets its symbol, and last the ancestors are marked. own_ keeps how far each class has come.
// ordered_ receives a class when it is finished, so ancestors and enclosing classes of this entry
// stand before those that need them.
class TypeDeclarer {
public:
    TypeDeclarer(Unit& unit, const Source& source) : unit_(unit), source_(source) {}

    std::vector<DeclaredClass> declare() {
        // All get their handles first, so that these don't depend on what the ancestors bring along.
        bool complete = true;
        // The attempt runs for each class even after a failure, so that all the bad names are told
        // at once.
        for (const ClassSource& type : source_.classes)
            complete &= unit_.errors.attempt([&] { declare_name(type); });
        // Here the first failure ends the work. A class that failed stays in the state Relating,
        // and reaching it again would be told as a cycle.
        for (const ClassSource& type : source_.classes)
            complete = complete && unit_.errors.attempt([&] { relate(type, 0); });
        if (!complete || !unit_.errors.attempt([&] { declare_main_class(); }))
            return {};
        // A class may be the ancestor of both the global type and a nested one. The round for the
        // global type comes first so that its mark is the one that stays.
        for (const bool global : {true, false}) { // the first mark of a class stays
            for (const DeclaredClass& declared : ordered_) {
                if (declared.source->global == global && declared.type.is_object())
                    mark_as_ancestor(Unit::descriptor(declared.type)->class_decl->ancestor, global);
            }
        }
        // A missing definition is reported without failing, so each one is told and the classes
        // are returned all the same.
        for (const TypeName& announced : source_.announced) {
            if (!own_.contains(announced.name))
                unit_.errors.report(Fault::Declaration, announced.at, u"expected a definition of '",
                                    announced.name, u"' below");
        }
        return std::move(ordered_);
    }

private:
    struct Own {
        const ClassSource* source;
        // Relating lasts while relate() is at work on the class or on what it depends on. To meet
        // that state again means that the class leads back to itself.
        enum { Named, Relating, Related } state = Named;
    };

    // A class comes here twice: from declare_name() without relations and from relate() with them.
    // An enumeration comes only the first time.
    uint16_t declare(const ClassSource& type, uint16_t ancestor, uint16_t enclosing) {
        const OB_TYPE_DECLARATION declaration = {
            type.name.c_str(), OB_HANDLE_GROUP, type.enumerated ? OB_TYPE_ENUM : OB_TYPE_CLASS,
            ancestor,          enclosing,       type.automatic};
        uint32_t status;
        const uint16_t handle = ob_type_declare_class(unit_.ctx, unit_.group, &declaration, &status);
        if (handle == OB_NO_CLASS)
            fail(Fault::Limit, type.at, u"there is no room for the type '", type.name, u"'");
        return handle;
    }

    void declare_name(const ClassSource& type) {
        if (type.invalid)
            fail_silently();
        // Only names of built-in value types are refused at once; a name found beyond them is let
        // through. emplace() keeps the first of two classes with one name and so reveals the
        // second.
        if (ot_type_srch(type.name.c_str()) < OB_VALUE_TYPES || !own_.emplace(type.name, Own{&type}).second)
            fail(Fault::Declaration, type.at, u"there is a type '", type.name, u"' already");
        declare(type, OB_NO_CLASS, OB_NO_CLASS);
    }

    // Relates a class of this entry before it returns it, so the caller can build on a finished
    // ancestor or enclosing class wherever that stands in the source.
    Type related_class(const TypeName& name, uint32_t generation) {
        const std::optional<Type> type = unit_.find_type(name.name);
        if (!type || !type->is_object())
            fail_unknown(name.name, name.at, u"expected a class, found '", name.name, u"'");
        const auto own = own_.find(unit_.name_of(*type)); // It may have been named as "outer`inner".
        // The group is compared too, since a class of another group may have the same name as one
        // of this entry.
        if (type->group == unit_.group && own != own_.end())
            relate(*own->second.source, generation + 1);
        return *type;
    }

    // Finds cycles through entries that can't be resolved yet. With a -> b noted before, b from a
    // adds b -> a; the walk goes from b to a, finds b as its ancestor and fails.
    void refuse_cycle_of_entries(const ClassSource& type) {
        auto& missing = ob_compiler(unit_.ctx)->missing_ancestors;
        // What an earlier attempt noted goes first, since emplace() would keep the old ancestor.
        missing.erase(type.name);
        if (own_.contains(type.ancestor.name) || unit_.find_type(type.ancestor.name))
            return;
        auto link = missing.emplace(type.name, type.ancestor.name).first;
        // The count of steps ends a walk that runs into a cycle without this type, as c -> a -> b
        // -> a would. Links that led to a failure stay in the map, so such cycles occur.
        for (size_t steps = 0; steps < missing.size() && link != missing.end(); ++steps) {
            if (link->second == type.name)
                fail(Fault::Declaration, type.ancestor.at, u"'", type.name,
                     u"' can't descend from itself, as it does through '", type.ancestor.name, u"'");
            link = missing.find(link->second);
        }
    }

    void relate(const ClassSource& type, uint32_t generation) {
        Own& own = own_.at(type.name);
        if (own.state == Own::Related)
            return;
        if (std::exchange(own.state, Own::Relating) == Own::Relating)
            fail(Fault::Declaration, type.at, u"'", type.name,
                 u"' can't descend from itself or lie within itself");
        if (generation > MAX_GENERATIONS)
            fail(Fault::Limit, type.at, u"expected at most ", MAX_GENERATIONS, u" generations of classes");
        if (type.enumerated) {
            declare_values(type);
        } else {
            const Type outer =
                type.enclosing ? related_class(*type.enclosing, generation) : Type{OB_NO_CLASS};
            // The handle of the enclosing class is passed on as it is, not through code_of() like
            // that of the ancestor, so it has to belong to this group.
            if (outer.group && outer.group != unit_.group)
                fail(Fault::Declaration, type.enclosing->at,
                     u"expected a class of this entry after 'within'");
            // This has to precede the search for the ancestor, which fails when there is none yet
            // and would leave the link unnoted.
            if (type.global)
                refuse_cycle_of_entries(type);
            declare(type, unit_.code_of(related_class(type.ancestor, generation)), outer.code);
        }
        own.state = Own::Related;
        // The type is looked up again now that its relations are declared. The entry points into
        // source.classes, which must therefore not be moved while the result is in use.
        ordered_.push_back({&type, *unit_.find_type(type.name), {}});
    }

    // Builders order the groups by these marks.
    void mark_as_ancestor(uint16_t handle, bool of_main_class) {
        const OB_LOOKUP_ENTRY* entry =
            ob_handle_kind(handle) == OB_HANDLE_GROUP ? ob_class_table_entry(unit_.group, handle) : nullptr;
        // Only an ancestor from another group has an external entry, whose value is the index of
        // its symbol among the globals.
        if (entry && (entry->node.flags & OB_ENTRY_KIND) == OB_ENTRY_EXTERNAL)
            ob_glbsym_update_access(unit_.ctx, unit_.group->globals, static_cast<uint16_t>(entry->node.value),
                                    0, of_main_class);
    }

    // All enumerations of an entry keep their values in one table.
    void require_room(const EnumValue& value) {
        const OB_LOOKUP* table = unit_.group->types->enum_values.lookup;
        if (!table || table->used < OB_LOOKUP_MAX_STORED)
            return;
        // The flag serves all enumerations of the entry, so the limit is told once and later
        // values fail silently.
        if (std::exchange(is_full_, true))
            fail_silently();
        fail(Fault::Limit, value.at, u"expected at most ", OB_LOOKUP_MAX_STORED, u" enumerated values");
    }

    // A value without a number has that of its place, or the next that no other value has.
    void declare_values(const ClassSource& type) {
        // Explicit numbers are gathered first, so that a value without one can avoid even those
        // that come later. For a, b = 0, c, the 0 is taken: a moves from 0 to 1, b keeps 0 and c
        // gets 2 by its place.
        const uint16_t handle = unit_.find_type(type.name)->code;
        Checker checker(unit_, {}, nullptr);
        ob_type_init_process(unit_.ctx, unit_.group, handle, true);
        std::map<const EnumValue*, int32_t> given;
        std::set<int32_t> used;
        bool all_known = true;
        for (const EnumValue& value : type.values) {
            all_known &= !value.number || unit_.member_errors().attempt([&] {
                given[&value] = checker.whole_constant(*value.number, INT16_MIN, INT16_MAX);
                // Two values may give the same number explicitly; the set only matters to those
                // that get theirs from the search.
                used.insert(given[&value]);
            });
        }
        int32_t place = 0;
        std::set<Text> names;
        for (const EnumValue& value : type.values) {
            int32_t number = place++;
            // The place has been counted already, so a skipped value doesn't shift the others.
            // After one bad number no value without a number is declared, as it might take the
            // number that was meant.
            if (value.number ? !given.contains(&value) : !all_known)
                continue;
            unit_.member_errors().attempt([&] {
                if (value.number)
                    number = given[&value];
                else
                    while (!used.insert(number).second)
                        ++number;
                if (!names.insert(value.name).second)
                    fail(Fault::Declaration, value.at, u"'", value.name, u"!' is declared already");
                require_room(value);
                // Negative numbers keep their 16 bits: -1 is passed as 65535.
                if (!ob_enum_entry_decl(unit_.ctx, unit_.group, handle, value.name.c_str(), true,
                                        static_cast<uint16_t>(number)))
                    fail(Fault::Limit, value.at, u"there is no room for '", value.name, u"!'");
            });
        }
        ob_enum_decl_process(unit_.ctx, unit_.group, handle);
    }

    // Other groups find a class by the name of its entry, so an entry has just one global type.
    void declare_main_class() {
        OB_GROUP* group = unit_.group;
        Text name = lower_case(group->name_text());
        // Keeps what follows the last colon: "lib:w_main" gives "w_main". Without a colon rfind()
        // gives npos, which plus 1 is 0, and nothing is erased.
        name.erase(0, name.rfind(u':') + 1);
        for (const ClassSource& type : source_.classes) {
            if (type.global && type.name != name)
                fail(Fault::Declaration, type.at, u"expected the global type to be named '", name,
                     u"' like its entry");
        }
        const auto main = own_.find(name);
        if (main == own_.end() || !main->second.source->global)
            fail(Fault::Declaration, {1, 1}, u"expected 'global type ", name, u"' in this entry");

        const Type type = *unit_.find_type(name);
        // The call gets the address of this pointer, so a copy is passed and group stays what it
        // was.
        OB_GROUP* system = group;
        group->system_class = type.is_object() ? ob_get_ancestor_system_class(unit_.ctx, &system, type.code)
                                               : uint16_t{classes::structure}; // kept in such an entry
        if (group->system_class == classes::window)
            group->flags |= OB_GROUP_IS_WINDOW;
        // The symbol carries both the handle and the system class, which is why this waits until
        // all relations are known.
        const uint32_t symbol = ob_add_glbsym_class(unit_.ctx, group, name.c_str(), OB_GLBSYM_DECLARATION, 0,
                                                    group->id, type.code, group->system_class);
        if (symbol == OB_NO_ID)
            fail(Fault::Limit, main->second.source->at, u"there is no room for the type '", name, u"'");
        if (type.is_automatic())
            group->globals->entries[symbol].flags |= OB_GLBSYM_AUTOMATIC;
    }

    Unit& unit_;
    const Source& source_;
    std::map<Text, Own> own_;
    std::vector<DeclaredClass> ordered_;
    bool is_full_ = false; // which has been told
};

} // namespace

std::vector<DeclaredClass> declare_types(Unit& unit, const Source& source) {
    return TypeDeclarer(unit, source).declare();
}

} // namespace cm
