// Prototypes, and the routines that their scripts will fill.
//
// Slots are given in the order of the prototypes: first those that the class announces, then those that only
// a script declares. Routine names come in the order of the scripts, which is that of an exported source.
// That source announces all functions; so those of a class without forward prototypes come before its events,
// and keep their slots when it is compiled again.
#include "classes/routines/obproto.h"
#include "classes/sources/obscript.h"
#include "compiler/checking/cm_checker.h"
#include "compiler/declaring/cm_declare.h"
#include "compiler/syntax/cm_scanner.h"
#include "core/context/obroutine.h"
#include "core/symbols/obconst.h"
#include "core/symbols/obglbsym.h"
#include "h/obhost.h"
#include "numbers/classes.h"

#include <list>

namespace cm {
namespace {

// enter() adds one more argument for '...', so the engine's table can get 255.
constexpr size_t MAX_PARAMETERS = 254;

// Declares the routines of one class, in one call of declare(). A signature becomes a prototype,
// enter() gives it a slot in the engine's table, and declare_name() ties a name to that slot;
// define() does all of this for a routine with a body and lists it in the owner's scripts. The
// entries mirror the class's prototypes by index, so the class must have none when this begins.
class RoutineDeclarer {
public:
    // The ancestor is dereferenced at once, so it has to be declared before the class.
    RoutineDeclarer(Unit& unit, DeclaredClass& owner)
        : unit_(unit), owner_(owner), checker_(unit, owner.type, nullptr),
          ancestor_(*unit.ancestor_of(owner.type)) {}

    void declare() {
        if (is_native())
            declare_native_routines();
        else
            declare_script_routines();
        // What is left now are functions that were announced but never defined. They get a name
        // without a routine. This must come last: define() takes a named entry for one that is
        // defined already.
        for (uint32_t index = 0; index < entries_.size(); ++index) {
            if (entries_[index].named || entries_[index].prototype.event)
                continue;
            warn_of_other_parameters(entries_[index]);
            attempt(*entries_[index].signature, [&] { declare_name(index, nullptr); });
        }
    }

private:
    // The signature points into the class's source or into implied_, so neither may move its
    // elements while the entries are in use.
    struct Entry {
        const Signature* signature;
        Prototype prototype;
        bool named = false;
    };

    // A signature already marked invalid isn't tried at all. In either case the name is put in
    // doubt, so that its later uses can fail silently.
    template <class Work>
    void attempt(const Signature& signature, Work work) {
        if (signature.invalid || !unit_.member_errors().attempt(work))
            unit_.doubt(signature.name);
    }

    // A function may be left to descendants. But when the class has a script of that name which it doesn't
    // announce, only one of the two has got its new parameters.
    void warn_of_other_parameters(const Entry& without_script) {
        const std::vector<Signature>& announced = owner_.source->prototypes;
        for (const Entry& entry : entries_) {
            // Compares addresses, not contents: an entry made from a prototype points into that
            // list, one made from a script doesn't. With a prototype f(integer) and a script
            // f(string) there are two entries, and the warning goes to the script's.
            const bool is_announced = std::ranges::any_of(
                announced, [&](const Signature& signature) { return &signature == entry.signature; });
            if (!is_announced && !entry.prototype.event && !unit_.declarations_only &&
                entry.prototype.name == without_script.prototype.name)
                unit_.errors.warn(
                    entry.signature->at, u"'", entry.prototype.name,
                    u"' has other parameters than its prototype, which is left without a script");
        }
    }

    // Routines are found by name and parameters alone, so an ancestor that calls its own private function
    // gets the descendant's, which seldom knows of it.
    void warn_of_private_namesake(const Signature& signature, const Prototype& prototype) {
        // Events are left out, since a descendant's script is meant to replace the ancestor's.
        if (prototype.event || unit_.declarations_only)
            return;
        for (const Prototype& inherited : unit_.routines_named(ancestor_, prototype.name)) {
            // Returns at the first match, so a function gets at most one such warning.
            if (!inherited.event && inherited.access == PRIVATE && inherited.has_signature_of(prototype))
                return unit_.errors.warn(signature.at, u"'", signature.name,
                                         u"' takes the place of the private function of '",
                                         unit_.name_of(inherited.owner), u"', also in the calls there");
        }
    }

