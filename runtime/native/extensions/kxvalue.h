// The value objects and argument lists that native code sees.
//
// A cell that a value object owns holds its instance as script data does, so the session marks it for the
// collector. Clearing it can run a script, and is a call in plain sight.
#pragma once

#include "kx_class.h"
#include "native/extensions/kxcells.h"

#include <memory>
#include <span>
#include <vector>

// It stands for a cell that is another's.
class CKX_Value : public IKX_Value {
public:
    CKX_Value(COB_THIS* ctx, const KXPlace& place)
        : ctx_(ctx), node_(place.cell), group_(place.group), is_any_(place.is_any) {}
    CKX_Value(const CKX_Value&) = delete;
    CKX_Value& operator=(const CKX_Value&) = delete;

    kxRuntimeClass GetClass() final;
    uint16_t GetType() final { return target().type; }
    uint32_t IsArray() final { return target().is_array(); }
    uint32_t IsObject() final {
        return ob_names_class(target().type) && target().storage() == OB_KIND_POINTER;
    }
    uint32_t IsEnumerated() final { return kx_is_enumerated(target()); }
    uint32_t IsReference() final { return node_->is_packet(); }
    uint32_t IsNull() final { return target().is_null(); }
    uint32_t IsReadOnly() final { return is_declared_read_only_ || kx_is_read_only(target()); }
    kxResult Nullify() final { return kx_nullify(ctx_, place()); }

#define KX_ACCESSORS(Name, T, type)                                                                          \
    T Get##Name() final {                                                                                    \
        return kx_load<T>(place().cell, type);                                                               \
    }                                                                                                        \
    kxResult Set##Name(T value) final {                                                                      \
        return set(kx_lend(value, type));                                                                    \
    }
    KXX_TYPES_BEFORE_STRING(KX_ACCESSORS)
    KX_ACCESSORS(Bool, kxBoolean, KXT_BOOLEAN)
    KX_ACCESSORS(Uint, uint16_t, KXT_UINT)
    KX_ACCESSORS(Ulong, uint32_t, KXT_ULONG)
    KX_ACCESSORS(Blob, kxBlob, KXT_BLOB)
    KX_ACCESSORS(Date, kxDate, KXT_DATE)
    KX_ACCESSORS(Time, kxTime, KXT_TIME)
    KX_ACCESSORS(DateTime, kxDateTime, KXT_DATETIME)
    KX_ACCESSORS(Char, char16_t, KXT_CHAR)
    KX_ACCESSORS(LongLong, int64_t, KXT_LONGLONG)
    KX_ACCESSORS(Byte, uint8_t, KXT_BYTE)
    KX_ACCESSORS(Object, kxInstance, KXT_NONE)
    KX_ACCESSORS(Array, kxArray, KXT_NONE)
#undef KX_ACCESSORS
    kxString GetString() final {
        return kx_load<kxString>(place().cell, KXT_STRING);
    }
    kxResult SetStringHandle(kxString value) final {
        return set(kx_lend(value, KXT_STRING));
    }
    kxResult SetString(const char16_t* text) final; // It reads bytes while an ANSI module is being served.

    virtual ~CKX_Value() = default;
    virtual void clear() {}
    // Whether nobody but native code reads its data any more.
    virtual bool may_be_emptied() const {
        return false;
    }

    KXPlace place() const; // A reference is followed anew each time.
    OBDATA& node() const {
        return *node_;
    }

protected:
    COB_THIS* const ctx_;
    OBDATA* const node_;
    uint16_t group_;
    bool is_any_;
    bool is_declared_read_only_ = false;

private:
    const OBDATA& target() const;
    kxResult set(const OBDATA& value);
};

// It has a cell of its own, which starts as a null of the type `any`.
class CKX_DataValue final : public CKX_Value {
public:
    explicit CKX_DataValue(COB_THIS* ctx) : CKX_Value(ctx, {&own_, OB_NO_GROUP}) { reset(); }

    void clear() override;
    bool may_be_emptied() const override { return !own_.is_packet() && !kx_is_read_only(own_); }

    // A cleared value can be declared, prepared, or receive an argument.
    void declare(OB_GROUP* group, uint16_t type);                // It stays null.
    void prepare(OB_GROUP* group, const OB_ARGUMENT& parameter); // It gets what a new variable has.
    [[nodiscard]] bool receive(OB_GROUP* group, const OB_ARGUMENT& parameter, OBDATA* argument);

    // It takes the value over, with its type. An instance stays with its other holders too.
    void take(OBDATA* value, uint16_t group);

private:
    void reset();

    OBDATA own_;
    bool owns_packet_ = false;
};

// The arguments and the result of one call. The session uses a list again and again.
class CKX_Arguments final : public IKX_Arguments {
public:
    enum class Use { None, IntoModule, IntoScript };

    explicit CKX_Arguments(COB_THIS* ctx) : result(ctx), ctx_(ctx) {}

    int16_t GetCount() override { return static_cast<int16_t>(count_); }
    IKX_Value* GetAt(int16_t index) override;

    std::span<const std::unique_ptr<CKX_DataValue>> values() const { return {values_.data(), count_}; }
    CKX_DataValue* append(); // The others stay where they are. It is null when the list is full.
    void clear_arguments();

    // Declares the result as the prototype does, and gives the record that native code sees.
    KXCallRecord record_for(OB_GROUP* group, const OB_PROTOTYPE& prototype);

    CKX_DataValue result;
    Use use = Use::None;

private:
    COB_THIS* const ctx_;
    std::vector<std::unique_ptr<CKX_DataValue>> values_; // Those behind the count are cleared.
    size_t count_ = 0;
};
