// The definitions of classes. They keep nothing themselves: their lists lie in the runtime's reflection
// cache.
#include "classes/calls/obsearch.h"
#include "classes/routines/obslots.h"
#include "classes/types/obclass.h"
#include "classes/types/obtype.h"
#include "h/kxreflect.h"
#include "native/kxargumenttext.h"
#include "native/reflection/kxscriptdef.h"
#include "native/reflection/kxtypedef.h"
#include "native/reflection/kxvariabledef.h"
#include "numbers/classes.h"
#include "shr/files/shr_library.h"

#include <algorithm>

namespace {

using NewClasses = std::vector<KXIClassDef*>;

// --- Related classes ---------------------------------------------------------------------------------------

const OB_CLASS_DECL* declaration_of(const OB_CLASS_REF& type) {
    const OB_TYPE_DESCRIPT* descriptor = ob_declared_descriptor(type.group, type.handle);
    return descriptor ? descriptor->class_decl : nullptr;
}

// RELATIVE picks which handle of the declaration to follow, the ancestor's or the enclosing
// class's. The handle counts within the class's own group, and kx_defining_key then leads to the
// group that defines that class. The result has one definition or none, so that a single relative
// can be cached just like a list.
template <uint16_t OB_CLASS_DECL::*RELATIVE>
NewClasses new_relative(const KXSessionRef& session, const OB_CLASS_REF& type) {
    const OB_CLASS_KEY key =
        kx_defining_key(session->runtime(), ob_class_key(type.group->id, declaration_of(type)->*RELATIVE));
    return ob_key_type(key) == OB_NO_CLASS ? NewClasses() : NewClasses{kx_new_class_definition(session, key)};
}

// Those are the classes that the source declares within the outer one, and for a global class also the
// structures of its group. Classes that the engine has derived from an ancestor's nested ones have no source.
bool is_nested_in(COB_THIS* ctx, const OB_CLASS_REF& outer, const OB_TYPE_DESCRIPT& type) {
    const uint16_t handle = type.decl->handle;
    if (type.class_decl->enclosing == outer.handle && type.decl->flags & OB_DECL_SOURCE_REPLACED)
        return true;
    // The loop over the group meets the outer class too. Without the first test a global structure
    // would count as nested in itself.
    return handle != outer.handle && declaration_of(outer)->enclosing == OB_NO_CLASS &&
           ob_is_an_ancestor(ctx, outer.group, handle, ctx->sys_group, classes::structure, nullptr);
}

// The class's own come first, then those of each ancestor that lies in another group of the application.
NewClasses new_nested_classes(const KXSessionRef& session, const OB_CLASS_REF& type) {
    COB_THIS* ctx = session->runtime();
    NewClasses nested;
    for (AncestorWalk walk(ctx, type); walk.at().group != ctx->sys_group;) {
        const OB_CLASS_REF outer = walk.at();
        uint32_t position = 0;
        uint16_t handle;
        OB_TYPE_KIND kind;
        while (ob_get_next_type(ctx, outer.group, &position, &handle, &kind)) {
            if (kind == OB_TYPE_CLASS &&
                is_nested_in(ctx, outer, *ob_declared_descriptor(outer.group, handle)))
                nested.push_back(kx_new_class_definition(session, ob_class_key(outer.group->id, handle)));
        }
        // The loop above has already covered the whole group, so the walk goes on only when the
        // next ancestor lies in a different one. For a class in group A with an ancestor in B and
        // the next in B again, it reads A and B once each.
        if (!walk.up() || walk.at().group == outer.group)
            break;
    }
    return nested;
}

// The entry is read as UTF-16 up to its first zero. The text is empty when there is no such entry.
std::u16string read_entry_text(const char16_t* library_name, const std::u16string& entry) {
    // The deleter closes the library on the early return and at the end. One that didn't open is
    // null, and unique_ptr then calls nothing.
    const std::unique_ptr<ShrLibrary, void (*)(ShrLibrary*)> library(
        shr_lib_open(library_name, ShrLibMode::Read), shr_lib_close);
    if (!library || shr_lib_open_entry(library.get(), entry.c_str(), ShrLibMode::Read, nullptr) < 0)
        return {};
    const std::span<const uint8_t> bytes = shr_lib_entry_bytes(library.get());
    // An odd last byte is dropped: 7 bytes give 3 units. The bytes are copied rather than read in
    // place, since a span of bytes promises no alignment for char16_t, and the copy outlives the
    // library.
    std::u16string units(bytes.size() / sizeof(char16_t), 0);
    std::copy_n(bytes.data(), units.size() * sizeof(char16_t), reinterpret_cast<uint8_t*>(units.data()));
    return units.c_str();
}

// --- The definition ----------------------------------------------------------------------------------------

class KXClassDefLocal final : public KXWithProperties<KXTypeDefinitionLocal<KXIClassDef>> {
public:
    KXClassDefLocal(const KXSessionRef& session, OB_CLASS_KEY key) : KXWithProperties(session, key) {}

