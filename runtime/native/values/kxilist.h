// The one implementation of the lists of strings, array bounds and definitions.
#pragma once

#include "native/values/kxiobject.h"

#include <algorithm>
#include <list>

// The cursor stands on the element that was added or given last, or on none.
template <class List>
class KXLinkedList final : public KXIObject<List> {
public:
    using Element = typename List::Element;

    KXRESULT Add(Element* element) override {
        if (!element)
            return KXRESULT_FAIL;
        cursor_ = elements_.emplace(elements_.end(), element);
        return KXRESULT_OK;
    }

    KXRESULT Remove(Element* element) override {
        const Position found = std::ranges::find(elements_, element, &Counted<Element>::get);
        if (found == elements_.end())
            return KXRESULT_FAIL;
        if (cursor_ == found)
            ++cursor_;
        elements_.erase(found);
        return KXRESULT_OK;
    }

    KXRESULT GetCount(uint32_t* out) override {
        return kxi_put(out, static_cast<uint32_t>(elements_.size()));
    }
    KXRESULT First(Element** out) override { return move_to(elements_.begin(), out); }
    KXRESULT Next(Element** out) override { return move_to(is_off() ? cursor_ : std::next(cursor_), out); }
    KXRESULT Last(Element** out) override { return move_to(before(elements_.end()), out); }
    KXRESULT Previous(Element** out) override { return move_to(is_off() ? cursor_ : before(cursor_), out); }

private:
    using Position = typename std::list<Counted<Element>>::iterator;

    bool is_off() const { return cursor_ == elements_.end(); }
    Position before(Position position) {
        return position == elements_.begin() ? elements_.end() : std::prev(position);
    }
    KXRESULT move_to(Position position, Element** out) {
        cursor_ = position;
        return kxi_give(out, is_off() ? nullptr : cursor_->get());
    }

    std::list<Counted<Element>> elements_;
    Position cursor_ = elements_.end();
};

using KXIStringListImpl = KXLinkedList<KXIStringList>;
using KXIArrayBoundsListImpl = KXLinkedList<KXIArrayBoundsList>;
using KXIClassDefListImpl = KXLinkedList<KXIClassDefList>;
using KXIVariableDefListImpl = KXLinkedList<KXIVariableDefList>;
using KXIScriptDefListImpl = KXLinkedList<KXIScriptDefList>;
