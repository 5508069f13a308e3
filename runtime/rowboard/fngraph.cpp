/*
 * Draws graph controls with the row engine, whose entries are looked up by name in its module.
 * Creation describes the control to the engine and puts the entry table and the new graph into the
 * control's state. Transparency, drawing, background and destruction then go through FN_GraphSet,
 * which takes both from that state and does nothing without a graph. Drawing falls back to a
 * dotted frame when the state holds no graph.
 */
#include "rowboard/fngraph.h"

#include "os/os_module.h"
#include "rowboard/fnrowboard.h"
#include "ws/draw/ws_draw.h"

namespace {

// The module stays until the process ends, so its entries are looked up once.
const BGR_ENTRIES* load_entries() {
    OsModule* module = FN_RowboardEngineLoad();
    // The table below is built only past this check, so a failed load is not remembered here and
    // the next creation asks again.
    if (!module)
        return nullptr;
#define BGR_ENTRY(name, ...) reinterpret_cast<decltype(&BGR_##name)>(os_module_symbol(module, "BGR_" #name)),
    static const BGR_ENTRIES entries = {BGR_ENTRY(ReCreateGraph) BGR_FOR_EACH_ENTRY(BGR_ENTRY)};
#undef BGR_ENTRY
    return &entries;
}

BGR_DESCRIPTION describe(FN_CTLDATA& ctl) {
    FN_GRAPH_DATA data = ctl.data<FN_GRAPH_DATA>();
    // This must be read before the spacing is overwritten: -1 becomes a spacing of 0 with the flag
    // set.
    const bool is_automatic = data.spacing == BGR_AUTOMATIC_SPACING;
    data.type = FN_OwnerGraphType(data.type);
    data.spacing = is_automatic ? 0 : data.spacing;
    return {.window = ctl.hwnd,
            .size = {ctl.width, ctl.height},
            .title = ctl.text,
            .text_color = FN_ResMapColor(ctl.textColor),
            .back_color = FN_GraphBackColor(ctl),
            .automatic_spacing = is_automatic,
            .data = std::move(data)};
}

void draw_empty_frame(WsDc dc, const WsRect& rect) {
    const WsOwned pen(ws_create_pen(PS_DOT, 1, ws_color(COLOR_WINDOWFRAME)));
    ws_select_pen(dc, pen);
    ws_select_brush(dc, ws_null_brush());
    ws_rectangle(dc, rect);
}

} // namespace

FN_COLOR FN_GraphBackColor(const FN_CTLDATA& ctl) {
    return FN_IsTransparent(ctl.backColor) ? ctl.backColor : FN_ResMapColor(ctl.backColor);
}

void FN_GraphCreate(FN_CTLDATA& ctl) {
    const BGR_ENTRIES* engine = load_entries();
    if (!engine || !engine->ReCreateGraph)
        return;
    const BGR_DESCRIPTION description = describe(ctl);
    ctl.state<FN_GRAPH_STATE>() = {engine, engine->ReCreateGraph(ctl.context, &description)};
    if (ctl.transparency > 0)
        FN_GraphSet(ctl, &BGR_ENTRIES::SetTransparency, ctl.transparency);
}

void FN_GraphDraw(FN_CTLDATA& ctl, const WsDrawItem& item) {
    const WsRect& rect = item.rect;
    const bool shows_focus = item.state & ODS_FOCUS && ctl.data<FN_GRAPH_DATA>().focus_rectangle;
    if (ctl.state<FN_GRAPH_STATE>().graph)
        FN_GraphSet(ctl, &BGR_ENTRIES::ShowGraph, item.dc, rect.left, rect.top, rect.width(), rect.height());
    else
        draw_empty_frame(item.dc, rect);
    if (shows_focus)
        ws_draw_focus_rect(item.dc, rect.inset(1));
}

void FN_GraphDestroy(FN_CTLDATA& ctl) {
    // The handle comes from the state, so the state is cleared only afterwards.
    FN_GraphSet(ctl, &BGR_ENTRIES::DestroyGraph);
    ctl.state<FN_GRAPH_STATE>() = {};
}

// An engine may keep the background for as long as its colour stays the same.
void FN_GraphRenewBackground(FN_CTLDATA& ctl) {
    FN_GraphSet(ctl, &BGR_ENTRIES::SetBkColor, 0u);
    FN_GraphSet(ctl, &BGR_ENTRIES::SetBkColor, ctl.backColor);
}
