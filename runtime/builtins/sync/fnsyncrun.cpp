#include "builtins/sync/fnsyncrun.h"

#include "classes/calls/obframe.h"
#include "core/context/obcontext.h"
#include "core/values/otcells.h"
#include "engine/calls/fncall.h"
#include "engine/calls/rthost.h"
#include "kx_errors.h"
#include "numbers/slots.h"
#include "numbers/texts.h"
#include "shr/text/shr_text.h"
#include "shr/text/shr_texts.h"
#include "ws/ws_byte_reader.h"
#include "ws/ws_input.h"
#include "ws/ws_window.h"

namespace {

using event = slots::twsync;

// --- Events ------------------------------------------------------------------------------------------------

OBDATA long_cell(uint32_t number) {
    return ob_node(number, OB_NEW_LONG, OB_LONG);
}

OBDATA text_cell(COB_THIS* ctx, const std::u16string& text) {
    return ob_node(ob_dup_string(ctx, text.c_str()), OB_NEW_POINTER, OB_STRING);
}

// The arguments are consumed. A variable follows them by reference, and stays the caller's.
void fire(COB_THIS* ctx, OB_OBJECT* object, uint32_t slot, std::vector<OBDATA> arguments,
          OBDATA* variable = nullptr) {
    if (variable && !rtReferenceArgCreate(ctx, &arguments.emplace_back(), variable))
        return;
    const KeptResult interrupted(ctx);
    const RT_CALL call = {0, object};
    rtRoutineExec(ctx, &call, arguments.data(), arguments.size(), slot, 1, 0);
    rtReturnValFree(ctx);
    if (variable)
        rtReferenceArgFree(ctx, &arguments.back());
}

// --- Notifications -----------------------------------------------------------------------------------------

enum class Data { None, Message, Number, TwoNumbers, Names, Outcome };

constexpr struct Notice {
    uint32_t code;
    Data data;
    uint32_t slot;
} NOTICES[] = {
    {0, Data::Message, event::on_displaymessage},  {1, Data::Message, event::on_filemessage},
    {2, Data::Message, event::on_warningmessage},  {3, Data::TwoNumbers, event::on_progressindex},
    {4, Data::Message, event::on_errormessage},    {101, Data::Names, event::on_beginsync},
    {102, Data::Number, event::on_beginlogscan},   {103, Data::None, event::on_endlogscan},
    {104, Data::None, event::on_connecttidewell},  {105, Data::None, event::on_disconnecttidewell},
    {106, Data::None, event::on_beginupload},      {107, Data::None, event::on_endupload},
    {108, Data::None, event::on_waitforuploadack}, {109, Data::Number, event::on_uploadack},
    {110, Data::None, event::on_begindownload},    {111, Data::TwoNumbers, event::on_enddownload},
    {112, Data::Outcome, event::on_endsync},
};

constexpr size_t NUMBER_SIZE = 4;
constexpr size_t USER_SIZE = 128;
constexpr size_t PUBLICATIONS_SIZE = 256;
constexpr size_t LONGEST_MESSAGE = 4096;

constexpr size_t least_size(Data data) {
    switch (data) {
    case Data::Number:
    case Data::Outcome: return NUMBER_SIZE;
    case Data::TwoNumbers: return 2 * NUMBER_SIZE;
    case Data::Names: return USER_SIZE + PUBLICATIONS_SIZE;
    default: return 0;
    }
}

std::u16string text_in(std::string_view bytes, size_t longest) {
    return shr_to_wide(bytes.substr(0, bytes.find('\0')), shr_code_page()).substr(0, longest);
}

// --- The run -----------------------------------------------------------------------------------------------

class Run {
public:
    Run(COB_THIS* ctx, OB_OBJECT* object, SyncEngine& engine) : ctx_(ctx), object_(object), engine_(engine) {
        constexpr char16_t CLASS[] = u"SyncComClass";
        static const bool registered = ws_register_class({CLASS, procedure, 1, CS_HREDRAW | CS_VREDRAW});
        window_ = registered ? ws_create_window({CLASS, u"RunDBTWSync", nullptr, WS_OVERLAPPEDWINDOW}) : 0;
        ws_set_window_word(window_, 0, reinterpret_cast<uintptr_t>(this));
    }

    ~Run() {
        engine_.client = nullptr;
        ws_destroy_window(window_);
    }

