// Dynamic data exchange (DDE): conversations between a client window and a server window, in this process or
// in another of the same user. A window of another process is known here by a handle that stands for it, and
// that only these calls understand. All windows count as Unicode windows.
//
// A posted message has its sender as wparam. Its lparam carries its item as an atom and its block as a
// handle, and both belong to the message: whoever takes it ends them, so that no sender ever frees what a
// partner may still be reading.
#pragma once

#include "ws/ws_message.h"

#include <optional>
#include <string>

enum WsDdeNumber : uint32_t {
    WM_DDE_INITIATE = 0x3E0, // It is sent, with the atoms of application and topic as the halves of lparam.
    WM_DDE_TERMINATE,
    WM_DDE_ADVISE,
    WM_DDE_UNADVISE,
    WM_DDE_ACK,
    WM_DDE_DATA,
    WM_DDE_REQUEST,
    WM_DDE_POKE,
    WM_DDE_EXECUTE,
};

constexpr uint16_t WS_DDE_POSITIVE = 0x8000; // the status of an acknowledgement
constexpr uint16_t WS_DDE_LOST = 1;          // that of a terminate which stands for a process that has gone

struct WsDdeMessage {
    uint32_t number = 0;
    WsWindow from = 0;
    WsWindow to = 0;
    std::u16string item = {};
    uint16_t word = 0;      // a status, or the format that a request asks for
    std::string block = {}; // of advise, data, poke and execute, which have no word
};

// False when the receiver isn't there.
bool ws_dde_post(const WsDdeMessage& message);

WsDdeMessage ws_dde_read(const WsMessage& posted);
WsDdeMessage ws_dde_take(const WsMessage& posted); // The same, and then the parameters mean nothing any more.

// --- Blocks ------------------------------------------------------------------------------------------------

// The formats of text, by their numbers on the clipboard.
constexpr uint16_t WS_DDE_ANSI = 1;
constexpr uint16_t WS_DDE_UNICODE = 13;

// The block of data and poke, and without a text that of advise.
struct WsDdeData {
    static constexpr uint16_t RESPONSE = 0x1000;
    static constexpr uint16_t RELEASE = 0x2000;
    static constexpr uint16_t ACK_REQUESTED = 0x8000;

    uint16_t flags = 0;
    uint16_t format = 0;
    std::u16string text = {};

    std::string block() const;
    static WsDdeData in(std::string_view block); // The text ends with the block, if not before.
};

std::string ws_dde_command_block(std::u16string_view command);
std::u16string ws_dde_command_in(std::string_view block);

// --- Beginning a conversation ------------------------------------------------------------------------------

struct WsDdeAnswer {
    WsWindow server = 0; // 0: nobody has answered
    bool reused = false; // The two had a conversation already.
};

// Asks the process's own top-level windows. When none of them answers it asks the other processes, which have
// `ms` in all, and the first that serves the topic becomes the partner.
WsDdeAnswer ws_dde_initiate(WsWindow client, std::u16string_view application, std::u16string_view topic,
                            uint32_t ms);

// For windows that get WM_DDE_INITIATE. A client waits for one answer from each process.
bool ws_dde_awaits_answer(WsWindow client);
void ws_dde_answer(WsWindow client, WsDdeAnswer answer);

// From now on other processes find this one's servers. False when they can't.
bool ws_dde_listen();
