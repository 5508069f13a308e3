#include "native/reflection/kxscriptdef.h"

#include "classes/routines/obproto.h"
#include "classes/routines/obprotoquery.h"
#include "classes/routines/obslots.h"
#include "classes/sources/obscript.h"
#include "classes/types/obtype.h"
#include "core/context/obowned.h"
#include "core/context/obroutine.h"
#include "core/symbols/obconst.h"
#include "groups/loading/obgrptab.h"
#include "groups/storage/obgroupops.h"
#include "host/events/fnevent.h"
#include "native/reflection/kxcardinality.h"
#include "native/reflection/kxtypedef.h"
#include "native/reflection/kxvariabledef.h"

namespace {

struct Place {
    OB_CLASS_KEY definer; // This class has the prototype.
    uint16_t prototype;
    uint16_t vtable_id;
    OB_CLASS_KEY owner; // This class lists the script; a global function has only a group here.
};

struct Routine {
    OB_CLASS_REF type;
    const OB_PROTOTYPE& prototype;

    OB_GROUP* group() const { return type.group; }
    bool is_event() const { return prototype.is_event(); }
    const char16_t* module_if(OB_ROUTINE_KIND kind) const {
        return prototype.kind() == kind ? ob_proto_library(group(), &prototype) : nullptr;
    }
    // Functions store 0 here, which is an event's id too.
    uint16_t event_id() const { return is_event() ? prototype.event_id : OB_NO_ID; }
};

class KXScriptDefLocal final : public KXWithProperties<KXDefinition<KXIScriptDef>> {
public:
    KXScriptDefLocal(const KXSessionRef& session, const Place& place)
        : KXWithProperties(session, ob_key_group(place.owner)), place_(place) {}

    const char16_t* className() const override { return u"ScriptDefinition"; }
    KXRESULT GetVtableId(uint16_t* out) override { return kxi_put(out, place_.vtable_id); }

    KXRESULT GetName(KXIString** out) override {
        return tell_text(
            out, [](const Routine& r) { return ob_proto_name(r.group(), &r.prototype) + r.is_event(); });
    }
    KXRESULT GetPrototypeText(KXIString** out) override {
        return tell_text(out, [](const Routine& r) {
            return ob_checked_text(r.group()->types->argument_pool, r.prototype.signature);
        });
    }
    KXRESULT GetExternalUserFunction(KXIString** out) override {
        return tell_text(out, [](const Routine& r) { return r.module_if(OB_ROUTINE_DLL); });
    }
    KXRESULT GetSystemFunction(KXIString** out) override {
        return tell_text(out, [](const Routine& r) { return r.module_if(OB_ROUTINE_SYSTEM_DLL); });
    }
    KXRESULT GetAliasName(KXIString** out) override {
        return tell_text(out, [](const Routine& r) { return ob_proto_alias(r.group(), &r.prototype); });
    }
    KXRESULT GetEventIdName(KXIString** out) override {
        return tell_text(out, [](const Routine& r) { return FN_SysEvtName(r.event_id()); });
    }
    KXRESULT GetSource(KXIString** out) override;

    KXRESULT GetKind(KXIScriptKind* out) override {
        return tell(out, [](const Routine& r) {
            return r.is_event() ? KXIScriptKind::Event : KXIScriptKind::Function;
        });
    }
    KXRESULT GetIsScripted(KXBOOL* out) override {
        return tell(out, [&](const Routine& r) {
            return !r.is_event() || ob_is_event_scripted(runtime(), place_.owner, place_.vtable_id);
        });
    }
    KXRESULT GetIsLocallyDefined(KXBOOL* out) override {
        return tell(out, [&](const Routine& r) { return !r.is_event() || is_owners(); });
    }
    KXRESULT GetIsLocallyScripted(KXBOOL* out) override {
        return tell(out, [&](const Routine& r) {
            return is_owners() &&
                   (!r.is_event() || ob_does_event_script_exist(runtime(), place_.owner, place_.vtable_id));
        });
    }
    KXRESULT GetIsRPCFunction(KXBOOL* out) override {
        return tell(out, [](const Routine& r) { return r.prototype.kind() == OB_ROUTINE_REMOTE_PROCEDURE; });
    }
    KXRESULT GetIsExternalEvent(KXBOOL* out) override {
        return tell(out, [](const Routine& r) { return r.prototype.is_external(); });
    }
    KXRESULT GetAccess(KXIAccess* out) override {
        return tell(
            out, [](const Routine& r) { return kx_access(r.prototype.access()); }, KXIAccess::Public);
    }
    KXRESULT GetEventId(int32_t* out) override {
        return tell(
            out, [](const Routine& r) { return r.event_id() == OB_NO_ID ? -1 : r.event_id(); }, -1);
    }

