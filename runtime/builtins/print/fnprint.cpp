// The print functions. Each hands its arguments to the print service, in which the jobs live.
#include "core/context/obcontext.h"
#include "host/descriptors/fnactobj.h"
#include "host/descriptors/fnfillers.h"
#include "host/descriptors/fntask.h"
#include "numbers/classes.h"
#include "ole/kxroi.h"
#include "rowboard/fngraph.h"
#include "rowboard/fnrbcall.h"
#include "shr/printing/shr_print.h"
#include "ws/draw/ws_picture.h"
#include "ws/ws_position.h"
#include "ws/ws_screen.h"

#include <cmath>
#include <set>

// The jobs that scripts have left open are cancelled with the application.
struct FN_PRINT_JOBS {
    std::set<ShrPrintJob> open;

    ~FN_PRINT_JOBS() { std::ranges::for_each(open, shr_print_cancel); }
};

namespace {

constexpr int16_t PRINT_FAILED = -1;

// Only one of the marks of a protected session bars printing.
uint32_t print_call(COB_THIS* ctx, const char16_t* display_name, const auto& body) {
    constexpr uint32_t NO_PRINTING = 0x40;
    return ctx->service_flags & NO_PRINTING ? fn_call_outside(ctx, display_name, body) : fn_call(ctx, body);
}

int16_t outcome(bool done) {
    return done ? 1 : PRINT_FAILED;
}

int16_t outcome(WsChoice choice) {
    return choice == WsChoice::Cancelled ? 0 : outcome(choice == WsChoice::Chosen);
}

int16_t measure(int32_t length) {
    return length >= 0 && length <= INT16_MAX ? length : PRINT_FAILED;
}

WsWindow active_window(COB_THIS* ctx) {
    const FN_CTLREF window = ctx->taskinfo ? FN_ActObjFindByHwnd(ctx, ctx->taskinfo->active_window) : nullptr;
    return window ? window->hwnd : 0;
}

void forget_job(COB_THIS* ctx, ShrPrintJob job) {
    if (ctx->taskinfo && ctx->taskinfo->print_jobs)
        ctx->taskinfo->print_jobs->open.erase(job);
}

int32_t open_job(COB_THIS* ctx, std::optional<FnText> document, std::optional<bool> asks) {
    const ShrPrintJob job = shr_print_open({.document = std::u16string(document.value_or(u"")),
                                            .asks = asks.value_or(false) && !KXROI_IsServerHosted(),
                                            .owner = active_window(ctx)});
    if (!job)
        return PRINT_FAILED;
    if (FN_TASKINFO* task = ctx->taskinfo) {
        if (!task->print_jobs)
            task->print_jobs = std::make_shared<FN_PRINT_JOBS>();
        task->print_jobs->open.insert(job);
    }
    return job;
}

using Optional = std::optional<int16_t>;

int16_t print_picture(int32_t job, WsWindow window, WsPoint at, Optional width, Optional height) {
    if (width && height)
        return outcome(
            shr_print_output(job, window, WsRect::at(at, {*width, *height}), ShrSizeIn::PaperUnits));
    const WsSize pixels = window ? ws_client_rect(window).size() : ws_screen_size();
    return outcome(shr_print_output(job, window, WsRect::at(at, pixels), ShrSizeIn::Pixels));
}

// A length in units of which so many make an inch.
int32_t rescaled(int32_t length, double from_density, double to_density) {
    return static_cast<int32_t>(std::lround(length * to_density / from_density));
}

// A graph is drawn for the paper, where its lines and letters are sharp. It fills the size that it is given,
// and its letters grow with the width.
bool print_graph(FN_CTLDATA& graph, ShrPrintJob job, WsPoint at, int32_t width, int32_t height) {
    const WsSize pixels = ws_client_rect(graph.hwnd).size();
    width = width ? width : rescaled(pixels.width, WS_DENSITY_ACROSS, SHR_PRINT_DENSITY);
    height = height ? height : rescaled(pixels.height, WS_DENSITY_DOWN, SHR_PRINT_DENSITY);
    if (width <= 0 || height <= 0)
        return false;
    const int32_t density = std::max(rescaled(pixels.width, width, SHR_PRINT_DENSITY), 1);
    const auto units = [=](int32_t length) {
        return rescaled(length, SHR_PRINT_DENSITY, density);
    };
    const WsRect rect = WsRect::at({units(at.x), units(at.y)}, {units(width), units(height)});
    const WsOwned dc = shr_print_dc(job, density);
    ws_intersect_clip(dc, rect);
    FN_GraphDraw(graph, {.dc = dc, .rect = rect});
    return dc;
}

// The forms are (job, text), (job, text, tab), (job, tab, text), (job, tab, text, tab), and for an object
// (job, x, y) with or without a size.
int16_t print(COB_THIS* ctx, FnThis self, int32_t job, FnValue second, std::optional<FnValue> third,
              Optional fourth, Optional fifth) {
    if (!third)
        return outcome(shr_print_at_cursor(job, second.as<FnText>()) && shr_print_at_cursor(job, u"\r\n"));
    if (second.type() == OB_STRING)
        return outcome(shr_print_between_tabs(job, SHR_NO_TAB, second.as<FnText>(), third->as<int16_t>()));
    if (third->type() == OB_STRING)
        return outcome(shr_print_between_tabs(job, second.as<int16_t>(), third->as<FnText>(),
                                              fourth.value_or(SHR_NO_TAB)));
    const FN_CTLREF ctl = FN_ActObjFromInstance(ctx, self.instance);
    if (!ctl || !ctl->hwnd)
        return PRINT_FAILED;
    const WsPoint at = {second.as<int16_t>(), third->as<int16_t>()};
    if (ctl->is(classes::graph) && !ctl->transparency && !FN_IsTransparent(ctl->backColor))
        return outcome(print_graph(*ctl, job, at, fourth.value_or(0), fifth.value_or(0)));
    return print_picture(job, ctl->hwnd, at, fourth, fifth);
}

int16_t print_bitmap(COB_THIS* ctx, int32_t job, FnText name, int16_t x, int16_t y, int16_t width,
                     int16_t height) {
    const std::optional<std::string> bytes =
        ctx->taskinfo ? FN_ResLoadLibraryPicture(ctx, std::u16string(name)) : shr_picture_bytes(name, {});
    const std::optional<WsPicture> picture =
        bytes ? WsPicture::from_bytes(ws_bytes_of(*bytes)) : std::nullopt;
    return outcome(picture && shr_print_bitmap(job, picture->image(), WsRect::at({x, y}, {width, height})));
}

int16_t define_font(int32_t job, int16_t number, FnText face, int16_t height, int16_t weight,
                    enums::fontpitch pitch, enums::fontfamily family, bool italic, bool underline) {
    WsLogFont font = {.height = height,
                      .weight = weight,
                      .italic = italic,
                      .underline = underline,
                      .pitch_and_family = FN_PitchAndFamily(pitch, family)};
    font.set_face(face);
    return outcome(shr_print_define_font(job, number, font));
}

// The row engine draws the pages, as it does when a Rowboard prints itself.
int16_t shr_print_rowboard(COB_THIS* ctx, int32_t job, OB_OBJECT* source) {
    const RbHandle object = FN_RowboardEngineObject(ctx, source);
    return object ? fn_rb(rbpos::print_into_job, object, static_cast<ShrPrintJob>(job)) : PRINT_FAILED;
}

} // namespace

