#include "ole/floor/kxtxncontext.h"

#include "classes/instances/obcreate.h"
#include "core/context/obmemory.h"
#include "host/services/observices.h"
#include "numbers/fields.h"
#include "ole/kxroi.h"
#include "shr/text/shr_text.h"

namespace {

struct HostNames {
    const char16_t* name;
    const char16_t* short_name;
};

// They stand in the order of KXROI_HOST.
constexpr HostNames HOST_NAMES[] = {
    {u"Korvex ActiveX Server", u"KXActXSvr"},   {u"Korvex Zephra Component", u"KXZephra"},
    {u"Korvex MTS Component", u"KXMTS"},        {u"Korvex EJB Component", u"KXEJB"},
    {u"Korvex NORMAL APP Component", u"KXAPP"}, {u"Korvex NORMAL SERVER Component", u"KXSVR"},
};

class KXTXN_CONTEXTINFO final : public KX_COUNTED<OB_ICONTEXTINFO> {
public:
    int32_t GetName(COB_THIS* ctx, char16_t** out) override { return tell(ctx, &HostNames::name, out); }
    int32_t GetShortName(COB_THIS* ctx, char16_t** out) override {
        return tell(ctx, &HostNames::short_name, out);
    }
    int32_t GetCompanyName(COB_THIS*, char16_t**) override { return E_NOTIMPL; }
    int32_t GetVersionName(COB_THIS*, char16_t**) override { return E_NOTIMPL; }
    int32_t GetMajorVersion(COB_THIS*, int16_t*) override { return E_NOTIMPL; }
    int32_t GetMinorVersion(COB_THIS*, int16_t*) override { return E_NOTIMPL; }
    int32_t GetFixesVersion(COB_THIS*, int16_t*) override { return E_NOTIMPL; }
    int32_t GetHostObject(COB_THIS*, OB_OBJECT**) override { return E_FAIL; }

private:
    int32_t tell(COB_THIS* ctx, const char16_t* HostNames::*which, char16_t** out) const {
        if (host_ >= std::size(HOST_NAMES))
            return E_NOTIMPL;
        *out = ob_dup_string(ctx, HOST_NAMES[host_].*which);
        return *out ? S_OK : E_OUTOFMEMORY;
    }

    const uint32_t host_ = static_cast<uint32_t>(KXROI_HostKind());
};

} // namespace

// The keywords have no interface of the host, and so are the environment's.
int32_t KXTXN_CONTEXT::GetService(COB_THIS* ctx, const char16_t* name, OB_OBJECT*, OB_OBJECT** out) {
    *out = nullptr;
    const bool is_information = shr_names_equal(name, u"ContextInformation");
    if (is_information || shr_names_equal(name, u"Keyword"))
        *out = ob_create_by_name(ctx, is_information ? u"ContextInformation" : u"ContextKeyword");
    if (*out && is_information) {
        OB_ICONTEXTINFO* information = Counted(new KXTXN_CONTEXTINFO).detach();
        ob_set_longptr_field(ctx, *out, fields::contextinformation::interface,
                             reinterpret_cast<uintptr_t>(information));
    }
    return *out ? S_OK : E_FAIL;
}
