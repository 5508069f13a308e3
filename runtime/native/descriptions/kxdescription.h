// The text in which a module describes its classes and global functions (docs/extensions.md), and the script
// source that declares them.
#pragma once

#include "groups/building/obcompile.h"

#include <string>
#include <vector>

// The conversion leaves a routine's parameters to the compiler. The import reads them itself, and tells more
// exactly what is wrong.
enum class ObVexaDialect { Conversion, Import };

// Names are in lower case.
struct ObVexaRoutineDT {
    std::u16string name;
    bool is_event = false;
    std::u16string return_type; // It is empty for none, and for an event that is bound to a system event.
    std::u16string rest;        // It follows the name: the parameters, or the system event.
    std::vector<std::u16string> types; // Only the import collects those that the routine names.
};

// A global function is a class of its own, with one routine.
struct ObVexaClassDT {
    std::u16string name;
    std::u16string ancestor;
    std::vector<ObVexaRoutineDT> routines;

    bool isFunction() const { return ancestor == u"function_object"; }
    bool isVisual() const { return ancestor == u"userobject"; }
};

// Each class is there once. A later declaration takes the place of an earlier one, such as a forward one, as
// its library entry would.
struct ObVexaDllDT {
    bool is_valid = false;
    std::u16string message; // It may tell why not.
    std::vector<ObVexaClassDT> classes;
};

ObVexaDllDT ob_parse_description(std::u16string_view text, ObVexaDialect dialect);

// The file's name must have no line end.
OB_ENTRY_SOURCE ob_native_class_source(const ObVexaClassDT& type, std::u16string_view file,
                                       ObVexaDialect dialect);
