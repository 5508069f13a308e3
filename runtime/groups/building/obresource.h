// The files and Rowboard objects that windows, menus and user objects name. No reference leads to them: they
// are found by creating each such object once, unseen, and reading its fields and those of its controls.
//
// The functions answer whether everything was found that the build needs, and record what wasn't as build
// errors. In a report they add the Rowboard objects to `report`, which may be null.
#pragma once

#include "groups/building/obbuild.h"

#include <set>

struct OB_REPORT;

// What a build has collected: files as they are named, Rowboard objects as "library(name)". It is the
// context's build_names while it lives.
class ResourceSet {
public:
    // Without a list for problems these become link errors.
    explicit ResourceSet(COB_THIS* ctx, std::vector<OB_RESOURCE_PROBLEM>* wanted_problems = nullptr);
    ~ResourceSet();
    ResourceSet(const ResourceSet&) = delete;
    ResourceSet& operator=(const ResourceSet&) = delete;

    bool add(std::u16string name) { return names_.insert(std::move(name)).second; } // false for a known one
    bool store(const char16_t* library) const;

    std::vector<OB_RESOURCE_PROBLEM>* const problems;

private:
    COB_THIS* ctx_;
    std::set<std::u16string> names_;
};

bool ob_may_have_controls(std::u16string_view entry); // a window's or a user object's

bool ob_collect_linked_resources(COB_THIS* ctx); // of the groups that the last link has built in
bool ob_collect_class_resources(COB_THIS* ctx, OB_GROUP* group, OB_REPORT* report);
bool ob_include_file(COB_THIS* ctx, const char16_t* name); // that only scripts name
// What the object uses in turn is included too, and its functions are linked.
bool ob_include_rowboard(COB_THIS* ctx, const char16_t* name);

// Puts what the lines name into the library. Relative names may also count from the application's library.
bool ob_store_resources(COB_THIS* ctx, const char16_t* library, std::u16string_view lines);