    KXRESULT GetReturnType(KXITypeDef** out) override;
    KXRESULT GetReturnCardinality(KXIVariableCardinalityDef** out) override;

    KXRESULT ArgsUpperBound(int32_t* out) override {
        return tell(
            out, [](const Routine& r) { return r.prototype.argument_count(); }, -1);
    }
    KXRESULT GetArgumentAt(uint32_t index, KXIVariableDef** out) override {
        return kx_give_at(out, arguments(), index);
    }
    KXRESULT GetArgumentList(KXIVariableDefList** out) override { return kx_give_list(out, arguments()); }

    KXRESULT LocsUpperBound(int32_t* out) override {
        return tell(
            out, [&](const Routine&) { return locals().size(); }, -1);
    }
    KXRESULT GetLocalVariableAt(uint32_t index, KXIVariableDef** out) override {
        return kx_give_at(out, locals(), index);
    }
    KXRESULT GetLocalVariableList(KXIVariableDefList** out) override { return kx_give_list(out, locals()); }

    KXRESULT GetNumThrownExceptions(int32_t* out) override {
        return tell(
            out, [](const Routine& r) { return r.prototype.throws_count(); }, -1);
    }
    KXRESULT GetThrownExceptionAt(uint32_t index, KXIClassDef** out) override {
        return kx_give_at(out, exceptions(), index);
    }

private:
    bool is_owners() const { return place_.definer == place_.owner; }

    std::optional<Routine> routine() const {
        const OB_CLASS_REF type = resolve(place_.definer);
        const OB_PROTO_ENTRY* entry =
            ob_class_prototype(ob_declared_descriptor(type.group, type.handle), place_.prototype);
        return entry ? std::optional(Routine{type, *entry->prototype}) : std::nullopt;
    }

    // `without` is told, with KXRESULT_NOT_FOUND, when the routine is gone.
    template <class Out>
    KXRESULT tell(Out* out, const auto& read, Out without = {}) {
        const std::optional<Routine> found = routine();
        return found ? kxi_put(out, static_cast<Out>(read(*found)))
                     : kxi_put(out, without, KXRESULT_NOT_FOUND);
    }

    KXRESULT tell_text(KXIString** out, const char16_t* (*read)(const Routine&)) {
        const std::optional<Routine> found = routine();
        if (!found)
            return kxi_refuse(out, KXRESULT_NOT_FOUND);
        const char16_t* text = read(*found);
        return kxi_give_text(out, text ? text : u"");
    }

    const KXCachedList<KXIVariableDef>& variables(KXCachedList<KXIVariableDef>& list, auto make) {
        if (const std::optional<Routine> found = list.empty() ? routine() : std::nullopt)
            list = kx_cache_all(make(session(), found->type, found->prototype, lockGroupId()));
        return list;
    }
    const KXCachedList<KXIVariableDef>& arguments() { return variables(arguments_, kx_new_arguments); }
    const KXCachedList<KXIVariableDef>& locals() { return variables(locals_, kx_new_local_variables); }
    const KXCachedList<KXIClassDef>& exceptions();

    const OB_PROPERTY_ENTRY* properties() const override {
        return ob_find_routine_properties(runtime(), resolve(place_.definer), place_.vtable_id);
    }

