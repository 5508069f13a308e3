// The stock pictures, icons and cursors, which scripts name with a "!" at the end. Names compare without
// case.
#pragma once

#include "kx_export.h"
#include "ws/draw/ws_icon.h"

#include <string_view>

constexpr WsSize FN_STOCK_PICTURE_SIZE = {16, 16}; // where no other is asked for

constexpr WsColor FN_BUTTON_GREY = ws_rgb(192, 192, 192); // the background of classic button pictures

constexpr uint32_t FN_LINK_CURSOR_ID = 301; // It is shown as the window layer's hand.

struct FN_STOCK_ROW {
    const char16_t* name;
    const char* sketch =
        nullptr; // It is null for the window layer's icons and cursors, which go by their id.
    uint32_t id = 0;
};

KX_API std::span<const FN_STOCK_ROW> FN_ResGetBitmapTable();
KX_API std::span<const FN_STOCK_ROW> FN_ResGetIconTable();
KX_API std::span<const FN_STOCK_ROW> FN_ResGetCursorTable();

const FN_STOCK_ROW* FN_FindStock(std::span<const FN_STOCK_ROW> table, std::u16string_view name);

// These are 0 for an unknown name.
uint16_t FN_FindStockId(std::span<const FN_STOCK_ROW> table, std::u16string_view name);
KX_API uint16_t FN_ResGetCursorID(std::u16string_view name);
