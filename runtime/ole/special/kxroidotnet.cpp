/*
 * Puts a .NET control into an OLE control and activates it there. An insertion asks an entry of a
 * separate module for an object and its host, lets the control adopt the object, and keeps the
 * host as the control's fallback. An activation turns the request into a verb, runs the object
 * unless it is to be hidden, and then shows or hides it. The exported functions pass their codes
 * through KXROI_Result.
 */
#include "ole/special/kxroispecial.h"

#include "ole/hosting/kxolecontrol.h"
#include "os/os_module.h"

namespace {

int32_t insert_from_library(KXOLECONTROL* control, const char* entry_name) {
    using Entry = int32_t(KX_UNKNOWN * *object, KX_UNKNOWN * *host, uint32_t reserved);
    if (!control)
        return roi::no_control;
    // The module is looked up at the first insertion, and the answer is kept for later ones, a
    // null too.
    static OsModule* const library = os_module_load_placed(u"kxRTH126.dll");
    auto* entry = library ? reinterpret_cast<Entry*>(os_module_symbol(library, entry_name)) : nullptr;
    Counted<KX_UNKNOWN> object, host;
    if (!entry || os_run_guarded([&] { entry(object.receive(), host.receive(), 0); }))
        return roi::control_not_created;

    const Counted hold(control);
    Counted<IOleClientSite> site;
    control->QueryInterface(IOleClientSite::IID, com_receive(site));
    KXOLECONTENT fresh;
    const int32_t code =
        control->Adopt(fresh.TakeControl(com_query<IOleObject>(object.get()), site.get()), fresh);
    // The host replaces the fallback only once the object is adopted, so a refusal leaves the
    // former one.
    if (!code)
        control->fallback = host;
    return code;
}

int32_t activate(KXOLECONTROL& control, const KXROI_ACTIVATION& request) {
    const Counted hold(&control);
    if (request.kind == enums::oleverbkind::oledeactivate)
        return control.InPlaceDeactivate(false);
    const std::optional<int32_t> verb = KXROI_VerbOf(request);
    if (!verb)
        return roi::bad_activation_kind;
    if (*verb != OLEIVERB_HIDE)
        com_run(control.Object());
    // Without a document window no verb is done, and the code is still 0.
    if (!control.Site()->GetDocumentWindow())
        return 0;
    control.DoVerb(*verb == OLEIVERB_HIDE ? OLEIVERB_HIDE : OLEIVERB_SHOW);
    // A width of 0 keeps the rectangles that the control has.
    if (const WsRect place = KXROI_PixelsOf(request.place); *verb != OLEIVERB_HIDE && place.width())
        control.InPlaceSetObjectRects(place, place);
    return 0;
}

} // namespace

int32_t KXROI_ControlInsert_XPS(KXROICONTROL* control) {
    return KXROI_Result(insert_from_library(control, "KX_DNETGetXPSControl"));
}

int32_t KXROI_ControlInsert_WPF(KXROICONTROL* control) {
    return KXROI_Result(insert_from_library(control, "KX_DNETGetWPFControl"));
}

int32_t KXROI_ControlActivate_DNET(KXROICONTROL* control, const KXROI_ACTIVATION& request) {
    return KXROI_Result(control ? activate(*control, request) : roi::no_control);
}
