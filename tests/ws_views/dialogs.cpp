/*
 * Opens the file, folder and color choosers, the form and the property sheet, works them with keys
 * and clicks, and compares what comes back. A dialog call returns only when its dialog has closed,
 * so the script that will work it goes to `meanwhile` first and the call follows. The scripts end
 * with a key that accepts or cancels; without one the call would not come back. The tests share a
 * small folder tree that the fixture makes anew, and expected paths are built from its root,
 * because an accepted choice may move the current path.
 */
#include "shr/text/shr_text.h"
#include "support/working_folder.h"
#include "views_test.h"
#include "ws/controls/buttons/ws_static.h"
#include "ws/controls/text/ws_edit.h"
#include "ws/dialogs/ws_choosers.h"
#include "ws/dialogs/ws_dialog_door.h"
#include "ws/dialogs/ws_form.h"
#include "ws/dialogs/ws_property_sheet.h"

#include <filesystem>
#include <fstream>

namespace {

namespace fs = std::filesystem;

// `home` has to stay below `working`: members are initialized in the order of their declaration,
// so the current path is read after the working folder has been set up.
struct Choosers : ViewsTest {
    WorkingFolder working;
    const fs::path home = fs::current_path();

    // The entries cover a subfolder, an extension in capitals, one that a text filter drops, and a
    // name outside ASCII.
    Choosers() {
        fs::create_directories("papers/old");
        for (const char* name : {"papers/a.txt", "papers/B.TXT", "papers/c.log", "papers/見積書.txt"})
            std::ofstream(name) << "text";
    }

    // Joins with `home`, not with the current path, which a chooser may have changed by the time
    // the result is compared. An absolute name such as "/" replaces `home` in the join and comes
    // out as itself.
    std::vector<std::u16string> paths(std::initializer_list<const char*> names) const {
        std::vector<std::u16string> full;
        for (const char* name : names)
            full.push_back(shr_from_utf8((home / name).native()));
        return full;
    }