    const char16_t* className() const override { return u"ClassDefinition"; }
    KXRESULT GetCategory(KXITypeCategory* out) override { return kxi_put(out, KXITypeCategory::Class); }

    // A class without an ancestor and one that is gone both have an empty list here, so both
    // answer KXRESULT_NOT_FOUND.
    KXRESULT GetAncestor(KXIClassDef** out) override {
        return kx_give_at(out, cached(&KXClassRecord::ancestor, new_relative<&OB_CLASS_DECL::ancestor>), 0);
    }
    KXRESULT GetWithInClass(KXIClassDef** out) override {
        return kx_give_at(out, cached(&KXClassRecord::enclosing, new_relative<&OB_CLASS_DECL::enclosing>), 0);
    }
    KXRESULT GetIsAutoinstantiate(KXBOOL* out) override {
        const OB_CLASS_REF type = described();
        const OB_TYPE_DESCRIPT* descriptor = ob_declared_descriptor(type.group, type.handle);
        return descriptor ? kxi_put(out, (descriptor->decl->flags & OB_DECL_AUTOMATIC) != 0)
                          : kxi_refuse(out, KXRESULT_NOT_FOUND);
    }

    // The counts and the indexed getters read the same cached lists. While those stay in the
    // cache, each index below the count has a definition, and asking twice gives the same one.
    KXRESULT GetNumNstClasses(int32_t* out) override { return give_count(out, nested()); }
    KXRESULT GetNumVariables(int32_t* out) override { return give_count(out, variables()); }
    KXRESULT GetNumScripts(int32_t* out) override { return give_count(out, scripts()); }

    KXRESULT GetNestedClassAt(uint32_t index, KXIClassDef** out) override {
        return kx_give_at(out, nested(), index);
    }
    KXRESULT GetVariableAt(uint32_t index, KXIVariableDef** out) override {
        return kx_give_at(out, variables(), index);
    }
    KXRESULT GetScriptAt(uint32_t index, KXIScriptDef** out) override {
        return kx_give_at(out, scripts(), index);
    }

    // The lists of variables and scripts have definitions of their own, which lock no group while they lie
    // there.
    KXRESULT GetNestedClassList(KXIClassDefList** out) override { return kx_give_list(out, nested()); }
    KXRESULT GetVariableList(KXIVariableDefList** out) override {
        return kx_give_list(out, made_by(kx_new_class_variables));
    }
    KXRESULT GetScriptList(KXIScriptDefList** out) override {
        return kx_give_list(out, made_by(kx_new_class_scripts));
    }

    KXRESULT FindMatchingFunction(KXIString* name, KXIString* const* arguments, uint32_t count,
                                  KXIScriptDef** out) override;
    KXRESULT GetBinEntryText(KXIString** out) override;

private:
    template <class Interface>
    using Maker = std::vector<Interface*> (*)(const KXSessionRef& session, const OB_CLASS_REF& type);

    // The class is looked up before the maker runs, and one without a declaration gives an empty
    // list. For this reason new_relative can use the declaration of its class without a test.
    template <class Interface>
    std::vector<Interface*> made_by(Maker<Interface> make) const {
        const OB_CLASS_REF type = described();
        return declaration_of(type) ? make(session(), type) : std::vector<Interface*>();
    }

    // The pointer to member picks one list of the class's record. An empty optional means that the
    // list has not been made yet, while an empty list is a known answer and is not made again. The
    // returned reference points into the record, so it must not be kept beyond the current call.
    template <class Interface>
    const KXCachedList<Interface>& cached(std::optional<KXCachedList<Interface>> KXClassRecord::*list,
                                          Maker<Interface> make) const {
        static const KXCachedList<Interface> NONE;
        if (!described().group)
            return NONE;
        if (const auto& known = kx_class_record(runtime(), key()).*list)
            return *known;
        // The record is looked up again once the maker has run, so no reference into the cache is
        // held while new definitions are made. kx_cache_all takes the cache's reference on each of
        // them before the list is stored.
        KXCachedList<Interface> made = kx_cache_all(made_by(make));
        return (kx_class_record(runtime(), key()).*list).emplace(std::move(made));
    }

