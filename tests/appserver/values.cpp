// What needs no connection: the entry table, memory, sequences, exceptions, and the forms of decimals and
// dates.
#include "appserver/server_test.h"
#include "appserver/stubs/zeprepository.h"
#include "shr/values/shr_interchange.h"

#include <cmath>
#include <cstring>

namespace {

using Values = BrokerTest;

TEST_F(Values, EntriesWithoutALibraryAnswerInitialize) {
    const ZepClientLibrary* loaded = nullptr;
    EXPECT_EQ(obZepGetClientLibrary(&loaded), 0);
// The list of entries is expanded into one check for each name, so an entry added to the list is
// covered without a change here.
#define X(Result, name, parameters) EXPECT_TRUE(os_module_symbol(loaded->module, #name)) << #name;
    ZEP_ENTRIES(X)
#undef X

    const ZepClientLibrary missing(nullptr);
    int32_t code = 0;
    // Without a library an entry reports through its code and gives null or false. One that has no
    // result, such as the delete below, simply has to return.
    EXPECT_FALSE(missing.new_ZepORB(&code, nullptr, nullptr));
    EXPECT_EQ(code, ZEP_INITIALIZE);
    EXPECT_FALSE(missing.ZepMemory__alloc("test", 1));
    missing.delete_ZepObjectRef(nullptr);
    // The exception must not leave the guard, even when it is a plain int. The caller learns of it
    // only from the result.
    EXPECT_FALSE(missing.guarded_call("a test", [] { throw 1; }));
}

// Three children share a parent, and each leaves it in a different way: the first is freed with
// it, the second before it, and the third is detached and survives.
TEST_F(Values, AParentFreesTheChildrenThatItStillHas) {
    const ZepClientLibrary& library = zep_library();
    library.ZepMemory_checkOn();
    void* parent = library.ZepMemory__alloc("parent", 3);
    void* children[3];
    for (void*& child : children)
        library.ZepMemory_setParent(child = library.ZepMemory__alloc("child", 5), parent);
    library.ZepMemory_checkOff();
    EXPECT_EQ(library.ZepMemory_size(parent), 3u);
    // With a size so near the limit, adding even a few bytes to it would overflow, so the request
    // must give null and not a small block.
    EXPECT_FALSE(library.ZepMemory__alloc("too much", SIZE_MAX - 8));

    library.ZepMemory_setParent(library.ZepString_alloc(4), children[0]);
    // The parent must forget this child, or freeing the parent would free it a second time.
    library.ZepMemory__free(children[1], 1);
    library.ZepMemory_setParent(children[2], nullptr);
    // This takes the first child and also the text that hangs below it, so only the detached
    // child's 5 bytes remain in use.
    library.ZepMemory__free(parent, 1);
    library.ZepMemory_dump();
    EXPECT_EQ(take_log(), Texts{"in use: 5 bytes of child"});
    library.ZepMemory_traceOn();
    library.ZepMemory__free(children[2], 1);
    library.ZepMemory_traceOff();
    EXPECT_EQ(take_log(), Texts{"freed 5 bytes of child"});
}

TEST_F(Values, SequencesShrinkGrowAndCopyDeeply) {
    Zephra_View view{{"a", "b"}, {"c"}};
    view.set_length(1);
    view.set_length(2);
    // Shrinking leaves the second element in place, and growing again within the maximum brings it
    // back with its old value.
    EXPECT_EQ(view[1][0], "c");

    const Zephra_View copy = view;
    view[0][0] = "changed";
    view.set_length(1);
    // Growing past the maximum moves only the elements within the current length. That is one
    // here, so the old "c" is gone and the second element is empty.
    view.set_length(5);
    EXPECT_EQ(view.maximum(), 5u);
    EXPECT_EQ(view[0][1], "b");
    EXPECT_EQ(view[1].length(), 0u);
    view[0].set_length(3);
    EXPECT_TRUE(view[0][2].is_null());
    // The copy was made before "a" was changed, and it keeps its own text two levels down.
    EXPECT_EQ(copy[0][0], "a");
}

TEST_F(Values, CodesBecomeExceptionsAndNames) {
    // Code 0 raises nothing, and codes outside the known range, such as 31 and -1, become UNKNOWN.
    for (const auto& [code, name] : {std::pair{0, "none"},
                                     {1, "CORBA::UNKNOWN"},
                                     {2, "CORBA::BAD_CONTEXT"},
                                     {17, "CORBA::INITIALIZE"},
                                     {29, "CORBA::TRANSIENT"},
                                     {31, "CORBA::UNKNOWN"},
                                     {-1, "CORBA::UNKNOWN"}})
        EXPECT_EQ(raised_by([code = code] { CORBA_raise_system_exception(code); }), name);
    // Raising through a reference to the base must still throw the derived class, or handlers for
    // the particular exception would miss it.
    EXPECT_THROW(static_cast<const CORBA_Exception&>(CORBA_BAD_PARAM())._raise(), CORBA_BAD_PARAM);
    EXPECT_RAISES(Zephra_LookupError()._raise(), "Zephra::LookupError");

    EXPECT_EQ(zep_exception_class(1), u"CORBAUserException");
    EXPECT_EQ(zep_exception_class(28), u"CORBATransactionRolledback");
    EXPECT_EQ(zep_exception_message_name(77), u"CORBA_UNKNOWN");
    // Class names are found without regard to case, and a name that isn't found gives the unknown
    // code.
    EXPECT_EQ(zep_code_of_class(u"corbabadinvorder"), ZEP_BAD_INV_ORDER);
    EXPECT_EQ(zep_code_of_class(u"n_other"), ZEP_UNKNOWN);
}

TEST_F(Values, TextsThatNameNoObjectAreRefused) {
    const CORBA_ORB orb = CORBA_ORB_init();
    // A port must fit in 16 bits, so 70000 is refused while the text is read, before any
    // connection is tried.
    for (const char* text :
         {"", "iiop://host", "iiop://:1", "iiop://host:70000", "http://host:1", "IOR:0", "IOR:zz"})
        EXPECT_RAISES(orb.resolve_initial_references(text), "CORBA::BAD_PARAM") << text;
    // This text is well formed, so the failure comes from connecting and is a different exception.
    EXPECT_RAISES(orb.resolve_initial_references("iiop://0:0"), "CORBA::COMM_FAILURE");
    EXPECT_RAISES(orb.resolve_initial_references("TransactionCurrent"), "CORBA::COMM_FAILURE");
    EXPECT_RAISES(orb.object_to_string(orb.resolve_initial_references("SSLServiceProvider")),
                  "CORBA::MARSHAL");
    EXPECT_TRUE(orb.resolve_initial_references(orb.object_to_string({}).c_str()).is_nil());

    const std::string whole =
        orb.object_to_string(orb.resolve_initial_references("iiop://a:1;iiops://[::1]:2")).c_str();
    EXPECT_EQ(orb.object_to_string(orb.resolve_initial_references(whole.c_str())), whole.c_str());
    // Starts with the bare prefix "IOR:" and adds two hex digits, which is one byte, at a time. An
    // odd number of digits would be refused earlier as BAD_PARAM, like "IOR:0" above.
    for (size_t size = 4; size < whole.size(); size += 2)
        EXPECT_RAISES(orb.resolve_initial_references(whole.substr(0, size).c_str()), "CORBA::MARSHAL")
            << size;
}

TEST_F(Values, EqualOptionsGiveOneOrb) {
    // Option names ignore case, a name and its value may share one string, and an unknown option
    // makes no difference.
    EXPECT_EQ(orb_with({"-ORBNameServiceURL", "iiop://a:1", "-ORBfoo", "x"}).handle,
              orb_with({"-orbnameserviceurl iiop://a:1"}).handle);
    EXPECT_NE(orb_with({"-ORBAllowPlain", "1"}).handle, orb_with({}).handle);
    EXPECT_RAISES(orb_with({"-ORBReplyTimeout", "soon"}), "CORBA::BAD_PARAM");

    const ZepClientLibrary& library = zep_library();
    const char* const options[] = {"-ORBMaxMessageSize", "1000"};
    int32_t code, count = std::size(options);
    library.ZepORB_init(&code, &count, options);
    EXPECT_EQ(library.default_ZepORB(&code), orb_with({options[0], options[1]}).handle);
    // Starting again without options restores the plain default, which other users of the library
    // in this process rely on.
    library.ZepORB_init(&code, nullptr, nullptr);
    EXPECT_EQ(library.default_ZepORB(&code), orb_with({}).handle);
}

TEST_F(Values, DecimalsHaveAFixedForm) {
    const ZepClientLibrary& library = zep_library();
    // The first byte is the sign, the second the scale, and the rest are decimal digits, two to a
    // byte. So -123.45 is 01, 02 and then 012345, with a leading zero to fill the byte. The scale
    // of 0.0010 is 4, which keeps its last zero.
    for (const auto& [text, form] :
         {std::pair{"0", "000000"},
          {"-123.45", "0102012345"},
          {"0.0010", "000410"},
          {"5192296858534827628530496329220095", "00005192296858534827628530496329220095"},
          {"0.000000000000000000000000000001", "001e01"}}) {
        int32_t code;
        uint8_t* bytes = library.ZepBCD_StringToBinary(&code, text);
        const auto size = static_cast<uint32_t>(library.ZepMemory_size(bytes));
        EXPECT_EQ(hex({bytes, size}), form);
        EXPECT_EQ(ZepString::adopt(library.ZepBCD_BinaryToString(&code, bytes, size)).view(), text);
        library.ZepMemory__free(bytes, 1);
    }
    using Bytes = std::vector<uint8_t>;
    Bytes too_large(32, 0x99);
    too_large[0] = too_large[1] = 0;
    // In turn: no bytes, no digits, a sign other than 0 or 1, a digit above 9, too many bytes, and
    // sixty nines in a form of the longest size.
    for (const Bytes& damaged :
         {Bytes{}, Bytes{0, 0}, Bytes{2, 0, 1}, Bytes{0, 0, 0x1a}, Bytes(33), too_large})
        EXPECT_FALSE(shr_dec_from_bytes(damaged)) << hex(damaged);
}

TEST_F(Values, DatesAndTimesKeepEveryMicrosecond) {
    EXPECT_EQ(shr_date_to_ole(shr_datetime_set(1900, 1, 1, 18, 0, 0, 0)), 2);
    EXPECT_EQ(shr_time_to_ole(shr_datetime_set(1900, 1, 1, 18, 0, 0, 0)), 0.75);
    // The day and the time go through separate doubles. Near the year 9999 a single double of days
    // has steps of about 40 microseconds and would lose the last digits.
    for (const ShrDateTime& moment :
         {shr_datetime_set(1, 1, 1, 0, 0, 0, 1), shr_datetime_set(1899, 12, 29, 6, 0, 0, 0),
          shr_datetime_set(9999, 12, 31, 23, 59, 59, 999'999)}) {
        const auto back = shr_datetime_from_ole(shr_date_to_ole(moment), shr_time_to_ole(moment));
        EXPECT_TRUE(back && std::memcmp(&*back, &moment, sizeof moment) == 0) << moment.year();
    }
    // Before day zero the fraction still counts forward from midnight, so -1.25 means a quarter of
    // a day, or 6 o'clock.
    EXPECT_EQ(shr_time_from_ole(-1.25)->hour, 6);
    // The largest fraction below one must not be rounded up to hour 24.
    EXPECT_EQ(shr_time_from_ole(std::nextafter(1.0, 0))->hour, 23);
    for (const double days : {1e7, -1e7, 1e300, double{NAN}})
        EXPECT_FALSE(shr_date_from_ole(days));
    EXPECT_FALSE(shr_time_from_ole(INFINITY));
}

} // namespace
