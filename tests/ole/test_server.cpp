// The server for test tools, as a tool in this process uses it.
#include "com/com_types.h"
#include "host/descriptors/fnactobj.h"
#include "host/descriptors/fntask.h"
#include "host/windows/fnwindow.h"
#include "ole/testing/kxtestserver.h"
#include "shr/files/shr_settings.h"
#include "support/source_library.h"
#include "support/working_folder.h"
#include "ws/ws_test_door.h"

namespace {

// The content the testers are asked about: a rowboard of three rows in which only the second is
// filled, with Anna and 1.5, and a rich text of two lines. The order of the controls matters,
// since the tests reach the rowboard as child 0 and the rich text as child 1.
constexpr char WINDOW[] = R"(global type w_a from window
integer width = 1200
integer height = 800
end type
event open; rb.Create("rowboard 1~nfield name string~nfield price decimal 2")
rb.InsertRow(0); rb.InsertRow(0); rb.InsertRow(0); rb.SetItem(2, 1, "Anna"); rb.SetItem(2, 2, 1.5)
rte.ReplaceText("first~r~nsecond")
end event
type rb from rowboard within w_a
integer width = 1000
integer height = 300
end type
type rte from richtextedit within w_a
integer y = 320
integer width = 1000
integer height = 300
end type
)";

class TestServer : public SourceLibrary {
protected:
    // The windows go first and the reference to their instance after them. Both need the context,
    // which is still there at this point.
    void TearDown() override {
        FN_DestroyAllWindows(ctx);
        window_.release(ctx);
    }

    // Writes the setting before anything is created, as a four-byte number with its low byte
    // first: 1 becomes 1, 0, 0, 0. Then an application is made the default before the window that
    // belongs to it is compiled and opened.
    void start(char setting) {
        ASSERT_TRUE(shr_settings_set(u"HKEY_CURRENT_USER\\Software\\Vantrel\\Korvex\\12.6", u"EnableTestAPI",
                                     {ShrSettingType::Number, {setting, 0, 0, 0}}));
        FN_Init(ctx, nullptr, 0);
        compile({{u"app.apl", "global type app from application\nend type\n"}});
        ob_set_default_appl(ctx, library(), u"app");
        compile({{u"w_a.win", WINDOW}});
        start_application(u"app");
        window_ = ob_create_obinst(ctx, key(u"w_a"));
        ASSERT_TRUE(FN_WindowOpen(ctx, window_.get(), 0));
    }

    // Testers name a control by its window handle, passed as a 32-bit number.
    ComVariant control(size_t index) const {
        return com_variant(
            static_cast<int32_t>(FN_ActObjFromInstance(ctx, window_.get())->children.at(index)->hwnd));
    }

    // The class id also serves as the id of the interface asked for. The result code is dropped,
    // and a failure shows as an empty pointer.
    static Counted<IDispatch> create(const KX_GUID& id) {
        Counted<IDispatch> made;
        std::ignore = com_create(id, nullptr, CLSCTX_INPROC_SERVER, id, com_receive(made));
        return made;
    }

    // The arguments are followed by so many outs, which come back as texts.
    std::string call(const Counted<IDispatch>& object, const char16_t* name,
                     std::vector<ComVariant> arguments, size_t outs) {
        // A new vector for every call, made at its full size because the arguments point into it
        // and its elements mustn't move. It stays after the call, so tester() can take an object
        // from it and not just the text.
        results_ = std::vector<ComValue>(outs);
        for (ComValue& each : results_)
            arguments.push_back(com_variant_reference(VT_VARIANT, &each));
        // Invoke expects the arguments with the last one first.
        std::ranges::reverse(arguments);
        ComCall all = {.args = arguments.data(), .count = static_cast<uint32_t>(arguments.size())};
        int32_t id = 0;
        EXPECT_EQ(object->GetIDsOfNames(IID_NULL, &name, 1, 0, &id), S_OK);
        EXPECT_EQ(object->Invoke(id, IID_NULL, 0, DISPATCH_METHOD, &all, nullptr, nullptr, nullptr), S_OK);
        std::string told;
        for (const ComValue& each : results_) {
            ComValue text;
            // A value that has no text form is told as "?", so the caller still sees that the out
            // was there.
            told +=
                (com_variant_change(&text, each, VT_BSTR) < 0 ? "?" : shr_to_utf8(com_text_view(text.text))) +
                ";";
        }
        return told;
    }

