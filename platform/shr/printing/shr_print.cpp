// Print jobs: their pages, the text cursor, and what is drawn on them.
#include "shr/printing/shr_printers.h"
#include "shr/text/shr_text.h"
#include "ws/draw/ws_page.h"
#include "ws/draw/ws_text.h"
#include "ws/graphics/ws_graphics.h"
#include "ws/ws_paint.h"
#include "ws/ws_position.h"
#include "ws/ws_screen.h"

#include <cmath>

namespace {

// Stands for a missing job or an undefined font in the calls that answer with a position, a width
// or a height; the calls that answer yes or no return false instead.
constexpr int32_t FAILED = -1;
constexpr int32_t FIRST_FONT_POINTS = 10;
constexpr int32_t FARTHEST = 1 << 20; // The cursor goes no further, so that no sum overflows.
constexpr WsPoint FIRST_LINE = {SHR_PRINT_EDGE, SHR_PRINT_EDGE};
constexpr WsColor INK = ws_rgb(0, 0, 0);

// The product is formed as a double, so it can't overflow an int32_t before the division. Signs
// survive, which define_font needs: from density 100 to 600, 10 becomes 60 and -10 becomes -60.
int32_t rescaled(int32_t length, double from_density, double to_density) {
    return std::lround(length * to_density / from_density);
}

// Each direction has its own screen density, so a picture keeps its proportions even where the two
// differ.
WsSize on_paper(WsSize pixels) {
    return {rescaled(pixels.width, WS_DENSITY_ACROSS, SHR_PRINT_DENSITY),
            rescaled(pixels.height, WS_DENSITY_DOWN, SHR_PRINT_DENSITY)};
}

// A job is either drawn on or filled with raw bytes: drawing_job refuses it once `raw` has bytes,
// and shr_print_send refuses it once has_drawn is true.
struct Job {
    explicit Job(const ShrDestination& to) : destination(to) {
        constexpr double TO_POINTS = WsDocument::POINTS_PER_INCH / SHR_PRINT_DENSITY;
        document = ws_graphics()->open_document(to.document, to.paper.width * TO_POINTS,
                                                to.paper.height * TO_POINTS);
        // The document must be open by now, since open_dc makes the page dc for it.
        dc = open_dc(SHR_PRINT_DENSITY);
        // Text leaves its background unfilled, so it doesn't wipe out shapes or pictures already
        // drawn beneath it.
        ws_set_back_mode(dc, WsBackMode::Transparent);
        WsLogFont first;
        first.set_face(WS_DEFAULT_FACE);
        // Font 0 must exist from the start because current_font begins at 0 and is looked up with
        // at(). Later numbers are checked before they are selected, and no font is ever removed
        // from the map.
        define_font(0, first);
    }

    // The size is scaled along with the density, so the dc covers the same paper at any density:
    // at half of SHR_PRINT_DENSITY, a paper 4000 units wide becomes 2000.
    WsOwned open_dc(int32_t density) const {
        const WsSize size = {rescaled(destination.paper.width, SHR_PRINT_DENSITY, density),
                             rescaled(destination.paper.height, SHR_PRINT_DENSITY, density)};
        return WsOwned(ws_create_page_dc({document, density, size}));
    }

    // Pages that were ended count even if nothing was drawn on them; only a job still on its blank
    // first page has drawn nothing.
    bool has_drawn() const { return pages > 0 || !document->page_is_blank; }

    void end_page() {
        document->end_page();
        ++pages;
        cursor = FIRST_LINE;
    }

    // A positive height is already in print units. A negative one is in points, and 0 means
    // FIRST_FONT_POINTS. The result stays negative, which in a Windows font description means the
    // height of the characters, not of the cell. If the print density were ten times the points
    // per inch, -12 would become -120 and 0 would become -100.
    void define_font(int32_t number, WsLogFont description) {
        if (description.height <= 0)
            description.height = rescaled(description.height ? description.height : -FIRST_FONT_POINTS,
                                          WsDocument::POINTS_PER_INCH, SHR_PRINT_DENSITY);
        fonts[number].reset(ws_create_font(description));
    }

    int32_t font_height() const { return ws_font_metrics(fonts.at(current_font)).height; }
    // The limit is applied while the value is still a double, so a huge spacing can't overflow the
    // conversion to int32_t. A font height of 50 with spacing 1.5 gives 75.
    int32_t line_height() const { return std::min<double>(std::round(font_height() * spacing), FARTHEST); }

