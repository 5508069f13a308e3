// Values, classes and calls, as a native client uses them.
#include "com/com_array.h"
#include "com/com_running.h"
#include "com/com_storage.h"
#include "com/com_types.h"
#include "os/os_module.h"
#include "shr/text/shr_encoding.h"
#include "shr/text/shr_text.h"
#include "support/working_folder.h"
#include "test_server.h"

#include <fstream>
#include <gtest/gtest.h>

namespace {

// A conversion that fails gives "?", so it shows up as a mismatch with the expected text.
std::string shown(const ComVariant& value) {
    ComValue text;
    return com_variant_change(&text, value, VT_BSTR) < 0 ? "?" : shr_to_utf8(com_text_view(text.text));
}

TEST(Variants, ChangeTheirType) {
    // The number rows round halves to the even neighbour: 2.5 gives 2, 3.5 gives 4, and 1.23455
    // becomes 1.2346 at the four decimals of a currency. 32767.5 would round to 32768, one more
    // than VT_I2 holds, so it overflows. Day 0 of a date is 1899-12-30, and the fraction counts
    // forward even before it: -1.25 is day -1, the 29th, at 06:00.
    const struct {
        const char16_t* text;
        uint16_t from, to;
        const char* expected;
        int32_t failure = S_OK;
    } cases[] = {
        {u"2.5", VT_R8, VT_I4, "2"},
        {u"3.5", VT_R8, VT_I2, "4"},
        {u"-2.5", VT_DECIMAL, VT_I1, "-2"},
        {u" 2.5001 ", VT_BSTR, VT_UI1, "3"},
        {u"0.1", VT_R4, VT_BSTR, "0.1"},
        {u"1e3", VT_BSTR, VT_INT, "1000"},
        {u"1.23455", VT_DECIMAL, VT_CY, "1.2346"},
        {u"18446744073709551615", VT_UI8, VT_DECIMAL, "18446744073709551615"},
        {u"TRUE", VT_BOOL, VT_I8, "-1"},
        {u"x", VT_EMPTY, VT_R8, "0"},
        {u"x", VT_EMPTY, VT_BSTR, ""},
        {u"0.5", VT_R8, VT_DATE, "12:00:00"},
        {u"-1.25", VT_R8, VT_DATE, "1899-12-29 06:00:00"},
        {u"0.999999999995", VT_R8, VT_DATE, "1899-12-31"},
        {u"1900-01-01 12:00", VT_DATE, VT_R8, "2.5"},
        {u"1899/12/29 06:00:00", VT_DATE, VT_R8, "-1.25"},
        {u"32767.5", VT_R8, VT_I2, "32767.5", DISP_E_OVERFLOW},
        {u"-1", VT_I4, VT_UI4, "-1", DISP_E_OVERFLOW},
        {u"9223372036854775808", VT_UI8, VT_I8, "9223372036854775808", DISP_E_OVERFLOW},
        {u"1e39", VT_R8, VT_R4, "1e+39", DISP_E_OVERFLOW},
        {u"1e29", VT_R8, VT_DECIMAL, "1e+29", DISP_E_OVERFLOW},
        {u"3000000", VT_I4, VT_DATE, "3000000", DISP_E_OVERFLOW},
        {u"1,5", VT_BSTR, VT_R8, "1,5", DISP_E_TYPEMISMATCH},
        {u"2001-02-29", VT_BSTR, VT_DATE, "2001-02-29", DISP_E_TYPEMISMATCH},
        {u"1", VT_I4, VT_DISPATCH, "1", DISP_E_TYPEMISMATCH},
        {u"1", VT_I4, 15, "1", DISP_E_BADVARTYPE},
    };
    for (const auto& each : cases) {
        SCOPED_TRACE(shr_to_utf8(each.text));
        ComValue value(com_variant(each.text));
        // Source and target are the same variable here and in the next call, so a conversion must
        // finish reading before it overwrites. Without its starting value a row means nothing,
        // hence ASSERT.
        ASSERT_EQ(com_variant_change(&value, value, each.from), S_OK);
        EXPECT_EQ(com_variant_change(&value, value, each.to), each.failure);
        // S_OK is zero, so a nonzero failure means that the old type, and below it the old value,
        // must have survived.
        EXPECT_EQ(value.type, each.failure ? each.from : each.to);
        EXPECT_EQ(shown(value), each.expected);
    }
    ComVariant null = {VT_NULL, 0, 0, 0, {}};
    EXPECT_EQ(com_variant_change(&null, null, VT_I4), DISP_E_TYPEMISMATCH);
}

TEST(Arrays, OwnCopiesAndKeepTheirBounds) {
    // Each pair is a count and a lowest index: the first index runs from -1 to 0, the second from
    // 5 to 7.
    const ComBounds bounds[] = {{2, -1}, {3, 5}};
    const ComValue whole(com_variant(com_array_make(VT_BSTR, bounds)));
    const ComOwnedText text(com_text_make({u"a\0b", 3}));
    const int32_t second[] = {0, 5}, beyond[] = {1, 5};
    EXPECT_EQ(com_array_put(whole.array, second, text.get()), S_OK);
    EXPECT_EQ(com_array_put(whole.array, beyond, text.get()), DISP_E_BADINDEX);
    // The first index runs fastest in memory: {0, 5} lies at (0 + 1) + 2 * (5 - 5) = 1.
    EXPECT_EQ(com_text_view(com_variant_value(com_array_element(whole.array, 1)).text), text.view());

    ComValue copy;
    ComOwnedText read;
    ASSERT_EQ(com_variant_copy(&copy, whole), S_OK);
    EXPECT_EQ(com_array_get(copy.array, second, read.receive()), S_OK);
    EXPECT_EQ(read.view(), text.view());
    EXPECT_TRUE(std::ranges::equal(com_array_bounds(copy.array), bounds));
    // The refused clear must leave `copy` holding its array, since the unlock still goes through
    // copy.array. Without the unlock the array could not be released when `copy` goes.
    com_array_lock(copy.array);
    EXPECT_EQ(com_variant_clear(&copy), DISP_E_ARRAYISLOCKED);
    com_array_unlock(copy.array);

    // The element count is 2^64, which wraps to 0 in 64 bits although each dimension is small. The
    // product has to be checked while it is formed, or a tiny block would pass for a huge array.
    const ComBounds huge[] = {{1 << 16, 0}, {1 << 16, 0}, {1 << 16, 0}, {1 << 16, 0}};
    EXPECT_FALSE(com_array_make(VT_UI1, huge));
    EXPECT_FALSE(com_array_make(VT_NULL, bounds));
}

// Members are built in order and destroyed in reverse: the folder comes first and goes last, so
// the thread enters and leaves COM inside it. The constructor's body runs after them, with both in
// place when the server is registered.
class Components : public testing::Test {
protected:
    Components() { EXPECT_TRUE(register_test_server()); }

