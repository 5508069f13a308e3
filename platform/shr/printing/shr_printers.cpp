// Printers and papers, the process's choice among them with its two dialogs, and the printer "PDF".
#include "shr/printing/shr_printers.h"

#include "kx_settings.h"
#include "os/os_application.h"
#include "os/os_file.h"
#include "os/os_path.h"
#include "shr/files/shr_settings.h"
#include "shr/printing/shr_spooler.h"
#include "shr/text/shr_text.h"
#include "shr/text/shr_texts.h"
#include "ws/dialogs/ws_form.h"

#include <cstdio>
#include <filesystem>
#include <numeric>

namespace {

constexpr int32_t MOST_COPIES = 9999;

struct Paper {
    std::u16string_view name;
    std::string_view media; // as CUPS names it
    WsSize size;
    std::optional<ShrText> text = {}; // what the name is to people, where that depends on their language
};

constexpr Paper PAPERS[] = {
    {u"A4", "iso_a4_210x297mm", SHR_PAPER_A4},
    {u"A3", "iso_a3_297x420mm", {11693, 16535}},
    {u"A5", "iso_a5_148x210mm", {5827, 8268}},
    {u"B4", "jis_b4_257x364mm", {10118, 14331}},
    {u"B5", "jis_b5_182x257mm", {7165, 10118}},
    {u"Postcard", "jpn_hagaki_100x148mm", {3937, 5827}, ShrText::Postcard},
    {u"Letter", "na_letter_8.5x11in", {8500, 11000}, ShrText::Letter},
    {u"Legal", "na_legal_8.5x14in", {8500, 14000}, ShrText::Legal},
};

std::u16string shown_name(const Paper& paper) {
    return paper.text ? shr_text(*paper.text) : std::u16string(paper.name);
}

constexpr WsSize turned(WsSize size) {
    return {size.height, size.width};
}

// Documents tell their paper in rounded inches or millimetres.
bool is_on(const Paper& paper, WsSize size) {
    constexpr int32_t MOST = 20; // thousandths of an inch
    const auto is_near = [&](WsSize other) {
        return std::abs(size.width - other.width) <= MOST && std::abs(size.height - other.height) <= MOST;
    };
    return is_near(paper.size) || is_near(turned(paper.size));
}

// --- The choice --------------------------------------------------------------------------------------------

struct Choice {
    std::u16string printer; // Without one it is the system's default.
    int32_t copies = 1;
    const Paper* paper = nullptr; // Without one it is the printer's.
    bool landscape = false;
};

std::mutex choice_lock;
Choice process_choice;

Choice current_choice() {
    const std::lock_guard lock(choice_lock);
    return process_choice;
}

using Printers = std::vector<ShrSpooledPrinter>;

ShrSpooledPrinter pdf_printer() {
    return {shr_to_utf8(SHR_PDF_PRINTER), "PDF", "FILE:", {}, true};
}

// The last one is "PDF", which hides a printer of the system's that has this name.
Printers all_printers() {
    Printers printers = shr_spooler_printers();
    std::erase_if(printers, [](const auto& each) {
        return shr_names_equal(shr_from_utf8(each.name), SHR_PDF_PRINTER);
    });
    printers.push_back(pdf_printer());
    return printers;
}

// Without a name it is the default.
std::optional<ShrSpooledPrinter> find_printer(std::u16string_view name) {
    if (shr_names_equal(name, SHR_PDF_PRINTER))
        return pdf_printer();
    for (const ShrSpooledPrinter& printer : all_printers()) {
        if (name.empty() ? printer.is_default : shr_names_equal(shr_from_utf8(printer.name), name))
            return printer;
    }
    return std::nullopt;
}

const Paper& paper_of(const Choice& choice, const std::optional<ShrSpooledPrinter>& printer) {
    if (choice.paper)
        return *choice.paper;
    const Paper* found = std::ranges::find_if(PAPERS, [&](const Paper& paper) {
        return printer &&
               (paper.media == printer->media || shr_names_equal(paper.name, shr_from_utf8(printer->media)));
    });
    return found == std::end(PAPERS) ? PAPERS[0] : *found;
}

std::u16string text_of(const ShrSpooledPrinter& printer) {
    return shr_from_utf8(printer.name + '\t' + printer.driver + '\t' + printer.port);
}

WsChoice ask_printer(WsWindow owner, std::u16string_view caption, Choice& choice) {
    const std::optional<ShrSpooledPrinter> current = find_printer(choice.printer);
    WsFormField fields[] = {
        {WsFormField::OneOf, shr_text(ShrText::Printer), current ? shr_from_utf8(current->name) : u""},
        {WsFormField::Text, shr_text(ShrText::Copies), shr_from_utf8(std::to_string(choice.copies))}};
    auto& [printer, copies] = fields;
    for (const ShrSpooledPrinter& each : all_printers())
        printer.choices.push_back(shr_from_utf8(each.name));
    const WsChoice answer = ws_ask_form(owner, caption, fields);
    if (answer == WsChoice::Chosen) {
        choice.printer = printer.value;
        choice.copies =
            std::clamp<long>(std::strtol(shr_to_utf8(copies.value).c_str(), nullptr, 10), 1, MOST_COPIES);
    }
    return answer;
}

// --- The printer "PDF" -------------------------------------------------------------------------------------

// It names a file in the folder, whatever the document is called.
std::string file_stem(std::u16string_view document) {
    constexpr size_t LONGEST = 64; // Even so many Japanese characters fit a file's name.
    constexpr std::u16string_view SEPARATORS = u"/\\:";
    constexpr std::u16string_view EXTENSION = u".pdf";
    if (document.size() > EXTENSION.size() &&
        shr_names_equal(document.substr(document.size() - EXTENSION.size()), EXTENSION))
        document.remove_suffix(EXTENSION.size());
    std::u16string stem(document.substr(0, LONGEST));
    std::ranges::replace_if(
        stem, [&](char16_t unit) { return unit < u' ' || SEPARATORS.find(unit) != SEPARATORS.npos; }, u'_');
    stem.erase(0, stem.find_first_not_of(u". "));
    return stem.empty() ? "Document" : shr_to_utf8(stem);
}

// The second document of a name gets " (2)" behind it. A shop prints thousands of receipts into one folder,
// so the end of the numbers is searched for by halves.
std::string free_path(const std::string& stem) {
    constexpr std::string_view EXTENSION = ".pdf";
    const std::string first = os_native_path(stem + std::string(EXTENSION));
    const auto path_of = [&](uint32_t number) {
        return number == 1 ? first
                           : first.substr(0, first.size() - EXTENSION.size()) + " (" +
                                 std::to_string(number) + ')' + std::string(EXTENSION);
    };
    const auto is_taken = [&](uint32_t number) {
        std::error_code unknown;
        return std::filesystem::exists(std::filesystem::symlink_status(path_of(number), unknown));
    };
    uint32_t taken = 0, free = 1;
    while (is_taken(free))
        free = 2 * (taken = free);
    while (free - taken > 1) {
        const uint32_t middle = std::midpoint(taken, free);
        (is_taken(middle) ? taken : free) = middle;
    }
    return path_of(free);
}

bool store_in(const std::filesystem::path& folder, std::u16string_view document, std::string_view bytes) {
    OsError error;
    do { // Another program may take the name first.
        OsDraft draft;
        if (draft.begin(free_path(folder / file_stem(document))) != OsError::None ||
            draft.write(bytes) != OsError::None)
            return false;
        error = draft.publish(false);
    } while (error == OsError::Exists);
    return error == OsError::None;
}

bool store_file(std::u16string_view document, std::string_view bytes) {
    const std::u16string folder =
        shr_settings_text(settings::print_folder.place, settings::print_folder.name).value_or(u"");
    const std::filesystem::path place = os_from_first_folder(shr_to_utf8(folder));
    if (store_in(place, document, bytes))
        return true;
    // The script learns only that nothing was printed.
    std::fprintf(stderr, "A printed document can't be stored in the folder \"%s\".\n", place.c_str());
    return false;
}

} // namespace

