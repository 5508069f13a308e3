/*
 * Keeps a profile's address book in the settings store, and converts between recipients and the
 * labels that people see and type in forms. Names are completed to addresses by resolve(), which
 * the address book's own dialogs call before they show anything. The entries are read once, when
 * the book is made; a change goes to the store first and then to the entries in memory, so the two
 * have to be altered together. Form fields are read back by position, so whoever changes the order
 * in which they are built must change the reading too.
 */
#include "mail/mail_addresses.h"

#include "kx_settings.h"
#include "shr/files/shr_library.h"
#include "shr/files/shr_settings.h"
#include "shr/text/shr_text.h"
#include "shr/text/shr_texts.h"
#include "ws/dialogs/ws_form.h"

namespace {

using Text = std::u16string_view;

// The order matters: choose() takes the first so many, so 1 edit field means To and 2 mean To and
// Cc. The message form shows all of them in this order.
constexpr std::pair<MailRecipient::Role, ShrText> ROLES[] = {{MailRecipient::To, ShrText::MailTo},
                                                             {MailRecipient::Cc, ShrText::MailCc},
                                                             {MailRecipient::Bcc, ShrText::MailBcc}};

std::u16string trimmed(Text text) {
    // For a text of only spaces the search gives npos, and the limit turns that into removing
    // everything. Below, npos + 1 is 0, so the empty text stays empty.
    text.remove_prefix(std::min(text.find_first_not_of(u' '), text.size()));
    return std::u16string(text.substr(0, text.find_last_not_of(u' ') + 1));
}

bool begins_alike(const std::u16string& name, const std::u16string& beginning) {
    // The name is cut to the length of the beginning, so "Anna Berg" matches "an". An empty
    // beginning would match every name; resolve() doesn't ask with one.
    return shr_compare_lowered(name.substr(0, beginning.size()).c_str(), beginning.c_str()) == 0;
}

// A label is what the user sees or types of a recipient: a name, an address, or "name <address>".
std::u16string label_of(const MailRecipient& recipient) {
    if (recipient.name.empty() || recipient.address.empty() || recipient.name == recipient.address)
        return recipient.address.empty() ? recipient.name : recipient.address;
    return recipient.name + u" <" + recipient.address + u'>';
}

MailRecipient labelled(Text label, MailRecipient::Role role) {
    const std::u16string text = trimmed(label);
    // The last "<" counts, so a name may contain one itself.
    const size_t open = text.rfind(u'<');
    // Without brackets the text is the name, and also the address if it has the form of one.
    if (open == text.npos || !text.ends_with(u'>'))
        return {role, text, mail_is_address(text) ? text : u""};
    return {role, trimmed(text.substr(0, open)), text.substr(open + 1, text.size() - open - 2)};
}

std::u16string labels_of(const MailRecipients& recipients, MailRecipient::Role role, Text separator) {
    std::u16string labels;
    for (const MailRecipient& recipient : recipients) {
        if (recipient.role == role && !label_of(recipient).empty())
            labels += std::u16string(labels.empty() ? u"" : separator) + label_of(recipient);
    }
    return labels;
}

void add_labelled(MailRecipients& recipients, MailRecipient::Role role, Text labels, char16_t separator) {
    // The reverse of labels_of. Recipients are added behind those already there, and empty pieces,
    // as in "a;;b", are passed over.
    for (size_t start = 0, end; start < labels.size(); start = end + 1) {
        // Without the limit, npos + 1 would be 0 and the loop would start over for ever.
        end = std::min(labels.find(separator, start), labels.size());
        if (const MailRecipient recipient = labelled(labels.substr(start, end - start), role);
            !label_of(recipient).empty())
            recipients.push_back(recipient);
    }
}

} // namespace

MailResult mail_result_of(WsChoice choice) {
    if (choice == WsChoice::Chosen)
        return MailResult::Success;
    return choice == WsChoice::Cancelled ? MailResult::UserAbort : MailResult::Failure;
}

bool mail_is_address(Text text) {
    constexpr Text SPECIALS = u"<>(),;:\"[]\\";
    const size_t at = text.find(u'@');
    // There must be exactly one @, neither first nor last. Without any, find gives npos, which
    // fails the second comparison. "a@b" passes, since no dot is required; spaces, line ends and
    // other control characters don't.
    return at > 0 && at < text.size() - 1 && at == text.rfind(u'@') && !text.empty() &&
           std::ranges::none_of(
               text, [&](char16_t unit) { return unit <= u' ' || SPECIALS.find(unit) != SPECIALS.npos; });
}

