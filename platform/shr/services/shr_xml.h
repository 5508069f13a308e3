// Checks and reads XML documents, and reads HTML. The parser is loaded when the first one comes.
//
// Nothing is fetched from a network, and no external entity becomes content. All that a document can have
// read are the local files of its grammar (.dtd, .ent, .mod, .xsd), and those only when it is validated.
#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <vector>

enum class ShrXmlValidation : uint16_t {
    Never,
    Always,
    IfItHasGrammar,
};

struct ShrXmlOptions {
    ShrXmlValidation validation = ShrXmlValidation::IfItHasGrammar;
    bool namespaces = false; // their rules are checked
    bool schemas = false;    // one that the root element names counts as a grammar; it is checked in full
};

// The first thing that is wrong.
struct ShrXmlError {
    bool has_parser = true; // else the rest is empty
    std::u16string problem;
    std::u16string source; // the file
    int32_t line = 0;
    int32_t column = 0;

    std::u16string report() const; // for people, in lines
};

// Nothing for a document that is accepted.
[[nodiscard]] std::optional<ShrXmlError> shr_xml_check_file(std::u16string_view name,
                                                            const ShrXmlOptions& options);
[[nodiscard]] std::optional<ShrXmlError> shr_xml_check_text(std::u16string_view text,
                                                            const ShrXmlOptions& options);

// Names are without their prefix. The text is all that stands directly in the element.
struct ShrXmlElement {
    std::u16string name, text;
    std::vector<ShrXmlElement> children;
};

// Both give the root of a document that is well formed and uses no entities of its own. Nothing is validated.
std::optional<ShrXmlElement> shr_xml_read_bytes(std::string_view bytes);
std::optional<ShrXmlElement> shr_xml_read_text(std::u16string_view text);

// A page in the order of its source. However careless that is, each element that opens also closes.
struct ShrHtmlToken {
    enum Kind { Open, Close, Text } kind;
    std::string text; // An element's name is in lower case. All is UTF-8.
    std::map<std::string, std::string> attributes = {};
};

// The page must be sound UTF-8, whatever it says of its encoding.
[[nodiscard]] std::optional<std::vector<ShrHtmlToken>> shr_html_read(std::string_view page);
