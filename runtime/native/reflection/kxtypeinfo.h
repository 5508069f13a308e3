// Type-information sessions: the runtimes from which a context reads definitions, one for each library list
// that it has named. They last until the end of its run, unless their libraries change: then the next
// question gets a new one, and the old one stays only for those who still have a definition from it.
// For an application they don't change while such a definition is in use.
#pragma once

#include "kx_counted.h"
#include "kx_types.h"
#include "kxi.h"
#include "shr/files/shr_library.h"

#include <memory>
#include <optional>
#include <string>
#include <unordered_map>
#include <unordered_set>
#include <vector>

class KXLocalDef;
using KXLibraryList = std::vector<std::u16string>;

// Makes a runtime that only reads the libraries, with the owner's system types: it has no application object,
// and shows its errors to nobody. The thread keeps its binding. The label is that of the runtime's heap, with
// which kxi_destroy_runtime ends it.
COB_THIS* ob_create_typeinfo_runtime(COB_THIS* owner, const KXLibraryList& libraries, const char16_t* label);

// Definitions share the ownership of this object, so that one which outlives the run finds it ended.
class KXSession {
public:
    KXSession(COB_THIS* owner, COB_THIS* runtime, KXLibraryList libraries);

    // It is the owner itself or a private runtime, and null once the session has ended.
    COB_THIS* runtime() const { return runtime_; }
    const KXLibraryList& libraries() const { return libraries_; }
    bool is_current() const { return files_ == files(); }
    bool is_used() const { return users_ || !mirrored_.empty(); }

    // The definitions that outside code holds are counted. While there are any, a native session that owns
    // the context stays alive; so the last release may destroy the context.
    void addRef();
    void release();

    // Locking fails, with run-time error 20588, while the group is being edited.
    [[nodiscard]] bool lockGroup(uint16_t group);
    void unlockGroup(uint16_t group);

    // The session knows the definitions on which a script instance has a reference, because an instance can
    // end without its destroy event.
    void noteMirrored(KXLocalDef* definition);
    void forgetMirrored(KXLocalDef* definition);

    void end();

private:
    std::vector<ShrLibState> files() const; // as the libraries are now
    void holdLibraries(bool hold);

    COB_THIS* const owner_;
    COB_THIS* runtime_;
    const KXLibraryList libraries_;
    const std::vector<ShrLibState> files_;
    uint32_t users_ = 0;
    Counted<KXISession> native_session_;
    std::unordered_map<uint16_t, uint32_t> locks_; // There is one lock on each group that is counted here.
    std::unordered_set<KXLocalDef*> mirrored_;
    bool holds_libraries_ = true; // as every list does at first
};
using KXSessionRef = std::shared_ptr<KXSession>;

// An empty list means the context's own libraries. Lists are the same when all their names are spelled alike.
// The result is null when no runtime can be made for the list.
KXSessionRef ob_get_typeinfo_session(COB_THIS* ctx, const KXLibraryList& libraries = {});

// --- The reflection cache ----------------------------------------------------------------------------------

// The reference that a cache, or the definition that it is a part of, has on a definition.
struct KXUncache {
    void operator()(KXIUnknown* definition) const;
};
template <class Interface>
using KXCached = std::unique_ptr<Interface, KXUncache>;
template <class Interface>
using KXCachedList = std::vector<KXCached<Interface>>;

// All definitions of a class in one runtime share these lists, each of which is built on first use.
struct KXClassRecord {
    std::optional<KXCachedList<KXIVariableDef>> variables;
    std::optional<KXCachedList<KXIScriptDef>> scripts;
    std::optional<KXCachedList<KXIClassDef>> nested;
    // Each class has one ancestor and one enclosing class at most.
    std::optional<KXCachedList<KXIClassDef>> ancestor;
    std::optional<KXCachedList<KXIClassDef>> enclosing;
};

// The record goes when its group leaves the runtime, which loading another group can cause.
KXClassRecord& kx_class_record(COB_THIS* runtime, OB_CLASS_KEY key);
