// Sessions on several threads use one module and one loaded class at once.
#include "native/descriptions/kximport.h"
#include "support/source_library.h"
#include "test_module.h"

#include <latch>
#include <thread>

namespace {

using ExtensionThreads = SourceLibrary;

// The class is converted once, before the threads start. Each thread then opens its own session on
// the library and calls the same routine.
TEST_F(ExtensionThreads, EachSessionIsToldOnceOfItsStartAndItsEnd) {
    constexpr int SESSIONS = 2;
    TestModule module(u"native_wide.dll");
    module.description = u"class n_ext from nonvisualobject\nfunction long twice(long n)\nend class\n";
    module.invoke = [](const Call& call) {
        return call.result().SetLong(call[0].GetLong() * 2);
    };
    ASSERT_EQ(ob_convert_kxx_to_native_groups(ctx, library(), module.file), OB_CONVERTED) << errors();

    std::latch ready(SESSIONS);
    const auto work = [&] {
        IKX_VM* vm;
        KX_GetVM(&vm);
        const char16_t* libraries[] = {library()};
        IKX_Session* session = nullptr;
        // The result is checked only after the latch. A thread that left before arriving would
        // keep the other waiting forever.
        vm->NewSession(nullptr, libraries, 1, &session);
        ready.arrive_and_wait();
        ASSERT_TRUE(session);
        kxRuntimeClass type = session->FindClass(session->FindGroup(u"n_ext", KXG_USEROBJECT), u"n_ext");
        for (int32_t i = 0; i < 20; ++i) {
            KXCallRecord call;
            session->AddLongArgument(&call, i, 0);
            // Each pass makes a new object and never destroys it, so ending the 20 of them is left
            // to the session's release.
            session->CallObjectRoutine(session->NewObject(type),
                                       session->FindRoutineIndex(type, u"twice", 0, u"", 1), &call);
            EXPECT_EQ(call.result->GetLong(), 2 * i);
            session->DisposeCall(&call);
        }
        session->Release();
    };
    std::vector<std::jthread> threads;
    for (int i = 0; i < SESSIONS; ++i)
        threads.emplace_back(work);
    // Destroying a jthread joins it, so both sessions are released before the counts are read.
    threads.clear();
    EXPECT_EQ(module.attached, SESSIONS);
    EXPECT_EQ(module.detached, SESSIONS);
    EXPECT_EQ(module.objects, 0);
}

} // namespace