    bool is_native() const { return !owner_.source->native_library.empty(); }

    // --- From signatures to prototypes ---

    void take_system_event(Prototype& prototype, const Signature& signature) {
        const uint32_t event = FN_SysEvtSrch(signature.system_event.c_str());
        uint32_t count;
        uint16_t type;
        const char16_t* name;
        uint32_t by_reference;
        // The number found above isn't tested by itself: an unknown event shows in this lookup,
        // which also gives the type of the result.
        if (!FN_LookupEventDecl(event, &count, &type, &name, &by_reference, FN_EVENT_ITSELF))
            fail(Fault::UnknownName, signature.at, u"expected a system event or '(', found '",
                 signature.system_event, u"'");
        prototype.result = {type};
        // The same lookup, now with an index from 0, gives one parameter at a time and ends the
        // loop when it fails.
        for (uint32_t i = 0; FN_LookupEventDecl(event, &count, &type, &name, &by_reference, i); ++i)
            prototype.parameters.push_back({lower_case(name), unit_.type_of(unit_.group, type),
                                            by_reference ? OB_BY_REFERENCE : OB_BY_VALUE});
    }

    // Gives no slot in the class: a signature that fails here leaves the numbering of the others
    // as it was.
    Prototype prototype_of(const Signature& signature) {
        Prototype prototype;
        prototype.name = signature.name;
        prototype.event = signature.event;
        prototype.variadic = signature.variadic;
        prototype.owner = owner_.type;
        prototype.kind = signature.event ? OB_ROUTINE_SCRIPT_EVENT : signature.kind;
        // Comes after the line above so that it overrides events too: in a native class they are
        // native routines like the functions.
        if (is_native() && signature.kind == OB_ROUTINE_SCRIPT)
            prototype.kind = OB_ROUTINE_NATIVE;
        if (signature.result)
            prototype.result = checker_.type(*signature.result).element();
        // Has to precede the return below, because a system event brings its parameters without a
        // list in the source.
        if (!signature.system_event.empty())
            take_system_event(prototype, signature);
        // No list is not the same as an empty one: is_bare() depends on the difference.
        if (!signature.parameters)
            return prototype;
        if (signature.parameters->size() > MAX_PARAMETERS)
            fail(Fault::Limit, signature.at, u"expected at most ", MAX_PARAMETERS, u" parameters");
        // Tests the signature's kind, not the prototype's, so the functions of a native class are
        // refused as well.
        if (signature.variadic && signature.kind == OB_ROUTINE_SCRIPT)
            fail(Fault::Declaration, signature.at, u"only an external function can take '...'");
        for (const Variable& parameter : *signature.parameters)
            prototype.parameters.push_back({parameter.name, checker_.type(parameter), parameter.passing});
        return prototype;
    }

    static bool is_bare(const Signature& event) { return !event.parameters && event.system_event.empty(); }

    // An event that says nothing of itself is as it was declared before; one that does must agree.
    static void repeat(Prototype& prototype, const Signature& signature, const Prototype& before) {
        // A bare event also takes over the parameter names from before. One that writes its own
        // list keeps its own names, and these are what its script sees.
        if (is_bare(signature)) {
            prototype.result = before.result;
            prototype.parameters = before.parameters;
        } else if (!prototype.has_signature_of(before)) {
            fail(Fault::Declaration, signature.at, u"expected the result and the parameters with which '",
                 signature.name, u"' was declared before, or none: 'event ", signature.name, u";'");
        }
    }

    // --- Into the engine's table ---

    OB_ARGUMENT argument_of(const Parameter& parameter) {
        OB_CONPOOL* pool = unit_.group->types->pool;
        const Type& type = parameter.type;
        const uint16_t places = type.code == OB_DEC ? ob_subkind(unit_.flags_of(type)) : 0;
        // The last field is packed: the array flag in bit 0, the passing from bit 1, the decimal
        // places from bit 3. An array with passing 1 and 2 places gives 1 | 2 | 16 = 19. The
        // passing must stay below 4 or it would run into the places.
        OB_ARGUMENT argument = {store_constant(unit_, pool, {OB_STRING, parameter.name}), 0,
                                unit_.code_of(type),
                                static_cast<uint16_t>(type.array | parameter.passing << 1 | places << 3)};
        if (!type.bounds.empty()) {
            const ArrayDefinition array(unit_, type);
            argument.arraydef =
                ob_add_const_data(unit_.ctx, pool, array.get(), OB_CONST_ARRAYDEF, 1, array.size());
        }
        return argument;
    }

