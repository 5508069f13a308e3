// What all definitions have in common: their references, their script instances and their properties.
//
// A definition names what it describes by group id and handle, and looks it up anew for each question. So it
// never points into a group, and when the group or the runtime is gone it answers KXRESULT_NOT_FOUND.
#pragma once

#include "classes/sources/obproperty.h"
#include "native/kxlevel.h"
#include "native/reflection/kxtypeinfo.h"
#include "native/values/kxilist.h"

// A definition starts without a reference. Of those that it gets, one may be a cache's and one its script
// instance's; the others are its users'. While there are two or more, they keep a group locked.
class KXLocalDef : public TalvicLevelObject {
public:
    uint32_t AddRef();
    uint32_t Release();

    void enterCache();
    void leaveCache();

    // The instance is made on first use, and has a reference until the second function is called.
    OB_OBJECT* getScriptInstance(COB_THIS* ctx);
    void releaseScriptInstance(COB_THIS* ctx);

    const KXSessionRef& session() const { return session_; }
    COB_THIS* runtime() const { return session_->runtime(); }

protected:
    KXLocalDef(KXSessionRef session, uint16_t lock_group)
        : TalvicLevelObject(OB_HOLDER_WEAK), session_(std::move(session)), lock_group_(lock_group) {}

    uint16_t lockGroupId() const { return lock_group_; }
    // The result is OB_NO_CLASS_REF when the class or the runtime is gone.
    OB_CLASS_REF resolve(OB_CLASS_KEY key) const;

private:
    bool has_users() const { return references_ > uint32_t{cached_} + mirrored_; }

    const KXSessionRef session_;
    const uint16_t lock_group_;
    uint32_t references_ = 0;
    bool cached_ = false;
    bool mirrored_ = false;
    bool locks_group_ = false;
    bool counts_in_session_ = false;
};

// The result is null for an object that is no definition of the engine's.
inline KXLocalDef* kx_definition_of(KXIUnknown* object) {
    return dynamic_cast<KXLocalDef*>(object);
}

// Names that begin with U+0001 are the engine's or the compiler's own; no source can spell them.
inline bool kx_is_internal(const char16_t* name) {
    return name[0] == u'\1';
}

// Takes the cache's reference on a new definition.
template <class Interface>
KXCached<Interface> kx_cache(Interface* definition) {
    kx_definition_of(definition)->enterCache();
    return KXCached<Interface>(definition);
}

template <class Interface>
KXCachedList<Interface> kx_cache_all(const std::vector<Interface*>& definitions) {
    KXCachedList<Interface> list;
    for (Interface* definition : definitions)
        list.push_back(kx_cache(definition));
    return list;
}

template <class Interface>
KXRESULT kx_give_at(Interface** out, const KXCachedList<Interface>& list, uint32_t index,
                    KXRESULT without = KXRESULT_NOT_FOUND) {
    return kxi_give(out, index < list.size() ? list[index].get() : nullptr, without);
}

// Hands out a new list of the definitions, which are plain or owning pointers.
template <class List>
KXRESULT kx_give_list(List** out, const auto& definitions) {
    const Counted<List> list(new KXLinkedList<List>);
    for (const auto& definition : definitions)
        list->Add(std::to_address(definition));
    return kxi_give(out, list.get());
}

// A definition with its interface.
template <class Interface>
class KXDefinition : public KXLocalDef, public Interface {
public:
    KXRESULT QueryInterface(const KXIID& id, void** out) final {
        const bool known =
            id == Interface::ID || (std::derived_from<Interface, KXITypeDef> && id == KXITypeDef::ID);
        return known ? kxi_put(out, static_cast<Interface*>(this), KXRESULT_TRUE) : KXRESULT_OK;
    }
    uint32_t AddRef() final { return KXLocalDef::AddRef(); }
    uint32_t Release() final { return KXLocalDef::Release(); }

protected:
    using KXLocalDef::KXLocalDef;
};

// --- Properties --------------------------------------------------------------------------------------------

struct KXProperty {
    std::u16string_view name;
    std::u16string_view value;
};
// The entry may be null. A property that it hasn't got is empty.
uint32_t kx_property_count(const OB_PROPERTY_ENTRY* entry);
KXProperty kx_property_at(const OB_PROPERTY_ENTRY* entry, uint32_t index);
KXRESULT kx_find_property(const OB_PROPERTY_ENTRY* entry, uint32_t* index, KXIString* name,
                          KXIString** value);

// Adds the four operations that the definitions of classes, scripts and variables have under the same names.
template <class Definition>
class KXWithProperties : public Definition {
public:
    KXRESULT GetPropertyName(uint32_t index, KXIString** out) final {
        return kxi_give_text(out, kx_property_at(properties(), index).name);
    }
    KXRESULT GetPropertyValue(uint32_t index, KXIString** out) final {
        return kxi_give_text(out, kx_property_at(properties(), index).value);
    }
    KXRESULT FindProperty(uint32_t* index, KXIString* name, KXIString** value) final {
        return kx_find_property(properties(), index, name, value);
    }
    KXRESULT GetPropertyCount(uint32_t* out) final { return kxi_put(out, kx_property_count(properties())); }

protected:
    using Definition::Definition;
    virtual const OB_PROPERTY_ENTRY* properties() const = 0;
};
