// A session with a working folder, a clock that the test sets, and the means to look at activity files.
#pragma once

#include "activity/file/obactivityfile.h"
#include "activity/file/obrecorder.h"
#include "os/os_clock.h"
#include "support/script_caller.h"
#include "support/working_folder.h"

class Recorded : public ScriptCaller {
protected:
    static constexpr uint32_t SUCCESS = 1;
    static constexpr uint32_t NO_TIMER = 1;
    static constexpr uint32_t PROCESS_TIMER = 3;
    static constexpr uint64_t SECOND = os_clock_frequency(OsClock::Process);
    static constexpr OB_ACTIVITY_SIDE IN = OB_ACTIVITY_ENTRY;
    static constexpr OB_ACTIVITY_SIDE OUT = OB_ACTIVITY_EXIT;

    Recorded() {
        now = cost_of_writing = readings = 0;
        // The recorder reads the clock before it writes a record, and again afterwards.
        os_replace_clocks([] { return now += readings++ % 2 ? cost_of_writing : 0; });
    }
    ~Recorded() override { os_replace_clocks(nullptr); }

    static std::string bytes_of(const char* file) {
        return (std::stringstream() << std::ifstream(file).rdbuf()).str();
    }
    static void write(const char* file, const std::string& bytes) { std::ofstream(file) << bytes; }

    static std::string records_of(const char* name) {
        ActivityFile file;
        EXPECT_EQ(file.open(shr_from_utf8(name)), ActivityResult::success);
        return bytes_of(name).substr(0, file.header().group_table).substr(OB_ACTIVITY_HEADER_SIZE);
    }

    static inline uint64_t now;
    static inline uint64_t cost_of_writing;
    static inline uint64_t readings;
    const WorkingFolder folder;
};
