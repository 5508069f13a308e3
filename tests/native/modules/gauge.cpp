// A visual class, as a module's author writes one from the documentation: a bar that the user sets with the
// mouse. It tells a script of each new value.
#include "kxx.h"

#include <algorithm>

namespace {

constexpr char16_t WINDOW_CLASS[] = u"NativeGauge";
constexpr uint32_t BLUE = 0xFF0000;
constexpr uint32_t WHITE = 0xFFFFFF;

// The value is a percentage that scripts set through Invoke and the user sets with the mouse. Both
// ways go through set, but only the mouse fires the changed event.
class Gauge final : public IKX_NativeObject {
public:
    Gauge(IKX_Session* session, kxInstance self) : session_(session), self_(self) {}

    kxResult Invoke(IKX_Session*, kxInstance, uint16_t method, KXCallRecord* call) override {
        // The order has to match the routine numbers of the described class, where events come
        // before functions.
        enum { CHANGED, RELEASED, SET, VALUE };
        switch (method) {
        case SET: set(call->arguments->GetAt(0)->GetLong()); return KXNI_OK;
        case VALUE: return call->result->SetLong(value_);
        default: return KXNI_OK; // The events are for scripts.
        }
    }
    // Matches the new in KXX_CreateVisualObject.
    void Destroy() override { delete this; }

    const char16_t* WindowClassName() override { return WINDOW_CLASS; }
    kxWindow CreateControl(uint32_t ex_style, const char16_t* text, uint32_t style, int32_t x, int32_t y,
                           int32_t width, int32_t height, kxWindow parent, uintptr_t) override {
        KXW_RegisterClass(WINDOW_CLASS, procedure);
        window_ = KXW_CreateWindow(WINDOW_CLASS, ex_style, text, style, x, y, width, height, parent);
        // The object is attached only after the window exists, so messages sent during creation
        // find no data.
        KXW_SetData(window_, this);
        return window_;
    }
    uint16_t EventId(kxWindow, uint32_t message, uintptr_t, intptr_t) override {
        return message == KXW_LEFT_BUTTON_UP ? KXW_FindEvent(u"kxm_lbuttonup") : KX_NO_INDEX;
    }

private:
    static intptr_t procedure(kxWindow window, uint32_t message, uintptr_t wparam, intptr_t lparam) {
        if (message == KXW_PAINT) {
            KXW_Paint(window, draw);
            return 0;
        }
        // Empty until CreateControl has attached the object. The low 16 bits are the x position
        // and are signed: 0xFFF6 is 10 pixels left of the window.
        if (auto* gauge = static_cast<Gauge*>(KXW_GetData(window)))
            gauge->follow_mouse(message, static_cast<int16_t>(lparam));
        return KXW_DefaultProc(window, message, wparam, lparam);
    }

    static void draw(kxWindow window, kxDeviceContext dc) {
        const auto* gauge = static_cast<Gauge*>(KXW_GetData(window));
        KXRect area;
        KXW_GetClientRect(window, &area);
        KXW_FillRect(dc, &area, WHITE);
        // A width of 200 and a value of 25 give a blue bar of 50 over the white.
        area.right = area.right * gauge->value_ / 100;
        KXW_FillRect(dc, &area, BLUE);
    }

    // A script may set the value before there is a window; it is then kept for the first painting.
    void set(int32_t value) {
        value_ = std::clamp(value, 0, 100);
        if (window_)
            KXW_Invalidate(window_);
    }

    void follow_mouse(uint32_t message, int32_t x) {
        if (message == KXW_LEFT_BUTTON_DOWN) {
            KXW_SetFocus(window_);
            // Keeps the moves coming while the mouse is outside the window, until the release
            // gives the capture back.
            KXW_SetCapture(window_);
            is_held_ = true;
        } else if (message == KXW_LEFT_BUTTON_UP) {
            KXW_SetCapture(0);
            is_held_ = false;
        } else if (message != KXW_MOUSE_MOVE) {
            return;
        }
        // A press chooses at once and a move only while the button is held. The release has
        // already cleared the flag, so it chooses nothing.
        if (is_held_)
            choose(x);
    }

    // The script may close the window. This object lasts until the procedure returns.
    void choose(int32_t x) {
        KXRect area;
        KXW_GetClientRect(window_, &area);
        // At a width of 200, an x of 50 gives 25, and a negative x is clamped to 0. The lower
        // limit of 1 avoids dividing by an empty width.
        const int32_t before = value_;
        set(x * 100 / std::max(area.right, 1));
        // Moves that stay within the same percent don't bother the script.
        if (value_ == before)
            return;
        KXCallRecord call;
        session_->AddLongArgument(&call, value_, 0);
        // The class of the instance itself is asked, so an heir's script for changed is found.
        const kxRuntimeClass type = session_->GetClass(self_);
        session_->FireEvent(self_, session_->FindRoutineIndex(type, u"changed", 1, u"", 1), &call);
        session_->DisposeCall(&call);
    }

    IKX_Session* const session_;
    const kxInstance self_;
    kxWindow window_ = 0;
    int32_t value_ = 0;
    bool is_held_ = false;
};

} // namespace

uint32_t KXX_GetVersion() {
    return KXX_VERSION;
}

kxResult KXX_CreateVisualObject(IKX_Session* session, kxInstance self, const char16_t*,
                                IKX_NativeObject** out) {
    *out = new Gauge(session, self);
    return KXNI_OK;
}
