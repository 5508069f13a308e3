// The base of the layer's own modal dialogs: a window of fixed size with controls, and the keys that people
// expect there. Tab goes round the controls with WS_TABSTOP, also those on a page, Enter presses the default
// button, Escape and the close box mean IDCANCEL, and a mnemonic presses its button or leads to the control
// behind its label.
#pragma once

#include "ws/dialogs/ws_message_box.h"
#include "ws/ws_control.h"

constexpr char16_t WS_DIALOG_CLASS[] = u"dialog";

// The measures that make all dialogs look alike.
constexpr int32_t WS_DIALOG_MARGIN = 16;
constexpr int32_t WS_DIALOG_GAP = 8;
constexpr WsSize WS_DIALOG_BUTTON = {80, 26};

enum class WsModality { Owner, Thread }; // what is disabled meanwhile

std::vector<WsWindow> ws_waiting_dialogs(); // of this thread

// Another modal window, which had disabled this one, closes. A dialog that still keeps the user from both
// enables it when it ends.
void ws_enable_after(WsWindow modal, WsWindow window);

// A dialog that keeps the user from the window won't enable it when it ends.
void ws_disable_for_good(WsWindow window);

class WsDialog {
public:
    WsDialog() = default;
    WsDialog(const WsDialog&) = delete;
    WsDialog& operator=(const WsDialog&) = delete;
    virtual ~WsDialog();

protected:
    static WsRect room_near(WsWindow owner); // on the monitor where a dialog of that owner, or of none, opens

    // Makes the window, still hidden, over the middle of its owner or of the monitor.
    bool create(WsWindow owner, std::u16string_view caption, WsSize client, uint32_t ex_style = 0);

    // Tab follows the order in which controls are added. The first button with BS_DEFPUSHBUTTON is the
    // default.
    WsWindow add(std::u16string_view class_name, uint16_t id, const WsRect& rect, uint32_t style = WS_TABSTOP,
                 std::u16string_view text = {}, uint32_t ex_style = 0);

    // Shows the dialog with the focus on that control, and destroys it when `end` has been called. There is
    // no result when it had to end otherwise: no user is present, the thread is to quit, or the window has
    // gone. Whenever no message waits, `work` does its next step.
    std::optional<uint16_t> run(uint16_t focus_id, WsModality modality = WsModality::Owner,
                                const std::function<void()>& work = nullptr);
    void end(uint16_t result) { result_ = result; }

    WsWindow window() const { return window_; }
    WsWindow item(uint16_t id) const { return ws_child_by_id(window_, id); }

    // As it stands, it ends the dialog with the id of any button from IDOK to IDNO.
    virtual void on_command(uint16_t id, uint16_t code);
    virtual void paint(WsPainter&) {} // The face colour is already there.

    // It sees every message of the window first. Without an answer the handlers above follow.
    virtual std::optional<intptr_t> on_message(const WsMessage&) { return std::nullopt; }

    // It sees every key that goes down in the dialog first, and tells whether it has taken it.
    virtual bool on_key(const WsMessage&) { return false; }

private:
    static intptr_t procedure(WsWindow window, uint32_t number, uintptr_t wparam, intptr_t lparam);
    static const WsBuiltinClass registration;

    intptr_t handle(const WsMessage& message);
    bool takes(const WsMessage& message);
    bool takes_key(const WsMessage& message);
    bool takes_letter(char16_t typed);
    bool takes_mnemonic(char16_t letter);
    WsWindow stop_after(WsWindow from, bool backwards) const; // 0 when there is none
    void give_focus(WsWindow control);
    void mark_default_button();
    std::vector<WsWindow> disable_others(WsModality modality) const;

    friend std::vector<WsWindow> ws_waiting_dialogs();
    friend void ws_enable_after(WsWindow modal, WsWindow window);
    friend void ws_disable_for_good(WsWindow window);
    static thread_local WsDialog* innermost_; // of those that wait

    WsWindow window_ = 0;
    WsWindow last_focus_ = 0;
    uint16_t default_id_ = 0;
    std::optional<uint16_t> result_;
    std::vector<WsWindow> disabled_; // while it waits
    WsDialog* outer_ = nullptr;
};
