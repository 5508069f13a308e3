#include "engine/external/rtnativetext.h"

#include "core/values/otcells.h"
#include "core/values/ottext.h"
#include "os/os_guard.h"
#include "shr/text/shr_text.h"

#include <algorithm>

namespace {

constexpr size_t LONGEST_CHARACTER = 3; // in bytes

std::u16string to_wide(std::string_view bytes, bool replace) {
    if (std::optional<std::u16string> whole = shr_bytes_to_wide(bytes, shr_code_page()))
        return std::move(*whole);
    std::u16string text;
    while (!bytes.empty()) {
        const std::optional<char16_t> character = rt_take_char(bytes);
        if (!character && !replace)
            break;
        text += character.value_or(u'?');
    }
    return text;
}

template <class Unit>
std::optional<std::basic_string_view<Unit>> foreign_text(const void* address) {
    const auto* text = static_cast<const Unit*>(address);
    size_t length = 0;
    if (os_run_guarded([&] { length = std::char_traits<Unit>::length(text); }))
        return std::nullopt;
    return std::basic_string_view<Unit>(text, length);
}

} // namespace

std::string rt_char_to_bytes(char16_t character) {
    return shr_to_bytes({&character, 1}, shr_code_page());
}

std::optional<char16_t> rt_take_char(std::string_view& bytes) {
    for (size_t size = 1; size <= std::min(bytes.size(), LONGEST_CHARACTER); ++size) {
        const std::optional<std::u16string> text = shr_bytes_to_wide(bytes.substr(0, size), shr_code_page());
        if (text && !text->empty()) {
            bytes.remove_prefix(size);
            return text->front();
        }
    }
    bytes.remove_prefix(1);
    return std::nullopt;
}

NativeTexts::~NativeTexts() {
    for (OBDATA& text : retired_)
        ot_free_val_ptr(ctx_, &text);
}

const void* NativeTexts::lend(char16_t* text) {
    ot_forget_text_length(ctx_, text);
    if (!ansi || !text)
        return text;
    const auto [place, is_new] = loans_.try_emplace(text);
    Loan& loan = place->second;
    if (is_new) {
        loan.capacity = shr_str_length(text);
        loan.bytes = loan.given = shr_to_bytes({text, loan.capacity}, shr_code_page());
        loan.bytes.resize(std::max(loan.given.size(), (loan.capacity + 1) * sizeof(char16_t)));
    }
    return loan.bytes.data();
}

const void* NativeTexts::lend_copy(std::u16string text) {
    if (ansi) {
        const std::string bytes = shr_to_bytes(text, shr_code_page());
        text.assign(std::max(text.size(), bytes.size()), u'\0');
        bytes.copy(reinterpret_cast<char*>(text.data()), bytes.size());
    }
    return copies_.emplace_back(std::move(text)).data();
}

bool NativeTexts::is_lent_as(const char16_t* text, const void* address) const {
    const auto loan = loans_.find(text);
    return address == (loan == loans_.end() ? static_cast<const void*>(text) : loan->second.bytes.data());
}

void NativeTexts::take_back(char16_t* text, bool replace) const {
    ot_forget_text_length(ctx_, text); // a callback may have measured it
    const auto place = loans_.find(text);
    if (place == loans_.end())
        return;
    const Loan& loan = place->second;
    const std::string_view bytes = loan.bytes.c_str();
    if (bytes != loan.given) // or it would lose what the code page lacks
        text[to_wide(bytes, replace).copy(text, loan.capacity)] = u'\0';
}

std::optional<std::u16string> NativeTexts::read(const void* address) const {
    if (!address)
        return u"";
    if (ansi) {
        const std::optional<std::string_view> bytes = foreign_text<char>(address);
        return bytes ? std::optional(to_wide(*bytes, false)) : std::nullopt;
    }
    return std::optional<std::u16string>(foreign_text<char16_t>(address));
}

void NativeTexts::retire(OBDATA* cell) {
    retired_.push_back(*cell);
    cell->value = 0;
}