MailAddressBook::MailAddressBook(const std::u16string& profile_key)
    : key_(profile_key + u'\\' + std::u16string(settings::mail_addresses.name)) {
    // Each value's name is the recipient's name and its content the address. A key that doesn't
    // exist makes an empty book. The role To only fills the field, as resolve() puts the caller's
    // role in its place.
    for (const std::u16string& name : shr_settings_values(key_).value_or(std::vector<std::u16string>())) {
        if (const std::optional<std::u16string> address = shr_settings_text(key_, name))
            entries_.push_back({MailRecipient::To, name, *address});
    }
}

MailResult MailAddressBook::resolve(MailRecipient& recipient, WsWindow owner, bool may_ask) const {
    constexpr Text TYPE = u"SMTP:"; // Applications may say of what type an address is.
    MailRecipient wanted = recipient.address.empty() ? labelled(recipient.name, recipient.role) : recipient;
    if (shr_names_equal(wanted.address.substr(0, TYPE.size()), TYPE))
        wanted.address.erase(0, TYPE.size());

    if (wanted.address.empty() && !wanted.name.empty()) {
        MailRecipients found;
        for (const MailRecipient& entry : entries_) {
            if (begins_alike(entry.name, wanted.name))
                found.push_back(entry);
        }
        // All that were found begin with the wanted name, so one of the same length is the name
        // itself. "Ann" is thus taken at once, though "Anna" matches too.
        const auto exact =
            std::ranges::find(found, wanted.name.size(), [](const auto& entry) { return entry.name.size(); });
        if (exact != found.end())
            found = {*exact};
        if (found.empty())
            return MailResult::UnknownRecipient;
        if (found.size() > 1 && !may_ask)
            return MailResult::AmbiguousRecipient;
        // The field starts with the first match, so a single match takes the same way as a chosen
        // one, only without the form.
        WsFormField field = {WsFormField::OneOf, shr_text(ShrText::RecipientField), label_of(found.front())};
        std::ranges::transform(found, std::back_inserter(field.choices), label_of);
        if (const WsChoice choice = found.size() > 1
                                        ? ws_ask_form(owner, shr_text(ShrText::CheckName), {&field, 1})
                                        : WsChoice::Chosen;
            choice != WsChoice::Chosen)
            return mail_result_of(choice);
        // The chosen label is taken apart again, with the caller's role in place of the book's.
        wanted = labelled(field.value, recipient.role);
    }
    if (!mail_is_address(wanted.address))
        return MailResult::UnknownRecipient;
    // Up to here the caller's recipient is untouched, so a failure leaves it as it was.
    recipient = wanted;
    return MailResult::Success;
}

// Those who aren't in the book are offered beside it, and those of a role without a field stay.
MailResult MailAddressBook::choose(WsWindow owner, uint32_t edit_fields, MailRecipients& recipients) const {
    MailRecipients given = recipients;
    std::vector<std::u16string> labels;
    std::ranges::transform(entries_, std::back_inserter(labels), label_of);
    for (MailRecipient& recipient : given) {
        // The result doesn't matter: who can't be resolved stays as given. Those who can get the
        // same label as in the book, and so aren't offered twice.
        resolve(recipient);
        if (!label_of(recipient).empty() && std::ranges::find(labels, label_of(recipient)) == labels.end())
            labels.push_back(label_of(recipient));
    }
    const auto roles = std::span(ROLES).first(std::min<size_t>(edit_fields, std::size(ROLES)));
    std::vector<WsFormField> fields;
    for (const auto& [role, caption] : roles)
        fields.push_back({WsFormField::SomeOf, shr_text(caption), labels_of(given, role, u"\n"), labels});
    // This field only shows the book. Its value isn't read, because there are no roles to go
    // through below.
    if (fields.empty())
        fields.push_back({WsFormField::SomeOf, shr_text(ShrText::Addresses), u"", labels});
    if (const WsChoice choice = ws_ask_form(owner, shr_text(ShrText::AddressBook), fields);
        choice != WsChoice::Chosen)
        return mail_result_of(choice);

    MailRecipients chosen;
    for (size_t index = 0; const auto& [role, caption] : roles) {
        // There is one field for each role, in the same order, so the index finds the right one.
        // What was given for that role is then dropped in favour of the choice. With one edit
        // field, To is replaced and Cc stays.
        add_labelled(chosen, role, fields[index++].value, u'\n');
        std::erase_if(given, [role = role](const MailRecipient& each) { return each.role == role; });
    }
    chosen.insert(chosen.end(), given.begin(), given.end());
    // An empty list counts as no change, and so the letter would go to those whom the user has taken out.
    if (chosen.empty() && !recipients.empty())
        return MailResult::UserAbort;
    recipients = chosen;
    return MailResult::Success;
}

