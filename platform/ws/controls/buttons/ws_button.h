// The class "button": push buttons, check boxes, radio buttons, group boxes, and whatever its owner draws.
//
// Space presses and, when it comes up, clicks, with or without the focus. An automatic box changes by sending
// itself BM_SETCHECK. A radio button never changes by itself: it reports a click, also when it is unchecked
// and gets the focus from anything but the mouse.
#pragma once

#include <cstdint>

constexpr char16_t WS_BUTTON_CLASS[] = u"button";

// The type, in the low four bits of the style.
constexpr uint32_t BS_PUSHBUTTON = 0x0;
constexpr uint32_t BS_DEFPUSHBUTTON = 0x1;
constexpr uint32_t BS_CHECKBOX = 0x2;
constexpr uint32_t BS_AUTOCHECKBOX = 0x3;
constexpr uint32_t BS_RADIOBUTTON = 0x4;
constexpr uint32_t BS_3STATE = 0x5;
constexpr uint32_t BS_AUTO3STATE = 0x6;
constexpr uint32_t BS_GROUPBOX = 0x7;  // The mouse goes through it, and it paints only its frame and text.
constexpr uint32_t BS_OWNERDRAW = 0xB; // The parent gets WM_DRAWITEM.
constexpr uint32_t BS_TYPEMASK = 0xF;

constexpr uint32_t BS_LEFTTEXT = 0x0020; // The box stands to the right of its text.
constexpr uint32_t BS_LEFT = 0x0100;
constexpr uint32_t BS_RIGHT = 0x0200;
constexpr uint32_t BS_CENTER = 0x0300;
constexpr uint32_t BS_MULTILINE = 0x2000;

enum WsButtonMessage : uint32_t {
    BM_GETCHECK = 0x00F0,
    BM_SETCHECK = 0x00F1, // wparam: BST_UNCHECKED, BST_CHECKED or BST_INDETERMINATE
    BM_GETSTATE = 0x00F2, // It is answered with the check and the other BST_... bits.
    BM_SETSTATE = 0x00F3, // wparam: it looks pressed
    BM_SETSTYLE = 0x00F4, // wparam: the new type
    BM_CLICK = 0x00F5,
};

constexpr uint32_t BST_UNCHECKED = 0;
constexpr uint32_t BST_CHECKED = 1;
constexpr uint32_t BST_INDETERMINATE = 2;
constexpr uint32_t BST_PUSHED = 4;
constexpr uint32_t BST_FOCUS = 8;

// The codes of WM_COMMAND.
constexpr uint32_t BN_CLICKED = 0;
constexpr uint32_t BN_DOUBLECLICKED = 5; // the second click on a radio button or an owner-drawn one
