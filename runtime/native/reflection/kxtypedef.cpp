#include "native/reflection/kxtypedef.h"

#include "classes/routines/obslots.h"
#include "classes/types/obenum.h"
#include "classes/types/obtype.h"
#include "core/context/objapi.h"
#include "core/context/obowned.h"
#include "engine/calls/rtargs.h"
#include "groups/loading/obgrptab.h"
#include "numbers/classes.h"
#include "shr/text/shr_text.h"

#include <ranges>

// --- Every type --------------------------------------------------------------------------------------------

OB_CLASS_KEY kx_defining_key(COB_THIS* runtime, OB_CLASS_KEY key) {
    const OB_CLASS_REF type =
        ob_names_class(ob_key_type(key)) ? ob_resolve_class(runtime, key) : OB_NO_CLASS_REF;
    return ob_class_key(type.group ? type.group->id : OB_NO_GROUP, type.handle);
}

std::u16string kx_qualified_class_name(COB_THIS* runtime, const OB_CLASS_REF& type) {
    const std::u16string name = ot_get_class_name(runtime, type.group, type.handle);
    if (type.group == runtime->sys_group || shr_names_equal(name, type.group->name_text()))
        return name;
    return type.group->name_text() + (u"`" + name);
}

template <class Interface>
KXRESULT KXTypeDefinitionLocal<Interface>::GetName(KXIString** out) {
    const uint16_t type = ob_key_type(key_);
    if (!ob_names_class(type)) {
        const char16_t* name = ob_type_info(type).name;
        return kxi_give_text(out,
                             type == OB_VOID || type >= OB_VALUE_TYPES || kx_is_internal(name) ? u"" : name);
    }
    const OB_CLASS_REF found = described();
    return found.group ? kxi_give_text(out, kx_qualified_class_name(this->runtime(), found))
                       : kxi_refuse(out, KXRESULT_NOT_FOUND);
}

template <class Interface>
KXRESULT KXTypeDefinitionLocal<Interface>::GetLibraryName(KXIString** out) {
    const OB_GROUP_SLOT* slot =
        this->runtime() ? ob_group_slot(this->runtime(), ob_key_group(key_)) : nullptr;
    return slot && slot->library ? kxi_give_text(out, slot->library->name)
                                 : kxi_refuse(out, KXRESULT_NOT_FOUND);
}

template <class Interface>
KXRESULT KXTypeDefinitionLocal<Interface>::GetDataTypeOf(KXIString** out) {
    COB_THIS* ctx = this->runtime();
    if (!ctx)
        return kxi_refuse(out, KXRESULT_NOT_FOUND);
    OB_CLASS_REF type = {described().group, ob_key_type(key_)};
    if (std::same_as<Interface, KXIClassDef> && type.group)
        type.handle = ob_get_ancestor_system_class(ctx, &type.group, type.handle);
    const bool has_type = type.handle != OB_VOID && ob_handle_kind(type.handle) != OB_HANDLE_NONE;
    return kxi_give_text(out, has_type ? ot_get_class_name(ctx, type.group, type.handle) : u"[No Type]");
}

template <class Interface>
KXRESULT KXTypeDefinitionLocal<Interface>::GetIsVariableLength(KXBOOL* out) {
    const uint16_t type = ob_key_type(key_);
    return kxi_put(out, type == OB_STRING || type == OB_ANY || type == OB_BINARY);
}

template <class Interface>
KXRESULT KXTypeDefinitionLocal<Interface>::GetIsSystemType(KXBOOL* out) {
    const OB_HANDLE_KIND kind = ob_handle_kind(ob_key_type(key_));
    return kxi_put(out, kind == OB_HANDLE_SYSTEM, kind == OB_HANDLE_NONE ? KXRESULT_NOT_FOUND : KXRESULT_OK);
}

template <class Interface>
KXRESULT KXTypeDefinitionLocal<Interface>::GetIsVisualType(KXBOOL* out) {
    return kxi_put(out, descends_from(classes::graphicobject));
}

template <class Interface>
KXRESULT KXTypeDefinitionLocal<Interface>::GetIsStructure(KXBOOL* out) {
    return kxi_put(out, descends_from(classes::structure));
}

