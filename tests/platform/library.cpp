/*
 * Tests the library file through its public functions, and puts its own pwrite, pread and
 * fdatasync in place of the C library's, so that these calls go through the global `disk`. With it
 * a test can kill a process at a chosen write or sync, record what is written between syncs, or
 * let other writers in before a read. The fixture gives each test an empty folder and a reset
 * `disk`. Its helpers that take no handle open the library at path_ anew for each call, so a test
 * turns to another file by changing path_. The tests for crashes and damage put changed images of
 * the file in its place and load from them.
 */
#include "shr/files/shr_build.h"
#include "shr/files/shr_library.h"
#include "shr/text/shr_text.h"

#include <algorithm>
#include <cstring>
#include <fcntl.h>
#include <filesystem>
#include <fstream>
#include <functional>
#include <gtest/gtest.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <sys/wait.h>
#include <unistd.h>
#include <vector>

namespace fs = std::filesystem;

namespace {

// Sees every access of this program to its files. It can keep a record of writes and syncs, and can kill the
// process in the middle of one.
struct Disk {
    // Offsets count from the start of the file, as pwrite gets them, so a step can be applied to
    // an image of the whole file. A sync has neither offset nor bytes.
    struct Step {
        bool sync;
        uint64_t offset;
        std::string bytes;
    };

    // Writes and syncs are counted together from 0, reads are not. With -1 no step ever matches.
    int kill_at = -1; // number of the step
    bool recording = false;
    int steps = 0;
    std::vector<Step> record;
    std::function<void()> before_read;
};
Disk disk;

} // namespace

// The program's own definition goes before the C library's. It has to write through syscall(),
// since a call of pwrite would end up here again.
extern "C" ssize_t pwrite(int file, const void* bytes, size_t size, off_t offset) {
    const bool last = disk.steps++ == disk.kill_at;
    if (disk.recording) {
        disk.record.push_back(
            {false, static_cast<uint64_t>(offset), {static_cast<const char*>(bytes), size}});
    }
    // The fatal step writes only the first half, 2048 bytes of 4096 for instance, so that the next
    // reader meets a torn write and not just a missing one.
    const ssize_t done = syscall(SYS_pwrite64, file, bytes, last ? size / 2 : size, offset);
    // SIGKILL can't be caught, so no destructor or exit handler tidies up after the writer.
    if (last) {
        kill(getpid(), SIGKILL);
    }
    return done;
}

extern "C" ssize_t pread(int file, void* bytes, size_t size, off_t offset) {
    if (disk.before_read) {
        disk.before_read();
    }
    return syscall(SYS_pread64, file, bytes, size, offset);
}

// A sync counts as a step like a write, and the process dies before it. Nothing is really synced:
// other processes see written bytes at once anyway, and a power cut is only played through on
// images made from the record.
extern "C" int fdatasync(int file) {
    if (disk.steps++ == disk.kill_at) {
        kill(getpid(), SIGKILL);
    }
    if (disk.recording) {
        disk.record.push_back({true, 0, {}});
    }
    return file < 0 ? -1 : 0; // no test lives to see the difference
}

namespace {

class Library : public testing::Test {
protected:
    Library() {
        // A test that an ASSERT ended early may have left a hook or a count here, and the hook
        // would refer to variables that are gone.
        disk = {};
        // The process number keeps test programs that run at the same time apart. Tests within one
        // program share the name, so each has to remove the folder at its end.
        folder_ = fs::temp_directory_path() / ("kxl-test-" + std::to_string(getpid()));
        fs::create_directory(folder_);
        path_ = folder_ / "Objects.kxl";
    }
    ~Library() override { fs::remove_all(folder_); }

    std::u16string path() const { return path_.u16string(); }

    static std::string read_file(const fs::path& path) {
        std::ifstream in(path, std::ios::binary);
        return {std::istreambuf_iterator<char>(in), {}};
    }

    static void write_file(const fs::path& path, const std::string& bytes) {
        fs::remove(path); // quicker than to cut and fill it
        std::ofstream(path, std::ios::binary) << bytes;
    }

