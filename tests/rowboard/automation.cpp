// The messages by which the functions for a test server work a rich-text control.
#include "rowboard/automation/fnx.h"
#include "rtc/rtc.h"

#include <gtest/gtest.h>

namespace {

std::string heard;
intptr_t answer;

intptr_t listen(WsWindow window, uint32_t number, uintptr_t wparam, intptr_t lparam) {
    if (number < RTC_LINE_COUNT)
        return ws_default_proc(window, number, wparam, lparam);
    heard += std::to_string(number) + "(" + std::to_string(wparam) + "," + std::to_string(lparam) + ") ";
    return answer;
}

class RichTextAutomation : public testing::Test {
protected:
    RichTextAutomation() {
        ws_register_class({.name = u"Listener", .procedure = listen});
        window = ws_create_window({.class_name = u"Listener"});
    }
    ~RichTextAutomation() override { ws_destroy_window(window); }

    WsWindow window;
};

TEST_F(RichTextAutomation, SelectsFromTheEarlierEnd) {
    const struct {
        int32_t start_line, start_column, end_line, end_column, answer;
        const char* messages;
    } CASES[] = {
        {3, 5, 0, 0, 1, "3056(5,3) "},
        {3, 5, 3, 2, 1, "3056(2,3) 3022(4,0) "},
        {2, 7, 4, 3, 1, "3056(7,2) 3022(3,2) "},
        {4, 3, 2, 7, 1, "3056(7,2) 3022(3,2) "},
        {9, 1, 9, 2, -1, "3056(1,9) "},
        {0, 1, 1, 1, -1, ""},
        {1, 1, 2, 0, -1, ""},
    };
    for (const auto& each : CASES) {
        heard.clear();
        answer = each.answer;
        EXPECT_EQ(
            FNX_RteSetSelection(window, each.start_line, each.start_column, each.end_line, each.end_column),
            each.answer);
        EXPECT_EQ(heard, each.messages);
    }
}

TEST_F(RichTextAutomation, CountsTheDetailAsTheThirdBand) {
    for (const auto& [told, band] : {std::pair(0, 3), {1, 1}, {2, 2}, {5, -1}}) {
        answer = told;
        EXPECT_EQ(FNX_RteGetCurrentBand(window), band);
    }
    heard.clear();
    EXPECT_EQ(FNX_RteSetCurrentBand(window, 3), 1);
    EXPECT_EQ(FNX_RteSetCurrentBand(window, 0), -1);
    EXPECT_EQ(heard, "3059(0,0) ");
}

} // namespace
