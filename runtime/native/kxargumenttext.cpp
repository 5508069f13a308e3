#include "native/kxargumenttext.h"

#include "classes/types/obancest.h"
#include "classes/types/obtype.h"
#include "core/context/obmemory.h"
#include "engine/calls/rtargs.h"
#include "shr/values/shr_scan.h"

#include <algorithm>
#include <string>
#include <utility>

namespace {

using Text = std::u16string_view;
constexpr Text BLANKS = u" \t\r\n";

// Each step takes what it asks for together with the blanks behind it, or else leaves the text as it is.
class Reader {
public:
    explicit Reader(Text text) : rest_(text) { skip(0); }

    bool at_end() const { return rest_.empty(); }

    bool take(Text wanted) {
        const bool found = rest_.starts_with(wanted);
        if (found)
            skip(wanted.size());
        return found;
    }

    bool take_keyword(Text word) { return rest_.find_first_of(BLANKS) == word.size() && take(word); }

    Text take_name() { return take_front(rest_.find_first_of(u" \t\r\n[")); }

    std::optional<int32_t> take_number() {
        const bool negative = take(u"-");
        const Text digits = take_front(rest_.find_first_not_of(u"0123456789"));
        const int64_t number = negative ? -shr_text_to_longlong(digits) : shr_text_to_longlong(digits);
        if (digits.empty() || !std::in_range<int32_t>(number))
            return std::nullopt;
        return static_cast<int32_t>(number);
    }

private:
    Text take_front(size_t length) {
        const Text front = rest_.substr(0, length);
        skip(front.size());
        return front;
    }

    void skip(size_t length) {
        rest_.remove_prefix(std::min(rest_.find_first_not_of(BLANKS, length), rest_.size()));
    }

    Text rest_;
};

// Reads what follows the opening bracket.
bool read_bounds(Reader& reader, std::vector<OB_BOUNDS>* bounds) {
    if (reader.take(u"]"))
        return true;
    do {
        std::optional<int32_t> lower = 1;
        std::optional<int32_t> upper = reader.take_number();
        if (reader.take(u"to"))
            lower = std::exchange(upper, reader.take_number());
        if (!lower || !upper)
            return false;
        bounds->push_back({*lower, *upper});
    } while (reader.take(u","));
    return reader.take(u"]");
}

OB_CLASS_KEY find_type(COB_THIS* ctx, OB_GROUP* group, const char16_t* name) {
    if (const uint16_t built_in = ot_type_srch(name); built_in != OB_NO_ID)
        return ob_class_key(OB_NO_GROUP, built_in);
    const OB_CLASS_REF found = ob_find_class(ctx, group, name);
    return ob_class_key(found.group ? found.group->id : OB_NO_GROUP, found.handle);
}

} // namespace

OB_ACTUAL KXArgumentText::actual() const {
    return {ob_key_type(type), ob_key_group(type), array, by_reference, static_cast<uint32_t>(bounds.size()),
            bounds.data()};
}

std::optional<KXArgumentText> kx_read_argument_text(COB_THIS* ctx, OB_GROUP* group, Text text) {
    std::u16string lowered(text);
    rt_wcs_lower(lowered.data());
    Reader reader(lowered);

    KXArgumentText argument = {};
    argument.by_reference = !reader.take_keyword(u"readonly") && reader.take_keyword(u"ref");
    const std::u16string name(reader.take_name());
    argument.array = reader.take(u"[");
    if (name.empty() || (argument.array && !read_bounds(reader, &argument.bounds)) || !reader.at_end())
        return std::nullopt;
    argument.type = find_type(ctx, group, name.c_str());
    if (ob_key_type(argument.type) == OB_NO_CLASS)
        return std::nullopt;
    return argument;
}
