// Compound files: what others read in ours, and what damage and failure leave.
#include "com/com_storage.h"
#include "shr/text/shr_text.h"
#include "support/working_folder.h"

#include <csignal>
#include <fstream>
#include <gtest/gtest.h>
#include <map>
#include <random>
#include <sys/resource.h>
#include <sys/stat.h>
#include <sys/wait.h>

namespace {

constexpr uint32_t EDITING = STGM_READWRITE | STGM_SHARE_EXCLUSIVE;
using Streams = std::map<std::u16string, std::string>;

// The result is checked here, and callers that drop the pointer close the file at once. An
// expected failure gives an empty pointer.
Counted<IStorage> open(const char16_t* path, uint32_t mode = EDITING, int32_t expected = S_OK) {
    Counted<IStorage> storage;
    EXPECT_EQ(com_storage_open(path, mode, &storage), expected);
    return storage;
}

void put(IStorage& storage, const std::u16string& name, const std::string& bytes) {
    Counted<IStream> stream;
    ASSERT_EQ(storage.CreateStream(name.c_str(), COM_NEW_STORAGE, stream.receive()), S_OK);
    ASSERT_EQ(stream->Write(bytes.data(), bytes.size(), nullptr), S_OK);
}

// Storages count too: OpenStream fails on one, and its name keeps the bytes it began with. So a
// root that holds a single storage has size 1.
Streams streams_of(IStorage& storage) {
    Streams all;
    Counted<IEnumSTATSTG> members;
    storage.EnumElements(members.receive());
    for (ComStat member; members->Next(1, &member, nullptr) == S_OK;) {
        std::string& bytes = all[member.name.get()] = std::string(member.size, 0);
        if (Counted<IStream> stream; storage.OpenStream(member.name.get(), STGM_READ, stream.receive()) >= 0)
            stream->Read(bytes.data(), bytes.size(), nullptr);
    }
    return all;
}

std::string counting(size_t size) {
    std::string bytes(size, 0);
    // 251 divides no sector size, so a misplaced block shows: byte 512 is 10, where byte 0 is 0.
    for (size_t at = 0; at < size; ++at)
        bytes[at] = static_cast<char>(at % 251);
    return bytes;
}

class Storages : public testing::Test {
    WorkingFolder folder_;
};

TEST_F(Storages, AreReadByAnotherReader) {
    const Counted<IStorage> root = open(u"a.ole", COM_NEW_STORAGE);
    Counted<IStorage> inner, empty;
    root->SetClass({1, 2, 3, {4, 5}});
    root->CreateStorage(u"記憶域", EDITING, inner.receive());
    inner->SetClass(com_standard_id(9));
    inner->CreateStorage(u"empty", EDITING, empty.receive());
    // The sizes lie around the borders of the format: 64 is a small sector, 4096 the first size
    // kept in ordinary ones, and 70000 takes 137 sectors, more than the 128 that one table sector
    // describes.
    for (const size_t size : {0, 63, 64, 4095, 4096, 70000})
        put(*inner, shr_from_utf8(std::to_string(size)), counting(size));
    put(*root, u"\1" + std::u16string(30, u'n'), "long");
    ASSERT_EQ(root->Commit(), S_OK);

    std::ofstream("check.py") << R"(
import olefile
file = olefile.OleFileIO('a.ole', raise_defects=olefile.DEFECT_INCORRECT)
assert file.root.clsid == '00000001-0002-0003-0405-000000000000'
assert file.getclsid('記憶域') == '00000009-0000-0000-C000-000000000046'
assert file.listdir(streams=False, storages=True) == [['記憶域'], ['記憶域', 'empty']]
assert len(file.listdir()) == 7 and file.openstream('\1' + 30 * 'n').read() == b'long'
for size in 0, 63, 64, 4095, 4096, 70000:
    assert file.openstream(['記憶域', str(size)]).read() == bytes(at % 251 for at in range(size))
)";
    // `root` is still open here, so Commit alone must have completed the file.
    EXPECT_EQ(std::system("/usr/bin/python3 check.py"), 0);
}

