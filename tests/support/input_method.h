// An input method's program, as for Japanese. It composes small letters until Return, which writes them
// large, or until any other key, which then goes back to the application. A k writes them too, and begins the
// next syllable, as in Korean. Alt+` is a key of its own. Like real ones it sends the next key back only when
// the application has acknowledged the last, and forgets the keys of a context that has gone. Xlib's macros
// would spoil other headers, so this one is included last.
#pragma once

#include <atomic>
#include <cstdint>
#include <deque>
#include <map>
#include <poll.h>
#include <set>
#include <span>
#include <thread>

#include "support/desktop_client.h"

#include <X11/XKBlib.h>
#include <X11/Xutil.h>
#include <X11/keysym.h>

class InputMethod : DesktopClient {
public:
    // It serves the display that `DISPLAY` names. Applications look for it if they are opened later.
    InputMethod() {
        for (const char* question : {"LOCALES", "TRANSPORT"})
            atom(question); // Xlib asks only what has been asked before.
        setenv("XMODIFIERS", "@im=small-letters", true);
        const Atom name = atom("@server=small-letters");
        XSetSelectionOwner(display, name, window, CurrentTime);
        XChangeProperty(display, DefaultRootWindow(display), atom("XIM_SERVERS"), XA_ATOM, 32,
                        PropModeReplace, reinterpret_cast<const unsigned char*>(&name), 1);
        XSync(display, False);
        thread = std::thread([this] { serve(); });
    }
    ~InputMethod() {
        is_over = true;
        thread.join();
        XDestroyWindow(display, window); // The server may take its time to close a connection.
        setenv("XMODIFIERS", "@im=none", true);
    }

    void hang() { is_hanging = true; }
    void hang_at_next_key() { last_message = FORWARD_EVENT; }
    void hang_when_asked() { last_message = SET_CONTEXT_VALUES; } // and so after a sign of life
    void hang_at_next_context() { last_message = CREATE_CONTEXT; }
    void go_on() {
        last_message = 0;
        is_hanging = false;
    }
    void hang_at_question(int number) { last_question = number; } // about itself
    bool hangs() const { return is_hanging; }
    bool has_sent_back(int keys) const { return keys_sent_back >= keys; }
    bool composes(size_t letters) const { return length == letters; }

private:
    // The numbers of the messages. An answer has that of its question and one more.
    enum Message : uint8_t {
        CONNECT = 1,
        DISCONNECT = 3,
        OPEN = 30,
        CLOSE = 32,
        SET_EVENT_MASK = 37,
        ENCODING_NEGOTIATION = 38,
        QUERY_EXTENSION = 40,
        CREATE_CONTEXT = 50,
        DESTROY_CONTEXT = 52,
        SET_CONTEXT_VALUES = 54,
        GET_CONTEXT_VALUES = 56,
        FORWARD_EVENT = 60,
        SYNC_REPLY = 62,
        COMMIT = 63,
        RESET_CONTEXT = 64,
    };
    static constexpr uint16_t METHOD = 1; // its number
    static constexpr uint16_t WANTS_ACKNOWLEDGEMENT = 1, IS_TEXT = 2;
    static constexpr uint32_t KEYS = KeyPressMask | KeyReleaseMask;
    static constexpr size_t CONTEXT = 6, BEFORE_EVENT = 12; // their places in a message

    // What the application may ask for, with the type of its value.
    struct Fact {
        uint16_t number;
        uint16_t type;
        std::string_view name;
    };
    static constexpr Fact METHOD_FACTS[] = {{0, 10, "queryInputStyle"}};
    static constexpr uint16_t WANTED_EVENTS = 7;
    static constexpr Fact CONTEXT_FACTS[] = {{1, 3, "inputStyle"},
                                             {2, 5, "clientWindow"},
                                             {3, 5, "focusWindow"},
                                             {4, 0x7FFF, "preeditAttributes"},
                                             {5, 12, "spotLocation"},
                                             {6, 0, "separatorofNestedList"},
                                             {WANTED_EVENTS, 3, "filterEvents"}};

    // Numbers and texts one after the other, as the protocol has them.
    struct Bytes : std::string {
        Bytes& add16(uint16_t number) {
            return add({reinterpret_cast<const char*>(&number), sizeof(number)});
        }
        Bytes& add32(uint32_t number) {
            return add({reinterpret_cast<const char*>(&number), sizeof(number)});
        }
        Bytes& add(std::string_view bytes) {
            append(bytes);
            return *this;
        }
        Bytes& add_text(std::string_view text) { return add16(text.size()).add(text); }
    };

    static Bytes list_of(std::span<const Fact> facts) {
        constexpr size_t WORD = 4;
        Bytes list;
        for (const Fact& each : facts) {
            list.add16(each.number).add16(each.type).add_text(each.name);
            list.resize((list.size() + WORD - 1) / WORD * WORD);
        }
        return list;
    }

    void serve() {
        constexpr int LOOK_AGAIN_MS = 5;
        while (!is_over) {
            pollfd source = {ConnectionNumber(display), POLLIN, 0};
            while (!is_hanging && XPending(display) > 0) {
                XEvent event;
                XNextEvent(display, &event);
                if (event.type == SelectionRequest)
                    tell_about_self(event.xselectionrequest);
                else if (event.type == ClientMessage)
                    take(event.xclient);
            }
            poll(&source, 1, LOOK_AGAIN_MS);
        }
    }

    void tell_about_self(const XSelectionRequestEvent& request) {
        if (--last_question == 0)
            return hang();
        const std::string text = request.target == atom("LOCALES") ? "@locale=C,en" : "@transport=X/";
        set_text(request.requestor, request.property, request.target, text);
        answer(request);
    }

