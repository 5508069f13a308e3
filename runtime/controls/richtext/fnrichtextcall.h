// How the script functions of the rich text control are written. Rowboards and DataStores share some of them.
// A body is as for fn_call, but gets the control first:
//
//     return fn_call_rich_text(ctx, [](FN_RICH_TEXT text) -> int16_t { return text.ask(&RtcEntries::Paste);
//     });
//
// It runs only when no argument is null and the object has a window of the engine's. Otherwise the result is
// -1, false or empty; but an enumerated one is its first value when the window is somebody else's.
#pragma once

#include "controls/richtext/fnrichtext.h"
#include "engine/calls/fncall.h"

struct FN_RICH_TEXT {
    COB_THIS* ctx;
    WsWindow window;

    // RTC_FAILED when the engine lacks the entry.
    template <class Entry, class... Arguments>
    int32_t ask(Entry RtcEntries::*entry, Arguments... arguments) const {
        const Entry found = (*FN_RichTextEntries()).*entry;
        return found ? found(window, arguments...) : RTC_FAILED;
    }
    template <class Entry>
    bool has(Entry RtcEntries::*entry) const {
        return (*FN_RichTextEntries()).*entry;
    }
    template <class Entry>
    bool ask_whether(Entry RtcEntries::*entry) const {
        return has(entry) && static_cast<int16_t>(ask(entry));
    }

    // A text that one entry measures and another writes. Both take the arguments first.
    template <class Measure, class Fill, class... Arguments>
    std::u16string ask_text(Measure measure, Fill fill, Arguments... arguments) const {
        return filled(ask(measure, arguments...),
                      [&](char16_t* block, uint32_t) { ask(fill, arguments..., block); });
    }
    static std::u16string filled(int32_t length,
                                 const std::function<void(char16_t* block, uint32_t capacity)>& fill);
};

// Some functions of a Rowboard or a DataStore go on to the window that the row engine names.
enum class FN_FALLBACK { None, Rowboard };

// The window is 0 where there is none.
struct FN_RICH_TEXT_TARGET {
    FN_RICH_TEXT text;
    bool is_foreign = false;
};
FN_RICH_TEXT_TARGET FN_RichTextTarget(COB_THIS* ctx, FN_FALLBACK fallback = FN_FALLBACK::None);
WsWindow FN_RichTextWindow(COB_THIS* ctx); // of the object on which the function is called

template <class Result, class... Parameters>
uint32_t fn_run_rich_text(COB_THIS* ctx, const auto& body, FN_FALLBACK fallback) {
    return fn_call(ctx, [&](FnThis self, Parameters... arguments) -> FnNullable<Result> {
        const auto [text, is_foreign] = FN_RichTextTarget(ctx, fallback);
        if (text.window)
            return {body(text, arguments...), false};
        if constexpr (std::is_signed_v<Result> || std::is_enum_v<Result>)
            return {static_cast<Result>(std::is_enum_v<Result> && is_foreign ? 0 : -1), !self.instance};
        else
            return {Result{}, !self.instance};
    });
}

template <class Result, class... Parameters>
uint32_t fn_call_rich_text(COB_THIS* ctx, Result (*body)(FN_RICH_TEXT, Parameters...),
                           FN_FALLBACK fallback = FN_FALLBACK::None) {
    return fn_run_rich_text<Result, Parameters...>(ctx, body, fallback);
}

template <class Body>
uint32_t fn_call_rich_text(COB_THIS* ctx, const Body& body,
                           FN_FALLBACK fallback = FN_FALLBACK::None) requires std::is_class_v<Body> {
    return fn_call_rich_text(ctx, +body, fallback);
}

// For a function whose arguments are those of an entry. The result is an integer or a long.
template <class Result, class... Parameters>
uint32_t fn_forward_rich_text(COB_THIS* ctx, int32_t (*RtcEntries::*entry)(WsWindow, Parameters...)) {
    const auto body = [&](FN_RICH_TEXT text, Parameters... arguments) {
        return static_cast<Result>(text.ask(entry, arguments...));
    };
    return fn_run_rich_text<Result, Parameters...>(ctx, body, FN_FALLBACK::None);
}

#define FN_RICH_TEXT_FORWARD(function, Result, entry)                                                        \
    uint32_t function(COB_THIS* ctx, uint32_t) {                                                             \
        return fn_forward_rich_text<Result>(ctx, &RtcEntries::entry);                                        \
    }
