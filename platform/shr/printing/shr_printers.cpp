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

#include <cmath>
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

WsSize remeasured(WsSize size, double from_density, double to_density) {
    const auto length = [=](int32_t units) {
        return static_cast<int32_t>(std::lround(units * to_density / from_density));
    };
    return {length(size.width), length(size.height)};
}

// Documents and drivers tell a paper in rounded inches, millimetres or points.
const Paper* find_paper(WsSize size) {
    constexpr int32_t MOST = 20; // thousandths of an inch
    const Paper* found = std::ranges::find_if(PAPERS, [=](const Paper& paper) {
        return std::abs(size.width - paper.size.width) <= MOST &&
               std::abs(size.height - paper.size.height) <= MOST;
    });
    return found == std::end(PAPERS) ? nullptr : found;
}

// A paper that isn't among ours is known by its size.
std::u16string shown_name(WsSize size) {
    constexpr double MILLIMETRES_PER_INCH = 25.4;
    if (const Paper* paper = find_paper(size))
        return shown_name(*paper);
    const auto [width, height] = remeasured(size, SHR_PRINT_DENSITY, MILLIMETRES_PER_INCH);
    return shr_from_utf8(std::to_string(width) + " × " + std::to_string(height) + " mm");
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
    return {shr_to_utf8(SHR_PDF_PRINTER), "PDF", "FILE:", "A4"};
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

// Where CUPS has never named a default, it is "PDF". While CUPS restarts, its printers are unknown.
std::u16string default_printer() {
    const std::string name = shr_spooler_default();
    return name.empty() ? SHR_PDF_PRINTER : shr_from_utf8(name);
}

// Without a name it is the default.
std::optional<ShrSpooledPrinter> find_printer(std::u16string_view name) {
    if (shr_names_equal(name, SHR_PDF_PRINTER))
        return pdf_printer();
    const Printers printers = all_printers();
    const std::u16string wanted = name.empty() ? default_printer() : std::u16string(name);
    const auto found = std::ranges::find_if(printers, [&](const ShrSpooledPrinter& printer) {
        return shr_names_equal(shr_from_utf8(printer.name), wanted);
    });
    return found == printers.end() ? std::nullopt : std::optional(*found);
}

// What a job is printed on, and how CUPS is asked for it.
struct Sheet {
    WsSize size = SHR_PAPER_A4;
    std::string media = {};
};

// The printer's own one. If lpoptions or lpadmin has chosen it, it is asked for, also when its name tells no
// size. There is none if CUPS can't tell, and then it can't print either.
std::optional<Sheet> own_sheet(const ShrSpooledPrinter& printer) {
    const Paper* known = std::ranges::find_if(PAPERS, [&](const Paper& paper) {
        return shr_names_equal(paper.name, shr_from_utf8(printer.media));
    });
    if (known != std::end(PAPERS))
        return Sheet{known->size, std::string(known->media)};
    std::optional<WsSize> size = shr_media_size(printer.media);
    if (!size) {
        const std::optional<std::string> own = shr_spooler_own_media(printer.name);
        if (!own)
            return std::nullopt;
        size = shr_media_size(*own);
    }
    return Sheet{size ? remeasured(*size, SHR_MEDIA_DENSITY, SHR_PRINT_DENSITY) : SHR_PAPER_A4,
                 printer.media};
}

// The name for the paper of a document. A printer may refuse a job for one that it doesn't have, so only ours
// are asked for in any case.
std::optional<std::string> media_of(WsSize paper, const ShrSpooledPrinter& printer) {
    for (const WsSize size : {paper, turned(paper)}) {
        if (const Paper* known = find_paper(size))
            return std::string(known->media);
    }
    return shr_spooler_media(printer.name, remeasured(paper, SHR_PRINT_DENSITY, SHR_MEDIA_DENSITY));
}

std::u16string text_of(const ShrSpooledPrinter& printer) {
    return shr_from_utf8(printer.name + '\t' + printer.driver + '\t' + printer.port);
}

WsChoice ask_printer(WsWindow owner, std::u16string_view caption, Choice& choice) {
    const Printers printers = all_printers();
    WsFormField fields[] = {
        {WsFormField::OneOf, shr_text(ShrText::Printer),
         choice.printer.empty() ? default_printer() : choice.printer},
        {WsFormField::Text, shr_text(ShrText::Copies), shr_from_utf8(std::to_string(choice.copies))}};
    auto& [printer, copies] = fields;
    for (const ShrSpooledPrinter& each : printers)
        printer.choices.push_back(shr_from_utf8(each.name));
    // While CUPS restarts, the present one isn't among them. OK shall not choose another then.
    if (std::ranges::find(printer.choices, printer.value) == printer.choices.end())
        printer.choices.push_back(printer.value);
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
    ShrDestination destination = {
        request.document, shr_from_utf8(printer->name), request.paper, {}, choice.copies};
    if (request.paper.empty()) {
        const std::optional<Sheet> sheet =
            choice.paper ? Sheet{choice.paper->size, std::string(choice.paper->media)} : own_sheet(*printer);
        if (!sheet)
            return std::nullopt;
        destination.paper = choice.landscape ? turned(sheet->size) : sheet->size;
        destination.media = sheet->media;
    } else if (!destination.is_file()) {
        const std::optional<std::string> media = media_of(request.paper, *printer);
        if (!media)
            return std::nullopt;
        destination.media = *media;
    }
    return destination;
}

bool shr_deliver(const ShrDestination& destination, ShrPrintFormat format, std::string_view bytes) {
    if (destination.is_file())
        return store_file(destination.document, bytes);
    return shr_spooler_submit({shr_to_utf8(destination.printer), shr_to_utf8(destination.document),
                               destination.media, destination.copies, format == ShrPrintFormat::Raw},
                              bytes);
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
    const std::optional<ShrSpooledPrinter> found = name.empty() ? std::nullopt : find_printer(name);
    if (!found)
        return false;
    const std::lock_guard lock(choice_lock);
    process_choice.printer = shr_from_utf8(found->name);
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
    const std::optional<ShrSpooledPrinter> printer = find_printer(choice.printer);
    const std::optional<Sheet> sheet = printer ? own_sheet(*printer) : std::nullopt;
    const std::u16string own = shown_name(sheet ? sheet->size : SHR_PAPER_A4);
    const std::u16string shown = choice.paper ? shown_name(*choice.paper) : own;
    WsFormField fields[] = {
        {WsFormField::OneOf, shr_text(ShrText::Paper), shown},
        {WsFormField::OneOf, shr_text(ShrText::Orientation), orientations[choice.landscape], orientations}};
    auto& [paper, orientation] = fields;
    for (const Paper& each : PAPERS)
        paper.choices.push_back(shown_name(each));
    if (std::ranges::find(paper.choices, own) == paper.choices.end())
        paper.choices.insert(paper.choices.begin(), own);
    const WsChoice answer = ws_ask_form(owner, shr_text(ShrText::PageSetup), fields);
    if (answer == WsChoice::Chosen) {
        const Paper* found =
            std::ranges::find_if(PAPERS, [&](const Paper& each) { return shown_name(each) == paper.value; });
        const std::lock_guard lock(choice_lock);
        if (paper.value != shown) // Who leaves it as it is has chosen none.
            process_choice.paper = found == std::end(PAPERS) ? nullptr : found;
        process_choice.landscape = orientation.value == orientations.back();
    }
    return answer;
}