    // Returns the first error, or what closing the entry says: only then is it known whether the
    // entry was saved. Without a comment the entry has an empty one, even if it replaces an entry
    // that had one.
    int32_t save(const char16_t* name, const std::string& bytes, const char16_t* comment = nullptr) {
        ShrLibrary* library = shr_lib_open(path().c_str(), ShrLibMode::Update);
        if (!library) {
            return SHR_LIB_NO_LIBRARY;
        }
        int32_t result = shr_lib_open_entry(library, name, ShrLibMode::Update, comment);
        if (result == 0) {
            EXPECT_EQ(shr_lib_write(library, bytes.data(), bytes.size()), bytes.size());
            result = shr_lib_close_entry(library);
        }
        shr_lib_close(library);
        return result;
    }

    // The entry's bytes; in words, why there are none.
    static std::string load(ShrLibrary* library, const char16_t* name) {
        if (!library) {
            return "no library";
        }
        const int32_t result = shr_lib_open_entry(library, name, ShrLibMode::Read, nullptr);
        if (result != 0) {
            return "error " + std::to_string(result);
        }
        ShrLibEntry entry;
        EXPECT_EQ(shr_lib_entry_info(library, name, &entry), 0);
        // Room for one byte more than the stated size, so that a read that delivers too much fails
        // the comparison below instead of being cut to fit.
        std::string bytes(entry.size + 1, '\0');
        bytes.resize(shr_lib_read(library, bytes.data(), bytes.size()));
        EXPECT_EQ(bytes.size(), entry.size);
        EXPECT_EQ(shr_lib_close_entry(library), 0);
        return bytes;
    }

    std::string load(const char16_t* name) const {
        ShrLibrary* library = shr_lib_open(path().c_str(), ShrLibMode::Read);
        std::string bytes = load(library, name);
        if (library) {
            shr_lib_close(library);
        }
        return bytes;
    }

    // Names, each with its comment, as enumerated.
    std::string list(const char16_t* pattern) const {
        std::string names;
        ShrLibrary* library = shr_lib_open(path().c_str(), ShrLibMode::Read);
        // Without captures the lambda can serve as a plain function pointer, so the string has to
        // travel through `data`.
        const auto add = [](const ShrLibEntry& entry, void* data) {
            *static_cast<std::string*>(data) +=
                shr_to_utf8(entry.name) + "(" + shr_to_utf8(entry.comment) + ") ";
            return true;
        };
        EXPECT_EQ(shr_lib_enumerate(library, pattern, add, &names), 0);
        shr_lib_close(library);
        return names;
    }

    // Runs `work` in another process, killed at each write or sync in turn, and `check` after each time, on
    // what was there before.
    void kill_at_each_step(const std::function<void()>& work, const std::function<void()>& check) {
        // A missing file and an empty one both give an empty string here, and for both no file is
        // put back later.
        const std::string before = fs::exists(path_) ? read_file(path_) : "";
        // Each round lets the child get one step further. The loop ends when a child comes through
        // alive, so `step` is then the number of steps that `work` takes.
        for (int step = 0;; ++step) {
            const pid_t child = fork();
            if (child == 0) {
                // The child inherits the parent's count and hooks. Unless the count starts from 0
                // again, it would die at the wrong step or not at all.
                disk = {};
                disk.kill_at = step;
                work();
                // A normal return or exit would run on into the test program's own end, and could
                // delete the folder that the parent still uses.
                _exit(0);
            }
            int status = 0;
            waitpid(child, &status, 0);
            if (WIFEXITED(status)) {
                // With fewer than four steps `work` has failed early or has gone past the
                // functions above, and the checks would have shown little.
                EXPECT_GT(step, 3);
                return;
            }
            SCOPED_TRACE("killed at step " + std::to_string(step));
            check();
            // `check` may save entries itself, so the file is put back for every round. After the
            // last round it stays as the finished `work` left it.
            fs::remove(path_);
            if (!before.empty()) {
                write_file(path_, before);
            }
        }
    }

