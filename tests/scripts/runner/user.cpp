/*
 * Lets a script play the user of its own windows: exported functions take plain numbers and UTF-16
 * texts and turn them into keys, clicks, pictures and dialog answers. Those that need the User
 * reach it through a static pointer, which is set only while the result of provide_user lives.
 * Keys, clicks and drops are followed by finish, so that the script goes on after the messages and
 * posted calls they caused, and pixels are read only after it too. needs_user and user_sources
 * tell whether a table's scripts name the class behind these functions, and give its sources.
 */
#include "user.h"

#include "classes/instances/obrtclass.h"
#include "engine/calls/rtargs.h"
#include "host/run/fnpump.h"
#include "host/windows/fnwindow.h"
#include "shr/text/shr_text.h"
#include "support/running_session.h"
#include "support/window_test.h"
#include "ws/dialogs/ws_dialog_door.h"

#include <fstream>
#include <sstream>

namespace {

class User : public WindowTest {
public:
    // The flag is added to those the session already has. `accelerate` holds a copy of the pointer
    // `ctx`, so the session must outlive the User.
    explicit User(COB_THIS* ctx) : ctx_(ctx) {
        constexpr uint32_t YIELD_TAKES_MESSAGES = 0x1;
        ctx->flags |= YIELD_TAKES_MESSAGES;
        accelerate = [ctx](const WsMessage& message) {
            FN_DeliverMessage(ctx, message);
            return true;
        };
        present = this;
    }
    // The windows go while `present` still points here, because scripts that run as they close may
    // call the functions below.
    ~User() override {
        FN_DestroyAllWindows(ctx_);
        present = nullptr;
    }

    // Posted calls run too.
    void finish() {
        // A posted call can cause new messages, so they are settled again after each one. A
        // pending exception or a stop ends the loop before the next posted call is taken.
        do
            settle();
        while (!ctx_->pending_exception && !ctx_->stop && execute_request(ctx_));
    }

    // It is the first variable of the n_user that is calling.
    uint32_t chosen_key() const {
        // The field is read by its position, so this holds only while a method of n_user is the
        // current caller.
        OB_OBJECT* caller = ctx_->curr_instance;
        return ob_get_int_field(ctx_, caller, ob_get_first_user_field(ctx_, caller));
    }

    // The function is looked up by its name at each call, from its group to its class key and
    // runtime class, and runs without an instance or arguments.
    void take_next_step() const {
        constexpr char16_t FUNCTION[] = u"f_user_step";
        const uint32_t group = ob_group_reference(ctx_, nullptr, FUNCTION, classes::function_object);
        const OB_CLASS_KEY key = ob_class_reference(ctx_, group, FUNCTION);
        ob_get_runtime_class(ctx_, ob_group_data(ctx_, group), ob_key_type(key))
            ->invokeDynamic(ctx_, nullptr, 0, FUNCTION, 0, nullptr, nullptr);
    }

    WsDialogDoor dialogs;
    std::u16string answer; // It keeps a text until the script has copied it.

    static inline User* present = nullptr;

private:
    void TestBody() override {}

    COB_THIS* ctx_;
};

User& user() {
    return *User::present;
}

// The pointer is good until the next call of this function, which replaces the text. user_text and
// user_dialogs share that one place.
const char16_t* answer(std::u16string text) {
    return (user().answer = std::move(text)).c_str();
}

// For example, 5 is 1 + 4 and means shift and alt without control.
WsModifiers modifiers(uint32_t bits) {
    return {.shift = (bits & 1) != 0, .control = (bits & 2) != 0, .alt = (bits & 4) != 0};
}

// "a|b" gives two paths and an empty text none. A bar at the end adds nothing, so "a|" gives only
// "a", but "a||b" has an empty path in the middle.
std::vector<std::u16string> paths_between_bars(std::u16string_view rest) {
    std::vector<std::u16string> paths;
    while (!rest.empty()) {
        const size_t end = std::min(rest.find(u'|'), rest.size());
        paths.emplace_back(rest.substr(0, end));
        rest.remove_prefix(std::min(end + 1, rest.size()));
    }
    return paths;
}

bool names_user(const std::vector<Source>& sources) {
    return std::ranges::any_of(
        sources, [](const Source& source) { return source.text.find("n_user") != std::string::npos; });
}

Source source_beside(const std::string& entry) {
    std::ostringstream text;
    text << std::ifstream(KX_RUNNER_FOLDER "/" + entry).rdbuf();
    return {entry, text.str(), 1};
}

} // namespace

