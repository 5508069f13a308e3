/*
 * Loads modules by the names scripts use and checks which file a name may reach, which symbols and
 * resources a module answers for, and how text objects cross between modules. Loaded modules are
 * held in a smart pointer that gives back one reference each, so scopes decide when a module is
 * unloaded. The Planted fixture copies the built module into a temporary folder and makes that the
 * working directory. The tests expect libplatform_module.so beside the test program.
 */
#include "os/os_module.h"
#include "shr/files/shr_library.h"
#include "shr/files/shr_resource.h"
#include "shr/text/shr_string_object.h"

#include <cstdlib>
#include <filesystem>
#include <gtest/gtest.h>
#include <memory>
#include <unistd.h>

namespace fs = std::filesystem;

namespace {

// Loading and finding each hand out a reference of their own, even when they return a module that
// is already held. std::unique_ptr does not call this for null, so a failed load needs no special
// case.
struct Release {
    void operator()(OsModule* module) const { os_module_release(module); }
};
using Module = std::unique_ptr<OsModule, Release>;

Module load(const char16_t* name) {
    return Module(os_module_load(name));
}

// A working directory with a module that no bare name may reach.
class Planted : public testing::Test {
protected:
    Planted() {
        // Loaded just to learn its path. The temporary lives to the end of this statement, so the
        // path is taken before the module is released.
        const fs::path module = os_module_path(load(u"platform_module.dll").get());
        fs::create_directory(folder);
        fs::copy_file(module, folder / "libplanted.so");
        fs::current_path(folder);
    }
    ~Planted() override {
        // The working directory is restored before the folder is removed, so the process does not
        // stay in a directory that no longer exists.
        fs::current_path(before);
        fs::remove_all(folder);
    }

    // Initialised before the constructor's body runs, so it holds the directory from before the
    // change.
    const fs::path before = fs::current_path();
    const fs::path folder = fs::temp_directory_path() / ("planted" + std::to_string(getpid()));
};

} // namespace

// Outside the unnamed namespace, with C linkage and default visibility, so that it can be looked
// up by this plain name.
extern "C" [[gnu::visibility("default")]] int exported_by_the_engine() {
    return 0;
}

TEST(Modules, AreFoundByTheirScriptName) {
    EXPECT_EQ(os_module_find_loaded(u"platform_module.dll"), nullptr);
    {
        const Module module = load(u"platform_module.dll");
        ASSERT_NE(module, nullptr);
        EXPECT_EQ(fs::path(os_module_path(module.get())),
                  fs::path(os_program_path()).replace_filename("libplatform_module.so"));
        // Case does not matter, and neither does which of the two spellings is used: each load
        // gives the same module, and the temporary returns its extra reference at once.
        EXPECT_EQ(load(u"PLATFORM_Module.DLL"), module);
        EXPECT_EQ(load(u"libplatform_module.so"), module);
        EXPECT_EQ(Module(os_module_find_loaded(u"platform_module.dll")), module);

        const auto answer = reinterpret_cast<int (*)()>(os_module_symbol(module.get(), "module_answer"));
        ASSERT_NE(answer, nullptr);
        EXPECT_EQ(answer(), 42);
        EXPECT_EQ(os_module_symbol(module.get(), "no_such_name"), nullptr);
    }
    // The scope above gave up the last reference, so the module is no longer loaded. Finding it
    // must not load it again.
    EXPECT_EQ(os_module_find_loaded(u"platform_module.dll"), nullptr);

    // Among these are a name with nothing before its extension, an unpaired surrogate, which has
    // no valid UTF-8 form, and a directory.
    for (const char16_t* name : {u"", u".", u"..", u"no_such_module.dll", u".dll", u"\xD800.dll", u"/"})
        EXPECT_EQ(load(name), nullptr) << testing::PrintToString(std::u16string(name));
}

TEST(Modules, AnswerOnlyForWhatTheyDefine) {
    const Module library = load(u"libc.so.6");
    ASSERT_NE(library, nullptr);
    const Module module = load(u"platform_module.dll");
    // A lookup that also searched a module's dependencies could find these in the second module.
    // It has to answer for its own definitions alone.
    for (const char* name : {"malloc", "time"}) { // the second one is the kernel's
        EXPECT_NE(os_module_symbol(library.get(), name), nullptr) << name;
        EXPECT_EQ(os_module_symbol(module.get(), name), nullptr) << name;
    }
}

