// Letters to the bytes of messages, and back.
#include "mail/module/mail_parts.h"
#include "shr/text/shr_text.h"

#include <gmime/gmime.h>

namespace {

template <class T>
using Object = Owned<T, g_object_unref>;
using Chars = Owned<char, g_free>;

constexpr char UTF8[] = "utf-8";
constexpr char TYPE_HEADER[] = "X-Message-Type";
constexpr char RECEIPT_HEADER[] = "Disposition-Notification-To";
constexpr char REFERENCES_HEADER[] = "References";

constexpr std::pair<MailRecipient::Role, GMimeAddressType> ROLES[] = {
    {MailRecipient::To, GMIME_ADDRESS_TYPE_TO},
    {MailRecipient::Cc, GMIME_ADDRESS_TYPE_CC},
    {MailRecipient::Bcc, GMIME_ADDRESS_TYPE_BCC}};

std::u16string wide(const char* text) {
    return shr_from_utf8(text ? text : "");
}

std::string narrow(std::u16string_view text) {
    const std::string bytes = shr_to_utf8(text);
    return Chars(g_utf8_make_valid(bytes.data(), bytes.size())).get();
}

std::u16string with_crlf(std::u16string_view text) {
    std::u16string lines;
    for (const char16_t unit : text) {
        if (unit == u'\n' && !lines.ends_with(u'\r'))
            lines += u'\r';
        lines += unit;
    }
    return lines;
}

Object<GMimeStream> stream_of(std::string_view bytes) {
    return Object<GMimeStream>(g_mime_stream_mem_new_with_buffer(bytes.data(), bytes.size()));
}

// What `write` puts into the stream that it is given.
std::string written_by(const auto& write) {
    const Object<GMimeStream> stream(g_mime_stream_mem_new());
    write(stream.get());
    const GByteArray* bytes = g_mime_stream_mem_get_byte_array(GMIME_STREAM_MEM(stream.get()));
    return {bytes->data, bytes->data + bytes->len};
}

// --- Reading -----------------------------------------------------------------------------------------------

GMimeParserOptions* parser_options() {
    static GMimeParserOptions* const options = [] {
        const std::string code_page = "cp" + std::to_string(shr_code_page());
        const char* charsets[] = {UTF8, code_page.c_str(), "iso-8859-1", nullptr};
        GMimeParserOptions* made = g_mime_parser_options_new();
        g_mime_parser_options_set_fallback_charsets(made, charsets);
        return made;
    }();
    return options;
}

std::string bytes_of(GMimeDataWrapper* content) {
    return written_by([&](GMimeStream* stream) { g_mime_data_wrapper_write_to_stream(content, stream); });
}

// Headers and texts that don't name their charset are taken for UTF-8, and else for the code page.
std::u16string text_of(GMimeTextPart* part, GMimeDataWrapper* content) {
    const char* charset = g_mime_text_part_get_charset(part);
    const std::string bytes = bytes_of(content);
    if (!charset)
        return shr_bytes_to_wide(bytes, SHR_UTF8).value_or(shr_to_wide(bytes, shr_code_page()));
    if (const auto text = japanese_text(bytes, charset))
        return *text;
    return wide(Chars(g_mime_text_part_get_text(part)).get());
}

std::optional<std::u16string> file_name_of(GMimeObject* part) {
    const auto readable = [&](const char* name) {
        GMimeHeader* header = g_mime_header_list_get_header(g_mime_object_get_header_list(part), name);
        return with_plain_words(header ? g_mime_header_get_raw_value(header) : "");
    };
    const Object<GMimeContentDisposition> disposition(
        g_mime_content_disposition_parse(parser_options(), readable("Content-Disposition").c_str()));
    const Object<GMimeContentType> type(
        g_mime_content_type_parse(parser_options(), readable("Content-Type").c_str()));
    const char* name = g_mime_content_disposition_get_parameter(disposition.get(), "filename");
    if (!name)
        name = g_mime_content_type_get_parameter(type.get(), "name");
    return name ? std::optional(wide(name)) : std::nullopt;
}

// A group stands for its members, and one without any is a name that has no address yet.
void read_addresses(InternetAddressList* list, MailRecipient::Role role, MailRecipients& out) {
    for (int index = 0; index < internet_address_list_length(list); ++index) {
        InternetAddress* each = internet_address_list_get_address(list, index);
        const std::u16string name = wide(internet_address_get_name(each));
        if (INTERNET_ADDRESS_IS_MAILBOX(each)) {
            const std::u16string address =
                wide(internet_address_mailbox_get_addr(INTERNET_ADDRESS_MAILBOX(each)));
            out.push_back({role, name.empty() ? address : name, address});
            continue;
        }
        InternetAddressList* members = internet_address_group_get_members(INTERNET_ADDRESS_GROUP(each));
        if (internet_address_list_length(members) == 0)
            out.push_back({role, name});
        read_addresses(members, role, out);
    }
}

struct Body {
    MailLetter& letter;
    bool has_text = false;

