// A script's instance as a client drives it: by the names of its public variables and functions.
#pragma once

#include "com/com_hosting.h"
#include "ole/server/kxolemembers.h"
#include "ole/server/kxolesession.h"

class KXOLEINBOUNDAUTOMATIONOBJECT final : public ComObject<KXOLEINBOUND, ISupportErrorInfo, IObjectControl> {
public:
    // With a class name the instance was made for it, and is destroyed with it. Without one it is only held.
    KXOLEINBOUNDAUTOMATIONOBJECT(KXOLEKORVEXSESSION& session, OB_OBJECT* instance,
                                 std::u16string class_name = {}, const KX_GUID& class_id = IID_NULL);

    const std::vector<KXOLE_MEMBER>& GetMembers();

    bool BelongsToRuntime(const COB_THIS* ctx) override { return ctx == session_->GetContext(); }
    OB_OBJECT* GetInstance() override { return instance_.get(); }

    int32_t GetTypeInfoCount(uint32_t* count) override;
    // Only a class that is registered with a type library has one.
    int32_t GetTypeInfo(uint32_t index, uint32_t locale, ITypeInfo** out) override;
    int32_t GetIDsOfNames(const KX_GUID& interface, const char16_t* const* names, uint32_t count,
                          uint32_t locale, int32_t* ids) override;
    // The subscripts of an array are taken in the order in which they lie in the call.
    int32_t Invoke(int32_t id, const KX_GUID& interface, uint32_t locale, uint16_t flags, ComCall* call,
                   ComVariant* result, ComException* exception, uint32_t* bad_argument) override;
    int32_t InterfaceSupportsErrorInfo(const KX_GUID&) override { return S_OK; }

    // A transaction server's calls become events of the instance.
    int32_t Activate() override;
    void Deactivate() override;
    int32_t CanBePooled() override;

private:
    class Use;

    ~KXOLEINBOUNDAUTOMATIONOBJECT() override;
    int16_t fire(const char16_t* system_event);

    const Counted<KXOLEKORVEXSESSION> session_;
    RootHolder instance_;
    const std::u16string class_name_;
    const KX_GUID class_id_;
    Counted<ITypeInfo> type_;
    std::vector<KXOLE_MEMBER> members_; // It is built on first use.
};

// Sets the flag of each array of bytes among the arguments, the last of which comes first, where the only
// routine of that name takes a blob. The result is 0.
KX_API int32_t KXOLE_CheckFuncConvertToBlob(COB_THIS* ctx, OB_OBJECT* instance, const char16_t* name,
                                            const ComVariant* arguments, uint32_t count, uint32_t* flags);
