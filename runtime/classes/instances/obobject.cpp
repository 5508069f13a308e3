#include "kx_object.h"
#include "shr/memory/shr_memory.h"

#include <algorithm>
#include <utility>

// --- The holders of an instance ----------------------------------------------------------------------------

// Neighbouring words, such as the elements of an array, are spread over the table.
uint32_t OB_HOLDERS::home(uintptr_t cell) const {
    return static_cast<uint32_t>((cell & ~KIND_BITS) * 0x9E3779B97F4A7C15 >> (64 - bits_));
}

void OB_HOLDERS::put(uintptr_t cell) {
    uint32_t place = home(cell);
    while (table_[place])
        place = (place + 1) & (capacity() - 1);
    table_[place] = cell;
}

bool OB_HOLDERS::resize(uint32_t bits) {
    uintptr_t* table = own_;
    if (bits != OWN_BITS) {
        table = static_cast<uintptr_t*>(shr_mem_new(sizeof(uintptr_t) << bits));
        if (!table)
            return false;
        std::fill_n(table, 1u << bits, 0);
    }

    uintptr_t* const old = std::exchange(table_, table);
    const uint32_t old_capacity = capacity();
    bits_ = bits;
    for (uint32_t i = 0; i < old_capacity; ++i) {
        if (old[i])
            put(old[i]);
    }
    if (old == own_)
        std::fill_n(own_, old_capacity, 0);
    else
        shr_mem_delete(old);
    return true;
}

bool OB_HOLDERS::add_to_table(OB_OBJECT** word, OB_HOLDER_KIND kind) {
    const bool crowded = used_ + 1 > capacity() - capacity() / 4;
    if (crowded && !resize(bits_ + 2) && used_ + 1 >= capacity())
        return false;
    put(reinterpret_cast<uintptr_t>(word) | kind);
    ++used_;
    return true;
}

bool OB_HOLDERS::remove_from_table(OB_OBJECT** word, OB_HOLDER_KIND* kind) {
    const uint32_t mask = capacity() - 1;
    uint32_t hole = home(reinterpret_cast<uintptr_t>(word));
    while (word_in(table_[hole]) != word) {
        if (!table_[hole])
            return false;
        hole = (hole + 1) & mask;
    }
    *kind = kind_in(table_[hole]);

    // Cells behind the hole that a search would no longer reach move into it.
    for (uint32_t next = (hole + 1) & mask; table_[next]; next = (next + 1) & mask) {
        if (((next - home(table_[next])) & mask) >= ((next - hole) & mask)) {
            table_[hole] = table_[next];
            hole = next;
        }
    }
    table_[hole] = 0;
    --used_;
    if (bits_ != OWN_BITS && used_ < capacity() / 16)
        resize(bits_ - 2);
    return true;
}

void OB_HOLDERS::clear() {
    if (table_ != own_)
        shr_mem_delete(table_);
    else
        std::fill_n(own_, used_, 0);
    table_ = own_;
    bits_ = OWN_BITS;
    used_ = 0;
}

template <class Visit>
void OB_HOLDERS::for_each(Visit visit) const {
    const uint32_t end = table_ == own_ ? used_ : capacity();
    for (uint32_t i = 0; i < end; ++i) {
        if (table_[i])
            visit(word_in(table_[i]), kind_in(table_[i]));
    }
}

// --- Holding an instance -----------------------------------------------------------------------------------

OB_OBJECT::~OB_OBJECT() = default;

int32_t OB_OBJECT::replaceReference(OB_OBJECT** from, OB_OBJECT** to) {
    OB_HOLDER_KIND kind;
    if (!holders_.remove(from, &kind))
        return KX_FAIL;
    holders_.add(*from == this ? to : from, kind); // there is room: the place of the old one
    return KX_OK;
}

void OB_OBJECT::releaseHolders() {
    holders_.for_each([this](OB_OBJECT** word, OB_HOLDER_KIND) {
        if (*word == this)
            *word = nullptr;
    });
    holders_.clear();
    holder_count_ = root_count_ = 0;
}

int32_t OB_OBJECT::moveHolders(OB_OBJECT* target) {
    holders_.for_each([this, target](OB_OBJECT** word, OB_HOLDER_KIND kind) {
        if (*word == this) {
            *word = target;
            target->insertReference(word, kind);
        }
    });
    holders_.clear();
    holder_count_ = root_count_ = 0;
    return KX_OK;
}

void OB_OBJECT::markUsedIfCounted() {
    if (root_count_)
        markUsed();
}

// --- What an instance can't do unless its kind provides it -------------------------------------------------

int32_t OB_OBJECT::QueryInterface(const KX_GUID&, void** out) {
    *out = nullptr;
    return KX_NO_INTERFACE;
}

template <class Result>
static int32_t not_supported(Result* out) {
    *out = {};
    return OB_NOT_SUPPORTED;
}
static int32_t not_supported(OBDATA* out) {
    if (out)
        *out = ob_node(nullptr, OB_NULL, OB_VOID);
    return OB_NOT_SUPPORTED;
}

int32_t OB_OBJECT::destroy(bool, bool) {
    return OB_NOT_SUPPORTED;
}
int32_t OB_OBJECT::getClassRef(OB_RUNTIME_CLASS** out) {
    return not_supported(out);
}
int32_t OB_OBJECT::getClassName(const char16_t** out) {
    return not_supported(out);
}
int32_t OB_OBJECT::getParent(OB_OBJECT** out) {
    return not_supported(out);
}
int32_t OB_OBJECT::getFieldCount(uint32_t* out) {
    return not_supported(out);
}
int32_t OB_OBJECT::getBaseFieldCount(uint32_t* out) {
    return not_supported(out);
}
int32_t OB_OBJECT::getProperty(uint32_t, OBDATA* out) {
    return not_supported(out);
}
int32_t OB_OBJECT::getPropertyItem(uint32_t, OBDATA* out) {
    return not_supported(out);
}
int32_t OB_OBJECT::getFieldAddress(uint32_t, OBDATA** out) {
    return not_supported(out);
}
int32_t OB_OBJECT::setProperty(uint32_t, OBDATA*) {
    return OB_NOT_SUPPORTED;
}
int32_t OB_OBJECT::invokeDynamic(OB_RUNTIME_CLASS*, uint32_t, const char16_t*, uint32_t, OBDATA*,
                                 OBDATA* result) {
    return not_supported(result);
}
int32_t OB_OBJECT::invokeStatic(OB_RUNTIME_CLASS*, uint32_t, uint32_t, OBDATA*, OBDATA* result) {
    return not_supported(result);
}
int32_t OB_OBJECT::invokeDynamicAsync(OB_RUNTIME_CLASS*, uint32_t, const char16_t*, uint32_t, OBDATA*) {
    return OB_NOT_SUPPORTED;
}
int32_t OB_OBJECT::invokeStaticAsync(OB_RUNTIME_CLASS*, uint32_t, uint32_t, OBDATA*) {
    return OB_NOT_SUPPORTED;
}
int32_t OB_OBJECT::clone(OB_OBJECT** out) {
    return not_supported(out);
}
int32_t OB_OBJECT::getFieldLvalue(uint32_t, OBDATA** out) {
    *out = nullptr;
    return 0;
}
