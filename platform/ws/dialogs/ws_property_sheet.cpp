#include "ws/dialogs/ws_property_sheet.h"

#include "ws/controls/buttons/ws_button.h"
#include "ws/controls/buttons/ws_static.h"
#include "ws/controls/tabs/ws_tab.h"
#include "ws/dialogs/ws_dialog.h"
#include "ws/ws_position.h"

namespace {

class PropertySheet final : WsDialog {
public:
    explicit PropertySheet(const std::vector<WsSheetPage>& pages) : pages_(pages) {}

    bool ask(WsWindow owner, std::u16string_view caption) {
        constexpr int32_t TABS_HEIGHT = 30;
        WsSize page = {3 * WS_DIALOG_BUTTON.width, 0};
        for (const WsSheetPage& each : pages_)
            page = {std::max(page.width, each.size.width), std::max(page.height, each.size.height)};
        const WsRect place = WsRect::at(
            {WS_DIALOG_MARGIN + WS_DIALOG_GAP, WS_DIALOG_MARGIN + TABS_HEIGHT + WS_DIALOG_GAP}, page);
        WsRect tabs = place.inset(-WS_DIALOG_GAP);
        tabs.top -= TABS_HEIGHT;
        const WsRect cancel =
            WsRect::at({tabs.right - WS_DIALOG_BUTTON.width, tabs.bottom + WS_DIALOG_GAP}, WS_DIALOG_BUTTON);
        if (!create(owner, caption, {cancel.right + WS_DIALOG_MARGIN, cancel.bottom + WS_DIALOG_MARGIN}))
            return false;

        // Tab goes from the tabs to the page and on to the buttons, and the pages lie over the tab control.
        for (uint16_t index = 0; index < pages_.size(); ++index)
            pages_[index].fill(add(WS_STATIC_CLASS, FIRST_PAGE + index, place, WS_CLIPCHILDREN),
                               WsRect::of(page));
        add(WS_BUTTON_CLASS, IDOK, cancel.moved({-cancel.width() - WS_DIALOG_GAP, 0}),
            WS_TABSTOP | BS_DEFPUSHBUTTON, ws_answer_name(IDOK));
        add(WS_BUTTON_CLASS, IDCANCEL, cancel, WS_TABSTOP, ws_answer_name(IDCANCEL));
        add(WS_TAB_CLASS, TABS, tabs, WS_TABSTOP | WS_CLIPSIBLINGS);
        for (uint16_t index = 0; index < pages_.size(); ++index) {
            const WsTabItem tab = {.mask = TCIF_TEXT,
                                   .text = WsTextBuffer::to_set(pages_[index].title.c_str())};
            ws_send(item(TABS), TCM_INSERTITEM, index, ws_address(&tab));
        }
        show_chosen_page();
        return run(TABS) == IDOK;
    }

private:
    static constexpr uint16_t TABS = 100, FIRST_PAGE = 101;

    void show_chosen_page() const {
        const intptr_t chosen = std::max<intptr_t>(ws_send(item(TABS), TCM_GETCURSEL), 0);
        for (uint16_t index = 0; index < pages_.size(); ++index)
            ws_show_window(item(FIRST_PAGE + index), index == chosen ? SW_SHOWNA : SW_HIDE);
    }

    std::optional<intptr_t> on_message(const WsMessage& message) override {
        if (ws_notice_code(message) == TCN_SELCHANGE)
            show_chosen_page();
        return std::nullopt;
    }

    void on_command(uint16_t id, uint16_t code) override {
        for (const WsSheetPage& page : pages_) {
            if (id == IDOK && page.apply)
                page.apply();
        }
        WsDialog::on_command(id, code);
    }

    const std::vector<WsSheetPage>& pages_;
};

} // namespace

bool KXPropertySheet(WsWindow owner, std::u16string_view caption, const std::vector<WsSheetPage>& pages) {
    return PropertySheet(pages).ask(owner, caption);
}
