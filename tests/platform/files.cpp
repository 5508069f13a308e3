// Files and settings between processes.
#include "os/os_application.h"
#include "os/os_path.h"
#include "shr/files/shr_file.h"
#include "shr/files/shr_profile.h"
#include "shr/files/shr_settings.h"
#include "shr/files/shr_text_file.h"
#include "shr/text/shr_text.h"
#include "support/test_database.h"
#include "support/working_folder.h"

#include <gtest/gtest.h>

#include <chrono>
#include <csignal>
#include <cstring>
#include <fcntl.h>
#include <filesystem>
#include <fstream>
#include <grp.h>
#include <map>
#include <poll.h>
#include <sched.h>
#include <sys/file.h>
#include <sys/mount.h>
#include <sys/prctl.h>
#include <sys/resource.h>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <sys/wait.h>
#include <sys/xattr.h>

#ifdef __SANITIZE_ADDRESS__
// Declared by hand, as the sanitizer's runtime brings it along. It is used only by the last test,
// which is compiled under the same condition.
extern "C" size_t __sanitizer_get_current_allocated_bytes();
#endif

namespace fs = std::filesystem;

namespace {

// What happens in this process once, just before a file gets its place, and before it pauses for a lock.
std::function<void()> before_rename, before_pause;

// The hook is emptied before it is called, so one that itself comes to a rename or a pause does
// not run again. It may also set a new hook for the next time.
void run_once(std::function<void()>& hook) {
    // Calling an empty std::function throws, and out of rename, which is noexcept, that would end
    // the program.
    if (hook)
        std::exchange(hook, nullptr)();
}

} // namespace

// Being defined in the program itself, this stands in for the C library's function of that name.
// It goes to the kernel directly, since a call of rename would come back here. With AT_FDCWD on
// both sides relative names mean the same as for the usual rename.
extern "C" int rename(const char* from, const char* to) noexcept {
    run_once(before_rename);
    return static_cast<int>(syscall(SYS_renameat, AT_FDCWD, from, AT_FDCWD, to));
}

// Takes the C library's place in the same way. A test learns by it that a process is about to
// wait, and need not guess how long that takes.
extern "C" int nanosleep(const timespec* time, timespec* rest) {
    run_once(before_pause);
    return static_cast<int>(syscall(SYS_nanosleep, time, rest));
}

