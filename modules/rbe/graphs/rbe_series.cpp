#include "rbe/graphs/rbe_series.h"

#include <algorithm>
#include <cmath>

namespace rbe {
namespace {

constexpr int32_t SECONDS_OF_MINUTE = 60, SECONDS_OF_HOUR = 60 * SECONDS_OF_MINUTE,
                  SECONDS_OF_DAY = 24 * SECONDS_OF_HOUR;
constexpr ShrDateTime FIRST_MOMENT = shr_datetime_set(1900, 1, 1, 0, 0, 0, 0);

bool has(const auto& list, int32_t number) {
    return number >= 1 && number <= std::ssize(list);
}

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
    if (const auto* text = std::get_if<Text>(&category))
        return *text;
    if (const auto* moment = std::get_if<ShrDateTime>(&category))
        return pack(*moment);
    return plotted(category);
}

void GraphData::number_categories_from(int32_t first) {
    for (int32_t number = first; number <= category_count(); ++number)
        numbers_[*key_of(categories_[number - 1])] = number;
}

int32_t GraphData::slot_count() const {
    size_t most = categories_.size();
    for (const Series& series : series_)
        most = std::max(most, series.items.size());
    return static_cast<int32_t>(most);
}

Value GraphData::category(int32_t number) const {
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
    if (!key_of(category) || category_count() == MOST_CATEGORIES)
        return 0;
    categories_.push_back(category);
    number_categories_from(category_count());
    return category_count();
}

int32_t GraphData::insert_category(const Value& category, int32_t before) {
    if (const int32_t known = find_category(category))
        return known;
    if (!takes(categories_, before) || !add_category(category))
        return 0;
    std::rotate(categories_.begin() + (before - 1), categories_.end() - 1, categories_.end());
    number_categories_from(before);
    for (Series& series : series_) {
        if (has(series.items, before))
            series.items.emplace(series.items.begin() + (before - 1));
    }
    return before;
}

bool GraphData::rename_category(int32_t number, const Value& category) {
    if (const int32_t known = find_category(category))
        return known == number;
    if (number == category_count() + 1)
        return add_category(category);
    if (!has(categories_, number) || !key_of(category))
        return false;
    numbers_.erase(*key_of(std::exchange(categories_[number - 1], category)));
    numbers_[*key_of(category)] = number;
    return true;
}

bool GraphData::delete_category(int32_t number) {
    if (!has(categories_, number))
        return false;
    numbers_.erase(*key_of(categories_[number - 1]));
    remove_from(categories_, number);
    number_categories_from(number);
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
    found->items.resize(std::max<size_t>(found->items.size(), number));
    found->items[number - 1].value = std::move(value);
    return number;
}

int32_t GraphData::insert_item(int32_t series_number, int32_t before, Datum datum) {
    Series* found = series(series_number);
    if (!found || !takes(found->items, before))
        return 0;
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

void GraphData::take_styles_from(const GraphData& old) {
    for (const Series& before : old.series_) {
        const int32_t now = find_series(before.name);
        if (!now)
            continue;
        series(now)->style = before.style;
        series(now)->is_overlay = before.is_overlay;
        for (int32_t number = 1; has(before.items, number) && has(old.categories_, number); ++number) {
            if (Datum* datum = item(now, find_category(old.category(number))))
                datum->style = before.items[number - 1].style;
        }
    }
}

// --- Places on an axis -------------------------------------------------------------------------------------

std::optional<double> plotted(const Value& value) {
    if (const auto* given = std::get_if<ShrDateTime>(&value)) {
        const ShrDateTime moment = unmarked(*given);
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
    const double seconds =
        std::round(std::clamp(place, -BEYOND_ALL_DATES, BEYOND_ALL_DATES) * SECONDS_OF_DAY);
    const double days = std::floor(seconds / SECONDS_OF_DAY);
    const auto rest = static_cast<int32_t>(seconds - days * SECONDS_OF_DAY);
    ShrDateTime moment =
        shr_datetime_set(1900, 1, 1, rest / SECONDS_OF_HOUR, rest % SECONDS_OF_HOUR / SECONDS_OF_MINUTE,
                         rest % SECONDS_OF_MINUTE, 0);
    return shr_date_relative(&moment, moment, static_cast<int32_t>(days)) ? marked(moment, type) : Value();
}

} // namespace rbe
