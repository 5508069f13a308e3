#include "distrib/state/smijournal.h"

#include "distrib/state/smisettings.h"
#include "numbers/texts.h"
#include "shr/files/shr_file.h"
#include "shr/services/shr_process.h"
#include "shr/text/shr_text.h"
#include "shr/values/shr_scan.h"

#include <algorithm>
#include <cstdio>

namespace {

constexpr const char16_t* CLASS_NAME = u"SMI_TRACE";
constexpr size_t DUMP_WIDTH = 16;

constexpr struct {
    std::u16string_view name;
    uint32_t categories;
} OPTIONS[] = {
    {u"All", 0xFFF8FFFF}, // without the console, and without two bits that stand for the files
    {u"Connection", SMI_JOURNAL_CONNECTION},
    {u"ObjectLife", SMI_JOURNAL_OBJECT_LIFE},
    {u"ObjectCalls", SMI_JOURNAL_OBJECT_CALLS},
    {u"RefCount", SMI_JOURNAL_REF_COUNT},
    {u"DumpArgs", SMI_JOURNAL_DUMP_ARGUMENTS},
    {u"WebKx", SMI_JOURNAL_WEB},
    {u"Memory", SMI_JOURNAL_MEMORY},
    {u"SmiCalls", SMI_JOURNAL_CALLS},
    {u"SmiProperties", SMI_JOURNAL_PROPERTIES},
    {u"DriverErrors", SMI_JOURNAL_DRIVER_ERRORS},
    {u"ExtendedErrors", SMI_JOURNAL_EXTENDED_ERRORS},
    {u"SendCount", SMI_JOURNAL_SEND_COUNT},
    {u"RecvCount", SMI_JOURNAL_RECEIVE_COUNT},
    {u"SendData", SMI_JOURNAL_SEND_DATA},
    {u"RecvData", SMI_JOURNAL_RECEIVE_DATA},
    {u"Console", SMI_JOURNAL_CONSOLE},
    {u"Level", SMI_JOURNAL_CONSOLE | SMI_JOURNAL_MEMORY | SMI_JOURNAL_CONNECTION | SMI_JOURNAL_OBJECT_LIFE |
                   SMI_JOURNAL_OBJECT_CALLS},
};

// The low 16 bits of the number decide. Nothing for a value that is none.
std::optional<uint32_t> categories_of(const SMI_SETTING& setting) {
    if (!shr_is_number_text(setting.value))
        return std::nullopt;
    if (static_cast<uint16_t>(shr_text_to_longlong(setting.value)) == 0)
        return 0;
    for (const auto& option : OPTIONS) {
        if (shr_names_equal(option.name, setting.name))
            return option.categories;
    }
    return 0;
}

void create_anew(OsFile& file, const std::u16string& name) {
    if (!name.empty())
        (void)file.open(shr_native_path(name), OS_WRITE, OS_READ_WRITE, OsCreation::Anew);
}

std::u16string dump_line(std::span<const uint8_t> bytes) {
    std::u16string letters;
    std::u16string digits;
    for (const uint8_t byte : bytes) {
        const char16_t lower = shr_lower_ascii(byte);
        letters += (lower >= u'a' && lower <= u'z') || (byte >= u'0' && byte <= u'9') ? char16_t{byte} : u'.';
        digits += shr_format(u" %02.2x", byte);
    }
    letters.resize(DUMP_WIDTH, u' ');
    return letters + digits + u"\r\n";
}

} // namespace

SMI_JOURNAL::SMI_JOURNAL() : id_(shr_next_unique_id()) {}

uint32_t SMI_JOURNAL::AddRef() {
    const uint32_t count = KX_COUNTED::AddRef();
    printMessage(SMI_JOURNAL_REF_COUNT, texts::journal_add_ref, CLASS_NAME, id_, count);
    return count;
}

// The line comes first: afterwards another thread may have ended the object.
uint32_t SMI_JOURNAL::Release() {
    printMessage(SMI_JOURNAL_REF_COUNT, texts::journal_release, CLASS_NAME, id_, referenceCount() - 1);
    return KX_COUNTED::Release();
}

int32_t SMI_JOURNAL::open(const char16_t* options) {
    const SMI_SETTINGS settings = smi_parse_settings(options ? options : u"");
    bool is_sound = settings.is_well_formed;
    uint32_t categories = 0;
    std::u16string log_name;
    std::u16string activity_log_name;
    for (const SMI_SETTING& setting : settings.list) {
        if (shr_names_equal(setting.name, u"Log"))
            log_name = setting.value;
        else if (shr_names_equal(setting.name, u"ActivityLog"))
            activity_log_name = setting.value;
        else if (const std::optional<uint32_t> more = categories_of(setting))
            categories |= *more;
        else {
            is_sound = false;
            break;
        }
    }

    const std::lock_guard guard(lock_);
    options_ = options ? std::optional<std::u16string>(options) : std::nullopt;
    categories_ = categories;
    log_.close();
    activity_log_.close();
    create_anew(log_, log_name);
    create_anew(activity_log_, activity_log_name);
    return is_sound ? KX_OK : KX_FAIL;
}

std::optional<std::u16string> SMI_JOURNAL::getOptions() const {
    const std::lock_guard guard(lock_);
    return options_;
}

void SMI_JOURNAL::hexDump(uint32_t categories, std::span<const uint8_t> bytes) {
    if (!isOn(categories))
        return;
    const std::u16string margin = indentation();
    const void* address = bytes.data();
    std::u16string text = margin + shr_format(u"\r\nHexdump 0x%lx for %u bytes\r\n", address, bytes.size());
    for (size_t at = 0; at < bytes.size(); at += DUMP_WIDTH)
        text += margin + dump_line(bytes.subspan(at, std::min(DUMP_WIDTH, bytes.size() - at)));
    write(text);
}

void SMI_JOURNAL::writeFormatted(const char16_t* format, SMI_ARGUMENTS arguments) {
    write(indentation() + shr_format_values(format, arguments).substr(0, SMI_MAX_TEXT));
}

void SMI_JOURNAL::writeMessage(uint32_t number, SMI_ARGUMENTS arguments) {
    if (const char16_t* format = kx_message(static_cast<uint16_t>(number)))
        return writeFormatted(format, arguments);
    writeFormatted(u"************* Could not find trace message (%d) *****************\n",
                   std::array{ShrValue(number)});
}

// The depth can be negative when the options have changed between an indent and its outdent.
std::u16string SMI_JOURNAL::indentation() const {
    return std::u16string(2 * static_cast<size_t>(std::max(depth_.load(), 0)), u' ');
}

void SMI_JOURNAL::write(std::u16string_view text) {
    const std::lock_guard guard(lock_);
    if (isOn(SMI_JOURNAL_CONSOLE))
        std::fputs(shr_to_utf8(text).c_str(), stderr);
    if (log_.descriptor() >= 0)
        (void)log_.write({reinterpret_cast<const char*>(text.data()), text.size() * sizeof(char16_t)});
}
