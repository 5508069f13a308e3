#include "shr/printing/shr_spooler.h"

#include "os/os_library.h"

namespace {

std::atomic<const ShrCups*> replacement = nullptr;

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
    static const std::optional<ShrCups> loaded = load_cups();
    return loaded ? &*loaded : nullptr;
}

std::string option_of(const cups_dest_t& printer, std::string_view name) {
    for (const cups_option_t& option : std::span(printer.options, printer.num_options)) {
        if (option.name == name)
            return option.value;
    }
    return {};
}

cups_option_t option(const char* name, const std::string& value) {
    return {const_cast<char*>(name), const_cast<char*>(value.c_str())};
}

} // namespace

void shr_replace_cups(const ShrCups* stand_in) {
    replacement = stand_in;
}

std::vector<ShrSpooledPrinter> shr_spooler_printers() {
    const ShrCups* cups = functions();
    if (!cups)
        return {};
    cups_dest_t* found = nullptr;
    const int count = cups->cupsGetDests2(CUPS_HTTP_DEFAULT, &found);
    std::vector<ShrSpooledPrinter> printers;
    for (const cups_dest_t& each : std::span(found, count)) {
        if (!each.instance)
            printers.push_back({each.name, option_of(each, "printer-make-and-model"),
                                option_of(each, "device-uri"), option_of(each, CUPS_MEDIA),
                                each.is_default != 0});
    }
    cups->cupsFreeDests(count, found);
    return printers;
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
        accepted = cups->cupsFinishDocument(CUPS_HTTP_DEFAULT, printer) < IPP_STATUS_REDIRECTION_OTHER_SITE &&
                   written == HTTP_STATUS_CONTINUE;
    }
    if (!accepted)
        cups->cupsCancelJob2(CUPS_HTTP_DEFAULT, printer, id, false);
    return accepted;
}