    std::optional<int32_t> perform(std::u16string_view command_line) {
        if (!window_)
            return std::nullopt;
        if (!client_.start(SyncEngine::GetClientPath(), command_line, engine_.settings, window_)) {
            engine_.error_text = kx_message(texts::sync_client_not_started);
            return std::nullopt;
        }
        engine_.client = &client_;
        if (!take_messages())
            return std::nullopt;
        if (early_code_)
            return early_code_;
        if (!client_.exit_code())
            engine_.error_text = shr_text(ShrText::SyncClientDied);
        return client_.exit_code();
    }

private:
    static intptr_t procedure(WsWindow window, uint32_t number, uintptr_t wparam, intptr_t lparam) {
        Run* run = reinterpret_cast<Run*>(ws_window_word(window, 0));
        if (!run || number != WM_COPYDATA)
            return ws_default_proc(window, number, wparam, lparam);
        if (const SyncNotification* notification = run->client_.notification(lparam)) {
            run->notify(*notification);
            ws_post(window, WM_NULL); // The loop may be asleep, and must see what has come of it.
        }
        return 0;
    }

    // False when the run has to be given up. A wish to quit stays for the loop outside.
    bool take_messages() {
        while (!early_code_ && !client_.has_ended()) {
            WsMessage message;
            if (ctx_->stop || !ws_is_window(window_))
                return false;
            if (!ws_peek(&message, WsPeek::Remove)) {
                if (ws_wait(nullptr, WsWake::OnEventOrMessage) == WsWoken::Failed)
                    return false;
            } else if (message.number == WM_QUIT) {
                ws_post_quit(static_cast<int32_t>(message.wparam));
                return false;
            } else {
                const WaitingScope waiting(ctx_);
                ws_translate(message);
                ws_dispatch(message);
            }
        }
        return true;
    }

    void notify(const SyncNotification& notification) {
        const Notice* notice = std::ranges::find(NOTICES, notification.code, &Notice::code);
        if (notice == std::end(NOTICES) || notification.data.size() < least_size(notice->data) || !object_ ||
            early_code_ || ctx_->stop)
            return;
        WsByteReader reader(notification.data);
        const auto number = [&] {
            return long_cell(reader.little_endian(NUMBER_SIZE));
        };
        const auto field = [&](size_t size) {
            return text_cell(ctx_, text_in(reader.take_bytes(size), size - 1));
        };
        const auto fire_with = [&](std::initializer_list<OBDATA> arguments) {
            fire(ctx_, object_.get(), notice->slot, arguments);
        };
        switch (notice->data) {
        case Data::None: return fire_with({});
        case Data::Number: return fire_with({number()});
        case Data::TwoNumbers: return fire_with({number(), number()});
        case Data::Names: return fire_with({field(USER_SIZE), field(PUBLICATIONS_SIZE)});
        case Data::Outcome: return end_sync(reader.little_endian(NUMBER_SIZE));
        case Data::Message:
            const std::u16string text = text_in(notification.data, LONGEST_MESSAGE);
            if (notice->slot == event::on_errormessage)
                engine_.error_text = text;
            return fire_with({text_cell(ctx_, text)});
        }
    }

    void end_sync(int32_t code) {
        OBDATA restart = long_cell(engine_.restart);
        fire(ctx_, object_.get(), event::on_endsync, {long_cell(code)}, &restart);
        engine_.restart = static_cast<uint8_t>(FnValue(ctx_, &restart).as<int32_t>());
        if (FN_SyncServerIsOld(engine_))
            early_code_ = code;
    }

    COB_THIS* const ctx_;
    const WeakHolder object_;
    SyncEngine& engine_;
    SyncClient client_;
    WsWindow window_;
    std::optional<int32_t> early_code_; // The run has ended with it, whatever the client still does.
};

} // namespace

void FN_SyncPreview(COB_THIS* ctx, OB_OBJECT* object, std::u16string& command_line) {
    OBDATA variable = text_cell(ctx, command_line);
    fire(ctx, object, event::on_syncpreview, {}, &variable);
    if (!variable.is_null())
        command_line = FnValue(ctx, &variable).as<FnText>();
    ot_free_val_ptr(ctx, &variable);
}

std::optional<int32_t> FN_SyncRun(COB_THIS* ctx, OB_OBJECT* object, SyncEngine& engine,
                                  std::u16string_view command_line) {
    return Run(ctx, object, engine).perform(command_line);
}
