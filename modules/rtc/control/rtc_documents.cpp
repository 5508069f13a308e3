/*
 * Moves the control's document between its bands and files, RTF text, pictures and paper. Saving
 * and printing start from a copy or a layout of all bands, and reading either replaces the
 * selection or loads a whole new document. Saving and printing ask the scripts through events, and
 * a script may change the document or destroy the window meanwhile. So printing counts its pages
 * anew after events and touches the window's state only while it is alive. Each printing run, also
 * that for a PDF, stands between begin_paper and end_paper.
 */
#include "rtc/control/rtc_control.h"

#include "os/os_path.h"
#include "rtc/formats/rtc_formats.h"
#include "shr/files/shr_file.h"
#include "shr/text/shr_text.h"
#include "ws/draw/ws_picture.h"

#include <charconv>
#include <filesystem>

namespace fs = std::filesystem;

namespace rtc {

namespace {

constexpr int64_t LARGEST_FILE = 1 << 30; // that is read, and so also written

std::optional<std::string> file_content(std::u16string_view name) {
    ShrOpened opened = shr_open_file(name, SHR_OPEN_READ | SHR_DENY_NONE);
    std::string bytes;
    // The first check spares reading a file that is too large. The file may still grow while it is
    // read, so one byte more than the limit is asked for, and getting it shows that.
    if (!opened || opened.file.size() > LARGEST_FILE || !opened.file.read(bytes, LARGEST_FILE + 1) ||
        std::ssize(bytes) > LARGEST_FILE)
        return std::nullopt;
    return bytes;
}

// A page gets what lies in its folder or below. Whatever leads elsewhere isn't there for it.
PageFiles files_beside(std::u16string_view page) {
    std::error_code unknown;
    // The separator at the end keeps a folder "/docs/a" from matching "/docs/ab". If the folder
    // can't be resolved this stays empty, and then nothing is found.
    const std::string folder =
        fs::canonical(fs::path(shr_open_file(page, SHR_OPEN_EXISTS).path).parent_path(), unknown) / "";
    const auto find = [folder](const std::string& name) {
        std::error_code missing;
        // Links and ".." are resolved before the comparison: from "/docs/a/" the name "../b.png"
        // leads to "/docs/b.png" and gives an empty path. So does a file that doesn't exist.
        const std::string path = fs::canonical(os_native_path(folder + name), missing);
        const bool is_allowed = !folder.empty() && path.starts_with(folder);
        return is_allowed ? path : "";
    };
    const auto read = [](const std::string& path) {
        return path.empty() ? "" : file_content(shr_from_utf8(path)).value_or("");
    };
    return {find, read};
}

// The pages that a text like "1,3-5,8-" names, counted from 0; none when it can't be understood.
std::vector<size_t> pages_in(std::u16string_view range, size_t count) {
    std::string text = shr_to_utf8(range);
    std::erase(text, ' ');
    if (text.empty())
        text = "-";
    // The order and repetitions of the text are kept, and pages past the last are left out. With
    // 10 pages "1,3-5,8-" gives 0, 2, 3, 4, 7, 8 and 9.
    std::vector<size_t> pages;
    for (const char *at = text.data(), *end = at + text.size(); at != end; at += at != end) {
        size_t first = 1;
        const char* start = std::exchange(at, std::from_chars(at, end, first).ptr);
        // Where a number is missing, from_chars leaves the variable as it was: "-5" begins at page
        // 1, and "8-" runs to the last page.
        size_t last = *at == '-' ? count : first;
        if (*at == '-')
            at = std::from_chars(at + 1, end, last).ptr;
        // Each part must have used up some text and end at a comma or at the end, and page 0
        // doesn't exist. One bad part voids the whole range.
        if (at == start || first == 0 || (at != end && *at != ','))
            return {};
        for (size_t page = first; page <= std::min(last, count); page++)
            pages.push_back(page - 1);
    }
    return pages;
}

} // namespace

// --- Files -------------------------------------------------------------------------------------------------

Document Control::document() const {
    Document result(Passage{});
    for (const RtcBand band : BANDS)
        result.bands[band] = stories_[band].passage();
    result.paper = paper_;
    return result;
}

std::u16string Control::rtf(bool selected) const {
    if (selected && selection().empty())
        return {};
    // Without a selection, the detail band stands for the whole document with its header, footer
    // and paper. While another band is shown, only that band's text is given.
    const bool is_whole = !selected && band_ == RtcBand::Detail;
    const std::string bytes = write_rtf(
        is_whole ? document() : Document(selected ? story().passage(selection()) : story().passage()),
        RtfKind::Piece);
    // Each byte becomes one UTF-16 unit, which is right as long as write_rtf gives nothing but
    // ASCII.
    return {bytes.begin(), bytes.end()};
}

bool Control::insert_document(std::u16string_view file, bool clears, RtcFormat format) {
    const std::optional<std::string> bytes = file_content(file);
    std::optional<Document> read =
        bytes ? read_document(*bytes, format, clears ? base_style_ : current_style(), files_beside(file))
              : std::nullopt;
    if (!read)
        return false;
    // Only the detail band of what was read goes in; its other bands and its paper are dropped.
    if (!clears)
        return replace(selection(), std::move(read->bands[RtcBand::Detail]));
    load(std::move(*read));
    // A document just loaded counts as unmodified. The row is shown again afterwards, so that the
    // new document's fields get its data.
    options.modified = false;
    show_row(row_);
    return true;
}

// Only what can be read again. Where its pictures alone are too large, not all of it is written first.
std::optional<std::string> Control::readable_file(RtcFormat format) const {
    const Document whole = document();
    int64_t size = 0;
    for (const Picture* picture : whole.pictures())
        size += std::ssize(*picture->file);
    // For other formats the size of the picture files doesn't count, only that of the finished
    // file below.
    const bool holds_pictures =
        format == RtcFormat::Rtf || format == RtcFormat::Doc || format == RtcFormat::Html;
    if (holds_pictures && size > LARGEST_FILE)
        return std::nullopt;
    std::optional<std::string> bytes = write_document(whole, format);
    return bytes && std::ssize(*bytes) <= LARGEST_FILE ? std::move(bytes) : std::nullopt;
}

bool Control::save_document(const std::u16string& file, RtcFormat format) {
    const ShrOpened target = shr_open_file(file, SHR_OPEN_RESOLVE);
    if (!target)
        return false;
    // Any result but NoFile counts as existing, so a file that can't be opened for reading is
    // asked about too.
    const bool exists = OsFile().open(target.path, OS_READ) != OsError::NoFile;
    if (exists && report(RtcEvent::FileExists, {ws_address(file.c_str())}) != 0)
        return false;
    // The bytes are made after the event, whose script may have changed the document, and before
    // the target is written, so a failure here leaves an existing file as it was.
    const std::optional<std::string> bytes = format == RtcFormat::Pdf ? pdf() : readable_file(format);
    if (!bytes || os_save_file(target.path, *bytes) != OsError::None)
        return false;
    // A PDF leaves the mark as it was, while any other format clears it.
    options.modified &= format == RtcFormat::Pdf;
    return true;
}

// One that is larger than a page's text is made to fit. Here it shows at once whether it has pixels.
bool Control::insert_picture(std::u16string_view file) {
    return insert_picture_bytes(shr_picture_bytes(file, {}).value_or(""));
}

bool Control::insert_picture_bytes(std::string bytes) {
    std::optional<Picture> picture = Picture::from_bytes(PictureConverter().converted(std::move(bytes)));
    if (!picture)
        return false;
    const WsSize room = paper_.text_size();
    if (picture->size.width > room.width)
        picture->fit({.width = room.width});
    // The height is checked second, against the size that fitting the width has left.
    if (picture->size.height > room.height)
        picture->fit({.height = room.height});
    return screen_.pictures.of(*picture, screen_.size_of(*picture)) && insert(std::move(*picture));
}

// --- Printing ----------------------------------------------------------------------------------------------

// Paper gets all pixels of the pictures, unless these have very many.
void Control::begin_paper() {
    const Document whole = document();
    int64_t count = 0;
    // A picture counts for at most MOST_PIXELS, so a single one, however large, stays within the
    // limit, but not together with another.
    for (const Picture* picture : whole.pictures())
        count += std::min(picture->outline.pixel_count(), MOST_PIXELS);
    printer_.shows_all_pixels = count <= MOST_PIXELS;
}

void Control::end_paper() {
    printer_.shows_all_pixels = false;
    printer_.pictures = {};
}

std::optional<std::string> Control::pdf() {
    const ShrPrintJob job =
        shr_print_open({.document = options.document_name, .printer = SHR_PDF_PRINTER, .paper = paper_.size});
    begin_paper();
    // No event is reported in this loop, so unlike print it needs no care for pages that change
    // under it.
    for (size_t page = 0; page < pages().count(); page++) {
        pages().paint(shr_print_dc(job, PAPER_DENSITY), page);
        shr_print_page(job);
    }
    end_paper();
    return shr_print_take_pdf(job);
}

// The scripts may change the document, so that the page is no more.
bool Control::print_page(ShrPrintJob job, size_t page) {
    // A script answers 0 to let the header or footer be printed. It is told the page counted from
    // 1, the number of pages at that moment and the row.
    const auto wants = [&](RtcEvent event) {
        return report(event,
                      {static_cast<intptr_t>(page) + 1, static_cast<intptr_t>(pages().count()), row_}) == 0;
    };
    const bool with_header = wants(RtcEvent::PrintHeader);
    const bool with_footer = wants(RtcEvent::PrintFooter);
    // A page that has vanished is skipped and printing goes on; a destroyed window gives false,
    // which ends the job.
    if (!alive() || page >= pages().count())
        return alive();
    pages().paint(shr_print_dc(job, PAPER_DENSITY), page, with_header, with_footer);
    // Keeps where the pages up to here began, for a layout that is made anew while printing goes
    // on.
    begun_pages_ = pages().begun_after(page);
    return shr_print_page(job);
}

// The printer makes collated copies; the others are pages that are painted again.
bool Control::print(const RichTextPrintRequest& request) {
    // The range is copied because it is read again after each page, when scripts have run.
    const std::u16string range = request.page_range ? request.page_range : u"";
    if (pages_in(range, pages().count()).empty() || request.copies < 1)
        return false;
    const ShrPrintJob job = shr_print_open({.document = options.document_name,
                                            .paper = paper_.size,
                                            .copies = request.collate ? request.copies : 1,
                                            .asks = request.print_dialog,
                                            .owner = ws_top_level(window())});
    begin_paper();
    bool is_sound = job;
    printed_paper_ = paper_;
    for (size_t done = 0; is_sound; done++) { // Their number can change with what the scripts do.
        const std::vector<size_t> wanted = pages_in(range, pages().count());
        if (done >= wanted.size())
            break;
        // For pages 1 and 2 in two copies, this paints 1, 1, 2, 2. Collated, it paints 1, 2 once
        // and leaves the repetition to the job.
        for (int32_t copy = 0; is_sound && copy < (request.collate ? 1 : request.copies); copy++)
            is_sound = print_page(job, wanted[done]);
    }
    end_paper();
    // The layout was made for the printed paper and the pages begun, so it is dropped along with
    // them.
    if (alive()) {
        begun_pages_ = {{}};
        printed_paper_.reset();
        forget_pages();
    }
    if (!is_sound)
        shr_print_cancel(job);
    return is_sound && shr_print_close(job);
}

} // namespace rtc
