// A desktop of a test's own: an X server that draws into memory, on which other programs type, click, copy
// and paste as a user would. `DISPLAY` names it while the object lives. It has no window manager until one is
// started.
#pragma once

#include "support/eventually.h"
#include "ws/draw/ws_surface.h"

#include <gtest/gtest.h>

#include <csignal>
#include <fcntl.h>
#include <filesystem>
#include <fstream>
#include <sys/prctl.h>
#include <sys/wait.h>
#include <thread>

class VirtualDesktop {
public:
    static constexpr WsSize SIZE = {1024, 768};

    explicit VirtualDesktop(int depth = 24) {
        char name[] = "/tmp/kxdesktopXXXXXX";
        folder = mkdtemp(name);
        setenv("DISPLAY", (":" + start_server(depth)).c_str(), true);
        setenv("LC_ALL", "C.UTF-8", true);
        setenv("XMODIFIERS", "@im=none", true);
        // A tool that must first put a character on some key takes it off again before a busy program has
        // looked.
        shell("xkbcomp -w 0 - $DISPLAY", R"(xkb_keymap {
            xkb_keycodes { include "evdev" }; xkb_types { include "complete" }; xkb_compat { include "complete" };
            xkb_symbols { include "pc+us"
                key <FK13> { [ eacute ] }; key <FK14> { [ U6F22 ] }; key <FK15> { [ dead_circumflex ] }; }; };)");
    }
    VirtualDesktop(const VirtualDesktop&) = delete;
    ~VirtualDesktop() {
        end_server();
        setenv("DISPLAY", "", true);
        std::filesystem::remove_all(folder);
    }

    void start_manager() {
        constexpr char OWN_SETTINGS[] = R"(<openbox_config xmlns="http://openbox.org/3.4/rc"/>)";
        std::ofstream(folder / "manager.xml") << OWN_SETTINGS;
        shell("openbox --sm-disable --config-file manager.xml >/dev/null 2>&1 &");
        EXPECT_TRUE(eventually([&] { return succeeds("wmctrl -m"); })) << "openbox didn't start";
    }

    // The programs on it lose their display.
    void end_server() {
        if (server <= 0)
            return;
        kill(server, SIGTERM);
        waitpid(std::exchange(server, 0), nullptr, 0);
        setenv("DISPLAY", ":99999", true); // Another test's server may take the old number.
    }

    // --- The user ------------------------------------------------------------------------------------------
    // Each returns when the server has the input, which may be before the program has.

    void move_to(WsPoint point) { shell("xdotool mousemove " + numbers(point.x, point.y)); }
    void click(WsPoint point, int button = 1) {
        shell("xdotool mousemove " + numbers(point.x, point.y) + " click --delay 0 " +
              std::to_string(button));
    }
    void press(const std::string& keys) { shell("xdotool key " + keys); }        // as in "alt+f Down Return"
    void type(const std::string& text) { shell("xdotool type --file -", text); } // ASCII, "é" and "漢"

    // Runs one of xdotool's commands, such as "windowfocus", on the window with that title. The search fails
    // whenever any window vanishes meanwhile.
    void with_window(const std::string& title, const std::string& command) {
        EXPECT_TRUE(eventually([&] {
            return succeeds("xdotool search --onlyvisible --name '^" + title + "$' " + command);
        })) << title;
    }

    // --- Another program's clipboard
    // -------------------------------------------------------------------------

    void copy(const std::string& text) {
        shell("xclip -selection clipboard", text);
        EXPECT_TRUE(eventually([&] { return paste() == text; }));
    }
    std::string paste() { return succeeds("xclip -o -selection clipboard") ? read("output") : ""; }

    // --- The screen ----------------------------------------------------------------------------------------

    // The server keeps its pixels at the end of a file.
    WsSurface screen() const {
        WsSurface pixels(SIZE);
        read_screen(pixels.pixels());
        for (WsPixel& pixel : pixels.pixels())
            pixel |= WS_BLACK_PIXEL;
        return pixels;
    }
    WsColor color_at(WsPoint point) const { return screen().color_at(point); }
    uint16_t bits_at(WsPoint point) const { // on a screen with a depth of 16
        std::vector<uint16_t> pixels(size_t(SIZE.width) * SIZE.height);
        read_screen(std::span(pixels));
        return pixels[size_t(point.y) * SIZE.width + point.x];
    }

    // Runs a command that must succeed, and gives what it has printed.
    std::string shell(const std::string& command, const std::string& input = "") {
        EXPECT_TRUE(succeeds(command, input)) << command << "\n" << read("errors");
        return read("output");
    }

private:
    static std::string numbers(int32_t x, int32_t y) { return std::to_string(x) + " " + std::to_string(y); }

    template <class Pixel>
    void read_screen(std::span<Pixel> pixels) const {
        const std::streamoff length = pixels.size_bytes();
        std::ifstream file(folder / "Xvfb_screen0");
        file.seekg(-length, std::ios::end).read(reinterpret_cast<char*>(pixels.data()), length);
    }

    // Gives the display's number, which the server writes when it is ready. It dies with the test.
    std::string start_server(int depth) {
        const std::string screen =
            std::to_string(SIZE.width) + "x" + std::to_string(SIZE.height) + "x" + std::to_string(depth);
        int ends[2];
        EXPECT_EQ(pipe2(ends, O_CLOEXEC), 0);
        server = fork();
        if (server == 0) {
            prctl(PR_SET_PDEATHSIG, SIGTERM);
            dup2(ends[1], STDOUT_FILENO);
            dup2(open("/dev/null", O_WRONLY), STDERR_FILENO);
            // Keys don't repeat, since a busy test holds them for long.
            execlp("Xvfb", "Xvfb", "-displayfd", "1", "-screen", "0", screen.c_str(), "-fbdir",
                   folder.c_str(), "-noreset", "-nocursor", "-nolisten", "tcp", "-extension", "GLX", "-r",
                   nullptr);
            _exit(EXIT_FAILURE);
        }
        close(ends[1]);
        std::string number;
        for (char digit; ::read(ends[0], &digit, 1) == 1 && digit != '\n';)
            number += digit;
        close(ends[0]);
        EXPECT_NE(number, "") << "Xvfb didn't start";
        return number;
    }

    bool succeeds(const std::string& command, const std::string& input = "") {
        std::ofstream(folder / "input") << input;
        return std::system(
                   ("cd " + folder.string() + " && (" + command + ") <input >output 2>errors").c_str()) == 0;
    }

    std::string read(const char* file) const {
        return (std::stringstream() << std::ifstream(folder / file).rdbuf()).str();
    }

    std::filesystem::path folder;
    pid_t server = 0;
};