TEST_F(Storages, FollowAModel) {
    std::mt19937 random(1);
    // Three letters and three lengths make nine names, so steps often meet the same stream.
    // Renaming adds an r, so a target never equals its source, and a renamed stream stays
    // unchanged from then on.
    const auto any_name = [&] {
        return std::u16string(1 + random() % 3, u'a' + random() % 3);
    };
    Streams model;
    open(u"a.ole", COM_NEW_STORAGE);
    for (int round = 0; round < 20; ++round) {
        // No step commits, so what the next round reads must have been saved by the steps
        // themselves or by closing.
        const Counted<IStorage> root = open(u"a.ole");
        ASSERT_EQ(streams_of(*root), model);
        for (int step = 0; step < 4; ++step) {
            const std::u16string grown = any_name(), deleted = any_name(), from = any_name(),
                                 to = any_name() + u'r';
            put(*root, grown, model[grown] += counting(random() % 5000));
            EXPECT_EQ(root->DestroyElement(deleted.c_str()),
                      model.erase(deleted) ? S_OK : STG_E_FILENOTFOUND);
            const int32_t renamed = !model.count(from) ? STG_E_FILENOTFOUND
                                    : model.count(to)  ? STG_E_FILEALREADYEXISTS
                                                       : S_OK;
            EXPECT_EQ(root->RenameElement(from.c_str(), to.c_str()), renamed);
            if (renamed == S_OK)
                model[to] = model.extract(from).mapped();
        }
    }
}

TEST_F(Storages, KeepTransactionsApart) {
    Counted<IStorage> root = open(u"a.ole", COM_NEW_STORAGE | STGM_TRANSACTED), inner;
    root->CreateStorage(u"in", EDITING | STGM_TRANSACTED, inner.receive());
    put(*inner, u"kept", "1");
    inner->Commit();
    put(*inner, u"lost", "2");
    root->Commit();
    put(*root, u"lost", "3");
    // Closing the root gives up the "lost" written after its commit. `inner` outlives its parent
    // but can no longer commit, so its own "lost" is gone as well.
    root = nullptr;
    EXPECT_EQ(inner->Commit(), STG_E_REVERTED);

    root = open(u"a.ole");
    root->OpenStorage(u"IN", EDITING, inner.receive());
    EXPECT_EQ(streams_of(*root).size(), 1u);
    EXPECT_EQ(streams_of(*inner), (Streams{{u"kept", "1"}}));
    open(u"a.ole", EDITING | STGM_FAILIFTHERE, STG_E_FILEALREADYEXISTS);
}

// The places of a file in sectors of 512 bytes.
constexpr size_t SECTOR = 512, ENTRY = 128, TYPE = 66, LEFT = 68, CHILD = 76, START = 116, SIZE = 120;
constexpr uint32_t END = 0xFFFFFFFE, NONE = 0xFFFFFFFF;

// The length stays the same, so no later offset moves. The bytes are taken in the machine's order,
// which has to be little-endian like the file's.
void poke(std::string& bytes, size_t at, uint32_t value, size_t size = 4) {
    bytes.replace(at, size, reinterpret_cast<char*>(&value), size);
}

// Storages in each other, behind the head of a sound file. The allocation table comes first.
std::string nested(const std::string& sound, uint32_t depth) {
    // An entry takes 128 bytes, so a sector holds four; a table sector has 128 places, and keeping
    // one for itself leaves 127. Depth 256 needs 65 and 1. Depth 55,000 needs 13,751 and 109, just
    // as many table sectors as the header can list: the last place, 76 + 4 * 108 = 508, ends its
    // 512 bytes.
    const uint32_t directory = depth / 4 + 1, table = directory / 127 + 1;
    std::string bytes = sound.substr(0, SECTOR) + std::string((table + directory) * SECTOR, 0);
    for (const auto& [at, value] : {std::pair{44, table}, {48, table}, {60, END}, {64, 0}})
        poke(bytes, at, value);
    for (uint32_t sector = 0; sector < table * 128; ++sector) {
        // The sectors still to come, this one included: 1 at the last directory sector, which ends
        // the chain. Past it left - 1 wraps round to a huge number, so the unsigned comparison
        // fails and the sector is marked free.
        const uint32_t left = table + directory - sector;
        poke(bytes, SECTOR + 4 * sector,
             sector < table         ? 0xFFFFFFFD
             : left == 1            ? END
             : left - 1 < directory ? sector + 1
                                    : NONE);
        if (sector < table)
            poke(bytes, 76 + 4 * sector, sector);
    }
    for (uint32_t level = 0; level <= depth; ++level) {
        const size_t entry = (1 + table) * SECTOR + level * ENTRY;
        poke(bytes, entry, 'a');
        // The name's length counts bytes and includes the terminator: two characters of two bytes
        // each.
        poke(bytes, entry + TYPE - 2, 4, 2);
        // Entry 0 is the root, and each further one is a storage, the sole child of the entry
        // before it.
        poke(bytes, entry + TYPE, level ? 1 : 5, 1);
        for (const auto& [at, value] : {std::pair{LEFT, NONE},
                                        {LEFT + 4, NONE},
                                        {CHILD, level < depth ? level + 1 : NONE},
                                        {START, END}})
            poke(bytes, entry + at, value);
    }
    return bytes;
}

