// The masks of an edit mask: what may be typed where, and which value a text stands for. A mask keeps no
// state and knows no window. Its calls work on the *entry*, the text as it is while the user edits it.
//
// Texts. Each of these is a place for one character; all else, and whatever follows a '\', is a literal:
//   #  a digit        a  a letter        x  any character
//   !  any character, made a capital     ^  any character, made small
// Typing overwrites places and passes over literals. An empty place is a blank.
//
// Dates and times, in the language of shr_display.h. The entry has places for the digits of each part, which
// are 0 when empty; typing a separator, the mask's or another, completes a part. Names and AM/PM show only at
// rest, but an "a" or "p" moves an hour to that half of the day. A year of two digits lies between 1950 and
// 2049, also in a place for four.
//
// Numbers, in the same language. The entry is the plain number with its group marks, and takes as many digits
// before and after the point as the first section has. A minus changes the sign wherever it is typed. A typed
// comma marks a group if three digits follow it, and is else the point. A mask without places takes a point
// for such a comma, and what follows either is left out.
#pragma once

#include "ws/controls/text/ws_edit_mask.h"
#include "ws/controls/text/ws_text_document.h"

#include <memory>

struct WsMaskEntry {
    std::u16string text;
    size_t caret = 0;
};

// What the user has typed without a break, and what it replaced.
struct WsTyping {
    std::u16string keys;
    WsTextRange replaced;
};

// The bounds of spinning, as values in text; an empty one is none.
struct WsMaskRange {
    std::u16string least;
    std::u16string most;
};

class WsMask {
public:
    virtual ~WsMask() = default;

    // The entry for a value in plain text, or as this mask shows it. What doesn't fit is left out.
    virtual std::u16string entry_for(std::u16string_view value) const = 0;

    virtual std::u16string at_rest(const std::u16string& entry) const { return entry; } // without the focus
    virtual std::optional<WsMaskValue> value(const std::u16string& entry) const = 0;

    // False, with the entry as it was, when the character is refused at the caret.
    virtual bool type(WsMaskEntry& entry, char16_t typed) const = 0;
    virtual WsMaskEntry clear(const std::u16string& entry, WsTextRange range) const = 0;
    virtual bool is_literal(const std::u16string& entry, size_t position) const = 0;
    virtual bool is_complete(const WsMaskEntry& entry) const = 0; // The caret has passed the last place.
    virtual bool takes_letters() const { return false; }

    // Nothing when the entry wouldn't say what the text says.
    virtual std::optional<WsMaskEntry> paste(WsMaskEntry entry, std::u16string_view pasted) const;

    // The entry that is meant when typing ends there.
    virtual std::u16string finished(const WsMaskEntry& typed, const WsTyping&) const { return typed.text; }

    // Steps the number, or the part at the caret.
    virtual WsMaskEntry spin(const WsMaskEntry& entry, double /*by*/, const WsMaskRange&) const {
        return entry;
    }
};

// Each gives null for a mask that it can't read. An empty one is the general format of numbers and dates.
std::unique_ptr<WsMask> ws_text_mask(std::u16string_view mask);
std::unique_ptr<WsMask> ws_date_mask(std::u16string_view mask, WsMaskKind kind);
std::unique_ptr<WsMask> ws_number_mask(std::u16string_view mask);

std::u16string ws_mask_value_text(const WsMaskValue& value,
                                  WsMaskKind kind); // as every mask of the kind reads it
