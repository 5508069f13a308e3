// The files that belong to an application: pictures, libraries, modules and databases that its sources and
// scripts name without a full path.
//
// Such a name means the file beside the program, else the one in the working folder, else the one in the
// folder that was the working folder when the application began. What the executable itself contains goes
// before them all: whoever reads pictures looks there first. Modules with a bare name are found more strictly
// (os/os_module.h). Files that scripts read and write as data, as FileOpen does, are no concern of this rule.
//
// A name that was found keeps meaning that file, unless the user chooses another one of that name.
#pragma once

#include <string>

enum class OsFileUse {
    ForGood, // From now on the name means this file while that is there, whatever the working folder.
    Once,    // It is looked for beside the program and in the working folder only.
};

// The full path of the file, or an empty text when there is none. A full path is looked for only where it
// says.
std::string os_application_file(const std::string& name, OsFileUse use = OsFileUse::ForGood);

// The same for what runs, a library or a module: only one that strangers can't have put there counts
// (os/os_trust.h), unless the name is a full path.
std::string os_application_code(const std::string& name, OsFileUse use = OsFileUse::ForGood);

void os_forget_application_file(const std::string& name); // The user has chosen a file of that name.

// The path of the module that lies there under the name beside the program, or an empty text.
std::string os_module_beside_program(const std::string& name);

// All who change the working folder for a script or its user do it here; false when that fails.
bool os_change_working_folder(const std::string& folder);

// The working folder as it was before those changes: the one from which the user has started the application.
std::string os_first_folder();

// What a variable of the environment or a setting names without a root lies in that folder, wherever the
// application works now.
std::string os_from_first_folder(const std::string& path);
