#include "ws/display/x_clipboard.h"

namespace {

constexpr size_t PIECE_SIZE = 128 << 10;
constexpr size_t LONGEST_TEXT = 256 << 20;
constexpr size_t MOST_DELIVERIES = 16;
constexpr std::chrono::seconds PATIENCE(3); // for each piece

constexpr char MANAGER[] = "CLIPBOARD_MANAGER";
constexpr char SEVERAL[] = "MULTIPLE";
constexpr char IN_PIECES[] = "INCR";
constexpr char INBOX[] = "KX_CLIPBOARD";

} // namespace

XClipboard::XClipboard(XConnection& connection)
    : x(connection), window(XCreateSimpleWindow(x.display, x.root, 0, 0, 1, 1, 0, 0, 0)) {
    XSelectInput(x.display, window, PropertyChangeMask);
}

bool XClipboard::handle_event(const XEvent& event) {
    switch (event.type) {
    case SelectionRequest: answer_request(event.xselectionrequest); return true;
    case SelectionNotify:
        if (event.xselection.selection == x.atom(MANAGER)) {
            handing_over_until = X_NEVER;
            return true;
        }
        if (waiting.empty() || event.xselection.selection != waiting.front().selection ||
            event.xselection.target != waiting.front().type)
            return true; // It comes too late.
        if (event.xselection.property == None)
            finish_fetch({});
        else
            receive(false);
        return true;
    case PropertyNotify:
        if (event.xproperty.window != window)
            return deliver_piece(event.xproperty);
        if (pieces && event.xproperty.state == PropertyNewValue)
            receive(true);
        return true;
    default: return false;
    }
}

// --- Giving ------------------------------------------------------------------------------------------------

void XClipboard::offer(Forms forms) {
    offered.clear();
    for (auto& [type, bytes] : forms)
        offered.emplace_back(x.atom(type), std::make_shared<const std::string>(std::move(bytes)));
    XSetSelectionOwner(x.display, x.atom(CLIPBOARD), window, CurrentTime);
}

XClipboard::Text XClipboard::offered_as(Atom type) const {
    const auto form = std::ranges::find(offered, type, &std::pair<Atom, Text>::first);
    return form == offered.end() ? nullptr : form->second;
}

std::vector<unsigned long> XClipboard::offered_types() {
    std::vector<unsigned long> types = {x.atom("TARGETS"), x.atom(SEVERAL)};
    for (const auto& [type, bytes] : offered)
        types.push_back(type);
    return types;
}

void XClipboard::answer_request(const XSelectionRequestEvent& request) {
    const Atom property = request.property != None ? request.property : request.target;
    XEvent answer = {};
    answer.xselection.type = SelectionNotify;
    answer.xselection.requestor = request.requestor;
    answer.xselection.selection = request.selection;
    answer.xselection.target = request.target;
    answer.xselection.time = request.time;
    const bool given = request.target == x.atom(SEVERAL)
                           ? convert_several(request.requestor, property)
                           : convert(request.requestor, request.target, property);
    answer.xselection.property = given ? property : None;
    XSendEvent(x.display, request.requestor, False, NoEventMask, &answer);
}

// The property has pairs: a type, and the property for it. Where there is nothing to give the latter is
// deleted.
bool XClipboard::convert_several(Window requestor, Atom property) {
    std::vector<unsigned long> pairs = x.numbers(requestor, property);
    for (size_t at = 0; at + 1 < pairs.size(); at += 2) {
        if (!convert(requestor, pairs[at], pairs[at + 1]))
            pairs[at + 1] = None;
    }
    x.set_numbers(requestor, property, x.atom("ATOM_PAIR"), pairs);
    return true;
}

