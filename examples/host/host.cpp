// A program with a window of its own, in which it shows one of an application. docs/extensions.md tells how
// to build it.
#include <kxhosts.h>

#include <cstdio>

int main() {
    constexpr uint32_t VISIBLE = 0x10000000, TITLE_AND_FRAME = 0x00CF0000;
    constexpr int32_t WIDTH = 320, HEIGHT = 200;
    KXW_RegisterClass(u"Host", KXW_DefaultProc);
    const kxWindow window =
        KXW_CreateWindow(u"Host", 0, u"Host", VISIBLE | TITLE_AND_FRAME, 100, 100, WIDTH, HEIGHT, 0);

    const char16_t* const libraries[] = {u"./pages"}; // This is what kxbuild has made.
    FN_PLUGIN_SETTINGS settings;
    settings.application = u"pages";
    settings.libraries = libraries;
    settings.library_count = 1;
    settings.parent = settings.open_in = window;
    settings.width = WIDTH;
    settings.height = HEIGHT;
    settings.class_name = u"w_page";

    FN_PLUGIN plugin;
    const FN_PLUGIN_STATUS status = FN_PluginStart(&settings, &plugin);
    if (status == FN_PLUGIN_STARTED)
        FN_PluginPollLoop(plugin.session); // It ends when the page has closed itself.
    if (plugin.session)
        FN_PluginStop(&plugin);
    std::printf(status == FN_PLUGIN_STARTED ? "The page is closed.\n" : "The page can't be shown: %d\n",
                status);
    return status;
}