    // Other forms of the text, such as HTML, are left out when they are no more than that.
    void read(GMimeObject* parent, GMimeObject* object) {
        if (GMIME_IS_MESSAGE_PART(object)) {
            if (GMimeMessage* inner = g_mime_message_part_get_message(GMIME_MESSAGE_PART(object)))
                letter.attachments.push_back({u"message.eml", written_by([&](GMimeStream* stream) {
                                                  g_mime_object_write_to_stream(GMIME_OBJECT(inner), nullptr,
                                                                                stream);
                                              })});
            return;
        }
        GMimeDataWrapper* content =
            GMIME_IS_PART(object) ? g_mime_part_get_content(GMIME_PART(object)) : nullptr;
        if (!content)
            return;
        const std::optional<std::u16string> name = file_name_of(object);
        const bool is_inline = !name && !g_mime_part_is_attachment(GMIME_PART(object));
        if (is_inline && !has_text && GMIME_IS_TEXT_PART(object) && is(object, "text", "plain")) {
            letter.text = with_crlf(text_of(GMIME_TEXT_PART(object), content));
            has_text = true;
        } else if (!(is_inline && has_text && is(parent, "multipart", "alternative"))) {
            letter.attachments.push_back(
                {name.value_or(is(object, "text", "html") ? u"message.html" : u""), bytes_of(content)});
        }
    }

    static bool is(GMimeObject* object, const char* type, const char* subtype) {
        GMimeContentType* found = g_mime_object_get_content_type(object);
        return found && g_mime_content_type_is_type(found, type, subtype);
    }
};

// --- Writing -----------------------------------------------------------------------------------------------

void add_address(InternetAddressList* list, const MailRecipient& who) {
    const std::string name = who.name == who.address ? "" : narrow(who.name);
    const Object<InternetAddress> address(
        who.address.empty() ? internet_address_group_new(name.c_str())
                            : internet_address_mailbox_new(name.c_str(), narrow(who.address).c_str()));
    internet_address_set_charset(address.get(), UTF8);
    internet_address_list_add(list, address.get());
}

// Base 64 keeps every byte as it is, the line ends too.
Object<GMimeObject> filled(GMimePart* part, std::string_view bytes) {
    const Object<GMimeDataWrapper> content(
        g_mime_data_wrapper_new_with_stream(stream_of(bytes).get(), GMIME_CONTENT_ENCODING_DEFAULT));
    g_mime_part_set_content(part, content.get());
    g_mime_part_set_content_encoding(part, GMIME_CONTENT_ENCODING_BASE64);
    return Object<GMimeObject>(GMIME_OBJECT(part));
}

Object<GMimeObject> body_of(const MailLetter& letter) {
    Object<GMimeObject> text = filled(GMIME_PART(g_mime_text_part_new()), narrow(with_crlf(letter.text)));
    g_mime_text_part_set_charset(GMIME_TEXT_PART(text.get()), UTF8);
    if (letter.attachments.empty())
        return text;
    GMimeMultipart* parts = g_mime_multipart_new();
    g_mime_multipart_add(parts, text.get());
    for (const MailAttachment& attachment : letter.attachments) {
        const Object<GMimeObject> part = filled(g_mime_part_new(), attachment.bytes);
        g_mime_part_set_filename(GMIME_PART(part.get()), narrow(attachment.name).c_str());
        GMimeParamList* parameters =
            g_mime_content_disposition_get_parameters(g_mime_object_get_content_disposition(part.get()));
        g_mime_param_set_charset(g_mime_param_list_get_parameter(parameters, "filename"), UTF8);
        g_mime_multipart_add(parts, part.get());
    }
    return Object<GMimeObject>(GMIME_OBJECT(parts));
}

} // namespace

