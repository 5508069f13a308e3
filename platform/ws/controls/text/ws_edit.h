// The class "edit": a field of one line, or with ES_MULTILINE of many. It also answers WM_CUT, WM_COPY,
// WM_PASTE, WM_CLEAR and WM_UNDO.
//
// Positions are UTF-16 units from 0, and one that would split a surrogate pair or a CR LF counts as the one
// before. Lines count from 0 and are those that are shown, so a wrapped paragraph has several. Setting the
// text clears "modified" and what can be undone; only a single-line edit reports that as a change.
#pragma once

#include "ws/ws_message.h"

#include <optional>
#include <string>

constexpr char16_t WS_EDIT_CLASS[] = u"edit";

constexpr uint32_t ES_LEFT = 0x0000;
constexpr uint32_t ES_CENTER = 0x0001;
constexpr uint32_t ES_RIGHT = 0x0002;
constexpr uint32_t ES_MULTILINE = 0x0004; // It wraps, unless it has ES_AUTOHSCROLL or WS_HSCROLL.
constexpr uint32_t ES_UPPERCASE = 0x0008;
constexpr uint32_t ES_LOWERCASE = 0x0010;
constexpr uint32_t ES_PASSWORD = 0x0020;    // The text shows as bullets and can't be copied.
constexpr uint32_t ES_AUTOVSCROLL = 0x0040; // Without this and the next, or a scroll bar,
constexpr uint32_t ES_AUTOHSCROLL = 0x0080; // the user can type only what fits.
constexpr uint32_t ES_NOHIDESEL = 0x0100;   // The selection is shown without the focus too.
constexpr uint32_t ES_READONLY = 0x0800;
constexpr uint32_t ES_FIGURES = 0x2000; // A number or date is typed, for which nobody needs an input method.

enum WsEditMessage : uint32_t {
    // wparam, lparam: null, or a uint32_t each for start and end; answers {start, end}, or -1 if they don't
    // fit
    EM_GETSEL = 0x00B0,
    EM_SETSEL = 0x00B1, // wparam: the anchor, or -1 to select nothing; lparam: the caret, or -1 for the end
    EM_LINESCROLL = 0x00B6,  // wparam: characters to the right; lparam: lines down
    EM_SCROLLCARET = 0x00B7, // It brings the caret into sight.
    EM_GETMODIFY = 0x00B8,
    EM_SETMODIFY = 0x00B9,
    EM_GETLINECOUNT = 0x00BA,
    EM_LINEINDEX = 0x00BB,  // wparam: a line, or -1 for the caret's; answers its first position, or -1
    EM_LINELENGTH = 0x00C1, // wparam: a position, or -1 for what is not selected of the selection's lines
    EM_REPLACESEL = 0x00C2, // wparam: it can be undone; lparam: the text
    // wparam: the line; lparam: a buffer whose first unit holds its size; answers the units copied, without
    // an end
    EM_GETLINE = 0x00C4,
    EM_LIMITTEXT = 0x00C5, // wparam: the units that the user may enter, or 0 for any number
    EM_CANUNDO = 0x00C6,
    EM_UNDO = 0x00C7,         // A second one undoes the first.
    EM_LINEFROMCHAR = 0x00C9, // wparam: a position, or -1 for the start of the selection
    // wparam: a count; lparam: that many int32_t, in quarters of an average character. A single one repeats.
    EM_SETTABSTOPS = 0x00CB,
    EM_EMPTYUNDOBUFFER = 0x00CD,
    EM_GETFIRSTVISIBLELINE = 0x00CE,
    EM_SETREADONLY = 0x00CF,
    EM_SETMARGINS = 0x00D3, // wparam: EC_... bits; lparam: {left, right} in pixels
    EM_GETLIMITTEXT = 0x00D5,
    EM_POSFROMCHAR = 0x00D6, // wparam: a position; answers the point {x, y}, or -1
};

constexpr uint32_t EC_LEFTMARGIN = 1;
constexpr uint32_t EC_RIGHTMARGIN = 2;

// The codes of WM_COMMAND.
constexpr uint32_t EN_SETFOCUS = 0x0100;
constexpr uint32_t EN_KILLFOCUS = 0x0200;
constexpr uint32_t EN_CHANGE = 0x0300;
constexpr uint32_t EN_UPDATE = 0x0400; // It comes before EN_CHANGE.
constexpr uint32_t EN_ERRSPACE = 0x0500;
constexpr uint32_t EN_MAXTEXT = 0x0501; // What the user entered was cut or refused for its length.
constexpr uint32_t EN_HSCROLL = 0x0601;
constexpr uint32_t EN_VSCROLL = 0x0602;

// For who keeps a copy of the text: what has come to its end since the last call, or nothing when all has to
// be copied anew. Each line of a long log then costs no more than that of a short one.
std::optional<std::u16string> ws_take_added_text(WsWindow field);