// --- Jobs --------------------------------------------------------------------------------------------------

uint32_t fnPrintOpen(COB_THIS* ctx, uint32_t) {
    return print_call(ctx, u"PrintOpen", open_job);
}

uint32_t fnPrintClose(COB_THIS* ctx, uint32_t) {
    return print_call(ctx, u"PrintClose", [=](int32_t job) {
        forget_job(ctx, job);
        return outcome(shr_print_close(job));
    });
}

uint32_t fnPrintCancel(COB_THIS* ctx, uint32_t) {
    return print_call(ctx, u"PrintCancel", [=](std::optional<int32_t> job) {
        FN_ActObjBroadcast(ctx, classes::rowboard, {.number = FN_RBM_CANCEL_PRINT});
        forget_job(ctx, job.value_or(0));
        return outcome(shr_print_cancel(job.value_or(0)));
    });
}

uint32_t fnPrintPage(COB_THIS* ctx, uint32_t) {
    return print_call(ctx, u"PrintPage", [](int32_t job) { return outcome(shr_print_page(job)); });
}

uint32_t fnPrintSend(COB_THIS* ctx, uint32_t) {
    return print_call(ctx, u"PrintSend", [](int32_t job, FnText text, Optional code) {
        return outcome(shr_print_send(job, text, code.value_or(-1)));
    });
}

// --- Text --------------------------------------------------------------------------------------------------

uint32_t fnPrint(COB_THIS* ctx, uint32_t) {
    return print_call(ctx, u"Print", print);
}

uint32_t fnPrintText(COB_THIS* ctx, uint32_t) {
    return print_call(ctx, u"PrintText", [](int32_t job, FnText text, int16_t x, int16_t y, Optional font) {
        return measure(
            std::min(shr_print_text(job, text, {x, y}, font.value_or(SHR_CURRENT_FONT)), INT16_MAX));
    });
}

