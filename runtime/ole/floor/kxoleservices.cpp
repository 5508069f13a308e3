/*
 * Gives the OLE layer four unrelated helpers: a guard for the thread's context, a reader of
 * default properties, unit conversions and a question about a broken link. They share no state.
 * The guard works by its lifetime alone, the four conversions differ only in the factors they pass
 * to scale, and the dialog object lives for a single question.
 */
#include "ole/floor/kxoleservices.h"

#include "numbers/texts.h"
#include "ole/client/kxroidsp.h"
#include "ws/controls/buttons/ws_button.h"
#include "ws/controls/buttons/ws_static.h"
#include "ws/dialogs/ws_dialog.h"
#include "ws/ws_screen.h"

#include <cmath>

// The context and all its task slots are recorded here, so the guard must be made before the
// server is called.
KXOLE_KEPT_BINDING::KXOLE_KEPT_BINDING() : binding_{rt_get_current_this(), {}} {
    for (uint32_t slot = 0; slot < RT_TASK_SLOTS; ++slot)
        binding_.task_info[slot] = rt_get_current_task_info(slot);
}

KXOLE_KEPT_BINDING::~KXOLE_KEPT_BINDING() {
    // The context goes back first, because the slots are then written to whichever task is
    // current.
    rt_add_task(binding_.context);
    for (uint32_t slot = 0; slot < RT_TASK_SLOTS; ++slot)
        rt_set_current_task_info(slot, binding_.task_info[slot]);
}

// No value comes back if the object isn't connected, if the property can't be read, or if it isn't
// a text. A number isn't converted.
std::optional<std::u16string> KXOLE_GetDefaultValueString(COB_THIS* ctx, OB_OBJECT* instance) {
    const Counted object(KXROI_ConnectedObject(ctx, instance));
    ComValue value;
    if (!object || com_default_value(object.get(), &value) < 0 || value.type != VT_BSTR)
        return std::nullopt;
    // A text value with a null pointer is an empty text by the rules of automation, not a missing
    // one.
    return value.text ? value.text : u"";
}

// --- Units -------------------------------------------------------------------------------------------------

constexpr int32_t HIMETRIC_PER_INCH = 2540;

// One that is out of range is -1.
static int32_t scale(int32_t value, int32_t times, int32_t by) {
    // The product is formed as a double, so it can't overflow 32 bits before the division. At a
    // density of 96, 10 pixels give 10 * 2540 / 96 = 264.58, hence 265, and 265 * 96 / 2540 =
    // 10.02 leads back to 10. Halves round away from zero.
    const int64_t scaled = std::llround(static_cast<double>(value) * times / by);
    return std::in_range<int32_t>(scaled) ? static_cast<int32_t>(scaled) : -1;
}

int32_t KXOLE_PixelsToHimetricX(int32_t pixels) {
    return scale(pixels, HIMETRIC_PER_INCH, WS_DENSITY_ACROSS);
}

int32_t KXOLE_PixelsToHimetricY(int32_t pixels) {
    return scale(pixels, HIMETRIC_PER_INCH, WS_DENSITY_DOWN);
}

int32_t KXOLE_HimetricToPixelsX(int32_t length) {
    return scale(length, WS_DENSITY_ACROSS, HIMETRIC_PER_INCH);
}

int32_t KXOLE_HimetricToPixelsY(int32_t length) {
    return scale(length, WS_DENSITY_DOWN, HIMETRIC_PER_INCH);
}

// --- The dialog for an invalid link ------------------------------------------------------------------------

namespace {

class InvalidLinkDialog final : WsDialog {
public:
    uint16_t ask(WsWindow owner) {
        static constexpr WsSize TEXT = {340, 44};
        constexpr WsSize CLIENT = {TEXT.width + 2 * WS_DIALOG_MARGIN, TEXT.height + WS_DIALOG_GAP +
                                                                          WS_DIALOG_BUTTON.height +
                                                                          2 * WS_DIALOG_MARGIN};
        // Buttons are placed from the right: 0 ends flush with the text's right edge, and 1 lies
        // one button width and one gap further left.
        constexpr auto button = [](int32_t from_right) {
            const int32_t right =
                TEXT.width + WS_DIALOG_MARGIN - from_right * (WS_DIALOG_BUTTON.width + WS_DIALOG_GAP);
            const int32_t top = WS_DIALOG_MARGIN + TEXT.height + WS_DIALOG_GAP;
            return WsRect{right - WS_DIALOG_BUTTON.width, top, right, top + WS_DIALOG_BUTTON.height};
        };
        // If the window can't be made, the answer is the same as if the user had chosen OK, so
        // callers need no failure case.
        if (!create(owner, kx_message(texts::ole_invalid_link_caption), CLIENT))
            return IDOK;
        add(WS_STATIC_CLASS, 0,
            {WS_DIALOG_MARGIN, WS_DIALOG_MARGIN, WS_DIALOG_MARGIN + TEXT.width,
             WS_DIALOG_MARGIN + TEXT.height},
            0, kx_message(texts::ole_invalid_link));
        add(WS_BUTTON_CLASS, IDOK, button(1), WS_TABSTOP | BS_DEFPUSHBUTTON, ws_answer_name(IDOK));
        add(WS_BUTTON_CLASS, KXOLE_SHOW_LINKS, button(0), WS_TABSTOP, kx_message(texts::ole_links_button));
        // Every other way of ending the dialog counts as IDOK, which leaves callers just two
        // answers to handle.
        return run(IDOK) == KXOLE_SHOW_LINKS ? KXOLE_SHOW_LINKS : uint16_t{IDOK};
    }

private:
    void on_command(uint16_t id, uint16_t code) override {
        // Other notifications of the buttons must not end the dialog. The id of the clicked one
        // becomes the result of run.
        if (code == BN_CLICKED)
            end(id);
    }
};

} // namespace

uint16_t KXOLE_InvalidLinkDialog(WsWindow owner) {
    return InvalidLinkDialog().ask(owner);
}
