// The tables that define the system types; runtime/typedef/README.md tells their columns. They have passed
// check.py when they are read here.
#pragma once

#include <cstdint>
#include <filesystem>
#include <string>
#include <vector>

struct EnumRow {
    uint16_t handle;
    std::u16string type, name;
    int32_t number;
};

struct FieldRow {
    std::u16string name, type;
    bool stored;
    std::u16string initial; // of a property: its functions
};

struct SlotRow {
    uint16_t number;
    std::u16string kind, name, result, arguments, served_by, binding, event;
};

struct ClassRow {
    uint16_t handle;
    std::u16string name, ancestor;
    std::vector<FieldRow> fields;
    std::vector<SlotRow> slots;
};

struct Definition {
    explicit Definition(const std::filesystem::path& folder);

    std::vector<EnumRow> enum_values;
    std::vector<ClassRow> classes;
};

constexpr std::u16string_view NONE = u"-";

std::vector<std::u16string> split(std::u16string_view text, std::u16string_view separator);
int32_t to_number(const std::u16string& text);
std::u16string read_text(const std::filesystem::path& file); // from UTF-8

// Every failure ends the program: throws std::runtime_error with "`what` `name`" unless `holds`.
void require(bool holds, const char* what, std::u16string_view name);