    // Draws one line at the cursor, and moves that to its end.
    void put(std::u16string_view text, WsFont font) {
        const WsTextLayout layout(font, text);
        layout.draw(dc, cursor, INK);
        cursor.x = std::min(cursor.x + layout.size().width, FARTHEST);
    }

    // Breaks are \r, \n or the pair \r\n. For "ab\r\ncd" it puts "ab", ends the line, drops four
    // units, puts "cd" and leaves the cursor behind it. Text that ends in a break leaves the
    // cursor at the start of the next line, and empty text does nothing.
    void write(std::u16string_view text) {
        for (;;) {
            const size_t end = text.find_first_of(u"\r\n");
            if (end != 0 && !text.empty()) {
                make_room();
                put(text.substr(0, end), fonts.at(current_font));
            }
            if (end == text.npos)
                return;
            end_line();
            text.remove_prefix(end + (text.substr(end).starts_with(u"\r\n") ? 2 : 1));
        }
    }

    // Room is made first, so that empty lines also run on to a new page. The cursor may end up
    // below the last usable line; the page then ends only when the next line is written or ended.
    void end_line() {
        make_room();
        cursor = {FIRST_LINE.x, cursor.y + line_height()};
    }

    // With the bottom at 1000 and a font height of 50, a line at y 950 still fits and one at 951
    // goes to the next page. At the top of a page the test is skipped, or a font taller than the
    // paper would end a blank page before its line.
    void make_room() {
        const int32_t bottom = destination.paper.height - SHR_PRINT_EDGE;
        if (cursor.y <= FIRST_LINE.y || cursor.y + font_height() <= bottom)
            return;
        // end_page puts the cursor back at the left edge, but the line may have begun at a tab or
        // after other text, so x is carried over.
        const int32_t x = cursor.x;
        end_page();
        cursor.x = x;
    }

    ShrDestination destination;
    std::shared_ptr<WsDocument> document;
    uint32_t pages = 0; // that have ended
    WsOwned dc;
    std::map<int32_t, WsOwned> fonts;
    int32_t current_font = 0;
    double spacing = 1;
    WsPoint cursor = FIRST_LINE;
    std::string raw;
};

Job* find_job(ShrPrintJob handle) {
    return static_cast<Job*>(os_handle_object(handle, OsHandleKind::PrintJob));
}

// For calls that draw or end pages. Those that only measure, set fonts or report positions use
// find_job and so also work on a job that holds raw bytes.
Job* drawing_job(ShrPrintJob handle) {
    Job* job = find_job(handle);
    return job && job->raw.empty() ? job : nullptr;
}

// The handle is closed here and the caller owns the job, which is therefore freed on every way
// out, even when delivery fails.
std::unique_ptr<Job> take_job(ShrPrintJob handle) {
    return std::unique_ptr<Job>(static_cast<Job*>(os_handle_close(handle, OsHandleKind::PrintJob)));
}

// Draws with a pen of that thickness; none is thinner than can be seen.
bool outline(ShrPrintJob handle, int32_t thickness, const auto& draw) {
    constexpr int32_t HAIRLINE = 4;
    const Job* job = drawing_job(handle);
    if (!job)
        return false;
    const WsSavedDc saved(job->dc);
    const WsOwned pen(ws_create_pen(PS_SOLID, std::max(thickness, HAIRLINE), INK));
    ws_select_pen(job->dc, pen);
    // Without a brush the inside of a shape stays unfilled, and what was drawn there before
    // remains visible.
    ws_select_brush(job->dc, ws_null_brush());
    draw(job->dc.get());
    return true;
}

constexpr uint32_t CLIENT_AREA = PRF_CLIENT | PRF_ERASEBKGND | PRF_CHILDREN;

WsSurface picture_of_window(WsWindow window) {
    const WsRect area = ws_client_rect(window);
    const WsOffscreen picture(area.size());
    // Gives a defined colour to whatever the window leaves unpainted.
    ws_fill_color(picture.dc(), area, ws_color(COLOR_BTNFACE));
    ws_print_window(window, picture.dc(), CLIENT_AREA);
    return picture.surface();
}

WsSurface picture_of_screen() {
    const WsOffscreen picture(ws_screen_size());
    ws_fill_color(picture.dc(), WsRect::of(ws_screen_size()), ws_color(COLOR_BACKGROUND));
    const std::vector<WsWindow> windows = ws_children(0);
    // Walked from the back, so that windows earlier in the list are painted over later ones.
    for (auto window = windows.rbegin(); window != windows.rend(); ++window) {
        if (!ws_is_visible(*window) || ws_is_minimized(*window))
            continue;
        // Restores clip and origin after each window; otherwise the clips would shrink to what all
        // windows have in common.
        const WsSavedDc saved(picture.dc());
        // The clip is given in screen coordinates, so it must come before the origin moves to the
        // window's corner.
        ws_intersect_clip(picture.dc(), ws_window_rect(*window));
        ws_set_viewport_origin(picture.dc(), ws_window_rect(*window).origin());
        ws_print_window(*window, picture.dc(), CLIENT_AREA | PRF_NONCLIENT);
    }
    return picture.surface();
}

} // namespace