    // Asks the general object for the tester of one control. The pointer is empty if the control
    // isn't of the kind asked for, and it has to be taken before the next call replaces the
    // results.
    Counted<IDispatch> tester(size_t index, const KX_GUID& id) {
        const ComValue name(com_variant(com_guid_text(id)));
        call(create(KXTEST_GENERAL), u"GetTester", {control(index), name}, 2);
        return results_[0].dispatch;
    }

private:
    WsTestDoor door_;
    const WorkingFolder folder_;
    RootHolder window_;
    std::vector<ComValue> results_;
};

const ComVariant ONE = com_variant(1), TWO = com_variant(2), THREE = com_variant(3);

TEST_F(TestServer, IsAbsentUnlessEnabled) {
    start(0);
    // With the setting at 0 the class can't be created at all.
    EXPECT_FALSE(create(KXTEST_GENERAL));
}

TEST_F(TestServer, TellsOfARowboard) {
    start(1);
    const Counted<IDispatch> general = create(KXTEST_GENERAL);
    ASSERT_TRUE(general);
    // The last out tells whether the call succeeded, -1 for true and 0 for false, as in several of
    // the calls below.
    EXPECT_EQ(call(general, u"GetVersionInfo", {}, 6), "12;6;0;4035;65552;-1;");
    EXPECT_EQ(call(general, u"GetClassName", {control(0)}, 1), "rb;");
    // Child 0 is the rowboard, so no tester for rich text is given for it.
    EXPECT_FALSE(tester(0, KXTEST_RICH_TEXT));
    // A tester that was created directly has no control. It answers with zeros instead of failing.
    EXPECT_EQ(call(create(KXTEST_ROWBOARD), u"GetSelectedRow", {}, 2), "0;0;");

    const Counted<IDispatch> board = tester(0, KXTEST_ROWBOARD);
    ASSERT_TRUE(board);
    call(board, u"SetCurrentRow", {TWO}, 0);
    // Without arguments the item is that of the current row and column. Row 2 with the first
    // column gives Anna, and after the move to column 2 the same row gives 1.5.
    EXPECT_EQ(call(board, u"GetCurrentRow", {}, 1) + call(board, u"GetItemString", {}, 1), "2;Anna;");
    call(board, u"SetCurrentColumn", {TWO}, 0);
    EXPECT_EQ(call(board, u"GetItemNumber", {}, 1), "1.5;");
    EXPECT_EQ(call(board, u"SelectRow", {THREE, ONE}, 1), "-1;");
    EXPECT_EQ(call(board, u"GetSelectedRow", {}, 2), "3;-1;");
    EXPECT_EQ(call(board, u"IsSelected", {ONE}, 1), "0;");
    // The column holds text and not a date, so each of the eight parts comes back as 0.
    EXPECT_EQ(call(board, u"GetItemDateTime", {ONE, ONE}, 8), "0;0;0;0;0;0;0;0;");
    EXPECT_EQ(call(board, u"Describe", {ComValue(com_variant(u"price.type"))}, 1), "decimal;");

    Counted<ITypeInfo> type;
    ComTypeAttributes attributes;
    ASSERT_EQ(board->GetTypeInfo(0, 0, type.receive()), S_OK);
    type->GetTypeAttr(&attributes);
    EXPECT_EQ(attributes.functions, 18u);

    // The client still holds the tester while its control is destroyed. The calls go on working
    // and report no rows, where there were three.
    FN_DestroyAllWindows(ctx);
    EXPECT_EQ(call(board, u"GetRowCount", {}, 1), "0;");
}

TEST_F(TestServer, TellsOfRichText) {
    start(1);
    const Counted<IDispatch> text = tester(1, KXTEST_RICH_TEXT);
    ASSERT_TRUE(text);
    // The line comes without its line break, and -1 says that the line exists.
    EXPECT_EQ(call(text, u"GetLineCount", {}, 1) + call(text, u"GetLine", {TWO}, 2), "2;second;-1;");
    EXPECT_EQ(call(text, u"SetCaret", {ONE, THREE}, 1), "-1;");
    EXPECT_EQ(call(text, u"GetCaret", {}, 3), "1;3;-1;");
    // Columns count from 1, so 0 is refused.
    EXPECT_EQ(call(text, u"SetCaret", {ONE, com_variant(0)}, 1), "0;");
}

} // namespace
