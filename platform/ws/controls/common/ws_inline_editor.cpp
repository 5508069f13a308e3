/*
 * Lays an edit over a control and gives its text back through a callback. `open` stores the
 * editor's address as a property of the edit, where `procedure` finds it and calls `close` on an
 * ending key or the loss of the focus. `edit_` also marks the editor as open: `close` clears it
 * first, so the focus change it causes itself finds no match, and `done` isn't called twice.
 */
#include "ws/controls/common/ws_inline_editor.h"

#include "ws/controls/text/ws_edit.h"

namespace {

constexpr char16_t EDITOR_PROPERTY[] = u"InlineEditor";

} // namespace

WsWindow WsInlineEditor::open(const WsControl& control, const WsRect& place, std::u16string_view text,
                              uint32_t style, Done done) {
    done_ = std::move(done);
    edit_ = ws_create_window({.class_name = WS_EDIT_CLASS,
                              .title = std::u16string(text),
                              .style = style | WS_CHILD | WS_VISIBLE | ES_AUTOHSCROLL,
                              .rect = control.as_told(place),
                              .parent = control.window()});
    ws_set_property(edit_, EDITOR_PROPERTY, reinterpret_cast<uintptr_t>(this));
    ws_set_window_proc(edit_, procedure);
    ws_send(edit_, WM_SETFONT, control.font());
    ws_send(edit_, EM_SETSEL, 0, -1);
    if (edit_)
        ws_set_focus(edit_);
    // Giving the focus runs other handlers, which may already have closed the editor.
    return ws_is_window(edit_) ? edit_ : 0;
}

void WsInlineEditor::close(bool accept) {
    const WsWindow edit = std::exchange(edit_, 0);
    if (!ws_is_window(edit))
        return;
    // Moved out of the member, so that `done` may open the editor again without replacing the
    // function that is running.
    const Done done = std::move(done_);
    const std::u16string text = ws_window_text(edit);
    // If the focus has already gone elsewhere, it isn't fetched back.
    if (ws_focus() == edit)
        ws_set_focus(ws_parent(edit));
    ws_destroy_window(edit);
    done(accept ? text.c_str() : nullptr);
}

intptr_t WsInlineEditor::procedure(WsWindow edit, uint32_t number, uintptr_t wparam, intptr_t lparam) {
    static const WsWindowProc plain = ws_find_class(WS_EDIT_CLASS)->procedure;
    // Otherwise a dialog would take Enter, Escape and Tab for itself.
    if (number == WM_GETDLGCODE)
        return DLGC_WANTALLKEYS | DLGC_WANTARROWS | DLGC_WANTCHARS;
    if (number == WM_SYSCHAR) // The letter of another control takes the focus, which accepts the text.
        return ws_send(ws_parent(edit), number, wparam, lparam);
    const bool ends_by_key =
        number == WM_KEYDOWN && (wparam == VK_RETURN || wparam == VK_ESCAPE || wparam == VK_TAB);
    // The edit handles the loss of the focus before `close` destroys it. The ending keys never
    // reach it.
    const intptr_t answer = ends_by_key ? 0 : plain(edit, number, wparam, lparam);
    if (!ends_by_key && number != WM_KILLFOCUS)
        return answer;
    // Holding the control keeps its editor alive, whatever a script does meanwhile.
    const auto control = WsControl::of<WsControl>(ws_parent(edit));
    auto* editor = reinterpret_cast<WsInlineEditor*>(ws_property(edit, EDITOR_PROPERTY));
    // For WM_KILLFOCUS `wparam` is no key, so `ends_by_key` has to be tested before it is compared
    // with Escape.
    if (control && editor && editor->edit_ == edit)
        editor->close(!ends_by_key || wparam != VK_ESCAPE);
    const bool leads_on = ends_by_key && wparam == VK_TAB;
    if (leads_on && control && control->window() == ws_focus()) // A script may have led elsewhere.
        ws_send(control->window(), number, wparam, lparam);
    return answer;
}
