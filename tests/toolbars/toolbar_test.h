// The fixture of tests that build toolbars by hand, in a plain frame with a client.
#pragma once

#include "api/kxpainters.h"
#include "kx_counted.h"
#include "support/window_test.h"

// Gives each test a frame with a client and an empty toolbar record, and turns what the frame is
// told into short text. Tests build groups with add_group, act on them, and compare the notes that
// told hands over and clears. The handler that writes the notes is set in the constructor, and a
// test that assigns another one gets no more notes.
class ToolbarTest : public WindowTest {
protected:
    using enum FN_TOOLSIDE;

    static constexpr uint16_t GAP = FN_TOOL_SEPARATOR;
    static constexpr WsWindow SHEET_A = 1; // These are ids of sets, and no windows.
    static constexpr WsWindow SHEET_B = 2;

    ToolbarTest() {
        // A WM_COMMAND with a high word is a notification, and one without is a command: 111 over
        // 4 becomes "111:4". A WM_MENUSELECT without an item means that the menu or tip has
        // closed. The empty result leaves the message to its usual handling.
        handler = [this](const WsMessage& message) -> std::optional<intptr_t> {
            const uint16_t low = ws_low(message.wparam);
            const uint16_t high = ws_high(message.wparam);
            if (message.number == WM_COMMAND)
                note(high ? std::to_string(high) + ":" + std::to_string(low) : "do:" + std::to_string(low));
            else if (message.number == WM_MENUSELECT)
                note(low ? "help:" + std::to_string(low) : "closed");
            return std::nullopt;
        };
    }
    ~ToolbarTest() override { FN_ToolBarUninit(bars); }

    FN_TOOLGROUPREF add_group(uint16_t slot, std::vector<uint16_t> commands, FN_TOOLSIDE side = Top,
                              WsWindow sheet = 0) {
        // A sheet other than 0 makes the group belong to that set instead of the frame.
        const uint16_t id =
            FN_ToolGroupCreate(bars, {sheet ? FN_TOOLSET::Sheet : FN_TOOLSET::Frame,
                                      slot,
                                      sheet ? sheet : frame,
                                      {.visible = true, .side = side, .row = -1, .caption = u"Bar"},
                                      FN_TOOLGROUP_POPS_UP});
        for (const uint16_t command : commands)
            FN_ToolItemAddBitmap(bars, id, command, u"Label,Tip");
        FN_ToolBarSizeFloat(bars, id);
        settle();
        return FN_ToolGroupLookup(bars, id);
    }

    // What the frame has been told since the last call: "code:subject", "do:command", "help:command",
    // "closed".
    std::string told() {
        // Messages still under way have to arrive first, or they would turn up in the next call's
        // notes.
        settle();
        return std::exchange(told_, {});
    }

    // The order of these members counts: the client needs the frame, the record needs the client,
    // and bars refers to the record.
    const WsWindow frame = open_window({600, 300});
    const WsWindow client =
        ws_create_window({PLAIN_CLASS, u"", nullptr, WS_CHILD | WS_VISIBLE, 0, {}, frame});
    const FN_TOOLBARREF record = FN_ToolBarInit(nullptr, client, 20);
    fn_toolbar& bars = *record;

private:
    void note(const std::string& what) { told_ += (told_.empty() ? "" : " ") + what; }

    std::string told_;
};