// --- Jobs --------------------------------------------------------------------------------------------------

ShrPrintJob shr_print_open(const ShrPrintRequest& request) {
    const std::optional<ShrDestination> destination = shr_choose_destination(request);
    if (!destination || !ws_graphics())
        return OS_NO_HANDLE;
    auto job = std::make_unique<Job>(*destination);
    const ShrPrintJob handle = os_handle_open(OsHandleKind::PrintJob, job.get());
    // The handle owns the job from here on. If none could be made, the unique_ptr still does and
    // frees it.
    if (handle)
        std::ignore = job.release();
    return handle;
}

// Raw bytes go out as they are, a job without drawing succeeds with nothing delivered, and
// anything else is finished as a PDF. The handle is gone in every case.
bool shr_print_close(ShrPrintJob handle) {
    const std::unique_ptr<Job> job = take_job(handle);
    if (!job)
        return false;
    if (!job->raw.empty())
        return shr_deliver(job->destination, ShrPrintFormat::Raw, job->raw);
    if (!job->has_drawn())
        return true;
    const std::optional<std::string> file = job->document->finish();
    return file && shr_deliver(job->destination, ShrPrintFormat::Pdf, *file);
}

bool shr_print_cancel(ShrPrintJob handle) {
    // The temporary unique_ptr frees the job at the end of this statement, and nothing is
    // delivered.
    return take_job(handle) != nullptr;
}

std::optional<std::string> shr_print_take_pdf(ShrPrintJob handle) {
    const std::unique_ptr<Job> job = take_job(handle);
    return job ? job->document->finish() : std::nullopt;
}

bool shr_print_page(ShrPrintJob handle) {
    Job* job = drawing_job(handle);
    if (job)
        job->end_page();
    return job;
}

bool shr_print_page_is_blank(ShrPrintJob handle) {
    const Job* job = drawing_job(handle);
    return job && job->document->page_is_blank;
}

WsSize shr_print_paper(ShrPrintJob handle) {
    const Job* job = find_job(handle);
    return job ? job->destination.paper : WsSize{};
}

// The caller owns this dc. It is separate from the job's own: drawing on it doesn't move the text
// cursor, and the transparent back mode isn't set here.
WsOwned shr_print_dc(ShrPrintJob handle, int32_t density) {
    const Job* job = drawing_job(handle);
    return job && density > 0 ? job->open_dc(density) : WsOwned();
}

// --- Text at the cursor ------------------------------------------------------------------------------------

bool shr_print_at_cursor(ShrPrintJob handle, std::u16string_view text) {
    Job* job = drawing_job(handle);
    if (job)
        job->write(text);
    return job;
}

// A negative first tab starts at the cursor, and a negative second one ends the line. With tabs
// 500 and 2000 the text starts at x 500 and the cursor then waits at 2000 on the same line. After
// a break inside the text, the next line starts at the left edge, not at the first tab.
bool shr_print_between_tabs(ShrPrintJob handle, int32_t first_tab, std::u16string_view text,
                            int32_t second_tab) {
    Job* job = drawing_job(handle);
    if (!job)
        return false;
    if (first_tab >= 0)
        job->cursor.x = first_tab;
    job->write(text);
    if (second_tab >= 0)
        job->cursor.x = second_tab;
    else
        job->end_line();
    return true;
}

// Goes straight to put, so it neither splits at line breaks nor starts a new page. The font serves
// this call alone; current_font stays.
int32_t shr_print_text(ShrPrintJob handle, std::u16string_view text, WsPoint at, int32_t font) {
    Job* job = drawing_job(handle);
    if (!job || (font != SHR_CURRENT_FONT && !job->fonts.contains(font)))
        return FAILED;
    job->cursor = at;
    job->put(text, job->fonts.at(font == SHR_CURRENT_FONT ? job->current_font : font));
    return job->cursor.x;
}

