// Each way to host the engine that examples/host doesn't show. It is compiled against the installed headers
// alone, and tells what it gets; its application is that of the test that runs it (executables.cpp).
#include <kxhosts.h>

#include <cstdio>

namespace {

constexpr char16_t NAME[] = u"app", FILE_NAME[] = u"./app";
const char16_t* const LIBRARIES[] = {FILE_NAME};

void tell(const char* what, long result) {
    std::printf("%s: %ld\n", what, result);
    std::fflush(stdout); // The scripts write there too.
}

// Members are initialised in the order of their declaration: ok has to come before session, whose
// initialiser writes to it, or its own 0 would overwrite the answer. The session is given the
// heap, so it is destroyed first.
struct Runtime {
    ShrHeap* const heap = shr_heap_create(0);
    uint32_t ok = 0;
    COB_THIS* const session = FN_RuntimeCreate(nullptr, NAME, LIBRARIES, 1, heap, 0, nullptr, &ok);

    ~Runtime() {
        FN_RuntimeDestroy(session);
        shr_heap_destroy(heap);
    }
};

// Wraps the creators that return a code and hand the object over through a pointer. A negative
// code is a failure and gives null; out has no value before the call, so it isn't read then.
template <class T>
T* made(KXRESULT (*create)(COB_THIS*, T**), COB_THIS* session) {
    T* out;
    return create(session, &out) < 0 ? nullptr : out;
}

void call_an_object(COB_THIS* runtime) {
    KXIString *class_name, *function;
    CreateKXIString(u"n_sum", &class_name);
    CreateKXIString(u"of_numbers", &function);
    KXISessionRuntime* borrowed = made(CreateKXISessionRuntime, runtime);
    void* session = nullptr;
    borrowed->QueryInterface(KXISession::ID, &session);
    KXIInstance* sum;
    CreateKXIInstanceByName(class_name, static_cast<KXISession*>(session), &sum);
    KXIValue* result;
    int32_t total = 0;
    // There is a result to read and release only after success; otherwise total keeps its 0, and
    // that is what is told.
    if (sum->InvokeByName(function, nullptr, 0, &result, nullptr, nullptr) >= 0) {
        result->GetLong(&total);
        result->Release();
    }
    tell("sum", total);
    // The void pointer has to become the KXISession that it was queried as before it can become
    // its base. The object goes before the session that it was made with.
    for (KXIUnknown* used :
         {static_cast<KXIUnknown*>(sum), static_cast<KXIUnknown*>(static_cast<KXISession*>(session)),
          static_cast<KXIUnknown*>(borrowed), static_cast<KXIUnknown*>(class_name),
          static_cast<KXIUnknown*>(function)})
        used->Release();
}

void run_guests(COB_THIS* session) {
    uint16_t group;
    const uint32_t window_class = ob_global_reference(session, u"w_step", &group);
    const FN_GUEST_APPLICATION guest = {.library = FILE_NAME, .name = NAME};
    tell("application", FN_RunApplication(session, &guest));
    tell("window", FN_RunWindow(session, &guest, window_class, 0));
}

void open_a_form(COB_THIS* session) {
    uint16_t group;
    KXW_RegisterClass(u"Frame", KXW_DefaultProc);
    const kxWindow frame = KXW_CreateWindow(u"Frame", 0, u"Host", 0, 0, 0, 400, 300, 0);
    const kxWindow client = KXW_CreateWindow(u"mdiclient", 0, u"", 0x50000000, 0, 0, 400, 300, frame);
    // Static, so that the callback can reach it without a capture: only a lambda without captures
    // turns into a plain function pointer.
    static kxWindow opened;
    const FN_FORM form = {.active_window = frame,
                          .mdi_client = client,
                          .callback = [](kxWindow window, uint32_t, kxWindow, intptr_t) -> kxMenu {
                              opened = window;
                              return 0;
                          },
                          .window_class = ob_global_reference(session, u"w_step", &group)};
    tell("form", FN_RunForm(session, &form));
    tell("its window", FN_RtHandle(session, opened));
}

void run_a_helper() {
    FN_HELPER_STATUS status;
    FN_RunHelperApp(nullptr, NAME, LIBRARIES, 1, 0, u"help", nullptr, &status);
    FN_TerminateHelperApps();
    tell("helper", status);
}

} // namespace

int main() {
    {
        // The block ends this runtime, and its heap, before the next one is created.
        const Runtime runtime;
        tell("runtime", runtime.ok);
        call_an_object(runtime.session);
        run_guests(runtime.session);
    }
    {
        const Runtime runtime;
        open_a_form(runtime.session);
    }
    run_a_helper();
}
