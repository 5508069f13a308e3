/*
 * Ties the life of a definition to its group and its session through one reference count. The
 * second reference locks the group, and the first one that belongs to a user makes the definition
 * count in its session; Release undoes both. The cache and the script instance own references too,
 * but has_users leaves theirs out. The rest resolves classes and reads properties.
 */
#include "native/reflection/kxdefinition.h"

#include "classes/routines/obslots.h"

// --- References --------------------------------------------------------------------------------------------

uint32_t KXLocalDef::AddRef() {
    // A cached definition that gets its first user goes from 1 to 2, which locks the group and
    // counts in the session. An uncached one with a single user counts in the session but locks
    // nothing.
    if (++references_ == 2)
        locks_group_ = session_->lockGroup(lock_group_);
    if (has_users() && !std::exchange(counts_in_session_, true))
        session_->addRef();
    return references_;
}

// The session is told last: it may destroy the runtime, and with its cache this very definition.
uint32_t KXLocalDef::Release() {
    const uint32_t left = --references_;
    if (left == 1 && std::exchange(locks_group_, false))
        session_->unlockGroup(lock_group_);
    const KXSessionRef unused = !has_users() && std::exchange(counts_in_session_, false) ? session_ : nullptr;
    if (left == 0)
        delete this;
    if (unused)
        unused->release();
    return left;
}

// The flag is set before AddRef; in the other order this reference would pass for a user's and be
// counted in the session.
void KXLocalDef::enterCache() {
    cached_ = true;
    AddRef();
}

void KXLocalDef::leaveCache() {
    cached_ = false;
    Release();
}

OB_OBJECT* KXLocalDef::getScriptInstance(COB_THIS* ctx) {
    OB_OBJECT* instance = runtime() ? getInstance(ctx) : nullptr;
    if (instance && !std::exchange(mirrored_, true)) {
        session_->noteMirrored(this);
        AddRef();
    }
    return instance;
}

// Release comes last, since it may delete this definition.
void KXLocalDef::releaseScriptInstance(COB_THIS* ctx) {
    bindInstance(ctx, nullptr);
    session_->forgetMirrored(this);
    mirrored_ = false;
    Release();
}

OB_CLASS_REF KXLocalDef::resolve(OB_CLASS_KEY key) const {
    return runtime() && ob_names_class(ob_key_type(key)) ? ob_resolve_class(runtime(), key) : OB_NO_CLASS_REF;
}

// --- Properties --------------------------------------------------------------------------------------------

uint32_t kx_property_count(const OB_PROPERTY_ENTRY* entry) {
    return entry ? static_cast<uint32_t>(entry->properties.pairs().size()) : 0;
}

KXProperty kx_property_at(const OB_PROPERTY_ENTRY* entry, uint32_t index) {
    if (index >= kx_property_count(entry))
        return {};
    const OB_PROPERTY_LIST& list = entry->properties;
    return {list.text(list.pairs()[index].name), list.text(list.pairs()[index].value)};
}

KXRESULT kx_find_property(const OB_PROPERTY_ENTRY* entry, uint32_t* index, KXIString* name,
                          KXIString** value) {
    const char16_t* wanted = kxi_text_of(name);
    if (kxi_put(index, 0) < 0 || !wanted)
        return kxi_refuse(value);
    for (uint32_t position = 0; position < kx_property_count(entry); ++position) {
        if (const KXProperty property = kx_property_at(entry, position); property.name == wanted) {
            *index = position;
            return kxi_give_text(value, property.value);
        }
    }
    // A name that isn't found leaves the index at 0.
    return kxi_give_text(value, u"");
}