int32_t shr_print_set_font(ShrPrintJob handle, int32_t font) {
    Job* job = find_job(handle);
    if (!job || !job->fonts.contains(font))
        return FAILED;
    job->current_font = font;
    return job->line_height();
}

int32_t shr_print_width(ShrPrintJob handle, std::u16string_view text) {
    const Job* job = find_job(handle);
    return job ? WsTextLayout(job->fonts.at(job->current_font), text).size().width : FAILED;
}

int32_t shr_print_x(ShrPrintJob handle) {
    const Job* job = find_job(handle);
    return job ? job->cursor.x : FAILED;
}

int32_t shr_print_y(ShrPrintJob handle) {
    const Job* job = find_job(handle);
    return job ? job->cursor.y : FAILED;
}

bool shr_print_define_font(ShrPrintJob handle, int32_t font, const WsLogFont& description) {
    Job* job = find_job(handle);
    if (!job || font < 0)
        return false;
    job->define_font(font, description);
    return true;
}

bool shr_print_set_spacing(ShrPrintJob handle, double factor) {
    Job* job = find_job(handle);
    // Written this way round, the test also refuses a NaN.
    if (!job || !(factor > 0))
        return false;
    job->spacing = factor;
    return true;
}

// --- Shapes and images -------------------------------------------------------------------------------------

bool shr_print_line(ShrPrintJob job, WsPoint from, WsPoint to, int32_t thickness) {
    return outline(job, thickness, [&](WsDc dc) { ws_polyline(dc, std::array{from, to}); });
}

bool shr_print_rect(ShrPrintJob job, const WsRect& rect, int32_t thickness) {
    return outline(job, thickness, [&](WsDc dc) { ws_rectangle(dc, rect); });
}

bool shr_print_round_rect(ShrPrintJob job, const WsRect& rect, WsSize radii, int32_t thickness) {
    return outline(job, thickness, [&](WsDc dc) {
        // The call takes the full width and height of the corner ellipse: radii of 30 by 20 become
        // 60 by 40.
        ws_round_rectangle(dc, rect, {2 * radii.width, 2 * radii.height});
    });
}

bool shr_print_oval(ShrPrintJob job, const WsRect& rect, int32_t thickness) {
    return outline(job, thickness, [&](WsDc dc) { ws_ellipse(dc, rect); });
}

bool shr_print_bitmap(ShrPrintJob handle, const WsSurface& picture, const WsRect& rect) {
    const Job* job = drawing_job(handle);
    const WsSize own = on_paper(picture.size());
    // A zero width or height is replaced on its own, without keeping proportions: a picture of 400
    // by 200 on paper, asked for as 0 by 300, is drawn 400 by 300.
    const WsSize size = {rect.width() ? rect.width() : own.width, rect.height() ? rect.height() : own.height};
    if (!job || picture.empty() || size.empty())
        return false;
    ws_draw_surface(job->dc, WsRect::at(rect.origin(), size), picture);
    return true;
}

bool shr_print_output(ShrPrintJob job, WsWindow window, const WsRect& rect, ShrSizeIn unit) {
    if (!drawing_job(job))
        return false;
    // Painting can run a script, which can end the job.
    const WsSurface picture = window ? picture_of_window(window) : picture_of_screen();
    // The handle is passed on, not a Job pointer, so the job is looked up again. For pixels only
    // the size is converted; the origin is in print units either way. A zero size stays zero and
    // thus still selects the picture's own.
    return shr_print_bitmap(
        job, picture, unit == ShrSizeIn::Pixels ? WsRect::at(rect.origin(), on_paper(rect.size())) : rect);
}

// --- Bytes for the printer itself --------------------------------------------------------------------------

bool shr_print_send(ShrPrintJob handle, std::u16string_view text, int32_t code) {
    Job* job = find_job(handle);
    if (!job || job->destination.is_file() || job->has_drawn())
        return false;
    std::u16string units(text);
    // Lets the text carry NULs: with code 126, "a~b" becomes a, NUL, b. A negative code replaces
    // nothing.
    if (code >= 0)
        std::ranges::replace(units, static_cast<char16_t>(code), u'\0');
    const std::optional<std::string> bytes = shr_wide_to_bytes(units, shr_code_page());
    // Calls add up until the job is closed. A failed conversion leaves the earlier bytes as they
    // were.
    if (bytes)
        job->raw += *bytes;
    return bytes.has_value();
}