std::optional<MailLetter> parse_letter(std::string_view bytes) {
    const size_t header_end = std::min({bytes.find("\n\n"), bytes.find("\n\r\n"), bytes.size()});
    const std::string readable =
        with_plain_words(bytes.substr(0, header_end)) + std::string(bytes.substr(header_end));
    const Object<GMimeParser> parser(g_mime_parser_new_with_stream(stream_of(readable).get()));
    const Object<GMimeMessage> message(g_mime_parser_construct_message(parser.get(), parser_options()));
    if (!message)
        return std::nullopt;
    const auto header = [&](const char* name) {
        return g_mime_object_get_header(GMIME_OBJECT(message.get()), name);
    };

    MailLetter letter;
    letter.subject = wide(g_mime_message_get_subject(message.get()));
    letter.type = wide(header(TYPE_HEADER));
    letter.receipt_requested = header(RECEIPT_HEADER);
    if (const char* value = header(REFERENCES_HEADER)) {
        const Owned<GMimeReferences, g_mime_references_free> ids(g_mime_references_parse(nullptr, value));
        if (ids && g_mime_references_length(ids.get()) > 0)
            letter.conversation = wide(g_mime_references_get_message_id(ids.get(), 0));
    }
    MailRecipients senders;
    read_addresses(g_mime_message_get_from(message.get()), MailRecipient::Originator, senders);
    if (!senders.empty())
        letter.originator = senders.front();
    for (const auto& [role, type] : ROLES)
        read_addresses(g_mime_message_get_addresses(message.get(), type), role, letter.recipients);

    Body body = {letter};
    const auto read_part = [](GMimeObject* parent, GMimeObject* part, void* data) {
        static_cast<Body*>(data)->read(parent, part);
    };
    if (g_mime_message_get_mime_part(message.get()))
        g_mime_message_foreach(message.get(), read_part, &body);
    return letter;
}

std::string compose_letter(const MailLetter& letter, MailModule::Purpose purpose) {
    const bool is_draft = purpose == MailModule::Purpose::Draft;
    const Object<GMimeMessage> message(g_mime_message_new(false));
    const auto set_header = [&](const char* name, std::u16string_view value) {
        g_mime_object_set_header(GMIME_OBJECT(message.get()), name, narrow(value).c_str(), UTF8);
    };
    const std::u16string& sender = letter.originator.address;
    if (!sender.empty())
        add_address(g_mime_message_get_from(message.get()), letter.originator);
    // The message writes a header anew whenever its list changes, so that gets all of them at once.
    for (const auto& [role, type] : ROLES) {
        const Object<InternetAddressList> addresses(internet_address_list_new());
        for (const MailRecipient& recipient : letter.recipients) {
            if (recipient.role == role && (is_draft || role != MailRecipient::Bcc))
                add_address(addresses.get(), recipient);
        }
        if (internet_address_list_length(addresses.get()) > 0)
            internet_address_list_append(g_mime_message_get_addresses(message.get(), type), addresses.get());
    }
    g_mime_message_set_subject(message.get(), narrow(letter.subject).c_str(), UTF8);
    g_mime_message_set_date(message.get(),
                            Owned<GDateTime, g_date_time_unref>(g_date_time_new_now_local()).get());
    const std::string domain = sender.empty() ? "localhost" : narrow(sender.substr(sender.find(u'@') + 1));
    g_mime_message_set_message_id(message.get(),
                                  Chars(g_mime_utils_generate_message_id(domain.c_str())).get());
    if (!letter.type.empty())
        set_header(TYPE_HEADER, letter.type);
    if (!letter.conversation.empty()) {
        const bool has_brackets =
            letter.conversation.starts_with(u'<') && letter.conversation.ends_with(u'>');
        set_header(REFERENCES_HEADER, has_brackets ? letter.conversation : u'<' + letter.conversation + u'>');
    }
    if (letter.receipt_requested)
        set_header(RECEIPT_HEADER, sender);
    g_mime_message_set_mime_part(message.get(), body_of(letter).get());

    const Owned<GMimeFormatOptions, g_mime_format_options_free> options(g_mime_format_options_new());
    g_mime_format_options_set_newline_format(options.get(),
                                             is_draft ? GMIME_NEWLINE_FORMAT_UNIX : GMIME_NEWLINE_FORMAT_DOS);
    const std::string bytes = written_by([&](GMimeStream* stream) {
        g_mime_object_write_to_stream(GMIME_OBJECT(message.get()), options.get(), stream);
    });
    const std::string_view line_end = is_draft ? "\n" : "\r\n";
    const size_t header_end = std::min(bytes.find(std::string(line_end).append(line_end)), bytes.size());
    return with_short_words(std::string_view(bytes).substr(0, header_end), line_end) +
           bytes.substr(header_end);
}
