// The file of a root storage. It stays open, so that its share mode holds.
#pragma once

#include "com/files/com_compound.h"
#include "os/os_file.h"

class ComDocument {
public:
    ComDocument() = default;
    ComDocument(const ComDocument&) = delete;
    ~ComDocument();

    [[nodiscard]] int32_t open(const char16_t* path, uint32_t mode, ComElement* root);
    [[nodiscard]] int32_t read(ComElement* root); // as it was last written
    [[nodiscard]] int32_t write(const ComElement& root);

    bool is_at(const std::u16string& path) const;
    bool is_written() const {
        return is_written_;
    } // Until then a file that is to be replaced is the old one.

private:
    std::string path_;
    std::unique_ptr<OsFile> file_;
    OsAccess denied_ = OS_NO_ACCESS;
    bool is_written_ = false;
    bool is_temporary_ = false;
};
