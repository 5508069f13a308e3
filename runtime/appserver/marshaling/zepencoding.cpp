/*
 * Holds what writing and reading script values have in common: choosing the type a value travels
 * as, limiting how deep values nest, looking up fields, and questioning the script objects that
 * stand for unions. The writer and the reader derive from ZEP_ENCODING and share its failure_,
 * which keeps the first failure. Once that is set, ask runs no more scripts and gives an empty
 * answer.
 */
#include "appserver/marshaling/zepencoding.h"

#include "classes/instances/obrtclass.h"
#include "classes/queries/obclassinfo.h"
#include "classes/types/obtype.h"
#include "engine/calls/rtargs.h"
#include "numbers/classes.h"

namespace {

constexpr uint32_t MOST_DEPTH = 100;

bool may_discriminate(uint16_t code) {
    constexpr uint16_t CODES[] = {OB_INT,  OB_LONG,  OB_FLOAT, OB_DOUBLE,   OB_STRING, OB_BOOL,
                                  OB_UINT, OB_ULONG, OB_CHAR,  OB_LONGLONG, OB_BYTE};
    return std::ranges::count(CODES, code);
}

bool may_be_member(uint16_t code) {
    return may_discriminate(code) || code == OB_BINARY || code == OB_DATE || code == OB_TIME ||
           code == OB_DATETIME;
}

} // namespace

OB_MARSHALED zep_object_value(OB_OBJECT* object) {
    OB_MARSHALED value;
    value.form = OB_MARSHALED::OBJECT;
    value.flags = OB_NEW_POINTER;
    value.type = OB_NO_CLASS;
    value.lent = object;
    return value;
}

ZEP_ENCODING::Level::Level(ZEP_ENCODING& encoding)
    : encoding_(encoding), indented_(encoding.call_.journal()) {
    // The depth is raised before the test, so the destructor's decrement matches it even after a
    // failure. The 100th level passes and the 101st fails.
    if (++encoding.depth_ > MOST_DEPTH)
        encoding.fail(SMI_INTERNAL);
}

const char16_t* ZEP_ENCODING::class_name(OB_CLASS_KEY key) const {
    const char16_t* name = ob_class_name(ctx_, ob_key_group(key), ob_key_type(key));
    return name ? name : u"";
}

ZEP_TYPE ZEP_ENCODING::own_type(const OB_MARSHALED& value) const {
    if (value.form == OB_MARSHALED::OBJECT)
        return {value.lent ? ob_get_obinst_class_hndl(ctx_, value.lent.get())
                           : ob_class_key(ctx_->sys_group_id, classes::korvobject)};
    const OB_CLASS_KEY key = value.class_of ? value.class_of.find(ctx_) : ZEP_TYPE::simple(value.type).key;
    return {key, value.form == OB_MARSHALED::ARRAY, value.bounds};
}

ZEP_TYPE ZEP_ENCODING::type_on_stream(const OB_MARSHALED& value, const ZEP_TYPE& declared) const {
    return declared.code() == OB_ANY && !declared.is_array ? own_type(value) : declared;
}

const std::vector<OB_FIELD_INFO>& ZEP_ENCODING::fields_of(OB_CLASS_KEY key) {
    // Fields are looked up once per class and encoding. A std::map keeps its entries in place, so
    // readStructure may hold this reference while nested structures add entries of their own.
    const auto [entry, is_new] = fields_.try_emplace(key);
    if (is_new)
        entry->second = zep_fields_of(ctx_, key);
    return entry->second;
}

bool ZEP_ENCODING::has_indicator(const OB_MARSHALED& whole, const OB_MARSHALED& part) {
    // Only a structure that is an element of an array goes without an indicator; a structure that
    // is a field has one.
    return whole.form != OB_MARSHALED::ARRAY || part.form != OB_MARSHALED::STRUCTURE;
}

// --- Unions ------------------------------------------------------------------------------------------------

OB_MARSHALED ZEP_ENCODING::ask(const RootHolder& object, const char16_t* routine,
                               const OB_MARSHALED* argument) {
    const OB_BORDER border = call_.border(ctx_);
    ArrivedValue given(border);
    OB_MARSHALED answer;
    // The tests run from left to right, so the routine isn't called after an earlier failure,
    // without an object, or with an argument that couldn't be received.
    if (!is_sound() || !object || (argument && !given.receive(*argument)) ||
        ob_invoke_checked(ctx_, object.get(), OB_BY_NAME, routine, false, argument != nullptr, &given.cell,
                          nullptr) < 0) {
        fail(KX_FAIL);
        return answer;
    }
    uint16_t group;
    const OB_VALUE_SLOT* result = ot_take_return_val(ctx_, &group);
    const bool is_nothing = !result || result->node.type == OB_VOID || result->node.type == OB_ANY;
    // The answer has to be made before rtReturnValFree gives up the slot it is made from. A void
    // result leaves it as it was constructed.
    if (!is_nothing && !ob_marshal(border, result->node, group, &answer))
        fail(KX_FAIL);
    rtReturnValFree(ctx_);
    return answer;
}

ZEP_TYPE ZEP_ENCODING::discriminator_type(const RootHolder& object) {
    const auto code = static_cast<uint16_t>(ask(object, u"GetDiscriminatorType").word);
    // A refused code is still returned, but the failure makes readValue give an empty value for
    // it.
    if (!may_discriminate(code))
        fail(KX_FAIL);
    return ZEP_TYPE::simple(code);
}

// The answer is a text of one character, whose number is the type's code.
ZEP_TYPE ZEP_ENCODING::member_type(const RootHolder& object) {
    const OB_MARSHALED answer = ask(object, u"_v");
    if (answer.isNull())
        return {};
    const std::u16string_view text = answer.type == OB_STRING ? answer.text() : u"";
    // An answer that isn't a string counts as empty text here, and so fails. The size is tested
    // first because front() needs a character; is_sound() guards the second front() likewise.
    if (text.size() != 1 || !may_be_member(text.front()))
        fail(KX_FAIL);
    return is_sound() ? ZEP_TYPE::simple(text.front()) : ZEP_TYPE{};
}
