#include "native/values/kxiblob.h"

#include "kx_types.h"
#include "native/values/kxiobject.h"

#include <cstring>
#include <memory>

namespace {

// The engine's blobs have no more bytes than scripts can count.
constexpr uint32_t MAX_LENGTH = INT32_MAX;

class KXIBlobImpl final : public KXIObject<KXIBlob, KXIBlobRuntime> {
public:
    using Block = std::unique_ptr<uint8_t[]>; // It holds an OB_BLOB and its bytes.

    explicit KXIBlobImpl(Block block) : block_(std::move(block)) {}

    template <class Interface>
    static KXRESULT create(uint32_t length, const void* bytes, Interface** out) {
        Block block(length <= MAX_LENGTH ? new (std::nothrow) uint8_t[sizeof(OB_BLOB) + length]() : nullptr);
        if (!block)
            return kxi_refuse(out);
        OB_BLOB* blob = new (block.get()) OB_BLOB{length};
        if (bytes)
            std::memcpy(blob->bytes(), bytes, length);
        return kxi_create<KXIBlobImpl>(out, std::move(block));
    }

    template <class Interface>
    static KXRESULT copy(const OB_BLOB* blob, Interface** out) {
        return blob ? create(blob->size, blob->bytes(), out) : kxi_create<KXIBlobImpl>(out, nullptr);
    }

    KXRESULT GetLength(uint32_t* out) override {
        return blob() ? kxi_put(out, blob()->size) : kxi_refuse(out);
    }
    KXRESULT GetData(uint8_t** out) override {
        return blob() ? kxi_put(out, blob()->bytes()) : kxi_refuse(out);
    }

    KXRESULT SetBytes(uint32_t offset, KXIBlob* source) override {
        const auto bytes = kxi_bytes_of(source);
        if (!bytes || !has_range(offset, bytes->size()))
            return KXRESULT_FAIL;
        std::memmove(blob()->bytes() + offset, bytes->data(), bytes->size());
        return KXRESULT_OK;
    }

    KXRESULT GetSubBlob(uint32_t offset, uint32_t length, KXIBlob** out) override {
        return has_range(offset, length) ? create(length, blob()->bytes() + offset, out) : kxi_refuse(out);
    }

    KXRESULT Copy(KXIBlob** out) override { return copy(blob(), out); }
    KXRESULT IsNull(KXBOOL* out) override { return kxi_put(out, !blob()); }
    KXRESULT GetData(const OB_BLOB** out) override { return kxi_put(out, blob()); }

private:
    OB_BLOB* blob() const { return reinterpret_cast<OB_BLOB*>(block_.get()); }
    bool has_range(uint64_t offset, uint64_t length) const {
        return blob() && offset + length <= blob()->size;
    }

    const Block block_;
};

} // namespace

std::optional<std::span<const uint8_t>> kxi_bytes_of(KXIBlob* blob) {
    uint32_t length;
    uint8_t* bytes;
    if (!blob || blob->GetLength(&length) < 0 || blob->GetData(&bytes) < 0)
        return std::nullopt;
    return std::span<const uint8_t>(bytes, length);
}

KXRESULT CreateKXIBlob(uint32_t length, const void* bytes, KXIBlob** out) {
    return KXIBlobImpl::create(length, bytes, out);
}

KXRESULT CreateKXIBlobRuntime(const OB_BLOB* blob, KXIBlobRuntime** out) {
    return KXIBlobImpl::copy(blob, out);
}
