#include "ws/display/x_drop.h"

#include "ws/graphics/graphics_unicode.h"

#include <glib.h>

namespace {

constexpr char FILES_TYPE[] = "text/uri-list";
constexpr char COPY[] = "XdndActionCopy";

// Files of other computers are left out, and whatever else has an address.
std::vector<std::u16string> paths_of(const std::string& addresses) {
    std::vector<std::u16string> paths;
    const Owned<char*, g_strfreev> list(g_uri_list_extract_uris(addresses.c_str()));
    for (char** each = list.get(); *each; ++each) {
        char* host = nullptr;
        const Owned<char, g_free> path(g_filename_from_uri(*each, &host, nullptr));
        const Owned<char, g_free> where(host);
        if (path && (!host || g_str_equal(host, "localhost") || g_str_equal(host, g_get_host_name())))
            paths.push_back(from_utf8(path.get()));
    }
    return paths;
}

} // namespace

bool XDrop::handle_message(const XClientMessageEvent& message, WsWindow window) {
    if (message.message_type == x.atom("XdndEnter"))
        enter(message);
    else if (message.message_type == x.atom("XdndPosition"))
        move(message, window);
    else if (message.message_type == x.atom("XdndDrop"))
        drop(message, window);
    else if (message.message_type == x.atom("XdndLeave"))
        accepted = false;
    else
        return false;
    return true;
}

// Three types fit into the message. If there are more, the other program's window has them all.
void XDrop::enter(const XClientMessageEvent& message) {
    constexpr long HAS_MORE_TYPES = 1;
    const long* data = message.data.l;
    std::vector<unsigned long> types(data + 2, data + 5);
    if (data[1] & HAS_MORE_TYPES)
        types = x.numbers(data[0], "XdndTypeList");
    has_files = std::ranges::count(types, x.atom(FILES_TYPE)) > 0;
    accepted = false;
}

void XDrop::move(const XClientMessageEvent& message, WsWindow window) {
    constexpr unsigned long ACCEPTED = 1;
    constexpr unsigned long TELL_EVERY_MOVE = 2;
    const long* data = message.data.l;
    point = {static_cast<int16_t>(data[2] >> 16), static_cast<int16_t>(data[2])};
    accepted = has_files && layer.takes_files(window, point);
    x.send_message(
        data[0], "XdndStatus",
        {message.window, TELL_EVERY_MOVE | (accepted ? ACCEPTED : 0), 0, 0, accepted ? x.atom(COPY) : None});
}

void XDrop::drop(const XClientMessageEvent& message, WsWindow window) {
    const auto finish = [this, source = static_cast<Window>(message.data.l[0]),
                         target = message.window](bool taken) {
        x.send_message(source, "XdndFinished", {target, taken, taken ? x.atom(COPY) : None});
    };
    if (!std::exchange(accepted, false))
        return finish(false);
    const auto take = [this, window, finish, at = point](const std::string& addresses) {
        const std::vector<std::u16string> paths = paths_of(addresses);
        finish(!paths.empty());
        if (!paths.empty())
            layer.files_dropped(window, at, paths);
    };
    fetcher.fetch(FILES_TYPE, take, "XdndSelection", message.data.l[2]);
}
