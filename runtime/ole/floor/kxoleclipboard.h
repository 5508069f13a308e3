// An OLE object on the clipboard.
#pragma once

#include "com/com_transfer.h"

// The numbers of the formats in which OLE objects travel.
struct KXOLE_FORMATS {
    uint16_t embed_source = com_format_number(u"Embed Source");
    uint16_t embedded_object = com_format_number(u"Embedded Object");
    uint16_t object_descriptor = com_format_number(u"Object Descriptor");
    uint16_t link_source = com_format_number(u"Link Source");
    uint16_t link_source_descriptor = com_format_number(u"Link Source Descriptor");

    // Those that a control can paste, the best first.
    std::array<ComFormat, 5> table = {{{.number = embed_source, .medium = TYMED_ISTORAGE},
                                       {.number = embedded_object, .medium = TYMED_ISTORAGE},
                                       {.number = object_descriptor},
                                       {.number = CF_METAFILEPICT, .medium = TYMED_MFPICT},
                                       {.number = CF_UNICODETEXT}}};
};
const KXOLE_FORMATS& KXOLE_Formats();

// It gives the descriptor, a copy of the storage, and the object's type name as its text; all else is asked
// of the object's own data object. Each copy to the clipboard makes a new one.
class KXOLECLIPBOARDDATAOBJECT final : public ComObject<IDataObject> {
public:
    static int32_t SetClipboard(Counted<IDataObject> data, Counted<IStorage> storage,
                                ComOwnedBlock descriptor, bool offers_link);
    static bool IsSet(); // by this thread, and not rendered yet

    int32_t QueryInterface(const KX_GUID& interface, void** out) override;
    int32_t GetData(const ComFormat& format, ComMedium* out) override;
    int32_t GetDataHere(const ComFormat& format, ComMedium* medium) override;
    int32_t QueryGetData(const ComFormat& format) override;
    int32_t GetCanonicalFormatEtc(const ComFormat& format, ComFormat* out) override;
    int32_t SetData(const ComFormat&, ComMedium*, int32_t) override { return DV_E_FORMATETC; }
    int32_t EnumFormatEtc(uint32_t direction, IEnumFORMATETC** out) override;
    int32_t DAdvise(const ComFormat& format, uint32_t flags, KX_UNKNOWN* sink, uint32_t* cookie) override;
    int32_t DUnadvise(uint32_t cookie) override;
    int32_t EnumDAdvise(KX_UNKNOWN** out) override;

private:
    KXOLECLIPBOARDDATAOBJECT() = default;
    int32_t type_name(std::string* bytes) const;

    Counted<IDataObject> data_;
    Counted<IStorage> storage_;
    ComOwnedBlock descriptor_;
    bool offers_link_ = false;
};
