#include "classes/types/obdigest.h"

#include "classes/routines/obproto.h"
#include "classes/types/obenum.h"
#include "classes/types/obtype.h"

#include <span>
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

    // Groups can know one class by names that differ in what stands before the class's own.
    void add_type(const OB_GROUP* group, uint16_t type) {
        const char16_t* name =
            ob_handle_kind(type) == OB_HANDLE_GROUP ? ob_declared_name(group, type) : nullptr;
        if (!name)
            return add(type);
        const std::u16string_view full = name;
        for (const char16_t unit : full.substr(full.find_last_of(u":`") + 1))
            add(unit);
    }

    uint16_t bits(uint32_t count) const {
        const uint32_t mixed = sum_ ^ sum_ >> 16;
        return static_cast<uint16_t>(mixed & ((1u << count) - 1));
    }

private:
    static constexpr uint32_t PRIME = 0x01000193;

    uint32_t sum_ = 0x811C9DC5;
};

} // namespace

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
