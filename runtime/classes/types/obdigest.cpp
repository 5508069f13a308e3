#include "classes/types/obdigest.h"

#include "classes/routines/obproto.h"
#include "classes/routines/obslots.h"
#include "classes/types/obancest.h"
#include "classes/types/obenum.h"
#include "classes/types/obtype.h"
#include "numbers/classes.h"

#include <string_view>

uint16_t ob_shape_of(COB_THIS* ctx, OB_GROUP* group, uint16_t type, bool array) {
    constexpr uint16_t OBJECT = 0x40, ENUMERATED = 0x41, ARRAY = 0x100;
    static_assert(OB_VALUE_TYPES <= OBJECT);
    if (ob_is_class_type(type))
        type = ob_is_type_enum(ctx, group, type) ? ENUMERATED : OBJECT;
    return static_cast<uint16_t>(OB_SHAPE | type | (array ? ARRAY : 0));
}

namespace {

class Digest {
public:
    void add(uint32_t number) { sum_ = (sum_ ^ number) * PRIME; }

    void add_type(const OB_GROUP* group, uint16_t type) {
        add_type(type, ob_handle_kind(type) == OB_HANDLE_GROUP ? ob_declared_name(group, type) : nullptr);
    }

    // Groups can know one class by names that differ in what stands before the class's own.
    void add_type(uint16_t type, const char16_t* name) {
        if (!name)
            return add(type);
        const std::u16string_view full = name;
        add_text(full.substr(full.find_last_of(u":`") + 1));
    }

    void add_text(std::u16string_view text) {
        for (const char16_t unit : text)
            add(unit);
    }

    uint32_t sum() const { return sum_; }

    uint16_t bits(uint32_t count) const {
        const uint32_t mixed = sum_ ^ sum_ >> 16;
        return static_cast<uint16_t>(mixed & ((1u << count) - 1));
    }

private:
    static constexpr uint32_t PRIME = 0x01000193;

    uint32_t sum_ = 0x811C9DC5;
};

} // namespace

// A group can have a handle of its own for a system class, so that counts by its name too.
uint16_t ob_field_digest(COB_THIS* ctx, const OB_GROUP* group, uint16_t type, bool array,
                         std::span<const OB_BOUNDS> bounds) {
    Digest digest;
    const bool is_system = ob_handle_kind(type) == OB_HANDLE_SYSTEM;
    digest.add_type(type, ob_names_class(type) ? ob_declared_name(is_system ? ctx->sys_group : group, type)
                                               : nullptr);
    digest.add(array);
    for (const OB_BOUNDS& dimension : bounds) {
        digest.add(static_cast<uint32_t>(dimension.lower));
        digest.add(static_cast<uint32_t>(dimension.upper));
    }
    return OB_FIELD_DIGEST | digest.bits(OB_FIELD_DIGEST_BITS);
}

uint16_t ob_variable_digest(COB_THIS* ctx, OB_GROUP* group, uint16_t type, bool array,
                            std::span<const OB_BOUNDS> bounds) {
    const bool is_object = ob_names_class(type) && !ob_is_type_enum(ctx, group, type);
    return ob_field_digest(ctx, group, is_object ? classes::korvobject : type, array, bounds);
}

bool ob_is_field_as_noted(COB_THIS* ctx, const OB_FIELD_REFERENCE& field, uint16_t noted) {
    if (field.declaration & OB_FIELD_NO_PLACE)
        return false;
    if ((noted & OB_FIELD_DIGEST) == OB_FIELD_DIGEST)
        return noted == ob_field_digest(ctx, field.type_group, field.type, field.array, field.bounds);
    const bool is_told = ob_handle_kind(noted) == ob_handle_kind(OB_SHAPE);
    return !is_told || noted == ob_shape_of(ctx, field.type_group, field.type, field.array);
}

std::vector<uint32_t> ob_named_fields(COB_THIS* ctx, OB_CLASS_KEY type) {
    std::vector<uint32_t> all;
    AncestorWalk walk(ctx, ob_resolve_class(ctx, type));
    do {
        const auto [group, handle] = walk.at();
        const LookSymTable* fields = ob_get_field_symtab(ctx, group, handle);
        std::vector<uint32_t> own;
        for (uint32_t id = 0; fields && id < fields->lookup->used; ++id) {
            const OB_LOOKUP_ENTRY* field = ob_looksym_entry(fields, id);
            if (!field || field->declaration & OB_FIELD_NO_PLACE)
                continue;
            Digest digest;
            digest.add_text(ob_looksym_name(fields, field));
            digest.add(ob_field_digest(ctx, group, field->node.type, field->node.is_array(),
                                       ob_field_bounds(fields, *field)));
            own.push_back(digest.sum());
        }
        all.insert(all.begin(), own.begin(), own.end());
    } while (walk.up());
    return all;
}

uint16_t ob_signature_digest(const OB_GROUP* group, const OB_PROTOTYPE& prototype) {
    Digest digest;
    digest.add_type(group, prototype.return_type);
    for (const OB_ARGUMENT& argument :
         std::span(ob_proto_arguments(group, &prototype), prototype.argument_count())) {
        digest.add(argument.flags);
        digest.add_type(group, argument.type);
    }
    const uint16_t bits = digest.bits(OB_SIGNATURE_DIGEST_BITS);
    return bits == OB_NO_DIGEST ? 1 : bits;
}
