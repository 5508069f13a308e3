// The style bits that all windows share. The low half of the style belongs to the window's class. User
// objects store style words as plain numbers, so none of these may change.
#pragma once

#include <cstdint>

constexpr uint32_t WS_POPUP = 0x80000000;
constexpr uint32_t WS_CHILD = 0x40000000;
constexpr uint32_t WS_MINIMIZE = 0x20000000;
constexpr uint32_t WS_VISIBLE = 0x10000000;
constexpr uint32_t WS_DISABLED = 0x08000000;
constexpr uint32_t WS_CLIPSIBLINGS = 0x04000000;
constexpr uint32_t WS_CLIPCHILDREN = 0x02000000;
constexpr uint32_t WS_MAXIMIZE = 0x01000000;
constexpr uint32_t WS_BORDER = 0x00800000;
constexpr uint32_t WS_DLGFRAME = 0x00400000;
constexpr uint32_t WS_CAPTION = WS_BORDER | WS_DLGFRAME;
constexpr uint32_t WS_VSCROLL = 0x00200000;
constexpr uint32_t WS_HSCROLL = 0x00100000;
constexpr uint32_t WS_SYSMENU = 0x00080000;
constexpr uint32_t WS_THICKFRAME = 0x00040000;
constexpr uint32_t WS_MINIMIZEBOX = 0x00020000;
constexpr uint32_t WS_MAXIMIZEBOX = 0x00010000;
constexpr uint32_t WS_GROUP = 0x00020000; // This and the next are for windows without a caption.
constexpr uint32_t WS_TABSTOP = 0x00010000;
constexpr uint32_t WS_OVERLAPPEDWINDOW =
    WS_CAPTION | WS_SYSMENU | WS_THICKFRAME | WS_MINIMIZEBOX | WS_MAXIMIZEBOX;

constexpr uint32_t WS_EX_DLGMODALFRAME = 0x00000001;
constexpr uint32_t WS_EX_NOPARENTNOTIFY = 0x00000004;
constexpr uint32_t WS_EX_TOPMOST = 0x00000008;
constexpr uint32_t WS_EX_TRANSPARENT = 0x00000020; // What lies below the window is not clipped by it.
constexpr uint32_t WS_EX_MDICHILD = 0x00000040;
constexpr uint32_t WS_EX_TOOLWINDOW = 0x00000080;
constexpr uint32_t WS_EX_WINDOWEDGE = 0x00000100;
constexpr uint32_t WS_EX_CLIENTEDGE = 0x00000200;
constexpr uint32_t WS_EX_CONTEXTHELP = 0x00000400;
constexpr uint32_t WS_EX_RIGHT = 0x00001000;
constexpr uint32_t WS_EX_RTLREADING = 0x00002000;
constexpr uint32_t WS_EX_LEFTSCROLLBAR = 0x00004000;
constexpr uint32_t WS_EX_STATICEDGE = 0x00020000;
constexpr uint32_t WS_EX_LAYERED = 0x00080000;
constexpr uint32_t WS_EX_NOINHERITLAYOUT = 0x00100000;
constexpr uint32_t WS_EX_LAYOUTRTL = 0x00400000; // The client area's x runs from right to left.
// The window is never activated, and the keys stay with its owner. Menus, dropped lists and tips are such.
constexpr uint32_t WS_EX_NOACTIVATE = 0x08000000;
constexpr uint32_t WS_EX_PALETTEWINDOW = WS_EX_WINDOWEDGE | WS_EX_TOOLWINDOW | WS_EX_TOPMOST;

// The styles of a class.
constexpr uint32_t CS_VREDRAW = 0x0001; // A new height makes the whole client area invalid.
constexpr uint32_t CS_HREDRAW = 0x0002; // So does a new width.
constexpr uint32_t CS_DBLCLKS = 0x0008; // Without it, a second click is a plain one.
constexpr uint32_t CS_SAVEBITS = 0x0800;
constexpr uint32_t CS_GLOBALCLASS = 0x4000;
