/*
 * Makes, prints and parses ids, keeps one error record for each thread, and moves the entries of a
 * library list to another directory. Ids are parsed in two steps: a pattern first proves the
 * length and the punctuation, and then tells where each field starts. An error record is stored
 * whole and handed out once, after which the thread has none. Texts go out as new string objects.
 */
#include "native/values/kxiutilities.h"

#include "native/values/kxiobject.h"
#include "shr/text/shr_format.h"
#include "shr/text/shr_text.h"

#include <algorithm>
#include <ranges>
#include <sys/random.h>

namespace {

using Text = std::u16string_view;

struct ErrorInfo {
    std::u16string description;
    std::u16string source;
};
thread_local std::optional<ErrorInfo> error_info;

// Reads as many units as are hexadecimal digits.
template <class Number>
Number read_hexadecimal(Text text, size_t position) {
    // The position must not lie behind the end of the text, which the pattern test in kxi_read_id
    // ensures. Reading stops at the first other unit, so "12g4" read as a 16-bit number gives
    // 0x12.
    constexpr Text DIGITS = u"0123456789abcdef";
    Number number = 0;
    for (const char16_t unit : text.substr(position, 2 * sizeof(Number))) {
        const size_t digit = DIGITS.find(shr_lower_ascii(unit));
        if (digit == Text::npos)
            break;
        number = static_cast<Number>(number * DIGITS.size() + digit);
    }
    return number;
}

} // namespace

// --- Ids ---------------------------------------------------------------------------------------------------

KXRESULT KXUtil_NewKXIID(KXIID* out) {
    if (getentropy(out, sizeof *out) != 0)
        return kxi_refuse(out);
    // The marked bits say that the id is a random one.
    out->data3 = (out->data3 & 0x0FFF) | 0x4000;
    // The top two bits become 10, so 0xFF turns into 0xBF. The line before does the same for the
    // top four bits of data3: 0xABCD turns into 0x4BCD.
    out->data4[0] = (out->data4[0] & 0x3F) | 0x80;
    return KXRESULT_OK;
}

std::u16string kxi_id_text(const KXIID& id) {
    const auto& bytes = id.data4;
    return shr_format(u"{%08X-%04X-%04X-%02X%02X-%02X%02X%02X%02X%02X%02X}", id.data1, id.data2, id.data3,
                      bytes[0], bytes[1], bytes[2], bytes[3], bytes[4], bytes[5], bytes[6], bytes[7]);
}

std::optional<KXIID> kxi_read_id(Text text) {
    constexpr Text PATTERN = u"{11111111-2222-3333-4455-66778899aabb}"; // Each field has a mark of its own.
    constexpr Text BYTE_MARKS = u"456789ab";
    const auto fits = [](char16_t wanted, char16_t unit) {
        // Only braces and hyphens have to match. Any unit passes in the place of a digit, and
        // read_hexadecimal then cuts that field short.
        return wanted == unit || Text(u"{-}").find(wanted) == Text::npos;
    };
    // If there are only blanks the search finds nothing, and the minimum then removes the whole
    // text.
    text.remove_prefix(std::min(text.find_first_not_of(u' '), text.size()));
    if (!std::ranges::equal(PATTERN, text.substr(0, PATTERN.size()), fits))
        return std::nullopt;

    KXIID id = {read_hexadecimal<uint32_t>(text, PATTERN.find(u'1')),
                read_hexadecimal<uint16_t>(text, PATTERN.find(u'2')),
                read_hexadecimal<uint16_t>(text, PATTERN.find(u'3')),
                {}};
    // The marks give the offsets: "4" first stands at 20, "5" at 22 and, behind the hyphen, "6" at
    // 25.
    for (size_t i = 0; i < id.data4.size(); ++i)
        id.data4[i] = read_hexadecimal<uint8_t>(text, PATTERN.find(BYTE_MARKS[i]));
    return id;
}

KXRESULT KXUtil_StringForKXIID(const KXIID& id, KXIString** out) {
    return kxi_give_text(out, kxi_id_text(id));
}

KXRESULT KXUtil_KXIIDForString(KXIString* string, KXIID* out) {
    const char16_t* text = kxi_text_of(string);
    const std::optional<KXIID> id = text ? kxi_read_id(text) : std::nullopt;
    // After a failure the caller's id is left as it was, not set to zeros.
    return id ? kxi_put(out, *id) : KXRESULT_FAIL;
}

KXBOOL KXUtil_IsEqualKXIID(const KXIID& a, const KXIID& b) {
    return a == b;
}

KXRESULT KXUtil_CopyKXIID(KXIID* to, const KXIID& from) {
    return kxi_put(to, from);
}

KXRESULT KXUtil_StringForKXCLSID(const KXCLSID& id, KXIString** out) {
    return KXUtil_StringForKXIID(id, out);
}

KXRESULT KXUtil_KXCLSIDForString(KXIString* text, KXCLSID* out) {
    return KXUtil_KXIIDForString(text, out);
}

KXBOOL KXUtil_IsEqualKXCLSID(const KXCLSID& a, const KXCLSID& b) {
    return KXUtil_IsEqualKXIID(a, b);
}

KXRESULT KXUtil_CopyKXCLSID(KXCLSID* to, const KXCLSID& from) {
    return KXUtil_CopyKXIID(to, from);
}

// --- Errors ------------------------------------------------------------------------------------------------

KXRESULT KXUtil_DescriptionFor(KXRESULT, KXIString** out) {
    return kxi_give_text(out, u"KXRESULT_FAIL");
}

void kxi_set_error_info(std::u16string description, std::u16string source) {
    error_info = {std::move(description), std::move(source)};
}

KXRESULT KXUtil_TakeErrorInfo(KXIString** description, KXIString** source) {
    // If either out-parameter is missing the record stays, and a later call can still take it.
    if (!error_info || !description || !source) {
        kxi_refuse(description);
        return kxi_refuse(source);
    }
    const ErrorInfo taken = *std::exchange(error_info, std::nullopt);
    kxi_give_text(description, taken.description);
    return kxi_give_text(source, taken.source);
}

// --- Library lists -----------------------------------------------------------------------------------------

KXRESULT KXUtil_ReplaceLibraryPathsIn(KXIString* libraries, KXIString* directory, KXIString** out) {
    const char16_t* list = kxi_text_of(libraries);
    const char16_t* folder = kxi_text_of(directory);
    if (!list || !folder)
        return kxi_refuse(out);
    std::u16string rewritten;
    for (const auto library : std::views::split(Text(list), u';')) {
        const Text path(library.begin(), library.end());
        // Without a separator the search gives npos, and adding 1 wraps it to 0, so the whole path
        // is the name. With the folder "D:\x", the list "C:\libs\a.dll;b.dll" becomes
        // "D:\x\a.dll;D:\x\b.dll".
        const Text name = path.substr(path.find_last_of(u"/\\:") + 1);
        rewritten.append(rewritten.empty() ? u"" : u";").append(folder).append(u"\\").append(name);
    }
    return kxi_give_text(out, rewritten);
}
