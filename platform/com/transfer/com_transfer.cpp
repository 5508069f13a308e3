#include "com/com_transfer.h"

#include "shr/text/shr_text.h"
#include "ws/ws_message.h"

#include <algorithm>

struct ComBlock {
    std::string bytes;
};

ComBlock* com_block_make(size_t size) {
    ComOwnedBlock block(new ComBlock);
    return com_block_resize(block.get(), size) ? block.release() : nullptr;
}

ComBlock* com_block_copy(std::string_view bytes) {
    ComBlock* block = com_block_make(bytes.size());
    if (block)
        std::ranges::copy(bytes, block->bytes.data());
    return block;
}

std::span<char> com_block_lock(ComBlock* block) {
    return block->bytes;
}

std::string_view com_block_bytes(const ComBlock* block) {
    return block ? block->bytes : std::string_view();
}

bool com_block_resize(ComBlock* block, size_t size) try {
    block->bytes.resize(size);
    return true;
} catch (const std::exception&) {
    return false;
}

void com_block_free(ComBlock* block) {
    delete block;
}

uint16_t com_format_number(std::u16string_view name) {
    std::u16string lowered(name);
    std::ranges::transform(lowered, lowered.begin(), shr_lower_unit);
    return static_cast<uint16_t>(ws_register_message(lowered));
}

void com_medium_release(ComMedium* medium) {
    const ComMedium old = std::exchange(*medium, {});
    if (old.kind == TYMED_ISTREAM)
        Counted<IStream>::adopt(old.stream);
    else if (old.kind == TYMED_ISTORAGE)
        Counted<IStorage>::adopt(old.storage);
    else if (old.kind != TYMED_NULL && !old.owner)
        com_block_free(old.block);
    Counted<KX_UNKNOWN>::adopt(old.owner);
}

// --- Data objects ------------------------------------------------------------------------------------------

std::optional<size_t> ComDataSource::position_of(const ComFormat& wanted) const {
    const auto found = std::ranges::find_if(formats_, [&](const ComFormat& each) {
        return each.number == wanted.number && each.aspect == wanted.aspect && each.medium & wanted.medium;
    });
    return found == formats_.end() ? std::nullopt : std::optional<size_t>(found - formats_.begin());
}

int32_t ComDataSource::GetDataHere(const ComFormat& format, ComMedium* medium) {
    if (format.medium != TYMED_ISTORAGE || medium->kind != TYMED_ISTORAGE)
        return DV_E_FORMATETC;
    ComMedium own;
    int32_t result = GetData(format, &own);
    if (result >= 0)
        result = own.storage->CopyTo(medium->storage);
    com_medium_release(&own);
    return result;
}

int32_t ComDataSource::QueryGetData(const ComFormat& format) {
    return position_of(format) ? S_OK : DV_E_FORMATETC;
}

int32_t ComDataSource::GetCanonicalFormatEtc(const ComFormat& format, ComFormat* out) {
    *out = format;
    return S_OK;
}

int32_t ComDataSource::EnumFormatEtc(uint32_t direction, IEnumFORMATETC** out) {
    com_give(direction == DATADIR_GET ? new KXENUMFORMATETC(this, formats_) : nullptr, out);
    return *out ? S_OK : E_NOTIMPL;
}

// --- Enumerators -------------------------------------------------------------------------------------------

int32_t KXENUMFORMATETC::Next(uint32_t wanted, ComFormat* out, uint32_t* fetched) {
    const bool has_some = out && position_ < formats_.size();
    const size_t count = has_some ? std::min<size_t>(wanted, formats_.size() - position_) : 0;
    std::ranges::copy(formats_.subspan(position_, count), out);
    position_ += count;
    if (fetched)
        *fetched = static_cast<uint32_t>(count);
    return has_some ? S_OK : E_FAIL;
}

int32_t KXENUMFORMATETC::Skip(uint32_t count) {
    if (position_ + count >= formats_.size())
        return E_FAIL;
    position_ += count;
    return S_OK;
}

int32_t KXENUMFORMATETC::Reset() {
    position_ = 0;
    return S_OK;
}

int32_t KXENUMFORMATETC::Clone(IEnumFORMATETC** out) {
    auto* clone = new KXENUMFORMATETC(outer_.get(), formats_);
    clone->position_ = position_;
    return com_give(clone, out);
}
