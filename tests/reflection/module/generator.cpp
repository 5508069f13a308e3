// A module with one generator, which is its own factory and definition. It makes the ids whose first part is
// even.
#include "kxi.h"

namespace {

struct Generator final : KXIGeneratorFactory, KXIGenerator, KXIGeneratorDef {
    int32_t QueryInterface(const KXIID&, void** out) override {
        *out = static_cast<KXIGenerator*>(this);
        return KXRESULT_OK;
    }
    uint32_t AddRef() override { return 1; }
    uint32_t Release() override { return 1; }

    KXRESULT CreateGenerator(const KXCLSID& id, KXIUnknown** out) override {
        *out = static_cast<KXIGenerator*>(this);
        return id.data1 % 2 ? KXRESULT_FAIL : KXRESULT_OK;
    }
    KXRESULT Reserved3() override { return KXRESULT_FAIL; }
    KXRESULT GetDefinition(KXIGeneratorDef** out) override {
        *out = this;
        return KXRESULT_OK;
    }
    KXRESULT GetName(const char16_t** out) override {
        *out = u"Forms";
        return KXRESULT_OK;
    }
} generator;

} // namespace

extern "C" [[gnu::visibility("default")]] KXRESULT CreateKXIGeneratorFactory(KXIGeneratorFactory** out) {
    *out = &generator;
    return KXRESULT_OK;
}
