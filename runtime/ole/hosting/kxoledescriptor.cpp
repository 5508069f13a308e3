/*
 * Builds and reads the descriptor that tells a paste or a drop what object is offered. The stored
 * form is a fixed header followed by two UTF-16 texts, which the header finds by offsets from its
 * own start. A descriptor is made either from a live object, which is asked for its class, extent
 * and status, or from a data object, whose formats are tried in order of how much they tell.
 */
#include "ole/hosting/kxoledescriptor.h"

#include "com/com_classes.h"
#include "ole/floor/kxoleclipboard.h"
#include "shr/text/shr_encoding.h"

#include <cstring>

namespace {

struct StoredDescriptor {
    uint32_t size;
    KX_GUID class_id;
    uint32_t aspect;
    WsSize extent;
    WsPoint position;
    uint32_t status;
    uint32_t user_type; // Type and source are offsets, or 0.
    uint32_t source;
};
// The header is copied to and from the bytes as a block, so padding or a changed field would break
// the exchange with other programs.
static_assert(sizeof(StoredDescriptor) == 52);

const ShrEncoding WIDE = ShrEncoding::UTF16LE;

// The format holds three texts, each ended by a null: ProgID, document and item. The source
// becomes the readable type, the document and the item with spaces between, such as "Worksheet
// C:\a.xls R1C1".
std::optional<KXOLE_OBJECTDESCRIPTOR> descriptor_of_owner_link(const std::string& bytes) {
    std::u16string rest = WIDE.decode(bytes);
    const auto next = [&] {
        // c_str() cuts at the first null, and the erase then drops the text with its null. When
        // nothing is left, both do nothing and the text is empty.
        const std::u16string text = rest.c_str();
        rest.erase(0, text.size() + 1);
        return text;
    };
    const std::u16string prog_id = next(), document = next(), item = next();
    const std::u16string type = com_registry_text(prog_id).value_or(u"");
    return KXOLE_OBJECTDESCRIPTOR{.class_id = com_class_of_prog_id(prog_id).value_or(IID_NULL),
                                  .user_type = type,
                                  .source = type + u' ' + document + u' ' + item};
}

} // namespace

std::string KXOLE_BuildObjectDescriptor(const KXOLE_OBJECTDESCRIPTOR& descriptor) {
    // Room for the header is kept first and filled last, because its size and offsets are known
    // only after the texts are appended.
    std::string bytes(sizeof(StoredDescriptor), '\0');
    const auto append = [&](const std::u16string& text) {
        const uint32_t offset = text.empty() ? 0 : bytes.size();
        if (offset)
            bytes += WIDE.encode(text + u'\0');
        return offset;
    };
    const uint32_t user_type = append(descriptor.user_type);
    // An empty source stores the user type a second time. With "Chart" and no source, the type is
    // at 52, its 12 bytes end at 64, the copy starts there and the size is 76.
    const uint32_t source = append(descriptor.source.empty() ? descriptor.user_type : descriptor.source);
    const StoredDescriptor stored = {static_cast<uint32_t>(bytes.size()),
                                     descriptor.class_id,
                                     descriptor.aspect,
                                     descriptor.extent,
                                     descriptor.position,
                                     descriptor.status,
                                     user_type,
                                     source};
    std::memcpy(bytes.data(), &stored, sizeof stored);
    return bytes;
}

std::optional<KXOLE_OBJECTDESCRIPTOR> KXOLE_ReadObjectDescriptor(std::string_view bytes) {
    StoredDescriptor stored;
    // The stored size isn't consulted; the length of the bytes themselves sets the limit.
    if (bytes.size() < sizeof stored)
        return std::nullopt;
    std::memcpy(&stored, bytes.data(), sizeof stored);
    // This keeps substr below from throwing. An offset equal to the length passes and gives an
    // empty text.
    if (std::max(stored.user_type, stored.source) > bytes.size())
        return std::nullopt;
    const auto text = [=](uint32_t offset) {
        return std::u16string(offset ? WIDE.decode(bytes.substr(offset)).c_str() : u"");
    };
    return KXOLE_OBJECTDESCRIPTOR{stored.class_id,    stored.aspect, stored.extent,
                                  stored.position,    stored.status, text(stored.user_type),
                                  text(stored.source)};
}

KXOLE_OBJECTDESCRIPTOR KXOLE_GetObjectDescriptorFromObject(const Counted<IOleObject>& object,
                                                           std::u16string source, uint32_t aspect) {
    KXOLE_OBJECTDESCRIPTOR descriptor = {.aspect = aspect,
                                         .user_type = com_user_type(object, USERCLASSTYPE_FULL).value_or(u""),
                                         .source = std::move(source)};
    // The codes of these three calls are ignored, so an object that refuses one still gets a
    // descriptor.
    com_invoke(object, &IOleObject::GetUserClassID, &descriptor.class_id);
    com_invoke(object, &IOleObject::GetExtent, aspect, &descriptor.extent);
    com_invoke(object, &IOleObject::GetMiscStatus, aspect, &descriptor.status);
    ComMoniker name;
    // Any answer but E_NOINTERFACE marks a link, even one whose source can't be had. A link's own
    // source replaces the caller's.
    if (com_invoke(object, &IOleLink::GetSourceMoniker, &name) != E_NOINTERFACE) {
        descriptor.user_type.insert(0, u"Linked ");
        descriptor.source = name.display_name();
    } else if (descriptor.source.empty() && com_invoke(object, &IOleObject::GetMoniker, &name) >= 0) {
        descriptor.source = name.display_name();
    }
    return descriptor;
}

std::optional<KXOLE_OBJECTDESCRIPTOR> KXOLE_GetObjectDescriptorFromData(IDataObject* data) {
    // An offered descriptor settles the answer: if it is malformed, the later formats aren't
    // tried.
    if (const auto bytes = com_offered_bytes(data, {KXOLE_Formats().object_descriptor}))
        return KXOLE_ReadObjectDescriptor(*bytes);
    if (const auto bytes = com_offered_bytes(data, {com_format_number(u"OwnerLink")}))
        return descriptor_of_owner_link(*bytes);
    const auto file = com_offered_file(data);
    if (!file)
        return std::nullopt;
    KX_GUID class_id;
    // A file without a class of its own is described as a package.
    if (com_class_of_file(*file, &class_id) < 0)
        class_id = COM_PACKAGE_CLASS;
    return KXOLE_OBJECTDESCRIPTOR{
        .class_id = class_id, .user_type = com_user_type_of_class(class_id), .source = *file};
}
