// Data exchange inside the process: what messages carry, and the search for a server.
#include "shr/text/shr_encoding.h"
#include "ws/dde/ws_dde_links.h"
#include "ws/ws_atom.h"
#include "ws/ws_byte_reader.h"
#include "ws/ws_window.h"

namespace {

// --- Blocks ------------------------------------------------------------------------------------------------

struct Transfers {
    // Guards both maps, and the answers that asking points to.
    std::mutex lock;
    std::map<OsHandle, std::string> blocks;
    std::map<WsWindow, WsDdeAnswer*> asking; // by the client
};

Transfers& transfers() {
    static auto& state = *new Transfers; // Threads may outlive the process's statics.
    return state;
}

// The copy lives until free_block. When no handle can be opened, nothing is stored and the result
// is 0.
OsHandle keep_block(const std::string& bytes) {
    const std::lock_guard lock(transfers().lock);
    const OsHandle handle = os_handle_open(OsHandleKind::TransferBlock, &transfers());
    if (handle)
        transfers().blocks[handle] = bytes;
    return handle;
}

std::string block_bytes(OsHandle handle) {
    const std::lock_guard lock(transfers().lock);
    const auto found = transfers().blocks.find(handle);
    // A handle that isn't in the map reads like an empty block.
    return found == transfers().blocks.end() ? std::string() : found->second;
}

void free_block(OsHandle handle) {
    const std::lock_guard lock(transfers().lock);
    if (transfers().blocks.erase(handle))
        os_handle_close(handle, OsHandleKind::TransferBlock);
}

ShrEncoding encoding_of(uint16_t format) {
    return format == WS_DDE_ANSI ? ShrEncoding::ANSI : ShrEncoding::UTF16LE;
}

std::string terminated(std::u16string_view text, uint16_t format) {
    // The terminator is as wide as one unit: "Hi" takes 4 + 2 = 6 bytes in UTF-16.
    return encoding_of(format).encode(text) + std::string(encoding_of(format).unit_size(), '\0');
}

std::u16string text_in(std::string_view bytes, uint16_t format) {
    const std::u16string text = encoding_of(format).decode(bytes);
    // Without a null, find gives npos and the whole text stays.
    return text.substr(0, text.find(u'\0'));
}

// --- Parameters --------------------------------------------------------------------------------------------

bool has_block(uint32_t number) {
    return number == WM_DDE_ADVISE || number == WM_DDE_DATA || number == WM_DDE_POKE ||
           number == WM_DDE_EXECUTE;
}

// The atom stands above a word, or above the whole of a block's handle.
struct Parameter {
    uint32_t low;
    WsAtom item;

    static uint32_t low_bits(uint32_t number) { return has_block(number) ? 32 : 16; }

    static Parameter of(const WsMessage& posted) {
        const uint64_t bits = posted.lparam;
        const uint32_t width = low_bits(posted.number);
        // With 16 bits, 0xC0010005 splits into the word 5 and the atom 0xC001. With 32, the mask
        // is 0xFFFFFFFF and the atom starts at bit 32.
        return {static_cast<uint32_t>(bits & ((uint64_t{1} << width) - 1)),
                static_cast<WsAtom>(bits >> width)};
    }

    intptr_t packed(uint32_t number) const { return low | intptr_t{item} << low_bits(number); }

    // The number must be the one that the parameter was packed with, or a word would be taken for
    // a block's handle.
    void free(uint32_t number) const {
        ws_delete_atom(item);
        if (has_block(number))
            free_block(low);
    }
};

// The atoms of an initiate are lent to its receivers.
class Names {
public:
    Names(std::u16string_view application, std::u16string_view topic)
        : application_(ws_add_atom(application)), topic_(ws_add_atom(topic)) {}
    ~Names() {
        ws_delete_atom(application_);
        ws_delete_atom(topic_);
    }
    Names(const Names&) = delete;
    Names& operator=(const Names&) = delete;

    explicit operator bool() const { return application_ && topic_; }
    intptr_t packed() const { return ws_pack(application_, topic_); }

private:
    WsAtom application_;
    WsAtom topic_;
};

// Gives the record that the client had before, when one of its initiates lies inside another.
WsDdeAnswer* set_asking(WsWindow client, WsDdeAnswer* answer) {
    const std::lock_guard lock(transfers().lock);
    // A null answer is erased again under the same lock, so readers of the map find no null
    // pointers in it.
    WsDdeAnswer* outer = std::exchange(transfers().asking[client], answer);
    if (!answer)
        transfers().asking.erase(client);
    return outer;
}

} // namespace

