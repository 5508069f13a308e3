// What a path means, for everything that names files. Paths are UTF-8.
//
//  - A backslash is a slash, unless a path from the root leads to something as it stands: then the system has
//    given it.
//  - The drive "X:" is the folder that the environment variable KX_DRIVE_X names. Without one, C: is the root
//    and the other drives aren't there.
//  - Each name is the one spelled so, or else one that differs in the case of ASCII letters alone. A path to
//    nothing leads to where its file would be made.
//  - A full stop at the end of a name counts only if there is something of that name.
//
// Results are paths as the system takes them; the empty one names nothing.
#pragma once

#include <string>
#include <string_view>

std::string os_native_path(std::string path);
std::string os_full_path(const std::string& path); // the same, from the root
bool os_is_rooted(std::string_view path);          // with a drive, or from the root

// What the name means in a folder, whose own path is taken as it stands.
std::string os_path_in(const std::string& folder, std::string name);

// The full path of what is there under that name: in the working folder, else beside the program, else in a
// folder of PATH. A path that begins with a root or a dot is looked for only where it says.
std::string os_search_path(const std::string& path);
