// The dialogs by which objects are inserted, the class tree, and the contents with a handling of their own.
#include "com/com_types.h"
#include "com/hosted_object.h"
#include "ink/ink_picture.h"
#include "ole/dialogs/kxroiclasses.h"
#include "ole/dialogs/kxroiclasstree.h"
#include "ole/dialogs/kxroiinsertdialog.h"
#include "ole/hosting/kxolecontrol.h"
#include "ole/special/kxroispecial.h"
#include "os/os_module.h"
#include "os/os_path.h"
#include "shr/files/shr_settings.h"
#include "shr/text/shr_text.h"
#include "support/window_test.h"
#include "support/working_folder.h"
#include "ws/controls/lists/ws_list_box.h"
#include "ws/dialogs/ws_dialog_door.h"

#include <fstream>

namespace {

// Plays the container of a control: a fixed area of 200 by 100 in the given window, not in design
// mode. It records the last ink it was handed and the cell it belongs to, so that a test can
// compare them or paint the ink again. The bytes are copied, as the view needn't outlive the call.
struct Site : IROIControlSite {
    WsWindow window = 0;
    KXROI_INKIDENTITY identity;
    std::string ink;

    bool IsDesignMode() override { return false; }
    WsWindow GetControlWindow() override { return window; }
    WsWindow GetDocumentWindow() override { return window; }
    WsRect GetPosRect() override { return {0, 0, 200, 100}; }
    WsRect GetClipRect() override { return GetPosRect(); }
    void OnInkData(KXROI_INKIDENTITY cell, std::string_view bytes) override {
        identity = cell;
        ink = bytes;
    }
};

// Holds one control on a site over the form, with the hosted class registered as insertable. The
// tests drive modal dialogs by handing their steps to meanwhile() before the call that opens the
// dialog.
class Special : public WindowTest {
protected:
    // The ids by which the steps find the items of the dialogs. Those without a number continue
    // from the one before: ICON_BROWSE is 130, CLASSES 2103 and AS_ICON 2104.
    enum : uint16_t {
        TABS = 100,
        ICON_FILE = 126,
        ICON_LABEL = 129,
        ICON_BROWSE,
        FILE_NAME = 1152,
        LINK = 2102,
        CLASSES,
        AS_ICON,
        REGISTER = 2115,
        BROWSE = 2128,
        CHANGE_ICON = 2131
    };

    // The runtime is started before the control is created, and the site has its window by then.
    // The Insertable key is what puts the hosted class into the insert dialog's list.
    Special() {
        EXPECT_EQ(KXROI_Init(), 0);
        EXPECT_TRUE(register_hosted_class() && com_registry_set(KEY + u"\\Insertable", u""));
        site->window = form();
        EXPECT_EQ(KXROI_ControlCreate({.site = site.get()}, &control), 0);
    }
    // The control goes before the runtime it was made in. The site is a member and is therefore
    // still there while the control is destroyed.
    ~Special() override {
        KXROI_ControlDestroy(control);
        KXROI_Term();
    }

    // Looks in the window that is active at the moment of the call, so it finds a dialog's item
    // only in a step that runs while that dialog is in front.
    static WsWindow item(uint16_t id) { return ws_child_by_id(ws_active_window(), id); }
    void save_dialog(const char* name) { save_picture(name, ws_window_rect(ws_active_window())); }

    // Pressing a button that opens something modal would take the steps out of their order.
    static void push(uint16_t id) { ws_post(ws_active_window(), WM_COMMAND, id); }

    // Saves a type library in which the hosted class has a default interface with one method,
    // Shout, and registers it in two places. The class's key names the library's id, and the key
    // of that id leads to the file. The version in that path, 1.0, has to match the major number
    // set here.
    void describe_class() {
        static const ComMember MEMBERS[] = {
            {1, u"Shout", DISPATCH_METHOD, VT_VOID, {{u"times", VT_I4}}, nullptr}};
        const Counted<ComTypeLibrary> library = new ComTypeLibrary;
        library->attributes = {.guid = {0x7E5700FF, 0, 0, {}}, .major = 1};
        ComTypeInfo& calls = *library->add_type(TKIND_DISPATCH, u"INote");
        calls.add_members(MEMBERS);
        ComTypeInfo& coclass = *library->add_type(TKIND_COCLASS, u"Note");
        coclass.guid = HOSTED_CLASS;
        // The default flag marks this interface as the one whose members stand for the class.
        coclass.implement(calls, IMPLTYPEFLAG_FDEFAULT);
        const std::u16string path = shr_from_utf8(os_full_path("note.tlb")),
                             id = com_guid_text(library->attributes.guid);
        ASSERT_EQ(library->save(path.c_str()), S_OK);
        ASSERT_TRUE(com_registry_set(KEY + u"\\TypeLib", id) &&
                    com_registry_set(u"TypeLib\\" + id + u"\\1.0\\0\\win32", path));
    }

