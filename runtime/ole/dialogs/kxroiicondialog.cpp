#include "ole/dialogs/kxroiicondialog.h"

#include "com/com_embedding.h"
#include "numbers/texts.h"
#include "ole/dialogs/kxroidialog.h"
#include "ws/controls/buttons/ws_button.h"
#include "ws/controls/buttons/ws_static.h"
#include "ws/controls/lists/ws_list_box.h"
#include "ws/controls/text/ws_edit.h"

namespace {

class IconDialog final : KXROI_DIALOG {
public:
    IconDialog(const KXROI_ICON& current, const KXROI_ICON& usual) : current_(current), usual_(usual) {}

    std::optional<KXROI_ICON> ask(WsWindow owner) {
        constexpr WsSize SIZE = {480, 340};
        constexpr uint32_t LONGEST_LABEL = 40, LONGEST_FILE = 256;
        if (!create(owner, kx_message(texts::ole_icon_caption), SIZE))
            return std::nullopt;
        add_button(CURRENT, {16, 22, 136, 44}, texts::ole_icon_current, BS_RADIOBUTTON);
        add_button(USUAL, {16, 62, 136, 84}, texts::ole_icon_default, BS_RADIOBUTTON);
        add_button(FROM_FILE, {16, 102, 136, 124}, texts::ole_icon_from_file, BS_RADIOBUTTON);
        ws_set_window_text(add_field(WS_EDIT_CLASS, FILE_NAME, {144, 100, 376, 126}, ES_AUTOHSCROLL),
                           current_.source.empty() ? usual_.source : current_.source);
        add_button(BROWSE, {384, 100, 464, 126}, texts::ole_browse_button);
        add_field(WS_LIST_BOX_CLASS, ICONS, {144, 134, 376, 246},
                  LBS_OWNERDRAWFIXED | LBS_NOTIFY | LBS_NOINTEGRALHEIGHT | WS_VSCROLL);
        add(WS_STATIC_CLASS, 0, {16, 254, 136, 280}, SS_CENTERIMAGE, kx_message(texts::ole_icon_label));
        ws_set_window_text(add_field(WS_EDIT_CLASS, LABEL, {144, 254, 376, 280}, ES_AUTOHSCROLL),
                           current_.label);
        add_answers(SIZE);
        send(LABEL, EM_LIMITTEXT, LONGEST_LABEL);
        send(FILE_NAME, EM_LIMITTEXT, LONGEST_FILE);
        send(ICONS, LB_SETITEMHEIGHT, 0, WS_ICON_SIZE.height + 4);
        std::ignore = list_icons();
        choose(CURRENT);
        return run(CURRENT) == IDOK ? chosen_ : std::nullopt;
    }

private:
    enum : uint16_t { CURRENT = 121, USUAL = 123, FROM_FILE = 125, FILE_NAME, ICONS, LABEL = 129, BROWSE };
    static constexpr WsPoint CURRENT_PLACE = {144, 16}, USUAL_PLACE = {144, 56}, PREVIEW_PLACE = {352, 16};

    void choose(uint16_t choice) {
        for (const uint16_t each : {CURRENT, USUAL, FROM_FILE})
            send(each, BM_SETCHECK, each == choice);
        ws_invalidate(window());
    }

    // The result is the objection to the file, if there is one.
    std::optional<uint32_t> list_icons() {
        if (listed_file_ != text_of(FILE_NAME)) {
            listed_file_ = text_of(FILE_NAME);
            icons_ = KXROI_IconsOfFile(listed_file_);
            send(ICONS, LB_RESETCONTENT);
            for (size_t index = 0; index < icons_.size(); ++index)
                send(ICONS, LB_ADDSTRING, 0, index);
            send(ICONS, LB_SETCURSEL, 0);
        }
        return icons_.empty()
                   ? std::optional(objection_to(listed_file_).value_or(texts::ole_file_without_icons))
                   : std::nullopt;
    }

    KXROI_ICON icon() const {
        const uint32_t index = send(ICONS, LB_GETCURSEL);
        KXROI_ICON shown = is_checked(FROM_FILE) && index < icons_.size()
                               ? KXROI_ICON{icons_[index], {}, listed_file_, index}
                           : is_checked(USUAL) ? usual_
                                               : current_;
        shown.label = text_of(LABEL);
        return shown;
    }

    bool has_icon() {
        const std::optional<uint32_t> objection = is_checked(FROM_FILE) ? list_icons() : std::nullopt;
        if (objection)
            refuse_file(*objection, FILE_NAME);
        return !objection;
    }

    void on_command(uint16_t id, uint16_t code) override {
        if (id == CURRENT || id == USUAL || id == FROM_FILE) {
            choose(id);
        } else if (id == IDOK || (id == ICONS && code == LBN_DBLCLK)) {
            chosen_ = has_icon() ? std::optional(icon()) : std::nullopt;
            if (chosen_)
                end(IDOK);
        } else if (id == ICONS && code == LBN_SELCHANGE) {
            choose(FROM_FILE);
        } else if (id == FILE_NAME && code == EN_KILLFOCUS) {
            std::ignore = list_icons();
        } else if (const auto file = id == BROWSE ? ask_for_file(texts::ole_icon_files) : std::nullopt) {
            ws_set_window_text(item(FILE_NAME), *file);
            choose(FROM_FILE);
            has_icon();
        } else if (id == IDCANCEL) {
            end(IDCANCEL);
        }
        ws_invalidate(window());
    }

    std::optional<intptr_t> on_message(const WsMessage& message) override {
        const auto* item =
            message.number == WM_DRAWITEM ? ws_record<const WsDrawItem>(message.lparam) : nullptr;
        if (!item)
            return std::nullopt;
        const WsDrawItem& row = *item;
        const WsPainter painter(row.dc);
        painter.fill(row.rect, ws_color(row.state & ODS_SELECTED ? COLOR_HIGHLIGHT : COLOR_WINDOW));
        if (static_cast<size_t>(row.item) < icons_.size())
            ws_draw_surface(row.dc, row.rect.centered(WS_ICON_SIZE), icons_[row.item]);
        return true;
    }

    void paint(WsPainter& painter) override {
        ws_draw_surface(painter.dc(), WsRect::at(CURRENT_PLACE, WS_ICON_SIZE), current_.image);
        ws_draw_surface(painter.dc(), WsRect::at(USUAL_PLACE, WS_ICON_SIZE), usual_.image);
        const KXROI_ICON shown = icon();
        const WsSurface preview = com_labelled_icon(shown.label, shown.image);
        ws_draw_surface(painter.dc(), WsRect::at(PREVIEW_PLACE, preview.size()), preview);
    }

    const KXROI_ICON& current_;
    const KXROI_ICON& usual_;
    std::u16string listed_file_;
    std::vector<WsSurface> icons_;
    std::optional<KXROI_ICON> chosen_;
};

} // namespace

std::optional<KXROI_ICON> KXROI_UIChangeIcon(WsWindow owner, const KXROI_ICON& current,
                                             const KXROI_ICON& usual) {
    return IconDialog(current, usual).ask(owner);
}
