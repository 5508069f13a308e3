// A disk that is full at any one moment: every way in which scripts write whole files leaves the old one or
// the new one, and the script hears which.
#include "os/os_file.h"
#include "support/script_caller.h"
#include "support/working_folder.h"

#include <gtest/gtest.h>

#include <cerrno>
#include <fcntl.h>
#include <fstream>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <unistd.h>

namespace {

std::optional<int> steps_left; // until the disk is full; none when it never will be
bool was_full;

// What isn't a file knows no full disk.
bool is_full(int file = -1) {
    struct stat status;
    // A descriptor that fstat rejects goes through as well, so that the real call reports its own
    // error.
    if (!steps_left || (file >= 0 && (fstat(file, &status) != 0 || !S_ISREG(status.st_mode))))
        return false;
    // With 2 steps left two calls succeed, and the third and all later ones fail until the count
    // is set anew.
    if (*steps_left > 0) {
        --*steps_left;
        return false;
    }
    was_full = true;
    errno = ENOSPC;
    return true;
}

} // namespace

// The program's own functions come before those of the C library.
#define FAILING(name, parameters, ...)                                                                       \
    int name parameters {                                                                                    \
        return is_full() ? -1 : static_cast<int>(syscall(__VA_ARGS__));                                      \
    }
extern "C" {
// It goes straight to the kernel, because calling the library's `write` would lead back here.
ssize_t write(int file, const void* bytes, size_t count) {
    return is_full(file) ? -1 : syscall(SYS_write, file, bytes, count);
}
ssize_t pwrite(int file, const void* bytes, size_t count, off_t offset) {
    return is_full(file) ? -1 : syscall(SYS_pwrite64, file, bytes, count, offset);
}
// These count as steps whatever they are called for, as they pass no descriptor to is_full.
// `rename` is made from renameat, with both paths taken from the working folder.
FAILING(fsync, (int file), SYS_fsync, file)
FAILING(fdatasync, (int file), SYS_fdatasync, file)
FAILING(ftruncate, (int file, off_t size) noexcept, SYS_ftruncate, file, size)
FAILING(rename, (const char* from, const char* to) noexcept, SYS_renameat, AT_FDCWD, from, AT_FDCWD, to)
FAILING(linkat, (int from_folder, const char* from, int to_folder, const char* to, int flags) noexcept,
        SYS_linkat, from_folder, from, to_folder, to, flags)
}

namespace {

class FullDisk : public ScriptCaller {
protected:
    using Files = std::map<std::string, std::string>;

    // The paths are keys and the contents values, so a comparison also finds a temporary file that
    // was left behind. Empty folders don't count.
    static Files files() {
        Files found;
        for (const auto& entry : std::filesystem::recursive_directory_iterator(".")) {
            if (entry.is_regular_file()) {
                OsFile file;
                EXPECT_TRUE(file.open(entry.path(), OS_READ) == OsError::None &&
                            file.read(found[entry.path()]));
            }
        }
        return found;
    }

private:
    WorkingFolder folder_;
};

struct Kind {
    const char* name;
    const char* script; // It writes the text `version`, and gives 1 when that has worked.
};

// The scripts have different ideas of success, so each turns its own into 1; Open and Close of a
// storage, for instance, give 0. For "copy" the version is also the name of the file to copy.
constexpr Kind KINDS[] = {
    {"copy", "return FileCopy(version, 'copy', true)"},
    {"settings", "return RegistrySet('Mail\\Disk', 'name', version)"},
    {"profile", "return SetProfileString('a.ini', 'section', 'key', version)"},
    {"rows", "datastore d\nd = create datastore\nd.Create('rowboard 1~nfield n string')\n"
             "d.ImportString(version)\nreturn d.SaveAs('rows', csv!, false)"},
    {"rich text", "w_text w\ninteger result\nOpen(w)\nw.rte.ReplaceText(version)\n"
                  "result = w.rte.SaveDocument('a.rtf')\nClose(w)\nreturn result"},
    {"pdf", "long job\njob = PrintOpen('page')\nPrint(job, version)\nreturn PrintClose(job)"},
    {"storage", "olestorage s\nolestream data\ns = create olestorage\ndata = create olestream\n"
                "if s.Open('a.ole') <> 0 then return -1\ndata.Open(s, 'data')\ndata.Write(version)\n"
                "data.Close()\nif s.Close() <> 0 then return -1\nreturn 1"},
    {"trace", "if TraceOpen('trace', timernone!) <> success! then return -1\nTraceBegin(version)\n"
              "if TraceClose() <> success! then return -1\nreturn 1"},
    {"mail",
     "mailsession m\nmailmessage letter\nm = create mailsession\nm.MailLogon()\nletter.subject = version\n"
     "if m.MailSaveMessage('', letter) <> mailreturnsuccess! then return -1\nreturn 1"},
};

TEST_F(FullDisk, LeavesTheOldFileOrTheNewOne) {
    std::vector<std::string> scripts;
    for (const Kind& kind : KINDS) {
        // Kind n gets script 2n for the old version and 2n + 1 for the new one, so "rows", kind 3,
        // has scripts 6 and 7. The script that prepares the folders comes last.
        for (const char* version : {"one", "two"})
            scripts.push_back("string version = '" + std::string(version) + "'\n" + kind.script);
    }
    scripts.push_back("CreateDirectory('box')\nCreateDirectory('box/new')\nCreateDirectory('box/cur')\n"
                      "CreateDirectory('box/tmp')\nRegistrySet('Mail\\Default', 'Maildir', 'box')");
    compile_scripts(scripts, {{u"w_text.win", "global type w_text from window\nend type\n"
                                              "type rte from richtextedit within w_text\nend type\n"}});
    call_once(scripts.size() - 1);
    // These are the sources for "copy", each with its own name as its text.
    std::ofstream("one") << "one";
    std::ofstream("two") << "two";
    std::ofstream("a.ini").flush();

    for (size_t index = 0; index < std::size(KINDS); ++index) {
        SCOPED_TRACE(KINDS[index].name);
        int steps = 0;
        do {
            // The disk has room again here, so every round starts from a complete old version.
            ASSERT_EQ(call_once(2 * index), "1");
            const Files old = files();
            was_full = false;
            // The first round fails at once and each further round gets one step more, until the
            // script gets through without meeting a full disk.
            steps_left = steps++;
            const std::string result = call_once(2 * index + 1);
            // The limit ends before anything is checked, as the checks may write too.
            steps_left.reset();
            EXPECT_EQ(result == "1", !was_full) << "step " << steps;
            // After a failure not a byte may differ and no file may be new. After a success
            // something must have changed.
            EXPECT_EQ(files() == old, was_full) << "step " << steps;
        } while (was_full);
        // A script that needs n steps ends with `steps` at n + 1. At least two are needed, which
        // shows that the functions above were really the ones called.
        EXPECT_GT(steps, 2);
    }
}

} // namespace
