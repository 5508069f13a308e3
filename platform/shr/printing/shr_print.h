// Print jobs and printers. A job gathers its pages as a PDF in memory, and nothing leaves the process before
// it is closed. Places and sizes are thousandths of an inch from the paper's top left corner.
//
// One thread uses a job at a time. With a dead handle every call fails.
#pragma once

#include "ws/dialogs/ws_choosers.h"
#include "ws/draw/ws_dc.h"
#include "ws/draw/ws_font.h"

#include <optional>

using ShrPrintJob = OsHandle; // 0: none

constexpr int32_t SHR_PRINT_DENSITY = 1000; // units per inch
constexpr WsSize SHR_PAPER_A4 = {8268, 11693};
constexpr char16_t SHR_PDF_PRINTER[] = u"PDF"; // It is always there, and stores its jobs as files.

// --- Jobs --------------------------------------------------------------------------------------------------

// What is left empty is as the user has set it up.
struct ShrPrintRequest {
    std::u16string document = {};
    std::u16string printer = {};
    WsSize paper = {}; // as it is read: wider than high for landscape
    int32_t copies = 0;
    bool asks = false; // The dialog of printer and copies comes first.
    WsWindow owner = 0;
};

// 0 when the printer is unknown, the user has cancelled, or nothing can be drawn here.
ShrPrintJob shr_print_open(const ShrPrintRequest& request);

// Both end the job, whatever they answer. Closing ends the last page too, unless nothing has been put on it,
// and delivers the pages; a job without any succeeds and delivers nothing.
[[nodiscard]] bool shr_print_close(ShrPrintJob job);
bool shr_print_cancel(ShrPrintJob job);

// Ends the job too, and gives its pages as the bytes of a PDF file instead of delivering them.
std::optional<std::string> shr_print_take_pdf(ShrPrintJob job);

bool shr_print_page(ShrPrintJob job); // ends the page, also a blank one
bool shr_print_page_is_blank(ShrPrintJob job);
WsSize shr_print_paper(ShrPrintJob job);

// A DC for whatever page is the current one, with so many units to the inch: with 96, code that paints a
// window prints just the same. Text, shapes and images go on the page as what they are, and stay sharp. Calls
// that read or invert pixels, or copy them from another DC, do nothing. It may outlive the job.
WsOwned shr_print_dc(ShrPrintJob job, int32_t density);

// --- Text at the cursor ------------------------------------------------------------------------------------

// Printers leave the edge of the paper blank, so the lines keep away from it. Whoever gives a place himself
// may use all of the paper.
constexpr int32_t SHR_PRINT_EDGE = 250;

// A line end in the text leads to the start of the next line. A line that would come into the bottom edge
// starts a page.
bool shr_print_at_cursor(ShrPrintJob job, std::u16string_view text);

// The first tab sets x before the text. The second sets it afterwards, in place of the line end.
constexpr int32_t SHR_NO_TAB = -1;
bool shr_print_between_tabs(ShrPrintJob job, int32_t first_tab, std::u16string_view text, int32_t second_tab);

// Each of these gives -1 on failure.
constexpr int32_t SHR_CURRENT_FONT = -1;
int32_t shr_print_text(ShrPrintJob job, std::u16string_view text, WsPoint at, int32_t font); // x at its end
int32_t shr_print_set_font(ShrPrintJob job, int32_t font); // the height of a line; font 0 is the first one
int32_t shr_print_width(ShrPrintJob job, std::u16string_view text);
int32_t shr_print_x(ShrPrintJob job);
int32_t shr_print_y(ShrPrintJob job);

// A height below 0 is that of the characters in points, and one above 0 that of a line.
bool shr_print_define_font(ShrPrintJob job, int32_t font, const WsLogFont& description);
bool shr_print_set_spacing(ShrPrintJob job, double factor); // of the height of a line

// --- Shapes and images -------------------------------------------------------------------------------------
// Shapes are black outlines. None of these moves the cursor.

bool shr_print_line(ShrPrintJob job, WsPoint from, WsPoint to, int32_t thickness);
bool shr_print_rect(ShrPrintJob job, const WsRect& rect, int32_t thickness);
bool shr_print_round_rect(ShrPrintJob job, const WsRect& rect, WsSize radii, int32_t thickness);
bool shr_print_oval(ShrPrintJob job, const WsRect& rect, int32_t thickness);

// A width or height of 0 is the picture's own, as large as on the screen.
bool shr_print_bitmap(ShrPrintJob job, const WsSurface& picture, const WsRect& rect);

// The window's client area, or for 0 the screen with the process's own windows.
enum class ShrSizeIn { PaperUnits, Pixels };
bool shr_print_output(ShrPrintJob job, WsWindow window, const WsRect& rect, ShrSizeIn unit);

// --- Bytes for the printer itself --------------------------------------------------------------------------

// `code` stands for a zero byte, unless it is -1. It fails for the printer "PDF", in a job that draws, and
// for a text with a character that the code page lacks; a job that has such bytes draws no more.
bool shr_print_send(ShrPrintJob job, std::u16string_view text, int32_t code);

// --- Printers ----------------------------------------------------------------------------------------------
// They are those of the system, and "PDF". The choice holds for the process, and changes nothing outside it.

// Name, driver and port with tabs between them; the list has one printer a line.
std::u16string shr_printer_get();
std::u16string shr_printer_list();
[[nodiscard]] bool shr_printer_set(std::u16string_view printer); // Only the name counts.

WsChoice shr_print_setup(WsWindow owner);          // printer and copies
WsChoice shr_printer_setup_dialog(WsWindow owner); // paper and orientation
