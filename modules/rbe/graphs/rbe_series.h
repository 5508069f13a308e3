// The data of a graph: series of items, and the categories in which the items stand.
//
// Item n of every series is in category n, so a series has nulls where it has nothing to say. Only a point
// has a category of its own. All numbers count from 1, and a change that can't be made gives 0.
#pragma once

#include "host/resources/fnresource.h"
#include "numbers/enums.h"
#include "rbe/rows/rbe_value.h"

#include <map>
#include <memory>

namespace rbe {

// What scripts have said about the look of a series or an item.
struct Style {
    std::array<std::optional<FN_COLOR>, 3> colors; // by `graphcolorkind`
    std::optional<enums::fillpattern> pattern;
    std::optional<enums::graphsymboltype> symbol;
    std::optional<enums::linestyle> line;
    std::optional<int16_t> thickness; // in pixels
    std::optional<int16_t> transparency;
    std::optional<bool> labelled;
    std::optional<int16_t> offset; // of a pie's slice, in per cent of the radius

    bool operator==(const Style&) const = default;
};

struct Datum {
    Value value = {};
    Value own_category = {};
    std::shared_ptr<const Style> style = {}; // Few items have one.
};

struct Series {
    Text name;
    Style style = {};
    bool is_overlay = false; // It is a line over the columns.
    std::vector<Datum> items = {};
};

class GraphData {
public:
    static constexpr int32_t MOST_SERIES = 255;
    static constexpr int32_t MOST_CATEGORIES = INT16_MAX;

    // --- Series --------------------------------------------------------------------------------------------

    int32_t series_count() const { return static_cast<int32_t>(series_.size()); }
    int32_t find_series(TextView name) const;
    const Series* series(int32_t number) const; // null for none
    Series* series(int32_t number) { return const_cast<Series*>(std::as_const(*this).series(number)); }

    // A name that is there already stays where it is, and so does a category.
    int32_t insert_series(TextView name, int32_t before);
    int32_t add_series(TextView name) { return insert_series(name, series_count() + 1); }
    bool delete_series(int32_t number);

    // --- Categories ----------------------------------------------------------------------------------------

    int32_t category_count() const { return static_cast<int32_t>(categories_.size()); }
    int32_t slot_count() const;           // There may be more items than categories.
    Value category(int32_t number) const; // One that has no name has its number.
    Value category_of(int32_t series, int32_t item) const;
    int32_t find_category(const Value& category) const;

    int32_t insert_category(const Value& category, int32_t before);
    int32_t add_category(const Value& category);
    void name_slots_of(int32_t series); // So a new category takes the place of none of its values.
    bool rename_category(int32_t number, const Value& category);
    bool delete_category(int32_t number); // with its items

    // --- Items ---------------------------------------------------------------------------------------------

    const Datum* item(int32_t series, int32_t number) const;
    Datum* item(int32_t series, int32_t number) {
        return const_cast<Datum*>(std::as_const(*this).item(series, number));
    }

    int32_t set_item(int32_t series, int32_t number, Value value); // Those before it that lack become null.

    // The later items of the series move into the next or the prior category.
    int32_t insert_item(int32_t series, int32_t before, Datum datum);
    int32_t add_item(int32_t series, Datum datum);
    bool delete_item(int32_t series, int32_t number);

    // Points with places of their own become items in common categories, as columns and lines have them. The
    // categories are ascending, unless all items can keep their numbers. Where a series has several points at
    // one place, nothing changes.
    void share_places();

    void delete_all_series() { series_.clear(); }
    void delete_all_items();

    // Series are matched by their names, and items by their categories; of several points at one place also
    // by their values. What isn't there now gets its look when it comes back.
    void take_styles_from(GraphData old);

private:
    using Key = std::variant<double, Text, uint64_t>;
    struct KeptItem {
        std::optional<double> place;
        std::shared_ptr<const Style> style;
    };
    struct KeptLook {
        Style style;
        bool is_overlay = false;
        std::multimap<Key, KeptItem> items = {}; // by their categories
    };

    static std::optional<Key> key_of(const Value& category);
    Key place_of(int32_t series, int32_t item) const;
    void keep_look_of(int32_t series);
    void restore_look_of(int32_t series);
    void move_numbers(int32_t first, int32_t by); // of the categories from that one on

    std::vector<Series> series_;
    std::vector<Value> categories_;
    std::map<Key, int32_t> numbers_;      // of the categories
    std::map<Text, KeptLook> kept_looks_; // by the names of the series
};

// Where a value lies on an axis: dates and times count in days from 1900. There is none for a null, a text
// that is no number, and what isn't finite.
std::optional<double> plotted(const Value& value);
Value unplotted(double place, RbType type);

} // namespace rbe