bool needs_user(const Table& table) {
    return names_user(table.sources) || std::ranges::any_of(table.cases, [](const Case& test) {
               return names_user({test.body}) || names_user(test.sources);
           });
}

std::vector<Source> user_sources() {
    return {source_beside("n_user.udo"), source_beside("f_user_step.fun")};
}

// The pointer to void still destroys a User, as make_shared remembers the type. Only one may live
// at a time, since `present` holds one.
std::shared_ptr<void> provide_user(COB_THIS* ctx) {
    return std::make_shared<User>(ctx);
}

// --- The external functions of n_user ----------------------------------------------------------------------

KX_API void user_settle() {
    user().finish();
}

KX_API void user_wait(uint32_t ms) {
    user().wait(ms);
    user().finish();
}

KX_API void user_meanwhile() {
    user().meanwhile([] { user().take_next_step(); });
}

KX_API void user_press(uint32_t held, const char16_t* text) {
    user().press(user().chosen_key(), modifiers(held), text);
    user().finish();
}

KX_API void user_write(const char16_t* text) {
    user().type(text);
    user().finish();
}

KX_API void user_move(intptr_t window, int32_t x, int32_t y) {
    user().move_to(window, {x, y});
    user().finish();
}

KX_API void user_button(int16_t right, int16_t down, int16_t again) {
    // Only a press that the script marks with `again` may follow on from the click before it. A
    // release leaves that click alone.
    if (down && !again)
        user().door.forget_click();
    user().door.button(right ? WsButton::Right : WsButton::Left, down);
    user().finish();
}

KX_API void user_hold(int16_t down) {
    user().door.key(user().chosen_key(), down);
    user().finish();
}

KX_API int16_t user_drop_files(const char16_t* paths) {
    const bool taken = user().door.drop_files(paths_between_bars(paths));
    user().finish();
    return taken;
}

KX_API void user_wheel(intptr_t window, int32_t notches) {
    user().wheel(window, notches);
    user().finish();
}

KX_API int32_t user_width(intptr_t window) {
    return ws_client_rect(window).width();
}

KX_API int32_t user_height(intptr_t window) {
    return ws_client_rect(window).height();
}

KX_API intptr_t user_focus() {
    return ws_focus();
}

KX_API uint32_t user_style(intptr_t window, int16_t extended) {
    return extended ? ws_ex_style(window) : ws_style(window);
}

KX_API const char16_t* user_text(intptr_t window) {
    return answer(ws_window_text(window));
}

KX_API int32_t user_color(intptr_t window, int32_t x, int32_t y) {
    user().finish();
    return user().color_at(window, {x, y});
}

// Windows that look alike give the same number.
KX_API uint32_t user_look(intptr_t window) {
    user().finish();
    const WsSurface picture = user().shown(window);
    // The product comes before the exclusive or and wraps at 32 bits, so the order of the pixels
    // counts: 1 then 2 gives 16777617, but 2 then 1 gives 33555239.
    uint32_t sum = 0;
    for (int32_t y = 0; y < picture.size().height; ++y) {
        for (int32_t x = 0; x < picture.size().width; ++x)
            sum = sum * 16777619 ^ picture.color_at({x, y});
    }
    return sum;
}

KX_API void user_set_density(int32_t dots_per_inch) {
    user().door.set_density(dots_per_inch);
}

KX_API void user_save_picture(intptr_t window, const char16_t* name) {
    user().finish();
    user().save_picture(shr_to_utf8(name), ws_window_rect(window));
}

// The answer has to be given before the script opens the dialog, which waits for one.
KX_API void user_answer(uint32_t button, const char16_t* paths, WsColor color) {
    WsDialogAnswer next = {.button = static_cast<WsAnswer>(button), .color = color};
    next.paths = paths_between_bars(paths);
    user().dialogs.answer_next(std::move(next));
}

// Two dialogs A and B with the texts x and y give "[A: x][B: y]".
KX_API const char16_t* user_dialogs() {
    std::u16string seen;
    for (const WsDialogRequest& request : user().dialogs.requests())
        seen += u'[' + request.caption + u": " + request.text + u']';
    return answer(seen);
}