    const std::u16string KEY = com_class_key(HOSTED_CLASS);
    WorkingFolder folder;
    // Declared before the site, so it is destroyed after it.
    OleThreadScope entered;
    Counted<Site> site = new Site;
    KXROICONTROL* control = nullptr;
};

TEST_F(Special, WalksFindWhatHasAServer) {
    // Two classes besides the hosted one: PROGRAM has a server that exists, and LOST names a file
    // that doesn't. LOST is marked insertable and is still left out, because its server can't be
    // found.
    constexpr KX_GUID PROGRAM = {1, 0, 0, {}}, LOST = {2, 0, 0, {}};
    // The walk checks that a server's file exists. The blank in the name makes it harder to tell
    // the path from the arguments behind it.
    std::ofstream("a program");
    for (const auto& [key, text] : std::initializer_list<std::pair<std::u16string, std::u16string>>{
             {com_class_key(PROGRAM), u"A Program"},
             {com_class_key(PROGRAM) + u"\\LocalServer32",
              shr_from_utf8(os_full_path("a program")) + u" -x /automation"},
             {com_class_key(LOST) + u"\\InProcServer32", u"lost.dll"},
             {com_class_key(LOST) + u"\\Insertable", u""},
             {HOSTED_NAME, u"Hosted Note"},
             {HOSTED_NAME + std::u16string(u"\\protocol\\StdFileEditing\\server"), u"old"}})
        ASSERT_TRUE(com_registry_set(key, text));
    EXPECT_EQ(KXROI_EnumRegisteredClasses(KXROI_CLASSKIND::Insertable).size(), 1u);
    // The second argument lists classes to leave out. The hosted class was the only one found, so
    // nothing remains.
    EXPECT_TRUE(KXROI_EnumRegisteredClasses(KXROI_CLASSKIND::Insertable, {&HOSTED_CLASS, 1}).empty());
    const KXROI_CLASSES found = KXROI_EnumRegisteredClasses(KXROI_CLASSKIND::Programmable);
    ASSERT_EQ(found.size(), 2u);
    // The arguments after the path are cut off, while the blank that belongs to the path is kept.
    EXPECT_TRUE(found[0].server.ends_with(u"/a program"));
}

TEST_F(Special, AListedClassIsInsertedAsAnIcon) {
    // Three sets of steps are lined up for one call: the insert dialog, the icon dialog it opens,
    // and the insert dialog again after that one has closed.
    meanwhile([&] {
        EXPECT_EQ(ws_send(item(CLASSES), LB_GETCOUNT), 3); // two of them the engine's own
        click(item(AS_ICON));
        save_dialog("insert_new");
        push(CHANGE_ICON);
    });
    ws_write_png(WsSurface({32, 32}, ws_pixel(0x0000FF)), "red.png");
    WsDialogDoor dialogs;
    // Answers the file dialog behind the browse button, so it has to be in place before the button
    // is clicked.
    dialogs.answer_next({.paths = {shr_from_utf8(os_full_path("red.png"))}});
    meanwhile([&] {
        click(item(ICON_BROWSE));
        save_dialog("change_icon");
        push(IDOK);
    });
    meanwhile([&] { push(IDOK); });
    ASSERT_EQ(KXROI_ControlInsert(control, {.owner = form()}), 0);
    EXPECT_EQ(control->DisplayType(), enums::omdisplaytype::displayasicon);
    const WsOffscreen page({112, 64});
    KXROI_ControlShow(control, {page.dc(), {0, 0, 112, 64}});
    // The icon is centred in the width of 112, so x = 56 falls into it, and y = 20 lies above the
    // label. The colour is that of red.png, which shows that the chosen icon was stored with the
    // object.
    EXPECT_EQ(page.surface().color_at({56, 20}), 0x0000FFu);
}

TEST_F(Special, AFileMustBeThere) {
    std::ofstream("a.note") << "a";
    WsDialogDoor dialogs;
    meanwhile([&] {
        // Nothing has been typed yet, and without a name there is nothing to confirm.
        EXPECT_FALSE(ws_is_enabled(item(IDOK)));
        // One name doesn't exist, and the other exists but isn't an ordinary file. Each is refused
        // with a message, whose answer must be waiting before the click, and the dialog stays open
        // for the next name.
        for (const char16_t* refused : {u"b.note", u"/dev/zero"}) {
            dialogs.answer_next({});
            type(refused);
            click(item(IDOK));
        }
        type(u"a.note");
        click(item(LINK));
        save_dialog("insert_file");
        push(IDOK);
    });
    KXROI_INSERTCHOICE choice = {.kind = KXROI_INSERTCHOICE::File};
    ASSERT_TRUE(KXROI_UIInsertObject({.owner = form()}, &choice));
    // Two messages, one for each refused name; the valid file asks nothing.
    EXPECT_EQ(dialogs.requests().size(), 2u);
    // The choice began as a file. Ticking the link box turns it into a link, and the name comes
    // back as a full path.
    EXPECT_EQ(choice.kind, KXROI_INSERTCHOICE::Link);
    EXPECT_EQ(shr_to_utf8(choice.file), os_full_path("a.note"));
}

TEST_F(Special, AFileWithoutAClassHasItsOwnIconOrThatOfItsProgram) {
    std::ofstream("a.txt");
    ws_write_png(WsSurface({32, 32}, ws_pixel(0x0000FF)), "red.png");
    const auto color = [](const char16_t* file) {
        return KXROI_IconOfFile(file).image.color_at({16, 16});
    };
    // A picture serves as its own icon. The text file has none, so at first it gets some general
    // one.
    EXPECT_EQ(color(u"red.png"), 0x0000FFu);
    EXPECT_NE(color(u"a.txt"), 0x0000FFu);
    // The way goes from the extension to the file type, from there to the command that opens it,
    // and then to that program's icon. Here the picture stands in the program's place, and the %1
    // behind it has to be dropped to find the file.
    ASSERT_TRUE(com_registry_set(u".txt", u"Test.Text") &&
                com_registry_set(u"Test.Text\\Shell\\Open\\Command", u"red.png %1"));
    EXPECT_EQ(color(u"a.txt"), 0x0000FFu);
}

TEST_F(Special, AControlIsRegisteredAfterAQuestion) {
    // The module is loaded only to learn its path and is released before the dialog registers it.
    OsModule* module = os_module_load(u"kxRTH126.dll");
    WsDialogDoor dialogs;
    // Each round answers two dialogs, first the choice of a file and then the question whether to
    // register it. The question is first declined and then accepted, which makes the four requests
    // counted below.
    for (const WsAnswer answer : {IDCANCEL, IDOK}) {
        dialogs.answer_next({.paths = {os_module_path(module)}});
        dialogs.answer_next({answer});
    }
    os_module_release(module);
    meanwhile([&] {
        click(item(REGISTER));
        ws_send(item(CLASSES), LB_SETCURSEL, 1); // The engine's Ink edit comes first.
        save_dialog("insert_control");
        push(IDOK);
    });
    KXROI_INSERTCHOICE choice = {.kind = KXROI_INSERTCHOICE::Control};
    ASSERT_TRUE(KXROI_UIInsertObject({.owner = form()}, &choice));
    EXPECT_EQ(dialogs.requests().size(), 4u);
    EXPECT_EQ(choice.class_id, CKXInkPicture::CLASS);

    // The first call keeps the bitmap it has loaded. The second still gives the same picture
    // although the registry entry that led to it has been deleted.
    const WsSurface cached = KXROI_ToolboxBitmap(choice.class_id);
    EXPECT_FALSE(cached.empty());
    ASSERT_TRUE(shr_settings_delete_key(u"HKEY_CLASSES_ROOT\\" + com_class_key(choice.class_id) +
                                        u"\\ToolboxBitmap32"));
    EXPECT_EQ(KXROI_ToolboxBitmap(choice.class_id), cached);
}

TEST_F(Special, TheTreeGivesPasteTexts) {
    describe_class();
    const WsWindow tree = add(WS_TREE_VIEW_CLASS, {0, 0, 400, 300}, TVS_HASBUTTONS | TVS_LINESATROOT);
    // The tree fills a node only when it is about to open, and the notification for that goes to
    // the parent window. Without this handler, expanding would find no members. Returning nothing
    // leaves the message to its normal handling.
    handler = [&](const WsMessage& message) {
        if (message.number == WM_NOTIFY && ws_record<WsNotify>(message.lparam)->code == TVN_ITEMEXPANDING)
            KXROI_TreeViewExpand(tree, *ws_record<WsTreeNotify>(message.lparam));
        return std::nullopt;
    };
    ASSERT_EQ(KXROI_FindListLoadTree(tree, 0, false), 0);
    // The walk below goes from one visible node to the next, so members under a closed node would
    // be missed.
    shr_treeview_expand_all(tree, ws_send(tree, TVM_GETNEXTITEM, TVGN_ROOT));
    std::u16string texts;
    for (intptr_t at = ws_send(tree, TVM_GETNEXTITEM, TVGN_ROOT); at;
         at = ws_send(tree, TVM_GETNEXTITEM, TVGN_NEXTVISIBLE, at)) {
        ws_send(tree, TVM_SELECTITEM, TVGN_CARET, at);
        // Nodes that have no text to paste give null and are skipped. A class gives the name it is
        // created by, a method its own name after a dot.
        if (const char16_t* text = KXROI_TreeViewGetPasteText(tree))
            texts += text + std::u16string(u" ");
    }
    EXPECT_EQ(shr_to_utf8(texts), "Test.Hosted .Shout ");
    // The tree's contents are released while its window still exists.
    KXROI_TreeViewCleanup(tree);

    meanwhile([&] {
        // The tree has the focus when the dialog opens, so the step needs no id to find it.
        shr_treeview_expand_all(ws_focus(), ws_send(ws_focus(), TVM_GETNEXTITEM, TVGN_ROOT));
        save_dialog("class_tree");
        push(IDOK);
    });
    KXROI_BrowseClasses(form(), HOSTED_CLASS);
}

TEST_F(Special, TheInkOfACellReachesTheSite) {
    ASSERT_EQ(KXROI_ControlInsert_InkPic(control), 0);
    // Colour and width are set before the cell is activated, so the stroke is drawn with them.
    KXROI_ControlUpdate_InkPic(control, KXROI_INKPROPERTY::InkColor, 0x0000FF);
    KXROI_ControlUpdate_InkPic(control, KXROI_INKPROPERTY::InkWidth, 150);
    EXPECT_EQ(KXROI_CodeOf(KXROI_ControlActivate_InkPic(control, {{1, 7}}, {enums::oleverbkind::oleshow})),
              2);
    log_messages({WM_LBUTTONDOWN, WM_LBUTTONUP});
    // The messages of the drag are also seen by the document's window, 513 for the button going
    // down and 514 for its release.
    names[form()] = "document";
    drag(form(), {10, 20}, {90, 20});
    EXPECT_EQ(log(), "document:513 document:514");
    EXPECT_EQ(site->identity, (KXROI_INKIDENTITY{1, 7}));

    const WsOffscreen page({200, 100});
    // The cell {1, 7} is the one being written in, and painting it leaves the cache empty. The
    // same ink is then painted as cell {1, 8}, which isn't active.
    KXROI_INKPAINT paint = {{{1, 7}, {}, site->ink}, {page.dc(), {0, 0, 200, 100}}};
    KXROI_ControlShow_InkPic(control, paint);
    EXPECT_TRUE(paint.cache.empty());
    paint.cell.identity = {1, 8};
    KXROI_ControlShow_InkPic(control, paint);
    // The stroke ran from x = 10 to 90 at y = 20, so this point lies in its middle.
    EXPECT_EQ(page.surface().color_at({50, 20}), 0x0000FFu);
}

TEST_F(Special, AMissingDotNetEntryChangesNothing) {
    ASSERT_EQ(KXROI_ControlInsert_XPS(control), 0);
    const Counted<IOleObject> object = control->Object();
    // Inserting a second kind fails here. The control must keep the object it had, which the
    // comparison with the held one shows.
    EXPECT_EQ(KXROI_ControlInsert_WPF(control), KXROI_Pack(-6197, -9));
    EXPECT_TRUE(control->Object() == object);
    Counted<IErrorInfo> of_host;
    EXPECT_EQ(control->QueryInterface(IErrorInfo::IID, com_receive(of_host)), S_OK);
    // Hiding leaves no window in place and the primary verb opens one, so the object that stayed
    // still works.
    for (const bool shown : {false, true}) {
        KXROI_ControlActivate_DNET(control,
                                   {shown ? enums::oleverbkind::oleprimary : enums::oleverbkind::olehide});
        EXPECT_EQ(control->InPlaceWindow() != 0, shown);
    }
}

} // namespace