template <class Interface>
bool KXTypeDefinitionLocal<Interface>::descends_from(uint16_t system_class) const {
    COB_THIS* ctx = this->runtime();
    const OB_CLASS_REF type = described();
    return type.group &&
           ob_is_an_ancestor(ctx, type.group, type.handle, ctx->sys_group, system_class, nullptr);
}

template class KXTypeDefinitionLocal<KXIClassDef>;

// --- Simple types and enumerations -------------------------------------------------------------------------

namespace {

class KXSimpleTypeDefinitionLocal final : public KXTypeDefinitionLocal<KXISimpleTypeDef> {
public:
    using KXTypeDefinitionLocal::KXTypeDefinitionLocal;

    const char16_t* className() const override { return u"SimpleTypeDefinition"; }
    KXRESULT GetCategory(KXITypeCategory* out) override { return kxi_put(out, KXITypeCategory::Simple); }
};

class KXEnumerationItemDefinitionLocal final : public KXDefinition<KXIEnumerationItemDef> {
public:
    KXEnumerationItemDefinitionLocal(KXSessionRef session, uint16_t lock_group, const OB_ENUM_INFO& item)
        : KXDefinition(std::move(session), lock_group), name_(item.name), value_(item.value) {}

    const char16_t* className() const override { return u"EnumerationItemDefinition"; }
    KXRESULT GetName(KXIString** out) override { return kxi_give_text(out, name_); }
    KXRESULT GetValue(uint32_t* out) override { return kxi_put(out, static_cast<uint32_t>(value_)); }

private:
    const std::u16string name_;
    const int32_t value_;
};

class KXEnumerationDefinitionLocal final : public KXTypeDefinitionLocal<KXIEnumerationDef> {
public:
    using KXTypeDefinitionLocal::KXTypeDefinitionLocal;

    const char16_t* className() const override { return u"EnumerationDefinition"; }
    KXRESULT GetCategory(KXITypeCategory* out) override { return kxi_put(out, KXITypeCategory::Enumeration); }

    KXRESULT GetItemValue(uint32_t item, uint32_t* out) override {
        return item - 1 < items().size() ? items()[item - 1]->GetValue(out)
                                         : kxi_refuse(out, KXRESULT_NO_ITEM);
    }
    KXRESULT GetItemName(uint32_t item, KXIString** out) override {
        return item - 1 < items().size() ? items()[item - 1]->GetName(out)
                                         : kxi_refuse(out, KXRESULT_NO_ITEM);
    }
    KXRESULT GetItemCount(int32_t* out) override {
        return kxi_put(out, static_cast<int32_t>(items().size()),
                       items().empty() ? KXRESULT_NO_ITEM : KXRESULT_OK);
    }

    const KXCachedList<KXIEnumerationItemDef>& items() {
        const OB_CLASS_REF type = items_.empty() ? described() : OB_NO_CLASS_REF;
        if (!type.group)
            return items_;
        uint32_t count;
        const auto stored =
            ob_own(runtime(), ob_get_type_enum_info(runtime(), type.group, type.handle, &count));
        for (const OB_ENUM_INFO& item : std::views::reverse(std::span(stored.get(), count))) {
            items_.push_back(kx_cache<KXIEnumerationItemDef>(
                new KXEnumerationItemDefinitionLocal(session(), lockGroupId(), item)));
        }
        return items_;
    }

private:
    KXCachedList<KXIEnumerationItemDef> items_;
};

} // namespace

KXITypeDef* kx_new_type_definition(const KXSessionRef& session, OB_CLASS_KEY key) {
    COB_THIS* ctx = session->runtime();
    if (!ob_is_class_type(ob_key_type(key)))
        return new KXSimpleTypeDefinitionLocal(session, ob_class_key(ctx->sys_group_id, ob_key_type(key)));
    const OB_CLASS_KEY defining = kx_defining_key(ctx, key);
    if (ob_key_type(defining) != OB_NO_CLASS && ob_is_class_enum(ctx, defining))
        return new KXEnumerationDefinitionLocal(session, defining);
    return kx_new_class_definition(session, defining);
}

KXRESULT kx_enumeration_item(KXIEnumerationDef* enumeration, uint32_t index, KXIEnumerationItemDef** out) {
    return kx_give_at(out, static_cast<KXEnumerationDefinitionLocal*>(enumeration)->items(), index,
                      KXRESULT_NO_ITEM);
}