namespace {

// GoogleTest makes a new object for each test, so the folder is there before the test's body and
// goes after it. The tests name their files relative to the working folder and count on finding
// none of them there at first.
class Files : public testing::Test {
    WorkingFolder folder_;
};

// Runs the body in a copy of this process, with copies of its variables, hooks and open
// descriptors. What the body changes in memory is not seen here, not even a failed EXPECT, so it
// has to report through its result, of which only the lowest eight bits arrive.
pid_t start(const std::function<int()>& body) {
    const pid_t child = fork();
    // The child must not return into the test. _exit also leaves out the destructors of the
    // fixture and the handlers for the end of the program, which are the parent's to run.
    if (child == 0)
        _exit(body());
    return child;
}

// Waits for the end of the child, so whatever it held is released by then. A body's -1 arrives as
// 255, while -1 from here means that a signal ended the process.
int result_of(pid_t child) {
    int status = 0;
    waitpid(child, &status, 0);
    return WIFEXITED(status) ? WEXITSTATUS(status) : -1;
}

// Waits for a file that the other process makes as a sign, or until that process has ended without it.
void wait_for(const char* sign, pid_t other) {
    constexpr int PAUSE = 1; // in milliseconds
    // A descriptor for a process becomes readable when that process ends. This works for a parent
    // too, which waitpid can't wait for, and some tests wait for getppid(). If there is no such
    // descriptor, poll skips the negative number and only the sign counts.
    pollfd process = {
        .fd = static_cast<int>(syscall(SYS_pidfd_open, other, 0)), .events = POLLIN, .revents = 0};
    // The poll is both the pause and the look at the other process. It does not go through
    // nanosleep, so waiting here never sets off before_pause.
    while (!fs::exists(sign) && poll(&process, 1, PAUSE) <= 0) {
    }
    close(process.fd);
    // Looks once more, because the other may have made the sign just before it ended.
    EXPECT_TRUE(fs::exists(sign)) << sign;
}

// Opens the file in a process of its own and brings the error back as its exit status. That
// process has ended on return, so the attempt leaves nothing open for the next one.
OsError error_elsewhere(uint32_t style) {
    return OsError(result_of(start([&] { return int(shr_open_file(u"a", style).error); })));
}

TEST_F(Files, ShareModesHoldForOtherProcesses) {
    EXPECT_EQ(error_elsewhere(SHR_OPEN_READ), OsError::NoFile);
    {
        // The object must have a name: it keeps the file open, and the others out, until the block
        // ends.
        const ShrOpened alone = shr_open_file(u"a", SHR_OPEN_WRITE | SHR_OPEN_CREATE | SHR_DENY_ALL);
        EXPECT_EQ(error_elsewhere(SHR_OPEN_READ), OsError::Sharing);
        EXPECT_EQ(error_elsewhere(SHR_OPEN_DELETE), OsError::Sharing);
        // Asking only whether the file exists is not refused, even though all access is denied.
        EXPECT_EQ(error_elsewhere(SHR_OPEN_EXISTS), OsError::None);
    }
    const ShrOpened shared = shr_open_file(u"a", SHR_OPEN_WRITE | SHR_DENY_NONE);
    EXPECT_EQ(error_elsewhere(SHR_OPEN_READ_WRITE | SHR_DENY_NONE), OsError::None);
    // Reading alone would be allowed here. What fails is the wish to deny writing, as the file is
    // already open for writing.
    EXPECT_EQ(error_elsewhere(SHR_OPEN_READ | SHR_DENY_WRITE), OsError::Sharing);
}

// The bytes that SQLite locks in each of its files.
bool is_locked_elsewhere() {
    // F_GETLK doesn't report locks of the process that asks, so a child has to ask about those of
    // this one.
    return result_of(start([] {
               // The range begins at byte 1073741824 and is 512 bytes long. Asking for a write
               // lock finds readers' locks as well as writers', since it would conflict with both.
               struct flock lock = {
                   .l_type = F_WRLCK, .l_whence = SEEK_SET, .l_start = 1 << 30, .l_len = 512, .l_pid = 0};
               // The kernel overwrites l_type with F_UNLCK if nothing is in the way. If the file
               // can't be opened, fcntl fails and the answer is no.
               return fcntl(open("test.db", O_RDWR), F_GETLK, &lock) == 0 && lock.l_type != F_UNLCK;
           })) == 1;
}

// Others could else write into the middle of a transaction, and the file be damaged.
TEST_F(Files, WhoLooksAtADatabaseLeavesItsLocks) {
    const DBI_LOGIN login = empty_database("sqlite");
    const auto run = [](const DbiConnectionPtr& connection, std::u16string_view text) {
        shr_dbi_execute(connection.get(), false, text);
        EXPECT_TRUE(connection->status.succeeded());
    };
    DbiConnectionPtr connection = connect_to(login);
    run(connection, u"create table item (price integer)");
    // Takes the lock for writing at once, and not only with the first change.
    run(connection, u"begin immediate");
    run(connection, u"insert into item values (1)");
    ASSERT_TRUE(is_locked_elsewhere());

    // The iterator's own descriptor is counted too, but equally each time, so the numbers can be
    // compared.
    const auto count_open = [] {
        return std::distance(std::filesystem::directory_iterator("/proc/self/fd"), {});
    };
    constexpr int OFTEN = 100;
    std::ptrdiff_t open_first = 0;
    for (int i = 0; i < OFTEN; ++i) {
        EXPECT_TRUE(shr_open_file(u"test.db", SHR_OPEN_EXISTS));
        EXPECT_GT(shr_open_file(u"test.db", SHR_OPEN_READ).file.size(), 0);
        EXPECT_EQ(os_copy_file("test.db", "copy.db", true), OsError::None);
        // The target is there since the copy above, so the move must fail and leave the database
        // where it is.
        EXPECT_EQ(os_move_file("test.db", "copy.db"), OsError::Exists);
        OsFile whole;
        std::string bytes;
        EXPECT_EQ(whole.open("test.db", OS_READ, OS_WRITE), OsError::None);
        EXPECT_TRUE(whole.read(bytes) && bytes.starts_with("SQLite"));
        // The first round may leave descriptors open that are used again later. Counting after it
        // shows whether the other 99 rounds add more.
        if (i == 0)
            open_first = count_open();
    }
    EXPECT_EQ(count_open(), open_first);
    EXPECT_TRUE(is_locked_elsewhere());

    run(connection, u"commit");
    // Shows that the locks seen before were those of the transaction, and that is_locked_elsewhere
    // can also say no.
    EXPECT_FALSE(is_locked_elsewhere());
    connection.reset();
    // With the connection gone, what was kept open on its account must be closed as well.
    EXPECT_LT(count_open(), open_first);
    EXPECT_EQ(os_delete_file("test.db"), OsError::None);
}

// What lies in a folder is kept while nothing changes there.
TEST_F(Files, NamesInAnotherCaseAreFoundAsSoonAsTheyAreThere) {
    const auto is_there = [](const char16_t* name) {
        return shr_open_file(name, SHR_OPEN_EXISTS).error == OsError::None;
    };
    fs::create_directory("Folder");
    const auto start = std::chrono::steady_clock::now();
    // Goes on until both are reached, 200 rounds and 300 milliseconds. The changes follow each
    // other so fast that several may fall into one step of the folder's time stamp, so an equal
    // stamp can't prove that nothing has changed.
    for (int i = 0; i < 200 || std::chrono::steady_clock::now() - start < std::chrono::milliseconds(300);
         ++i) {
        ASSERT_FALSE(is_there(u"folder\\a.txt"));
        std::ofstream("Folder/A.txt") << i;
        ASSERT_TRUE(is_there(u"folder\\a.txt"));
        fs::rename("Folder/A.txt", "Folder/b.TXT");
        ASSERT_FALSE(is_there(u"folder\\a.txt"));
        ASSERT_TRUE(is_there(u"FOLDER/B.txt"));
        fs::remove("Folder/b.TXT");
    }
    // By now it has rested, and is looked at from a folder that is another one then.
    const auto rest = std::chrono::steady_clock::now();
    // Nothing changes in the folder during this time, so an answer from memory would be right
    // here. The file made next must be found all the same.
    while (std::chrono::steady_clock::now() - rest < std::chrono::milliseconds(300))
        ASSERT_FALSE(is_there(u"folder\\a.txt"));
    std::ofstream("Folder/A.txt") << 1;
    EXPECT_TRUE(is_there(u"folder\\a.txt"));
    EXPECT_FALSE(is_there(u"a.TXT"));
    // The same relative name now means another folder. What was found out about the former one
    // must not be used for it, nor the other way round after the way back.
    fs::current_path("Folder");
    EXPECT_TRUE(is_there(u"a.TXT"));
    fs::current_path("..");
    EXPECT_FALSE(is_there(u"a.TXT"));
}

TEST_F(Files, LinesOfAPipe) {
    int ends[2];
    ASSERT_EQ(pipe(ends), 0);
    // Opening the pipe by its path gives the reader a descriptor of its own, apart from ends[0].
    ShrTextFile pipe(shr_open_file(shr_from_utf8("/dev/fd/" + std::to_string(ends[0])), SHR_OPEN_READ).file,
                     ShrEncoding::UTF8);
    // Two kinds of line ends, and a last line without any.
    ASSERT_EQ(write(ends[1], "a\r\nb\nc", 6), 6);
    // This process still holds the writing end, so a reader that wanted all 9 bytes would wait
    // forever.
    EXPECT_EQ(pipe.read_line(9).bytes, "a"); // without waiting for more
    EXPECT_EQ(pipe.read_line(9).bytes, "b");
    // Only now can the reader meet the end of the data. Fewer than the 9 bytes asked for are then
    // still a result, and the end is reported by the next call.
    close(ends[1]);
    EXPECT_EQ(pipe.read_bytes(9, true).bytes, "c");
    EXPECT_EQ(pipe.read_line(9).outcome, ShrTextFile::Outcome::End);
    close(ends[0]);
}

// As when the program behind a device has ended: that must not end this one.
TEST_F(Files, APipeWithoutItsReader) {
    int ends[2];
    ASSERT_EQ(pipe(ends), 0);
    OsFile file;
    ASSERT_EQ(file.open("/dev/fd/" + std::to_string(ends[1]), OS_WRITE), OsError::None);
    EXPECT_TRUE(file.write("a"));
    // This was the only reader. The kernel now answers a write with an error and also with
    // SIGPIPE, which by default ends the process, so merely getting past the next line is part of
    // the test.
    close(ends[0]);
    EXPECT_FALSE(file.write("b"));
    close(ends[1]);
}

// As on a full disk, where a part of the bytes still finds room.
TEST_F(Files, AFailedWriteCanBeTriedAgain) {
    const auto size_after_failure = [](OsAccess denied) {
        OsFile file;
        EXPECT_EQ(file.open("a", OS_WRITE, denied, OsCreation::Anew), OsError::None);
        EXPECT_TRUE(file.write("123456"));
        rlimit usual;
        getrlimit(RLIMIT_FSIZE, &usual);
        // Only the soft limit is lowered, so it can be raised again. Of the second six bytes four
        // fit, from 6 up to 10, and the rest fails.
        const rlimit small = {10, usual.rlim_max};
        setrlimit(RLIMIT_FSIZE, &small);
        EXPECT_FALSE(file.write("abcdef"));
        setrlimit(RLIMIT_FSIZE, &usual);
        const int64_t size = file.size();
        // The position is back where the failed write began, so the second try covers the four
        // bytes that had found room. The content is then 12 bytes long and has no piece twice.
        EXPECT_EQ(file.position(), 6);
        EXPECT_TRUE(file.write("abcdef"));
        EXPECT_EQ(os_file_head("a", 20), "123456abcdef");
        return size;
    };
    // Whoever keeps all others out can cut the file back to its 6 bytes. In the other case the
    // four bytes stay, and the size is 10.
    EXPECT_EQ(size_after_failure(OS_READ_WRITE), 6);
    EXPECT_EQ(size_after_failure(OS_NO_ACCESS), 10); // Others may have written behind it.
}

// Each process finds the file empty before any of them writes.
TEST_F(Files, WhoBeginAFileAtOnceMarkItOnce) {
    for (int round = 0; round < 20; ++round) {
        std::filesystem::remove("a");
        // Through the first pipe each writer reports that it has the file open. The second holds
        // them all back until it is closed.
        int ready[2], go[2];
        ASSERT_TRUE(pipe(ready) == 0 && pipe(go) == 0);
        std::vector<pid_t> writers;
        for (int writer = 0; writer < 4; ++writer) {
            writers.push_back(start([&] {
                OsFile file;
                if (file.open("a", OS_WRITE, OS_NO_ACCESS, OsCreation::IfMissing) != OsError::None)
                    return 1;
                ShrTextFile text(std::move(file), ShrEncoding::UTF8);
                text.set_appending(true);
                // A read finds the end of a pipe only when no process has its writing end open any
                // more, and each child has got a copy of it.
                close(go[1]);
                char none;
                std::ignore = write(ready[1], "r", 1);
                std::ignore = read(go[0], &none, 1); // until the pipe is closed
                return int(!text.write("x", ShrTextFile::MARK_AT_START | ShrTextFile::LINE_END));
            }));
        }
        char ignored;
        // One byte from each writer: after four all of them have opened the file, and none has
        // written.
        for (size_t i = 0; i < writers.size(); ++i)
            ASSERT_EQ(read(ready[0], &ignored, 1), 1);
        // Closing the last writing end lets all writers go at the same moment.
        close(go[1]);
        for (const pid_t writer : writers)
            EXPECT_EQ(result_of(writer), 0);
        for (const int end : {ready[0], ready[1], go[0]})
            close(end);
        // One mark, then four equal lines, so it doesn't matter in which order they came. A second
        // mark or a line written over another would show.
        ASSERT_EQ(os_file_head("a", 100), "\xEF\xBB\xBFx\r\nx\r\nx\r\nx\r\n");
    }
}

TEST_F(Files, AKilledProcessHoldsNothing) {
    result_of(start([] {
        // The object is still alive when the signal comes, and its destructor never runs. So only
        // what the kernel itself clears away may hold the file.
        const ShrOpened alone = shr_open_file(u"a", SHR_OPEN_CREATE | SHR_DENY_ALL);
        return raise(SIGKILL);
    }));
    EXPECT_TRUE(shr_open_file(u"a", SHR_DENY_ALL));
}

// Each counts up in a file that it has alone, and adds entries of its own to a profile and to the store.
TEST_F(Files, WritersAtOnceLoseNothing) {
    constexpr int WRITERS = 4, ROUNDS = 10;
    const auto name_of = [](int number) {
        return shr_from_utf8(std::to_string(number));
    };
    // The numbers run from 0 to 39 without repetition, writer 2 in round 5 having 25, so every
    // entry has a name of its own and a lost one can be told.
    const auto write = [&](int number) {
        OsFile count;
        // Tries again without a pause while another has the file. Any other error ends the loop,
        // and then the write fails.
        while (count.open("count", OS_WRITE, OS_READ_WRITE, OsCreation::IfMissing) == OsError::Sharing) {
        }
        count.seek(0, OsOrigin::End);
        // Holds the file a little longer, so that the others really meet it in use.
        usleep(200);
        // The counting file is closed before the profile and the store have their turn, so its
        // lock doesn't keep the writers apart there.
        return count.write("x") && count.close() &&
               shr_profile_write("a.ini", {u"s", name_of(number)}, u"1") &&
               shr_settings_set(u"root\\key", name_of(number), {ShrSettingType::Text, "1"});
    };
    std::ignore = shr_open_file(u"a.ini", SHR_OPEN_CREATE);
    std::vector<pid_t> writers;
    for (int writer = 0; writer < WRITERS; ++writer) {
        writers.push_back(start([&] {
            int failures = 0;
            for (int round = 0; round < ROUNDS; ++round)
                failures += !write(writer * ROUNDS + round);
            return failures;
        }));
    }
    for (const pid_t writer : writers)
        EXPECT_EQ(result_of(writer), 0);

    EXPECT_EQ(std::filesystem::file_size("count"), WRITERS * ROUNDS);
    EXPECT_EQ(shr_settings_values(u"root\\key").value().size(), WRITERS * ROUNDS);
    for (int number = 0; number < WRITERS * ROUNDS; ++number)
        EXPECT_EQ(shr_profile_read_int("a.ini", {u"s", name_of(number)}, 0), 1) << number;
    EXPECT_EQ(std::filesystem::status("store/settings").permissions(), std::filesystem::perms(0600));
}

// Writes into the file that is there, which keeps its inode, owner and mode. The stream is a
// temporary, so everything is written when the function returns.
void write_file(const char* path, std::string_view content) {
    std::ofstream(path) << content;
}

std::string read_file(const char* path) {
    return os_file_head(path, 1000);
}

TEST_F(Files, AnEditKeepsWhatAnotherProgramWritesMeanwhile) {
    // Once the other program puts a new file in place, and once it writes into the old one. Both
    // must be noticed.
    for (const bool replaces : {true, false}) {
        write_file("a", "old ");
        int edits = 0;
        EXPECT_TRUE(os_edit_file("a", [&](std::string& content) {
            // The other program writes only during the first call. The edit is then called again
            // with the new content, so such a function has to work from what it is given each
            // time. Writing in every call would spoil each try anew.
            if (++edits == 1) {
                write_file(replaces ? "new" : "a", "new ");
                if (replaces)
                    std::filesystem::rename("new", "a");
            }
            content += "edit";
            return true;
        }));
        EXPECT_EQ(read_file("a"), "new edit");
    }
}

// The pipe takes that much only when the copy has begun to read it.
TEST_F(Files, AProfileIsReadWhileACopyReplacesIt) {
    write_file("a.ini", "[s]\nk=1\n");
    ASSERT_EQ(mkfifo("pipe", 0600), 0);
    // Opening a named pipe waits for the other side, so the copy needs a process of its own.
    const pid_t copier = start([] { return int(os_copy_file("pipe", "a.ini", true)); });
    {
        std::ofstream pipe("pipe");
        // A megabyte is far more than a pipe usually holds, so the flush returns only after the
        // copy has read much of it.
        pipe << "[s]\nk=2\n" << std::string(1 << 20, ' ') << std::flush;
        // The pipe is still open, so the copy can't have seen its end. Until then readers get the
        // old content, and an edit is refused, as the copy would wipe it out.
        EXPECT_EQ(shr_profile_read("a.ini", {u"s", u"k"}), u"1");
        EXPECT_FALSE(shr_profile_write("a.ini", {u"s", u"k"}, u"3"));
    }
    EXPECT_EQ(result_of(copier), int(OsError::None));
    EXPECT_EQ(shr_profile_read("a.ini", {u"s", u"k"}), u"2");
}

// Whoever can read a file can lock it, in two ways, and for as long as he likes.
TEST_F(Files, LocksOfOtherProgramsHoldNobodyUpForLong) {
    write_file("a.ini", "[s]\nk=1\n");
    const int other = open("a.ini", O_RDONLY);
    // A length of 0 reaches to the end of the file, however far it grows.
    struct flock all = {.l_type = F_RDLCK, .l_whence = SEEK_SET, .l_start = 0, .l_len = 0, .l_pid = 0};
    // This kind of lock belongs to the open file and not to the process, so it stands in the way
    // of this same process too, as a stranger's would.
    ASSERT_EQ(fcntl(other, F_OFD_SETLK, &all), 0);
    EXPECT_EQ(shr_profile_read("a.ini", {u"s", u"k"}), u"1");
    OsFile reader, writer;
    EXPECT_EQ(reader.open("a.ini", OS_READ, OS_READ_WRITE), OsError::None);
    EXPECT_EQ(writer.open("a.ini", OS_WRITE), OsError::Sharing); // which would write where the other reads
    reader.close();
    // The second way. On Linux flock doesn't see the locks made with fcntl, so the two have to be
    // tested apart.
    ASSERT_EQ(flock(other, LOCK_EX), 0);
    EXPECT_TRUE(shr_profile_write("a.ini", {u"s", u"k"}, u"2"));
    EXPECT_EQ(shr_profile_read("a.ini", {u"s", u"k"}), u"2");
    close(other);
}

// All of them give up waiting for their turn at the same time.
TEST_F(Files, ManySaveWhileAStrangerKeepsTheLock) {
    constexpr int WRITERS = 60;
    write_file("a", "");
    const int other = open("a", O_RDONLY);
    // Held until the end of the test, so no writer ever gets this lock.
    ASSERT_EQ(flock(other, LOCK_EX), 0);
    std::vector<pid_t> writers;
    for (int i = 0; i < WRITERS; ++i) {
        writers.push_back(start([] {
            return os_edit_file("a", [](std::string& content) {
                content += 'x';
                return true;
            });
        }));
    }
    for (const pid_t writer : writers)
        EXPECT_TRUE(result_of(writer));
    // One letter from each of the 60: two that saved from the same old content would leave fewer.
    EXPECT_EQ(read_file("a"), std::string(WRITERS, 'x'));
    close(other);
}

// The first has its turn, but a slow disk. So the second no longer waits for one, and is just putting his
// file there when the first comes to it.
TEST_F(Files, ASlowDiskLosesNoSetting) {
    // The second function is called inside the edit, thus after the content was read and before it
    // is saved.
    const auto add = [](char text, const std::function<void()>& meanwhile) {
        return os_edit_file("a", [&](std::string& content) {
            content += text;
            meanwhile();
            return true;
        });
    };
    write_file("a", "");
    // Started before before_rename is set below, so this process has no such hook. Its edit stays
    // open until the other one is about to put its file in place.
    const pid_t first = start([&] {
        const bool is_saved = add('1', [&] {
            write_file("has_turn", "");
            wait_for("second_saves", getppid());
            // From here on the first pause of this process tells the other that it waits.
            before_pause = [] {
                write_file("first_waits", "");
            };
        });
        write_file("first_waits", ""); // or didn't
        return is_saved;
    });
    wait_for("has_turn", first);
    // Holds the second one's rename until the first either waits for it or has ended, so the two
    // always meet at this point.
    before_rename = [&] {
        write_file("second_saves", "");
        wait_for("first_waits", first);
    };
    EXPECT_TRUE(add('2', [] {}));
    EXPECT_TRUE(result_of(first));
    // The second was in place first, and the first then had to add to "2" and not to the empty
    // file it had read. "1" or "2" alone would mean a lost change.
    EXPECT_EQ(read_file("a"), "21");
}

// Nothing can take the place of a file that has lost its name.
TEST_F(Files, AnOpenProfileThatIsDeletedIsNotWritten) {
    write_file("a.ini", "[s]\nk=1\n");
    const int file = open("a.ini", O_RDWR);
    fs::remove("a.ini");
    // The path still leads to the open file, though no folder has a name for it. A new file could
    // not be put in its place, so the write has to report failure.
    EXPECT_FALSE(shr_profile_write("/proc/self/fd/" + std::to_string(file), {u"s", u"k"}, u"2"));
    close(file);
}

// The names come one behind the other, each closed by a zero byte. "user.note" takes 10 bytes, and
// the step of its length plus 1 leads to the next name or to the zero that closes the string
// itself, where the loop ends. A failed call counts as nothing.
std::map<std::string, std::string> attributes_of(const char* path) {
    std::string names(1000, '\0'), value(1000, '\0');
    names.resize(static_cast<size_t>(std::max<ssize_t>(listxattr(path, names.data(), names.size()), 0)));
    std::map<std::string, std::string> attributes;
    for (const char* name = names.c_str(); *name; name += std::strlen(name) + 1) {
        const ssize_t size = getxattr(path, name, value.data(), value.size());
        attributes[name] = value.substr(0, static_cast<size_t>(std::max<ssize_t>(size, 0)));
    }
    return attributes;
}

// One user may write, though the group can only read. The folder's own list is for new files alone.
TEST_F(Files, SavingKeepsTheAccessList) {
    write_file("a.ini", "[s]\n");
    write_file("plain.ini", "[s]\n");
    write_file("new.ini", "[s]\n");
    ASSERT_TRUE(chmod("a.ini", 0640) == 0 && chmod("plain.ini", 0640) == 0);
    // The folder's default list is given to each file made there from now on, so also to one made
    // for saving. Without care the entry for user 2003 would get into the saved file. The three
    // files are older and don't have it.
    if (std::system("setfacl -m u:2002:rw a.ini && setfacl -d -m u:2003:rw .") != 0 ||
        setxattr("a.ini", "user.note", "mine", 4, 0) != 0)
        GTEST_SKIP() << "this file system has no access lists, or this machine no setfacl";
    for (const char* path : {"a.ini", "plain.ini"}) {
        const auto before = attributes_of(path);
        // The first has its access list and the note, the second nothing. So both are tested: that
        // nothing is lost, and that nothing is added.
        EXPECT_EQ(before.size(), path == std::string("a.ini") ? 2u : 0u);
        EXPECT_TRUE(shr_profile_write(path, {u"s", u"k"}, u"1"));
        EXPECT_EQ(attributes_of(path), before);
        EXPECT_EQ(os_save_file(path, "[s]\n"), OsError::None);
        EXPECT_EQ(attributes_of(path), before);
        EXPECT_EQ(os_copy_file("new.ini", path, true), OsError::None);
        EXPECT_EQ(attributes_of(path), before);
    }
}

constexpr gid_t SHARED_GROUP = 3000;

// As a user of that number, who also belongs to the group.
pid_t start_as(uid_t user, const std::function<int()>& body, gid_t group = SHARED_GROUP) {
    // The user has to be changed last, because without root's rights the groups can no longer be
    // set. If a step fails the body doesn't run, and the result is 255.
    return start(
        [&] { return setgroups(1, &group) == 0 && setgid(user) == 0 && setuid(user) == 0 ? body() : -1; });
}

TEST_F(Files, UsersShareTheirFiles) {
    if (geteuid() != 0)
        GTEST_SKIP() << "only root can act as several users";
    constexpr uid_t OWNER = 2001, OTHER = 2002;
    // In the first folder the group may make files. In the second anybody may, but only the owner
    // of a file or of the folder may replace it. In the third only the folder's owner can make
    // files, so others have to write in place.
    const struct {
        const char* folder;
        mode_t folder_mode, file_mode;
    } CASES[] = {{"of_a_group", 0775, 0660}, {"as_tmp", 01777, 0666}, {"takes_no_files", 0755, 0666}};
    ASSERT_EQ(chmod(".", 0755), 0);
    for (const auto& [folder, folder_mode, file_mode] : CASES) {
        const std::string path = std::string(folder) + "/a.ini";
        std::filesystem::create_directory(folder);
        write_file(path.c_str(), "[s]\n");
        write_file("new.ini", "[new]\n");
        ASSERT_EQ(chmod("new.ini", 0644), 0); // Its copy keeps the rights of the old file.
        for (const auto& [name, mode] : {std::pair(std::string(folder), folder_mode), {path, file_mode}})
            ASSERT_TRUE(chown(name.c_str(), OWNER, SHARED_GROUP) == 0 && chmod(name.c_str(), mode) == 0);
        // Each user has to manage with the file as the other has left it.
        for (const uid_t user : {OTHER, OWNER, OTHER}) {
            EXPECT_EQ(result_of(start_as(user,
                                         [&] {
                                             const bool is_copied =
                                                 os_copy_file("new.ini", path, true) == OsError::None;
                                             return !(is_copied &&
                                                      os_save_file(path, "[s]\n") == OsError::None &&
                                                      shr_profile_write(path, {u"s", u"k"}, u"1"));
                                         })),
                      0)
                << folder << user;
        }
    }
}

// A new file takes the old one's place only where its owner and its group have the same rights to it.
TEST_F(Files, SavingTakesNobodysRights) {
    if (geteuid() != 0)
        GTEST_SKIP() << "only root can act as several users";
    constexpr uid_t SAVER = 2002, STRANGER = 2001;
    constexpr gid_t ROOTS = 0; // the group of which the system's lists have a member for sure
    // Once replaced, the file belongs to the saver, and its former owner has only the rights of
    // the group, if he is in it, or else those of others. With 0660 root, a member of its group,
    // keeps 6, but with 0760 he would sink from 7 to 6. The stranger would sink to 0 with 0660 and
    // to 4 with 0664, and loses nothing with 0666. With 0640 the shared group would lose its right
    // to read, as the saver is no member and can't give a file to it.
    const struct {
        uid_t owner;
        gid_t group;
        mode_t mode;
        bool is_replaced;
    } CASES[] = {
        {0, ROOTS, 0660, true},
        {0, ROOTS, 0760, false},
        {STRANGER, ROOTS, 0660, false},
        {STRANGER, ROOTS, 0664, false},
        {STRANGER, ROOTS, 0666, true},
        {SAVER, ROOTS, 0600, true},
        {SAVER, SHARED_GROUP, 0640, false},
        {SAVER, SHARED_GROUP, 0600, true},
    };
    const std::function<bool()> SAVES[] = {
        [] { return os_save_file("a.ini", "[s]\n") == OsError::None; },
        [] { return os_copy_file("new.ini", "a.ini", true) == OsError::None; },
        [] {
            return shr_profile_write("a.ini", {u"s", u"k"}, u"1");
        },
    };
    write_file("new.ini", "[s]\n");
    // Anybody may replace files in this folder, so it is left to the save itself to refrain.
    ASSERT_TRUE(chmod(".", 0777) == 0 && chmod("new.ini", 0644) == 0);
    for (const auto& [owner, group, mode, is_replaced] : CASES) {
        for (const auto& save : SAVES) {
            SCOPED_TRACE(testing::Message()
                         << owner << ':' << group << ' ' << std::oct << mode << " save " << &save - SAVES);
            write_file("a.ini", "[s]\nk=0\n");
            ASSERT_TRUE(chown("a.ini", owner, group) == 0 && chmod("a.ini", mode) == 0);
            struct stat old, now;
            ASSERT_EQ(stat("a.ini", &old), 0);
            // Compared with true, that is 1, so that the 255 of a failed start does not pass for
            // success.
            EXPECT_EQ(result_of(start_as(
                          SAVER, [&] { return save(); }, ROOTS)),
                      true);
            ASSERT_EQ(stat("a.ini", &now), 0);
            // The old file still exists while the new one is made, so the two can't have the same
            // inode number. An equal number means that the file was written in place.
            EXPECT_EQ(now.st_ino != old.st_ino, is_replaced);
            EXPECT_EQ(now.st_mode, old.st_mode);
            // With 0640 the group has 4 and others 0, so the group must stay. With 0600 both have
            // 0, and a change of group takes nothing from anybody.
            const bool has_own_rights = (mode >> 3 & S_IRWXO) != (mode & S_IRWXO); // the group
            EXPECT_TRUE(now.st_gid == old.st_gid || !has_own_rights);
            EXPECT_EQ(now.st_uid, is_replaced ? SAVER : owner);
            // Otherwise the next round would write into this file and begin with its inode and
            // owner.
            fs::remove("a.ini");
        }
    }
}

TEST_F(Files, ACopyIsAsPrivateAsWhatItReplaces) {
    const auto mode_of = [](const char* path) {
        return static_cast<mode_t>(fs::status(path).permissions());
    };
    write_file("public", "x");
    write_file("private", "y");
    ASSERT_TRUE(chmod("public", 0644) == 0 && chmod("private", 0600) == 0);
    // The content comes from the source, but the mode stays that of the file replaced. Only a
    // target that wasn't there, as below, takes the mode of the source.
    EXPECT_EQ(os_copy_file("public", "private", true), OsError::None);
    EXPECT_EQ(read_file("private"), "x");
    EXPECT_EQ(mode_of("private"), 0600u);
    EXPECT_EQ(os_copy_file("private", "new", true), OsError::None);
    EXPECT_EQ(mode_of("new"), 0600u);
}

// As one from a server that no longer lets this user in.
TEST_F(Files, WhatCantBeReadReplacesNothing) {
    if (geteuid() != 0)
        GTEST_SKIP() << "only root can act as several users";
    constexpr uid_t USER = 2001;
    write_file("old", "content");
    // The user could write the old file and also replace it, so only the failed read can be what
    // protects it.
    ASSERT_TRUE(chmod(".", 0777) == 0 && chmod("old", 0666) == 0);
    EXPECT_TRUE(result_of(start_as(USER, [] {
        prctl(PR_SET_DUMPABLE, 1); // so that he can open that file, though only root can read it
        // Opening succeeds and reading fails, so the copy finds out late, when it may already have
        // touched the target.
        return os_copy_file("/proc/self/stack", "old", true) != OsError::None;
    })));
    EXPECT_EQ(read_file("old"), "content");
}

// He can only write in place, but while he waits for his turn another file comes there.
TEST_F(Files, ASaveInPlaceIsNotLost) {
    if (geteuid() != 0)
        GTEST_SKIP() << "only root can act as several users";
    constexpr uid_t USER = 2001;
    write_file("a", "");
    fs::create_directory("signs");
    // The user can write to the file but can make no new one beside it. His signs therefore need a
    // folder that is open to him.
    ASSERT_TRUE(chmod(".", 0755) == 0 && chmod("a", 0666) == 0 && chmod("signs", 0777) == 0);
    // He begins to save only when root's new file is about to be put in place. Should he write to
    // the old one, his text would vanish with it, although he was told that it is saved.
    const pid_t user = start_as(USER, [&] {
        wait_for("signs/places", getppid());
        before_pause = [] {
            write_file("signs/waits", "");
        };
        // As long as the file is in use he tries again, as a program would.
        OsError error;
        do
            error = os_save_file("a", "user's");
        while (error == OsError::Sharing);
        write_file("signs/waits", ""); // or didn't
        return error == OsError::None;
    });
    // Set after the fork, so only root's save is held up. It goes on when the user waits or has
    // finished.
    before_rename = [&] {
        write_file("signs/places", "");
        wait_for("signs/waits", user);
    };
    EXPECT_EQ(os_save_file("a", "root's"), OsError::None);
    EXPECT_TRUE(result_of(user));
    EXPECT_EQ(read_file("a"), "user's");
}

// As the settings that a container gets from outside. What comes from a pipe can be read only once.
TEST_F(Files, AMountedFileIsWrittenInPlace) {
    write_file("outside", "[s]\n");
    write_file("a.ini", "");
    write_file("new", "[s]\nk=2\n");
    ASSERT_EQ(mkfifo("pipe", 0600), 0);
    constexpr int CANT_MOUNT = 77;
    // The child gets its own view of the mounts, which ends with it. So nothing has to be
    // unmounted, and this process never sees the mount.
    const int result = result_of(start([] {
        // Without MS_PRIVATE the mount could spread back to the view that the child came from.
        // Once something is mounted on a file, no other can be renamed over it.
        if (unshare(CLONE_NEWNS) != 0 || mount("", "/", nullptr, MS_REC | MS_PRIVATE, nullptr) != 0 ||
            mount("outside", "a.ini", nullptr, MS_BIND, nullptr) != 0)
            return CANT_MOUNT;
        // Reads through the other name of the mounted file. A new file in the place of "a.ini"
        // would leave this one unchanged.
        const auto has = [](const char16_t* value) {
            return shr_profile_read("outside", {u"s", u"k"}) == value;
        };
        const bool is_edited = shr_profile_write("a.ini", {u"s", u"k"}, u"1") && has(u"1");
        const bool is_copied = os_copy_file("new", "a.ini", true) == OsError::None && has(u"2");
        const bool is_saved = os_save_file("a.ini", "[s]\nk=3\n") == OsError::None && has(u"3");
        // A process of its own, since a pipe can only be opened when both sides are there. The
        // text passes once, so a copy that first tries to replace the file and then writes in
        // place must keep what it has read.
        const pid_t writer = start([] { return !(std::ofstream("pipe") << "[s]\nk=4\n"); });
        const bool is_received = os_copy_file("pipe", "a.ini", true) == OsError::None && has(u"4");
        return result_of(writer) + !(is_edited && is_copied && is_saved && is_received);
    }));
    if (result == CANT_MOUNT)
        GTEST_SKIP() << "this user can't mount files";
    EXPECT_EQ(result, 0);
}

// In a folder such as /tmp others can't delete it.
TEST_F(Files, WhatAKilledSaveLeavesIsInNobodysWay) {
    if (geteuid() != 0)
        GTEST_SKIP() << "only root can act as several users";
    constexpr uid_t KILLED = 2001, OWNER = 2002;
    const auto save = [] {
        return shr_profile_write("a.ini", {u"s", u"k"}, u"1");
    };
    const auto count_files = [] {
        return std::distance(fs::directory_iterator("."), {});
    };
    write_file("a.ini", "[s]\n");
    ASSERT_TRUE(chmod(".", 01777) == 0 && chmod("a.ini", 0666) == 0 && chown("a.ini", OWNER, OWNER) == 0);
    // Killed when its new file is written but not yet in place, so that file is left behind.
    result_of(start_as(KILLED, [&] {
        before_rename = [] {
            raise(SIGKILL);
        };
        return save();
    }));
    EXPECT_EQ(count_files(), 2);
    // The owner's save succeeds although he can't delete the other user's file, so there are still
    // two.
    EXPECT_TRUE(result_of(start_as(OWNER, save)));
    EXPECT_EQ(count_files(), 2);
    // The one to whom the leftover belongs can delete it, and his next save does. Only the profile
    // remains.
    EXPECT_TRUE(result_of(start_as(KILLED, save)));
    EXPECT_EQ(count_files(), 1);
}

// The last line lies behind so much that it moves while others read.
TEST_F(Files, WhatIsEditedInPlaceIsReadWhole) {
    constexpr uid_t WRITER = 2001;
    std::filesystem::create_directory("fixed");
    write_file("fixed/a.ini", "[s]\nk=1\nlong=" + std::string(1 << 18, 'x') + "\nlast=yes\n");
    // No file can be made in this folder, so each save has to write into the file while it is
    // being read.
    ASSERT_TRUE(chmod(".", 0755) == 0 && chmod("fixed/a.ini", 0666) == 0 && chmod("fixed", 0555) == 0);
    const auto write = [] {
        int failures = 0;
        // The value is empty in even rounds and 5000 letters long in odd ones, so the last line
        // moves back and forth by 5000 places.
        for (int round = 0; round < 50; ++round)
            failures +=
                !shr_profile_write("fixed/a.ini", {u"s", u"k"}, std::u16string(round % 2 * 5000, u'y'));
        return failures;
    };
    // A reader that meets a half finished move would find the last line missing, cut off or
    // followed by remains of the old text.
    const auto ends_well = [] {
        OsFile file;
        std::string content;
        return file.open("fixed/a.ini", OS_READ) == OsError::None && file.read_whole(content) &&
               content.ends_with("x\nlast=yes\n");
    };
    // Root may write in any folder, whatever its mode, and could replace the file, so then another
    // user has to do it.
    const pid_t writer = geteuid() == 0 ? start_as(WRITER, write) : start(write);
    int status = 0, wrong = 0;
    // Reads without a pause for as long as the writer runs.
    while (waitpid(writer, &status, WNOHANG) == 0)
        wrong += !ends_well();
    EXPECT_EQ(status, 0);
    EXPECT_EQ(wrong, 0);
    // Files can be deleted only from a folder that may be written.
    chmod("fixed", 0755);
}

TEST_F(Files, WhoMayNotWriteAFileCantReplaceItEither) {
    constexpr uid_t NOBODY = 65534;
    EXPECT_EQ(os_save_file("a", "old"), OsError::None);
    std::filesystem::permissions("a", std::filesystem::perms(0444));
    // The folder would let anybody put a new file in place of the old. That the old one is
    // write-protected has to be respected by the save itself.
    std::filesystem::permissions(".", std::filesystem::perms::all);
    EXPECT_EQ(OsError(result_of(start([] {
                  std::ignore = setuid(NOBODY); // The superuser may write everything.
                  return int(os_save_file("a", "new"));
              }))),
              OsError::Denied);
    EXPECT_EQ(os_file_head("a", 9), "old");
}

TEST_F(Files, ALinkStaysWhereItsFileIsMissing) {
    std::filesystem::create_symlink("archive/new", "link");
    // The link points into a folder that doesn't exist yet. The save must report this and not put
    // a plain file in the link's place.
    EXPECT_EQ(os_save_file("link", "x"), OsError::NoFile);
    std::filesystem::create_directory("archive");
    EXPECT_EQ(os_save_file("link", "x"), OsError::None);
    EXPECT_EQ(os_file_head("archive/new", 9), "x");
    EXPECT_TRUE(std::filesystem::is_symlink("link"));
}

TEST_F(Files, SettingsAreReadAsTheyAreNow) {
    const auto set = [](const char* text) {
        return shr_settings_set(u"root\\key", u"name", {ShrSettingType::Text, text});
    };
    const auto now = [] {
        return shr_settings_text(u"root\\key", u"name").value_or(u"none");
    };
    EXPECT_TRUE(set("1"));
    EXPECT_EQ(now(), u"1");
    // Written by another process after this one has already read the value, so an answer from
    // memory would be out of date.
    EXPECT_EQ(result_of(start([&] { return !set("2"); })), 0);
    EXPECT_EQ(now(), u"2");
    // The line with the setting is still there, but one line that can't be understood makes the
    // value count as absent.
    std::ofstream("store/settings", std::ios::app) << "no setting\n";
    EXPECT_EQ(now(), u"none");
}

// The dialogs for files change the working folder at any time.
TEST_F(Files, WhatTheEnvironmentNamesStaysWhereTheApplicationBegan) {
    fs::create_directories("data/elsewhere");
    std::ofstream("data/list") << "x";
    const fs::path first = fs::current_path();
    // Both names are relative, and must be taken from the folder in which the process was when
    // they were first used, not from the later one.
    setenv("KX_SETTINGS", "own", true);
    setenv("KX_DRIVE_E", "data", true);
    const auto set = [](const char* text) {
        return shr_settings_set(u"root\\key", u"name", {ShrSettingType::Text, text});
    };
    EXPECT_TRUE(set("1"));
    ASSERT_TRUE(os_change_working_folder("data/elsewhere"));
    EXPECT_EQ(shr_settings_text(u"root\\key", u"name"), u"1");
    EXPECT_TRUE(set("2"));
    // The second value went to the store that was there before, and no new one was begun here.
    EXPECT_TRUE(fs::is_empty("."));
    // The drive stands for "data", and the name is found there in another case. With or without a
    // slash behind the colon it is the same file.
    EXPECT_EQ(os_full_path("E:\\LIST"), first / "data/list");
    EXPECT_EQ(os_application_file("E:list"), first / "data/list");
    unsetenv("KX_DRIVE_E");
}

#ifdef __SANITIZE_ADDRESS__
// As in a program that shows a new picture each minute, for weeks.
TEST_F(Files, NamesOfFilesThatHaveGoneAreForgotten) {
    // Less than 17 bytes for each name, so keeping even a small record of every one would go
    // beyond it.
    constexpr size_t ROUNDS = 3000, LARGEST_GROWTH = 50'000;
    std::ofstream("stays") << "x";
    const fs::path first = fs::current_path();
    // Counts on through both runs, so no name comes twice and an old entry can never be used
    // again.
    size_t number = 0;
    const auto show_pictures = [&] {
        for (size_t i = 0; i < ROUNDS; ++i) {
            const std::string name = "radar" + std::to_string(++number) + ".png";
            std::ofstream(name) << "x";
            ASSERT_EQ(os_application_file(name), first / name);
            fs::remove(name);
            ASSERT_EQ(os_application_file(name), "");
        }
    };
    EXPECT_EQ(os_application_file("stays"), first / "stays");
    show_pictures();
    // Measured after a first run, when whatever is set up once, or grows to a fixed size, is
    // already there.
    const size_t before = __sanitizer_get_current_allocated_bytes();
    show_pictures();
    EXPECT_LT(__sanitizer_get_current_allocated_bytes(), before + LARGEST_GROWTH);

    fs::create_directory("elsewhere");
    ASSERT_TRUE(os_change_working_folder("elsewhere"));
    std::ofstream("stays") << "y";
    // Names that have gone are forgotten, but this file is still there. It must still be the one
    // found first, and not its namesake in the new working folder.
    EXPECT_EQ(os_application_file("stays"), first / "stays");
}
#endif

} // namespace
