// What a custom control learns of its surroundings: the ambient properties, and those of its extender.
#include "classes/queries/obclassinfo.h"
#include "h/obhost.h"
#include "host/descriptors/fnactobj.h"
#include "host/descriptors/fnfields.h"
#include "numbers/classes.h"
#include "numbers/fields.h"
#include "ole/hosting/kxolecontrol.h"
#include "shr/text/shr_text.h"

namespace {

using Custom = fields::olecustomcontrol;

// --- The font ----------------------------------------------------------------------------------------------

// It has the control's font as it was when it was asked for.
class AmbientFont final : public ComDispatchObject<AmbientFont> {
public:
    explicit AmbientFont(const FN_FIELDS& control);

    std::vector<ComValue> values; // in the order of the members
};

template <size_t INDEX>
int32_t font_value(void* self, ComVariant*, ComVariant* result) {
    return com_variant_copy(result, AmbientFont::of(self).values[INDEX]);
}

const ComMember FONT_MEMBERS[] = {{0, u"Name", DISPATCH_PROPERTYGET, VT_BSTR, {}, font_value<0>},
                                  {2, u"Size", DISPATCH_PROPERTYGET, VT_I4, {}, font_value<1>},
                                  {3, u"Bold", DISPATCH_PROPERTYGET, VT_BOOL, {}, font_value<2>},
                                  {4, u"Italic", DISPATCH_PROPERTYGET, VT_BOOL, {}, font_value<3>},
                                  {5, u"Underline", DISPATCH_PROPERTYGET, VT_BOOL, {}, font_value<4>},
                                  {7, u"Weight", DISPATCH_PROPERTYGET, VT_I4, {}, font_value<5>},
                                  {8, u"Charset", DISPATCH_PROPERTYGET, VT_I4, {}, font_value<6>}};

AmbientFont::AmbientFont(const FN_FIELDS& control) : ComDispatchObject(FONT_MEMBERS) {
    constexpr int32_t HEAVIEST_NORMAL = 550;
    const int32_t weight = control.integer(Custom::weight);
    for (const ComVariant& value :
         {com_variant(control.text(Custom::facename)),
          com_variant(std::abs(control.integer(Custom::textsize))),
          com_variant_bool(weight > HEAVIEST_NORMAL), com_variant_bool(control.flag(Custom::italic)),
          com_variant_bool(control.flag(Custom::underline)), com_variant(weight),
          com_variant(control.integer(Custom::fontcharset))})
        values.emplace_back(value);
}

// --- The extender's properties -----------------------------------------------------------------------------

constexpr uint32_t NO_FIELD = UINT32_MAX;

struct ExtenderRow {
    const char16_t* name;
    uint32_t id;
    uint16_t type;
    uint32_t field = NO_FIELD; // Only those with one can be set.
};
constexpr ExtenderRow EXTENDER[] = {{u"name", 0x80010000, VT_BSTR},
                                    {u"visible", 0x80010007, VT_BOOL, Custom::visible},
                                    {u"parent", 0x80010008, VT_DISPATCH},
                                    {u"cancel", 0x80010025, VT_BOOL, Custom::cancel},
                                    {u"default", 0x80010026, VT_BOOL, Custom::default_},
                                    {u"x", 0x8001CC00, VT_R4, Custom::x},
                                    {u"left", 0x8001CC00, VT_R4, Custom::x},
                                    {u"y", 0x8001CC01, VT_R4, Custom::y},
                                    {u"top", 0x8001CC01, VT_R4, Custom::y},
                                    {u"width", 0x8001CC02, VT_R4, Custom::width},
                                    {u"height", 0x8001CC03, VT_R4, Custom::height},
                                    {u"hwnd", 0x8001CC04, VT_I4}};

bool is_custom_control(COB_THIS* ctx, OB_OBJECT* instance) {
    return instance && ob_get_obinst_system_class(ctx, instance) == classes::olecustomcontrol;
}

} // namespace

// --- The sites ---------------------------------------------------------------------------------------------

