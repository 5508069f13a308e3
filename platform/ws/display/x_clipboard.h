// The desktop's clipboard. The text stays with the program that copied it and travels, as UTF-8 and in pieces
// when it is long, only when another pastes. A picture is given in the same way, and never taken.
#pragma once

#include "ws/display/x_connection.h"

#include <future>

class XClipboard {
public:
    using Answer = std::shared_ptr<std::promise<std::string>>;

    static constexpr char TEXT_TYPE[] = "UTF8_STRING";
    static constexpr char PICTURE_TYPE[] = "image/png";

    explicit XClipboard(XConnection& connection);

    void offer(const char* type, std::string bytes);
    void fetch(Answer answer); // It gets an empty text when the other program has none, or falls silent.

    bool handle_event(const XEvent& event); // false for one that isn't the clipboard's

    XClock::time_point deadline() const { return fetch_deadline; }
    void give_up() { finish_fetch({}); }

private:
    using Text = std::shared_ptr<const std::string>;

    // A long text on its way to another program's property.
    struct Delivery {
        Window window;
        Atom property;
        Atom type;
        Text text;
        size_t sent = 0;
    };

    bool convert(const XSelectionRequestEvent& request, Atom property);
    void answer_request(const XSelectionRequestEvent& request);
    bool deliver_piece(const XPropertyEvent& event);
    void receive(bool is_piece);
    void finish_fetch(const std::string& text);

    XConnection& x;
    Window window; // It is never shown.
    Atom offered_type = None;
    Text offered = std::make_shared<const std::string>();
    std::vector<Delivery> deliveries;

    std::vector<Answer> waiting;
    std::optional<std::string> pieces; // of a long text on its way to us
    XClock::time_point fetch_deadline = X_NEVER;
};
