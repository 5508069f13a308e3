// What the OLE layer shows in windows.
#include "api/kxcontainers.h"
#include "com/com_hosting.h"
#include "ole/client/kxolebrowse.h"
#include "ole/floor/kxoleservices.h"
#include "ole/server/kxoleserver.h"
#include "ole/storages/kxroistg.h"
#include "support/ole_classes.h"
#include "support/window_test.h"
#include "support/working_folder.h"
#include "ws/controls/lists/ws_list_box.h"

namespace {

using OleServices = WindowTest;

// The dialog holds its caller until it is closed, so the steps are handed to meanwhile() before
// the call. One Tab moves from the first button to the one that asks for the links; Escape has to
// give some other answer.
TEST_F(OleServices, OfferTheLinksOfAnInvalidOne) {
    meanwhile([&] {
        save_picture("invalid_link", door.screen().bounds());
        press(VK_TAB);
        press(VK_RETURN);
    });
    EXPECT_EQ(KXOLE_InvalidLinkDialog(0), KXOLE_SHOW_LINKS);
    meanwhile([&] { press(VK_ESCAPE); });
    EXPECT_NE(KXOLE_InvalidLinkDialog(0), KXOLE_SHOW_LINKS);
}

// The storage gets two streams and one inner storage, so the counts tell what a filter lets
// through: 3 is everything, 1 the inner storage, 2 the streams. The numbers go down and up again,
// which also shows that each call refills the list instead of adding to it.
TEST_F(OleServices, ListTheMembersOfAStorage) {
    KXROISTORAGE* storage;
    Counted<IStream> stream;
    Counted<IStorage> inner;
    KXROI_StorageCreate(&storage);
    ASSERT_EQ(storage->CreateTemporary(), 0);
    storage->GetStorage()->CreateStream(u"a", COM_NEW_STORAGE, stream.receive());
    storage->GetStorage()->CreateStream(u"b", COM_NEW_STORAGE, stream.receive());
    storage->GetStorage()->CreateStorage(u"c", COM_NEW_STORAGE, inner.receive());
    const WsWindow list = ws_create_window({.class_name = u"listbox"});
    for (const auto& [filter, count] : {std::pair{2, 3}, {1, 1}, {5, 2}}) {
        EXPECT_EQ(KXROI_StorageMemberListBox(storage, {list, false, KXROI_MEMBER_LIST::Filter(filter)}), 0);
        EXPECT_EQ(ws_send(list, LB_GETCOUNT), count);
    }
    ws_destroy_window(list);
    KXROI_StorageDestroy(storage);
}

// Joins the entries, each followed by a semicolon. LB_GETTEXT isn't told the size of the buffer,
// so an entry has to fit into 1100 characters with its end mark.
std::u16string items_of(WsWindow list) {
    std::u16string all;
    for (intptr_t at = 0; at < ws_send(list, LB_GETCOUNT); ++at) {
        char16_t text[1100];
        ws_send(list, LB_GETTEXT, at, ws_address(std::span(text)));
        all.append(text).append(u";");
    }
    return all;
}

TEST_F(OleServices, ListClassesAndTheirMembers) {
    const WorkingFolder folder;
    register_ole_classes();
    const WsWindow list = add(u"listbox", {0, 0, 100, 100});
    EXPECT_EQ(KXROI_DispatcherClassNameListBox(nullptr, list, false), 0);
    EXPECT_EQ(items_of(list), u"Korvex.Application.12.6;Test.Hosted;Test.Server;");

    KXROIDISPATCHER* dispatcher;
    KXROI_DispatcherCreate(&dispatcher);
    // A dispatcher without an open object has nothing to list and says so with a code of its own.
    EXPECT_EQ(KXROI_DispatcherListBox(dispatcher, {list, false, {}}), KXROI_Pack(roi::nothing_to_list, -9));
    EXPECT_EQ(KXROI_DispatcherOpenNew(dispatcher, u"Korvex.Application"), 0);
    KXROI_DispatcherListBox(dispatcher, {list, false, KXROI_LISTBOXINFO::ReadableProperties});
    EXPECT_EQ(items_of(list), u"LibraryList;MachineCode;");
    KXROI_DispatcherListBox(dispatcher, {list, false, KXROI_LISTBOXINFO::Methods});
    // Only the start is compared, so methods may be added at the end. An argument passed by
    // reference is marked with REF.
    EXPECT_TRUE(items_of(list).starts_with(u"CreateObject(string ClassName);GenerateGUID(REF string Guid);"));
    KXROI_DispatcherDestroy(dispatcher);

    // The pointer types below refer to these by address. A pointer to bytes is shown as a string,
    // while one to void is shown as a long.
    const ComType byte = {VT_UI1}, nothing = {VT_VOID};
    EXPECT_EQ(KXOLE_TypeDescName({{VT_ARRAY | VT_BSTR}, PARAMFLAG_FOUT}), u"REF string[]");
    EXPECT_EQ(KXOLE_TypeDescName({{VT_PTR, &byte}}), u"string");
    EXPECT_EQ(KXOLE_TypeDescName({{VT_PTR, &nothing}}), u"long");
    EXPECT_EQ(KXOLE_TypeDescName({{VT_USERDEFINED, nullptr, &ComTypeLibrary::dispatch_type()}}),
              u"OleObject");
}

TEST_F(OleServices, ShowAPropertyPage) {
    const auto page = com_query<IPropertyPage>(KXOLE_CreatePainterPropertyPage().get());
    ComPageInfo info;
    EXPECT_EQ(page->GetPageInfo(&info), S_OK);
    EXPECT_EQ(std::u16string(ComOwnedName(info.title).get()), u"Korvex");
    // A page can't be shown before it is activated, and can't be activated a second time while it
    // is active. Both attempts must leave it usable, since the same page is then shown.
    EXPECT_EQ(page->Show(SW_SHOW), E_UNEXPECTED);
    const WsWindow frame = open_window({480, 260});
    EXPECT_EQ(page->Activate(frame, {0, 0, 462, 251}, false), S_OK);
    EXPECT_EQ(page->Activate(frame, {}, false), E_UNEXPECTED);
    EXPECT_EQ(page->Show(SW_SHOW), S_OK);
    settle();
    save_picture("property_page", ws_window_rect(frame));
    // The page's window is the frame's child with id 0. It has to hold its own controls now and be
    // gone after Deactivate.
    EXPECT_TRUE(ws_child_by_id(ws_child_by_id(frame, 0), 1040));
    EXPECT_EQ(page->Deactivate(), S_OK);
    EXPECT_FALSE(ws_child_by_id(frame, 0));
}

} // namespace