TEST_F(Storages, RefuseDamageInSilence) {
    Counted<IStorage> storage = open(nullptr, COM_NEW_STORAGE);
    put(*storage, u"large", counting(4096));
    put(*storage, u"small", "text");
    std::string sound;
    ASSERT_EQ(com_storage_to_bytes(storage.get(), &sound), S_OK);
    EXPECT_EQ(com_storage_from_bytes(sound, &storage), S_OK);
    EXPECT_EQ(com_storage_from_bytes(nested(sound, 256), &storage), S_OK);

    testing::internal::CaptureStderr();
    for (size_t size = 8; size < sound.size(); ++size)
        EXPECT_EQ(com_storage_from_bytes(sound.substr(0, size), &storage), STG_E_DOCFILECORRUPT) << size;
    const size_t entry = sound.find(std::string("l\0a\0r\0g", 7));
    // A type that does not exist, a size of 2^30 bytes in a far smaller file, and a character that
    // names may not contain. The size takes four bytes, the others one.
    for (const auto& [at, value] : {std::pair<size_t, uint32_t>{TYPE, 9}, {SIZE, 1 << 30}, {0, ':'}}) {
        std::string damaged = sound;
        poke(damaged, entry + at, value, at == SIZE ? 4 : 1);
        EXPECT_EQ(com_storage_from_bytes(damaged, &storage), STG_E_DOCFILECORRUPT) << at;
    }
    // 257 is one level past the depth that was accepted above.
    for (const uint32_t depth : {257, 55'000})
        EXPECT_EQ(com_storage_from_bytes(nested(sound, depth), &storage), STG_E_DOCFILECORRUPT) << depth;
    EXPECT_EQ(testing::internal::GetCapturedStderr(), "");
}

TEST_F(Storages, StayLockedAndWhole) {
    Counted<IStorage> root = open(u"a.ole", COM_NEW_STORAGE);
    put(*root, u"old", "1");
    ASSERT_EQ(root->Commit(), S_OK);
    open(u"a.ole", STGM_READ | STGM_SHARE_DENY_NONE, STG_E_SHAREVIOLATION);
    int status = -1;
    // The lock must hold against another process too. The child leaves by _exit, so it runs no
    // destructors on its copies of the parent's objects.
    if (Counted<IStorage> other; fork() == 0)
        _exit(com_storage_open(u"a.ole", EDITING, &other) != STG_E_SHAREVIOLATION);
    wait(&status);
    EXPECT_EQ(status, 0);

    rlimit usual;
    getrlimit(RLIMIT_FSIZE, &usual);
    // The hard limit stays, so the soft one can be raised again. If the signal were not ignored, a
    // write past 10,000 bytes would kill the test instead of failing.
    const rlimit small = {10'000, usual.rlim_max};
    const auto handler = std::signal(SIGXFSZ, SIG_IGN);
    put(*root, u"new", counting(20'000));
    setrlimit(RLIMIT_FSIZE, &small);
    const int32_t saved = root->Commit();
    // Released while the limit still holds, so closing cannot complete the save either.
    root = nullptr;
    setrlimit(RLIMIT_FSIZE, &usual);
    std::signal(SIGXFSZ, handler);
    EXPECT_LT(saved, 0);
    EXPECT_EQ(streams_of(*open(u"a.ole")), (Streams{{u"old", "1"}}));
    // No half-written file may be left beside the old one.
    EXPECT_EQ(std::distance(std::filesystem::directory_iterator("."), {}), 1);
}

// The file stays its owner's, who would have no rights any more at a new one of the other's.
TEST_F(Storages, AreSavedByThoseWhomTheAccessListNames) {
    struct stat file;
    put(*open(u"a.ole", COM_NEW_STORAGE), u"old", "1");
    if (geteuid() != 0 || std::system("setfacl -m u:2002:rw a.ole && chmod 777 .") != 0)
        GTEST_SKIP() << "only root can act as another user, where files have access lists";
    int status = -1;
    if (fork() == 0) {
        // The group goes first: once the user is changed, the right to change the group is lost.
        if (setgid(2002) != 0 || setuid(2002) != 0)
            _exit(2);
        const Counted<IStorage> root = open(u"a.ole");
        put(*root, u"new", "2");
        // A failed expectation in the child does not reach the parent, which sees the exit code
        // alone.
        _exit(root->Commit() != S_OK);
    }
    wait(&status);
    EXPECT_EQ(status, 0);
    EXPECT_EQ(streams_of(*open(u"a.ole")), (Streams{{u"new", "2"}, {u"old", "1"}}));
    EXPECT_TRUE(stat("a.ole", &file) == 0 && file.st_uid == 0);
}

} // namespace
