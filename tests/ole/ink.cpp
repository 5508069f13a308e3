// What no script can show of Ink: the parts that are absent here, events that are malformed, and a user who
// is faster than the application.
#include "com/com_classes.h"
#include "host/descriptors/fnactobj.h"
#include "host/windows/fnwindow.h"
#include "numbers/fields.h"
#include "ole/ink/kxinkhost.h"
#include "support/source_library.h"
#include "support/window_test.h"
#include "ws/ws_test_door.h"

#include <ranges>

namespace {

// The tag serves as a log: first the answer of Copy, then "r" for a recognition and "g" with its
// kind for a gesture.
constexpr char WINDOW[] = R"(global type w_a from window
end type
type ie from inkedit within w_a
end type
event constructor; tag = String(Copy())
end event
event recognitionresult; tag += "r"
end event
event gesture; tag += "g" + String(gesturekind)
end event
)";

std::vector<WsWindow> attached;

struct Panel final : ComObject<IPenInputPanel> {
    int32_t put_AttachedEditWindow(WsWindow window) override {
        attached.push_back(window);
        return S_OK;
    }
    int32_t put_AutoShow(bool) override { return S_OK; }
};

class InkHost : public SourceLibrary {
protected:
    // The windows go while their object is still held, and the factory is taken back only after
    // both.
    void TearDown() override {
        FN_DestroyAllWindows(ctx);
        window_.release(ctx);
        com_revoke_factory(cookie_);
    }

    // A panel takes the place of that class.
    FN_CTLREF open(const KX_GUID& replaced) {
        compile({{u"app.apl", "global type app from application\nend type\n"}});
        ob_set_default_appl(ctx, library(), u"app");
        compile({{u"w_a.win", WINDOW}});
        start_application(u"app");
        // The factory has to be in place before the window is made and opened, so that its control
        // meets the panel and not the real class.
        cookie_ = com_register_factory(replaced, ComFactory<Panel>::make().get());
        window_ = ob_create_obinst(ctx, key(u"w_a"));
        EXPECT_TRUE(FN_WindowOpen(ctx, window_.get(), 0));
        return FN_ActObjFromInstance(ctx, window_.get())->children.at(0);
    }

    static std::string tag(const FN_CTLREF& ctl) {
        return shr_to_utf8(ctl->fields().text(fields::inkedit::tag));
    }

private:
    WsTestDoor door_;
    RootHolder window_;
    uint32_t cookie_ = 0;
};

TEST_F(InkHost, ChecksEventsAndServesThePanel) {
    const FN_CTLREF ctl = open(IPenInputPanel::CLASS);
    const Counted<CKXInkEdit> ink = FN_InkComponent<CKXInkEdit>(*ctl);
    const WsWindow window = ink->get_hWnd();
    const ComVariant number = com_variant(7);
    ink->raise(CKXInkEdit::RECOGNITION_RESULT, {number});
    ink->raise(CKXInkEdit::EVENTS.gesture, {number});
    ink->raise(CKXInkEdit::EVENTS.gesture, {number, number, number, number});
    // Copy answered 1, the recognition added "r", and just one of the two gestures got through,
    // with kind -1.
    EXPECT_EQ(tag(ctl), "1rg-1");

    FN_DestroyAllWindows(ctx);
    // The component is still held here although its window is gone, so an event raised now must
    // not reach the destroyed control. The panel was attached once and then given 0.
    ink->raise(CKXInkEdit::RECOGNITION_RESULT, {number});
    EXPECT_EQ(attached, (std::vector<WsWindow>{window, 0}));
}

TEST_F(InkHost, FailsQuietlyWithoutItsComponent) {
    // With a panel in the place of the edit component the window still opens, and Copy answers -1
    // instead of 1.
    EXPECT_EQ(tag(open(CKXInkEdit::CLASS)), "-1");
}

// Only the last of the moves that wait comes as a message.
TEST_F(WindowTest, AStrokeThatIsDrawnWhileTheThreadIsBusyKeepsItsCorners) {
    const std::vector<WsPoint> zigzag = {{10, 50}, {30, 10}, {50, 90}, {70, 10}, {90, 50}};
    const Counted<CKXInkPicture> ink = new CKXInkPicture;
    ASSERT_GE(ink->DoVerb(OLEIVERB_INPLACEACTIVATE, nullptr, nullptr, form(), {0, 0, 200, 100}), 0);
    mouse_down(ink->get_hWnd(), zigzag.front());
    // The pointer moves in screen coordinates, with no messages handled in between. The points
    // between the first and the last get no message of their own, yet all five have to be in the
    // stroke, in their order.
    for (const WsPoint point : zigzag | std::views::drop(1))
        door.move_pointer(ws_client_to_screen(ink->get_hWnd(), point));
    mouse_up();
    ASSERT_EQ(ink->strokes().size(), 1u);
    EXPECT_EQ(ink->strokes()[0].points, zigzag);
}

} // namespace
