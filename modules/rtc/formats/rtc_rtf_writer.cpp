#include "rtc/formats/rtc_formats.h"
#include "shr/text/shr_bidi.h"

namespace rtc {

namespace {

constexpr size_t PICTURE_BYTES_PER_LINE = 64;

template <class T>
int32_t number_in(std::map<T, int32_t>& table, const T& entry) {
    return table.emplace(entry, static_cast<int32_t>(table.size())).first->second;
}

template <class T>
std::vector<T> in_order(const std::map<T, int32_t>& table) {
    std::vector<T> entries(table.size());
    for (const auto& [entry, number] : table)
        entries[number] = entry;
    return entries;
}

// Whether word processors call the unit's script complex, as Hebrew, Arabic, Thai and most near them. To the
// few others here, as Georgian, it makes no difference.
constexpr bool is_complex(char16_t unit) {
    return shr_bidi_text_test(unit) || (unit >= 0x0700 && unit < 0x1D00);
}

class Writer {
public:
    // The tables come first, and are known last.
    std::string write(const Document& document, RtfKind kind) {
        if (document.paper)
            paper(*document.paper);
        margin_band("{\\header", document.bands[RtcBand::Header]);
        margin_band("{\\footer", document.bands[RtcBand::Footer]);
        passage(document.bands[RtcBand::Detail], kind);
        std::string body = std::exchange(out_, "{\\rtf1\\ansi\\ansicpg1252\\uc1\\deff0");
        tables();
        return std::move(body.insert(0, out_) += '}');
    }

private:
    void word(std::string_view name) { out_.append("\\").append(name); }
    void word(std::string_view name, int32_t value) {
        out_.append("\\").append(name).append(std::to_string(value));
    }
    void distance(std::string_view name, int32_t value) { word(name, rescale(value, INCH, TWIPS_PER_INCH)); }

    // It follows a control word.
    void text(std::u16string_view units) {
        out_ += ' ';
        for (const char16_t unit : units) {
            if (unit == u'\t') {
                out_ += "\\tab ";
            } else if (unit < u' ' || unit > u'~') {
                word("u", static_cast<int16_t>(unit));
                out_ += '?';
            } else {
                out_.append(unit == u'\\' || unit == u'{' || unit == u'}', '\\') += static_cast<char>(unit);
            }
        }
    }

    void tables() {
        out_ += "{\\fonttbl";
        for (const std::u16string& face : in_order(faces_)) {
            out_ += '{';
            word("f", faces_[face]);
            word("fnil");
            text(face);
            out_ += ";}";
        }
        out_ += "}{\\colortbl;";
        for (const WsColor color : in_order(colors_)) {
            word("red", ws_red(color));
            word("green", ws_green(color));
            word("blue", ws_blue(color));
            out_ += ';';
        }
        // In a file without this mark, LibreOffice turns blanks that follow each other into other ones.
        out_ += "}{\\*\\generator kxvm;}\r\n";
    }

    void paper(const Paper& paper) {
        distance("paperw", paper.size.width);
        distance("paperh", paper.size.height);
        distance("margl", paper.margins.left);
        distance("margt", paper.margins.top);
        distance("margr", paper.margins.right);
        distance("margb", paper.margins.bottom);
        if (paper.is_landscape())
            word("landscape");
    }

    void style(const Style& style) {
        constexpr std::pair<Effect, const char*> EFFECTS[] = {
            {BOLD, "b"},        {ITALIC, "i"},          {STRIKEOUT, "strike"},
            {SUBSCRIPT, "sub"}, {SUPERSCRIPT, "super"}, {UNDERLINED, "ul"}};
        word("plain");
        word("f", number_in(faces_, style.face));
        word("fs", style.half_points);
        word("cf", number_in(colors_, style.color) + 1); // The first colour is the reader's own.
        for (const auto& [effect, name] : EFFECTS) {
            if (style.effects & effect)
                word(name);
        }
    }

    // Other programs take the look of such a script, and of the digits behind it, from words of their own.
    // The last two end what \rtlch says of the text's order. Without \ltrpar, AbiWord swaps Hebrew words.
    void look_of_complex_script(const Style& style) {
        word("rtlch");
        word("af", number_in(faces_, style.face));
        word("afs", style.half_points);
        if (style.effects & BOLD)
            word("ab");
        if (style.effects & ITALIC)
            word("ai");
        word("ltrch");
        word("ltrpar");
    }

