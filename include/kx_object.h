// Script instances as the whole engine sees them.
//
// An instance lives while somebody holds it: a holder is the address of a word with the instance's pointer in
// it, registered with the instance (runtime/core/context/objapi.h), which writes null there when it goes. So
// a holder must be unregistered before its storage ends, and re-registered when it moves.
#pragma once

#include "kx_types.h"
#include "kx_unknown.h"

class OB_RUNTIME_CLASS;

// A class as found: the group's data and the handle in its class table.
struct OB_CLASS_REF {
    OB_GROUP* group;
    uint16_t handle;
};

enum OB_HOLDER_KIND : uint32_t {
    OB_HOLDER_ROOT = 0,   // engine code, requests, packets, calls in progress: the collector can't see it
    OB_HOLDER_TRACED = 1, // a variable, field or element: the collector reaches it, and it saves no cycle
    OB_HOLDER_WEAK = 2,   // a native record that must see the instance die: doesn't keep it
};

// The holders of one instance. Most have one or two, some have 100,000, and scripts let them go in any order:
// so this is a hash table, whose first cells are in the record itself.
class OB_HOLDERS {
public:
    OB_HOLDERS() = default;
    OB_HOLDERS(const OB_HOLDERS&) = delete;
    OB_HOLDERS& operator=(const OB_HOLDERS&) = delete;
    ~OB_HOLDERS() { clear(); }

    // False without memory.
    [[gnu::always_inline]] bool add(OB_OBJECT** word, OB_HOLDER_KIND kind) {
        if (table_ != own_ || used_ == capacity()) [[unlikely]]
            return add_to_table(word, kind);
        own_[used_++] = reinterpret_cast<uintptr_t>(word) | kind;
        return true;
    }
    [[gnu::always_inline]] bool remove(OB_OBJECT** word, OB_HOLDER_KIND* kind) {
        if (table_ != own_) [[unlikely]]
            return remove_from_table(word, kind);
        uint32_t place = 0;
        while (place < used_ && word_in(own_[place]) != word)
            ++place;
        if (place == used_)
            return false;
        *kind = kind_in(own_[place]);
        own_[place] = own_[--used_];
        own_[used_] = 0;
        return true;
    }
    void clear();
    template <class Visit>
    void for_each(Visit visit) const; // with word and kind

private:
    // A cell is a word's address with the kind in the bits that its alignment leaves free, or 0. One cell at
    // least is 0.
    static constexpr uint32_t OWN_BITS = 2;
    static constexpr uintptr_t KIND_BITS = 3;
    static_assert(OB_HOLDER_WEAK <= KIND_BITS && alignof(OB_OBJECT*) > KIND_BITS);

    static OB_OBJECT** word_in(uintptr_t cell) { return reinterpret_cast<OB_OBJECT**>(cell & ~KIND_BITS); }
    static OB_HOLDER_KIND kind_in(uintptr_t cell) { return static_cast<OB_HOLDER_KIND>(cell & KIND_BITS); }

    bool add_to_table(OB_OBJECT** word, OB_HOLDER_KIND kind);
    bool remove_from_table(OB_OBJECT** word, OB_HOLDER_KIND* kind);
    uint32_t capacity() const { return 1u << bits_; }
    uint32_t home(uintptr_t cell) const;
    void put(uintptr_t cell);
    bool resize(uint32_t bits);

    uintptr_t own_[1u << OWN_BITS] = {}; // Filled from the first on; all 0 while the table is elsewhere.
    uintptr_t* table_ = own_;
    uint32_t bits_ = OWN_BITS;
    uint32_t used_ = 0;
};

// The operations that don't apply to a kind of instance answer OB_NOT_SUPPORTED and set their result to
// nothing.
class OB_OBJECT : public KX_UNKNOWN {
public:
    OB_OBJECT() = default;
    OB_OBJECT(const OB_OBJECT&) = delete;
    OB_OBJECT& operator=(const OB_OBJECT&) = delete;
    virtual ~OB_OBJECT();

