// An automation server for tests.
#include "../test_server.h"
#include "com/com_array.h"
#include "com/com_running.h"

#include <map>
#include <stdexcept>

namespace {

// Offers an automation object whose members each show one way in which a call can go: values kept
// and returned, variables changed through references, errors, an exception and a crash. The
// MEMBERS table leads a call to a free function, which gets the object, the arguments in declared
// order and a place for the result. State lies in the value and the cells of each Server. This
// counter, raised by the constructor and lowered by the destructor, decides whether the module may
// be unloaded.
std::atomic<int> live_objects = 0;

class Server final : public ComDispatchObject<Server, IPersistFile, IOleItemContainer> {
public:
    Server();
    ~Server() override { --live_objects; }

    int32_t GetClassID(KX_GUID* out) override {
        *out = TEST_SERVER;
        return S_OK;
    }
    int32_t IsDirty() override { return S_FALSE; }
    int32_t Load(const char16_t* file, uint32_t) override {
        // The file is not opened: its name becomes the value, which shows a test what path
        // arrived.
        value = ComValue(com_variant(file));
        return S_OK;
    }
    int32_t Save(const char16_t*, int32_t) override { return E_NOTIMPL; }
    int32_t SaveCompleted(const char16_t*) override { return E_NOTIMPL; }
    int32_t GetCurFile(char16_t**) override { return E_NOTIMPL; }

    // An item's value is the way to it.
    int32_t GetObject(const char16_t* item, const KX_GUID& interface, void** out) override {
        // Each item is a new server, so ways can be chained: item "b" of a server with value "a"
        // has the value "a>b". The local reference ends on return, and the one from QueryInterface
        // remains.
        const Counted inner(new Server);
        inner->value = ComValue(com_variant(std::u16string(com_text_view(value.text)) + u'>' + item));
        return inner->QueryInterface(interface, out);
    }

