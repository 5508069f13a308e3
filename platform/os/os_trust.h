// Whose code a program runs. Engines, libraries and modules are asked about here before they are loaded.
//
// Only three can put code into a program: root, its user, and its owner, who could as well have put it into
// the program itself. In a folder that others can write, such as the one for temporary files, what lies there
// counts only if it belongs to one of them. That holds for each folder and each link on the way to the file.
#pragma once

#include <string>

// The path is a full one. False for what isn't there too.
bool os_is_trusted(const std::string& path);

// The same for the file of a folder that a program only remembers, and that may have become anybody's by now:
// nobody else may own the folder or be able to write there, and its group counts as others.
bool os_is_trusted_home(const std::string& folder);
