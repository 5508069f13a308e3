// What lies behind the handles of drawing objects; for the files of this folder alone.
//
// An object is shared by its handle and by every DC and call that is using it, and its handle dies with the
// last of them. So any thread may delete any object at any time.
#pragma once

#include "ws/draw/ws_font.h"

#include <memory>

class WsDrawObject : public std::enable_shared_from_this<WsDrawObject> {
public:
    enum class Life { UntilDeleted, Stock };

    virtual ~WsDrawObject();

    // Gives the object its handle; 0 when there are none left.
    static OsHandle open(OsHandleKind kind, std::shared_ptr<WsDrawObject> object,
                         Life life = Life::UntilDeleted);
    static std::shared_ptr<WsDrawObject> find(OsHandle handle, OsHandleKind kind);

    OsHandle handle() const { return own_handle; }
    void give_up_handle_share();

protected:
    OsHandle own_handle = OS_NO_HANDLE;

private:
    OsHandleKind own_kind = OsHandleKind::None;
    std::shared_ptr<WsDrawObject> handle_share; // null in a stock object, and once it is deleted
};

// Null for a handle that is dead or of another kind.
template <class Object>
std::shared_ptr<Object> ws_find_object(OsHandle handle, OsHandleKind kind = Object::KIND) {
    return std::static_pointer_cast<Object>(WsDrawObject::find(handle, kind));
}

template <class Object, class... Arguments>
OsHandle ws_new_object(Arguments&&... arguments) {
    return WsDrawObject::open(Object::KIND, std::make_shared<Object>(std::forward<Arguments>(arguments)...));
}

template <class Object, class... Arguments>
OsHandle ws_new_stock_object(Arguments&&... arguments) {
    return WsDrawObject::open(Object::KIND, std::make_shared<Object>(std::forward<Arguments>(arguments)...),
                              WsDrawObject::Life::Stock);
}

struct WsPenObject : WsDrawObject {
    static constexpr OsHandleKind KIND = OsHandleKind::Pen;
    WsPenObject(WsPenStyle pen_style, int32_t pen_width, WsColor pen_color)
        : style(pen_style), width(pen_width), color(pen_color) {}

    const WsPenStyle style;
    const int32_t width;
    const WsColor color; // WS_NO_COLOR in the null pen
};

struct WsBrushObject : WsDrawObject {
    static constexpr OsHandleKind KIND = OsHandleKind::Brush;
    explicit WsBrushObject(WsColor solid) : own_color(solid) {}
    explicit WsBrushObject(WsSurface pattern) : tile(std::move(pattern)) {}

    virtual WsColor color() const { return own_color; } // WS_NO_COLOR unless it is solid

    const WsColor own_color = WS_NO_COLOR;
    const WsSurface tile; // of a pattern or a hatch, whose gaps are clear
};

// It also knows the numbers that stand for system brushes.
std::shared_ptr<WsBrushObject> ws_find_brush(WsBrush brush);

struct WsBitmapObject : WsDrawObject {
    static constexpr OsHandleKind KIND = OsHandleKind::Bitmap;
    explicit WsBitmapObject(WsSurface pixels) : surface(std::move(pixels)) {}

    WsSurface surface; // Its pixels are under the pixel lock; its size never changes.
};

class WsTypeface;

class WsFontObject : public WsDrawObject {
public:
    static constexpr OsHandleKind KIND = OsHandleKind::Font;
    explicit WsFontObject(const WsLogFont& wanted) : description(wanted) {}

    const WsTypeface& typeface(); // It is opened at the first call.

    const WsLogFont description;

private:
    std::once_flag opened;
    std::shared_ptr<const WsTypeface> face;
};

std::shared_ptr<WsFontObject> ws_find_font(WsFont font); // the default font for one that isn't there
