#include "core/values/ottypes.h"

#include "classes/types/obtype.h"
#include "groups/loading/obgrptab.h"

const OB_TYPE_INFO ob_type_table[OB_VALUE_TYPES] = {
    {u"\1void", OT_ATTR_OPEN, OB_KIND_NONE, 0, OB_CONST_TEXT},
    {u"integer", OT_ATTR_NUMBER, OB_KIND_WORD, 0, OB_CONST_TEXT},
    {u"long", OT_ATTR_NUMBER, OB_KIND_LONG, 0, OB_CONST_TEXT},
    {u"real", OT_ATTR_NUMBER, OB_KIND_REAL, 0, OB_CONST_TEXT},
    {u"double", OT_ATTR_NUMBER, OB_KIND_POINTER, sizeof(double), OB_CONST_DOUBLE},
    {u"decimal", OT_ATTR_NUMBER, OB_KIND_POINTER, sizeof(ShrDecimal), OB_CONST_DECIMAL},
    {u"string", OT_ATTR_TEXT, OB_KIND_POINTER, 0, OB_CONST_TEXT},
    {u"boolean", OT_ATTR_EXACT, OB_KIND_WORD, 0, OB_CONST_TEXT},
    {u"any", OT_ATTR_OPEN, OB_KIND_WORD, 0, OB_CONST_TEXT},
    {u"unsignedinteger", OT_ATTR_NUMBER, OB_KIND_WORD, 0, OB_CONST_TEXT},
    {u"unsignedlong", OT_ATTR_NUMBER, OB_KIND_LONG, 0, OB_CONST_TEXT},
    {u"blob", OT_ATTR_EXACT, OB_KIND_POINTER, 0, OB_CONST_TEXT},
    {u"date", OT_ATTR_TEXT, OB_KIND_POINTER, sizeof(ShrDateTime), OB_CONST_DATETIME},
    {u"time", OT_ATTR_TEXT, OB_KIND_POINTER, sizeof(ShrDateTime), OB_CONST_DATETIME},
    {u"datetime", OT_ATTR_TEXT, OB_KIND_POINTER, sizeof(ShrDateTime), OB_CONST_DATETIME},
    {u"\1cursor", OT_ATTR_EXACT, OB_KIND_CONSTANT, sizeof(OB_STATEMENT::record), OB_CONST_STATEMENT},
    {u"\1dbproc", OT_ATTR_EXACT, OB_KIND_CONSTANT, sizeof(OB_STATEMENT::record), OB_CONST_STATEMENT},
    {u"\1basictype", OT_ATTR_OPEN, OB_KIND_NONE, 0, OB_CONST_TEXT},
    {u"character", OT_ATTR_TEXT, OB_KIND_WORD, 0, OB_CONST_TEXT},
    {u"longptr", OT_ATTR_NUMBER, OB_KIND_HANDLE, 0, OB_CONST_TEXT},
    {u"longlong", OT_ATTR_NUMBER, OB_KIND_POINTER, sizeof(int64_t), OB_CONST_LONGLONG},
    {u"byte", OT_ATTR_NUMBER, OB_KIND_WORD, 0, OB_CONST_TEXT},
};

const OB_TYPE_NAME ob_type_keywords[OB_TYPE_KEYWORDS] = {
    {u"\1basictype", OB_BASIC},
    {u"\1cursor", OB_CURSOR},
    {u"\1dbproc", OB_PROC},
    {u"\1void", OB_VOID},
    {u"any", OB_ANY},
    {u"blob", OB_BINARY},
    {u"boolean", OB_BOOL},
    {u"byte", OB_BYTE},
    {u"char", OB_CHAR},
    {u"character", OB_CHAR},
    {u"date", OB_DATE},
    {u"datetime", OB_DATETIME},
    {u"dec", OB_DEC},
    {u"decimal", OB_DEC},
    {u"double", OB_DOUBLE},
    {u"int", OB_INT},
    {u"integer", OB_INT},
    {u"long", OB_LONG},
    {u"longlong", OB_LONGLONG},
    {u"longptr", OB_HANDLE},
    {u"objhandle", OB_HANDLE},
    {u"real", OB_FLOAT},
    {u"string", OB_STRING},
    {u"time", OB_TIME},
    {u"uint", OB_UINT},
    {u"ulong", OB_ULONG},
    {u"unsignedint", OB_UINT},
    {u"unsignedinteger", OB_UINT},
    {u"unsignedlong", OB_ULONG},
    {u"vartype", OB_ANY},
};

// Null for built-in types, and for classes that aren't there.
static const OB_TYPE_DECL* class_declaration(COB_THIS* ctx, OB_GROUP* group, uint16_t type) {
    if (ob_handle_kind(type) == OB_HANDLE_SYSTEM)
        group = ctx->sys_group;
    const OB_TYPE_DESCRIPT* descriptor =
        ob_names_class(type) ? ob_get_class_entry(ctx, &group, type) : nullptr;
    return descriptor ? descriptor->decl : nullptr;
}

uint16_t ot_type_node_flags(COB_THIS* ctx, OB_CLASS_KEY type_and_group) {
    const uint16_t type = ob_key_type(type_and_group);
    const OB_STORAGE_KIND storage = ob_type_info(type).storage;
    if (storage != OB_KIND_NONE)
        return ob_with_subkind(ob_with_storage(0, storage), type == OB_DEC ? OB_DEC_NO_SCALE : 0);

    OB_GROUP* group = ob_is_class_type(type) ? ob_group_data(ctx, ob_key_group(type_and_group)) : nullptr;
    const OB_TYPE_DECL* declaration = class_declaration(ctx, group, type);
    if (declaration && declaration->kind() == OB_TYPE_ENUM)
        return ob_with_subkind(ob_with_storage(0, OB_KIND_WORD), OB_CLASS_ENUM);
    const bool automatic = declaration && declaration->flags & OB_DECL_AUTOMATIC;
    return ob_with_subkind(ob_with_storage(0, OB_KIND_POINTER), automatic ? OB_CLASS_AUTOMATIC : 0);
}