    const KXCachedList<KXIClassDef>& nested() const {
        return cached(&KXClassRecord::nested, new_nested_classes);
    }
    const KXCachedList<KXIVariableDef>& variables() const {
        return cached(&KXClassRecord::variables, kx_new_class_variables);
    }
    const KXCachedList<KXIScriptDef>& scripts() const {
        return cached(&KXClassRecord::scripts, kx_new_class_scripts);
    }

    static KXRESULT give_count(int32_t* out, const auto& list) {
        return kxi_put(out, static_cast<int32_t>(list.size()));
    }

    std::optional<uint32_t> find_overload(const char16_t* name, std::span<KXIString* const> arguments) const;

    const OB_PROPERTY_ENTRY* properties() const override {
        return ob_find_class_properties(runtime(), described());
    }
};

// The result is the slot of the function that fits best.
std::optional<uint32_t> KXClassDefLocal::find_overload(const char16_t* name,
                                                       std::span<KXIString* const> arguments) const {
    OB_CLASS_REF type = described();
    if (!type.group)
        return std::nullopt;
    // Each text is read in terms of the class's group, and the first that can't be read ends the
    // search without a result.
    std::vector<KXArgumentText> read;
    for (KXIString* text : arguments) {
        std::optional<KXArgumentText> argument =
            kx_read_argument_text(runtime(), type.group, kxi_text_of(text));
        if (!argument)
            return std::nullopt;
        read.push_back(std::move(*argument));
    }
    std::vector<OB_ACTUAL> actuals(read.size());
    std::ranges::transform(read, actuals.begin(), &KXArgumentText::actual);
    OB_SEARCH_RESULT found;
    if (!ob_type_proto_search(runtime(), &type.group, &type.handle, name, false, OB_UNRESTRICTED,
                              actuals.data(), static_cast<uint32_t>(actuals.size()), false, &found))
        return std::nullopt;
    return found.vtable_id;
}

KXRESULT KXClassDefLocal::FindMatchingFunction(KXIString* name, KXIString* const* arguments, uint32_t count,
                                               KXIScriptDef** out) {
    // With a count of 0, arguments may be null, as null plus 0 makes an empty range. An argument
    // without text fails all_of, so find_overload gets only texts that are there.
    if (!kxi_text_of(name) || (count && !arguments) ||
        !std::all_of(arguments, arguments + count, kxi_text_of))
        return kxi_refuse(out);
    if (const std::optional<uint32_t> slot = find_overload(kxi_text_of(name), {arguments, count})) {
        for (const KXCached<KXIScriptDef>& script : scripts()) {
            if (uint16_t vtable_id; script->GetVtableId(&vtable_id) >= 0 && vtable_id == *slot)
                return kxi_give(out, script.get());
        }
    }
    // Finding no function is an ordinary answer with a null result, unlike missing arguments,
    // which are refused.
    return kxi_put(out, nullptr);
}

// The entry has the class's name with .bin added, such as w_main.bin for w_main, and lies in the
// library that GetLibraryName gives. A missing name gives the same empty text as a missing entry.
KXRESULT KXClassDefLocal::GetBinEntryText(KXIString** out) {
    Counted<KXIString> library;
    Counted<KXIString> name;
    if (GetLibraryName(library.receive()) < 0 || GetName(name.receive()) < 0)
        return kxi_give_text(out, u"");
    return kxi_give_text(
        out, read_entry_text(kxi_text_of(library.get()), kxi_text_of(name.get()) + std::u16string(u".bin")));
}

} // namespace

// The key is brought to the defining group first. Two keys that reach one class through different
// groups thus share one record in the cache.
KXIClassDef* kx_new_class_definition(const KXSessionRef& session, OB_CLASS_KEY key) {
    return new KXClassDefLocal(session, kx_defining_key(session->runtime(), key));
}

// The result is also null when the session's runtime has ended.
COB_THIS* kx_runtime_of(KXIClassDef* definition) {
    const KXLocalDef* local = kx_definition_of(definition);
    return local ? local->runtime() : nullptr;
}
