// The keyboard and the mouse: who gets them, and what state they are in. Each thread has its own active
// window, focus, capture and state of the keys.
#pragma once

#include "ws/ws_keys.h"
#include "ws/ws_window.h"

// --- Activation and focus ----------------------------------------------------------------------------------

// The window that loses gets WM_NCACTIVATE, by which it can refuse, and WM_ACTIVATE; then the one that wins
// gets both, and chooses which of its controls has the focus. It also comes to the top. The result is the one
// before.
WsWindow ws_active_window();
WsWindow ws_set_active_window(WsWindow window);

// For a top-level window that keeps the user from others, which are disabled meanwhile. When one of those is
// shown or clicked, the active window stays so and comes to the top, so that it can't be covered.
void ws_mark_modal(WsWindow window);

// The active window, of whichever thread, that the user's keys go to.
WsWindow ws_foreground_window();

// Only a window in which the user can type has the focus: it and all round it are shown and enabled. When
// that ends, WM_CHOOSEFOCUS asks who gets it next. Without an answer it is the top-level window.
WsWindow ws_focus();
bool ws_can_focus(WsWindow window);

// Activates the window's top-level window first, if need be. The window must be the calling thread's; 0 takes
// the focus away. The result is the window that had it, or 0 when the other one can't have it.
WsWindow ws_set_focus(WsWindow window);

// The same for a control that the user hasn't asked for, as the first one of a page that comes to the front:
// a radio button that gets the focus so isn't clicked by it. The window layer passes the focus on like this
// too.
WsWindow ws_pass_focus(WsWindow window);
bool ws_focus_is_passed(); // for procedures, while they serve WM_SETFOCUS

// The window that gets the focus as soon as the one before has heard of its loss, or 0. Where that one shows
// a dialog meanwhile, the window round both gives the focus to this one afterwards.
WsWindow ws_next_to_focus();

bool ws_focus_is_within(WsWindow window); // It or one of its descendants has it.

// --- Keys --------------------------------------------------------------------------------------------------

// For a key that goes down, it queues what the key has typed as WM_CHAR or WM_SYSCHAR, to be retrieved next.
// The result tells whether there was anything.
bool ws_translate(const WsMessage& message);
void ws_take_back_typed(); // for who has used the key that goes down, so that its characters don't follow

// The Latin letter of the key that has just typed this character of another script, or 0. People who write
// Greek or Russian reach the letters marked in Latin labels by it: ask when nothing is marked with what they
// have typed.
char16_t ws_latin_letter(char16_t typed);

// Keys and mouse buttons as they were at the last input that the thread has retrieved.
bool ws_key_is_down(uint32_t key);
void ws_set_key_down(uint32_t key, bool down);
WsModifiers ws_modifiers();

bool ws_key_is_down_now(uint32_t key); // whatever still waits in the queues

// Tells the input method where in a window's client area the text is being typed. With an empty rectangle it
// gets no keys there: it would show a password, and write wide digits.
void ws_set_caret_rect(WsWindow window, const WsRect& rect);

// Tells it whether keys type text: not while a menu is open, and not where a button or its like has the
// focus.
void ws_tell_typing();

// --- The mouse ---------------------------------------------------------------------------------------------

WsPoint ws_pointer_position(); // on the screen, now
WsPoint ws_message_position(); // the same at the last message that the thread has retrieved
void ws_set_pointer_position(WsPoint point);

// While a window has the capture it gets all the thread's mouse messages, as those of its client area and
// without any activation. It is told of the loss by WM_CAPTURECHANGED, and before that by WM_CANCELMODE when
// the layer takes the capture away: its window is disabled or deactivated, or a menu opens.
WsWindow ws_capture();
WsWindow ws_set_capture(WsWindow window); // It gives the one before.
void ws_release_capture();

// The window gets one WM_MOUSELEAVE as soon as the pointer is not in its client area.
bool ws_track_mouse_leave(WsWindow window);

// The cursor stays until the next WM_SETCURSOR chooses another. The setter gives the one before.
WsCursor ws_cursor();
WsCursor ws_set_cursor(WsCursor cursor);