    std::vector<uint16_t> exceptions_of(const Signature& signature) {
        std::vector<uint16_t> handles;
        for (const TypeName& name : signature.throws) {
            const Type type = checker_.type(name);
            // When only declarations are wanted, a type that isn't throwable is entered all the
            // same.
            if (!unit_.descends(type, unit_.throwable()) && !unit_.declarations_only)
                fail(Fault::Type, name.at, u"expected a descendant of throwable, found ",
                     unit_.name_of(type));
            handles.push_back(unit_.code_of(type));
        }
        return handles;
    }

    // The index of the prototype, which is that of an earlier one with the same name and parameter types.
    uint32_t enter(const Signature& signature, const Prototype& prototype, bool inherited) {
        // The declaration below holds bare pointers into this vector, the exceptions, the
        // prototype and the signature, so all of them must live until ob_type_proto_decl returns.
        std::vector<OB_ARGUMENT> arguments;
        for (const Parameter& parameter : prototype.parameters)
            arguments.push_back(argument_of(parameter));
        // The '...' counts as an argument without a name: two parameters and '...' make three.
        if (prototype.variadic)
            arguments.push_back({OB_NO_CONST, 0, OB_ANY, OB_VARIABLE_LIST << 1});
        // Checked before the table is touched, so a wrong exception doesn't use up a slot.
        const std::vector<uint16_t> exceptions = exceptions_of(signature);

        OB_PROTO_DECLARATION declaration = {prototype.name.c_str(), prototype.event,
                                            unit_.code_of(prototype.result)};
        declaration.arguments = arguments.data();
        declaration.argument_count = static_cast<uint32_t>(arguments.size());
        declaration.kind = prototype.kind;
        declaration.library =
            (prototype.kind == OB_ROUTINE_NATIVE ? owner_.source->native_library : signature.library).c_str();
        declaration.alias = signature.alias.empty() ? nullptr : signature.alias.c_str();
        declaration.access = signature.access;
        // False for an event that the class only takes over from its ancestor.
        declaration.local = !inherited;
        declaration.supplied = signature.supplied;
        declaration.event_id = static_cast<uint16_t>(FN_SysEvtSrch(signature.system_event.c_str()));
        declaration.throws = exceptions.data();
        declaration.throws_count = static_cast<uint32_t>(exceptions.size());

        const OB_SIGNATURE own = {declaration.name,        OB_FUNCTIONS,          unit_.group,
                                  declaration.return_type, declaration.arguments, declaration.argument_count};
        // A hit is an ancestor's function with the same parameter types but another result or
        // passing. Events are left out because repeat() has compared them already.
        if (!prototype.event && ob_proto_overload_search(unit_.ctx, unit_.group, owner_.type.code, &own) &&
            !unit_.declarations_only)
            fail(Fault::Declaration, signature.at,
                 u"expected the result and the passing of parameters that '", signature.name,
                 u"' has in the ancestor");
        uint32_t status;
        const uint32_t index =
            ob_type_proto_decl(unit_.ctx, unit_.group, owner_.type.code, &declaration, &status);
        if (index == OB_NO_ID)
            fail(Fault::Limit, signature.at, u"there is no room for '", signature.name, u"' in its class");
        // A known prototype gives back its old index and adds no entry. This keeps entries_[index]
        // in step with the table, on which define() and declare_name() rely.
        if (status == OB_PROTO_NEW)
            entries_.push_back({&signature, prototype});
        return index;
    }

