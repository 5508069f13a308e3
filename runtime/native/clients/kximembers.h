// The members of a script object that outside code can reach: the public variables that scripts have
// declared, and the public functions.
#pragma once

#include "kx_context.h"

#include <string>
#include <unordered_map>
#include <vector>

// A property and a method of the same name are one member.
struct KXIMember {
    enum class Property { None, Field, Accessors };

    std::u16string name;
    uint32_t id = 0; // The id of a field is its number plus 1.
    Property property = Property::None;
    bool is_method = false;
    std::u16string getter; // A property can lack its getter or its setter, which is then empty.
    std::u16string setter;

    uint32_t field() const { return id - 1; }
};

// Fields come first, then the properties with accessors in reverse order, then the other methods.
class KXIMemberTable {
public:
    KXIMemberTable(COB_THIS* ctx, OB_OBJECT* instance);

    const KXIMember* find(uint32_t id) const;
    const KXIMember* find(const char16_t* name) const; // Letter case doesn't count.

private:
    void add_properties(COB_THIS* ctx, OB_OBJECT* instance);
    void add_methods(COB_THIS* ctx, OB_OBJECT* instance);
    KXIMember& add(const char16_t* name, uint32_t id);

    std::vector<KXIMember> members_; // They stand by id, with gaps whose id is 0.
    std::unordered_map<std::u16string, uint32_t> ids_;
};
