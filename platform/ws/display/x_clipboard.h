// The desktop's clipboard. What is copied stays with its program, in one form or several, and travels only
// when another pastes: text as UTF-8, and all in pieces when it is long. What is dropped on our windows
// travels in the same way.
#pragma once

#include "ws/display/x_connection.h"

#include <functional>

class XClipboard {
public:
    using Answer = std::function<void(const std::string&)>;

    using Forms = std::vector<std::pair<const char*, std::string>>; // each with its type

    static constexpr char CLIPBOARD[] = "CLIPBOARD";
    static constexpr char TEXT_TYPE[] = "UTF8_STRING";
    static constexpr char RTF_TYPE[] = "text/rtf";
    static constexpr char PICTURE_TYPE[] = "image/png";

    explicit XClipboard(XConnection& connection);

    void offer(Forms forms);
    // The answer is empty when the other program has no such form, or falls silent.
    void fetch(const char* type, Answer answer, const char* selection = CLIPBOARD, Time asked = CurrentTime);

    // What has been copied would go with our connection. The desktop's clipboard manager takes it over, if
    // there is one, while the events that come are handled.
    void begin_handing_over();
    bool is_handing_over() const { return handing_over_until != X_NEVER; }

    bool handle_event(const XEvent& event); // false for one that isn't the clipboard's

    XClock::time_point deadline() const { return std::min(fetch_deadline, handing_over_until); }
    void give_up();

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

    struct Question {
        Atom selection;
        Atom type;
        Time asked;
        Answer answer;
    };

    Text offered_as(Atom type) const; // null when there is no such form
    std::vector<unsigned long> offered_types();
    bool convert(Window requestor, Atom type, Atom property);
    bool convert_several(Window requestor, Atom property);
    void answer_request(const XSelectionRequestEvent& request);
    bool deliver_piece(const XPropertyEvent& event);
    void ask();
    void receive(bool is_piece);
    void finish_fetch(const std::string& text);

    XConnection& x;
    Window window; // It is never shown.
    std::vector<std::pair<Atom, Text>> offered;
    std::vector<Delivery> deliveries;

    std::vector<Question> waiting;     // The other program is asked for the first one's type.
    std::optional<std::string> pieces; // of a long text on its way to us
    XClock::time_point fetch_deadline = X_NEVER;
    XClock::time_point handing_over_until = X_NEVER;
};