    const Place place_;
    KXCached<KXITypeDef> return_type_;
    KXCached<KXIVariableCardinalityDef> return_cardinality_;
    KXCachedList<KXIVariableDef> arguments_;
    KXCachedList<KXIVariableDef> locals_;
    KXCachedList<KXIClassDef> exceptions_;
};

// A delivered library has no sources, and the text is then empty.
KXRESULT KXScriptDefLocal::GetSource(KXIString** out) {
    const std::optional<Routine> found = routine();
    if (!found)
        return kxi_refuse(out, KXRESULT_NOT_FOUND);
    const OB_ROUTINE_ENTRY* script = kx_script_of(found->type, found->prototype);
    const bool has_source = script && found->group() != runtime()->sys_group &&
                            ob_load_group_source(runtime(), found->group()->id);
    return kxi_give_text(out, has_source ? ob_text_of(script) : u"");
}

KXRESULT KXScriptDefLocal::GetReturnType(KXITypeDef** out) {
    if (const std::optional<Routine> found = return_type_ ? std::nullopt : routine()) {
        const OB_CLASS_KEY key = ob_class_key(found->group()->id, found->prototype.return_type);
        return_type_ = kx_cache(kx_new_type_definition(session(), key));
    }
    return kxi_give(out, return_type_.get(), KXRESULT_NOT_FOUND);
}

KXRESULT KXScriptDefLocal::GetReturnCardinality(KXIVariableCardinalityDef** out) {
    if (!return_cardinality_)
        return_cardinality_ =
            kx_cache(kx_new_cardinality(session(), ob_key_group(place_.definer), KXShape()));
    return kxi_give(out, return_cardinality_.get());
}

const KXCachedList<KXIClassDef>& KXScriptDefLocal::exceptions() {
    const std::optional<Routine> found = exceptions_.empty() ? routine() : std::nullopt;
    if (!found)
        return exceptions_;
    const uint32_t count = found->prototype.throws_count();
    const auto* handles = reinterpret_cast<const uint16_t*>(
        ob_checked_const(found->group()->types->pool, found->prototype.throws, count * sizeof(uint16_t)));
    for (const uint16_t handle : std::span(handles, handles ? count : 0))
        exceptions_.push_back(
            kx_cache(kx_new_class_definition(session(), ob_class_key(found->group()->id, handle))));
    return exceptions_;
}

std::vector<Place> list_places(COB_THIS* ctx, const OB_CLASS_REF& type, OB_PROTO_LIST_KIND kind) {
    uint32_t count;
    uint32_t incomplete;
    const auto names = ob_own(
        ctx, ob_get_type_proto_names(ctx, type.group, type.handle, kind, true, false, &count, &incomplete));
    std::vector<Place> places;
    std::unordered_map<uint16_t, size_t> positions;
    for (const OB_PROTO_NAME& name : std::span(names.get(), count)) {
        const size_t position = positions.try_emplace(name.vtable_id, places.size()).first->second;
        places.resize(positions.size());
        places[position] = {ob_class_key(name.group, name.handle), name.prototype, name.vtable_id,
                            ob_class_key(type.group->id, type.handle)};
    }
    return places;
}

} // namespace

std::vector<KXIScriptDef*> kx_new_class_scripts(const KXSessionRef& session, const OB_CLASS_REF& type) {
    std::vector<KXIScriptDef*> scripts;
    for (const OB_PROTO_LIST_KIND kind : {OB_LIST_FUNCTIONS, OB_LIST_EVENTS}) {
        for (const Place& place : list_places(session->runtime(), type, kind))
            scripts.push_back(new KXScriptDefLocal(session, place));
    }
    return scripts;
}

KXIScriptDef* ob_find_script_definition(const KXSessionRef& session, const char16_t* name) {
    uint16_t group;
    uint16_t handle;
    const uint32_t id = ob_global_func_decl_search(session->runtime(), name, &group, &handle);
    const OB_TYPE_DESCRIPT* type = ob_declared_descriptor(ob_group_data(session->runtime(), group), handle);
    const OB_PROTOTYPE* prototype = type ? ob_routine_prototype(type, id) : nullptr;
    if (!prototype)
        return nullptr;
    return new KXScriptDefLocal(session, {ob_class_key(group, handle),
                                          static_cast<uint16_t>(prototype - type->prototypes),
                                          prototype->vtable_id, ob_class_key(group, OB_NO_CLASS)});
}
