#include "ws/dde/ws_dde_links.h"

#include "kx_settings.h"
#include "os/os_process.h"
#include "shr/text/shr_encoding.h"
#include "ws/ws_byte_reader.h"
#include "ws/ws_window.h"

#include <filesystem>
#include <set>
#include <sys/stat.h>
#include <thread>
#include <unistd.h>

namespace fs = std::filesystem;

namespace {

constexpr size_t HALF = sizeof(uint16_t);
constexpr size_t WORD = sizeof(uint32_t);
// At two bytes a unit this makes 510 bytes, which the frame's 16-bit length can hold.
constexpr size_t LONGEST_ITEM = 255;
constexpr uint32_t PATIENCE_MS = 10'000; // with a process that doesn't read

// Blocks and stand-ins take only their numbers from the handle table, and are looked up in maps.
constexpr OsHandleKind STAND_IN = OsHandleKind::TransferBlock;

const ShrEncoding ITEM_ENCODING = ShrEncoding::UTF16LE;

class Link;

// One initiate, on its way to all other processes.
struct Question {
    WsWindow client;
    std::set<const Link*> silent = {}; // They have yet to answer.
    WsDdeAnswer answer = {};
    OsEvent settled = {};

    // The lock is held. The first server stays, and settles the question at once. A link that
    // closes gives an empty answer: if one of two links answers 0 and the other closes, the wait
    // ends without a server.
    void note(const Link* link, WsDdeAnswer given) {
        silent.erase(link);
        if (!answer.server)
            answer = given;
        if (answer.server || silent.empty())
            settled.set();
    }
};

struct RemoteWindow {
    // Keeps the link alive until its close() removes the entry.
    std::shared_ptr<Link> link;
    WsWindow handle; // in its own process
};

// Nothing waits under the lock.
struct Shared {
    std::mutex lock;
    std::map<std::string, std::shared_ptr<Link>> dialled; // by the path of the socket
    std::map<WsWindow, RemoteWindow> remote_windows;
    // Each points to a local of a waiting ws_dde_initiate_remote, which removes it under the lock.
    std::map<uint32_t, Question*> questions;
    uint32_t last_serial = 0;
};

Shared& shared() {
    static auto& state = *new Shared; // Threads may outlive the process's statics.
    return state;
}

class Link : public std::enable_shared_from_this<Link> {
public:
    explicit Link(OsSocket socket) : socket_(std::move(socket)) {}

    // Null for a process of another user.
    static std::shared_ptr<Link> over(OsSocket socket) {
        return socket.peer_user() == os_own_user() ? std::make_shared<Link>(std::move(socket)) : nullptr;
    }

    // The thread holds a share of the link, so the object lasts until serve() has returned.
    void start() { std::thread(&Link::serve, shared_from_this()).detach(); }

    bool send(const WsDdeMessage& message) {
        const std::string frame = ws_dde_frame(message);
        // Refused before a byte is written, so the connection stays usable.
        if (frame.size() > WS_DDE_LONGEST_FRAME)
            return false;
        // Several threads may post over one link, and their frames must not mix.
        const std::lock_guard lock(sending_);
        if (socket_.send_all(frame, PATIENCE_MS))
            return true;
        // Part of the frame may be out, and the other side couldn't tell where the next one
        // begins. The shutdown also ends the read in serve(), which leads to close().
        socket_.shut_down();
        return false;
    }

    // The lock is held for these three.
    void note_question(uint32_t serial, WsWindow client) { asked_[serial] = client; }
    void note_talk(WsWindow own, WsWindow remote) { talks_.insert({own, remote}); }
    bool is_open() const { return open_; }

private:
    void serve() {
        while (const std::optional<WsDdeMessage> message = ws_dde_receive_frame(socket_)) {
            if (message->number != WM_DDE_INITIATE)
                deliver(*message);
            else if (message->word == WS_DDE_QUESTION)
                answer(*message);
            else
                take_answer(*message);
        }
        close();
    }

    // The lock is held.
    WsWindow stand_in_for(WsWindow remote) {
        WsWindow& handle = stand_ins_[remote];
        if (!handle) {
            handle = os_handle_open(STAND_IN, this);
            shared().remote_windows[handle] = {shared_from_this(), remote};
        }
        return handle;
    }

    // Only windows of this process are reached, and one that has gone is reported as lost.
    void deliver(WsDdeMessage message) {
        const WsWindow sender = message.from;
        const bool is_there = ws_is_window(message.to);
        const bool ends = message.number == WM_DDE_TERMINATE;
        {
            const std::lock_guard lock(shared().lock);
            message.from = stand_in_for(sender);
            // This talk is over, so close() needn't report it as lost.
            if (ends)
                talks_.erase({message.to, message.from});
        }
        if (!(is_there && ws_dde_post(message)) && !(ends && message.word == WS_DDE_LOST))
            send({WM_DDE_TERMINATE, message.to, sender, {}, WS_DDE_LOST});
    }

