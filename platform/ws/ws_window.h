// Windows: their classes, their life, what they keep, and the tree that they form.
//
// A window belongs to the thread that made it. Its procedure runs there, and only that thread can end it; its
// parent or owner may be another thread's. Every call takes a dead handle, does nothing, and answers 0, false
// or empty. Any call that sends a message may run a script, and so may destroy any window.
//
// A window that is never shown only receives messages, and needs neither a display nor the graphics module.
#pragma once

#include "ws/draw/ws_objects.h"
#include "ws/ws_message.h"
#include "ws/ws_styles.h"

#include <optional>
#include <string>
#include <vector>

using WsMenu = OsHandle;
using WsWindowProc = intptr_t (*)(WsWindow window, uint32_t number, uintptr_t wparam, intptr_t lparam);

// For the messages that a procedure leaves alone. Frames and sheets have their own in ws_mdi.h.
intptr_t ws_default_proc(WsWindow window, uint32_t number, uintptr_t wparam, intptr_t lparam);

// --- Classes -----------------------------------------------------------------------------------------------
// Their names compare without ASCII case.

struct WsClass {
    std::u16string name;
    WsWindowProc procedure;
    uint32_t words = 0; // that each window has for its owner
    uint32_t style = 0; // CS_...
    WsCursor cursor = 0;
    WsBrush brush = 0; // Default processing erases with it.
    WsIcon icon = 0;
    uintptr_t instance = 0;
};

bool ws_register_class(const WsClass& window_class); // It fails when the name is taken.
bool ws_unregister_class(std::u16string_view name);  // It fails while the class has windows.
std::optional<WsClass> ws_find_class(std::u16string_view name);

std::optional<WsClass> ws_window_class(WsWindow window);
std::u16string ws_class_name(WsWindow window); // as it was registered
bool ws_is_of_class(WsWindow window, std::u16string_view name);
bool ws_set_class_style(WsWindow window, uint32_t style); // It holds for all windows of that window's class.

// --- Life --------------------------------------------------------------------------------------------------

// As a rectangle's left or top, or both, it leaves the place of a top-level window or a sheet to the layer.
constexpr int32_t WS_DEFAULT_PLACE = INT16_MIN;

struct WsCreation {
    std::u16string class_name;
    std::u16string title = {};
    void* parameter = nullptr; // for the procedure
    uint32_t style = 0;
    uint32_t ex_style = 0;
    WsRect rect = {};    // in the parent's client area, or on the screen
    WsWindow parent = 0; // Without WS_CHILD, its top-level window becomes the owner.
    uint16_t id = 0;
    WsMenu menu = 0;
    uintptr_t instance = 0;
};

// Sends WM_NCCREATE, WM_CREATE, WM_SIZE and WM_MOVE, and then shows a window with WS_VISIBLE. A child goes
// below its siblings, a top-level window above them. The result is 0 when the window was refused, or
// destroyed meanwhile.
WsWindow ws_create_window(const WsCreation& creation);

// Hides the window without WM_SHOWWINDOW and destroys the windows that it owns. WM_DESTROY then goes to
// parents before their children, and WM_NCDESTROY to children before their parents. Until that has returned
// the window is whole; afterwards its posted messages, timers and menu are gone with it. Of other threads'
// windows, a child leaves the tree then and ends when its thread next takes messages; an owned one lives on.
bool ws_destroy_window(WsWindow window);

bool ws_is_window(WsWindow window);
uint32_t ws_window_thread(WsWindow window); // OS_NO_THREAD for what isn't a window

// --- What a window keeps -----------------------------------------------------------------------------------

// The setters give the word before. They send WM_STYLECHANGED and do no more: bits of the frame take effect
// with SWP_FRAMECHANGED. WS_CHILD and WS_EX_TOPMOST don't change this way.
uint32_t ws_style(WsWindow window);
uint32_t ws_set_style(WsWindow window, uint32_t style);
uint32_t ws_ex_style(WsWindow window);
uint32_t ws_set_ex_style(WsWindow window, uint32_t ex_style);

uint16_t ws_window_id(WsWindow window);
bool ws_set_window_id(WsWindow window, uint16_t id);

// Whoever replaces a procedure gets the one before, and calls it for what he leaves alone.
WsWindowProc ws_window_proc(WsWindow window);
WsWindowProc ws_set_window_proc(WsWindow window, WsWindowProc procedure);

uintptr_t ws_window_instance(WsWindow window);
uintptr_t ws_user_data(WsWindow window);
bool ws_set_user_data(WsWindow window, uintptr_t data);

uintptr_t ws_window_word(WsWindow window, uint32_t index); // 0 for one that isn't there
bool ws_set_window_word(WsWindow window, uint32_t index, uintptr_t value);

// The names of properties compare without ASCII case. An absent one is 0.
uintptr_t ws_property(WsWindow window, std::u16string_view name);
bool ws_set_property(WsWindow window, std::u16string_view name, uintptr_t value);
uintptr_t ws_remove_property(WsWindow window, std::u16string_view name); // It gives the value.

// A window's text is what its procedure says and takes, by WM_GETTEXT and WM_SETTEXT.
std::u16string ws_window_text(WsWindow window);
bool ws_set_window_text(WsWindow window, std::u16string_view text);

// The text that default processing keeps and the caption shows. Nothing is sent.
std::u16string ws_stored_text(WsWindow window);

// Copies what fits with its terminator, and splits no pair. It gives the units copied without that.
intptr_t ws_copy_text(std::u16string_view text, std::span<char16_t> room);

// A procedure's answer to WM_GETTEXT with these parameters.
intptr_t ws_answer_text(std::u16string_view text, uintptr_t capacity, intptr_t buffer);

// A disabled window and its children get no input. It loses the capture and the focus.
bool ws_is_enabled(WsWindow window); // by its own bit
void ws_enable_window(WsWindow window, bool enabled);

// --- The tree ----------------------------------------------------------------------------------------------
// Siblings are ordered from the top down. The parent 0 stands for the screen.

WsWindow ws_parent(WsWindow window); // For a window with WS_POPUP it is the owner.
WsWindow ws_owner(WsWindow window);
bool ws_is_owned_by(WsWindow window, WsWindow owner); // also through others; each is its own
WsWindow ws_top_level(WsWindow window);               // the window itself, if it is no child
WsWindow ws_first_child(WsWindow parent);
WsWindow ws_next_sibling(WsWindow window);
WsWindow ws_previous_sibling(WsWindow window);
WsWindow ws_child_by_id(WsWindow parent, uint16_t id);
bool ws_is_descendant(WsWindow window, WsWindow ancestor); // A window is not its own descendant.

std::vector<WsWindow> ws_children(WsWindow parent);
std::vector<WsWindow> ws_descendants(WsWindow parent);    // depth first, parents before their children
std::vector<WsWindow> ws_thread_windows(uint32_t thread); // its top-level ones

// The window keeps its coordinates and goes to the top of its new siblings. WS_CHILD follows. It fails when
// the window would become its own ancestor.
bool ws_set_parent(WsWindow window, WsWindow parent);
