// The dispatcher over the component layer. Its connections are in kxoledispatcher.cpp, and its calls in
// kxolecalls.cpp.
#pragma once

#include "com/com_classes.h"
#include "ole/client/kxroidsp.h"
#include "ole/values/kxoleut.h"

#include <unordered_map>

class KXOLEDISPATCHER final : public KXROIDISPATCHER {
public:
    // The thread must have an application.
    KXOLEDISPATCHER(COB_THIS* ctx, OB_OBJECT* owner) : KXROIDISPATCHER(ctx, owner) {}

    int32_t OpenNew(std::u16string_view class_name) override;
    int32_t Open(const KXROI_CONNECTINFO& request) override;
    int32_t OpenNewRemote(const KXROI_CONNECTINFO& request) override;
    int32_t OpenRemote(const KXROI_CONNECTINFO& request) override;
    int32_t Assign(IDispatch* object) override;
    void Clear() override;

    IDispatch* GetIDispatch() const override { return dispatch_.get(); }
    Counted<KX_UNKNOWN> GetNativePointer() const override { return identity_; }

    int32_t CallMethod(const KXROI_DISPATCHCALL& request) override;
    int32_t GetProperty(const KXROI_DISPATCHPROP& request) override;
    int32_t SetProperty(const KXROI_DISPATCHPROP& request) override;
    int32_t EnumMethods(const KXROI_LISTBOXINFO& request) override;

private:
    class Invocation;

    struct Member {
        int32_t id = DISPID_UNKNOWN;
        std::shared_ptr<const std::vector<KXOLE_PARAMETER>> parameters; // of a method that is described
        uint16_t property_type = VT_VARIANT;                            // what a described property takes
    };
    // Names are the same without regard to case.
    struct NameRules {
        using is_transparent = void;
        size_t operator()(std::u16string_view name) const;
        bool operator()(std::u16string_view a, std::u16string_view b) const;
    };

    void abandon() override { Clear(); }

    // What the object tells of its members. A script's instance converts for itself.
    Counted<ITypeInfo> description() const;
    uint16_t own_flag() const { return is_own_ ? KXOLEINBOUND::CALLED_BY_SCRIPT : uint16_t{0}; }

    bool is_transactional() const;
    int32_t create(const KX_GUID& class_id, Counted<KX_UNKNOWN>* out);
    int32_t connect(Counted<KX_UNKNOWN> identity, Counted<IDispatch> object, int32_t failure);
    int32_t connect(const Counted<KX_UNKNOWN>& identity, int32_t failure);
    template <class Activate>
    int32_t connect_remotely(int32_t failure, const Activate& activate);

    // Looking up a name answers as the server's GetIDsOfNames does.
    int32_t LookupName(const char16_t* name, Member* out);
    int32_t GetIDsOfNames(const char16_t* name, int32_t* id);
    void check_members();

    // They give nothing when the script wants another attempt.
    std::optional<int32_t> try_call(const KXROI_DISPATCHCALL& request);
    std::optional<int32_t> try_get(const KXROI_DISPATCHPROP& request);
    std::optional<int32_t> try_set(const KXROI_DISPATCHPROP& request);

    Counted<KX_UNKNOWN> identity_; // Both are there, or neither.
    Counted<IDispatch> dispatch_;
    bool is_own_ = false; // It is a script's instance.

    // What is known of the members outlasts a connection, and serves the next object of the same type.
    std::unordered_map<std::u16string, Member, NameRules, NameRules> members_;
    std::optional<KX_GUID> members_type_;
    bool are_members_checked_ = false;
};
