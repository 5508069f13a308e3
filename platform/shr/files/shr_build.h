// What builders do with files: programs with a library at their end, and resources stored in libraries.
// Results are those of shr/files/shr_library.h.
#pragma once

#include "shr/files/shr_library.h"

#include <memory>
#include <optional>

class ShrLibDraft;

// The name under which a library, or a program with one, is made. It takes the place of the real one when it
// is complete, and is deleted otherwise: the real one is never half written, and may be running meanwhile. No
// other process can read it before. A pipe or a device stays, and the draft can't be completed.
class ShrDraft {
public:
    explicit ShrDraft(const char16_t* path);
    ~ShrDraft();
    ShrDraft(const ShrDraft&) = delete;
    ShrDraft& operator=(const ShrDraft&) = delete;

    const char16_t* path() const { return draft_.c_str(); }
    [[nodiscard]] bool complete();

private:
    std::string real_;
    std::u16string draft_;
    std::shared_ptr<ShrLibDraft> library_;
};

// Makes a copy of the launcher, or with null of the one beside the engine, with an empty library at its end.
int32_t shr_lib_create_program(const char16_t* path, const char16_t* launcher);

// The file as it is named, else the one of that name from the folder on.
std::optional<std::u16string> shr_find_resource(std::u16string_view name, std::u16string_view folder);

// Each line names a file, which becomes the entry named like the line; or "library(name)", whose entry
// name.rbo is copied. Gives the first line that can't be stored, or nothing.
[[nodiscard]] std::optional<std::u16string>
shr_lib_store_resources(const char16_t* library, std::u16string_view lines, std::u16string_view folder);

// In UTF-16 or UTF-8 when it begins with their mark, else in the code page.
[[nodiscard]] std::optional<std::u16string> shr_read_text_file(const char16_t* path);

bool shr_is_same_file(const char16_t* a, const char16_t* b);
