#include "compiler/declaring/cm_supply.h"

#include "classes/sources/obscript.h"
#include "compiler/syntax/cm_parser.h"
#include "compiler/syntax/cm_scanner.h"
#include "core/context/obentryname.h"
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
        if (class_.global && (is_a(classes::window) || is_a(classes::menu)) && source_.own_namespace.empty())
            provide_global(class_.name, class_.name);
        if (!is_plain_application())
            return;
        std::vector<Variable>& globals = source_.globals;
        for (auto place = 0; const StandardVariable& standard : STANDARD_VARIABLES) {
            const auto declared = provide_global(standard.type, standard.name);
            std::rotate(globals.begin() + place, declared, declared + 1);
            ++place;
        }
    }

    void supply_scripts() {
        if (is_plain_application())
            supply_application();
        else if (is_a(classes::nonvisualobject) && class_.native_library.empty())
            supply_nonvisual();
        else if (is_a(classes::graphicobject) && class_.native_library.empty())
            supply_visual();
    }

private:
    std::vector<Variable>::iterator provide_global(TextView type, TextView name) {
        auto declared = std::ranges::find(source_.globals, name, &Variable::name);
        if (declared == source_.globals.end()) {
            declared = source_.globals.emplace(declared);
            declared->type = {Text(type), class_.at};
            declared->name = name;
            declared->at = class_.at;
        }
        return declared;
    }

    bool is_a(uint16_t system_class) const { return unit_.descends(type_, unit_.system_class(system_class)); }
    bool is_a(const ClassSource& other, uint16_t system_class) const {
        const std::optional<Type> type = unit_.find_type(other.name);
        return type && unit_.descends(*type, unit_.system_class(system_class));
    }
    bool is_plain_application() const {
        return class_.global && is_a(classes::application) && lacks(u"create");
    }

    const Script* find_script(TextView event) const {
        const auto found = std::ranges::find_if(class_.scripts, [&](const Script& script) {
            return script.signature.event && script.signature.name == event;
        });
        return found != class_.scripts.end() ? &*found : nullptr;
    }
    bool has_script(TextView event) const { return find_script(event) != nullptr; }

    // The routines of system classes don't count: they call no script.
    bool lacks(TextView event) const {
        const Type ancestor = *unit_.ancestor_of(type_);
        OB_GROUP* group = ancestor.group;
        uint16_t handle = ancestor.code;
        OB_METHOD inherited;
        const bool inherits = ob_find_method_by_name(unit_.ctx, &group, &handle, join(u"+", event).c_str(),
                                                     u"", false, &inherited) == 0 &&
                              inherited.group != unit_.ctx->sys_group;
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
        Text making = join(u"if this.appname = '' then this.appname = '", class_.name, u"'");
        Text ending;
        for (const StandardVariable& standard : STANDARD_VARIABLES) {
            const Variable& variable = *std::ranges::find(source_.globals, standard.name, &Variable::name);
            if (variable.type.name == standard.type)
                check_visibility(standard.type);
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

    // The application itself or a structure of its source would be made in place of the system's class.
    void check_visibility(TextView system_class) const {
        const auto own = std::ranges::find(source_.classes, system_class, &ClassSource::name);
        if (own != source_.classes.end() && (own->name == class_.name || is_a(*own, classes::structure)))
            fail(Fault::Declaration, own->at, u"'", own->name,
                 u"' needs another name: each application has an object of the system's class '", own->name,
                 u"'");
    }

    // The script of the first class that has a constructor serves its descendants too, since the call reaches
    // the constructor of the object's own class. They have one all the same: an ancestor that was built at
    // another time may be without.
    void supply_nonvisual() {
        const auto supply = [this](TextView event, const Text& statements) {
            add_script(event, statements);
            class_.scripts.back().signature.supplied = true;
        };
        if (has_script(u"constructor") && !has_script(u"create"))
            supply(u"create", u"call super::create; this.event constructor()");
        if (has_script(u"destructor") && !has_script(u"destroy"))
            supply(u"destroy", u"this.event destructor(); call super::destroy");
    }

    // Each class makes what it adds to its ancestor, so that it doesn't matter who wrote the ancestor's
    // script.
    void supply_visual() {
        Text making = making_of_menu() + making_of_graph() + making_of_date_limits();
        Text ending;
        for (const ClassSource& nested : source_.classes) {
            if (is_replacement(nested))
                unit_.member_errors().attempt([&] { check_replacement(nested); });
            if (!is_new_member(nested) ||
                !unit_.member_errors().attempt([&] { check_inherited_field(nested); }))
                continue;
            warn_of_unmade(nested);
            making += join(u"; this.", nested.name, u" = create ", nested.name);
            if (const TextView list = list_for(nested); !list.empty())
                making += join(u"; this.", list, u"[UpperBound(this.", list, u") + 1] = this.", nested.name);
            ending += join(u"; destroy this.", nested.name);
        }
        making += making_of_client();
        if (class_.global && is_a(classes::menu) &&
            std::ranges::count(source_.globals, class_.name, &Variable::name))
            making += join(u"; ::", class_.name, u" = this");
        if (is_a(classes::window) && initial_value(u"menuname"))
            ending += u"; if IsValid(this.menuid) then destroy this.menuid";

        if (!making.empty() && !has_script(u"create"))
            add_script(u"create", u"call super::create" + making);
        if (!ending.empty() && !has_script(u"destroy"))
            add_script(u"destroy", u"call super::destroy" + ending);
    }

    bool lies_within_class(const ClassSource& nested) const {
        return nested.enclosing && nested.enclosing->name == class_.name;
    }

    // One that takes the place of an ancestor's is made by the ancestor's script.
    bool is_replacement(const ClassSource& nested) const {
        return lies_within_class(nested) && nested.ancestor.name.ends_with(u'`' + nested.name);
    }

    bool is_new_member(const ClassSource& nested) const {
        return lies_within_class(nested) && !nested.enumerated && !nested.automatic &&
               !is_replacement(nested) && !is_a(nested, classes::structure);
    }

    Type outermost(Type type) const {
        while (const std::optional<Type> outer = unit_.enclosing_of(type))
            type = *outer;
        return type;
    }

    // A user object makes its own controls wherever it is placed, so a window has no say in them. And the
    // ancestor's scripts count on whatever its own class for the control has added.
    void check_replacement(const ClassSource& nested) const {
        const Type replaced = outermost(*unit_.ancestor_of(*unit_.find_type(nested.name)));
        if (!unit_.descends(outermost(type_), replaced))
            fail(Fault::Declaration, nested.ancestor.at, u"only a descendant of '", unit_.name_of(replaced),
                 u"' can replace its '", nested.name, u"'");
        const Type ancestor = *unit_.ancestor_of(*unit_.find_type(nested.name));
        const std::optional<Member> field =
            unit_.find_field(*unit_.ancestor_of(type_), nested.name, OB_UNRESTRICTED);
        if (!field || unit_.descends(ancestor, field->type))
            return;
        if (has_more_members(field->type, ancestor))
            return check_inherited_field(nested);
        unit_.errors.warn(nested.ancestor.at, u"'", nested.name, u"' passes over what '",
                          unit_.name_of(outermost(field->type)), u"' has changed: is 'from ",
                          unit_.name_of(outermost(field->type)), u"`", nested.name, u"' meant?");
    }

    // Who writes the script makes every member there, and easily forgets one that is added later.
    void warn_of_unmade(const ClassSource& nested) const {
        const Script* making = find_script(u"create");
        if (!making)
            return;
        Scanner scanner(making->text, making->signature.at);
        for (Token token = scanner.next(); token.kind != Token::End; token = scanner.next())
            if (token.text == nested.name)
                return;
        unit_.errors.warn(nested.at, u"'", nested.name, u"' is never made: the create event of '",
                          class_.name, u"' doesn't name it");
    }

    static bool has_more_members(const Type& heir, const Type& ancestor) {
        const OB_CLASS_DECL& more = *Unit::descriptor(heir)->class_decl;
        const OB_CLASS_DECL& less = *Unit::descriptor(ancestor)->class_decl;
        return more.image_fields > less.image_fields || more.slots > less.slots;
    }

    // An ancestor may have a field of that name. When it is for a control of the ancestor's own, only an heir
    // of that control fits.
    void check_inherited_field(const ClassSource& nested) const {
        const std::optional<Member> field =
            unit_.find_field(*unit_.ancestor_of(type_), nested.name, OB_UNRESTRICTED);
        const std::optional<Type> type = unit_.find_type(nested.name);
        if (!field || !type || unit_.descends(*type, field->type))
            return;
        const Type entry = outermost(field->type);
        if (entry == field->type)
            fail(Fault::Declaration, nested.at, u"an ancestor declares '", nested.name, u"' already");
        fail(Fault::Declaration, nested.ancestor.at, u"the ancestor has a '", nested.name,
             u"' already: expected 'from ", unit_.name_of(entry), u"`", nested.name, u"'");
    }

    // It is empty where the class has no list for such a member.
    TextView list_for(const ClassSource& nested) const {
        if (is_a(classes::menu))
            return is_a(nested, classes::menu) ? u"item" : u"";
        if (is_a(classes::tab))
            return is_a(nested, classes::userobject) ? u"control" : u"";
        const bool holds_controls = is_a(classes::window) || is_a(classes::userobject);
        return holds_controls && is_a(nested, classes::windowobject) ? u"control" : u"";
    }

    const Expression* initial_value(TextView field) const {
        const auto found = std::ranges::find(class_.properties, field, &Variable::name);
        return found != class_.properties.end() && found->value ? &*found->value : nullptr;
    }

    // A descendant may name another menu, and then makes that one.
    Text making_of_menu() const {
        const Expression* name = is_a(classes::window) ? initial_value(u"menuname") : nullptr;
        const Text* menu = name ? std::get_if<Text>(&name->value.value) : nullptr;
        if (!menu || menu->empty())
            return {};
        const auto require_menu = [&] {
            if (!unit_.find_type(ob_lowered(*menu)))
                fail_unknown(ob_lowered(*menu), name->at, u"expected a menu, found '", *menu, u"'");
        };
        if (!unit_.member_errors().attempt(require_menu))
            return {};
        return join(u"; if this.menuname = '", *menu,
                    u"' and not IsValid(this.menuid) then this.menuid = create ", *menu);
    }

    // A frame needs a client for its sheets, whether or not it declares one.
    Text making_of_client() const {
        const Expression* type = is_a(classes::window) ? initial_value(u"windowtype") : nullptr;
        if (!type || !type->name.starts_with(u"mdi"))
            return {};
        return u"; long at; for at = 1 to UpperBound(this.control); if TypeOf(this.control[at]) = mdiclient! "
               u"then return;"
               u" next; this.control[at] = create mdiclient";
    }

    Text making_of_graph() const {
        Text making;
        if (!is_a(classes::graph) || !lacks(u"create"))
            return making;
        for (const TextView text : {u"titledispattr", u"legenddispattr", u"piedispattr"})
            making += join(u"; this.", text, u" = create grdispattr");
        for (const TextView axis : {u"series", u"category", u"values"}) {
            making +=
                join(u"; this.", axis, u" = create graxis; this.", axis,
                     u".dispattr = create grdispattr; this.", axis, u".labeldispattr = create grdispattr");
        }
        return making +
               u"; this.category.majorgridline = transparent!; this.values.primaryline = transparent!";
    }

    // A system field can have no date as its initial value.
    Text making_of_date_limits() const {
        if (!is_a(classes::datepicker) || !lacks(u"create"))
            return {};
        return u"; if IsNull(this.maxdate) or this.maxdate = 1900-01-01 then this.maxdate = 2999-12-31";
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
