// The door through which a test sees message boxes and dialogs, and answers them in the user's place. There
// is one at a time; any thread's dialogs come to it.
#pragma once

#include "ws/dialogs/ws_message_box.h"
#include "ws/draw/ws_theme.h"

#include <deque>
#include <optional>
#include <string>
#include <vector>

enum class WsDialogKind { Message, OpenFile, SaveFile, Folder, Color, Form };

struct WsDialogRequest {
    WsDialogKind kind = WsDialogKind::Message;
    std::u16string caption = {};
    std::u16string text = {}; // the message, the path that is offered first, or the values of a form
    uint32_t style = 0;
};

struct WsDialogAnswer {
    WsAnswer button = IDOK;
    std::vector<std::u16string> paths = {}; // For a form they are the values of its first fields.
    WsColor color = 0;
};

class WsDialogDoor {
public:
    WsDialogDoor();
    ~WsDialogDoor();
    WsDialogDoor(const WsDialogDoor&) = delete;
    WsDialogDoor& operator=(const WsDialogDoor&) = delete;

    // Each answer serves one dialog, which is then not shown. When none is left, dialogs go their usual way.
    void answer_next(WsDialogAnswer answer);

    std::vector<WsDialogRequest> requests(); // those since the last call

    // Every dialog calls this before it does anything else.
    static std::optional<WsDialogAnswer> ask(WsDialogRequest request);

private:
    std::deque<WsDialogAnswer> answers_;
    std::vector<WsDialogRequest> requests_;
};
