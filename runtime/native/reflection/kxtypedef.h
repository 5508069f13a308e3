// The definitions of types: what all of them answer, and how one of the right kind is made.
#pragma once

#include "native/reflection/kxdefinition.h"

// The key is that of a built-in type with the system group, or of a class or enumeration with the group that
// defines it. A class that couldn't be found has OB_NO_CLASS.
template <class Interface>
class KXTypeDefinitionLocal : public KXDefinition<Interface> {
public:
    KXTypeDefinitionLocal(KXSessionRef session, OB_CLASS_KEY key)
        : KXDefinition<Interface>(std::move(session), ob_key_group(key)), key_(key) {}

    KXRESULT GetName(KXIString** out) final;
    KXRESULT GetLibraryName(KXIString** out) final;
    KXRESULT GetDataTypeOf(KXIString** out) final;
    KXRESULT GetIsVariableLength(KXBOOL* out) final;
    KXRESULT GetIsSystemType(KXBOOL* out) final;
    KXRESULT GetIsVisualType(KXBOOL* out) final;
    KXRESULT GetIsStructure(KXBOOL* out) final;

protected:
    OB_CLASS_KEY key() const { return key_; }
    OB_CLASS_REF described() const { return this->resolve(key_); }

private:
    bool descends_from(uint16_t system_class) const;

    const OB_CLASS_KEY key_;
};
extern template class KXTypeDefinitionLocal<KXIClassDef>;

// New definitions have no reference yet, and need a session that hasn't ended. The key may be a type as any
// group sees it.
KXITypeDef* kx_new_type_definition(const KXSessionRef& session, OB_CLASS_KEY key);
KXIClassDef* kx_new_class_definition(const KXSessionRef& session, OB_CLASS_KEY key);

// The key of a class or enumeration as the group that defines it has it; OB_NO_CLASS when there is none.
OB_CLASS_KEY kx_defining_key(COB_THIS* runtime, OB_CLASS_KEY key);
// It is the name by which the class is found: "outer`inner" for one that doesn't give its group its name.
std::u16string kx_qualified_class_name(COB_THIS* runtime, const OB_CLASS_REF& type);

// The index counts from 0.
KXRESULT kx_enumeration_item(KXIEnumerationDef* enumeration, uint32_t index, KXIEnumerationItemDef** out);
