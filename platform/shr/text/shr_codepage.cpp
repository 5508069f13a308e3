// Byte text. UTF-8 is read and written here; all other code pages are the C library's, under their names
// "CP<number>".
#include "shr/text/shr_text.h"
#include "shr/text/shr_utf8.h"

#include <algorithm>
#include <array>
#include <bitset>
#include <cerrno>
#include <cstring>
#include <forward_list>
#include <iconv.h>

namespace {

bool is_high_surrogate(char16_t unit) {
    return (unit & 0xFC00) == 0xD800;
}

bool is_low_surrogate(char16_t unit) {
    return (unit & 0xFC00) == 0xDC00;
}

bool is_ascii(auto text) {
    return std::all_of(text.begin(), text.end(), [](auto unit) { return (unit & ~0x7F) == 0; });
}

constexpr size_t RUN = 8;

// Copies so many units if all are ASCII. The processor converts them in one step.
template <class From, class To>
bool copy_ascii_run(const From* from, To* to) {
    using Bytes [[gnu::vector_size(RUN)]] = uint8_t;
    using Units [[gnu::vector_size(RUN * sizeof(char16_t))]] = uint16_t;
    using Given = std::conditional_t<sizeof(From) == 1, Bytes, Units>;
    using Wanted = std::conditional_t<sizeof(To) == 1, Bytes, Units>;
    constexpr uint64_t NOT_ASCII = sizeof(From) == 1 ? 0x8080808080808080 : 0xFF80FF80FF80FF80;
    std::array<uint64_t, sizeof(Given) / sizeof(uint64_t)> words;
    std::memcpy(words.data(), from, sizeof words);
    for (const uint64_t word : words) {
        if (word & NOT_ASCII)
            return false;
    }
    Given units;
    std::memcpy(&units, from, sizeof units);
    const Wanted copies = __builtin_convertvector(units, Wanted);
    std::memcpy(to, &copies, sizeof copies);
    return true;
}

// Copies whole runs of ASCII, and gives the number of units before the first run that has something else. The
// last run may begin in the one before.
template <class From, class To>
size_t copy_ascii_runs(std::basic_string_view<From> text, To* to) {
    size_t done = 0;
    while (done + RUN <= text.size() && copy_ascii_run(&text[done], &to[done]))
        done += RUN;
    const size_t rest = text.size() - done;
    return rest && rest < RUN && done && copy_ascii_run(&text[done + rest - RUN], &to[done + rest - RUN])
               ? text.size()
               : done;
}

} // namespace

// --- UTF-8 -------------------------------------------------------------------------------------------------

void shr_encode_utf8(std::u16string_view text, std::string& bytes) {
    bytes.resize(text.size());
    const size_t copied = copy_ascii_runs(text, bytes.data());
    bytes.resize(copied + (text.size() - copied) * 3); // the most that it can take
    char* out = bytes.data() + copied;
    for (size_t i = copied; i < text.size(); ++i) {
        char32_t code = text[i];
        if (code < 0x80) {
            *out++ = static_cast<char>(code);
            continue;
        }
        if (code < 0x800) {
            *out++ = static_cast<char>(0xC0 | code >> 6);
        } else {
            if (is_high_surrogate(text[i]) && i + 1 < text.size() && is_low_surrogate(text[i + 1])) {
                code = 0x10000 + ((code & 0x3FF) << 10) + (text[++i] & 0x3FF);
                *out++ = static_cast<char>(0xF0 | code >> 18);
                *out++ = static_cast<char>(0x80 | (code >> 12 & 0x3F));
            } else {
                *out++ = static_cast<char>(0xE0 | code >> 12);
            }
            *out++ = static_cast<char>(0x80 | (code >> 6 & 0x3F));
        }
        *out++ = static_cast<char>(0x80 | (code & 0x3F));
    }
    bytes.resize(static_cast<size_t>(out - bytes.data()));
}

// One U+FFFD stands for each run of bytes that could have begun a character, or for a byte that can't.
bool shr_decode_utf8(std::string_view bytes, char16_t*& end) {
    bool damaged = false;
    size_t i = copy_ascii_runs(bytes, end);
    char16_t* out = end + i;
    while (i < bytes.size()) {
        const uint8_t first = static_cast<uint8_t>(bytes[i++]);
        if (first < 0x80) {
            *out++ = first;
            continue;
        }
        int more = first >= 0xF0 ? 3 : first >= 0xE0 ? 2 : 1;
        char32_t code = first & (0x3F >> more);
        // The second byte decides whether the form is the shortest and the character exists.
        uint8_t low = first == 0xE0 ? 0xA0 : first == 0xF0 ? 0x90 : 0x80;
        uint8_t high = first == 0xF4 ? 0x8F : 0xBF;
        bool valid = first >= 0xC2 && first <= 0xF4;
        for (; valid && more > 0; --more, low = 0x80, high = 0xBF) {
            const uint8_t byte = i < bytes.size() ? static_cast<uint8_t>(bytes[i]) : 0;
            valid = byte >= low && byte <= high;
            if (valid) {
                code = code << 6 | (byte & 0x3F);
                ++i;
            }
        }
        if (!valid) {
            damaged = true;
            *out++ = 0xFFFD;
        } else if (code < 0x10000) {
            *out++ = static_cast<char16_t>(code);
        } else {
            *out++ = static_cast<char16_t>(0xD7C0 + (code >> 10));
            *out++ = static_cast<char16_t>(0xDC00 | (code & 0x3FF));
        }
    }
    end = out;
    return !damaged;
}

