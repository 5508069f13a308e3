// The registry of generators, with the module that lies beside this program.
#include "client.h"
#include "shr/files/shr_settings.h"
#include "support/working_folder.h"

namespace {

TEST(Generators, AreRegisteredListedAndForgotten) {
    const WorkingFolder folder;
    // The module is looked up beside the running program and not in the current folder, which is a
    // working folder of the test.
    const auto path =
        std::filesystem::read_symlink("/proc/self/exe").replace_filename("libreflection_module.so");
    const auto module = string(path.u16string().c_str());
    const auto registry = make(CreateKXIGeneratorRegistry);
    const auto listed = [&](int32_t type) {
        return ask(registry, &KXIGeneratorRegistry::GetGeneratorDefinitions, type);
    };

    EXPECT_EQ(registry->RegisterGenerator(kxi_id(2), 7, module.get()), 0);
    EXPECT_EQ(registry->RegisterGenerator(kxi_id(4), 7, module.get()), 0);
    EXPECT_EQ(registry->RegisterGenerator(kxi_id(5), 7, module.get()), KXRESULT_FAIL);
    std::filesystem::copy(path, "near.so");
    // The file is a copy of the module that was accepted above, but named by a relative path.
    EXPECT_EQ(registry->RegisterGenerator(kxi_id(6), 7, string(u"./near.so").get()), KXRESULT_FAIL);

    const std::u16string key =
        u"HKEY_LOCAL_MACHINE\\Software\\Vantrel\\Korvex\\12.6\\CLSID\\{08851B02-9A48-11D0-98B6-00805F8A0DA5}";
    // Registering also leaves entries in the settings, under the class id of the generator.
    EXPECT_EQ(shr_settings_get(key, u"").value().bytes, "Forms");
    EXPECT_EQ(shr_settings_get(key, u"URL").value().bytes,
              "project://?action=new&guid={08851B02-9A48-11D0-98B6-00805F8A0DA5}");
    // Only the two accepted generators are listed; the refused ones left nothing behind. A type
    // without generators gives an empty list and no error.
    EXPECT_EQ(ask(listed(7), &KXIGeneratorDefIterator::GetCount), 2u);
    EXPECT_EQ(ask(listed(8), &KXIGeneratorDefIterator::GetCount), 0u);

    EXPECT_EQ(registry->UnregisterGenerator(kxi_id(2)), 0);
    // Removing a generator that is already gone succeeds as well.
    EXPECT_EQ(registry->UnregisterGenerator(kxi_id(2)), 0);
    const auto rest = listed(7);
    EXPECT_TRUE(ask(rest, &KXIGeneratorDefIterator::First));
    KXIGeneratorDef* none;
    // The first item was there and no second follows, so exactly one generator is left.
    EXPECT_EQ(rest->Next(&none), KXRESULT_FAIL);
}

} // namespace
