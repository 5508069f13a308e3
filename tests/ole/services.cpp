// What the OLE layer shows in windows.
#include "ole/floor/kxoleservices.h"
#include "ole/storages/kxroistg.h"
#include "support/window_test.h"
#include "ws/controls/lists/ws_list_box.h"

namespace {

using OleServices = WindowTest;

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

} // namespace