// --- For jobs ----------------------------------------------------------------------------------------------

bool ShrDestination::is_file() const {
    return printer == SHR_PDF_PRINTER;
}

std::optional<ShrDestination> shr_choose_destination(const ShrPrintRequest& request) {
    Choice choice = current_choice();
    if (!request.printer.empty())
        choice.printer = request.printer;
    if (request.copies > 0)
        choice.copies = std::min(request.copies, MOST_COPIES);
    if (request.asks && ask_printer(request.owner, shr_text(ShrText::Print), choice) != WsChoice::Chosen)
        return std::nullopt;
    const std::optional<ShrSpooledPrinter> printer = find_printer(choice.printer);
    if (!printer)
        return std::nullopt;
    const WsSize upright = paper_of(choice, printer).size;
    const WsSize paper = !request.paper.empty() ? request.paper
                         : choice.landscape     ? turned(upright)
                                                : upright;
    return ShrDestination{request.document, shr_from_utf8(printer->name), paper, choice.copies};
}

bool shr_deliver(const ShrDestination& destination, ShrPrintFormat format, std::string_view bytes) {
    if (destination.is_file())
        return store_file(destination.document, bytes);
    ShrSpooledJob job = {shr_to_utf8(destination.printer),
                         shr_to_utf8(destination.document),
                         {},
                         destination.copies,
                         format == ShrPrintFormat::Raw};
    for (const Paper& paper : PAPERS) {
        if (is_on(paper, destination.paper))
            job.media = paper.media;
    }
    return shr_spooler_submit(job, bytes);
}