    void answer(const WsDdeMessage& question) {
        std::unique_lock lock(shared().lock);
        const WsWindow client = stand_in_for(question.from);
        // A server may post to the client while it handles the broadcast, and that post takes this
        // lock.
        lock.unlock();
        const auto [server, reused] =
            ws_dde_initiate_local(client, question.item, ws_dde_command_in(question.block));
        if (server) {
            const std::lock_guard again(shared().lock);
            note_talk(server, client);
        }
        // Sent with 0 as well when no server was found, so that the asker needn't wait until its
        // time is up.
        send({WM_DDE_INITIATE, server, question.to, {}, reused ? WS_DDE_REUSED : WS_DDE_NEW});
    }

    // A server whose answer comes too late is told that its client has gone.
    void take_answer(const WsDdeMessage& answer) {
        std::unique_lock lock(shared().lock);
        // The client is remembered per link because the Question may be gone by now.
        const auto asker = asked_.extract(answer.to);
        const auto found = shared().questions.find(answer.to);
        if (found != shared().questions.end() && !found->second->answer.server) {
            const WsWindow server = answer.from ? stand_in_for(answer.from) : 0;
            if (server)
                note_talk(found->second->client, server);
            return found->second->note(this, {server, answer.word == WS_DDE_REUSED});
        }
        lock.unlock();
        // A server also ends up here when another one was faster. A reused conversation is left
        // alone: the terminate names only the two windows, and would end what they already have.
        if (asker && answer.from && answer.word == WS_DDE_NEW)
            send({WM_DDE_TERMINATE, asker.mapped(), answer.from, {}, WS_DDE_LOST});
    }

    void close() {
        socket_.shut_down();
        std::unique_lock lock(shared().lock);
        // From here on ws_dde_initiate_remote leaves this link out; a question put to it later
        // would wait in vain.
        open_ = false;
        std::erase_if(shared().dialled, [&](const auto& entry) { return entry.second.get() == this; });
        for (const auto& [serial, question] : shared().questions)
            question->note(this, {});
        for (const auto& [remote, handle] : stand_ins_) {
            shared().remote_windows.erase(handle);
            os_handle_close(handle, STAND_IN);
        }
        // Moved out because ws_dde_post may itself need the lock.
        const auto talks = std::exchange(talks_, {});
        lock.unlock();
        for (const auto& [own, remote] : talks) {
            if (ws_is_window(own))
                ws_dde_post({WM_DDE_TERMINATE, remote, own, {}, WS_DDE_LOST});
        }
    }

    OsSocket socket_;
    std::mutex sending_;

    // The lock guards all that follows.
    bool open_ = true;
    std::map<WsWindow, WsWindow> stand_ins_;        // by the handle in the other process
    std::set<std::pair<WsWindow, WsWindow>> talks_; // a window of ours and a stand-in
    std::map<uint32_t, WsWindow> asked_;            // the clients of unanswered initiates, by serial number
};

std::string own_socket_name() {
    return std::to_string(getpid());
}

// A socket on which nobody listens is left from a process that has gone.
std::shared_ptr<Link> link_to(const std::string& path, uint32_t ms) {
    std::unique_lock lock(shared().lock);
    if (const auto found = shared().dialled.find(path); found != shared().dialled.end())
        return found->second;
    // Connecting may take up to ms. If another thread dials the same path meanwhile, emplace keeps
    // the link that came first, and the other is dropped without being started.
    lock.unlock();

    OsSocket socket;
    const OsSocketResult connected = socket.connect_local(path, ms);
    if (connected.error == OsSocketError::Refused)
        unlink(path.c_str());
    const std::shared_ptr<Link> link = connected ? Link::over(std::move(socket)) : nullptr;
    if (!link)
        return nullptr;
    lock.lock();
    const auto [entry, is_new] = shared().dialled.emplace(path, link);
    if (is_new)
        link->start();
    return entry->second;
}

// It removes the socket's file when the process ends.
struct Listener {
    Listener() {
        const std::string folder = ws_dde_folder();
        const std::string wanted = folder + '/' + own_socket_name();
        const std::string unready = folder + "/." + own_socket_name(); // Nobody takes this one for dead.
        OsSocket socket;
        // A socket refuses connections until it listens, and link_to deletes one that refuses. So
        // it gets its real name only afterwards; the search skips names with a dot. The rename
        // also replaces a file left by an earlier process with the same id.
        if (folder.empty() || !socket.listen_local(unready) || rename(unready.c_str(), wanted.c_str()) != 0)
            return;
        path = wanted;
        std::thread(admit, std::move(socket)).detach();
    }

    ~Listener() { unlink(path.c_str()); }

    static void admit(OsSocket socket) {
        for (OsSocket client; socket.accept(&client);) {
            if (const std::shared_ptr<Link> link = Link::over(std::move(client)))
                link->start();
        }
    }

    // Empty when the process doesn't listen.
    std::string path;
};

} // namespace

// --- Frames ------------------------------------------------------------------------------------------------