class KXOLECONTROL::KXIAMBIENTDISPATCH final : public DispatchSite {
public:
    using DispatchSite::DispatchSite;

    int32_t Invoke(int32_t id, const KX_GUID& interface, uint32_t, uint16_t flags, ComCall*,
                   ComVariant* result, ComException*, uint32_t*) override {
        if (interface != IID_NULL || !result)
            return E_INVALIDARG;
        *result = {};
        if (control_.is_destroyed_)
            return E_FAIL;
        if (!(flags & DISPATCH_PROPERTYGET))
            return DISP_E_MEMBERNOTFOUND;
        return control_.is_quiet() ? S_OK : control_.ambient_property(id, result);
    }
};

class KXOLECONTROL::KXEXTENDEDCONTROL final : public DispatchSite {
public:
    using DispatchSite::DispatchSite;

    int32_t GetIDsOfNames(const KX_GUID&, const char16_t* const* names, uint32_t count, uint32_t,
                          int32_t* ids) override {
        int32_t result = S_OK;
        for (uint32_t index = 0; index < count; ++index) {
            const ExtenderRow* row =
                find([&](const ExtenderRow& each) { return shr_names_equal(each.name, names[index]); });
            ids[index] = row ? static_cast<int32_t>(row->id) : DISPID_UNKNOWN;
            result = row ? result : DISP_E_UNKNOWNNAME;
        }
        return result;
    }

    int32_t Invoke(int32_t id, const KX_GUID& interface, uint32_t, uint16_t flags, ComCall* call,
                   ComVariant* result, ComException*, uint32_t*) override {
        if (interface != IID_NULL)
            return E_INVALIDARG;
        if (control_.is_destroyed_)
            return E_FAIL;
        const ExtenderRow* row =
            find([=](const ExtenderRow& each) { return each.id == static_cast<uint32_t>(id); });
        if (flags & (DISPATCH_PROPERTYPUT | DISPATCH_PROPERTYPUTREF))
            return call && call->count == 1 ? put(row, call->args[0]) : DISP_E_BADPARAMCOUNT;
        if (!(flags & DISPATCH_PROPERTYGET))
            return DISP_E_MEMBERNOTFOUND;
        if (!result)
            return E_INVALIDARG;
        *result = {};
        return row ? com_variant_change(result, get(*row), row->type) : control_.ambient_property(id, result);
    }

private:
    FN_FIELDS fields() const { return {control_.ctx_, control_.instance_.get()}; }

    // The fields `default` and `cancel` are others in a control for documents.
    const ExtenderRow* find(const auto& test) const {
        const ExtenderRow* row = std::ranges::find_if(EXTENDER, test);
        if (row == std::end(EXTENDER))
            return nullptr;
        const bool is_of_buttons = row->field == Custom::cancel || row->field == Custom::default_;
        return !is_of_buttons || is_custom_control(control_.ctx_, fields().instance) ? row : nullptr;
    }

    ComValue get(const ExtenderRow& row) const {
        const FN_FIELDS own = fields();
        switch (row.type) {
        case VT_BSTR:
            return ComValue(
                com_variant(own.instance ? ob_get_obinst_class_name(own.ctx, own.instance) : u""));
        case VT_DISPATCH: return ComValue(com_variant(static_cast<IDispatch*>(nullptr)));
        case VT_I4: return ComValue(com_variant(static_cast<int32_t>(control_.Site()->GetControlWindow())));
        default: return ComValue(com_variant(own.integer(row.field)));
        }
    }

    int32_t put(const ExtenderRow* row, const ComVariant& value) const {
        ComVariant number;
        if (com_variant_change(&number, value, VT_I4) < 0)
            return DISP_E_TYPEMISMATCH;
        const FN_FIELDS own = fields();
        if (!row || row->field == NO_FIELD || !own.instance)
            return DISP_E_MEMBERNOTFOUND;
        const auto control = hold();
        own.set_integer(row->field, row->type == VT_BOOL ? number.i4 != 0 : number.i4);
        FN_FieldUpdate(own.ctx, own.instance, row->field, 0);
        return S_OK;
    }
};