bool XClipboard::convert(Window requestor, Atom type, Atom property) {
    if (is_handing_over())
        handing_over_until = XClock::now() + PATIENCE;
    if (type == x.atom("TARGETS")) {
        x.set_numbers(requestor, property, XA_ATOM, offered_types());
        return true;
    }
    const Text content = offered_as(type);
    if (!content)
        return false;
    if (content->size() <= PIECE_SIZE) {
        x.set_bytes(requestor, property, type, *content);
        return true;
    }
    // A program that stops reading is never heard of again, so the oldest delivery makes room.
    std::erase_if(deliveries,
                  [&](const Delivery& old) { return old.window == requestor && old.property == property; });
    if (deliveries.size() == MOST_DELIVERIES)
        deliveries.erase(deliveries.begin());
    deliveries.push_back({requestor, property, type, content});
    XSelectInput(x.display, requestor, PropertyChangeMask);
    const unsigned long length[] = {content->size()};
    x.set_numbers(requestor, property, x.atom(IN_PIECES), length);
    return true;
}

// The reader asks for each piece by deleting the last, and an empty piece ends the text.
bool XClipboard::deliver_piece(const XPropertyEvent& event) {
    const auto delivery = std::ranges::find_if(deliveries, [&](const Delivery& one) {
        return one.window == event.window && one.property == event.atom;
    });
    if (delivery == deliveries.end() || event.state != PropertyDelete)
        return false;
    if (is_handing_over())
        handing_over_until = XClock::now() + PATIENCE;
    const std::string_view piece = std::string_view(*delivery->text).substr(delivery->sent, PIECE_SIZE);
    x.set_bytes(event.window, event.atom, delivery->type, piece);
    delivery->sent += piece.size();
    if (piece.empty())
        deliveries.erase(delivery);
    return true;
}

void XClipboard::begin_handing_over() {
    if (XGetSelectionOwner(x.display, x.atom(CLIPBOARD)) != window ||
        XGetSelectionOwner(x.display, x.atom(MANAGER)) == None)
        return;
    handing_over_until = XClock::now() + PATIENCE;
    x.set_numbers(window, x.atom(INBOX), XA_ATOM, offered_types());
    XConvertSelection(x.display, x.atom(MANAGER), x.atom("SAVE_TARGETS"), x.atom(INBOX), window, CurrentTime);
}

// --- Taking ------------------------------------------------------------------------------------------------

void XClipboard::fetch(const char* type, Answer answer, const char* selection, Time asked) {
    if (XGetSelectionOwner(x.display, x.atom(selection)) == window) {
        const Text content = offered_as(x.atom(type));
        return answer(content ? *content : "");
    }
    waiting.push_back({x.atom(selection), x.atom(type), asked, std::move(answer)});
    if (waiting.size() == 1)
        ask();
}

void XClipboard::ask() {
    fetch_deadline = XClock::now() + PATIENCE;
    const Question& next = waiting.front();
    XConvertSelection(x.display, next.selection, next.type, x.atom(INBOX), window, next.asked);
}

void XClipboard::receive(bool is_piece) {
    const XConnection::Bytes bytes = x.take_bytes(window, x.atom(INBOX));
    fetch_deadline = XClock::now() + PATIENCE;
    if (bytes.type == x.atom(IN_PIECES))
        pieces.emplace();
    else if (!bytes.data.empty() && bytes.type != waiting.front().type)
        finish_fetch({}); // Some programs give their picture to those who ask for a text.
    else if (!is_piece)
        finish_fetch(bytes.data);
    else if (bytes.data.empty())
        finish_fetch(*pieces);
    else if (pieces->append(bytes.data).size() > LONGEST_TEXT)
        give_up();
}

void XClipboard::give_up() {
    handing_over_until = X_NEVER;
    finish_fetch({});
}

// All who have asked for the same are answered. The text may be that of the pieces.
void XClipboard::finish_fetch(const std::string& text) {
    const auto is_answered = [&,
                              first = waiting.empty() ? Question() : waiting.front()](const Question& each) {
        return each.selection == first.selection && each.type == first.type;
    };
    for (const Question& question : waiting) {
        if (is_answered(question))
            question.answer(text);
    }
    std::erase_if(waiting, is_answered);
    pieces.reset();
    fetch_deadline = X_NEVER;
    if (!waiting.empty())
        ask();
}
