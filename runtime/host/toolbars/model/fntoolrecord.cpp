// The life of a toolbar record, its metrics and switches, and what it tells its window.
#include "host/descriptors/fnactobj.h"
#include "host/descriptors/fntask.h"
#include "host/events/fnfire.h"
#include "host/menus/fnmenuitem.h"
#include "host/toolbars/fntool.h"
#include "numbers/fields.h"
#include "ws/ws_paint.h"
#include "ws/ws_position.h"
#include "ws/ws_screen.h"

namespace {

constexpr int32_t CONTROL_FONT_HEIGHT = 13;
constexpr int32_t LABEL_POINTS = 8;
constexpr uint32_t MENU_CLOSED = 0xFFFF0000; // as the wparam of WM_MENUSELECT

WsOwned new_font(std::u16string_view face, int32_t height) {
    WsLogFont description = {.height = height, .charset = SHIFTJIS_CHARSET};
    description.set_face(face);
    return WsOwned(ws_create_font(description));
}

FN_TOOLBARREF new_record(WsWindow frame, WsWindow client) {
    auto record = std::make_shared<fn_toolbar>();
    record->frame = frame;
    record->notify = frame ? frame : client;
    record->client = client;
    record->control_font = new_font(WS_DEFAULT_FACE, CONTROL_FONT_HEIGHT);
    return record;
}

bool is_contemporary(const FN_FIELDS& menu) {
    return menu.choice<enums::toolbarstyle>(fields::menu::toolbarstyle) ==
           enums::toolbarstyle::toolbarcontemporary;
}

std::u16string usual_sample(const fn_toolbar& record) {
    const FN_CTLREF window = FN_ActObjFromHwnd(record.notify);
    const bool has_menu = window && FN_WindowInfo(*window) && window->fields().object(fields::window::menuid);
    return has_menu && !is_contemporary(window->fields().fields_of(fields::window::menuid)) ? u"123456789"
                                                                                            : u"12345678912";
}

FN_TOOLMETRICS metrics_with_labels(WsSize text, WsSize picture) {
    constexpr int32_t MARGIN = 2 * WS_BORDER_WIDTH;
    constexpr int32_t BOTH_MARGINS = 5 * WS_BORDER_WIDTH; // A pressed face needs one pixel more.
    const int32_t gap = text.height / 3;
    const WsSize face = {BOTH_MARGINS + std::max(text.width, picture.width),
                         BOTH_MARGINS + picture.height + text.height + 2 * gap};
    return {.labels = true,
            .face = face,
            .image = WsRect::at({MARGIN + text.width / 2 - picture.width / 2, MARGIN + gap}, picture),
            .pad = 0,
            .separator = 0,
            .bar_width = face.width + 2 * FN_TOOLMETRICS::BORDER - 1,
            .bar_height = face.height + 2 * FN_TOOLMETRICS::BORDER};
}

// The buttons have a new size or a new look.
void refit(fn_toolbar& record) {
    FN_ToolBarSetMetrics(record);
    for (const FN_TOOLGROUPREF& group : FN_TOOLGROUPLIST(record.groups))
        FN_ToolBarSizeFloat(record, group->id);
    FN_ToolBarInvalidate(record);
}

} // namespace

// --- Life --------------------------------------------------------------------------------------------------

FN_TOOLBARREF FN_ToolBarInit(COB_THIS* ctx, WsWindow window, int32_t bottom_reserve) {
    const WsWindow frame = FN_ActObjWindowInfo(window) || !ws_parent(window) ? window : ws_parent(window);
    FN_TOOLBARREF record = new_record(frame, window);
    record->bottom_reserve = bottom_reserve;
    record->ctx = FN_ActObjWindowInfo(frame) ? ctx : nullptr;
    return record;
}

void FN_ToolBarUninit(fn_toolbar& record) {
    record.closing = true;
    record.press = {};
    while (!record.groups.empty())
        FN_ToolGroupDestroy(record, record.groups.front()->id);
    ws_destroy_window(std::exchange(record.tooltip, 0));
    if (ws_user_data(record.client) == reinterpret_cast<uintptr_t>(&record))
        ws_set_user_data(record.client, 0);
}

FN_TOOLBARREF FN_ToolBarOfBar(WsWindow bar) {
    auto* record = reinterpret_cast<fn_toolbar*>(ws_user_data(bar));
    return record ? record->shared_from_this() : nullptr;
}

WsWindow FN_ToolBarTipsControl(fn_toolbar& record) {
    if (!record.tooltip && !record.closing)
        record.tooltip = ws_create_window(
            {.class_name = WS_TOOLTIP_CLASS,
             .style = WS_POPUP | TTS_ALWAYSTIP,
             .ex_style = WS_EX_TOPMOST | WS_EX_TOOLWINDOW | (ws_ex_style(record.notify) & WS_EX_RIGHT)});
    return record.tooltip;
}

bool FN_ToolBarIsRightToLeft(const fn_toolbar& record) {
    return ws_ex_style(record.notify) & (WS_EX_RIGHT | WS_EX_LAYOUTRTL);
}

void FN_ToolBarClosePopup(fn_toolbar& record) {
    ws_send(std::exchange(record.dropdown, 0), WM_CLOSE);
}

// --- The look ----------------------------------------------------------------------------------------------

