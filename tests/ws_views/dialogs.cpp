#include "shr/text/shr_text.h"
#include "support/working_folder.h"
#include "views_test.h"
#include "ws/dialogs/ws_choosers.h"
#include "ws/dialogs/ws_dialog_door.h"

#include <filesystem>
#include <fstream>

namespace {

namespace fs = std::filesystem;

struct Choosers : ViewsTest {
    WorkingFolder working;
    const fs::path home = fs::current_path();

    Choosers() {
        fs::create_directories("papers/old");
        for (const char* name : {"papers/a.txt", "papers/B.TXT", "papers/c.log", "papers/見積書.txt"})
            std::ofstream(name) << "text";
    }

    std::vector<std::u16string> paths(std::initializer_list<const char*> names) const {
        std::vector<std::u16string> full;
        for (const char* name : names)
            full.push_back(shr_from_utf8((home / name).native()));
        return full;
    }

    static WsWindow list() {
        const std::vector<WsWindow> controls = ws_children(ws_active_window());
        return *std::ranges::find_if(
            controls, [](WsWindow control) { return ws_is_of_class(control, WS_LIST_VIEW_CLASS); });
    }
};

TEST_F(Choosers, SeveralFilesAreOpenedFromAFilteredFolder) {
    meanwhile([&] {
        double_click(list(), rect_of(list(), LVM_GETITEMRECT, 0).center());
        click(list(), rect_of(list(), LVM_GETITEMRECT, 1).center());
        press(VK_DOWN, SHIFT);
        EXPECT_EQ(ws_send(list(), LVM_GETITEMCOUNT), 4);
        save_picture("open", ws_window_rect(ws_active_window()));
        press(VK_RETURN);
    });
    const WsChosenPaths chosen = ws_choose_files_to_open(
        {.filters = {{u"Text files", u"*.doc; *.txt"}}, .options = OFN_ALLOWMULTISELECT | OFN_FILEMUSTEXIST});
    EXPECT_EQ(chosen.paths, paths({"papers/a.txt", "papers/B.TXT"}));
    EXPECT_EQ(fs::current_path(), home / "papers");
}

TEST_F(Choosers, SavingAddsTheExtensionAndAsksBeforeReplacing) {
    WsDialogDoor boxes;
    meanwhile([&] {
        boxes.answer_next({IDNO});
        press(VK_RETURN);
        press(VK_END);
        type(u"2");
        press(VK_RETURN);
    });
    const WsChosenPaths chosen = ws_choose_file_to_save(
        {.path = u"papers\\a", .extension = u"txt", .options = OFN_OVERWRITEPROMPT | OFN_NOCHANGEDIR});
    EXPECT_EQ(chosen.paths, paths({"papers/a2.txt"}));
    EXPECT_EQ(boxes.requests().size(), 2u);
    EXPECT_EQ(fs::current_path(), home);
}

TEST_F(Choosers, ChoiceCancelAndFailureAreThreeAnswers) {
    meanwhile([&] {
        press(VK_DOWN);
        press('S', ALT);
    });
    EXPECT_EQ(ws_choose_folder(0, u"", u"papers").paths, paths({"papers/old"}));
    meanwhile([&] { press(VK_ESCAPE); });
    EXPECT_EQ(ws_choose_folder(0, u"", u"").choice, WsChoice::Cancelled);
    EXPECT_EQ(ws_choose_folder(0, u"", u"").choice, WsChoice::Failed);
}

TEST_F(Choosers, AColorIsTypedAndKept) {
    WsColor color = ws_rgb(37, 99, 235);
    WsCustomColors custom;
    custom.fill(ws_rgb(255, 255, 255));
    meanwhile([&] {
        press('R', ALT);
        type(u"120");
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
        press(VK_SPACE);
        press(VK_RETURN);
    });
    EXPECT_EQ(ws_choose_color(0, color, custom), WsChoice::Chosen);
    EXPECT_EQ(color, ws_rgb(255, 223, 191));
}

} // namespace
