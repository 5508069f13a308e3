/*
 * Keeps the series, categories and items of a graph, all numbered from 1, and converts values to
 * places on an axis and back. The list categories_ holds the order and the map numbers_ finds a
 * number by key, so an edit has to change both. An item belongs to the category of its slot unless
 * it has its own, and share_places can turn such own categories into shared ones. Looks pass from
 * old data to new through kept_looks_, by series name and category. Edits that cannot be done
 * return 0 or false.
 */
#include "rbe/graphs/rbe_series.h"

#include <algorithm>
#include <cmath>
#include <set>

namespace rbe {
namespace {

constexpr int32_t SECONDS_OF_MINUTE = 60, SECONDS_OF_HOUR = 60 * SECONDS_OF_MINUTE,
                  SECONDS_OF_DAY = 24 * SECONDS_OF_HOUR;
constexpr ShrDateTime FIRST_MOMENT = shr_datetime_set(1900, 1, 1, 0, 0, 0, 0);

bool has(const auto& list, int32_t number) {
    return number >= 1 && number <= std::ssize(list);
}

// An insertion may also go just behind the end: a list of 3 takes the numbers 1 to 4.
bool takes(const auto& list, int32_t before) {
    return before >= 1 && before <= std::ssize(list) + 1;
}

bool remove_from(auto& list, int32_t number) {
    if (!has(list, number))
        return false;
    list.erase(list.begin() + (number - 1));
    return true;
}

} // namespace

// --- Series ------------------------------------------------------------------------------------------------

int32_t GraphData::find_series(TextView name) const {
    const auto found = std::ranges::find(series_, name, &Series::name);
    return found == series_.end() ? 0 : static_cast<int32_t>(found - series_.begin()) + 1;
}

const Series* GraphData::series(int32_t number) const {
    return has(series_, number) ? &series_[number - 1] : nullptr;
}

// A known name returns its present number, wherever before points, so names stay unique here.
int32_t GraphData::insert_series(TextView name, int32_t before) {
    if (const int32_t known = find_series(name))
        return known;
    if (!takes(series_, before) || series_count() == MOST_SERIES)
        return 0;
    series_.insert(series_.begin() + (before - 1), {Text(name)});
    return before;
}

bool GraphData::delete_series(int32_t number) {
    return remove_from(series_, number);
}

// --- Categories --------------------------------------------------------------------------------------------

std::optional<GraphData::Key> GraphData::key_of(const Value& category) {
    // Texts and moments have keys of their own kind. Other values go by their plotted place, so
    // equal numbers of different types are one category, and a value without a place has no key.
    if (const auto* text = std::get_if<Text>(&category))
        return *text;
    if (const auto* moment = std::get_if<ShrDateTime>(&category))
        return pack(*moment);
    return plotted(category);
}

void GraphData::move_numbers(int32_t first, int32_t by) {
    for (auto& [category, number] : numbers_)
        number += number >= first ? by : 0;
}

int32_t GraphData::slot_count() const {
    size_t most = categories_.size();
    for (const Series& series : series_)
        most = std::max(most, series.items.size());
    return static_cast<int32_t>(most);
}

Value GraphData::category(int32_t number) const {
    // A slot beyond the categories goes by its own number.
    return has(categories_, number) ? categories_[number - 1] : int64_t{number};
}

Value GraphData::category_of(int32_t series, int32_t number) const {
    const Datum* datum = item(series, number);
    return datum && !is_null(datum->own_category) ? datum->own_category : category(number);
}

int32_t GraphData::find_category(const Value& category) const {
    const std::optional<Key> key = key_of(category);
    const auto found = key ? numbers_.find(*key) : numbers_.end();
    return found == numbers_.end() ? 0 : found->second;
}

int32_t GraphData::add_category(const Value& category) {
    if (const int32_t known = find_category(category))
        return known;
    const std::optional<Key> key = key_of(category);
    if (!key || category_count() == MOST_CATEGORIES)
        return 0;
    // The category has to be in the list first, since the new count is its number.
    categories_.push_back(category);
    return numbers_[*key] = category_count();
}

void GraphData::name_slots_of(int32_t series) {
    for (int32_t next = category_count() + 1; item(series, next) && !is_null(item(series, next)->value);
         ++next) {
        // The number may already name a category in another slot. If the only category is the
        // number 2, slot 2 gets back 1 here, and the naming stops.
        if (add_category(int64_t{next}) != next)
            return;
    }
}

int32_t GraphData::insert_category(const Value& category, int32_t before) {
    if (const int32_t known = find_category(category))
        return known;
    if (!takes(categories_, before) || !add_category(category))
        return 0;
    // The new category was added at the end and now turns into its place. With three categories
    // and before at 2 it had the number 4; move_numbers makes the old 2 and 3 into 3 and 4 but
    // also raises the new one to 5, so its number is set again afterwards.
    std::rotate(categories_.begin() + (before - 1), categories_.end() - 1, categories_.end());
    move_numbers(before, 1);
    numbers_[*key_of(category)] = before;
    for (Series& series : series_) {
        // A series that ends before this slot has nothing to shift and gets no empty item.
        if (has(series.items, before))
            series.items.emplace(series.items.begin() + (before - 1));
    }
    return before;
}

bool GraphData::rename_category(int32_t number, const Value& category) {
    // A category equal to a known one succeeds only in its own slot, and the stored value then
    // stays as it was.
    if (const int32_t known = find_category(category))
        return known == number;
    if (number == category_count() + 1)
        return add_category(category);
    if (!has(categories_, number) || !key_of(category))
        return false;
    // The exchange stores the new category and hands back the old one, whose key must leave the
    // map. Both keys exist: the new one was checked above, and only categories with a key get into
    // the list.
    numbers_.erase(*key_of(std::exchange(categories_[number - 1], category)));
    numbers_[*key_of(category)] = number;
    return true;
}

bool GraphData::delete_category(int32_t number) {
    if (!has(categories_, number))
        return false;
    // The key is read from the list, so this comes before the removal. The later numbers then
    // close the gap, and the items of each series move along with them.
    numbers_.erase(*key_of(categories_[number - 1]));
    remove_from(categories_, number);
    move_numbers(number, -1);
    for (Series& series : series_)
        remove_from(series.items, number);
    return true;
}

// --- Items -------------------------------------------------------------------------------------------------

const Datum* GraphData::item(int32_t series_number, int32_t number) const {
    const Series* found = series(series_number);
    return found && has(found->items, number) ? &found->items[number - 1] : nullptr;
}

int32_t GraphData::set_item(int32_t series_number, int32_t number, Value value) {
    Series* found = series(series_number);
    if (!found || number < 1)
        return 0;
    // Grows the series as needed: setting item 5 of a series with 2 leaves 3 and 4 empty. An item
    // already there keeps its style and own category.
    found->items.resize(std::max<size_t>(found->items.size(), number));
    found->items[number - 1].value = std::move(value);
    return number;
}

int32_t GraphData::insert_item(int32_t series_number, int32_t before, Datum datum) {
    Series* found = series(series_number);
    if (!found || !takes(found->items, before))
        return 0;
    // Only this series shifts; the categories stay, so later items without their own category fall
    // under the next one.
    found->items.insert(found->items.begin() + (before - 1), std::move(datum));
    return before;
}

int32_t GraphData::add_item(int32_t series_number, Datum datum) {
    const Series* found = series(series_number);
    return found ? insert_item(series_number, std::ssize(found->items) + 1, std::move(datum)) : 0;
}

bool GraphData::delete_item(int32_t series_number, int32_t number) {
    Series* found = series(series_number);
    return found && remove_from(found->items, number);
}

void GraphData::delete_all_items() {
    for (Series& series : series_)
        series.items.clear();
}

void GraphData::share_places() {
    std::vector<Value> places;
    // The first pass works on copies, so each early return leaves the graph unchanged. It gives up
    // if an item has no category or key, or if two items of a series share one, since both would
    // need the same slot.
    std::map<Key, int32_t> numbers = numbers_;
    bool keep_numbers = true;
    for (const Series& series : series_) {
        std::set<Key> own;
        for (size_t index = 0; index < series.items.size(); ++index) {
            const Value& place = series.items[index].own_category;
            if (is_null(place) && index >= categories_.size())
                return;
            const std::optional<Key> key = key_of(is_null(place) ? categories_[index] : place);
            if (!key || !own.insert(*key).second)
                return;
            const auto [found, is_new] = numbers.try_emplace(*key, category_count() + std::ssize(places) + 1);
            if (is_new)
                places.push_back(place);
            keep_numbers &= found->second == static_cast<int32_t>(index) + 1;
        }
    }
    if (places.empty() || category_count() + std::ssize(places) > MOST_CATEGORIES)
        return;
    // If the items already stand in the right slots, the new places keep the order in which they
    // were met. Otherwise they are sorted behind the present categories: without any of those,
    // series at 1, 3 and at 2, 3 give the places 1, 2, 3.
    if (!keep_numbers)
        std::ranges::sort(places, {}, [](const Value& place) { return *key_of(place); });
    for (const Value& place : places)
        add_category(place);
    for (Series& series : series_) {
        std::vector<Datum> items(categories_.size());
        size_t count = 0;
        for (size_t index = 0; index < series.items.size(); ++index) {
            Datum& datum = series.items[index];
            const size_t number = is_null(datum.own_category) ? index + 1 : find_category(datum.own_category);
            // The own category is dropped because the slot now stands for it. In the example above
            // the first series fills slots 1 and 3 and has an empty item in slot 2.
            items[number - 1] = {std::move(datum.value), {}, std::move(datum.style)};
            count = std::max(count, number);
        }
        items.resize(count);
        series.items = std::move(items);
    }
}

GraphData::Key GraphData::place_of(int32_t series, int32_t item) const {
    return key_of(category_of(series, item)).value_or(double(item));
}

void GraphData::keep_look_of(int32_t number) {
    const Series& series = series_[number - 1];
    const bool has_items = std::ranges::any_of(series.items, [](const Datum& item) { return !!item.style; });
    const auto known = kept_looks_.find(series.name);
    // A plain series needs no entry, but one with an older entry goes on, so that its present look
    // replaces the old.
    if (known == kept_looks_.end() && !has_items && !series.is_overlay && series.style == Style{})
        return;
    KeptLook& kept = kept_looks_[series.name];
    kept.style = series.style;
    kept.is_overlay = series.is_overlay;
    if (!has_items && kept.items.empty())
        return;
    // All places of the series are cleared before any look is added. In a single loop, a second
    // item at the same place would erase the look just kept for the first. Looks at places that
    // the series lacks now are left as they are.
    for (int32_t item = 1; has(series.items, item); ++item)
        kept.items.erase(place_of(number, item));
    for (int32_t item = 1; has(series.items, item); ++item) {
        if (const Datum& datum = series.items[item - 1]; datum.style)
            kept.items.emplace(place_of(number, item), KeptItem{plotted(datum.value), datum.style});
    }
}

void GraphData::restore_look_of(int32_t number) {
    Series& series = series_[number - 1];
    const auto found = kept_looks_.find(series.name);
    if (found == kept_looks_.end())
        return;
    const KeptLook& kept = found->second;
    series.style = kept.style;
    series.is_overlay = kept.is_overlay;
    std::multimap<Key, Datum*> items;
    for (int32_t item = 1; !kept.items.empty() && has(series.items, item); ++item)
        items.emplace(place_of(number, item), &series.items[item - 1]);
    for (const auto& [category, look] : kept.items) {
        // With one item and one look at a place, the look holds even if the value has changed.
        // With more, the value decides: of two items at one place with the values 10 and 20, a
        // look kept for 20 goes to the second.
        const bool is_alone = items.count(category) == 1 && kept.items.count(category) == 1;
        const auto [first, last] = items.equal_range(category);
        for (const auto& [key, datum] : std::ranges::subrange(first, last)) {
            if (is_alone || plotted(datum->value) == look.place)
                datum->style = look.style;
        }
    }
}

void GraphData::take_styles_from(GraphData old) {
    for (int32_t number = 1; number <= old.series_count(); ++number)
        old.keep_look_of(number);
    // The old data's own kept looks come along, so a series missing from one set of data can
    // regain its look in a later one.
    kept_looks_ = std::move(old.kept_looks_);
    for (int32_t number = 1; number <= series_count(); ++number)
        restore_look_of(number);
}

// --- Places on an axis -------------------------------------------------------------------------------------

std::optional<double> plotted(const Value& value) {
    if (const auto* given = std::get_if<ShrDateTime>(&value)) {
        const ShrDateTime moment = unmarked(*given);
        // Days count from 1 January 1900, with the time as a fraction: 2 January 1900 at 6:00 is
        // 1.25. A time alone has no day and lies from 0 up to 1.
        const int32_t days = type_of(value) == RbType::Time ? 0 : shr_date_days_between(moment, FIRST_MOMENT);
        return days + (moment.hour * SECONDS_OF_HOUR + moment.minute * SECONDS_OF_MINUTE + moment.second) /
                          double{SECONDS_OF_DAY};
    }
    const std::optional<Value> converted = convert(value, RbType::Number);
    const double* number = converted ? std::get_if<double>(&*converted) : nullptr;
    return number && std::isfinite(*number) ? std::optional(*number) : std::nullopt;
}

Value unplotted(double place, RbType type) {
    constexpr double BEYOND_ALL_DATES = 1e7;
    if (!rb_is_moment(type))
        return place;
    // Rounds to whole seconds before splitting off the day, so that a place just short of midnight
    // moves to the next day as a whole. The clamp keeps the days within an int32_t.
    const double seconds =
        std::round(std::clamp(place, -BEYOND_ALL_DATES, BEYOND_ALL_DATES) * SECONDS_OF_DAY);
    // The floor keeps the rest from being negative: -0.25 is day -1 with 64800 seconds left, which
    // is 18:00 on 31 December 1899.
    const double days = std::floor(seconds / SECONDS_OF_DAY);
    const auto rest = static_cast<int32_t>(seconds - days * SECONDS_OF_DAY);
    ShrDateTime moment =
        shr_datetime_set(1900, 1, 1, rest / SECONDS_OF_HOUR, rest % SECONDS_OF_HOUR / SECONDS_OF_MINUTE,
                         rest % SECONDS_OF_MINUTE, 0);
    return shr_date_relative(&moment, moment, static_cast<int32_t>(days)) ? marked(moment, type) : Value();
}

} // namespace rbe