    void take(const XClientMessageEvent& event) {
        if (event.message_type == atom("_XIM_XCONNECT")) {
            constexpr long SHORT_OR_IN_PROPERTY = 2, LONGEST_SHORT = sizeof(event.data.b);
            client = event.data.l[0];
            send(client, "_XIM_XCONNECT", {long(window), 0, SHORT_OR_IN_PROPERTY, LONGEST_SHORT});
            return;
        }
        if (event.format == 8)
            return reply_to(std::string(event.data.b, sizeof(event.data.b)));
        // Several may lie in one property.
        std::string& waiting = unread[event.data.l[1]];
        waiting += take_text(event.data.l[1]);
        const std::string message = waiting.substr(0, event.data.l[0]);
        waiting.erase(0, message.size());
        reply_to(message);
    }

    void reply_to(const std::string& message) {
        const auto question = Message(message.at(0));
        const auto context = static_cast<uint8_t>(message.at(CONTEXT));
        if (question == last_message)
            return hang();
        const auto reply = [&](const Bytes& bytes) {
            write(Message(question + 1), bytes);
        };
        switch (question) {
        case CONNECT: return reply(Bytes().add16(1).add16(0)); // the protocol's version
        case OPEN:
            reply(Bytes()
                      .add16(METHOD)
                      .add_text(list_of(METHOD_FACTS))
                      .add16(list_of(CONTEXT_FACTS).size())
                      .add16(0)
                      .add(list_of(CONTEXT_FACTS)));
            return write(SET_EVENT_MASK, Bytes().add16(METHOD).add16(0).add32(KEYS).add32(0));
        case CLOSE:
        case DISCONNECT:
        case ENCODING_NEGOTIATION:
        case QUERY_EXTENSION: return reply(Bytes().add16(METHOD).add16(0).add32(0));
        case CREATE_CONTEXT:
            contexts.insert(++last_context);
            return reply(Bytes().add16(METHOD).add16(last_context));
        case DESTROY_CONTEXT: contexts.erase(context); [[fallthrough]];
        case SET_CONTEXT_VALUES:
        case RESET_CONTEXT: return reply(Bytes().add16(METHOD).add16(context).add32(0));
        case GET_CONTEXT_VALUES: {
            const Bytes value = Bytes().add16(WANTED_EVENTS).add16(sizeof(KEYS)).add32(KEYS);
            return reply(Bytes().add16(METHOD).add16(context).add16(value.size()).add16(0).add(value));
        }
        case FORWARD_EVENT: keys.emplace_back(context, message.substr(BEFORE_EVENT)); break;
        case SYNC_REPLY: awaits_acknowledgement &= !contexts.contains(context); break;
        default: return;
        }
        for (; !keys.empty() && !awaits_acknowledgement; keys.pop_front()) {
            if (contexts.contains(keys.front().first))
                type(keys.front().first, keys.front().second);
        }
    }

    // The key is an event as the server sends it.
    void type(uint8_t context, const std::string& key) {
        constexpr size_t TYPE = 0, CODE = 1, STATE = 28;
        constexpr std::chrono::milliseconds THINKING(2); // So others have time to come between.
        std::this_thread::sleep_for(THINKING);
        const KeySym symbol = XkbKeycodeToKeysym(display, static_cast<uint8_t>(key[CODE]), 0, 0);
        if (key[TYPE] == KeyPress && symbol == XK_grave && key[STATE] & Mod1Mask)
            return;
        if (key[TYPE] == KeyPress && !IsModifierKey(symbol)) {
            if (symbol >= XK_a && symbol <= XK_z && !(key[STATE] & (ControlMask | Mod1Mask))) {
                if (symbol == XK_k && !composed.empty())
                    write_composed(context);
                composed += static_cast<char>(symbol - XK_a + 'A');
                length = composed.size();
                return;
            }
            length = 0;
            if (!composed.empty()) {
                write_composed(context);
                if (symbol == XK_Return)
                    return;
            }
        }
        awaits_acknowledgement = true;
        write(FORWARD_EVENT,
              Bytes().add16(METHOD).add16(context).add16(WANTS_ACKNOWLEDGEMENT).add16(0).add(key));
        keys_sent_back++;
    }

    void write_composed(uint8_t context) {
        write(COMMIT,
              Bytes().add16(METHOD).add16(context).add16(IS_TEXT).add_text(std::exchange(composed, "")));
    }

    // A long message lies in a property of the application's window.
    void write(Message number, Bytes content) {
        constexpr size_t WORD = 4;
        constexpr int MOST_AT_ONCE = 20;
        content.resize((content.size() + WORD - 1) / WORD * WORD);
        const Bytes header = Bytes().add16(number).add16(content.size() / WORD);
        content.insert(0, header);
        const Atom place = atom(("_ANSWER" + std::to_string(sent++ % MOST_AT_ONCE)).c_str());
        set_text(client, place, XA_STRING, content);
        send(client, "_XIM_PROTOCOL", {long(content.size()), long(place)});
    }

    Window client = None;
    unsigned sent = 0;
    std::map<Atom, std::string> unread;
    std::set<uint8_t> contexts;
    uint8_t last_context = 0;
    std::deque<std::pair<uint8_t, std::string>> keys; // They wait for their turn, each with its context.
    bool awaits_acknowledgement = false;
    std::string composed;
    std::atomic<size_t> length = 0;
    std::atomic<bool> is_over = false;
    std::atomic<bool> is_hanging = false;
    std::atomic<int> last_message = 0;
    std::atomic<int> last_question = 0;
    std::atomic<int> keys_sent_back = 0;
    std::thread thread;
};