bool ws_dde_post(const WsDdeMessage& message) {
    if (!ws_is_window(message.to))
        return ws_dde_post_remote(message);
    const Parameter parameter = {has_block(message.number) ? keep_block(message.block) : message.word,
                                 ws_add_atom(message.item)};
    const bool posted = ws_post(message.to, message.number, message.from, parameter.packed(message.number));
    // Nobody will take this message, so its atom and block are freed here.
    if (!posted)
        parameter.free(message.number);
    return posted;
}

// Leaves the atom and the block in place, so a message can be read several times before it is
// taken.
WsDdeMessage ws_dde_read(const WsMessage& posted) {
    const Parameter parameter = Parameter::of(posted);
    WsDdeMessage message = {posted.number, static_cast<WsWindow>(posted.wparam), posted.window,
                            ws_atom_name(parameter.item)};
    if (has_block(posted.number))
        message.block = block_bytes(parameter.low);
    else
        message.word = parameter.low;
    return message;
}

WsDdeMessage ws_dde_take(const WsMessage& posted) {
    // The contents are copied out before they are freed. Take a message once, since a second call
    // would give up the atom again.
    const WsDdeMessage message = ws_dde_read(posted);
    Parameter::of(posted).free(posted.number);
    return message;
}

// --- Blocks ------------------------------------------------------------------------------------------------

std::string WsDdeData::block() const {
    return ws_little_endian(flags, sizeof flags) + ws_little_endian(format, sizeof format) +
           terminated(text, format);
}

WsDdeData WsDdeData::in(std::string_view block) {
    WsByteReader reader(block);
    WsDdeData data;
    // Reads in the order in which block() writes. The format must come before the text, whose
    // encoding it picks.
    data.flags = reader.little_endian(sizeof flags);
    data.format = reader.little_endian(sizeof format);
    data.text = text_in(reader.take_bytes(reader.remaining().size()), data.format);
    return data;
}

// The topic of an initiate to another process travels in this form too.
std::string ws_dde_command_block(std::u16string_view command) {
    return terminated(command, WS_DDE_UNICODE);
}

std::u16string ws_dde_command_in(std::string_view block) {
    return text_in(block, WS_DDE_UNICODE);
}

// --- Beginning a conversation ------------------------------------------------------------------------------

WsDdeAnswer ws_dde_initiate_local(WsWindow client, std::u16string_view application,
                                  std::u16string_view topic) {
    const Names names(application, topic);
    WsDdeAnswer answer;
    if (names) {
        // Servers answer through ws_dde_answer while the broadcast runs, so the record has to be
        // in place before it.
        WsDdeAnswer* outer = set_asking(client, &answer);
        ws_send(WS_BROADCAST, WM_DDE_INITIATE, client, names.packed());
        // Otherwise the map would keep a pointer to a local that is about to go.
        set_asking(client, outer);
    }
    return answer;
}

WsDdeAnswer ws_dde_initiate(WsWindow client, std::u16string_view application, std::u16string_view topic,
                            uint32_t ms) {
    // The temporary only tests whether both names can become atoms, and gives them back at once.
    if (!ws_is_window(client) || !Names(application, topic))
        return {};
    const WsDdeAnswer local = ws_dde_initiate_local(client, application, topic);
    return local.server ? local : ws_dde_initiate_remote(client, application, topic, ms);
}

bool ws_dde_awaits_answer(WsWindow client) {
    const std::lock_guard lock(transfers().lock);
    const auto found = transfers().asking.find(client);
    // False once a server is noted, so a caller that asks first can leave the earlier answer
    // alone.
    return found != transfers().asking.end() && !found->second->server;
}

void ws_dde_answer(WsWindow client, WsDdeAnswer answer) {
    const std::lock_guard lock(transfers().lock);
    // Replaces an earlier answer without asking. The record can't go away during the write, as its
    // owner needs the lock to withdraw it.
    if (const auto found = transfers().asking.find(client); found != transfers().asking.end())
        *found->second = answer;
}
