/*
 * Checks XML for form and validity, reads it into trees of ShrXmlElement and turns HTML pages into
 * flat lists of tokens, using a libxml2 that is loaded when first needed. Each XML call creates a
 * Check, which registers itself for its thread; the library's error handler and the entity loader
 * find it there. The first error that isn't excused is kept: run() returns it, and read() gives up
 * because of it. The entity loader is set for the whole process, so it passes requests from
 * threads without a Check to the loader that was there before. HTML is read without a Check, and
 * its errors are not reported.
 */
#include "shr/services/shr_xml.h"

#include "os/os_library.h"
#include "os/os_path.h"
#include "shr/files/shr_cut.h"
#include "shr/files/shr_file.h"
#include "shr/text/shr_encoding.h"
#include "shr/text/shr_format.h"
#include "shr/text/shr_text.h"
#include "shr/text/shr_texts.h"

#include <libxml/HTMLparser.h>
#include <libxml/parser.h>
#include <libxml/parserInternals.h>
#include <libxml/xmlreader.h>
#include <libxml/xmlschemas.h>

#include <algorithm>
#include <filesystem>
#include <memory>

namespace {

// --- The parser --------------------------------------------------------------------------------------------

// clang-format off
#define PARSER_FUNCTIONS(X) \
    X(xmlAddEncodingAlias) X(xmlCtxtReadMemory) X(xmlDocGetRootElement) X(xmlFreeDoc) \
    X(xmlFreeParserCtxt) X(xmlFreeTextReader) \
    X(xmlFreeValidCtxt) X(xmlGetExternalEntityLoader) X(xmlHasNsProp) X(xmlInitParser) \
    X(xmlNewInputFromFile) X(xmlNewParserCtxt) X(xmlNewValidCtxt) X(xmlReaderForMemory) \
    X(xmlSchemaFreeValidCtxt) X(xmlSchemaNewValidCtxt) X(xmlSchemaValidateDoc) \
    X(xmlSetExternalEntityLoader) X(xmlSetStructuredErrorFunc) X(xmlTextReaderConstLocalName) \
    X(xmlTextReaderConstValue) X(xmlTextReaderIsEmptyElement) X(xmlTextReaderNodeType) \
    X(xmlTextReaderRead) X(xmlValidateDocument) X(htmlReadMemory)
// clang-format on

struct Parser {
// Each function in the list becomes a pointer with the type that the library's headers declare. A
// function must be in the list before the code can call it through Parser.
#define MEMBER(name) decltype(&::name) name = nullptr;
    PARSER_FUNCTIONS(MEMBER)
#undef MEMBER
    xmlExternalEntityLoader foreign_loader = nullptr; // serves the process's other users of the library
};

xmlParserInput* load_entity(const char* url, const char* id, xmlParserCtxt* context);

// Programs give these names to what they write with all letters of their code pages. The encodings that
// really have the names refuse some of them, as ① and 髙, and read others differently, as ～.
constexpr struct {
    const char *name, *meant;
} MEANT_ENCODINGS[] = {
    {"SHIFT_JIS", "CP932"}, {"SHIFT-JIS", "CP932"}, {"SJIS", "CP932"}, {"EUC-JP", "EUC-JP-MS"}};

std::optional<Parser> load_parser() {
    // Version 2.14 changed the binary interface and with it the number in the library's name, so
    // the name has to fit the headers used for building.
    OsModule* module = os_library_load(LIBXML_VERSION < 21400 ? u"libxml2.so.2" : u"libxml2.so.16", "XML");
    if (!module)
        return std::nullopt;
    Parser parser;
// One missing function is enough to do without the parser, so no pointer in a loaded Parser is
// null.
#define FIND(name)                                                                                           \
    if (!(parser.name = reinterpret_cast<decltype(parser.name)>(os_module_symbol(module, #name))))           \
        return std::nullopt;
    PARSER_FUNCTIONS(FIND)
#undef FIND
    parser.xmlInitParser();
    for (const auto& encoding : MEANT_ENCODINGS)
        parser.xmlAddEncodingAlias(encoding.meant, encoding.name);
    // The former loader must be fetched before ours is set; otherwise load_entity would find
    // itself here and call itself without end.
    parser.foreign_loader = parser.xmlGetExternalEntityLoader();
    parser.xmlSetExternalEntityLoader(load_entity);
    return parser;
}

const std::optional<Parser>& parser() {
    // The outcome is kept either way: after a failure the library isn't looked for again.
    static const std::optional<Parser> loaded = load_parser();
    return loaded;
}

template <class T>
std::unique_ptr<T, void (*)(T*)> owned(T* object, void (*end)(T*)) {
    // A null object is fine: the pointer then never calls its end function.
    return {object, end};
}

// --- One document ------------------------------------------------------------------------------------------

std::string text_of(const xmlChar* text) {
    return text ? reinterpret_cast<const char*>(text) : "";
}

int size_of(std::string_view bytes) {
    // A size beyond int becomes 0, so the parser finds an empty document and refuses it, where a
    // plain cast could give it a wrong or negative length.
    return std::in_range<int>(bytes.size()) ? static_cast<int>(bytes.size()) : 0;
}

// The parser compares each attribute of an element with all the others, so only so many are accepted.
constexpr size_t MOST_ATTRIBUTES = 10'000;

size_t count_attributes(std::string_view tag) {
    size_t count = 0;
    // Counts quoted values by jumping from each opening quote to its partner, so a ">" inside a
    // value doesn't end the tag: <a x='1>2' y="3"> gives 2. A quote without a partner ends the
    // count.
    for (size_t quote; (quote = tag.find_first_of("'\">")) != tag.npos && tag[quote] != '>'; ++count) {
        const size_t end = tag.find(tag[quote], quote + 1);
        if (end == tag.npos)
            break;
        tag.remove_prefix(end + 1);
    }
    return count;
}

// An element with more is so long that a whole block lies in its tag, which has no further "<".
bool has_crowded_element(std::string_view bytes) {
    // The shortest attribute takes 5 characters, so this is 10,000 * 5 / 2 = 25,000. A tag with
    // more attributes is over 50,000 long, and wherever it begins, one of the blocks counted from
    // the start of the text lies wholly within it.
    constexpr size_t BLOCK = MOST_ATTRIBUTES * std::string_view(" a=''").size() / 2;
    for (size_t at = 0; at + BLOCK <= bytes.size(); at += BLOCK) {
        if (bytes.substr(at, BLOCK).find('<') != bytes.npos)
            continue;
        const size_t start = bytes.rfind('<', at);
        // Comments, CDATA sections, declarations and processing instructions may be long without
        // having attributes. The character after "<" exists, since a whole block follows it.
        const bool is_element = start != bytes.npos && bytes[start + 1] != '!' && bytes[start + 1] != '?';
        if (is_element && count_attributes(bytes.substr(start)) > MOST_ATTRIBUTES)
            return true;
        // Goes to the block that has the next "<", and the loop then steps past it. With a block
        // at 25,000 and the next "<" at 130,000 this gives 125,000, and the search continues at
        // 150,000. Without the jump, each block of a long text would search back to the same tag
        // and count it again.
        at = std::min(bytes.find('<', at), bytes.size()) / BLOCK * BLOCK;
    }
    return false;
}

// While it lives, it hears all that the parser reports on this thread.
class Check {
public:
    static inline thread_local Check* running = nullptr;

    explicit Check(const ShrXmlOptions& options) : options_(options) {
        running = this;
        // The parameter is `auto` because the library's versions differ in whether the error is
        // const.
        xml_.xmlSetStructuredErrorFunc(nullptr, [](void*, auto* error) { running->hear(*error); });
    }
    ~Check() {
        xml_.xmlSetStructuredErrorFunc(nullptr, nullptr);
        // It returns to none, not to an earlier Check, so two of them must not overlap on one
        // thread.
        running = nullptr;
    }

    std::optional<ShrXmlError> run(std::string_view bytes, const char* url, const char* encoding) {
        if (has_crowded_element(bytes))
            return ShrXmlError{true, shr_text(ShrText::XmlCrowded),
                               shr_from_utf8(shr_percent_decode(url ? url : ""))};
        const bool validates = options_.validation != ShrXmlValidation::Never;
        // Loading the external grammar is asked for only when validating; the request then arrives
        // at load_entity.
        const int flags = flags_for(encoding) | (validates ? XML_PARSE_DTDLOAD : 0);
        const auto context = owned(xml_.xmlNewParserCtxt(), xml_.xmlFreeParserCtxt);
        const auto document =
            owned(xml_.xmlCtxtReadMemory(context.get(), bytes.data(), size_of(bytes), url, encoding, flags),
                  xml_.xmlFreeDoc);
        // The general message only gets in when the parser has reported nothing, since fail()
        // keeps an earlier error. Validity isn't examined once there is an error.
        if (!document || (validates && !error_ && !is_valid(document.get())))
            fail({.problem = shr_text(ShrText::XmlRefused), .source = {}});
        return error_;
    }

    // The parser's own tree takes many times the memory of the file, so it never has more than a part of it.
    std::optional<ShrXmlElement> read(std::string_view bytes, const char* encoding) {
        if (has_crowded_element(bytes))
            return std::nullopt;
        const auto reader = owned(
            xml_.xmlReaderForMemory(bytes.data(), size_of(bytes), nullptr, encoding, flags_for(encoding)),
            xml_.xmlFreeTextReader);
        ShrXmlElement document;
        // The elements whose end hasn't come yet, innermost last, above a holder for the root.
        // Only the children of the last one grow, so the addresses of the others stay good.
        std::vector<ShrXmlElement*> open = {&document};
        int outcome;
        // 1 means that there is a node, 0 the end of the document, and a negative number a
        // failure.
        while ((outcome = xml_.xmlTextReaderRead(reader.get())) == 1) {
            switch (xml_.xmlTextReaderNodeType(reader.get())) {
            case XML_READER_TYPE_ELEMENT:
                open.push_back(&open.back()->children.emplace_back());
                open.back()->name = shr_from_utf8(text_of(xml_.xmlTextReaderConstLocalName(reader.get())));
                // The reader reports no end for <b/>, so it is closed at once; otherwise what
                // follows would land inside it.
                if (xml_.xmlTextReaderIsEmptyElement(reader.get()))
                    open.pop_back();
                break;
            case XML_READER_TYPE_END_ELEMENT: open.pop_back(); break;
            case XML_READER_TYPE_TEXT:
            case XML_READER_TYPE_CDATA:
            case XML_READER_TYPE_WHITESPACE:
            case XML_READER_TYPE_SIGNIFICANT_WHITESPACE:
                // The pieces around child elements are joined: <a>x<b/>y</a> gives a the text
                // "xy".
                open.back()->text += shr_from_utf8(text_of(xml_.xmlTextReaderConstValue(reader.get())));
                break;
            // Entities aren't replaced under these flags, so a reference comes as a node of its
            // own. Passing over it would leave a gap in the text.
            case XML_READER_TYPE_ENTITY_REFERENCE: return std::nullopt;
            }
        }
        // An error may have been heard although the reader came to the end, so both are tested.
        if (outcome != 0 || error_ || document.children.empty())
            return std::nullopt;
        return std::move(document.children.front());
    }

    void fail(const ShrXmlError& error) {
        // The first error wins; later ones are often just its consequences.
        if (!error_)
            error_ = error;
    }

private:
    static int flags_for(const char* encoding) {
        // An encoding from the caller overrules the one declared in the document: text that has
        // been converted to UTF-8 may still claim to be UTF-16. The network is barred in either
        // case.
        return XML_PARSE_NONET | XML_PARSE_BIG_LINES | (encoding ? XML_PARSE_IGNORE_ENC : 0);
    }

    // Without validation an entity may be declared in what isn't read.
    bool is_excused(const xmlError& error) const {
        if (error.code == XML_WAR_UNDECLARED_ENTITY || error.domain == XML_FROM_VALID)
            return options_.validation == ShrXmlValidation::Never;
        return error.domain == XML_FROM_NAMESPACE && !options_.namespaces;
    }

    void hear(const xmlError& error) {
        // Warnings lie below this level and never make a document fail.
        if (error.level < XML_ERR_ERROR || is_excused(error))
            return;
        const std::u16string problem = shr_from_utf8(error.message ? error.message : "");
        // The library puts the column into int2.
        fail({true, std::u16string(shr_str_trim(problem, true)),
              shr_from_utf8(shr_percent_decode(error.file ? error.file : "")), error.line, error.int2});
    }

    bool names_schema(xmlDoc* document) const {
        const auto has = [&](const char* attribute) {
            // Only the root element is examined; a schema named further down doesn't count.
            return xml_.xmlHasNsProp(xml_.xmlDocGetRootElement(document), BAD_CAST attribute,
                                     BAD_CAST "http://www.w3.org/2001/XMLSchema-instance");
        };
        return has("schemaLocation") || has("noNamespaceSchemaLocation");
    }

    bool is_valid(xmlDoc* document) const {
        if (options_.schemas && names_schema(document)) {
            // The context gets no schema of its own, so the validator takes those that the
            // document names. They are loaded through load_entity as well.
            const auto context = owned(xml_.xmlSchemaNewValidCtxt(nullptr), xml_.xmlSchemaFreeValidCtxt);
            return xml_.xmlSchemaValidateDoc(context.get(), document) == 0;
        }
        // A document without a grammar passes unless validation is demanded; then the validation
        // below refuses it for having none.
        if (!document->intSubset && options_.validation != ShrXmlValidation::Always)
            return true;
        const auto context = owned(xml_.xmlNewValidCtxt(), xml_.xmlFreeValidCtxt);
        return context && xml_.xmlValidateDocument(context.get(), document);
    }

    // Needs a loaded parser, so check() and read() below test for one before they create a Check.
    const Parser& xml_ = *parser();
    const ShrXmlOptions options_;
    std::optional<ShrXmlError> error_;
};

// Empty unless it is a local file of a grammar.
std::string grammar_file(std::string_view url) {
    constexpr std::u16string_view EXTENSIONS[] = {u".dtd", u".ent", u".mod", u".xsd"};
    constexpr std::string_view LOCAL = "file://";
    url.remove_prefix(url.starts_with(LOCAL) ? LOCAL.size() : 0);
    // Decoding comes before the extension is taken, so the name that is tested is the one that is
    // opened: "/g/a%00.dtd" ends up as /g/a, which has no extension and is refused.
    const std::filesystem::path path = os_full_path(shr_percent_decode(url)).c_str(); // a zero ends it
    const std::u16string extension = shr_from_utf8(path.extension().native());
    std::error_code error;
    const bool is_grammar =
        std::ranges::any_of(EXTENSIONS, [&](auto known) { return shr_names_equal(known, extension); });
    // With the error code, a file that is missing or can't be examined counts as no grammar, and
    // nothing is thrown.
    return is_grammar && is_regular_file(path, error) ? path : "";
}

xmlParserInput* load_entity(const char* url, const char* id, xmlParserCtxt* context) {
    if (!Check::running)
        return parser()->foreign_loader(url, id, context);
    const std::string_view wanted = url ? url : "";
    if (const std::string file = grammar_file(wanted); !file.empty())
        return parser()->xmlNewInputFromFile(context, file.c_str());
    // Recording an error makes the check fail even where the parser could go on without the
    // entity.
    Check::running->fail(
        {true, shr_text(ShrText::XmlForeignGrammar), shr_from_utf8(shr_percent_decode(wanted))});
    return nullptr;
}

std::optional<ShrXmlError> check(std::string_view bytes, const char* url, const char* encoding,
                                 const ShrXmlOptions& options) {
    // An empty result means that the document was accepted; a missing parser therefore has to be
    // returned as an error, marked by the false.
    return parser() ? Check(options).run(bytes, url, encoding) : ShrXmlError{false, {}, {}};
}

std::optional<ShrXmlElement> read(std::string_view bytes, const char* encoding) {
    return parser() ? Check({ShrXmlValidation::Never}).read(bytes, encoding) : std::nullopt;
}

// --- HTML --------------------------------------------------------------------------------------------------

ShrHtmlToken opening_of(const xmlNode& element) {
    ShrHtmlToken token = {ShrHtmlToken::Open, text_of(element.name)};
    for (const xmlAttr* attribute = element.properties; attribute; attribute = attribute->next)
        token.attributes[text_of(attribute->name)] =
            text_of(attribute->children ? attribute->children->content : nullptr);
    return token;
}

// It doesn't recurse, since the page decides how deep it goes.
std::vector<ShrHtmlToken> tokens_of(const xmlNode* root) {
    std::vector<ShrHtmlToken> tokens;
    std::vector<const xmlNode*> open;
    for (const xmlNode* node = root; node || !open.empty();) {
        // No node is left among the siblings, so their parent is closed and the walk goes on
        // behind it. <p>a<b></b></p> gives Open p, Text a, Open b, Close b, Close p. An element
        // without content gets its Close too.
        if (!node) {
            tokens.push_back({ShrHtmlToken::Close, text_of(open.back()->name)});
            node = open.back()->next;
            open.pop_back();
        } else if (node->type == XML_ELEMENT_NODE) {
            tokens.push_back(opening_of(*node));
            // Remembers the element and steps down to its first child, which is null if it has
            // none.
            open.push_back(std::exchange(node, node->children));
        } else {
            if (node->type == XML_TEXT_NODE || node->type == XML_CDATA_SECTION_NODE)
                tokens.push_back({ShrHtmlToken::Text, text_of(node->content)});
            // Comments and other kinds of nodes are passed over without a token.
            node = node->next;
        }
    }
    return tokens;
}

} // namespace

std::u16string ShrXmlError::report() const {
    if (!has_parser)
        return shr_text(ShrText::XmlNoParser) + std::u16string(u"\r\n");
    const auto number = [](auto value) {
        return shr_from_utf8(std::to_string(value));
    };
    // Only a document given as text has no source, so a general word for it takes that place.
    return shr_text(ShrText::XmlFailed) + (u"\r\n" + problem) + u"\r\n" +
           (source.empty() ? shr_text(ShrText::XmlText) : source) + u", " +
           shr_text(ShrText::XmlPlace, {number(line), number(column)});
}

std::optional<ShrXmlError> shr_xml_check_file(std::u16string_view name, const ShrXmlOptions& options) {
    const std::string path = os_full_path(shr_to_utf8(name));
    OsFile file;
    std::string bytes;
    if (file.open(path, OS_READ) != OsError::None || !file.read(bytes, INT32_MAX))
        return ShrXmlError{true, shr_text(ShrText::XmlFileUnread), std::u16string(name)};
    // Encoded, so that a "%" or "#" in a file name isn't taken for part of the URL's syntax. The
    // slashes stay, which lets relative names of grammars be resolved against the folder. Messages
    // decode it again.
    const std::string url = shr_percent_encode(path, [](uint8_t byte) { return byte != '/'; });
    return check(bytes, url.c_str(), nullptr, options);
}

std::optional<ShrXmlError> shr_xml_check_text(std::u16string_view text, const ShrXmlOptions& options) {
    // The text is converted here, so its encoding is known and passed on; a leading mark is
    // removed first.
    return check(ShrEncoding(ShrEncoding::UTF8).without_mark(shr_to_utf8(text)), nullptr, "UTF-8", options);
}

std::optional<ShrXmlElement> shr_xml_read_bytes(std::string_view bytes) {
    // Without a given encoding the parser goes by the document's own mark or declaration.
    return read(bytes, nullptr);
}

std::optional<ShrXmlElement> shr_xml_read_text(std::u16string_view text) {
    return read(ShrEncoding(ShrEncoding::UTF8).without_mark(shr_to_utf8(text)), "UTF-8");
}

std::optional<std::vector<ShrHtmlToken>> shr_html_read(std::string_view page) {
    if (!parser() || !std::in_range<int>(page.size()))
        return std::nullopt;
    constexpr int ANY_DEPTH = XML_PARSE_HUGE; // Without it the parser stops where elements lie too deep.
    // A page's own statement about its encoding is ignored: the bytes have to be UTF-8.
    constexpr int FLAGS =
        HTML_PARSE_NONET | HTML_PARSE_NOERROR | HTML_PARSE_NOWARNING | HTML_PARSE_IGNORE_ENC | ANY_DEPTH;
    const auto document =
        owned(parser()->htmlReadMemory(page.data(), static_cast<int>(page.size()), nullptr, "UTF-8", FLAGS),
              parser()->xmlFreeDoc);
    // A document without a root element gives an empty list, not a failure.
    return document ? std::optional(tokens_of(parser()->xmlDocGetRootElement(document.get()))) : std::nullopt;
}
