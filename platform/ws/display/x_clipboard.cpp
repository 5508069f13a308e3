#include "ws/display/x_clipboard.h"

namespace {

constexpr size_t PIECE_SIZE = 128 << 10;
constexpr size_t LONGEST_TEXT = 256 << 20;
constexpr size_t MOST_DELIVERIES = 16;
constexpr std::chrono::seconds PATIENCE(3); // for each piece

constexpr char SELECTION[] = "CLIPBOARD";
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
        if (waiting.empty() || event.xselection.target != waiting.front().type)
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
    XSetSelectionOwner(x.display, x.atom(SELECTION), window, CurrentTime);
}

XClipboard::Text XClipboard::offered_as(Atom type) const {
    const auto form = std::ranges::find(offered, type, &std::pair<Atom, Text>::first);
    return form == offered.end() ? nullptr : form->second;
}

void XClipboard::answer_request(const XSelectionRequestEvent& request) {
    const Atom property = request.property != None ? request.property : request.target;
    XEvent answer = {};
    answer.xselection.type = SelectionNotify;
    answer.xselection.requestor = request.requestor;
    answer.xselection.selection = request.selection;
    answer.xselection.target = request.target;
    answer.xselection.time = request.time;
    answer.xselection.property = convert(request, property) ? property : None;
    XSendEvent(x.display, request.requestor, False, NoEventMask, &answer);
}

bool XClipboard::convert(const XSelectionRequestEvent& request, Atom property) {
    if (request.target == x.atom("TARGETS")) {
        std::vector<unsigned long> targets = {x.atom("TARGETS")};
        for (const auto& [type, bytes] : offered)
            targets.push_back(type);
        x.set_numbers(request.requestor, property, XA_ATOM, targets);
        return true;
    }
    const Text content = offered_as(request.target);
    if (!content)
        return false;
    if (content->size() <= PIECE_SIZE) {
        x.set_bytes(request.requestor, property, request.target, *content);
        return true;
    }
    // A program that stops reading is never heard of again, so the oldest delivery makes room.
    std::erase_if(deliveries, [&](const Delivery& old) {
        return old.window == request.requestor && old.property == property;
    });
    if (deliveries.size() == MOST_DELIVERIES)
        deliveries.erase(deliveries.begin());
    deliveries.push_back({request.requestor, property, request.target, content});
    XSelectInput(x.display, request.requestor, PropertyChangeMask);
    const unsigned long length[] = {content->size()};
    x.set_numbers(request.requestor, property, x.atom(IN_PIECES), length);
    return true;
}

// The reader asks for each piece by deleting the last, and an empty piece ends the text.
bool XClipboard::deliver_piece(const XPropertyEvent& event) {
    const auto delivery = std::ranges::find_if(deliveries, [&](const Delivery& one) {
        return one.window == event.window && one.property == event.atom;
    });
    if (delivery == deliveries.end() || event.state != PropertyDelete)
        return false;
    const std::string_view piece = std::string_view(*delivery->text).substr(delivery->sent, PIECE_SIZE);
    x.set_bytes(event.window, event.atom, delivery->type, piece);
    delivery->sent += piece.size();
    if (piece.empty())
        deliveries.erase(delivery);
    return true;
}

// --- Taking ------------------------------------------------------------------------------------------------

void XClipboard::fetch(const char* type, Answer answer) {
    if (XGetSelectionOwner(x.display, x.atom(SELECTION)) == window) {
        const Text content = offered_as(x.atom(type));
        return answer->set_value(content ? *content : "");
    }
    waiting.push_back({x.atom(type), std::move(answer)});
    if (waiting.size() == 1)
        ask();
}

void XClipboard::ask() {
    fetch_deadline = XClock::now() + PATIENCE;
    XConvertSelection(x.display, x.atom(SELECTION), waiting.front().type, x.atom(INBOX), window, CurrentTime);
}

void XClipboard::receive(bool is_piece) {
    const XConnection::Bytes bytes = x.take_bytes(window, x.atom(INBOX));
    fetch_deadline = XClock::now() + PATIENCE;
    if (bytes.type == x.atom(IN_PIECES))
        pieces.emplace();
    else if (!is_piece)
        finish_fetch(bytes.data);
    else if (bytes.data.empty())
        finish_fetch(*pieces);
    else if (pieces->append(bytes.data).size() > LONGEST_TEXT)
        give_up();
}

// All who have asked for the same are answered. The text may be that of the pieces.
void XClipboard::finish_fetch(const std::string& text) {
    const Atom type = waiting.empty() ? None : waiting.front().type;
    std::erase_if(waiting, [&](const Question& question) {
        if (question.type == type)
            question.answer->set_value(text);
        return question.type == type;
    });
    pieces.reset();
    fetch_deadline = X_NEVER;
    if (!waiting.empty())
        ask();
}
