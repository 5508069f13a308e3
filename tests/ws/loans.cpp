// Addresses in messages lead only to what is being lent.
#include "support/window_test.h"
#include "ws/ws_posted_text.h"

namespace {

// Sends and posts addresses in message parameters and checks that a window can read through them
// just what was lent, and for just as long. The finds helper puts one of the readers below into
// the window's handler, sends ASK with the parameter and returns what the reader made of it. A
// refused loan shows as 0 from RECORD and ROOM and as -1 from LENGTH.
constexpr uint32_t ASK = WM_USER;

struct Pair {
    int32_t first = 1, second = 2;
};

class Loans : public WindowTest {
public:
    // What the window finds behind the parameter of ASK.
    template <typename Find>
    intptr_t finds(intptr_t parameter, Find find) {
        // The reader is copied into the handler, which stays in place after this call until
        // something replaces it.
        handler = [=](const WsMessage& message) -> std::optional<intptr_t> {
            return message.number == ASK ? std::optional<intptr_t>(find(message.lparam)) : std::nullopt;
        };
        return ws_send(form(), ASK, 0, parameter);
    }
};

constexpr auto RECORD = [](intptr_t parameter) {
    return ws_take<Pair>(parameter, [](auto& pair) { return pair.first + pair.second; });
};
constexpr auto ROOM = [](intptr_t parameter) {
    return std::ssize(ws_buffer(parameter));
};
constexpr auto LENGTH = [](intptr_t parameter) {
    const std::u16string_view text = ws_text(parameter);
    // A refused text has no data at all, and -1 keeps it apart from an empty one, whose length is
    // 0.
    return text.data() ? std::ssize(text) : -1;
};

TEST_F(Loans, CountAsWhatTheyAreUntilTheStatementEnds) {
    Pair pairs[3];
    EXPECT_EQ(finds(ws_address(&pairs[0]), RECORD), 3);
    EXPECT_EQ(finds(ws_address(std::span(pairs)), [](auto given) { return ws_records<Pair>(given).size(); }),
              3);
    // The address is that of the whole pair, but it is lent as a number, and the type decides.
    EXPECT_EQ(finds(ws_address(&pairs[0].first), RECORD), 0);
    EXPECT_EQ(finds(ws_address(u"text"), RECORD), 0);
    // As a plain number the address outlives its loan, which ended with this statement. Neither it
    // nor the made-up numbers may be followed.
    const intptr_t kept = ws_address(&pairs[0]);
    for (const intptr_t number : {kept, intptr_t{0}, intptr_t{1}, intptr_t{12345}, intptr_t{-1}}) {
        EXPECT_EQ(finds(number, RECORD), 0);
        EXPECT_EQ(finds(number, LENGTH), -1);
    }

    // A text that is only to be read is no buffer. A buffer need have no terminator.
    std::u16string text = u"text";
    EXPECT_EQ(finds(ws_address(text.c_str()), LENGTH), 4);
    EXPECT_EQ(finds(ws_address(text.c_str()), ROOM), 0);
    // The string is lent for writing, and its room counts the terminator: 4 + 1 = 5. The span of
    // two after it must not be read on to the end of the text.
    EXPECT_EQ(finds(ws_address(text), ROOM), 5);
    EXPECT_EQ(finds(ws_address(std::span(text).first(2)), LENGTH), 2);

    const WsStyleChange change = {};
    EXPECT_EQ(finds(ws_address(&change), [](auto given) { return ws_record<WsNotify>(given) != nullptr; }),
              0);
    // A record that begins with a WsNotify may be read as one.
    const struct {
        WsNotify head = {.code = 7};
        int32_t more = 0;
    } notice;
    EXPECT_EQ(finds(ws_address(&notice), [](auto given) { return ws_record<const WsNotify>(given)->code; }),
              7);
}

TEST_F(Loans, HoldInSendsWithinASend) {
    const auto send_on = [&](intptr_t parameter) {
        const WsWindow window = form();
        Pair other = {10, 20};
        EXPECT_EQ(finds(ws_address(&other), RECORD), 30);
        EXPECT_EQ(finds(parameter, RECORD), 3);
        EXPECT_EQ(ws_window_text(window), u"Test");
        // The outer loan must still hold after the inner ones have come and gone, so the pair is
        // read once more.
        return RECORD(parameter);
    };
    Pair pair;
    EXPECT_EQ(finds(ws_address(&pair), send_on), 3);
}

TEST_F(Loans, AreNotPostedButTextsAre) {
    Pair pair;
    intptr_t found = -1;
    const auto learn = [&](auto find) {
        // The reader is copied because learn has returned when settle delivers the message.
        handler = [&, find](const WsMessage& message) -> std::optional<intptr_t> {
            if (message.number == ASK)
                found = find(message.lparam);
            return std::nullopt;
        };
    };
    learn(RECORD);
    // The message is handled after this statement, when the loan is over, so the reader finds 0.
    // The -1 from the start would mean that it never came.
    ws_post(form(), ASK, 0, ws_address(&pair));
    settle();
    EXPECT_EQ(found, 0);
    learn(LENGTH);
    ws_post_text(form(), ASK, 0, u"text");
    settle();
    EXPECT_EQ(found, 4);
}

} // namespace
