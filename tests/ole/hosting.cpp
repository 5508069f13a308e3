// OLE controls where no script can see them: without a window, and with stand-ins for outside programs.
#include "api/kxcontainers.h"
#include "engine/calls/rthost.h"
#include "ole/hosting/kxoleclassinfo.h"
#include "ole/hosting/kxolecontrol.h"
#include "ole/hosting/kxolecontroldialogs.h"
#include "ole/hosting/kxoleconversion.h"
#include "ole/hosting/kxoledescriptor.h"
#include "ole/hosting/kxroict.h"
#include "ole/server/kxoleserver.h"
#include "os/os_file.h"
#include "shr/text/shr_text.h"
#include "support/ole_classes.h"
#include "support/script_session.h"
#include "support/window_test.h"
#include "support/working_folder.h"

namespace {

// Each test starts with a control that holds an object of the hosted class, and with that object's
// bytes, from which other controls and files can be filled.
class Hosting : public WindowTest {
protected:
    Hosting() {
        register_ole_classes();
        KXROI_ControlCreate({.class_name = u"Excel Sheet"}, &control);
        EXPECT_EQ(KXROI_ControlInsertClass(control, HOSTED_NAME, {}), 0);
        KXROI_ControlGetBinary(control, &bytes);
    }
    ~Hosting() override {
        KXROI_ControlDestroy(control);
        KXROI_Term();
        // The hooks outlive the fixture, so they are emptied to keep a converter set by one test
        // out of the next.
        KXOLE_OutsideHelp() = {};
    }

    Counted<ITypeInfo> coclass() const {
        Counted<ITypeInfo> found;
        EXPECT_EQ(control->ClassInfo(&found), 0);
        return found;
    }