// Here the engine is linked into the test program, so both engine names lead to the program
// itself.
TEST(Modules, EngineIsTheModuleThatHoldsIt) {
    const Module self(os_module_self());
    EXPECT_EQ(load(u"kxvm126.dll"), self);
    EXPECT_EQ(load(u"HVDLL(vm)"), self);
    EXPECT_EQ(Module(os_module_find_loaded(u"KXVM126.DLL")), self);
    EXPECT_EQ(os_module_path(self.get()), os_program_path());
    EXPECT_NE(os_module_symbol(self.get(), "exported_by_the_engine"), nullptr);
}

TEST_F(Planted, ModuleIsLoadedOnlyByItsPath) {
    EXPECT_EQ(load(u"planted.dll"), nullptr);
    EXPECT_EQ(load(u"libplanted.so"), nullptr);
    const Module module = load(u"./libplanted.so");
    ASSERT_NE(module, nullptr);
    // Leaving the folder first shows that the module's path does not depend on the working
    // directory.
    fs::current_path(before);
    EXPECT_TRUE(fs::equivalent(os_module_path(module.get()), folder / "libplanted.so"));

    // An empty entry in the loader's search path stands for the working directory, too.
    const char* path = std::getenv("LD_LIBRARY_PATH");
    // This is the second run, started below. Without the return it would start a third, and so on
    // without end.
    if (path && std::string_view(path) == ":")
        return;
    const std::string program = fs::path(os_program_path());
    // The loader reads this variable when a program starts, so setting it in the running process
    // would come too late. The program is run again with these tests alone, and its exit status
    // tells whether they passed.
    const std::string again = "LD_LIBRARY_PATH=: '" + program + "' --gtest_filter=Planted.* >/dev/null";
    EXPECT_EQ(std::system(again.c_str()), 0);
}

TEST_F(Planted, ResourcesAreFoundByKindAndNumber) {
    const std::u16string file = (folder / "libplanted.so").u16string();
    // The length is given because the bytes begin with zeros, at which a plain C string would end.
    const std::string icon("\0\0\1\0", 4);
    EXPECT_FALSE(shr_resource_store(file.c_str(), ShrResourceKind::Icon, 7, icon)) << "it has no library yet";
    ASSERT_EQ(shr_lib_append(file.c_str(), nullptr), 0);
    ASSERT_TRUE(shr_resource_store(file.c_str(), ShrResourceKind::Icon, 7, icon));
    // Same number, other kind: the two must not replace each other.
    ASSERT_TRUE(shr_resource_store(file.c_str(), ShrResourceKind::Text, 7, "Ready"));

    const Module module = load(file.c_str());
    ASSERT_TRUE(module);
    EXPECT_EQ(shr_resource_find(module.get(), ShrResourceKind::Icon, 7), icon);
    EXPECT_EQ(shr_resource_find(module.get(), ShrResourceKind::Text, 7), "Ready");
    EXPECT_FALSE(shr_resource_find(module.get(), ShrResourceKind::Bitmap, 7));
    EXPECT_FALSE(shr_resource_find(module.get(), ShrResourceKind::Icon, 8));
    EXPECT_FALSE(shr_resource_find(load(u"platform_module.dll").get(), ShrResourceKind::Icon, 7));
}

TEST(Modules, PassTextAsObjects) {
    std::u16string source = u"left ";
    ShrString *left = nullptr, *right = nullptr, *joined = nullptr;
    ASSERT_EQ(shr_string_create(source.c_str(), &left), 0);
    ASSERT_EQ(shr_string_create(u"right", &right), 0);
    // As long as the first text, so it overwrites the same buffer. If the object had kept the
    // pointer, the joined text would begin with "gone!".
    source = u"gone!";
    ASSERT_EQ(left->join(right, &joined), 0);
    // The answer 2 shows that joining left no reference to the left string behind.
    EXPECT_EQ(left->AddRef(), 2u);
    EXPECT_EQ(left->Release(), 1u);
    EXPECT_EQ(left->Release(), 0u);
    EXPECT_EQ(right->Release(), 0u);
    const char16_t* text = nullptr;
    ASSERT_EQ(joined->getText(&text), 0);
    EXPECT_EQ(std::u16string(text), u"left right");

    // The pointer still holds the address of a released object. A failed call must set it to null,
    // so that nobody uses it by mistake.
    EXPECT_EQ(joined->join(nullptr, &right), SHR_BAD_POINTER);
    EXPECT_EQ(right, nullptr);
    EXPECT_EQ(joined->Release(), 0u);
    EXPECT_EQ(shr_string_create(nullptr, &joined), SHR_BAD_POINTER);
    EXPECT_EQ(joined, nullptr);
}