void FN_ToolBarSetMetrics(fn_toolbar& record) {
    FN_TOOLMETRICS& metrics = record.metrics;
    metrics = FN_ToolBarTextMode(record) ? metrics_with_labels(record.text_extent, record.ref_bitmap_size)
                                         : FN_TOOLMETRICS{};
    if (record.renderer) {
        metrics.bar_width += metrics.bar_width % 2;
        metrics.bar_height += metrics.bar_height % 2;
    }
}

void FN_ToolBarSetFont(fn_toolbar& record, const FN_TOOLFONT& font) {
    constexpr int32_t USUAL_HEIGHT = -ws_points_to_pixels(LABEL_POINTS);
    std::u16string label =
        FN_ToolItemTextPart(font.sample.value_or(usual_sample(record)), FN_TOOLTEXT::Label);
    std::erase(label, u'&');
    record.label_font = new_font(font.face.value_or(u"ＭＳ ゴシック"), font.height.value_or(USUAL_HEIGHT));
    record.text_extent = ws_text_extent(record.label_font, u' ' + label + u' ');
    record.ref_bitmap_size = font.picture.value_or(FN_TOOLMETRICS{}.image.size());
    refit(record);
}

void FN_ToolBarShowText(fn_toolbar& record, bool show) {
    record.flags = FN_ToolStateWith(record.flags, FN_TOOLBAR_LABELS, show);
    if (record.label_font)
        refit(record);
    else
        FN_ToolBarSetFont(record);
    FN_ToolBarNotify(record, FN_TOOLCODE::LabelsSwitched, show, record.notify);
    FN_ToolBarFireResize(record);
    FN_ToolBarBuildFromMenu(record);
    ws_invalidate(record.notify);
}

void FN_ToolBarShowTips(fn_toolbar& record, bool show) {
    if (record.ctx)
        FN_FIELDS{record.ctx, record.ctx->taskinfo->application}.set_flag(fields::application::toolbartips,
                                                                          show);
    record.flags = FN_ToolStateWith(record.flags, FN_TOOLBAR_TIPS, show);
    FN_ToolBarInvalidate(record);
    FN_ToolBarNotify(record, FN_TOOLCODE::TipsSwitched, show, record.notify);
}

void FN_ToolBarSetRenderer(COB_THIS* ctx, OB_OBJECT* menu, fn_toolbar& record) {
    using Menu = fields::menu;
    const FN_FIELDS in = {ctx, menu};
    std::optional<KXContempToolBar> renderer;
    if (is_contemporary(in))
        renderer = {in.color(Menu::toolbartextcolor), in.color(Menu::toolbarbackcolor),
                    in.color(Menu::toolbarhighlightcolor), in.flag(Menu::toolbargradient)};
    if (std::exchange(record.renderer, renderer) != renderer)
        refit(record);
}

// --- Telling -----------------------------------------------------------------------------------------------

// Without a sender the message would pass for a menu's command.
void FN_ToolBarNotify(const fn_toolbar& record, FN_TOOLCODE code, uint16_t subject, WsWindow sender) {
    ws_send(record.notify, WM_COMMAND, ws_pack(subject, static_cast<uint16_t>(code)),
            sender ? sender : record.notify);
}

void FN_ToolGroupNotifyMoved(const fn_toolbar& record, const fn_toolgroup& group) {
    using enum FN_TOOLCODE;
    constexpr FN_TOOLCODE BY_SIDE[] = {MovedLeft, MovedTop, MovedRight, MovedBottom, Floated};
    FN_ToolBarNotify(record, BY_SIDE[static_cast<size_t>(group.side())], group.id, group.window);
}

// A minimised window hears of its size when it is restored.
void FN_ToolBarFireResize(fn_toolbar& record) {
    if (!record.has(FN_TOOLBAR_FRAME_BAR) || record.closing || ws_is_minimized(record.notify))
        return;
    record.told_space = FN_ToolBarBorderSpace(record);
    const WsSize size = ws_client_rect(record.notify).size();
    FN_WndTriggerEvent(record.notify, ws_is_maximized(record.notify) ? SIZE_MAXIMIZED : SIZE_RESTORED,
                       ws_pack(size.width, size.height), events::kxm_size);
}

// A cascade is known by its position, which may have changed since the item was made.
void FN_ToolItemNotifySelected(const fn_toolbar& record, const fn_toolitem& item) {
    const rtmen* source = item.shown().source.get();
    uint16_t command = item.dropdown_id ? item.dropdown_id : item.id;
    if (source && source->is_cascade())
        command = ws_low(FN_ToolBarOpeningMessage(record, *source).lparam);
    ws_send(record.notify, WM_MENUSELECT, ws_pack(command, MF_MOUSESELECT | (source ? source->flags : 0)),
            item.menu);
}

void FN_ToolBarNotifyMenuClosed(const fn_toolbar& record) {
    ws_send(record.notify, WM_MENUSELECT, MENU_CLOSED);
}

WsMessage FN_ToolBarOpeningMessage(const fn_toolbar& record, const rtmen& cascade) {
    const std::vector<WsMenuItem> siblings = ws_menu_items(cascade.parent_menu);
    intptr_t position = 0;
    while (position < std::ssize(siblings) && ws_submenu(cascade.parent_menu, position) != cascade.popup)
        position++;
    return {record.notify, WM_INITMENUPOPUP, cascade.popup, position};
}
