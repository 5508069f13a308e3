/*
 * Writes the source text of one described class as a library entry. ob_native_class_source()
 * chooses between the form for a global function and that for a class, hands on the escaped module
 * name, and at the end puts a carriage return before each line feed. Both forms get their routine
 * lines from declaration_of(), so a declaration reads the same in each.
 */
#include "native/descriptions/kxdescription.h"
#include "shr/text/shr_format.h"

namespace {

std::u16string escaped(std::u16string_view text) {
    std::u16string result;
    for (const char16_t unit : text) {
        // In a quoted literal `~` is the escape sign, so it needs one itself: a~b"c becomes
        // a~~b~"c.
        if (unit == u'"' || unit == u'~')
            result += u'~';
        result += unit;
    }
    return result;
}

// It is the routine's line without the word that tells its access.
std::u16string declaration_of(const ObVexaRoutineDT& routine) {
    // Without a return type a function is declared as a subroutine.
    const bool has_type = !routine.return_type.empty();
    const std::u16string kind = routine.is_event ? (has_type ? u"event type " : u"event ")
                                                 : (has_type ? u"function " : u"subroutine ");
    return kind + routine.return_type + (has_type ? u" " : u"") + routine.name + routine.rest + u"\n";
}

std::u16string function_source(const ObVexaClassDT& type, const std::u16string& file) {
    // Only the first routine is written; an entry without routines gets an empty prototype block.
    const std::u16string prototype =
        type.routines.empty() ? u"" : u"global " + declaration_of(type.routines[0]);
    // `%send` is `%s` and then the word `end`; the prototype brings its own line feed.
    return shr_format(u"global type %s from function_object native \"%s\"\nend type\n\n"
                      u"forward prototypes\n%send prototypes\n\n",
                      type.name.c_str(), file.c_str(), prototype.c_str());
}

std::u16string class_source(const ObVexaClassDT& type, const std::u16string& file, ObVexaDialect dialect) {
    // Events belong inside the type block and functions among the prototypes, so they are
    // collected apart.
    std::u16string members;
    std::u16string prototypes;
    if (type.isVisual() && dialect == ObVexaDialect::Import)
        members = u"integer width = 400\ninteger height = 200\n";
    for (const ObVexaRoutineDT& routine : type.routines) {
        if (routine.is_event)
            members += declaration_of(routine);
        else
            prototypes += u"public " + declaration_of(routine);
    }
    const char16_t* name = type.name.c_str();
    const char16_t* ancestor = type.ancestor.c_str();
    // Members and prototypes are joined on, not used as a format, since a name may contain `%`.
    // The ancestor is created before the constructor event runs and destroyed after the destructor
    // event.
    return shr_format(u"forward\nglobal type %s from %s\nend type\nend forward\n\n", name, ancestor) +
           shr_format(u"global type %s from %s native \"%s\"\n", name, ancestor, file.c_str()) + members +
           shr_format(u"end type\n\nglobal %s %s\n\n", name, name) + u"forward prototypes\n" + prototypes +
           u"end prototypes\n\n" +
           shr_format(u"on %s.create\ncall super::create\nTriggerEvent( this, \"constructor\" )\nend on\n\n",
                      name) +
           shr_format(u"on %s.destroy\nTriggerEvent( this, \"destructor\" )\ncall super::destroy\nend on\n\n",
                      name);
}

} // namespace

OB_ENTRY_SOURCE ob_native_class_source(const ObVexaClassDT& type, std::u16string_view file,
                                       ObVexaDialect dialect) {
    const std::u16string lines =
        type.isFunction() ? function_source(type, escaped(file)) : class_source(type, escaped(file), dialect);
    OB_ENTRY_SOURCE source = {type.name + (type.isFunction() ? u".fun" : u".udo"), {}};
    for (const char16_t unit : lines) {
        if (unit == u'\n')
            source.text += u'\r'; // Source entries have both.
        source.text += unit;
    }
    return source;
}
