// The fixture of the tests of views, tabs, ranges and dates.
#pragma once

#include "support/window_test.h"
#include "ws/controls/animation/ws_animate.h"
#include "ws/controls/dates/ws_date_picker.h"
#include "ws/controls/ranges/ws_progress_bar.h"
#include "ws/controls/ranges/ws_track_bar.h"
#include "ws/controls/tabs/ws_tab.h"
#include "ws/controls/views/ws_list_view.h"
#include "ws/controls/views/ws_tree_view.h"

// Builds list views, trees and tabs with known contents for tests to query, and answers the
// notifications they send. The builders pass their records to the controls through one sending
// helper, which also brings back what a control writes. Notifications go to a single handler that
// a test replaces at will and that is dropped at teardown.
class ViewsTest : public WindowTest {
public:
    using Texts = std::vector<const char16_t*>;

    // A handler that refers to a test's own variables must not see the windows end.
    void TearDown() override { handler = nullptr; }

    template <typename Record>
    static intptr_t tell(WsWindow window, uint32_t number, uintptr_t wparam, Record&& record) {
        // The address is the caller's own object's, so a control can fill in an lvalue; a
        // temporary lives only until this call's statement ends.
        return ws_send(window, number, wparam, ws_address(&record));
    }

    // A later call replaces the earlier answer, so one code is answered at a time. Record must fit
    // the code, as the cast isn't checked.
    template <typename Record, typename Answer>
    void on(int32_t code, Answer answer) {
        handler = [=](const WsMessage& message) -> std::optional<intptr_t> {
            // The number is tested first, because lparam points to a WsNotify only in WM_NOTIFY.
            if (message.number != WM_NOTIFY || ws_record<WsNotify>(message.lparam)->code != code)
                return std::nullopt;
            return answer(*ws_record<Record>(message.lparam));
        };
    }

    // The items' data count from 1.
    WsWindow list_view(const WsRect& rect, uint32_t style, const Texts& labels) {
        const WsWindow list = add(WS_LIST_VIEW_CLASS, rect, style, {}, WS_EX_CLIENTEDGE);
        tell(list, LVM_INSERTCOLUMN, 0, WsListColumn{7, LVCFMT_LEFT, 130, WsTextBuffer::to_set(u"Name")});
        tell(list, LVM_INSERTCOLUMN, 1, WsListColumn{7, LVCFMT_RIGHT, 70, WsTextBuffer::to_set(u"数量")});
        // The image is taken before data is raised: the first label gets image 0 and data 1, the
        // fourth image 0 and data 4.
        for (uintptr_t data = 0; const char16_t* label : labels)
            tell(list, LVM_INSERTITEM, 0,
                 WsListItem{.mask = 7,
                            .item = INT32_MAX,
                            .text = WsTextBuffer::to_set(label),
                            .image = int32_t(data % 3),
                            .data = ++data});
        settle();
        return list;
    }

    // The returned handle can be the parent of later items.
    static WsTreeHandle tree_item(WsWindow tree, WsTreeHandle parent, const char16_t* text,
                                  uintptr_t data = 0, int32_t image = 0) {
        return tell(tree, TVM_INSERTITEM, 0,
                    WsTreeInsert{parent,
                                 TVI_LAST,
                                 {.mask = 0x27,
                                  .text = WsTextBuffer::to_set(text),
                                  .image = image,
                                  .selected_image = image,
                                  .data = data}});
    }

    WsWindow tab_control(const WsRect& rect, uint32_t combined, const Texts& labels) {
        // The control's style gets only the low 16 bits; the whole value travels as the creation
        // parameter. 0x10200 gives style 0x200.
        const WsWindow tab =
            add(WS_TAB_CLASS, rect, combined & 0xFFFF, {}, 0, reinterpret_cast<void*>(uintptr_t{combined}));
        for (const char16_t* label : labels)
            tell(tab, TCM_INSERTITEM, INT32_MAX,
                 WsTabItem{.mask = TCIF_TEXT, .text = WsTextBuffer::to_set(label)});
        return tab;
    }

    static WsRect rect_of(WsWindow control, uint32_t message, uint32_t item) {
        // Some messages read their item or part from left, others from wparam, so both carry it.
        WsRect rect = {.left = static_cast<int32_t>(item)};
        tell(control, message, item, rect);
        return rect;
    }
};