bool shr_decode_utf8(std::string_view bytes, std::u16string& text) {
    text.resize(bytes.size());
    char16_t* end = text.data();
    const bool is_sound = shr_decode_utf8(bytes, end);
    text.resize(static_cast<size_t>(end - text.data()));
    return is_sound;
}

void shr_replace_halves(std::u16string& text) {
    for (size_t i = 0; i < text.size(); ++i) {
        if (is_high_surrogate(text[i]) && i + 1 < text.size() && is_low_surrogate(text[i + 1])) {
            ++i;
        } else if (is_high_surrogate(text[i]) || is_low_surrogate(text[i])) {
            text[i] = 0xFFFD;
        }
    }
}

// --- The C library's code pages ----------------------------------------------------------------------------

namespace {

constexpr size_t FAILED = static_cast<size_t>(-1);

// Converts what it can of `text` to the end of `out`, and takes that off `text`: what stays begins with
// something that has no form in the target.
template <class From, class To>
void convert(iconv_t converter, std::basic_string_view<From>& text, std::basic_string<To>& out) {
    char* from = reinterpret_cast<char*>(const_cast<From*>(text.data()));
    size_t left = text.size() * sizeof(From);
    // A converter may hold back a character or a closing shift code: a last call without input brings it out.
    for (bool flushing = false, done = false; !done;) {
        To chunk[512];
        char* to = reinterpret_cast<char*>(chunk);
        size_t room = sizeof chunk;
        const bool stopped = iconv(converter, flushing ? nullptr : &from, &left, &to, &room) == FAILED;
        out.append(chunk, std::size(chunk) - room / sizeof(To));
        if (!stopped || errno != E2BIG) {
            done = flushing;
            flushing = true;
        }
    }
    text.remove_prefix(text.size() - left / sizeof(From));
}

template <class From, class To>
void convert_ascii(std::basic_string_view<From>& text, std::basic_string<To>& out) {
    out.resize(out.size() + text.size());
    std::copy(text.begin(), text.end(), out.end() - static_cast<std::ptrdiff_t>(text.size()));
    text = {};
}

// Some have a name here, and no number.
std::string name_of(uint32_t code_page) {
    constexpr std::pair<uint32_t, const char*> NAMED[] = {
        {951, "BIG5-HKSCS"},  {10000, "MACINTOSH"}, {10001, "CP932"},  {10002, "CP950"},
        {10003, "CP949"},     {10008, "CP936"},     {20866, "KOI8-R"}, {21866, "KOI8-U"},
        {51932, "EUC-JP-MS"}, {54936, "GB18030"}};
    constexpr uint32_t ISO_8859 = 28590, LAST_ISO_8859 = ISO_8859 + 16; // Their own numbers are added.
    const auto named = std::ranges::find(NAMED, code_page, &std::pair<uint32_t, const char*>::first);
    if (named != std::end(NAMED))
        return named->second;
    return code_page > ISO_8859 && code_page <= LAST_ISO_8859
               ? "ISO-8859-" + std::to_string(code_page - ISO_8859)
               : "CP" + std::to_string(code_page);
}

class CodePage {
public:
    explicit CodePage(uint32_t number) : number(number) {
        const std::string name = name_of(number);
        to_wide_ = iconv_open("UTF-16LE", name.c_str());
        to_bytes_ = iconv_open(name.c_str(), "UTF-16LE");
        if (!known()) {
            return;
        }
        std::string ascii;
        for (int byte = 0; byte < 0x80; ++byte) {
            ascii += static_cast<char>(byte);
        }
        std::string_view rest = ascii;
        std::u16string wide;
        convert(to_wide_, rest, wide);
        extends_ascii_ = wide == std::u16string(ascii.begin(), ascii.end());
        for (int byte = 0x80; byte < 0x100; ++byte) {
            char one = static_cast<char>(byte);
            char* from = &one;
            size_t left = 1;
            char to[8];
            char* out = to;
            size_t room = sizeof to;
            lead[byte] = iconv(to_wide_, &from, &left, &out, &room) == FAILED && errno == EINVAL;
            iconv(to_wide_, nullptr, nullptr, nullptr, nullptr);
        }
    }

    ~CodePage() {
        for (iconv_t converter : {to_wide_, to_bytes_}) {
            if (converter != NONE) {
                iconv_close(converter);
            }
        }
    }

    CodePage(const CodePage&) = delete;
    CodePage& operator=(const CodePage&) = delete;

