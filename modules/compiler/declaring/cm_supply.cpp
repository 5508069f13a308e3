#include "compiler/declaring/cm_supply.h"

#include "classes/sources/obscript.h"
#include "compiler/syntax/cm_parser.h"
#include "numbers/classes.h"

namespace cm {
namespace {

struct StandardVariable {
    TextView type;
    TextView name;
};

// They are an application's first variables, in this order.
constexpr StandardVariable STANDARD_VARIABLES[] = {{u"transaction", u"sqlca"},
                                                   {u"dynamicdescriptionarea", u"sqlda"},
                                                   {u"dynamicstagingarea", u"sqlsa"},
                                                   {u"error", u"error"},
                                                   {u"message", u"message"}};

class Supplier {
public:
    Supplier(Unit& unit, Source& source, const DeclaredClass& declared)
        : unit_(unit), source_(source), type_(declared.type),
          class_(*std::ranges::find(source.classes, declared.source->name, &ClassSource::name)) {}

    void supply_variables() {
        if (!is_plain_application())
            return;
        std::vector<Variable>& globals = source_.globals;
        for (auto place = 0; const StandardVariable& standard : STANDARD_VARIABLES) {
            auto declared = std::ranges::find(globals, standard.name, &Variable::name);
            if (declared == globals.end()) {
                declared = globals.emplace(declared);
                declared->type = {Text(standard.type), class_.at};
                declared->name = standard.name;
                declared->at = class_.at;
            }
            std::rotate(globals.begin() + place, declared, declared + 1);
            ++place;
        }
    }

    void supply_scripts() {
        if (is_plain_application())
            supply_application();
        else if (is_a(classes::nonvisualobject) && class_.native_library.empty())
            supply_nonvisual();
    }

private:
    bool is_a(uint16_t system_class) const { return unit_.descends(type_, unit_.system_class(system_class)); }
    bool is_plain_application() const {
        return class_.global && is_a(classes::application) && lacks(u"create");
    }

    bool has_script(TextView event) const {
        return std::ranges::any_of(class_.scripts, [&](const Script& script) {
            return script.signature.event && script.signature.name == event;
        });
    }

    // The routines of system classes and of extension modules don't count: they call no script.
    bool lacks(TextView event) const {
        const Type ancestor = *unit_.ancestor_of(type_);
        OB_GROUP* group = ancestor.group;
        uint16_t handle = ancestor.code;
        OB_METHOD inherited;
        const bool inherits = ob_find_method_by_name(unit_.ctx, &group, &handle, join(u"+", event).c_str(),
                                                     u"", false, &inherited) == 0 &&
                              inherited.group != unit_.ctx->sys_group &&
                              inherited.prototype->prototype->kind() != OB_ROUTINE_NATIVE;
        return !inherits && !has_script(event);
    }

    // All of it stands in the line of the class, which is where errors are told.
    void add_script(TextView event, const Text& statements) {
        const Text& text = source_.supplied.emplace_back(
            join(u"on ", class_.name, u".", event, u"; ", statements, u"; end on"));
        parse_block(source_, OB_BLOCK_EVENT, text, class_.at.line, unit_.member_errors());
        class_.scripts.back().text = {};
    }

    // The source may declare a standard variable itself: with a descendant of its class, or as something
    // else.
    void supply_application() {
        Text making = join(u"if appname = '' then appname = '", class_.name, u"'");
        Text ending;
        for (const StandardVariable& standard : STANDARD_VARIABLES) {
            const Variable& variable = *std::ranges::find(source_.globals, standard.name, &Variable::name);
            const std::optional<Type> type = unit_.find_type(variable.type.name);
            if (!type || variable.array || !unit_.descends(*type, *unit_.find_type(Text(standard.type))))
                continue;
            making += join(u"; ::", variable.name, u" = create ", variable.type.name);
            ending += join(u"; destroy ::", variable.name);
        }
        if (lacks(u"destroy"))
            add_script(u"destroy", ending);
        add_script(u"create", making);
    }

    // The first class of a line that has a constructor gets the script. Its descendants inherit it, and the
    // call reaches the constructor of the object's own class.
    void supply_nonvisual() {
        if (has_script(u"constructor") && lacks(u"create"))
            add_script(u"create", u"call super::create; this.event constructor()");
        if (has_script(u"destructor") && lacks(u"destroy"))
            add_script(u"destroy", u"this.event destructor(); call super::destroy");
    }

    Unit& unit_;
    Source& source_;
    const Type& type_;
    ClassSource& class_;
};

} // namespace

void supply_variables(Unit& unit, Source& source, std::span<const DeclaredClass> declared) {
    for (const DeclaredClass& one : declared)
        Supplier(unit, source, one).supply_variables();
}

void supply_scripts(Unit& unit, Source& source, const DeclaredClass& declared) {
    Supplier(unit, source, declared).supply_scripts();
}

} // namespace cm