void KXOLECONTROL::add_ambient_sites() {
    sites_.ambient = add_site<KXIAMBIENTDISPATCH>();
    sites_.extender = add_site<KXEXTENDEDCONTROL>();
}

// --- Ambient properties ------------------------------------------------------------------------------------

int32_t KXOLECONTROL::ambient_property(int32_t id, ComVariant* out) {
    const auto answer = [=](const ComVariant& owned) {
        *out = owned;
        return S_OK;
    };
    const auto color = [&](WsColor value) {
        return answer(com_variant(static_cast<int32_t>(value & 0xFFFFFF)));
    };
    switch (id) {
    case DISPID_AMBIENT_AUTOCLIP:
    case DISPID_AMBIENT_SUPPORTSMNEMONICS:
    case DISPID_AMBIENT_MESSAGEREFLECT: return answer(com_variant_bool(true));
    case DISPID_AMBIENT_SHOWHATCHING:
    case DISPID_AMBIENT_SHOWGRABHANDLES: return answer(com_variant_bool(false));
    case DISPID_AMBIENT_DISPLAYASDEFAULT: return answer(com_variant_bool(is_default_));
    case DISPID_AMBIENT_UIDEAD: return answer(com_variant_bool(!in_user_mode()));
    case DISPID_AMBIENT_USERMODE: return answer(com_variant_bool(in_user_mode()));
    case DISPID_AMBIENT_FORECOLOR: return color(Site()->GetForeColor());
    case DISPID_AMBIENT_BACKCOLOR: return color(Site()->GetBackColor());
    case DISPID_AMBIENT_LOCALEID:
        return answer(
            com_variant(static_cast<int32_t>(dispatcher_ ? dispatcher_->GetLocaleId() : COM_USER_LOCALE)));
    case DISPID_AMBIENT_DISPLAYNAME:
        return display_name_.empty() ? DISP_E_MEMBERNOTFOUND : answer(com_variant(display_name_));
    case DISPID_AMBIENT_TEXTALIGN: // The numbers count from 1 for the left side.
        if (const auto side = Site()->GetTextAlign())
            return com_variant_change(
                out, com_variant(*side > enums::alignment::right ? 1 : static_cast<int32_t>(*side) + 1),
                VT_I2);
        break;
    case DISPID_AMBIENT_FONT:
        if (is_custom_control(ctx_, instance_.get()))
            return answer(com_variant(Counted(new AmbientFont({ctx_, instance_.get()})).get()));
    }
    return DISP_E_MEMBERNOTFOUND;
}

static int32_t announce(const Counted<IOleObject>& object, int32_t id) {
    com_invoke(object, &IOleControl::OnAmbientPropertyChange, id);
    return 0;
}

int32_t KXOLECONTROL::AttributeChanged(uint32_t field) {
    switch (field) {
    case Custom::backcolor: return announce(Object(), DISPID_AMBIENT_BACKCOLOR);
    case Custom::textcolor: return announce(Object(), DISPID_AMBIENT_FORECOLOR);
    case Custom::alignment: return announce(Object(), DISPID_AMBIENT_TEXTALIGN);
    default:
        return field >= Custom::textsize && field <= Custom::underline
                   ? announce(Object(), DISPID_AMBIENT_FONT)
                   : 0;
    }
}

int32_t KXOLECONTROL::WindowAttributeChanged(uint32_t field) {
    using Window = fields::window;
    if (field >= Window::unitsperline && field <= Window::columnsperpage)
        return announce(Object(), DISPID_AMBIENT_SCALEUNITS);
    if (field == Window::title || field == Window::backcolor)
        return announce(Object(),
                        field == Window::title ? DISPID_AMBIENT_DISPLAYNAME : DISPID_AMBIENT_BACKCOLOR);
    return 0;
}

int32_t KXOLECONTROL::DisplayAsDefault(bool is_default) {
    if (!IsOCX())
        return 0;
    is_default_ = is_default;
    return announce(Object(), DISPID_AMBIENT_DISPLAYASDEFAULT);
}
