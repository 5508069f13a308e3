/*
 * Compiles the source entries of one group. compile_group parses them all into one Source, and
 * compile_source then works in passes over it: types, variables and members of the classes, bodies
 * of the scripts, and last the texts to keep. A mistake that gets out of a pass ends those that
 * follow and is caught in compile_group. The build state is set at the very end, and compile_group
 * reads it together with the errors to tell whether the group was compiled.
 */
#include "compiler/cm_group.h"

#include "classes/instances/obcreate.h"
#include "classes/routines/obproto.h"
#include "classes/routines/obprotoquery.h"
#include "classes/routines/obroutlist.h"
#include "classes/routines/obvtable.h"
#include "classes/sources/obscript.h"
#include "classes/types/obfield.h"
#include "classes/types/obtype.h"
#include "compiler/code/cm_routine.h"
#include "compiler/declaring/cm_declare.h"
#include "compiler/declaring/cm_supply.h"
#include "compiler/syntax/cm_parser.h"
#include "groups/loading/obprepare.h"
#include "h/obhost.h"
#include "numbers/classes.h"

namespace cm {
namespace {

// Tells the engine's searches of the source's namespaces for the time of the compile.
class Namespaces {
public:
    // The compiler gets bare pointers into the strings of `source` and into used_, so the source
    // must outlive this object and its names must not change meanwhile.
    Namespaces(OB_COMPILER* compiler, const Source& source) : compiler_(compiler) {
        for (const Text& name : source.used_namespaces)
            used_.push_back(name.c_str());
        compiler->entry_namespace = source.own_namespace;
        compiler->current_namespace = source.own_namespace.empty() ? nullptr : source.own_namespace.c_str();
        compiler->used_namespaces = used_.data();
        compiler->used_namespace_count = static_cast<uint32_t>(used_.size());
    }
    ~Namespaces() {
        compiler_->current_namespace = nullptr;
        compiler_->used_namespaces = nullptr;
        compiler_->used_namespace_count = 0;
    }
    // A copy's destructor would take the namespaces from the compiler while the first object still
    // stands for them.
    Namespaces(const Namespaces&) = delete;
    Namespaces& operator=(const Namespaces&) = delete;

private:
    OB_COMPILER* compiler_;
    std::vector<const char16_t*> used_;
};

// The table from the ancestor comes first, fields and routines are declared between the init and
// decl steps, and the image of initial values is built once the fields are there. A failure throws
// past the other classes too, since nothing catches it before compile_group.
void declare_members(Unit& unit, DeclaredClass& declared, std::span<const DeclaredClass> all) {
    const ClassSource& type = *declared.source;
    const uint16_t handle = declared.type.code;
    uint32_t status;
    ob_type_declare_vtab(unit.ctx, unit.group, handle, Unit::descriptor(declared.type)->class_decl->ancestor,
                         &status);
    if (status)
        fail(Fault::Declaration, type.ancestor.at, u"a class that '", type.ancestor.name,
             u"' needs is missing");
    ob_type_init_process(unit.ctx, unit.group, handle, false);
    declare_fields(unit, declared, all);
    declare_routines(unit, declared);
    ob_type_decl_process(unit.ctx, unit.group, handle);
    if (ob_build_instance_image(unit.ctx, unit.group, handle))
        fail(Fault::Declaration, type.at, u"the initial values of '", type.name, u"' can't be stored");
}

OB_ROUTINE_ENTRY* routine_of(const DeclaredClass& owner, const DeclaredScript& script) {
    return ob_fetch_routine(Unit::descriptor(owner.type), script.routine, nullptr);
}

// The position of a text in its list is also its OB_GROUP_TEXT or OB_CLASS_TEXT number. Empty
// texts and scripts without source count as kept, and a failure doesn't stop the others from being
// tried.
bool keep_texts(Unit& unit, const Source& source, std::span<const DeclaredClass> classes) {
    bool kept = true;
    for (size_t i = 0; i < source.texts.size(); ++i)
        kept &= source.texts[i].empty() ||
                ob_keep_group_text(unit.ctx, unit.group, OB_GROUP_TEXT(i), source.texts[i]);
    for (const DeclaredClass& owner : classes) {
        const auto& texts = owner.source->texts;
        for (size_t i = 0; i < texts.size(); ++i)
            kept &= texts[i].empty() || ob_keep_class_text(unit.ctx, unit.group, Unit::descriptor(owner.type),
                                                           OB_CLASS_TEXT(i), texts[i]);
        for (const DeclaredScript& script : owner.scripts)
            kept &= !script.script || ob_keep_routine_text(unit.ctx, unit.group, routine_of(owner, script),
                                                           script.script->text);
    }
    return kept;
}

// Tells of a control or menu item that nobody will see, since it lies in nothing that makes and shows it.
void warn_of_stray_control(Unit& unit, const DeclaredClass& declared) {
    // Whether the type descends from one of the classes; no type descends from none.
    const auto is_a = [&](const std::optional<Type>& type, auto... system_classes) {
        return type && (unit.descends(*type, unit.system_class(system_classes)) || ...);
    };
    const ClassSource& source = *declared.source;
    if (unit.declarations_only || source.global || !is_a(declared.type, classes::graphicobject) ||
        is_a(declared.type, classes::window))
        return;
    const std::optional<Type> holder = unit.enclosing_of(declared.type);
    const bool is_part = is_a(declared.type, classes::userobject);
    // A menu has to lie in a menu, anything else in a window or user object. A user object may
    // also lie in a tab or in nothing.
    const bool is_shown = is_a(declared.type, classes::menu)
                              ? is_a(holder, classes::menu)
                              : is_a(holder, classes::window, classes::userobject) ||
                                    (is_part && (!holder || is_a(holder, classes::tab)));
    if (!is_shown && holder)
        unit.errors.warn(source.at, u"'", source.name, u"' lies in '", unit.name_of(*holder),
                         u"', which doesn't show it");
    else if (!is_shown)
        unit.errors.warn(source.at, u"'", source.name, u"' lies in nothing: is 'within' missing?");
}

// Tells of a control's or window's event that stays silent, since another one has its message. The first one
// that was scripted has it, from the remotest ancestor down.
void warn_of_silent_events(Unit& unit, const DeclaredClass& owner) {
    if (unit.declarations_only || !unit.descends(owner.type, unit.system_class(classes::graphicobject)))
        return;
    const OB_CLASS_KEY key = ob_class_key(unit.group->id, owner.type.code);
    const OB_TYPE_DESCRIPT* type = Unit::descriptor(owner.type);
    // The map pairs a message with the slot that hears it. If a script's event has slot 15 but the
    // map gives its message to slot 12, the script is never reached by it.
    const std::span messages(type->event_map, type->class_decl->event_map_entries);
    for (const DeclaredScript& script : owner.scripts) {
        if (!script.prototype.event || !script.script)
            continue;
        uint32_t slot;
        const uint32_t message = ob_get_event_token_id(unit.ctx, key, script.prototype.name.c_str(), &slot);
        const auto heard = std::ranges::find(messages, message, &OB_EVENT_SLOT::event_id);
        // `slot` starts without a value, so it is compared only after the message is known to
        // exist.
        if (message != OB_NO_ID && heard != messages.end() && heard->slot != slot)
            unit.errors.warn(script.script->signature.at, u"'", script.prototype.name, u"' never comes: '",
                             ob_get_routine_name(unit.ctx, key, heard->slot), u"' has its message ",
                             FN_SysEvtName(message));
    }
}

void compile_source(Unit& unit, Source& source) {
    std::vector<DeclaredClass> classes = declare_types(unit, source);
    // Leaves the build state as it was, so a new group counts as not compiled even without an
    // error.
    if (classes.empty())
        return;
    supply_variables(unit, source, classes);
    declare_group_variables(unit, source);
    for (DeclaredClass& declared : classes) {
        supply_scripts(unit, source, declared);
        warn_of_stray_control(unit, declared);
        // An enumeration has no members to declare, so any that its source holds are a mistake.
        if (declared.type.is_object())
            declare_members(unit, declared, classes);
        else if (const ClassSource& type = *declared.source;
                 type.variables.size() + type.prototypes.size() + type.scripts.size())
            fail(Fault::Declaration, type.at, u"the enumeration '", type.name,
                 u"' can't have variables or routines");
    }
    ob_refit_descendants(unit.ctx, unit.group);
    // Bodies wait until each class has its members, so a script of the first class can use what
    // the last one declares.
    for (const DeclaredClass& owner : classes) {
        for (const DeclaredScript& script : owner.scripts) {
            if (script.script)
                compile_routine(unit, script.prototype, *script.script, routine_of(owner, script));
            else
                declare_parameters(unit, script.prototype, owner.source->at, routine_of(owner, script));
        }
        warn_of_silent_events(unit, owner);
    }
    if (!keep_texts(unit, source, classes))
        fail(Fault::Limit, {}, u"there is no memory for the source");
    unit.group->set_build_state(unit.declarations_only ? OB_BUILD_PARTIAL : OB_BUILD_COMPLETE);
}

} // namespace

bool compile_group(OB_COMPILER* compiler, OB_GROUP* group, std::span<const char16_t* const> texts,
                   const OB_BLOCK_KIND* kinds, OB_COMPILE_PASS pass) {
    Errors errors;
    Unit unit(compiler->session, group, errors, pass == OB_PASS_DECLARATIONS);
    // Syntax mistakes go here and not straight to `errors`. In a pass for declarations they are
    // handed over only when the group fails with no error of its own; otherwise they show as
    // unread_lines.
    Errors& parse_errors = unit.member_errors();
    Source source;
    size_t wrong_statements = 0; // lines that no other entry depends on
    for (size_t i = 0; i < texts.size(); ++i) {
        const size_t known = parse_errors.lines();
        const uint32_t first_line = i < compiler->blocks.size() ? compiler->blocks[i].first_line : 1;
        parse_block(source, kinds[i], texts[i], first_line, parse_errors);
        if (kinds[i] == OB_BLOCK_EVENT || kinds[i] == OB_BLOCK_FUNCTION)
            wrong_statements +=
                parse_errors.lines() - known - parse_errors.any_between(first_line, first_line);
    }

    // Declared after `source` and so destroyed before it, which takes the pointers back while the
    // names still exist.
    const Namespaces namespaces(compiler, source);
    errors.attempt([&] { compile_source(unit, source); });
    compiler->unread_lines = unit.declarations_only ? unit.member_errors().lines() - wrong_statements : 0;
    const bool compiled = !errors.any() && group->build_state() != OB_BUILD_NEW;
    if (!compiled && unit.declarations_only && !errors.any())
        unit.member_errors().hand_over(compiler); // the line of a class is among them
    // Empties `errors`, so `compiled` has to be worked out before. Warnings go out this way even
    // when the compile succeeds.
    errors.hand_over(compiler);
    return compiled;
}

} // namespace cm
