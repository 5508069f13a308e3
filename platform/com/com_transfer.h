// Handing data from one object to another, in any of several formats; and the clipboard.
#pragma once

#include "com/com_storage.h"

#include <optional>
#include <span>
#include <vector>

// --- Blocks ------------------------------------------------------------------------------------------------

// Memory of an exact size. New bytes are zero; its address holds until it is resized.
struct ComBlock;
ComBlock* com_block_make(size_t size); // Both are null without memory.
ComBlock* com_block_copy(std::string_view bytes);
std::span<char> com_block_lock(ComBlock* block);
std::string_view com_block_bytes(const ComBlock* block); // Null is empty.
[[nodiscard]] bool com_block_resize(ComBlock* block, size_t size);
void com_block_free(ComBlock* block);
struct ComBlockDeleter {
    void operator()(ComBlock* block) const { com_block_free(block); }
};
using ComOwnedBlock = std::unique_ptr<ComBlock, ComBlockDeleter>;

// --- Formats and media -------------------------------------------------------------------------------------

constexpr uint16_t CF_BITMAP = 2, CF_METAFILEPICT = 3, CF_UNICODETEXT = 13;
// The same number for the same name, in any letter case, throughout the process, from 0xC000 up.
uint16_t com_format_number(std::u16string_view name);

constexpr uint32_t DVASPECT_CONTENT = 1, DVASPECT_ICON = 4;
constexpr uint32_t TYMED_NULL = 0, TYMED_HGLOBAL = 1, TYMED_ISTREAM = 4, TYMED_ISTORAGE = 8, TYMED_GDI = 16,
                   TYMED_MFPICT = 32;
constexpr uint32_t DATADIR_GET = 1, DATADIR_SET = 2;

struct ComFormat {
    uint16_t number = 0;
    uint32_t aspect = DVASPECT_CONTENT;
    int32_t index = -1;
    uint32_t medium = TYMED_HGLOBAL; // One who asks may name several.

    bool operator==(const ComFormat&) const = default;
};

struct ComMedium {
    uint32_t kind = TYMED_NULL;
    union {
        ComBlock* block = nullptr; // Pictures too travel as their bytes.
        IStream* stream;
        IStorage* storage;
    };
    KX_UNKNOWN* owner = nullptr; // With one, the block is the owner's.
};
void com_medium_release(ComMedium* medium);

class IEnumFORMATETC : public KX_UNKNOWN {
public:
    static constexpr KX_GUID IID = com_standard_id(0x103);
    virtual int32_t Next(uint32_t wanted, ComFormat* out, uint32_t* fetched) = 0;
    virtual int32_t Skip(uint32_t count) = 0;
    virtual int32_t Reset() = 0;
    virtual int32_t Clone(IEnumFORMATETC** out) = 0;
};

class IDataObject : public KX_UNKNOWN {
public:
    static constexpr KX_GUID IID = com_standard_id(0x10E);
    virtual int32_t GetData(const ComFormat& format, ComMedium* out) = 0;
    virtual int32_t GetDataHere(const ComFormat& format, ComMedium* medium) = 0;
    virtual int32_t QueryGetData(const ComFormat& format) = 0;
    virtual int32_t GetCanonicalFormatEtc(const ComFormat& format, ComFormat* out) = 0;
    virtual int32_t SetData(const ComFormat& format, ComMedium* medium, int32_t take_over) = 0;
    virtual int32_t EnumFormatEtc(uint32_t direction, IEnumFORMATETC** out) = 0;
    virtual int32_t DAdvise(const ComFormat& format, uint32_t flags, KX_UNKNOWN* sink, uint32_t* cookie) = 0;
    virtual int32_t DUnadvise(uint32_t cookie) = 0;
    virtual int32_t EnumDAdvise(KX_UNKNOWN** out) = 0;
};

// The base of a data object that only gives, and tells nobody of changes.
class ComDataSource : public ComObject<IDataObject> {
public:
    int32_t GetDataHere(const ComFormat& format, ComMedium* medium) override; // for storages
    int32_t QueryGetData(const ComFormat& format) override;
    int32_t GetCanonicalFormatEtc(const ComFormat& format, ComFormat* out) override;
    int32_t SetData(const ComFormat&, ComMedium*, int32_t) override { return DV_E_FORMATETC; }
    int32_t EnumFormatEtc(uint32_t direction, IEnumFORMATETC** out) override;
    int32_t DAdvise(const ComFormat&, uint32_t, KX_UNKNOWN*, uint32_t*) override {
        return OLE_E_ADVISENOTSUPPORTED;
    }
    int32_t DUnadvise(uint32_t) override { return OLE_E_ADVISENOTSUPPORTED; }
    int32_t EnumDAdvise(KX_UNKNOWN**) override { return OLE_E_ADVISENOTSUPPORTED; }

protected:
    std::optional<size_t> position_of(const ComFormat& wanted) const;

    std::vector<ComFormat> formats_;
};

// It lists formats that belong to the outer object, which it holds. What would begin at the end or skip to it
// gives E_FAIL, and fewer formats than wanted are a success.
class KXENUMFORMATETC final : public ComObject<IEnumFORMATETC> {
public:
    KXENUMFORMATETC(KX_UNKNOWN* outer, std::span<const ComFormat> formats)
        : outer_(outer), formats_(formats) {}

    int32_t Next(uint32_t wanted, ComFormat* out, uint32_t* fetched) override;
    int32_t Skip(uint32_t count) override;
    int32_t Reset() override;
    int32_t Clone(IEnumFORMATETC** out) override;

private:
    const Counted<KX_UNKNOWN> outer_;
    const std::span<const ComFormat> formats_;
    size_t position_ = 0;
};

// --- The clipboard -----------------------------------------------------------------------------------------
// It holds an object until another one or a new text takes its place. The object's text is the clipboard's
// text at once; the rest is asked for when it is needed, and on the object's own thread only.

int32_t com_clipboard_set(IDataObject* object); // Null empties it.
// Where there is no object for this thread, it is one that offers the text, if there is any.
Counted<IDataObject> com_clipboard_get();
// Replaces the calling thread's object by a copy of all that it offers, which serves every thread.
void com_clipboard_flush();
