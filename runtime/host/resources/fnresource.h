// Colours as scripts have them, and the session's cache of brushes, fonts, cursors, icons and bitmaps.
#pragma once

#include "kx_context.h"
#include "kx_export.h"
#include "ws/draw/ws_font.h"

#include <optional>
#include <string>

// The low 24 bits are red, green and blue, unless a bit above them names a colour of the system.
using FN_COLOR = uint32_t;

constexpr FN_COLOR FN_COLOR_WINDOW_TEXT = 1u << 25;
constexpr FN_COLOR FN_COLOR_BUTTON_FACE = 1u << 26;
constexpr FN_COLOR FN_COLOR_BY_INDEX = 1u << 27;
constexpr FN_COLOR FN_COLOR_WORKSPACE = 1u << 28;
constexpr FN_COLOR FN_COLOR_TRANSPARENT = 1u << 29;
constexpr FN_COLOR FN_COLOR_WINDOW = 1u << 30;
constexpr uint32_t FN_COLOR_PATTERN_SHIFT = 24; // A brush's colour has a fill pattern in its top byte.

constexpr bool FN_IsTransparent(FN_COLOR color) {
    return color & FN_COLOR_TRANSPARENT;
}

// The transparent bit is dropped: whoever honours it asks first.
WsColor FN_ResMapColor(FN_COLOR color);
KX_API WsColor FN_ResGetColor(FN_COLOR color); // the same for other modules

// A brush outside the cache, from a colour that is mapped already or transparent.
WsOwned FN_CreateFillBrush(FN_COLOR color);

// Gives one reference back; false when the cache doesn't have the handle.
bool FN_ResRelease(COB_THIS* ctx, OsHandle handle);

// One reference to an object of the cache. It ends before its session does.
class FN_RESOURCE {
public:
    FN_RESOURCE() = default;
    FN_RESOURCE(COB_THIS* ctx, OsHandle handle) : ctx_(ctx), handle_(handle) {}
    FN_RESOURCE(FN_RESOURCE&& other) noexcept { *this = std::move(other); }
    FN_RESOURCE& operator=(FN_RESOURCE&& other) noexcept {
        std::swap(ctx_, other.ctx_);
        std::swap(handle_, other.handle_);
        return *this;
    }
    ~FN_RESOURCE() {
        if (handle_)
            FN_ResRelease(ctx_, handle_);
    }

    operator OsHandle() const { return handle_; }

private:
    COB_THIS* ctx_ = nullptr;
    OsHandle handle_ = OS_NO_HANDLE;
};

FN_RESOURCE FN_ResCreateBrush(COB_THIS* ctx, FN_COLOR color);       // It takes what FN_CreateFillBrush takes.
FN_RESOURCE FN_ResCreateFont(COB_THIS* ctx, WsLogFont description); // A height below 0 is in points.
KX_API WsLogFont FN_ResFontInPixels(WsLogFont font);

// --- Images by name ----------------------------------------------------------------------------------------
// A name is a stock one (stock/fnstock.h), or that of an entry of the application's libraries, or of a file.
// One that is unknown gives an empty result. The window is the one for which an icon is wanted, or 0.

enum class FN_NAMES { All, StockOnly };

FN_RESOURCE FN_ResCreateCursor(COB_THIS* ctx, const std::u16string& name);
FN_RESOURCE FN_ResLoadIcon(COB_THIS* ctx, OsHandle window, const std::u16string& name,
                           FN_NAMES names = FN_NAMES::All);
FN_RESOURCE FN_ResLoadSmallIcon(COB_THIS* ctx, OsHandle window, const std::u16string& name,
                                FN_NAMES names = FN_NAMES::All);
WsOwned FN_ResCopyIcon(WsIcon icon);

// Bitmaps keep the alpha of their pictures, and stock ones are clear round their subject. An icon's file is
// no bitmap.
KX_API FN_RESOURCE FN_ResCreateBitmap(COB_THIS* ctx, const std::u16string& name);

// The bytes of a picture in the application's libraries, or else in a file.
std::optional<std::string> FN_ResLoadLibraryPicture(COB_THIS* ctx, const std::u16string& name);

// What a stock name shows, as a picture or else as an icon, in that size; empty for any other name.
WsSurface FN_ResStockImage(COB_THIS* ctx, const std::u16string& name, WsSize size);

// --- Image lists -------------------------------------------------------------------------------------------

// How pictures go into an image list. A width or height of 0 is that of the first picture.
struct FN_PICTURE_FORMAT {
    WsSize size;
    FN_COLOR mask = 0;
};

// Adds a picture to the list, and gives its index from 1, or -1. A list that is 0 is made, and then the
// caller's; the format learns its size.
int32_t FN_ResLoadPicture(COB_THIS* ctx, OsHandle window, const std::u16string& name,
                          FN_PICTURE_FORMAT* format, WsImageList* list);

// The same, with the format in three fields of an instance: width, height and mask colour.
int32_t FN_ResLoadPicture(const struct FN_FIELDS& fields, uint32_t width_field, OsHandle window,
                          const std::u16string& name, WsImageList* list);
