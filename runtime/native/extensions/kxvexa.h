// Extension modules as a session has loaded them.
//
// Each session loads a module for itself, and keeps it until it ends; the system counts the loads. So
// sessions share nothing here and take no lock, every notice comes on the session's own thread, and no module
// goes while its code runs or while anything that it has supplied is still in use.
#pragma once

#include "kxx.h"

#include <memory>
#include <string>
#include <vector>

struct COB_THIS;
struct OsModule;

class ObVexaDll {
public:
    static std::unique_ptr<ObVexaDll> load(const char16_t* file); // It is null when that fails.
    ~ObVexaDll();
    ObVexaDll(const ObVexaDll&) = delete;
    ObVexaDll& operator=(const ObVexaDll&) = delete;

    // The module hears of a session when that makes its first object, and again when it ends.
    void attachSession(COB_THIS* ctx);
    void detachSession(COB_THIS* ctx);

    const std::u16string name; // as the classes name it
    OsModule* const handle;
    const bool is_unicode;

    // Each entry is null when the module lacks it.
    decltype(KXX_GetDescription)* const describe;
    decltype(KXX_CreateNonVisualObject)* const create_non_visual;
    decltype(KXX_CreateVisualObject)* const create_visual;
    decltype(KXX_InvokeGlobalFunction)* const invoke_global;
    decltype(KXX_DrawVisualObject)* const draw;

private:
    ObVexaDll(const char16_t* file, OsModule* module);
    void notify(COB_THIS* ctx, KXNotice notice);

    decltype(KXX_Notify)* const notify_;
    bool is_attached_ = false;
};

class ObVexaMgr {
public:
    ObVexaDll* getModule(const char16_t* file); // One that can't be loaded is tried again the next time.
    ObVexaDll* findModuleByAddress(const void* address) const;
    void detachSession(COB_THIS* ctx);

private:
    std::vector<std::unique_ptr<ObVexaDll>> modules_;
};