    // Gives the first list view among the children of the active window. The result of the search
    // is dereferenced at once, so call it only from a script, while a chooser is the active
    // window.
    static WsWindow list() {
        const std::vector<WsWindow> controls = ws_children(ws_active_window());
        return *std::ranges::find_if(
            controls, [](WsWindow control) { return ws_is_of_class(control, WS_LIST_VIEW_CLASS); });
    }
};

// `home` holds nothing but "papers", so item 0 is that folder and the double click enters it.
// There "old" comes first, which makes item 1 "a.txt"; Down with Shift then adds "B.TXT".
TEST_F(Choosers, SeveralFilesAreOpenedFromAFilteredFolder) {
    meanwhile([&] {
        double_click(list(), rect_of(list(), LVM_GETITEMRECT, 0).center());
        click(list(), rect_of(list(), LVM_GETITEMRECT, 1).center());
        press(VK_DOWN, SHIFT);
        // The four are "old", "a.txt", "B.TXT" and "見積書.txt". The filter ignores case and leaves
        // out "c.log", while folders are listed whatever their names.
        EXPECT_EQ(ws_send(list(), LVM_GETITEMCOUNT), 4);
        save_picture("open", ws_window_rect(ws_active_window()));
        press(VK_RETURN);
    });
    const WsChosenPaths chosen = ws_choose_files_to_open(
        {.filters = {{u"Text files", u"*.doc; *.txt"}}, .options = OFN_ALLOWMULTISELECT | OFN_FILEMUSTEXIST});
    EXPECT_EQ(chosen.paths, paths({"papers/a.txt", "papers/B.TXT"}));
    // Accepting moves the current path along, as OFN_NOCHANGEDIR was not given.
    EXPECT_EQ(fs::current_path(), home / "papers");
}

TEST_F(Choosers, ALongFolderScrollsOnlyDownwards) {
    constexpr uint32_t BARS = WS_HSCROLL | WS_VSCROLL;
    constexpr int32_t MORE_THAN_FIT = 40;
    for (int32_t number = 0; number < MORE_THAN_FIT; ++number)
        std::ofstream("papers/" + std::to_string(number));
    meanwhile([&] {
        // Forty files on top of the five entries of the fixture overflow the list, which must show
        // that by a vertical bar and no horizontal one.
        EXPECT_EQ(ws_style(list()) & BARS, WS_VSCROLL);
        press(VK_ESCAPE);
    });
    EXPECT_EQ(ws_choose_files_to_open({.path = u"papers"}).choice, WsChoice::Cancelled);
}

TEST_F(Choosers, SavingAddsTheExtensionAndAsksBeforeReplacing) {
    WsDialogDoor boxes;
    meanwhile([&] {
        // Queued by the script, when the chooser is already open, so that the answer goes to the
        // question about replacing "a.txt". After IDNO the chooser stays, End puts the caret
        // behind the name, and "2" makes it "a2".
        boxes.answer_next({IDNO});
        press(VK_RETURN);
        press(VK_END);
        type(u"2");
        press(VK_RETURN);
    });
    const WsChosenPaths chosen = ws_choose_file_to_save(
        {.path = u"papers\\a", .extension = u"txt", .options = OFN_OVERWRITEPROMPT | OFN_NOCHANGEDIR});
    EXPECT_EQ(chosen.paths, paths({"papers/a2.txt"}));
    // One request is the chooser and the other the question about "a.txt". The name "a2.txt" is
    // new, so nothing more is asked.
    EXPECT_EQ(boxes.requests().size(), 2u);
    EXPECT_EQ(fs::current_path(), home);
}

TEST_F(Choosers, AFileIsSavedAsTheTypeThatIsChosen) {
    const WsFileRequest request = {
        .extension = u"txt", .filters = {{u"Text", u"*.txt"}, {u"CSV", u"*.csv;*.tab"}, {u"All", u"*.*"}}};
    // Tab leads from the name to the list of types, where `downs` steps move on from the first
    // filter.
    const auto save = [&](std::u16string name, int downs) {
        meanwhile([&] {
            type(name);
            press(VK_TAB);
            for (int count = 0; count < downs; ++count)
                press(VK_DOWN);
            press(VK_RETURN);
        });
        return ws_choose_file_to_save(request);
    };
    EXPECT_EQ(save(u"rows", 0).paths, paths({"rows.txt"}));
    // The first pattern of the chosen filter gives the extension: "*.csv;*.tab" makes it ".csv".
    EXPECT_EQ(save(u"rows", 1).paths, paths({"rows.csv"}));
    // ".TXT" belongs to another filter of the request, so it is replaced, not followed by a second
    // extension.
    EXPECT_EQ(save(u"rows.TXT", 1).paths, paths({"rows.csv"}));
    // ".2024" matches no filter and therefore counts as part of the name, which stays as typed.
    EXPECT_EQ(save(u"rows.2024", 1).paths, paths({"rows.2024"}));
    // The filter is counted from zero, so CSV is 1.
    EXPECT_EQ(save(u"rows.2024", 1).filter, 1u);
    // "*.*" names no extension, and the one of the request steps in.
    EXPECT_EQ(save(u"rows", 2).paths, paths({"rows.txt"}));
}

TEST_F(Choosers, AFileIsSavedInTheFolderThatIsSelected) {
    meanwhile([&] {
        click(list(), rect_of(list(), LVM_GETITEMRECT, 0).center());
        // With a folder selected, the first Alt+S only enters "old"; the second saves under the
        // name that was kept.
        press('S', ALT);
        press('S', ALT);
    });
    EXPECT_EQ(ws_choose_file_to_save({.path = u"papers/new.txt"}).paths, paths({"papers/old/new.txt"}));
    meanwhile([&] {
        click(list(), rect_of(list(), LVM_GETITEMRECT, 0).center());
        // Once the name has been edited, Return means the name and no longer the selected folder.
        // The blank typed at its end does not reach the path.
        press('N', ALT);
        press(VK_END);
        type(u" ");
        press(VK_RETURN);
    });
    // The path is given in full because the save before may have moved the current path away from
    // `home`.
    EXPECT_EQ(ws_choose_file_to_save({.path = paths({"papers/new.txt"}).front()}).paths,
              paths({"papers/new.txt"}));
}

TEST_F(Choosers, ChoiceCancelAndFailureAreThreeAnswers) {
    meanwhile([&] {
        press(VK_DOWN);
        press('S', ALT);
    });
    EXPECT_EQ(ws_choose_folder(0, u"", u"papers").paths, paths({"papers/old"}));
    // Both spellings of the root have to come back as the single "/".
    for (const char16_t* root : {u"/", u"//"}) {
        meanwhile([&] { press('S', ALT); });
        EXPECT_EQ(ws_choose_folder(0, u"", root).paths, paths({"/"}));
    }
    meanwhile([&] { press(VK_ESCAPE); });
    EXPECT_EQ(ws_choose_folder(0, u"", u"").choice, WsChoice::Cancelled);
    // No script waits for this call, and its answer must differ from that of a user who cancels.
    EXPECT_EQ(ws_choose_folder(0, u"", u"").choice, WsChoice::Failed);
}

TEST_F(Choosers, AColorIsTypedAndKept) {
    WsColor color = ws_rgb(37, 99, 235);
    WsCustomColors custom;
    custom.fill(ws_rgb(255, 255, 255));
    meanwhile([&] {
        press('R', ALT);
        type(u"120");
        // Adds the color to the custom ones while red is already 120, so `custom[0]` receives the
        // new color, not the one passed in.
        press('A', ALT);
        save_picture("color", ws_window_rect(ws_active_window()));
        press('G', ALT);
        press(VK_RETURN);
    });
    EXPECT_EQ(ws_choose_color(0, color, custom), WsChoice::Chosen);
    EXPECT_EQ(color, ws_rgb(120, 99, 235));
    EXPECT_EQ(custom[0], color);
}

TEST_F(Choosers, AColorIsPickedFromThePalette) {
    WsColor color = ws_rgb(1, 2, 3);
    WsCustomColors custom = {};
    meanwhile([&] {
        press('B', ALT);
        press(VK_RIGHT);
        // The arrow moves within the palette, Space picks the color there and Return accepts it,
        // replacing all three channels.
        press(VK_SPACE);
        press(VK_RETURN);
    });
    EXPECT_EQ(ws_choose_color(0, color, custom), WsChoice::Chosen);
    EXPECT_EQ(color, ws_rgb(255, 223, 191));
}

TEST_F(Choosers, AFormIsFilledInByKeys) {
    WsFormField fields[] = {{WsFormField::Text, u"&To", u"a"},
                            {WsFormField::OneOf, u"&Kind", u"b", {u"a", u"b", u"c"}},
                            {WsFormField::SomeOf, u"&Copies", u"x\nz", {u"x", u"y", u"z"}},
                            {WsFormField::Lines, u"Te&xt"}};
    // Runs the same keys twice and varies only the way out: Escape cancels, while Tab leaves the
    // text so that the last Return accepts. The Return before `last_key` is meant for the text
    // field, where it breaks the line.
    const auto fill_in = [&](uint32_t last_key) {
        meanwhile([=, this] {
            type(u"b");
            press(VK_TAB);
            press(VK_DOWN);
            press(VK_TAB);
            press(VK_SPACE);
            press('X', ALT);
            type(u"one");
            press(VK_RETURN);
            press(last_key);
            press(VK_RETURN);
        });
        return ws_ask_form(0, u"Message", fields);
    };
    EXPECT_EQ(fill_in(VK_ESCAPE), WsChoice::Cancelled);
    // A cancelled form must leave the fields alone; the second run also starts from these values.
    EXPECT_EQ(fields[0].value, u"a");
    EXPECT_EQ(fill_in(VK_TAB), WsChoice::Chosen);
    EXPECT_EQ(fields[0].value, u"b");
    EXPECT_EQ(fields[1].value, u"c");
    // Space switches off "x", the first of the copies, so of "x\nz" only "z" remains.
    EXPECT_EQ(fields[2].value, u"z");
    EXPECT_EQ(fields[3].value, u"one\r\n");
}

TEST_F(Choosers, TheKeysReachWhatLiesOnAPageOfAPropertySheet) {
    WsWindow edits[2] = {};
    std::u16string typed[2];
    const auto page = [&](int32_t index, const char16_t* title, const char16_t* label) {
        // `index` and `label` are captured by value, since `page` has returned by the time the
        // sheet calls this. `edits` and `typed` belong to the test and outlive the sheet.
        const auto fill = [&, index, label](WsWindow parent, const WsRect& place) {
            const WsRect row = {place.left, place.top, place.left + 80, place.top + 24};
            // The label is created before its edit, so that its mnemonic leads to the control that
            // follows it.
            ws_create_window({WS_STATIC_CLASS, label, nullptr, WS_CHILD | WS_VISIBLE, 0, row, parent});
            edits[index] = ws_create_window({WS_EDIT_CLASS, u"", nullptr, WS_CHILD | WS_VISIBLE | WS_TABSTOP,
                                             WS_EX_CLIENTEDGE, row.moved({88, 0}), parent});
        };
        return WsSheetPage{title, {300, 120}, fill, [&, index] {
                               typed[index] = ws_window_text(edits[index]);
                           }};
    };
    meanwhile([&] {
        press(VK_TAB);
        type(u"first");
        save_picture("sheet", ws_window_rect(ws_active_window()));
        press(VK_TAB, SHIFT);
        press(VK_RIGHT);
        // Both labels have N as their mnemonic. On the second page the key must reach "Number" and
        // pass over the hidden "Name".
        press('N', ALT);
        type(u"second");
        press(VK_RETURN);
    });
    EXPECT_TRUE(
        KXPropertySheet(0, u"Properties", {page(0, u"One", u"&Name:"), page(1, u"Two", u"&Number:")}));
    EXPECT_EQ(typed[0], u"first");
    EXPECT_EQ(typed[1], u"second");
}

} // namespace