// --- For the user ------------------------------------------------------------------------------------------

std::u16string shr_printer_get() {
    const std::optional<ShrSpooledPrinter> printer = find_printer(current_choice().printer);
    return printer ? text_of(*printer) : u"";
}

std::u16string shr_printer_list() {
    std::u16string list;
    for (const ShrSpooledPrinter& printer : all_printers())
        list += (list.empty() ? u"" : u"\n") + text_of(printer);
    return list;
}

bool shr_printer_set(std::u16string_view printer) {
    const std::u16string_view name = printer.substr(0, printer.find(u'\t'));
    if (name.empty() || !find_printer(name))
        return false;
    const std::lock_guard lock(choice_lock);
    process_choice.printer = name;
    return true;
}

WsChoice shr_print_setup(WsWindow owner) {
    Choice choice = current_choice();
    const WsChoice answer = ask_printer(owner, shr_text(ShrText::PrintSetup), choice);
    if (answer == WsChoice::Chosen) {
        const std::lock_guard lock(choice_lock);
        process_choice = choice;
    }
    return answer;
}

WsChoice shr_printer_setup_dialog(WsWindow owner) {
    const std::vector<std::u16string> orientations = {shr_text(ShrText::Portrait),
                                                      shr_text(ShrText::Landscape)};
    const Choice choice = current_choice();
    WsFormField fields[] = {
        {WsFormField::OneOf, shr_text(ShrText::Paper),
         shown_name(paper_of(choice, find_printer(choice.printer)))},
        {WsFormField::OneOf, shr_text(ShrText::Orientation), orientations[choice.landscape], orientations}};
    auto& [paper, orientation] = fields;
    for (const Paper& each : PAPERS)
        paper.choices.push_back(shown_name(each));
    const WsChoice answer = ws_ask_form(owner, shr_text(ShrText::PageSetup), fields);
    if (answer == WsChoice::Chosen) {
        const Paper* found = std::ranges::find(PAPERS, paper.value, shown_name);
        const std::lock_guard lock(choice_lock);
        process_choice.paper = found == std::end(PAPERS) ? nullptr : found;
        process_choice.landscape = orientation.value == orientations.back();
    }
    return answer;
}
