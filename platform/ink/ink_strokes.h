// What a pen leaves behind.
#pragma once

#include "ws/draw/ws_dc.h"

#include <optional>

enum class InkTip : uint8_t { Ball, Rectangle };

struct InkPen {
    WsColor color = 0;
    uint16_t width = 0; // Both are hundredths of a millimetre. A ball has only a width.
    uint16_t height = 0;
    uint8_t transparency = 0; // 255 is invisible.
    InkTip tip = InkTip::Ball;
    bool antialiased = true;

    bool operator==(const InkPen&) const = default;
};

struct InkStroke {
    InkPen pen;
    std::vector<WsPoint> points; // There is at least one, and each fits 16 bits.
    bool selected = false;

    bool operator==(const InkStroke&) const = default;

    void extend_to(WsPoint point);
    void move(WsPoint by);
    WsRect bounds() const; // of all that is drawn
    bool passes(WsPoint point, double distance) const;
    bool is_tap() const;
    void draw(WsDc dc) const;
};
using InkStrokes = std::vector<InkStroke>;

double ink_pixels(int32_t hundredths_of_mm);
void ink_draw(WsDc dc, const InkStrokes& strokes);

// The eraser takes away the whole strokes that come so near to the point, or only their parts that do. The
// result tells whether there were any.
bool ink_erase_strokes(InkStrokes& strokes, WsPoint point, double distance);
bool ink_erase_points(InkStrokes& strokes, WsPoint point, double distance);

// --- Gestures ----------------------------------------------------------------------------------------------

// In a long one the second leg is at least twice the first.
enum class InkGesture : int32_t {
    None = 0xF000,
    Left = 0xF05A,
    Right = 0xF05B,
    UpRightLong = 0xF065,
    DownLeftLong = 0xF066,
    UpRight = 0xF069,
    DownLeft = 0xF06A,
    Tap = 0xF0F0,
    DoubleTap = 0xF0F1,
};

// By its shape alone, so it is never a double tap.
InkGesture ink_gesture_of(const InkStroke& stroke);
