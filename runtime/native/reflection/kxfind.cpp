/*
 * Finds classes, scripts and types by name for callers that have a context. The OBFind functions
 * pass a finder to look_up, which checks the arguments and takes the session from the context.
 * Class names go through kx_find_named_type, which searches for the global name and then, if one
 * follows, for the inner name in its group.
 */
#include "native/reflection/kxfind.h"

#include "classes/types/obancest.h"
#include "classes/types/oblowername.h"
#include "classes/types/obtype.h"
#include "core/context/objapi.h"
#include "engine/calls/rtargs.h"
#include "groups/loading/obliblist.h"
#include "native/reflection/kxscriptdef.h"
#include "native/reflection/kxtypedef.h"
#include "numbers/classes.h"

namespace {

bool has_class(OB_CLASS_KEY key) {
    return ob_names_class(ob_key_type(key));
}

// The search for global classes passes over applications other than the session's own.
OB_CLASS_KEY ob_find_global_class(COB_THIS* ctx, const char16_t* name) {
    OB_CLASS_KEY key = ob_class_by_name(ctx, name);
    uint32_t failed = 0;
    // The libraries are tried in order only while the name is still unknown; a failed search ends
    // the loop as well.
    for (OB_LIBRARY* library : ob_libraries_of(ctx->lib_list)) {
        if (has_class(key) || failed)
            break;
        key = ob_global_srch_in_lib(ctx, library, name, classes::application, &failed);
    }
    return key;
}

// No reference is added to what the finder returns, and a name that isn't found sets the result to
// null.
template <class Interface>
KXRESULT look_up(Interface* (*find)(const KXSessionRef&, const char16_t*), COB_THIS* ctx,
                 const char16_t* name, Interface** out) {
    if (!ctx || !name || !out)
        return kxi_refuse(out);
    *out = find(ob_get_typeinfo_session(ctx), name);
    return *out ? KXRESULT_OK : KXRESULT_NOT_FOUND;
}

} // namespace

OB_CLASS_KEY kx_find_named_type(COB_THIS* ctx, const std::u16string& name) {
    // For outer`inner the quote is at 5: outer is searched for globally, then inner in the group
    // where it was found. Without a quote, substr takes the whole name.
    const size_t quote = name.find(u'`');
    const OB_CLASS_KEY outer = ob_find_global_class(ctx, name.substr(0, quote).c_str());
    if (quote == name.npos || !has_class(outer))
        return kx_defining_key(ctx, outer);
    return kx_defining_key(ctx, ob_class_reference(ctx, ob_key_group(outer), name.c_str() + quote + 1));
}

KXIClassDef* ob_find_class_definition(const KXSessionRef& session, const char16_t* name) {
    const OB_CLASS_KEY key = kx_find_named_type(session->runtime(), name);
    // Enumerations turn up in the same name search, but have no class definition;
    // ob_find_type_definition accepts them.
    return has_class(key) && !ob_is_class_enum(session->runtime(), key)
               ? kx_new_class_definition(session, key)
               : nullptr;
}

KXITypeDef* ob_find_type_definition(const KXSessionRef& session, const char16_t* name) {
    // Built-in types come first, so a class with the name of one isn't found here.
    if (const uint16_t built_in = ot_type_srch(LowerName(name).text()); built_in != OB_NO_ID)
        return kx_new_type_definition(session, ob_class_key(OB_NO_GROUP, built_in));
    const OB_CLASS_KEY key = kx_find_named_type(session->runtime(), name);
    return has_class(key) ? kx_new_type_definition(session, key) : nullptr;
}

KXRESULT OBFindClassDefinition(COB_THIS* ctx, KXISession*, const char16_t* name, KXIClassDef** out) {
    return look_up(ob_find_class_definition, ctx, name, out);
}

KXRESULT OBFindScriptDefinition(COB_THIS* ctx, KXISession*, const char16_t* name, KXIScriptDef** out) {
    return look_up(ob_find_script_definition, ctx, name, out);
}

KXRESULT OBFindTypeDefinition(COB_THIS* ctx, KXISession*, const char16_t* name, KXITypeDef** out) {
    return look_up(ob_find_type_definition, ctx, name, out);
}