    fs::path folder_;
    fs::path path_;
};

TEST_F(Library, KeepsEntriesByNameWithoutCase) {
    ASSERT_EQ(shr_lib_create(path().c_str(), u"見本"), 0);
    EXPECT_EQ(shr_lib_create(path().c_str(), nullptr), SHR_LIB_EXISTS);
    EXPECT_EQ(save(u"w_main.win", "window", u"the first"), 0);
    EXPECT_EQ(save(u"M_Main.men", "", u"an empty menu"), 0);
    // Replaces the entry that was saved in small letters. The list below shows the new spelling,
    // and the comment "the first" is gone.
    EXPECT_EQ(save(u"W_MAIN.WIN", "new window"), 0);
    EXPECT_EQ(load(u"w_Main.win"), "new window");
    EXPECT_EQ(load(u"m_main.men"), "");
    EXPECT_EQ(load(u"missing"), "error -12");
    EXPECT_EQ(list(u".*"), "M_Main.men(an empty menu) W_MAIN.WIN() ");
    // Patterns ignore case as well: ".win" finds "W_MAIN.WIN".
    EXPECT_EQ(list(u".+\\.win$"), "W_MAIN.WIN() ");
    // A handle for reading refuses changes, to a name that doesn't exist as well as to one that
    // does.
    ShrLibrary* reader = shr_lib_open(path().c_str(), ShrLibMode::Read);
    EXPECT_EQ(shr_lib_open_entry(reader, u"x", ShrLibMode::Update, nullptr), SHR_LIB_FAILED);
    EXPECT_EQ(shr_lib_delete_entry(reader, u"m_main.men"), SHR_LIB_FAILED);
    shr_lib_close(reader);

    // Another spelling of the path means the same file.
    std::u16string other = folder_.u16string() + u"\\objects.KXL";
    EXPECT_EQ(shr_lib_create(other.c_str(), nullptr), SHR_LIB_EXISTS);
    ShrLibrary* library = shr_lib_open(other.c_str(), ShrLibMode::ReadWrite);
    ASSERT_TRUE(library);
    EXPECT_EQ(shr_lib_comment(library), u"見本");
    // A handle holds one entry open at a time, so the next call fails although w_main.win exists.
    // Abandoning drops the nine bytes written: there is nothing left to close, and the entry keeps
    // its old, empty content.
    EXPECT_EQ(shr_lib_open_entry(library, u"m_main.men", ShrLibMode::Update, nullptr), 0);
    EXPECT_EQ(shr_lib_open_entry(library, u"w_main.win", ShrLibMode::Read, nullptr), SHR_LIB_FAILED);
    EXPECT_EQ(shr_lib_write(library, "abandoned", 9), 9u);
    shr_lib_abandon_entry(library);
    EXPECT_EQ(shr_lib_close_entry(library), SHR_LIB_FAILED);
    EXPECT_EQ(load(library, u"m_main.men"), "");
    EXPECT_EQ(shr_lib_delete_entry(library, u"M_MAIN.MEN"), 0);
    EXPECT_EQ(shr_lib_delete_entry(library, u"M_MAIN.MEN"), SHR_LIB_NO_ENTRY);
    shr_lib_close(library);
    EXPECT_EQ(list(u".*"), "W_MAIN.WIN() ");

    EXPECT_EQ(shr_lib_delete_file(other.c_str()), 0);
    EXPECT_EQ(shr_lib_delete_file(other.c_str()), SHR_LIB_NO_LIBRARY);
    // Deleted under the other spelling, the file is gone under this one too.
    EXPECT_FALSE(shr_lib_open(path().c_str(), ShrLibMode::Read));
}

TEST_F(Library, CopiesAndMovesWithTimeAndComment) {
    const std::u16string other = (folder_ / "other.kxl").u16string();
    ASSERT_EQ(shr_lib_create(path().c_str(), nullptr), 0);
    ASSERT_EQ(shr_lib_create(other.c_str(), nullptr), 0);
    ASSERT_EQ(save(u"a.fun", "function", u"why"), 0);
    EXPECT_EQ(shr_lib_copy_entry(u"a.fun", path().c_str(), other.c_str()), 0);
    EXPECT_EQ(shr_lib_copy_entry(u"b.fun", path().c_str(), other.c_str()), SHR_LIB_NO_ENTRY);
    EXPECT_EQ(shr_lib_copy_entry(u"a.fun", path().c_str(), u"/missing.kxl"), SHR_LIB_NO_LIBRARY);
    // Source and target are the same file. A move that simply copied and then deleted would lose
    // the entry here.
    EXPECT_EQ(shr_lib_move_entry(u"a.fun", path().c_str(), path().c_str()), 0);
    EXPECT_EQ(list(u".*"), "a.fun(why) ");
    EXPECT_EQ(shr_lib_move_entry(u"a.fun", path().c_str(), other.c_str()), 0);
    EXPECT_EQ(list(u".*"), "");
    // From here on load() and list() look into the target.
    path_ = other;
    EXPECT_EQ(load(u"a.fun"), "function");
    EXPECT_EQ(list(u".*"), "a.fun(why) ");
}

TEST_F(Library, StandsAtTheEndOfAProgram) {
    const std::string program(5000, 'p');
    write_file(path_, program);
    EXPECT_FALSE(shr_lib_open(path().c_str(), ShrLibMode::Read));
    EXPECT_EQ(shr_lib_append(path().c_str(), nullptr), 0);
    EXPECT_EQ(shr_lib_append(path().c_str(), nullptr), SHR_LIB_EXISTS);
    // The entry grows from 0 to 57000 bytes, so each save needs more room than the one before, and
    // none may touch the 5000 bytes in front.
    for (int i = 0; i < 20; ++i) {
        EXPECT_EQ(save(u"ob.exe", std::string(3000 * i, 'x')), 0);
    }
    EXPECT_EQ(load(u"ob.exe"), std::string(3000 * 19, 'x'));
    EXPECT_EQ(read_file(path_).substr(0, program.size()), program);

    // The library's offsets are its own: it can be cut off and put behind anything else.
    write_file(path_, "#!/bin/sh\n" + read_file(path_).substr(8192));
    // The library stood at 8192, which is 5000 rounded up to whole pages of 4096. Now it begins at
    // byte 10, right after the script's line, so it must be found and written at a place that is
    // no multiple of a page.
    EXPECT_EQ(save(u"more", std::string(100000, 'm')), 0);
    EXPECT_EQ(load(u"ob.exe"), std::string(3000 * 19, 'x'));
    EXPECT_EQ(load(u"more"), std::string(100000, 'm'));
}

TEST_F(Library, ADraftIsALibraryOnlyForItsMakerUntilItIsComplete) {
    ShrDraft draft(path().c_str());
    // The helpers now work on the draft, while `real` keeps the place where the finished library
    // is to stand.
    const fs::path real = std::exchange(path_, draft.path());
    ASSERT_EQ(shr_lib_create(draft.path(), u"made"), 0);
    for (const char* bytes : {"one", "another one"}) {
        EXPECT_EQ(save(u"b", bytes), 0);
    }
    EXPECT_EQ(save(u"A", "first"), 0);
    EXPECT_EQ(save(u"c", "gone"), 0);
    ShrLibrary* library = shr_lib_open(draft.path(), ShrLibMode::Update);
    EXPECT_EQ(shr_lib_delete_entry(library, u"C"), 0);
    std::vector<std::u16string> names;
    // The search ignores case but gives the name as it was saved.
    EXPECT_EQ(shr_lib_find_names(library, u"a", &names), 0);
    EXPECT_EQ(names, std::vector<std::u16string>{u"A"});
    shr_lib_close(library);
    EXPECT_EQ(load(u"B"), "another one");
    // Even a copy of all the draft's bytes at the real place doesn't pass for a library, so a
    // build that breaks off leaves nothing that looks finished. complete() then replaces this
    // copy.
    write_file(real, read_file(path_));
    EXPECT_FALSE(shr_lib_exists(real.u16string().c_str()));

    EXPECT_TRUE(draft.complete());
    path_ = real;
    EXPECT_EQ(list(u""), "A() b() ");
    EXPECT_EQ(load(u"b"), "another one");
    EXPECT_EQ(save(u"d", "later"), 0);
    EXPECT_EQ(list(u""), "A() b() d() ");
}

// As /dev/null, which all others need. A link just goes, and what it led to stays.
TEST_F(Library, ADraftTakesNoPlaceOfAPipe) {
    const fs::path pipe = folder_ / "pipe", link = folder_ / "link", file = folder_ / "file";
    ASSERT_EQ(mkfifo(pipe.c_str(), 0600), 0);
    write_file(file, "old");
    fs::create_symlink(file, link);
    // The draft is destroyed on return, so whatever it leaves behind is there to be counted at the
    // end.
    const auto make = [](const fs::path& place) {
        ShrDraft draft(place.u16string().c_str());
        EXPECT_EQ(shr_lib_create(draft.path(), nullptr), 0);
        return draft.complete();
    };
    EXPECT_FALSE(make(pipe));
    EXPECT_TRUE(fs::is_fifo(pipe));
    EXPECT_TRUE(make(link));
    EXPECT_TRUE(shr_lib_exists(link.u16string().c_str()));
    EXPECT_EQ(read_file(file), "old");
    // Only the pipe, the link and the file: neither draft left a file of its own, not even the one
    // that couldn't be completed.
    EXPECT_EQ(std::distance(fs::directory_iterator(folder_), {}), 3);
}

// In a container each build has the same process number, also after one that was killed.
TEST_F(Library, ADraftIsMadeAnewWhereAnotherWasLeft) {
    // This draft lives only for the one statement. It is made just to learn its name, which ends
    // in a hyphen, a number and ".new".
    const std::string last = fs::path(ShrDraft(path().c_str()).path());
    const size_t number = last.rfind('-') + 1;
    // If the name ended in "-5.new", stoi reads 5 and stops at the dot, and "-6.new" is filled
    // with rubbish, as the name to be expected for the next draft.
    write_file(last.substr(0, number) + std::to_string(std::stoi(last.substr(number)) + 1) + ".new", "half");
    ShrDraft draft(path().c_str());
    EXPECT_EQ(shr_lib_create(draft.path(), nullptr), 0);
    EXPECT_TRUE(draft.complete());
    // Only the finished library is left; the old file of that name hasn't stayed beside it.
    EXPECT_EQ(std::distance(fs::directory_iterator(folder_), {}), 1);
}

TEST_F(Library, AKilledWriterLeavesTheOldOrTheNewEntry) {
    ASSERT_EQ(shr_lib_create(path().c_str(), nullptr), 0);
    const std::string old(500, 'o');
    ASSERT_EQ(save(u"bystander", "untouched"), 0);
    for (const size_t size : {400, 100000}) { // into free space, and into a growing file
        // Needed in each round, since kill_at_each_step() leaves the fresh entry of the round
        // before.
        ASSERT_EQ(save(u"entry", old), 0);
        const std::string fresh(size, 'f');
        kill_at_each_step([&] { save(u"entry", fresh); },
                          [&] {
                              const std::string found = load(u"entry");
                              // If nothing can be loaded, `found` holds an error in words, which
                              // equals neither.
                              EXPECT_TRUE(found == old || found == fresh) << found.substr(0, 20);
                              EXPECT_EQ(load(u"bystander"), "untouched");
                              // Whatever the dead writer left, the next one must get through, and
                              // without harm to the entry beside it.
                              EXPECT_EQ(save(u"entry", "after"), 0);
                              EXPECT_EQ(load(u"entry"), "after");
                              EXPECT_EQ(load(u"bystander"), "untouched");
                          });
    }
}

TEST_F(Library, AKilledCreatorLeavesNoneOrAnEmptyLibrary) {
    // The check meets a missing file, a part of one or a whole library. Creating it again may make
    // it or find it there, but either way it must then open and be empty.
    kill_at_each_step([&] { std::ignore = shr_lib_create(path().c_str(), u"new"); },
                      [&] {
                          const int32_t again = shr_lib_create(path().c_str(), u"new");
                          EXPECT_TRUE(again == 0 || again == SHR_LIB_EXISTS);
                          EXPECT_EQ(list(u".*"), "");
                      });
    // Takes the place of the library that the last child finished. This time the bytes in front
    // have to survive each kill too.
    write_file(path_, "program");
    kill_at_each_step([&] { std::ignore = shr_lib_append(path().c_str(), u"new"); },
                      [&] {
                          const int32_t again = shr_lib_append(path().c_str(), u"new");
                          EXPECT_TRUE(again == 0 || again == SHR_LIB_EXISTS);
                          EXPECT_EQ(list(u".*"), "");
                          EXPECT_EQ(read_file(path_).substr(0, 7), "program");
                      });
}

// Between two syncs the system may write in any order. Whatever part of that is lost, the entry is as it was
// saved last, or as it was being saved; also when each writer is killed just before its last sync.
TEST_F(Library, APowerCutLeavesTheOldOrTheNewEntry) {
    ASSERT_EQ(shr_lib_create(path().c_str(), nullptr), 0);
    ASSERT_EQ(save(u"entry", "0"), 0);
    const std::string start = read_file(path_);
    std::vector<Disk::Step> steps, unsynced;
    for (int version = 1; version < 8; ++version) {
        disk.recording = true;
        // The first character tells the version, which stays a single digit up to 7. The lengths
        // go up and down, from 983 bytes for version 6 to 4986 for version 5.
        ASSERT_EQ(save(u"entry", std::to_string(version) + std::string(version * 997 % 5000, 'x')), 0);
        disk.recording = false;
        steps.insert(steps.end(), disk.record.begin(), disk.record.end());
        // Leaves out the sync that ends the save. Its last writes then fall into one group with
        // the first writes of the next save, and may reach the disk in any order with them.
        unsynced.insert(unsynced.end(), disk.record.begin(), disk.record.end() - 1);
        disk.record.clear();
    }
    // The loop below steps over a sync after each group, so the list has to end with one.
    unsynced.push_back(steps.back());

    // A write beyond the end makes the image longer, filled with zeros, as it does with a file.
    const auto apply = [](std::string& image, const Disk::Step& step, size_t size) {
        image.resize(std::max(image.size(), step.offset + size));
        image.replace(step.offset, size, step.bytes, 0, size);
    };
    for (const std::vector<Disk::Step>& done : {steps, unsynced}) {
        std::string image = start;
        int version = 0; // on the disk for certain
        for (auto first = done.begin(); first != done.end();) {
            const auto sync =
                std::find_if(first, done.end(), [](const Disk::Step& step) { return step.sync; });
            // A save takes effect with its only write to the first two pages.
            const int newest =
                version + static_cast<int>(std::count_if(
                              first, sync, [](const Disk::Step& step) { return step.offset < 8192; }));
            for (auto chosen = first; chosen != sync; ++chosen) {
                // Three ways to lose part of a group: only this write arrived, only its first half
                // did, or all others did but not this one.
                std::string alone = image, torn = image, missing = image;
                apply(alone, *chosen, chosen->bytes.size());
                apply(torn, *chosen, chosen->bytes.size() / 2);
                for (auto other = first; other != sync; ++other) {
                    if (other != chosen) {
                        apply(missing, *other, other->bytes.size());
                    }
                }
                for (const std::string& left : {alone, torn, missing}) {
                    write_file(path_, left);
                    const std::string found = load(u"entry");
                    // With version 3 certain and one write to the first pages in the group, '3'
                    // and '4' pass. The words for an error begin with a letter, which lies beyond
                    // the digits and fails.
                    EXPECT_TRUE(found[0] >= '0' + version && found[0] <= '0' + newest)
                        << found.substr(0, 20) << " for " << version << " to " << newest;
                }
            }
            // The sync is passed, so the whole group is on the disk, and what it brought becomes
            // the least that the next group may show.
            for (; first != sync; ++first) {
                apply(image, *first, first->bytes.size());
            }
            ++first;
            version = newest;
        }
        // Seven saves were counted in both lists. If a save wrote to the first pages twice or not
        // at all, the bounds above would have been wrong.
        EXPECT_EQ(version, 7);
    }
}

TEST_F(Library, UsesTheSpaceOfReplacedEntriesAgain) {
    ASSERT_EQ(shr_lib_create(path().c_str(), nullptr), 0);
    const char16_t* names[] = {u"a", u"b", u"c", u"d", u"e"};
    // The sizes jump about: for i = 3 it is 1000 + 23757 % 20000 = 4757. All saves together write
    // some 11 million bytes, so the limit below can only hold if freed space is used again.
    for (int i = 0; i < 1000; ++i) {
        ASSERT_EQ(save(names[i % 5], std::string(1000 + i * 7919 % 20000, 'x')), 0);
    }
    EXPECT_LT(fs::file_size(path_), 300000u); // the entries take 100000 at most
}

// Writers in other processes, each of which saves its own entry and one that all of them share, while this
// one reads and another handle of it stays open.
TEST_F(Library, ServesManyProcessesAtOnce) {
    constexpr int WRITERS = 4, SAVES = 25;
    // The first byte is the version, and from it the whole content can be built again to compare.
    // Sizes also shrink: version 16 has 48100 bytes, version 17 only 1100.
    const auto content = [](int version) {
        return std::string(100 + version * 3000 % 50000, static_cast<char>(version));
    };
    ASSERT_EQ(shr_lib_create(path().c_str(), nullptr), 0);
    ASSERT_EQ(save(u"shared", content(1)), 0);
    // Opened before the writers start and kept to the end, so it must see what is saved after it
    // was opened.
    ShrLibrary* reader = shr_lib_open(path().c_str(), ShrLibMode::Read);
    std::vector<pid_t> writers;
    for (int writer = 0; writer < WRITERS; ++writer) {
        writers.push_back(fork());
        if (writers.back() == 0) {
            const std::u16string own = {u'w', static_cast<char16_t>(u'0' + writer)};
            bool good = true;
            for (int version = 1; version <= SAVES; ++version) {
                good &= save(own.c_str(), content(version)) == 0 && save(u"shared", content(version)) == 0;
            }
            // What the test framework notes in a child is lost to the parent, so only the exit
            // code tells of a failed save.
            _exit(good ? 0 : 1);
        }
    }
    int running = WRITERS;
    while (running > 0) {
        const std::string shared = load(reader, u"shared");
        // A mix of two versions wouldn't match. Nor would an error in words: its 'e' would be
        // taken for version 101.
        ASSERT_EQ(shared, content(shared[0]));
        for (pid_t& writer : writers) {
            int status;
            // waitpid gives 0 while the writer still runs. One that has ended is marked with 0 and
            // skipped, as its number must not be waited for twice.
            if (writer && waitpid(writer, &status, WNOHANG) == writer) {
                EXPECT_EQ(status, 0);
                writer = 0;
                --running;
            }
        }
    }
    // Each writer saves "shared" last with version 25, so whoever comes last leaves that one.
    for (const char16_t* own : {u"w0", u"w1", u"w2", u"w3", u"shared"}) {
        EXPECT_EQ(load(reader, own), content(SAVES));
    }
    shr_lib_close(reader);
}

// Whoever can read a library can lock it.
TEST_F(Library, IsReadWhileAnotherProgramHasLockedIt) {
    ASSERT_EQ(shr_lib_create(path().c_str(), nullptr), 0);
    ASSERT_EQ(save(u"entry", "content"), 0);
    const int other = open(path_.c_str(), O_RDONLY);
    // Such a lock belongs to the opened file and not to the process, so it also shuts out the
    // handles that save() opens in this same program.
    ASSERT_EQ(flock(other, LOCK_EX), 0);
    EXPECT_EQ(load(u"entry"), "content");
    EXPECT_EQ(save(u"entry", "new"), SHR_LIB_FAILED);
    // Closing the only descriptor gives the lock up.
    close(other);
    EXPECT_EQ(save(u"entry", "new"), 0);
    EXPECT_EQ(load(u"entry"), "new");
}

// Before each of his first reads, others write so much that nothing is left of what he has just found.
TEST_F(Library, AReaderWhoIsOvertakenFindsTheNewerState) {
    ASSERT_EQ(shr_lib_create(path().c_str(), nullptr), 0);
    ASSERT_EQ(save(u"entry", "0"), 0);
    for (const int overtakings : {1, 2, 3, 4, 5, 12}) {
        int versions = 0;
        std::string last;
        disk.before_read = [&] {
            // The hook is taken out while it runs, as the reads of its own saves come through
            // pread too and would start it again.
            const auto overtake = std::exchange(disk.before_read, nullptr);
            for (int i = 0; i < 4; ++i) {
                ++versions;
                last = std::string(300 + versions * 1000, static_cast<char>('a' + versions % 26));
                EXPECT_EQ(save(u"entry", last), 0);
            }
            // Four saves for each overtaking: with 3, the first three reads each find four newer
            // versions, twelve in all.
            if (versions < 4 * overtakings)
                disk.before_read = overtake;
        };
        const std::string found = load(u"entry");
        // The load may need fewer reads than there are overtakings. A hook left in place would go
        // off in the next round's reads and use variables that are gone.
        disk.before_read = nullptr;
        EXPECT_EQ(found, last) << overtakings;
    }
}

TEST_F(Library, DamageIsFoundAndHarmless) {
    ASSERT_EQ(shr_lib_create(path().c_str(), u"comment"), 0);
    ASSERT_EQ(save(u"first", "12345678901234567890", u"note"), 0);
    ASSERT_EQ(save(u"second", std::string(300, 's')), 0);
    const std::string sound = read_file(path_);
    const auto read_all = [&] {
        ShrLibrary* library = shr_lib_open(path().c_str(), ShrLibMode::ReadWrite);
        const std::string first = load(library, u"first");
        const std::string second = load(library, u"second");
        if (library) {
            std::ignore = shr_lib_enumerate(
                library, u".*", [](const ShrLibEntry&, void*) { return true; }, nullptr);
            shr_lib_close(library);
        }
        // The state before the last save may come back, but nothing that never was.
        const bool told = first == "no library" || first == "error -2";
        EXPECT_TRUE(told || first == "12345678901234567890") << first;
        // Here "error -12", a missing entry, is allowed too: the state before the last save had
        // "first" but not yet "second".
        EXPECT_TRUE(second == "no library" || second == "error -2" || second == "error -12" ||
                    second == std::string(300, 's'))
            << second;
    };
    for (size_t size = 0; size < sound.size(); size += 7) {
        SCOPED_TRACE("cut to " + std::to_string(size));
        write_file(path_, sound.substr(0, size));
        read_all();
    }
    for (size_t at = 0; at < sound.size(); ++at) {
        // Every byte that isn't zero is tried, but of the zeros only those at multiples of 101, to
        // save time.
        if (sound[at] != 0 || at % 101 == 0) {
            SCOPED_TRACE("changed at " + std::to_string(at));
            std::string damaged = sound;
            // Turns over a single bit, another one from byte to byte: at 10 it is 1 << 2, the
            // value 4.
            damaged[at] ^= static_cast<char>(1 << at % 8);
            write_file(path_, damaged);
            read_all();
        }
    }

    // Wrong numbers under right checksums, as only malice makes them. The sum is the one that the
    // documentation of the format gives.
    const auto checksum = [](const std::string& bytes, uint64_t at, uint64_t size) {
        uint64_t sum = size;
        for (uint64_t i = 0; i < size; i += 8) {
            uint64_t word = 0;
            std::memcpy(&word, bytes.data() + at + i, std::min<uint64_t>(8, size - i));
            sum = (sum ^ word) * 0x9E3779B97F4A7C15;
            sum ^= sum >> 32;
        }
        return sum;
    };
    const auto number = [&](const std::string& bytes, uint64_t at) {
        uint64_t value;
        std::memcpy(&value, bytes.data() + at, sizeof value);
        return value;
    };
    // The two root pages are at 0 and 4096, and the one with the higher number at offset 8 is the
    // current one. It holds the place, size and checksum of the directory at 16, 24 and 32, and at
    // 40 the sum of its own first 40 bytes.
    const uint64_t root = number(sound, 8) > number(sound, 4096 + 8) ? 0 : 4096;
    const uint64_t directory = number(sound, root + 16);
    const uint64_t size = number(sound, root + 24);
    // Makes sure that the layout and the sum are understood rightly here. Otherwise each forgery
    // below would be turned down for its checksum alone, and the test would show nothing.
    ASSERT_EQ(number(sound, root + 32), checksum(sound, directory, size));
    ASSERT_EQ(number(sound, root + 40), checksum(sound, root, 40));
    // Steps of two bytes hit each number that begins at an even offset, and also put wrong values
    // across the border of two.
    for (uint64_t at = 0; at + 4 <= size; at += 2) {
        for (const uint32_t wrong : {0u, 1u, 0x7FFFFFFFu, 0xFFFFFFFFu}) {
            std::string forged = sound;
            std::memcpy(forged.data() + directory + at, &wrong, sizeof wrong);
            // The order matters: the directory's sum lies within the 40 bytes that the root's sum
            // covers, so it has to be in place first.
            const uint64_t directory_sum = checksum(forged, directory, size);
            std::memcpy(forged.data() + root + 32, &directory_sum, 8);
            const uint64_t root_sum = checksum(forged, root, 40);
            std::memcpy(forged.data() + root + 40, &root_sum, 8);
            write_file(path_, forged);
            if (ShrLibrary* library = shr_lib_open(path().c_str(), ShrLibMode::Update)) {
                load(library, u"first");
                load(library, u"second");
                std::ignore = shr_lib_delete_entry(library, u"first"); // It may fail, but must not crash.
                shr_lib_close(library);
            }
        }
    }
}

} // namespace