    // An unknown name becomes IID_NULL, so the failure comes from com_create and lands in `status`
    // instead of being thrown. The caller gets an empty pointer then.
    Counted<IDispatch> create(const char16_t* name = TEST_SERVER_NAME) {
        Counted<IDispatch> object;
        status = com_create(com_class_of_prog_id(name).value_or(IID_NULL), nullptr, CLSCTX_LOCAL_SERVER,
                            IDispatch::IID, com_receive(object));
        return object;
    }
    std::string bound(const char16_t* name) {
        ComMoniker moniker;
        Counted<IDispatch> object;
        status = ComMoniker::parse(name, &moniker);
        if (status >= 0)
            status = moniker.bind(IDispatch::IID, com_receive(object));
        return object ? shown(ComValue(com_variant(object.get()))) : "";
    }

    WorkingFolder folder;
    OleThreadScope entered;
    int32_t status = S_OK;
};

TEST_F(Components, TellTheirTypesInTheLanguageForWhichTheyAreRegistered) {
    constexpr uint32_t JAPANESE = 0x411, GERMAN = 0x407;
    const KX_GUID class_id = *com_new_guid(), library_id = *com_new_guid();
    const Counted library(new ComTypeLibrary);
    library->attributes = {library_id, JAPANESE, 1, 10};
    ASSERT_EQ(library->save(u"types.tlb"), S_OK);
    const std::u16string id = com_guid_text(library_id);
    EXPECT_TRUE(com_registry_set(com_class_key(class_id) + u"\\TypeLib", id));
    EXPECT_TRUE(com_registry_set(u"TypeLib\\" + id + u"\\1.10\\411\\Win32", u"types.tlb"));
    Counted<ITypeLib> found;
    // The user and system defaults accept the Japanese library, while German, which is asked for
    // outright, is refused.
    for (const uint32_t locale : {COM_USER_LOCALE, COM_SYSTEM_LOCALE, JAPANESE})
        EXPECT_EQ(com_types_of_class(class_id, locale, &found), S_OK);
    EXPECT_EQ(com_types_of_class(class_id, GERMAN, &found), TYPE_E_LIBNOTREGISTERED);
    // Version 1.10 satisfies a request for 1.2, because minor versions compare as numbers; as
    // text, "10" would sort before "2".
    EXPECT_EQ(com_registered_types({library_id, JAPANESE, 1, 2}), u"types.tlb");
}

TEST_F(Components, AreCalledWithVariablesAndArrays) {
    const Counted<IDispatch> server = create();
    ASSERT_TRUE(server);
    const ComBounds bounds[] = {{2, 1}, {2, 1}};
    ComValue table(com_variant(com_array_make(VT_I4, bounds)));
    const int32_t corner[] = {2, 2};
    int32_t number = 21;
    ASSERT_EQ(com_array_put(table.array, corner, &number), S_OK);
    EXPECT_EQ(
        com_call(server.get(), u"twice", DISPATCH_METHOD, {com_variant_reference(table.type, &table.array)}),
        S_OK);
    ASSERT_EQ(com_array_get(table.array, corner, &number), S_OK);
    EXPECT_EQ(number, 42);

    ComValue text(com_variant(u"7"));
    EXPECT_EQ(com_call(server.get(), u"Swap", DISPATCH_METHOD,
                       {com_variant_reference(VT_I4, &number), com_variant_reference(VT_BSTR, &text.text)}),
              S_OK);
    EXPECT_EQ(number, 7);
    EXPECT_EQ(shown(text), "42");

    ComValue cell;
    // In a property put the last argument is the value. `text` is "42" by now, so it is the value
    // here and the first index in the get below: 42 and "42", 3.0 and 3 must name the same cell.
    EXPECT_EQ(
        com_call(server.get(), u"Cell", DISPATCH_PROPERTYPUT, {com_variant(42), com_variant(3.0), text}),
        S_OK);
    EXPECT_EQ(com_call(server.get(), u"Cell", DISPATCH_PROPERTYGET, {text, com_variant(3)}, &cell), S_OK);
    EXPECT_EQ(shown(cell), "42");
}

TEST_F(Components, FailWithoutHarm) {
    const Counted<IDispatch> server = create();
    const ComValue word(com_variant(u"broken"));
    ComException exception;
    EXPECT_EQ(com_call(server.get(), u"Fail", DISPATCH_METHOD, {word}, nullptr, &exception),
              DISP_E_EXCEPTION);
    EXPECT_EQ(com_text_view(exception.description), u"broken");
    com_exception_clear(&exception);
    // A caller may leave out the exception record and still gets the code. The same server goes on
    // answering after each of these failures.
    EXPECT_EQ(com_call(server.get(), u"Throw", DISPATCH_METHOD), DISP_E_EXCEPTION);
    EXPECT_EQ(com_call(server.get(), u"Crash", DISPATCH_METHOD), DISP_E_EXCEPTION);
    EXPECT_EQ(com_call(server.get(), u"Echo", DISPATCH_METHOD), DISP_E_BADPARAMCOUNT);
    EXPECT_EQ(com_call(server.get(), u"Echo", DISPATCH_PROPERTYPUT, {word}), DISP_E_MEMBERNOTFOUND);
    EXPECT_EQ(com_call(server.get(), u"Cell", DISPATCH_PROPERTYGET, {word, word}), DISP_E_TYPEMISMATCH);
    EXPECT_EQ(com_call(server.get(), u"None", DISPATCH_METHOD), DISP_E_UNKNOWNNAME);
    EXPECT_FALSE(create(u"No.Such"));
    EXPECT_EQ(status, REGDB_E_CLASSNOTREG);
}

TEST_F(Components, KeepTheirModuleWhileTheyLive) {
    // Unused modules are freed first, or one that merely lingers would count as loaded. The search
    // returns a reference that must be given back, otherwise the check itself would keep the
    // module. Afterwards the pointer is compared with null and no longer followed.
    const auto is_loaded = [] {
        com_free_unused_modules();
        OsModule* module = os_module_find_loaded(TEST_SERVER_MODULE);
        os_module_release(module);
        return module != nullptr;
    };
    // The pointer from create() is released at the end of this statement, so from then on the
    // running entry keeps the object, and with it the module.
    com_register_running(TEST_SERVER, create().get());
    EXPECT_TRUE(is_loaded());
    // Leaving drops the running entry and so the last reference. The com_enter at the end restores
    // what `entered` will undo when the fixture goes.
    com_leave();
    Counted<KX_UNKNOWN> running;
    EXPECT_EQ(com_running_object(TEST_SERVER, &running), MK_E_UNAVAILABLE);
    EXPECT_FALSE(is_loaded());
    EXPECT_EQ(com_enter(), S_OK);
}

TEST_F(Components, AreRegisteredByAFile) {
    const auto import = [](const std::u16string& lines) {
        std::ofstream("a.reg") << "\xFF\xFE"
                               << ShrEncoding(ShrEncoding::UTF16LE).encode(u"REGEDIT4\r\n" + lines);
        return com_import_registration(u"a.reg");
    };
    const std::u16string alias =
        u"; note\r\n\r\n[HKEY_CLASSES_ROOT\\Alias\\CurVer]\r\n@=\"Test.Server\"\r\n\"x\"=\"a\\\\\\\"\"\r\n";
    // The last string is not closed. The good lines before it must not take effect either, as the
    // failing create shows.
    EXPECT_EQ(import(alias + u"@=\"open"), E_INVALIDARG);
    EXPECT_FALSE(create(u"Alias"));
    EXPECT_EQ(import(alias), S_OK);
    EXPECT_TRUE(create(u"alias"));
    EXPECT_EQ(com_registry_text(u"Alias\\CurVer", u"x"), u"a\\\"");
}

TEST_F(Components, AreFoundByTheirFiles) {
    Counted<IStorage> storage;
    // "!" is part of this file name and also starts an item, so a parser cannot simply cut at the
    // first one: the file is a!b.x, followed by the items one and two.
    ASSERT_EQ(com_storage_open(u"a!b.x", COM_NEW_STORAGE, &storage), S_OK);
    storage->SetClass(TEST_SERVER);
    storage = nullptr;
    EXPECT_EQ(bound(u"a!b.x!one\\two"), "a!b.x>one>two");

    std::ofstream("plain.tst") << "text";
    EXPECT_EQ(bound(u"plain.tst"), "");
    EXPECT_EQ(status, MK_E_INVALIDEXTENSION);
    ASSERT_TRUE(com_registry_set(u".tst", TEST_SERVER_NAME));
    EXPECT_EQ(bound(u"plain.tst"), "plain.tst");
    EXPECT_EQ(bound(u"absent.tst"), "");
    EXPECT_EQ(status, MK_E_CANTOPENFILE);

    const Counted<IDispatch> running = create();
    EXPECT_EQ(com_call(running.get(), u"Value", DISPATCH_PROPERTYPUT, {com_variant(5)}), S_OK);
    // The file is still absent, yet the name binds, so running objects are asked before the disk.
    // The relative name has to be made full to match this one.
    com_register_running(u"T:\\absent.tst", running.get());
    EXPECT_EQ(bound(u"absent.tst"), "5");
}

std::string content(const char* path) {
    return {std::istreambuf_iterator<char>(std::ifstream(path).rdbuf()), {}};
}

TEST_F(Components, HaveTypeLibraries) {
    const Counted library(new ComTypeLibrary);
    library->attributes = {*com_new_guid(), 0x411, 2, 3};
    library->documentation = {u"表 100%", u"two\nlines", 5, u"a b.hlp"};
    // The references stay in use while more types are added, so add_type must not move those it
    // has handed out. A name that differs in case alone is refused.
    ComTypeInfo& shell = *library->add_type(TKIND_DISPATCH, u"DThing");
    ComTypeInfo& thing = *library->add_type(TKIND_INTERFACE, u"IThing");
    ComTypeInfo& colours = *library->add_type(TKIND_ENUM, u"Colours");
    EXPECT_FALSE(library->add_type(TKIND_ALIAS, u"COLOURS"));
    shell.guid = TEST_SERVER;
    shell.implement(ComTypeLibrary::dispatch_type());
    shell.implement(thing, IMPLTYPEFLAG_FDEFAULT);
    EXPECT_EQ(colours.add_variable({1, 0, {{VT_I4}}, com_variant(-4)}, u"red"), S_OK);
    // The parameter's type is a chain of pointers: an array of three from index 1, then `colour`,
    // then the enumeration. The check after reading follows the same chain to the value -4.
    const ComType colour = {.type = VT_USERDEFINED, .ref = &colours};
    const ComBounds bounds[] = {{3, 1}};
    const ComParam params[] = {{{VT_CARRAY, &colour, nullptr, bounds}, PARAMFLAG_FIN}};
    // Put and get share the name and the id 7. Another id under the same name is ambiguous,
    // whatever its case.
    EXPECT_EQ(thing.add_function({7, DISPATCH_PROPERTYPUT, 0, params}, {u"Tint", u"to"}), S_OK);
    EXPECT_EQ(thing.add_function({7, DISPATCH_PROPERTYGET}, {u"Tint"}), S_OK);
    EXPECT_EQ(thing.add_function({8}, {u"tint"}), TYPE_E_AMBIGUOUSNAME);
    ASSERT_EQ(library->save(u"a.tlb"), S_OK);

    Counted<ITypeLib> read;
    Counted<ITypeInfo> type;
    const ComFunction* function;
    // The key says 11, the primary language of 0x411 (0x411 & 0x3FF = 0x11), and version 2.3; a
    // request for 0x411 and 2.0 must still find it.
    ASSERT_TRUE(com_registry_set(u"TypeLib\\" + com_guid_text(library->attributes.guid) + u"\\2.3\\11\\Win32",
                                 u"a.tlb"));
    ASSERT_EQ(com_types_load_registered({library->attributes.guid, 0x411, 2, 0}, &read), S_OK);
    ASSERT_EQ(read->GetTypeInfoOfGuid(TEST_SERVER, type.receive()), S_OK);
    // The dispatch type was given no functions of its own; function 0 comes from IThing, its
    // default interface.
    ASSERT_EQ(type->GetFuncDesc(0, &function), S_OK);
    EXPECT_EQ(function->params[0].type.array[0], bounds[0]);
    EXPECT_EQ(function->params[0].type.to->ref->variables()[0].value.i4, -4);
    const char16_t* names[] = {u"TINT", u"to"};
    std::array<int32_t, 2> ids;
    EXPECT_EQ(type->GetIDsOfNames(names, 2, ids.data()), S_OK);
    EXPECT_EQ(ids, (std::array{7, 0}));

    const std::string bytes = content("a.tlb");
    ASSERT_EQ(static_cast<ComTypeLibrary&>(*read).save(u"b.tlb"), S_OK);
    EXPECT_EQ(content("b.tlb"), bytes);
    // Every shorter prefix is tried. Below 8 bytes the format cannot be recognised; from 8 on it
    // is known, and the missing data is the error.
    for (size_t size = 0; size < bytes.size(); ++size) {
        std::ofstream("b.tlb") << bytes.substr(0, size);
        EXPECT_EQ(com_types_load(u"b.tlb", &read), size < 8 ? TYPE_E_UNSUPFORMAT : TYPE_E_INVDATAREAD)
            << size;
    }
}

} // namespace
