// An empty working folder that lives as long as the test. It is the drive T: too, and has the settings store
// and the sockets by which applications find each other.
#pragma once

#include <cstdlib>
#include <filesystem>

class WorkingFolder {
public:
    WorkingFolder() {
        char folder[] = "/tmp/kxworkXXXXXX";
        path_ = mkdtemp(folder);
        std::filesystem::current_path(path_);
        setenv("KX_DRIVE_T", path_.c_str(), 1);
        setenv("XDG_RUNTIME_DIR", path_.c_str(), 1);
        setenv("KX_SETTINGS", (path_ / "store/settings").c_str(), 1);
    }
    ~WorkingFolder() {
        std::filesystem::current_path(before_);
        std::filesystem::remove_all(path_);
    }
    WorkingFolder(const WorkingFolder&) = delete;
    WorkingFolder& operator=(const WorkingFolder&) = delete;

private:
    const std::filesystem::path before_ = std::filesystem::current_path();
    std::filesystem::path path_;
};
