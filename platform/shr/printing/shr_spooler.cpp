/*
 * Talks to CUPS through functions that are looked up in its library at run time, so without that
 * library the queries come back empty and a submitted job fails. Listing the printers also records
 * the default one in shared state under a lock; asking for the default reads only this record, so
 * it knows nothing before a first listing. Questions about one printer borrow its details from
 * CUPS and free them afterwards. Paper sizes are hundredths of a millimetre here. A job is
 * created, gets its bytes as a single document, and is cancelled if any step after its creation
 * fails.
 */
#include "shr/printing/shr_spooler.h"

#include "os/os_library.h"

#include <sstream>
#include <strings.h>

namespace {

// Not owned: what it points to must live for as long as it is set here.
std::atomic<const ShrCups*> replacement = nullptr;

std::mutex default_lock;
std::string last_default;

void set_default(const std::string& printer) {
    const std::lock_guard lock(default_lock);
    last_default = printer;
}

// It is all or nothing: one function that can't be found gives no table, so callers needn't test
// single pointers.
std::optional<ShrCups> load_cups() {
    OsModule* module = os_library_load(u"libcups.so.2", "Printers");
    if (!module)
        return std::nullopt;
    ShrCups cups;
#define FIND(name)                                                                                           \
    if (!(cups.name = reinterpret_cast<decltype(cups.name)>(os_module_symbol(module, #name))))               \
        return std::nullopt;
    SHR_CUPS_FUNCTIONS(FIND)
#undef FIND
    return cups;
}

const ShrCups* functions() {
    if (const ShrCups* stand_in = replacement)
        return stand_in;
    // Loaded at the first call without a replacement, and just once. A failure is remembered too,
    // so a library installed later is noticed only by a new process.
    static const std::optional<ShrCups> loaded = load_cups();
    return loaded ? &*loaded : nullptr;
}

// Names are compared without regard to case. A missing option and an empty one both give an empty
// string.
std::string option_of(const cups_dest_t& printer, const char* name) {
    for (const cups_option_t& option : std::span(printer.options, printer.num_options)) {
        if (strcasecmp(option.name, name) == 0)
            return option.value;
    }
    return {};
}

// Programs that print by themselves let the driver's word for the paper win, so it does here.
std::string chosen_media(const cups_dest_t& printer) {
    const std::string size = option_of(printer, "PageSize");
    return size.empty() ? option_of(printer, CUPS_MEDIA) : size;
}

// Shows `reader` what CUPS tells only of one printer at a time, if it does.
void with_details(const std::string& printer, const auto& reader) {
    const ShrCups* cups = functions();
    cups_dest_t* found = cups ? cups->cupsGetNamedDest(CUPS_HTTP_DEFAULT, printer.c_str(), nullptr) : nullptr;
    if (!found)
        return;
    // The reader runs only when both the printer and its details were found. Callers rely on this:
    // their result stays nullopt if CUPS couldn't tell, while an empty string is an answer.
    if (cups_dinfo_t* details = cups->cupsCopyDestInfo(CUPS_HTTP_DEFAULT, found)) {
        reader(*cups, found, details);
        cups->cupsFreeDestInfo(details);
    }
    cups->cupsFreeDests(1, found);
}

// The option only points into `value`, so the string must outlive the call to CUPS that uses it. A
// temporary would leave a dangling pointer.
cups_option_t option(const char* name, const std::string& value) {
    return {const_cast<char*>(name), const_cast<char*>(value.c_str())};
}

} // namespace

// The remembered default came from the former source, so it is dropped with it. Null leads back to
// the library.
void shr_replace_cups(const ShrCups* stand_in) {
    replacement = stand_in;
    set_default({});
}

std::vector<ShrSpooledPrinter> shr_spooler_printers() {
    const ShrCups* cups = functions();
    if (!cups)
        return {};
    cups_dest_t* found = nullptr;
    const int count = cups->cupsGetDests2(CUPS_HTTP_DEFAULT, &found);
    std::vector<ShrSpooledPrinter> printers;
    // When CUPS lists nothing or marks no default, set_default isn't called and the last known
    // name stays.
    for (const cups_dest_t& each : std::span(found, count)) {
        if (each.is_default)
            set_default(each.name);
        // An instance comes after its printer. It is that with options of the user's, and can be the default.
        if (!each.instance)
            printers.push_back({each.name, option_of(each, "printer-make-and-model"),
                                option_of(each, "device-uri"), chosen_media(each)});
        else if (each.is_default && !printers.empty())
            printers.back().media = chosen_media(each);
    }
    cups->cupsFreeDests(count, found);
    return printers;
}

std::string shr_spooler_default() {
    const std::lock_guard lock(default_lock);
    return last_default;
}

std::optional<std::string> shr_spooler_own_media(const std::string& printer) {
    std::optional<std::string> media;
    with_details(printer, [&](const ShrCups& cups, cups_dest_t* found, cups_dinfo_t* details) {
        // The name is null if the printer has no default paper. It becomes an empty string, as
        // nullopt means that CUPS couldn't be asked.
        const char* name = cups.ippGetString(
            cups.cupsFindDestDefault(CUPS_HTTP_DEFAULT, found, details, CUPS_MEDIA), 0, nullptr);
        media = name ? name : "";
    });
    return media;
}

std::optional<std::string> shr_spooler_media(const std::string& printer, WsSize size) {
    std::optional<std::string> media;
    with_details(printer, [&](const ShrCups& cups, cups_dest_t* found, cups_dinfo_t* details) {
        // The shorter side goes first, so landscape finds the same paper as portrait: 29700 by
        // 21000 is looked up as 21000 by 29700, which is A4.
        const auto [narrow, wide] = std::minmax(size.width, size.height);
        const pwg_media_t* known = cups.pwgMediaForSize(narrow, wide);
        const std::string name = known ? known->pwg : "custom_";
        // For a size that it doesn't know the library makes up a name with "custom_". Such a name,
        // like one the printer doesn't support, gives an empty answer rather than a failure.
        const bool is_there =
            !name.starts_with("custom_") &&
            cups.cupsCheckDestSupported(CUPS_HTTP_DEFAULT, found, details, CUPS_MEDIA, name.c_str());
        media = is_there ? name : "";
    });
    return media;
}

std::optional<WsSize> shr_media_size(const std::string& media) {
    const ShrCups* cups = functions();
    if (!cups)
        return std::nullopt;
    // The name of a tray or of a kind of paper may stand beside that of the size.
    std::istringstream parts(media);
    // The first part that yields a size wins; parts without one are passed over.
    for (std::string name; std::getline(parts, name, ',');) {
        const pwg_media_t* known = cups->pwgMediaForPWG(name.c_str());
        if (!known)
            known = cups->pwgMediaForPPD(name.c_str());
        if (!known) // as "A4.Fullbleed"
            known = cups->pwgMediaForPPD(name.substr(0, name.find('.')).c_str());
        WsSize size = known ? WsSize{known->width, known->length} : WsSize{};
        // Drivers call a paper without a name of its own by its size, in points or millimetres. The latter
        // are inches to the library, as they are where a sheet can be that large.
        constexpr int32_t MOST_INCHES = 36, UNITS_PER_MILLIMETRE = 100;
        int32_t width = 0, height = 0;
        // Takes a character behind the second number. The count is then 3 instead of 2, so
        // "100x150" is read as a size here and "100x150mm" isn't.
        char rest = 0;
        // "w595h842" gives 20990 by 29704, which is A4 but for the rounding. Five digits at most
        // keep the products within an int.
        if (!known && std::sscanf(name.c_str(), "w%5dh%5d", &width, &height) == 2)
            size = {PWG_FROM_POINTS(width), PWG_FROM_POINTS(height)};
        else if (std::sscanf(name.c_str(), "%5dx%5d%c", &width, &height, &rest) == 2 &&
                 std::max(width, height) > MOST_INCHES)
            size = {width * UNITS_PER_MILLIMETRE, height * UNITS_PER_MILLIMETRE};
        if (!size.empty()) // A roll may have no length.
            return size;
    }
    return std::nullopt;
}

bool shr_spooler_submit(const ShrSpooledJob& job, std::string_view bytes) {
    const ShrCups* cups = functions();
    if (!cups)
        return false;
    const char* printer = job.printer.c_str();
    const std::string copies = std::to_string(job.copies);
    // By itself CUPS prints each page as often as wanted before the next one.
    const std::string whole_copies = "separate-documents-collated-copies";
    std::vector<cups_option_t> options = {option(CUPS_COPIES, copies)}; // in name order
    if (!job.media.empty())
        options.push_back(option(CUPS_MEDIA, job.media));
    if (job.copies > 1)
        options.push_back(option("multiple-document-handling", whole_copies));
    // The options point into `copies`, `whole_copies` and `job`, which all live until the call is
    // over.
    const int id = cups->cupsCreateJob(CUPS_HTTP_DEFAULT, printer, job.title.c_str(),
                                       static_cast<int>(options.size()), options.data());
    if (id == 0)
        return false;

    const char* format = job.raw ? CUPS_FORMAT_RAW : "application/pdf";
    bool accepted = cups->cupsStartDocument(CUPS_HTTP_DEFAULT, printer, id, job.title.c_str(), format,
                                            true) == HTTP_STATUS_CONTINUE;
    if (accepted) {
        const http_status_t written =
            cups->cupsWriteRequestData(CUPS_HTTP_DEFAULT, bytes.data(), bytes.size());
        // Finishing comes first in the condition because it must also happen after a failed write,
        // to end the request. Statuses below the redirections are the successful ones, including
        // those where CUPS ignored or replaced an option.
        accepted = cups->cupsFinishDocument(CUPS_HTTP_DEFAULT, printer) < IPP_STATUS_REDIRECTION_OTHER_SITE &&
                   written == HTTP_STATUS_CONTINUE;
    }
    // The job exists since cupsCreateJob, so without this an unfinished one would stay in the
    // queue.
    if (!accepted)
        cups->cupsCancelJob2(CUPS_HTTP_DEFAULT, printer, id, false);
    return accepted;
}