    // Members are destroyed after the destructor's body and in reverse order, so the control goes
    // before the scope and the folder do.
    const WorkingFolder folder;
    const OleThreadScope entered;
    KXROICONTROL* control = nullptr;
    // Static, so that a converter without captures can read it.
    static inline std::string bytes; // of an object
};

TEST_F(Hosting, ASiteOutlivesItsThread) {
    Counted<IOleClientSite> kept;
    std::thread([&] {
        KXROICONTROL* other = nullptr;
        KXROI_ControlCreate({}, &other);
        EXPECT_EQ(KXROI_ControlSetBinary(other, bytes), 0);
        kept = other->ClientSite();
        KXROI_ControlDestroy(other);
    }).join();
    Counted<IOleContainer> container;
    // The control and its thread are gone. The site that is still held has to answer with an error
    // instead of reaching for them.
    EXPECT_EQ(kept->GetContainer(container.receive()), E_FAIL);
    EXPECT_EQ(kept->SaveObject(), E_FAIL);
}

TEST_F(Hosting, AnEnumeratorOutlivesTheLastControl) {
    KXROICONTROL* second = nullptr;
    Counted<IOleContainer> container;
    Counted<IEnumUnknown> backwards;
    Counted<KX_UNKNOWN> first;
    KXROI_ControlCreate({}, &second);
    control->ClientSite()->GetContainer(container.receive());
    com_invoke(container, &IVBGetControl::EnumControls, 0, GC_WCH_FREVERSEDIR, backwards.receive());
    // COM allows a null count only when a single element is asked for, so two are refused. The
    // refusal does not move: the next call still gets the second control, which comes first in
    // reverse order.
    EXPECT_EQ(backwards->Next(2, first.receive(), nullptr), E_POINTER);
    EXPECT_EQ(backwards->Next(1, first.receive(), nullptr), S_OK);
    EXPECT_EQ(first.get(), second->ClientSite());
    KXROI_ControlDestroy(second);
    // Leaves null behind for the fixture's destructor, which would otherwise destroy the control
    // twice.
    KXROI_ControlDestroy(std::exchange(control, nullptr));
    backwards->Reset();
    EXPECT_EQ(backwards->Next(1, first.receive(), nullptr), S_FALSE);
}

// It is the program, its collection and its document at once.
struct Spreadsheets final : ComDispatchObject<Spreadsheets> {
    Spreadsheets();
    static inline std::string calls, source, result;
};

// Workbooks and Open both answer with the same object, so a chain of calls through them stays on
// it.
int32_t itself(void* self, ComVariant*, ComVariant* result) {
    *result = com_variant(&Spreadsheets::of(self));
    return S_OK;
}
int32_t open_package(void* self, ComVariant* in, ComVariant* result) {
    Spreadsheets::source = shr_to_utf8(in[0].text);
    // The head is read during the call, because the file and its folder are deleted once the
    // conversion is over.
    Spreadsheets::calls += os_file_head(Spreadsheets::source, 9);
    return itself(self, in, result);
}
int32_t save_as(void*, ComVariant* in, ComVariant*) {
    Spreadsheets::calls += " " + std::to_string(in[1].i4);
    std::ofstream(shr_to_utf8(in[0].text)) << Spreadsheets::result;
    return S_OK;
}
int32_t quit(void*, ComVariant*, ComVariant*) {
    Spreadsheets::calls += " quit";
    return S_OK;
}
const ComMember SPREADSHEETS[] = {
    {1, u"Workbooks", DISPATCH_PROPERTYGET, VT_DISPATCH, {}, itself},
    {2, u"Open", DISPATCH_METHOD, VT_DISPATCH, {{u"file", VT_BSTR}}, open_package},
    {3, u"SaveAs", DISPATCH_METHOD, VT_VOID, {{u"file", VT_BSTR}, {u"format", VT_I4}}, save_as},
    {4, u"Quit", DISPATCH_METHOD, VT_VOID, {}, quit}};
Spreadsheets::Spreadsheets() : ComDispatchObject(SPREADSHEETS) {}

TEST_F(Hosting, APackageIsConvertedByItsProgram) {
    const Counted<IOleObject> before = control->Object();
    // Without a registered program the conversion fails, and the control must keep the object it
    // had.
    EXPECT_EQ(KXROI_ControlSetBinary(control, "PK..."), roi::converter_not_started);
    EXPECT_EQ(control->Object(), before);

    constexpr KX_GUID PROGRAM = {0x7E570004, 0, 0, {}};
    ASSERT_TRUE(com_register_server(PROGRAM, u"Excel.Application", u"none.dll"));
    com_register_factory(PROGRAM, ComFactory<Spreadsheets>::make().get());
    // What SaveAs writes is a real object, so the control can load the converted file.
    Spreadsheets::result = bytes;
    EXPECT_EQ(KXROI_ControlSetBinary(control, "PK..."), 0);
    // The trace shows the order: the package is opened with its 5 bytes, saved with format 56, and
    // then the program is told to quit.
    EXPECT_EQ(Spreadsheets::calls, "PK... 56 quit");
    EXPECT_FALSE(std::filesystem::exists(std::filesystem::path(Spreadsheets::source).parent_path()));
}

TEST_F(Hosting, AnOldFileIsReplacedOnlyWhenItIsConverted) {
    std::ofstream("old.ole") << "old";
    EXPECT_EQ(control->Open({{u"none.ole"}, true}), roi::ole1_not_opened);
    // Without a converter the file is left as it was: 9 bytes are asked for, and the 3 of "old"
    // come back.
    EXPECT_EQ(control->Open({{u"old.ole"}, true}), roi::ole1_not_converted);
    EXPECT_EQ(os_file_head("old.ole", 9), "old");
    KXOLE_OutsideHelp().convert_ole1 = [](std::string_view, IStorage& target) {
        Counted<IStorage> made;
        return com_storage_from_bytes(bytes, &made) >= 0 && made->CopyTo(&target) >= 0;
    };
    EXPECT_EQ(control->Open({{u"old.ole"}, true}), 0);
    EXPECT_EQ(com_is_storage(u"old.ole"), S_OK);
}

TEST_F(Hosting, ADescriptorIsReadBackUnlessItIsCutShort) {
    const std::string stored = KXOLE_BuildObjectDescriptor({.class_id = HOSTED_CLASS, .user_type = u"ab"});
    // Each text is "ab" with its terminator, 3 characters of 2 bytes. The first starts at 52,
    // which is 0x34, the second at 58, which is 0x3A, and these offsets stand at 44 and 48. No
    // source was given, so the user type is stored in its place.
    ASSERT_EQ(stored.size(), 52u + 6 + 6);
    EXPECT_EQ(stored.substr(44), std::string("\x34\0\0\0\x3A\0\0\0a\0b\0\0\0a\0b\0\0\0", 20));
    EXPECT_EQ(KXOLE_ReadObjectDescriptor(stored)->source, u"ab");
    // Up to 57 bytes either the header or the first text is cut, and each such length must be
    // refused.
    for (size_t size = 0; size < 58; ++size)
        EXPECT_FALSE(KXOLE_ReadObjectDescriptor(stored.substr(0, size)));
}

TEST_F(Hosting, ListsAndShowsTheMembersOfAClass) {
    const auto events = KXOLE_EnumTypeInfoDecls(coclass(), KXOLE_MEMBERS::Events);
    ASSERT_EQ(events.size(), KXOLE_CountTypeInfoMembers(coclass(), KXOLE_MEMBERS::Events));
    EXPECT_EQ(shr_to_utf8(events.at(0)), "Ask(REF long number, REF string word, REF boolean flag, REF "
                                         "OleObject thing, REF unsigned long size)");
    EXPECT_EQ(KXOLE_EnumTypeInfoDecls(coclass(), KXOLE_MEMBERS::Properties).at(0), u"string Text");
    // The steps are for the time when the modal dialog is open, so they are set up before the call
    // that waits for it.
    meanwhile([&] {
        save_picture("class_members", door.screen().bounds());
        press(VK_ESCAPE);
    });
    EXPECT_EQ(KXROI_ControlBrowseClass(control, 0), 0);
}

TEST_F(Hosting, TheDialogOfALinkChangesHowItIsUpdated) {
    std::ofstream("a.note") << "text";
    ASSERT_EQ(control->Insert({u"a.note", u"all", true}), 0);
    meanwhile([&] {
        save_picture("links", door.screen().bounds());
        press('A', {.alt = true});
        press(VK_ESCAPE);
    });
    KXOLE_LinksDialog(0, control->Object());
    // Starts with another value than the one expected, so a query that fails cannot pass for a
    // change. Escape closes the dialog without taking back what Alt+A did.
    ComLinkUpdate option = OLEUPDATE_ALWAYS;
    com_invoke(control->Object(), &IOleLink::GetUpdateOptions, &option);
    EXPECT_EQ(option, OLEUPDATE_ONCALL);
}

TEST_F(Hosting, ShowsThePropertyPagesThatExist) {
    ASSERT_TRUE(com_register_server(KXOLE_PAGE_CLASS, u"Test.Page", u"kxvm126.dll"));
    const KX_GUID pages[] = {HOSTED_CLASS, KXOLE_PAGE_CLASS};
    meanwhile([&] {
        save_picture("property_pages", door.screen().bounds());
        press(VK_ESCAPE);
    });
    // The first class cannot be shown as a page and is passed over while another is left; alone it
    // leads to E_FAIL.
    EXPECT_EQ(KXOLE_PropertyPagesDialog(0, control->Object(), pages, 0), S_OK);
    EXPECT_EQ(KXOLE_PropertyPagesDialog(0, control->Object(), {pages, 1}, 0), E_FAIL);
}

TEST_F(Hosting, OffersTheVerbsOfItsObjectInAMenu) {
    const WsMenu menu = ws_create_menu();
    ws_append_menu_item(menu, {1, u"Verbs"});
    // The item at position 0 becomes a submenu, and the verbs take ids from 100 on, so the second
    // gets 101.
    EXPECT_EQ(KXROI_ControlSelect(control, {true, true, menu, 0, 100, 109}), 0);
    const WsMenuItem item = ws_menu_items(menu).at(0);
    EXPECT_TRUE(item.text.starts_with(u"Hosted Note "));
    EXPECT_EQ(ws_menu_items(item.submenu).size(), 2u);
    EXPECT_EQ(ws_menu_items(item.submenu).at(1).id, 101u);
    ws_destroy_menu(menu);
}

TEST_F(Hosting, TellsItsHostWhatCanBeDone) {
    const auto answers = [&] {
        std::string all;
        for (const auto ask :
             {KXROI_ControlGetIsOCX, KXROI_ControlGetIsButton, KXROI_ControlGetIsExclusive,
              KXROI_ControlGetIsTriState, KXROI_ControlEatsEscape, KXROI_ControlEatsReturn,
              KXROI_ControlCanPaste, KXROI_ControlCanPasteLink, KXROI_ControlCanPasteSpecial}) {
            bool is_so;
            EXPECT_EQ(ask(control, &is_so), 0);
            all += is_so ? '1' : '0';
        }
        return all;
    };
    EXPECT_EQ(answers(), "000000000");
    EXPECT_EQ(KXROI_ControlClipboardCopy(control), 0);
    // The digits follow the order of the list above: after the copy, paste and paste special are
    // possible, while paste link, the eighth, is not.
    EXPECT_EQ(answers(), "000000101");
}

TEST_F(Hosting, DeclaresEventsUnderNamesAndTypesOfTheLanguage) {
    ScriptSession session;
    const ScriptClass host(session, session.make_group(u"w_host"), u"w_host", classes::nonvisualobject);
    const OB_CLASS_KEY key = ob_class_key(host.group->id, host.handle);
    EXPECT_EQ(KXOLE_DeclareEventsFromTypeInfo(session.ctx, key, coclass()), 4u);
    // Names that the language keeps for itself get the prefix and keep their case; Ping passes
    // unchanged.
    EXPECT_EQ(KXROI_ConvertIfKeyWord(session.ctx, u"Error"), u"OCX_Error");
    EXPECT_EQ(KXROI_ConvertIfKeyWord(session.ctx, u"loop"), u"OCX_loop");
    EXPECT_EQ(KXROI_ConvertIfKeyWord(session.ctx, u"Ping"), u"Ping");
}

} // namespace