    int32_t QueryInterface(const KX_GUID& interface, void** out) override;
    uint32_t AddRef() override { return 1; } // holders count, references don't
    uint32_t Release() override { return 1; }

    // Runs the destructor event and ends the instance. `release`: the last holder went; `force`: also when
    // the event fails.
    virtual int32_t destroy(bool release, bool force);
    virtual int32_t getClassRef(OB_RUNTIME_CLASS** out);
    virtual int32_t getClassName(const char16_t** out);
    virtual int32_t getParent(OB_OBJECT** out);
    virtual int32_t getFieldCount(uint32_t* out);
    virtual int32_t getBaseFieldCount(uint32_t* out);
    virtual int32_t getProperty(uint32_t index, OBDATA* out); // a borrowed copy of the field's cell
    virtual int32_t getPropertyItem(uint32_t item, OBDATA* out);
    virtual int32_t getFieldAddress(uint32_t index, OBDATA** out);
    // Takes the value's data over and clears its word; what it leaves there, as after a failure, is still the
    // caller's. Data in a slot's own room is copied. An instance is held by the field as well as by its old
    // holders.
    virtual int32_t setProperty(uint32_t index, OBDATA* value);
    virtual int32_t invokeDynamic(OB_RUNTIME_CLASS* as, uint32_t event, const char16_t* name, uint32_t count,
                                  OBDATA* arguments, OBDATA* result);
    virtual int32_t invokeStatic(OB_RUNTIME_CLASS* as, uint32_t vtable_id, uint32_t count, OBDATA* arguments,
                                 OBDATA* result);
    virtual int32_t invokeDynamicAsync(OB_RUNTIME_CLASS* as, uint32_t event, const char16_t* name,
                                       uint32_t count, OBDATA* arguments);
    virtual int32_t invokeStaticAsync(OB_RUNTIME_CLASS* as, uint32_t vtable_id, uint32_t count,
                                      OBDATA* arguments);
    virtual bool isProxy() { return false; }
    virtual bool isUsed() { return false; }
    virtual void markUsed() {}
    virtual void clearUsed() {}
    virtual void markUsedIfCounted();
    virtual int32_t clone(OB_OBJECT** out);
    virtual int32_t moveHolders(OB_OBJECT* target);
    // The field's cell for writing; 1, or 0 and null when there is none.
    virtual int32_t getFieldLvalue(uint32_t index, OBDATA** out);

    // Without memory for its record a holder keeps the instance for good.
    [[gnu::always_inline]] int32_t insertReference(OB_OBJECT** holder, OB_HOLDER_KIND kind) {
        const bool is_done = holders_.add(holder, kind);
        count(is_done ? kind : OB_HOLDER_ROOT, 1);
        return is_done ? KX_OK : KX_OUT_OF_MEMORY;
    }
    // KX_FAIL when it isn't registered; else a word that still has the instance becomes null.
    [[gnu::always_inline]] int32_t removeReference(OB_OBJECT** holder) {
        OB_HOLDER_KIND kind;
        if (!holders_.remove(holder, &kind))
            return KX_FAIL;
        count(kind, -1u);
        if (*holder == this)
            *holder = nullptr;
        return KX_OK;
    }
    int32_t replaceReference(OB_OBJECT** from, OB_OBJECT** to); // the holder has moved
    void releaseHolders();                                      // writes null into every holder

    uint32_t holderCount() const { return holder_count_; } // root and traced ones
    uint32_t rootCount() const { return root_count_; }

    void* underlying_object = nullptr; // the native object that implements a system or extension class
    uint32_t serial = 0;               // names the instance in logs; never 0 once it is made
    bool is_local = false; // an OB_OBJECT_LOCAL, whose fields and routines the interpreter reaches directly

private:
    [[gnu::always_inline]] void count(OB_HOLDER_KIND kind, uint32_t by) {
        holder_count_ += kind != OB_HOLDER_WEAK ? by : 0;
        root_count_ += kind == OB_HOLDER_ROOT ? by : 0;
    }

    OB_HOLDERS holders_;
    uint32_t holder_count_ = 0;
    uint32_t root_count_ = 0;
};
