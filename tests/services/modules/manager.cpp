// Stands in for the library manager. Its one library, "old.kxl", has its pattern as a comment.
#include "builtins/libraries/fnlibrary.h"

namespace {

struct Manager final : KXLibMgr {
    void Release() override { delete this; }
    void* OpenLibrary(const char16_t* path, uint32_t) override {
        return path == std::u16string_view(u"old.kxl") ? new int : nullptr;
    }
    void CloseLibrary(void* library) override { delete static_cast<int*>(library); }
    void Reserved() override {}
    void EnumerateEntries(void*, const char16_t* pattern, Visit visit, FN_LIBDIR_CONTEXT* listing) override {
        LIB_DIRENTRY<char> entry = {{}, int64_t{1} << 32, 0, "w_\x8A\xBF.srw"};
        std::ranges::copy(std::u16string_view(pattern), entry.comment);
        visit(&entry, listing);
    }
};

} // namespace

void KX_LibMgrFactory(KXLibMgr** out, uint32_t version) {
    *out = version == 9 ? new Manager : nullptr;
}
