// The classes `zephraorb` and `corbaobject`. The client library never releases an ORB, so the object's field
// holds the handle itself, and there is nothing to end.
#include "appserver/connections/zepsession.h"
#include "classes/queries/obclassinfo.h"
#include "classes/types/obtype.h"
#include "core/values/otassign.h"
#include "engine/calls/fncall.h"
#include "numbers/classes.h"
#include "numbers/fields.h"

namespace {

enum Result : int32_t { ORB_DONE = 0, ORB_MISSING = -1, NO_SESSION = -2, NO_OBJECT = -6 };

CORBA_ORB orb_of(COB_THIS* ctx, FnThis self) {
    return {reinterpret_cast<ZepORB*>(ob_get_longptr_field(ctx, self.instance, fields::orb::orb_))};
}

ZepORB* new_orb(const char16_t* options) try {
    SMI_PROPERTY settings;
    settings.setProperty(u"__RawInitString", options);
    std::vector<ZepString> words;
    for (const std::u16string& word : settings.getPropertyArray())
        words.emplace_back(word);
    return zep_orb_with(words).handle;
} catch (const CORBA_Exception&) {
    return nullptr;
}

// The proxy gets a connection of its own, whose errors go to the ORB object's event.
int32_t string_to_object(COB_THIS* ctx, FnThis self, FnText text, OB_REFPAK* variable) try {
    const CORBA_ORB orb = orb_of(ctx, self);
    OB_LOCAL_SESSION* session = ob_get_local_session(ctx);
    if (!orb.handle || !session)
        return orb.handle ? NO_SESSION : ORB_MISSING;
    const Counted<ZEP_RemoteSession> remote = obZepCreateConnection(*session, self.instance);
    CORBA_Object object = orb.resolve_initial_references(ZepString(text).c_str());
    if (object.is_nil())
        return NO_OBJECT;
    const OB_FOREIGN_CLASS type =
        variable ? OB_FOREIGN_CLASS(ctx, ob_class_key(variable->group, variable->type)) : OB_FOREIGN_CLASS();
    OB_OBJECT* made;
    if (!type || remote->createProxy(std::move(object), type.name(), type.name(), &made) < 0)
        return KX_FAIL;
    RootHolder proxy = made;
    const bool is_assigned = ot_assign_ref_obinst(ctx, variable, made, 0, classes::corbaobject);
    proxy.release(ctx); // The variable may be a field of another proxy, which keeps nothing here.
    return is_assigned ? ORB_DONE : KX_FAIL;
} catch (const CORBA_Exception&) {
    return NO_OBJECT;
}

std::u16string object_to_string(COB_THIS* ctx, FnThis self, OB_OBJECT* proxy) try {
    const ZEP_TARGET* target = ZEP_TARGET::of(proxy);
    return target && !target->object.is_nil() ? orb_of(ctx, self).object_to_string(target->object).wide()
                                              : u"";
} catch (const CORBA_Exception&) {
    return u"";
}

} // namespace

uint32_t DKXORB_Create(COB_THIS* ctx, uint32_t) {
    return ob_get_obinst_system_class(ctx, ctx->curr_instance) == classes::zephraorb &&
           fn_return(ctx, FnLongPtr{});
}

uint32_t DKXORB_Destroy(COB_THIS* ctx, uint32_t) {
    ob_set_longptr_field(ctx, ctx->curr_instance, fields::orb::orb_, 0);
    return fn_return(ctx, int16_t{0});
}

uint32_t DKXORB_Init(COB_THIS* ctx, uint32_t) {
    return fn_call(ctx, [=](FnThis self, FnNullable<const char16_t*> options) -> FnNullable<int32_t> {
        ZepORB* handle = new_orb(options.value);
        ob_set_longptr_field(ctx, self.instance, fields::orb::orb_, reinterpret_cast<uintptr_t>(handle));
        return {handle ? ORB_DONE : ORB_MISSING, options.null};
    });
}

uint32_t DKXORB_StringToObject(COB_THIS* ctx, uint32_t) {
    return fn_call(ctx, [=](FnThis self, FnText text) {
        return string_to_object(ctx, self, text, ot_arg_packet(ot_get_next_lvalue_arg(ctx)));
    });
}

uint32_t DKXORB_ResolveInitialReferences(COB_THIS* ctx, uint32_t count) {
    return DKXORB_StringToObject(ctx, count);
}

uint32_t DKXORB_ObjectToString(COB_THIS* ctx, uint32_t) {
    return fn_call(ctx, object_to_string);
}

// It is the create event of `corbaobject`, whose instances can only be proxies.
uint32_t fnLocalCorbaObjectError(COB_THIS* ctx, uint32_t) {
    rt_error(ctx, errors::corba_object_not_local);
    return fn_return(ctx, int16_t{-1});
}
