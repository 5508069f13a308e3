// String objects, which carry every text of the native interface.
#include "native/values/kxiblob.h"
#include "native/values/kxiobject.h"

#include <algorithm>
#include <cstring>

namespace {

using Text = std::u16string_view;

Text text_or_empty(KXIString* string) {
    const char16_t* text = kxi_text_of(string);
    return text ? text : u"";
}

class KXIStringImpl final : public KXIObject<KXIString, KXIStringToBlob> {
public:
    explicit KXIStringImpl(std::optional<Text> text) : text_(text) {}

    KXRESULT GetText(const char16_t** out) override { return kxi_put(out, text_ ? text_->c_str() : nullptr); }
    KXRESULT GetLength(uint32_t* out) override { return kxi_put(out, length()); }
    KXRESULT GetCharAt(uint32_t index, char16_t* out) override {
        return index < length() ? kxi_put(out, (*text_)[index]) : kxi_refuse(out);
    }

    KXRESULT Append(KXIString* other) override {
        // The view may show this object's own text: value_or makes a copy to append to, and the
        // old text stays until the assignment. Appending nothing leaves a string without text as
        // it is.
        if (const Text added = text_or_empty(other); !added.empty())
            text_ = text_.value_or(u"").append(added);
        return KXRESULT_OK;
    }

    KXRESULT Insert(uint32_t position, KXIString* other) override {
        const Text added = text_or_empty(other);
        // The position must be that of an existing character. In "abc", 2 inserts before the "c"
        // and 3 fails. An empty insertion succeeds at any position.
        if (!text_ || (!added.empty() && position >= length()))
            return KXRESULT_FAIL;
        if (!added.empty())
            text_->insert(position, added);
        return KXRESULT_OK;
    }

    KXRESULT Substring(uint32_t start, uint32_t end, KXIString** out) override {
        // The end is exclusive and must itself be below the length: of "abcd", 1 to 3 gives "bc",
        // and an end of 4 is refused. Without text the length is 0, so this test also guards the
        // access below.
        if (start >= end || end >= length())
            return kxi_refuse(out);
        return kxi_give_text(out, Text(*text_).substr(start, end - start));
    }

    KXRESULT Copy(KXIString** out) override { return kxi_create<KXIStringImpl>(out, text_); }
    KXRESULT IsNull(KXBOOL* out) override { return kxi_put(out, !text_); }

    KXRESULT Compare(KXIString* other, int32_t* out) override {
        const char16_t* other_text = kxi_text_of(other);
        return text_ && other_text ? kxi_put(out, std::clamp(text_->compare(other_text), -1, 1))
                                   : kxi_refuse(out);
    }

    KXRESULT ToBlob(KXIBlob** out) override {
        // The closing zero goes into the blob as well, so "ab" takes 6 bytes.
        return text_ ? CreateKXIBlob((length() + 1) * sizeof(char16_t), text_->c_str(), out)
                     : CreateKXIBlob(0, nullptr, out);
    }

    KXRESULT FromBlob(KXIBlob* blob) override {
        const auto bytes = kxi_bytes_of(blob);
        // Only whole units that end in a zero are taken, which is the form that ToBlob writes.
        if (!bytes || bytes->empty() || bytes->size() % sizeof(char16_t))
            return KXRESULT_FAIL;
        std::u16string units(bytes->size() / sizeof(char16_t), 0);
        std::memcpy(units.data(), bytes->data(), bytes->size());
        if (units.back())
            return KXRESULT_FAIL;
        // The text ends at the first zero, even if more units follow.
        text_ = units.c_str();
        return KXRESULT_OK;
    }

private:
    uint32_t length() const { return text_ ? static_cast<uint32_t>(text_->size()) : 0; }

    std::optional<std::u16string> text_;
};

} // namespace

KXRESULT kxi_give_text(KXIString** out, Text text) {
    return kxi_create<KXIStringImpl>(out, text);
}

const char16_t* kxi_text_of(KXIString* string) {
    const char16_t* text;
    return string && string->GetText(&text) >= 0 ? text : nullptr;
}

KXRESULT CreateKXIString(const char16_t* text, KXIString** out) {
    // A null pointer makes a string object without text, which is not the same as an empty one.
    return text ? kxi_give_text(out, text) : kxi_create<KXIStringImpl>(out, std::nullopt);
}