    bool known() const { return to_wide_ != NONE && to_bytes_ != NONE; }

    // Both take what they convert off their input, as `convert` does.
    void to_wide(std::string_view& bytes, std::u16string& text) const {
        if (extends_ascii_ && is_ascii(bytes)) {
            convert_ascii(bytes, text);
        } else {
            convert(to_wide_, bytes, text);
        }
    }

    void to_bytes(std::u16string_view& text, std::string& bytes) const {
        if (extends_ascii_ && is_ascii(text)) {
            convert_ascii(text, bytes);
        } else {
            convert(to_bytes_, text, bytes);
        }
    }

    const uint32_t number;
    std::bitset<256> lead;

private:
    static inline const iconv_t NONE = reinterpret_cast<iconv_t>(-1);

    iconv_t to_wide_;
    iconv_t to_bytes_;
    bool extends_ascii_ = false;
};

// Null when the number is unknown here. Converters keep a state, so each thread has its own.
const CodePage* find_code_page(uint32_t number) {
    thread_local std::forward_list<CodePage> open;
    for (const CodePage& page : open) {
        if (page.number == number) {
            return &page;
        }
    }
    open.emplace_front(number);
    if (open.front().known()) {
        return &open.front();
    }
    open.pop_front();
    return nullptr;
}

// For these an ASCII text needs no converter, which the C library would have to load.
bool extends_ascii(uint32_t code_page) {
    return code_page == 932 || (code_page >= 1250 && code_page <= 1257);
}

uint32_t current_code_page = 932;

} // namespace

bool shr_set_code_page(uint32_t code_page) {
    if (code_page != SHR_UTF8 && !find_code_page(code_page)) {
        return false;
    }
    current_code_page = code_page;
    return true;
}

uint32_t shr_code_page() {
    return current_code_page;
}

bool shr_is_lead_byte(uint8_t byte) {
    const CodePage* page = current_code_page == SHR_UTF8 ? nullptr : find_code_page(current_code_page);
    return page && page->lead[byte];
}

std::optional<std::string> shr_wide_to_bytes(std::u16string_view text, uint32_t code_page) {
    if (code_page == SHR_UTF8) {
        return shr_to_utf8(text);
    }
    const CodePage* page = find_code_page(code_page);
    if (!page) {
        return std::nullopt;
    }
    std::string bytes;
    page->to_bytes(text, bytes);
    return text.empty() ? std::optional(std::move(bytes)) : std::nullopt;
}

std::optional<std::u16string> shr_bytes_to_wide(std::string_view bytes, uint32_t code_page) {
    if (code_page == SHR_UTF8) {
        std::u16string text;
        return shr_decode_utf8(bytes, text) ? std::optional(std::move(text)) : std::nullopt;
    }
    const CodePage* page = find_code_page(code_page);
    if (!page) {
        return std::nullopt;
    }
    std::u16string text;
    page->to_wide(bytes, text);
    return bytes.empty() ? std::optional(std::move(text)) : std::nullopt;
}

std::string shr_to_bytes(std::u16string_view text, uint32_t code_page) {
    std::string bytes;
    if (code_page == SHR_UTF8) {
        shr_encode_utf8(text, bytes);
        return bytes;
    }
    if (extends_ascii(code_page) && is_ascii(text)) {
        convert_ascii(text, bytes);
        return bytes;
    }
    const CodePage* page = find_code_page(code_page);
    if (!page) { // only ASCII is common to all of them
        for (char16_t unit : text) {
            bytes += unit < 0x80 ? static_cast<char>(unit) : '?';
        }
        return bytes;
    }
    for (page->to_bytes(text, bytes); !text.empty(); page->to_bytes(text, bytes)) {
        std::u16string_view unknown = u"?";
        page->to_bytes(unknown, bytes);
        const bool pair = text.size() > 1 && is_high_surrogate(text[0]) && is_low_surrogate(text[1]);
        text.remove_prefix(pair ? 2 : 1);
    }
    return bytes;
}

std::u16string shr_to_wide(std::string_view bytes, uint32_t code_page) {
    std::u16string text;
    if (code_page == SHR_UTF8) {
        shr_decode_utf8(bytes, text);
        return text;
    }
    if (extends_ascii(code_page) && is_ascii(bytes)) {
        convert_ascii(bytes, text);
        return text;
    }
    const CodePage* page = find_code_page(code_page);
    if (!page) {
        for (char byte : bytes) {
            text += static_cast<uint8_t>(byte) < 0x80 ? static_cast<char16_t>(byte) : u'\uFFFD';
        }
        return text;
    }
    for (page->to_wide(bytes, text); !bytes.empty(); page->to_wide(bytes, text)) {
        text += u'\uFFFD';
        // An ASCII byte behind a lead byte is more likely text than half of a character.
        const bool pair = bytes.size() > 1 && page->lead[static_cast<uint8_t>(bytes[0])] && bytes[1] & 0x80;
        bytes.remove_prefix(pair ? 2 : 1);
    }
    return text;
}
