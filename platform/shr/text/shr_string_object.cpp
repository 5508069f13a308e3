#include "shr/text/shr_string_object.h"

#include <atomic>
#include <new>
#include <string>
#include <utility>

namespace {

class TextObject final : public ShrString {
public:
    explicit TextObject(std::u16string text) : text_(std::move(text)) {}

    uint32_t AddRef() override { return ++references_; }

    uint32_t Release() override {
        const uint32_t left = --references_;
        if (left == 0)
            delete this;
        return left;
    }

    int32_t getText(const char16_t** text) const override {
        *text = text_.c_str();
        return 0;
    }

    int32_t join(const ShrString* other, ShrString** joined) const override;

private:
    std::atomic<uint32_t> references_ = 1;
    const std::u16string text_;
};

int32_t create(const char16_t* first, const char16_t* second, ShrString** out) try {
    *out = new TextObject(std::u16string(first) + second);
    return 0;
} catch (const std::exception&) { // no memory, or longer than a text can be
    return SHR_OUT_OF_MEMORY;
}

int32_t TextObject::join(const ShrString* other, ShrString** joined) const {
    *joined = nullptr;
    const char16_t* text = nullptr;
    const int32_t status = other ? other->getText(&text) : SHR_BAD_POINTER;
    return status < 0 ? status : create(text_.c_str(), text, joined);
}

} // namespace

int32_t shr_string_create(const char16_t* text, ShrString** out) {
    *out = nullptr;
    return text ? create(text, u"", out) : SHR_BAD_POINTER;
}