    // Some readers lose what follows a superscript that only \plain ends.
    void end_superscript(const Style& style) {
        if (style.effects & SUPERSCRIPT)
            word("nosupersub");
    }

    void format(const Format& format) {
        constexpr const char* ALIGNMENTS[] = {"ql", "qr", "qc", "qj"};
        word("pard");
        if (format.begins_page)
            word("pagebb");
        word(ALIGNMENTS[static_cast<size_t>(format.alignment)]);
        distance("fi", format.indent);
        distance("li", format.left_margin);
        distance("ri", format.right_margin);
        if (format.space_above != 0)
            distance("sb", format.space_above);
        if (format.space_below != 0)
            distance("sa", format.space_below);
        word("sl", SINGLE_SPACING + SINGLE_SPACING / 2 * static_cast<int32_t>(format.spacing));
        word("slmult", 1);
    }

    void field(std::u16string_view instruction, std::u16string_view shown) {
        out_ += "{\\field{\\*\\fldinst";
        text(instruction);
        out_ += "}{\\fldrslt";
        while (!shown.empty()) {
            const size_t end = std::min(shown.find_first_of(PARAGRAPH_END), shown.size());
            text(shown.substr(0, end));
            shown.remove_prefix(end);
            if (!shown.empty())
                word("line");
            shown.remove_prefix(shown.starts_with(PARAGRAPH_END) ? PARAGRAPH_END.size() : !shown.empty());
        }
        out_ += "}}";
    }

    void picture(const Picture& picture) {
        constexpr char DIGITS[] = "0123456789abcdef";
        out_ += picture.is_jpeg() ? "{\\pict\\jpegblip" : "{\\pict\\pngblip";
        word("picw", picture.outline.size.width);
        word("pich", picture.outline.size.height);
        distance("picwgoal", picture.size.width);
        distance("pichgoal", picture.size.height);
        for (size_t count = 0; const uint8_t byte : *picture.file) {
            if (count++ % PICTURE_BYTES_PER_LINE == 0)
                out_ += "\r\n";
            out_ += DIGITS[byte >> 4];
            out_ += DIGITS[byte & 15];
        }
        out_ += '}';
    }

    // A file's last paragraph is ended too, as every reader expects. AbiWord gives a run the look of the next
    // one unless a group ends between them; the last one's look is also that of the paragraph's end.
    void passage(const Passage& passage, RtfKind kind) {
        for (const Paragraph& paragraph : passage) {
            format(paragraph.format);
            const bool has_complex_script = std::ranges::any_of(paragraph.shown(), is_complex);
            for (const Run& run : paragraph.runs) {
                const bool is_last = &run == &paragraph.runs.back();
                out_ += is_last ? "" : "{";
                style(run.style);
                if (has_complex_script)
                    look_of_complex_script(run.style);
                if (run.field())
                    field(u"MERGEFIELD \"" + run.field()->name + u"\"", run.shown());
                else if (run.page_number())
                    field(run.page_number()->is_last ? u"NUMPAGES" : u"PAGE", run.shown());
                else if (run.picture())
                    picture(*run.picture());
                else
                    text(run.text);
                end_superscript(run.style);
                out_ += is_last ? "" : "}";
            }
            if (paragraph.runs.empty())
                style(paragraph.mark);
            if (kind == RtfKind::Piece && &paragraph == &passage.back())
                return;
            out_ += "\\par\r\n";
            if (paragraph.runs.empty())
                end_superscript(paragraph.mark);
        }
    }

    void margin_band(std::string_view opening, const Passage& band) {
        if (band.size() == 1 && band.front().runs.empty())
            return;
        out_ += opening;
        passage(band, RtfKind::File);
        out_ += '}';
    }

    std::string out_;
    std::map<std::u16string, int32_t> faces_;
    std::map<WsColor, int32_t> colors_;
};

} // namespace

std::string write_rtf(const Document& document, RtfKind kind) {
    return Writer().write(document, kind);
}

} // namespace rtc