bool MailAddressBook::holds(const std::u16string& name) const {
    return std::ranges::any_of(entries_,
                               [&](const MailRecipient& entry) { return shr_names_equal(entry.name, name); });
}

// No other entry is replaced.
bool MailAddressBook::change(const std::u16string& old_name, const std::u16string& name,
                             const std::u16string& address) {
    const bool is_renamed = !shr_names_equal(name, old_name);
    // The write comes last in the condition, so nothing is stored when the name is empty, the
    // address is invalid or another entry has the new name.
    if (name.empty() || !mail_is_address(address) || (is_renamed && holds(name)) ||
        !shr_settings_set(key_, name, {ShrSettingType::Text, shr_to_utf8(address)}))
        return false;
    // The old value goes only after the new one is stored; the other way round, a failed write
    // would lose the entry. A recipient who wasn't in the book has no old value and is simply
    // added.
    if (is_renamed && holds(old_name) && !shr_settings_delete_value(key_, old_name))
        return false;
    std::erase_if(entries_,
                  [&](const MailRecipient& entry) { return shr_names_equal(entry.name, old_name); });
    entries_.push_back({MailRecipient::To, name, address});
    return true;
}

MailResult MailAddressBook::show_details(WsWindow owner, MailRecipient recipient, bool may_change) {
    // The recipient is a copy, so the address found for the form doesn't reach the caller.
    if (const MailResult result = resolve(recipient); result != MailResult::Success)
        return result;
    const WsFormField::Kind kind = may_change ? WsFormField::Text : WsFormField::ReadOnly;
    WsFormField fields[] = {{kind, shr_text(ShrText::RecipientName), recipient.name},
                            {kind, shr_text(ShrText::RecipientAddress), recipient.address}};
    const WsChoice choice = ws_ask_form(owner, shr_text(ShrText::Recipient), fields);
    const std::u16string name = trimmed(fields[0].value), address = trimmed(fields[1].value);
    // Without a change nothing is written: the choice alone decides between success and abort.
    if (choice != WsChoice::Chosen || (name == recipient.name && address == recipient.address))
        return mail_result_of(choice);
    return change(recipient.name, name, address) ? MailResult::Success : MailResult::Failure;
}

MailResult mail_ask_message(WsWindow owner, MailMessage& message, ShrText title) {
    std::vector<WsFormField> fields;
    for (const auto& [role, caption] : ROLES)
        fields.push_back({WsFormField::Text, shr_text(caption), labels_of(message.recipients, role, u"; ")});
    fields.push_back({WsFormField::Text, shr_text(ShrText::Subject), message.subject});
    fields.push_back({WsFormField::Lines, shr_text(ShrText::MessageText), message.text});
    std::u16string names;
    for (const MailFile& file : message.files)
        names += (names.empty() ? u"" : u"; ") +
                 std::u16string(file.name.empty() ? shr_file_name_of(file.path) : file.name);
    // This optional field has to be the last, so that it doesn't shift those that are read back
    // below.
    if (!names.empty())
        fields.push_back({WsFormField::ReadOnly, shr_text(ShrText::Attached), names});
    if (const WsChoice choice = ws_ask_form(owner, shr_text(title), fields); choice != WsChoice::Chosen)
        return mail_result_of(choice);

    auto field = fields.begin();
    // The recipients are cleared only after the form was confirmed, so a cancelled one leaves the
    // message as it was.
    message.recipients.clear();
    for (const auto& [role, caption] : ROLES)
        add_labelled(message.recipients, role, (field++)->value, u';');
    // A draft takes what isn't an address as a name.
    for (MailRecipient& recipient : message.recipients) {
        // "Ann <x>" becomes a name with no address. Saving a draft keeps such a recipient but
        // would refuse an invalid address, and the form shows the label again as typed.
        if (!mail_is_address(recipient.address))
            recipient = {recipient.role, label_of(recipient)};
    }
    message.subject = (field++)->value;
    message.text = field->value;
    return MailResult::Success;
}
