// Data exchange between processes; for the files of this folder and their tests.
//
// A process that serves listens on a socket that is named by its id, in a folder that only its user can
// enter. Each connection has a thread that reads it, since an initiate may have to wait for a busy window;
// whoever posts a message writes it himself. A frame that isn't understood ends its connection. The windows
// that have spoken over a connection that ends get a terminate with WS_DDE_LOST.
#pragma once

#include "os/os_socket.h"
#include "ws/ws_dde.h"

// --- Frames ------------------------------------------------------------------------------------------------
// {u32 length of the rest, u16 message, u16 word, u32 from, u32 to, u16 bytes of the item, item, block}, all
// little-endian, and the item in UTF-16.
//
// An initiate has a serial number as `to`, the application as its item and the topic as a command block. It
// is answered once, with the same message and number, with one of these as its word and the server or 0 as
// `from`.

enum WsDdeInitiateWord : uint16_t { WS_DDE_QUESTION, WS_DDE_NEW, WS_DDE_REUSED };

constexpr uint32_t WS_DDE_LONGEST_FRAME = 16 << 20;

std::string ws_dde_frame(const WsDdeMessage& message);
std::optional<WsDdeMessage> ws_dde_receive_frame(OsSocket& socket);

std::string ws_dde_folder(); // It is made when it is missing; empty when others could get into it.

// --- Between the two files ---------------------------------------------------------------------------------

bool ws_dde_post_remote(const WsDdeMessage& message); // false also when the receiver is no remote window
WsDdeAnswer ws_dde_initiate_remote(WsWindow client, std::u16string_view application,
                                   std::u16string_view topic, uint32_t ms);

WsDdeAnswer ws_dde_initiate_local(WsWindow client, std::u16string_view application,
                                  std::u16string_view topic);