    // With a null routine only the name is declared; otherwise the routine's place in the class's
    // list is written there.
    void declare_name(uint32_t index, uint16_t* routine) {
        Entry& entry = entries_[index];
        const Signature& signature = *entry.signature;
        OB_ROUTINE_DECLARATION declaration = {};
        declaration.name = signature.name.c_str();
        declaration.kind = declaration.list_flag = signature.event;
        declaration.prototype = static_cast<uint16_t>(index);
        uint32_t error;
        const uint32_t id = ob_rout_declare(unit_.ctx, unit_.group, Unit::descriptor(owner_.type),
                                            &declaration, routine, &error);
        if (id >= OB_LOOKUP_MAX_STORED)
            fail(Fault::Limit, signature.at, u"expected at most ", OB_LOOKUP_MAX_STORED,
                 u" routines in a class");
        // Set only after the name has its place, so an entry that failed still counts as unnamed.
        entry.named = true;
        // The prototype refers back to its name, and below to its routine. Both numbers exist only
        // after ob_rout_declare.
        ob_update_proto_mod_id(unit_.ctx, index, static_cast<uint16_t>(id));
        if (routine)
            ob_update_proto_rout_id(unit_.ctx, index, *routine);
        if (is_global(signature))
            ob_add_glbsym_func(unit_.ctx, unit_.group, signature.name.c_str(), OB_GLBSYM_DECLARATION,
                               owner_.type.code, static_cast<uint16_t>(id));
    }

    // A function object's function of its own name, and the external functions of an application.
    bool is_global(const Signature& signature) const {
        // Events, and classes that aren't global, get OB_NO_CLASS, which matches neither
        // comparison below.
        const uint16_t kind =
            owner_.source->global && !signature.event ? unit_.group->system_class : OB_NO_CLASS;
        return kind == classes::function_object ? signature.name == owner_.source->name
                                                : kind == classes::application && !signature.library.empty();
    }

    // --- Announcements and scripts ---

    void announce(const Signature& signature) {
        Prototype prototype = prototype_of(signature);
        if (const std::optional<Prototype> inherited =
                signature.event ? unit_.find_event(ancestor_, signature.name) : std::nullopt)
            return repeat(prototype, signature,
                          *inherited); // the ancestor's script stays until the class has one
        // A new prototype gets the next index: with three entries that is 3, and anything lower
        // means that the class has it already.
        const size_t known = entries_.size();
        if (enter(signature, prototype, false) < known)
            fail(Fault::Declaration, signature.at, u"'", signature.name, u"' is declared already");
    }

    // Whether it is inherited.
    bool complete_event(Prototype& prototype, const Signature& signature) {
        const auto own = std::ranges::find_if(entries_, [&](const Entry& entry) {
            return entry.prototype.event && entry.prototype.name == signature.name;
        });
        // The class's own announcement goes before the ancestor's, as it is the nearer
        // declaration.
        const std::optional<Prototype> before =
            own != entries_.end() ? own->prototype : unit_.find_event(ancestor_, signature.name);
        // An event unknown so far may still be introduced by its script, provided that it gives
        // parameters or a system event. A bare one has nothing to go by and fails.
        if (before)
            repeat(prototype, signature, *before);
        else if (unit_.is_doubtful(signature.name))
            fail_silently();
        else if (is_bare(signature))
            fail(Fault::UnknownName, signature.at, u"'", owner_.source->name, u"' has no event '",
                 signature.name, u"'");
        return before && own == entries_.end();
    }

    // A native routine may be without a script.
    void define(const Signature& signature, const Script* script) {
        Prototype prototype = prototype_of(signature);
        // A bare event must be completed before enter(), which finds the slot by the parameter
        // types.
        const bool inherited = signature.event && complete_event(prototype, signature);
        const uint32_t index = enter(signature, prototype, inherited);
        // A reference into a vector: don't call enter() again while it is in use, since a new
        // entry may move the others.
        const Entry& entry = entries_[index];
        // A named entry means a second body for the same parameters. Another kind means, for
        // example, a script for a function announced as external.
        if (entry.named || entry.prototype.kind != prototype.kind)
            fail(Fault::Declaration, signature.at, u"'", signature.name, u"' is defined already");
        // enter() matches by name and parameter types alone, so a function's result and passing
        // are compared with its announcement only here.
        repeat(prototype, signature, entry.prototype);
        if (signature.global && !is_global(signature))
            fail(Fault::Declaration, signature.at,
                 u"expected a global function in a function_object of its own name");
        // No routine is made and nothing is added to the owner's scripts, so there will be nothing
        // to compile.
        if (unit_.declarations_only)
            return declare_name(index, nullptr);
        warn_of_private_namesake(signature, prototype);
        uint16_t routine;
        declare_name(index, &routine);
        owner_.scripts.push_back({script, std::move(prototype), routine});
    }

