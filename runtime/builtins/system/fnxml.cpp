// Whether an XML document is sound. The optional arguments are told by their types: a variable for the
// report, which is shown in a box without one; the kind of validation; and switches for namespaces, for
// schemas, and for checking schemas in full, as they always are.
#include "core/context/obcontext.h"
#include "engine/calls/fncall.h"
#include "host/windows/fnmessage.h"
#include "numbers/enums.h"
#include "shr/services/shr_xml.h"
#include "shr/text/shr_texts.h"

namespace {

constexpr int32_t ACCEPTED = 0;
constexpr int32_t REFUSED = -1;
constexpr int32_t BAD_ARGUMENTS = -2;

struct Request {
    std::optional<FnRef> report;
    ShrXmlValidation validation = ShrXmlValidation::IfItHasGrammar;
    bool switches[3] = {};
    size_t switch_count = 0;

    bool take_next(FnArguments& arguments) {
        if (arguments.peek().type() == OB_STRING) {
            report = arguments.next<FnRef>();
            return true;
        }
        const auto value = arguments.next<FnValue>();
        if (value.type() == OB_BOOL && switch_count < std::size(switches)) {
            switches[switch_count++] = value.as<bool>();
            return true;
        }
        validation = value.as<ShrXmlValidation>();
        return (value.type() == type_id(enums::valschemetype{}) ||
                ob_handle_kind(value.type()) == OB_HANDLE_GROUP) &&
               !value.is_null() && validation <= ShrXmlValidation::IfItHasGrammar;
    }
};

uint32_t parse(COB_THIS* ctx, std::optional<ShrXmlError> (*check)(FnText, const ShrXmlOptions&)) {
    FnArguments arguments(ctx);
    const auto document = arguments.next<FnText>();
    if (arguments.met_null())
        return fn_return(ctx, ACCEPTED, true);
    Request request;
    bool is_sound = true;
    while (arguments.has_more())
        is_sound &= request.take_next(arguments);

    const auto error = is_sound
                           ? check(document, {request.validation, request.switches[0], request.switches[1]})
                           : std::nullopt;
    const std::u16string report = error ? error->report() : u"";
    if (request.report)
        request.report->set(FnText(report));
    else if (error)
        ob_wait_in(ctx, [&] {
            return FN_MessageBox(report.c_str(), shr_text(ShrText::XmlErrorTitle),
                                 MB_TASKMODAL | MB_ICONSTOP);
        });
    return fn_return(ctx, !is_sound ? BAD_ARGUMENTS : error ? REFUSED : ACCEPTED);
}

} // namespace

uint32_t fnXMLParseFile(COB_THIS* ctx, uint32_t) {
    return parse(ctx, shr_xml_check_file);
}

uint32_t fnXMLParseString(COB_THIS* ctx, uint32_t) {
    return parse(ctx, shr_xml_check_text);
}