uint32_t fnPrintDefineFont(COB_THIS* ctx, uint32_t) {
    return print_call(ctx, u"PrintDefineFont", define_font);
}

uint32_t fnPrintSetFont(COB_THIS* ctx, uint32_t) {
    return print_call(ctx, u"PrintSetFont",
                      [](int32_t job, int16_t font) { return measure(shr_print_set_font(job, font)); });
}

uint32_t fnPrintSetSpacing(COB_THIS* ctx, uint32_t) {
    return print_call(ctx, u"PrintSetSpacing",
                      [](int32_t job, float factor) { return outcome(shr_print_set_spacing(job, factor)); });
}

uint32_t fnPrintWidth(COB_THIS* ctx, uint32_t) {
    return print_call(ctx, u"PrintWidth",
                      [](int32_t job, FnText text) { return measure(shr_print_width(job, text)); });
}

uint32_t fnPrintX(COB_THIS* ctx, uint32_t) {
    return print_call(ctx, u"PrintX", [](int32_t job) { return measure(shr_print_x(job)); });
}

uint32_t fnPrintY(COB_THIS* ctx, uint32_t) {
    return print_call(ctx, u"PrintY", [](int32_t job) { return measure(shr_print_y(job)); });
}

// --- Shapes and images -------------------------------------------------------------------------------------

uint32_t fnPrintLine(COB_THIS* ctx, uint32_t) {
    return print_call(ctx, u"PrintLine",
                      [](int32_t job, int16_t x1, int16_t y1, int16_t x2, int16_t y2, int16_t thickness) {
                          return outcome(shr_print_line(job, {x1, y1}, {x2, y2}, thickness));
                      });
}

uint32_t fnPrintRect(COB_THIS* ctx, uint32_t) {
    return print_call(
        ctx, u"PrintRect",
        [](int32_t job, int16_t x, int16_t y, int16_t width, int16_t height, int16_t thickness) {
            return outcome(shr_print_rect(job, WsRect::at({x, y}, {width, height}), thickness));
        });
}

uint32_t fnPrintRoundRect(COB_THIS* ctx, uint32_t) {
    const auto body = [](int32_t job, int16_t x, int16_t y, int16_t width, int16_t height, int16_t radius_x,
                         int16_t radius_y, int16_t thickness) {
        return outcome(
            shr_print_round_rect(job, WsRect::at({x, y}, {width, height}), {radius_x, radius_y}, thickness));
    };
    return print_call(ctx, u"PrintRoundRect", body);
}

uint32_t fnPrintOval(COB_THIS* ctx, uint32_t) {
    return print_call(
        ctx, u"PrintOval",
        [](int32_t job, int16_t x, int16_t y, int16_t width, int16_t height, int16_t thickness) {
            return outcome(shr_print_oval(job, WsRect::at({x, y}, {width, height}), thickness));
        });
}

uint32_t fnPrintBitmap(COB_THIS* ctx, uint32_t) {
    return print_call(ctx, u"PrintBitmap", print_bitmap);
}

uint32_t fnPrintScreen(COB_THIS* ctx, uint32_t) {
    return print_call(ctx, u"PrintScreen",
                      [](int32_t job, int16_t x, int16_t y, Optional width, Optional height) {
                          return print_picture(job, 0, {x, y}, width, height);
                      });
}

uint32_t fnPrintRowboard(COB_THIS* ctx, uint32_t) {
    return print_call(ctx, u"PrintRowboard", shr_print_rowboard);
}

// --- Printers ----------------------------------------------------------------------------------------------

uint32_t fnPrintSetup(COB_THIS* ctx, uint32_t) {
    return print_call(ctx, u"PrintSetup", [=] {
        const WsWindow owner = active_window(ctx);
        return owner ? outcome(ob_wait_in(ctx, [&] { return shr_print_setup(owner); })) : PRINT_FAILED;
    });
}

uint32_t fnSetupPrinter(COB_THIS* ctx, uint32_t) {
    return print_call(ctx, u"SetupPrint", [=] {
        const WsWindow owner = active_window(ctx);
        return owner ? outcome(ob_wait_in(ctx, [&] { return shr_printer_setup_dialog(owner); }))
                     : PRINT_FAILED;
    });
}

uint32_t fnSetPrinter(COB_THIS* ctx, uint32_t) {
    return print_call(ctx, u"SetPrinter",
                      [](FnNullable<FnText> name) { return outcome(shr_printer_set(name.value)); });
}

uint32_t fnGetPrinter(COB_THIS* ctx, uint32_t) {
    return print_call(ctx, u"GetPrinter", shr_printer_get);
}

uint32_t fnGetPrinters(COB_THIS* ctx, uint32_t) {
    return print_call(ctx, u"GetPrinters", shr_printer_list);
}