    ComValue value;
    std::map<std::pair<int32_t, int32_t>, ComValue> cells;
};

int32_t get_value(void* self, ComVariant*, ComVariant* result) {
    return com_variant_copy(result, Server::of(self).value);
}

int32_t put_value(void* self, ComVariant* in, ComVariant*) {
    return com_variant_copy(&Server::of(self).value, in[0]);
}

int32_t get_cell(void* self, ComVariant* in, ComVariant* result) {
    // Reading a cell that was never written creates it, empty, and gives that empty value.
    return com_variant_copy(result, Server::of(self).cells[{in[0].i4, in[1].i4}]);
}

int32_t put_cell(void* self, ComVariant* in, ComVariant*) {
    return com_variant_copy(&Server::of(self).cells[{in[0].i4, in[1].i4}], in[2]);
}

int32_t echo(void*, ComVariant* in, ComVariant* result) {
    return com_variant_copy(result, in[0]);
}

int32_t swap(void*, ComVariant* in, ComVariant*) {
    // Exchanges the contents of the caller's two variables without copying, so each text or object
    // has one owner throughout.
    std::swap(*in[0].variant, *in[1].variant);
    return S_OK;
}

// Doubles each element where it lies.
int32_t twice(void*, ComVariant* in, ComVariant*) {
    const ComVariant array = com_variant_value(in[0]);
    int32_t result = array.type & VT_ARRAY ? S_OK : DISP_E_TYPEMISMATCH;
    // Stops at the first element that is no number or cannot be stored. Those before it stay
    // doubled.
    for (size_t position = 0; result >= 0 && position < com_array_count(array.array); ++position) {
        const ComVariant element = com_array_element(array.array, position);
        ComVariant number;
        result = com_variant_change(&number, element, VT_R8);
        // The element refers to its place in the array, so storing through it changes the caller's
        // array: 3 becomes 6.
        if (result >= 0)
            result = com_variant_store(element, com_variant(2 * number.r8));
    }
    return result;
}

int32_t fail(void*, ComVariant* in, ComVariant*) {
    return com_raise({TEST_SERVER_NAME, std::u16string(com_text_view(in[0].text)), u"server.hlp", 7});
}

int32_t break_down(void*, ComVariant*, ComVariant*) {
    return com_raise({TEST_SERVER_NAME, u"broken"});
}

// Replaces the text, and fails after that.
int32_t spoil(void*, ComVariant* in, ComVariant*) {
    // The store comes before the failure, so a caller can be tested for what it does with a
    // changed reference when the call fails.
    std::ignore = com_variant_store(in[0], ComValue(com_variant(u"new")));
    return E_FAIL;
}

int32_t throw_exception(void*, ComVariant*, ComVariant*) {
    throw std::runtime_error("thrown");
}

int32_t crash(void*, ComVariant*, ComVariant*) {
    // Unlike the exception above, this cannot be caught in C++; it ends the process unless a
    // signal handler steps in.
    __builtin_trap();
}

int32_t call_back(void*, ComVariant* in, ComVariant* result) {
    // Calls the named method on the caller's object with one argument while the outer call is
    // still running, and passes on its result.
    return in[0].dispatch ? com_call(in[0].dispatch, in[1].text, DISPATCH_METHOD, {in[2]}, result)
                          : E_POINTER;
}

// A reference to a variant, so the function can change the caller's variable, including its type.
constexpr uint16_t ANY_VARIABLE = VT_BYREF | VT_VARIANT;
const ComMember MEMBERS[] = {
    {DISPID_VALUE, u"Value", DISPATCH_PROPERTYGET, VT_VARIANT, {}, get_value},
    {DISPID_VALUE, u"Value", DISPATCH_PROPERTYPUT, VT_VOID, {{u"value", VT_VARIANT}}, put_value},
    {1, u"Cell", DISPATCH_PROPERTYGET, VT_VARIANT, {{u"row", VT_I4}, {u"column", VT_I4}}, get_cell},
    {1,
     u"Cell",
     DISPATCH_PROPERTYPUT,
     VT_VOID,
     {{u"row", VT_I4}, {u"column", VT_I4}, {u"value", VT_VARIANT}},
     put_cell},
    {2, u"Echo", DISPATCH_METHOD, VT_VARIANT, {{u"value", VT_VARIANT}}, echo},
    {3, u"Swap", DISPATCH_METHOD, VT_VOID, {{u"a", ANY_VARIABLE}, {u"b", ANY_VARIABLE}}, swap},
    {4, u"Twice", DISPATCH_METHOD, VT_VOID, {{u"array", ANY_VARIABLE}}, twice},
    {5, u"Fail", DISPATCH_METHOD, VT_VOID, {{u"description", VT_BSTR}}, fail},
    {6, u"Throw", DISPATCH_METHOD, VT_VOID, {}, throw_exception},
    {7, u"Crash", DISPATCH_METHOD, VT_VOID, {}, crash},
    {8,
     u"CallBack",
     DISPATCH_METHOD,
     VT_VARIANT,
     {{u"object", VT_DISPATCH}, {u"method", VT_BSTR}, {u"argument", VT_VARIANT}},
     call_back},
    {9, u"Broken", DISPATCH_PROPERTYGET, VT_VARIANT, {}, break_down},
    {9, u"Broken", DISPATCH_PROPERTYPUT, VT_VOID, {{u"value", VT_VARIANT}}, break_down},
    {10, u"Spoil", DISPATCH_METHOD, VT_VOID, {{u"text", VT_BYREF | VT_BSTR}}, spoil},
};

// Stands below the table because it hands MEMBERS to the base class.
Server::Server() : ComDispatchObject(MEMBERS) {
    ++live_objects;
}

} // namespace

extern "C" [[gnu::visibility("default")]] int32_t DllGetClassObject(const KX_GUID& class_id,
                                                                    const KX_GUID& interface, void** out) {
    *out = nullptr;
    return class_id == TEST_SERVER ? ComFactory<Server>::make()->QueryInterface(interface, out)
                                   : CLASS_E_CLASSNOTAVAILABLE;
}

extern "C" [[gnu::visibility("default")]] int32_t DllCanUnloadNow() {
    // S_FALSE keeps the module loaded while a server lives, as its code is still needed for the
    // release.
    return live_objects ? S_FALSE : S_OK;
}
