#include "api/kxpainters.h"

#include "host/descriptors/fnactobj.h"
#include "host/events/fnevent.h"
#include "host/menus/fnmenubuild.h"
#include "host/menus/fnmenuitem.h"
#include "host/resources/fncache.h"
#include "host/resources/stock/fnstock.h"
#include "host/updates/fnrecreate.h"
#include "numbers/classes.h"
#include "shr/text/shr_text.h"

// --- Menus and controls ------------------------------------------------------------------------------------

WsMenu FN_MenuBarCreate(COB_THIS* ctx, OB_OBJECT* menu, WsWindow owner, bool right_to_left) {
    const WsMenu bar = FN_MenuBuild(ctx, menu, {.owner = owner, .right_to_left = right_to_left});
    if (!owner)
        FN_MenuUnregister(ctx, [&](const rtmen& item) { return item.menu_bar == bar; });
    return bar;
}

FN_CTLREF FN_FieldGetUO(COB_THIS* ctx, OB_OBJECT* instance) {
    return FN_FieldGetDescriptor(ctx, instance, classes::userobject);
}

void FN_CtlRecreate(COB_THIS* ctx, WsWindow window) {
    if (const FN_CTLREF ctl = FN_ActObjFindByHwnd(ctx, window))
        FN_CtlRecreateControl(*ctl);
}

uint32_t FN_SysEvtCount() {
    return FN_SYSTEM_EVENTS;
}

// --- Pictures ----------------------------------------------------------------------------------------------

uint16_t FN_ResGetBitmapID(std::u16string_view name) {
    return FN_FindStockId(FN_ResGetBitmapTable(), name);
}

uint16_t FN_ResGetIconID(std::u16string_view name) {
    return FN_FindStockId(FN_ResGetIconTable(), name);
}

const char16_t* FN_ResGetBitmapName(uint32_t index) {
    return index < FN_ResGetBitmapTable().size() ? FN_ResGetBitmapTable()[index].name : nullptr;
}

FN_RESOURCE FN_ResCreateIcon(COB_THIS* ctx, OsHandle window, const std::u16string& name) {
    return FN_ResLoadIcon(ctx, window, name);
}

bool FN_ResDestroy(COB_THIS* ctx, OsHandle handle) {
    return FN_ResRelease(ctx, handle);
}

FN_RESOURCE FN_ResCreateBitmap3D(COB_THIS* ctx, const std::u16string& name, FN_NAMES names) {
    if (names == FN_NAMES::StockOnly && !FN_FindStock(FN_ResGetBitmapTable(), name))
        return {};
    std::u16string lowered = name;
    std::ranges::transform(lowered, lowered.begin(), shr_lower_ascii);
    const bool keeps_colors = lowered.find(u".gif") != lowered.npos;
    const auto read = [&] {
        const FN_RESOURCE original = FN_ResCreateBitmap(ctx, name);
        const WsBitmap bitmap = original ? ws_create_bitmap(ws_bitmap_pixels(original)) : 0;
        if (!keeps_colors)
            ws_replace_color(bitmap, FN_BUTTON_GREY, ws_color(COLOR_BTNFACE));
        return bitmap;
    };
    return FN_ResCacheShare(ctx, FN_RESKIND::ButtonBitmap, name, read, keeps_colors ? 0 : FN_BUTTON_GREY);
}

FN_RESOURCE FN_ResCreateBitmapFromIcon(COB_THIS* ctx, const std::u16string& name, WsSize size,
                                       FN_NAMES names) {
    const bool is_small = size.width <= WS_SMALL_ICON_SIZE.width && size.height <= WS_SMALL_ICON_SIZE.height;
    const FN_RESOURCE icon =
        is_small ? FN_ResLoadSmallIcon(ctx, 0, name, names) : FN_ResLoadIcon(ctx, 0, name, names);
    if (!icon)
        return {};
    WsSurface face(size, ws_pixel(ws_color(COLOR_BTNFACE)));
    face.blend({}, ws_icon_image(icon, size), face.bounds());
    return FN_ResCacheAdd(ctx, {FN_RESKIND::ButtonBitmap, name, WsOwned(ws_create_bitmap(std::move(face)))});
}

FN_RESOURCE FN_ResCreateStockBitmap(COB_THIS* ctx, const std::u16string& name, WsSize icon_size) {
    if (name.find(u'!') == name.npos)
        return {};
    FN_RESOURCE bitmap = FN_ResCreateBitmap3D(ctx, name, FN_NAMES::StockOnly);
    return bitmap ? std::move(bitmap) : FN_ResCreateBitmapFromIcon(ctx, name, icon_size, FN_NAMES::StockOnly);
}

FN_COLOR FN_ResGetTransColor(COB_THIS* ctx, const std::u16string& name, bool for_buttons) {
    const FN_RESCACHE_ENTRY* entry =
        FN_ResCacheFind(ctx, for_buttons ? FN_RESKIND::ButtonBitmap : FN_RESKIND::Bitmap, name);
    return entry ? entry->transparent : 0;
}