std::string ws_dde_frame(const WsDdeMessage& message) {
    // An item that is too long goes out empty, not cut.
    const std::string item = message.item.size() > LONGEST_ITEM ? "" : ITEM_ENCODING.encode(message.item);
    const std::string rest = ws_little_endian(message.number, HALF) + ws_little_endian(message.word, HALF) +
                             ws_little_endian(message.from, WORD) + ws_little_endian(message.to, WORD) +
                             ws_little_endian(item.size(), HALF) + item + message.block;
    // The length leaves out its own 4 bytes: without item and block, the rest is 2 + 2 + 4 + 4 + 2
    // = 14 bytes and the frame 18.
    return ws_little_endian(rest.size(), WORD) + rest;
}

std::optional<WsDdeMessage> ws_dde_receive_frame(OsSocket& socket) {
    std::string bytes;
    if (!socket.receive_all(bytes, WORD))
        return std::nullopt;
    const uint32_t length = WsByteReader(bytes).little_endian(WORD);
    // Checked before the read, since 32 bits could ask for almost 4 GB.
    if (length > WS_DDE_LONGEST_FRAME || !socket.receive_all(bytes, length))
        return std::nullopt;

    WsByteReader reader(bytes);
    WsDdeMessage message;
    message.number = reader.little_endian(HALF);
    message.word = reader.little_endian(HALF);
    message.from = reader.little_endian(WORD);
    message.to = reader.little_endian(WORD);
    message.item = ITEM_ENCODING.decode(reader.take_bytes(reader.little_endian(HALF)));
    message.block = reader.take_bytes(reader.remaining().size());
    // The reader has failed when the fields reach beyond the frame, as with a length of 10, which
    // is less than the 14 fixed bytes.
    if (reader.failed() || message.number < WM_DDE_INITIATE || message.number > WM_DDE_EXECUTE)
        return std::nullopt;
    return message;
}

std::string ws_dde_folder() {
    std::error_code error;
    const std::string runtime = os_environment(settings::runtime_folder).value_or("");
    const fs::path base = runtime.starts_with('/') ? fs::path(runtime) : fs::temp_directory_path(error);
    const std::string folder = base / ("kx-dde-" + std::to_string(os_own_user()));
    // The result doesn't matter: the folder often exists already, and the checks below decide.
    mkdir(folder.c_str(), S_IRWXU);
    struct stat facts;
    // lstat doesn't follow a symbolic link, so a link to a folder isn't accepted as one.
    const bool is_own = !error && lstat(folder.c_str(), &facts) == 0 && S_ISDIR(facts.st_mode) &&
                        facts.st_uid == os_own_user() && !(facts.st_mode & (S_IRWXG | S_IRWXO));
    return is_own ? folder : "";
}

// --- Messages ----------------------------------------------------------------------------------------------

bool ws_dde_listen() {
    // Made by the first call; later ones report the same outcome, so a failure isn't tried again.
    static const Listener listener;
    return !listener.path.empty();
}

bool ws_dde_post_remote(const WsDdeMessage& message) {
    std::unique_lock lock(shared().lock);
    const auto found = shared().remote_windows.find(message.to);
    if (found == shared().remote_windows.end())
        return false;
    // A copy, which keeps the link alive if its thread closes it after the unlock.
    const RemoteWindow receiver = found->second;
    receiver.link->note_talk(message.from, message.to);
    lock.unlock();
    WsDdeMessage outgoing = message;
    outgoing.to = receiver.handle;
    return receiver.link->send(outgoing);
}

// All are asked at once, so that a process that is busy keeps nobody from answering.
WsDdeAnswer ws_dde_initiate_remote(WsWindow client, std::u16string_view application,
                                   std::u16string_view topic, uint32_t ms) {
    // One limit covers both the dialling and the wait.
    const OsDeadline deadline(ms);
    std::vector<std::shared_ptr<Link>> links;
    std::error_code error;
    for (fs::directory_iterator entry(ws_dde_folder(), error); !error && entry != end(entry);
         entry.increment(error)) {
        const std::string name = entry->path().filename();
        if (name != own_socket_name() && !name.starts_with('.'))
            links.push_back(link_to(entry->path(), deadline.remaining()));
    }

    Question question = {client};
    std::unique_lock lock(shared().lock);
    std::erase_if(links, [](const auto& link) { return !link || !link->is_open(); });
    if (links.empty())
        return {};
    const uint32_t serial = ++shared().last_serial;
    shared().questions[serial] = &question;
    for (const std::shared_ptr<Link>& link : links) {
        // All links are entered before any question is sent. Otherwise an early answer of 0 could
        // leave the set empty and settle the question too soon.
        question.silent.insert(link.get());
        link->note_question(serial, client);
    }
    lock.unlock();

    for (const std::shared_ptr<Link>& link : links)
        link->send({WM_DDE_INITIATE, client, serial, std::u16string(application), WS_DDE_QUESTION,
                    ws_dde_command_block(topic)});
    ws_wait(&question.settled, WsWake::OnEvent, deadline.remaining());
    lock.lock();
    // After this no link's thread can reach the local Question. An answer that arrived between the
    // end of the wait and the lock still counts.
    shared().questions.erase(serial);
    return question.answer;
}
