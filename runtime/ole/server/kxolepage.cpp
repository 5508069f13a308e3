// The property page that a frame shows for the engine's objects. It reads nothing of them and applies
// nothing.
#include "com/com_hosting.h"
#include "numbers/texts.h"
#include "ole/server/kxoleserver.h"
#include "shr/text/shr_texts.h"
#include "ws/controls/buttons/ws_button.h"
#include "ws/controls/buttons/ws_static.h"
#include "ws/controls/text/ws_edit.h"
#include "ws/ws_control.h"
#include "ws/ws_input.h"
#include "ws/ws_position.h"

namespace {

constexpr uint32_t PAGE_OPENED = 0x110; // The message that a dialog's procedure gets first.

// The layout is in dialog units: a quarter of a character across, and an eighth of a line down.
constexpr WsRect in_pixels(int32_t left, int32_t top, int32_t width, int32_t height) {
    // Division rounds down: the check box at 180, 68 with 72 by 12 units lands at pixel 315, 127
    // and is 126 by 22 pixels.
    constexpr WsSize CHARACTER = {7, 15};
    return WsRect::at({left * CHARACTER.width / 4, top * CHARACTER.height / 8},
                      {width * CHARACTER.width / 4, height * CHARACTER.height / 8});
}

// One child window of the page. An item without a text is created with an empty title.
struct Item {
    const char16_t* class_name;
    uint16_t id;
    WsRect rect;
    uint32_t style;
    std::optional<ShrText> text = {};
};
// 264 by 134 units make 462 by 251 pixels.
constexpr WsSize PAGE_SIZE = in_pixels(0, 0, 264, 134).size();
constexpr Item ITEMS[] = {
    {WS_STATIC_CLASS, 1090, in_pixels(8, 8, 80, 10), 0, ShrText::ObjectProperties},
    {WS_EDIT_CLASS, UINT16_MAX, in_pixels(6, 18, 90, 12), WS_TABSTOP | WS_BORDER | ES_AUTOHSCROLL},
    {WS_BUTTON_CLASS, 1040, in_pixels(180, 68, 72, 12), WS_TABSTOP | BS_AUTOCHECKBOX,
     ShrText::ObjectReadOnly},
};

// The window exists only between Activate and Deactivate, and a zero window_ marks the page as
// inactive. Show and Deactivate refuse to work in that state, while the size and the title can be
// asked for at any time.
class KXOLEPAINTERPROPERTYPAGE final : public ComObject<IPropertyPage> {
public:
    int32_t SetPageSite(IPropertyPageSite* site) override {
        site_ = site;
        // A null site lets go of the old one but leaves the size as it was.
        if (site)
            size_ = PAGE_SIZE;
        return S_OK;
    }

    int32_t Activate(WsWindow parent, const WsRect& rect, int32_t) override {
        // A second Activate without a Deactivate between them would lose the handle of the first
        // window.
        if (window_)
            return E_UNEXPECTED;
        // The parent is created without WS_VISIBLE, so nothing appears until Show. The items are
        // visible from the start and come into view together with it.
        window_ = ws_create_window(
            {.class_name = WS_STATIC_CLASS, .style = WS_CHILD, .rect = rect, .parent = parent});
        if (!window_)
            return E_OUTOFMEMORY;
        for (const Item& item : ITEMS)
            ws_create_window({item.class_name, item.text ? shr_text(*item.text) : u"", nullptr,
                              item.style | WS_CHILD | WS_VISIBLE, 0, item.rect, window_, item.id});
        // The window is a plain static control and not a dialog, so the opening message is passed
        // to the procedure by hand, once the children exist.
        KXOLE_PainterPropertyPageProc(window_, PAGE_OPENED, 0, 0);
        return S_OK;
    }

    int32_t Deactivate() override {
        if (!window_)
            return E_UNEXPECTED;
        // The handle is cleared before the window is destroyed, so anything that runs during the
        // destruction already finds the page inactive.
        ws_destroy_window(std::exchange(window_, 0));
        return S_OK;
    }

    int32_t GetPageInfo(ComPageInfo* out) override {
        if (!out)
            return E_FAIL;
        *out = {com_alloc_name(kx_message(texts::ole_page_title)), size_, nullptr, nullptr, 0};
        return S_OK;
    }

    int32_t Show(uint32_t command) override {
        if (!window_)
            return E_UNEXPECTED;
        ws_show_window(window_, command);
        // Focus is taken only by the commands that show the page for use; hiding it must not pull
        // the focus there.
        if (command == SW_SHOWNORMAL || command == SW_SHOW)
            ws_set_focus(window_);
        return S_OK;
    }

    int32_t Move(const WsRect& rect) override {
        ws_move_window(window_, rect);
        return S_OK;
    }

    int32_t SetObjects(uint32_t, KX_UNKNOWN**) override { return S_OK; }
    // Nothing on the page is ever reported as changed, so a frame has no reason to call Apply.
    int32_t IsPageDirty() override { return S_FALSE; }
    int32_t Apply() override { return S_OK; }
    int32_t Help(const char16_t*) override { return S_FALSE; }
    int32_t TranslateAccelerator(WsMessage*) override { return E_NOTIMPL; }

private:
    // A frame may release the page without deactivating it. If there is no window, the
    // E_UNEXPECTED that comes back is of no interest here.
    ~KXOLEPAINTERPROPERTYPAGE() override { Deactivate(); }

    // It lives exactly as long as the page and so keeps the server loaded while a frame holds one.
    const KXOLE_LIVE_OBJECT live_;
    Counted<IPropertyPageSite> site_;
    WsSize size_ = {300, 100}; // until it has a site
    WsWindow window_ = 0;
};

} // namespace

Counted<KX_UNKNOWN> KXOLE_CreatePainterPropertyPage() {
    return new KXOLEPAINTERPROPERTYPAGE;
}

intptr_t KXOLE_PainterPropertyPageProc(WsWindow window, uint32_t message, uintptr_t, intptr_t) {
    constexpr uint16_t FIRST_FOCUS = 1;
    if (message == PAGE_OPENED)
        ws_set_focus(ws_child_by_id(window, FIRST_FOCUS));
    return 0;
}