    // Uses enter() instead of announce(), so a function with two scripts isn't reported here;
    // define() does that when it finds the entry named. With the scripts of event open and
    // function f, f gets slot 0 and open slot 1.
    void announce_functions() {
        for (const Script& script : owner_.source->scripts) {
            if (!script.signature.event)
                attempt(script.signature,
                        [&] { enter(script.signature, prototype_of(script.signature), false); });
        }
    }

    // Up to three passes: the first two settle the slots, the last gives names in the order of the
    // scripts and finds the slots again through enter().
    void declare_script_routines() {
        for (const Signature& signature : owner_.source->prototypes)
            attempt(signature, [&] { announce(signature); });
        if (owner_.source->texts[static_cast<size_t>(OB_CLASS_TEXT::ForwardPrototypes)].empty())
            announce_functions();
        for (const Script& script : owner_.source->scripts)
            attempt(script.signature, [&] { define(script.signature, &script); });
    }

    // The library knows its routines by their numbers: events, then functions, then create and destroy.
    void declare_native_routines() {
        const ClassSource& source = *owner_.source;
        // Two passes over one list, to number events first: function f, event e and function g
        // become e, f, g, and then create and destroy.
        for (const bool events : {true, false}) {
            for (const Signature& signature : source.prototypes) {
                if (signature.event != events)
                    continue;
                attempt(signature, [&] {
                    // An event that the ancestor lacks is announced first, since define() would
                    // refuse a bare one as unknown. An external function is announced and goes no
                    // further.
                    if (signature.kind != OB_ROUTINE_SCRIPT ||
                        (events && !unit_.find_event(ancestor_, signature.name)))
                        announce(signature);
                    if (signature.kind == OB_ROUTINE_SCRIPT)
                        define(signature, nullptr);
                });
            }
        }
        for (const TextView name : {u"create", u"destroy"})
            declare_native_hook(name);
        // Only the scripts of create and destroy can have been listed by now, so any other is
        // reported. When only declarations are wanted the list stays empty, hence the second test.
        for (const Script& script : source.scripts) {
            if (std::ranges::count(owner_.scripts, &script, &DeclaredScript::script) == 0 &&
                !unit_.declarations_only)
                unit_.errors.report(
                    Fault::Declaration, script.signature.at, u"'", script.signature.name,
                    u"' can't have a script: the routines of a native class are in its library");
        }
    }

    void declare_native_hook(TextView name) {
        const std::vector<Script>& scripts = owner_.source->scripts;
        const auto script = std::ranges::find_if(
            scripts, [&](const Script& one) { return one.signature.event && one.signature.name == name; });
        // Even a native class may have a script for this event; it then takes the place of the
        // library's routine.
        if (script != scripts.end())
            return attempt(script->signature, [&] { define(script->signature, &*script); });
        if (unit_.descends(owner_.type, unit_.system_class(classes::function_object)))
            return;
        // An event without parameters or a system event, so define() copies what the ancestor's
        // has, and fails if there is none.
        Signature& implied = implied_.emplace_back();
        implied.name = name;
        implied.at = owner_.source->at;
        implied.event = true;
        attempt(implied, [&] { define(implied, nullptr); });
    }

    Unit& unit_;
    DeclaredClass& owner_;
    Checker checker_;
    const Type ancestor_;
    std::vector<Entry> entries_; // by the index of the prototype
    // A list, because entries keep pointers to these signatures: in a vector, adding destroy could
    // move create.
    std::list<Signature> implied_;
};

} // namespace

// Inherited events and functions are looked up in the ancestor's tables, so ancestors must have
// been through here first.
void declare_routines(Unit& unit, DeclaredClass& owner) {
    RoutineDeclarer(unit, owner).declare();
}

} // namespace cm
