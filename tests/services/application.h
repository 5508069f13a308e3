// Applications that are built from their sources and run as processes, in a working folder of the test's own.
#pragma once

#include "os/os_module.h"
#include "shr/text/shr_text.h"
#include "support/child_process.h"
#include "support/working_folder.h"

#include <gtest/gtest.h>

#include <fstream>
#include <sstream>

// A shell command, and what it writes.
class Command {
public:
    explicit Command(const std::string& line) : process_({"/bin/sh", "-c", line}) {}

    // It waits for the next line.
    std::string line() { return joined(process_.line_from("")); }

    // It waits for the end, and gives the lines with a bar between them.
    std::string rest() { return joined(process_.finish().second); }

private:
    static std::string joined(std::string lines) {
        std::erase(lines, '\r');
        if (lines.ends_with('\n'))
            lines.pop_back();
        std::ranges::replace(lines, '\n', '|');
        return lines;
    }

    ChildProcess process_;
};

class ApplicationTest : public testing::Test {
protected:
    using Sources = std::vector<std::pair<std::string, std::string>>;

    static void write(const std::filesystem::path& file, const std::string& text) {
        if (file.has_parent_path())
            std::filesystem::create_directories(file.parent_path());
        std::ofstream(file) << text;
    }

    static std::string read(const std::filesystem::path& file) {
        return (std::stringstream() << std::ifstream(file).rdbuf()).str();
    }

    // Its scripts write a line with `say`.
    static void build(const std::string& name, const std::string& open_event, Sources sources = {}) {
        sources.push_back({name + ".sra", "global type " + name +
                                              " from application\nend type\nevent open;\n" + open_event +
                                              "\nend event\n"});
        sources.push_back({"say.srf", R"(global type say from function_object
            end type
            global subroutine say (any what);
            integer file
            file = FileOpen("/dev/stdout", linemode!, write!, shared!)
            FileWrite(file, String(what))
            FileClose(file)
            end subroutine)"});
        for (const auto& [file, text] : sources)
            write(name + "_sources/" + file, text);
        const auto kxbuild = std::filesystem::path(os_program_path()).parent_path().parent_path() / "kxbuild";
        EXPECT_EQ(Command("'" + kxbuild.string() + "' " + name + "_sources").rest(), "");
    }

    // What it says, and what the sanitizers have against it.
    static std::string run(const std::string& command) {
        const std::string said = Command(command + " 2>errors").rest();
        const std::string errors = read("errors");
        const bool is_faulty = errors.find("Sanitizer") != errors.npos || errors.find("rror") != errors.npos;
        return said + (is_faulty ? errors : "");
    }

private:
    WorkingFolder folder_;
};
