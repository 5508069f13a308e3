#include "builtins/mail/fnmailstructures.h"

#include "core/arrays/otarray.h"
#include "engine/calls/fncall.h"
#include "numbers/fields.h"

namespace {

using of_message = fields::mailmessage;
using of_recipient = fields::mailrecipient;
using of_file = fields::mailfiledescription;

// The first row of each also serves for values that have none.
constexpr std::pair<enums::mailrecipienttype, MailRecipient::Role> ROLES[] = {
    {enums::mailrecipienttype::mailto, MailRecipient::To},
    {enums::mailrecipienttype::mailcc, MailRecipient::Cc},
    {enums::mailrecipienttype::mailbcc, MailRecipient::Bcc},
    {enums::mailrecipienttype::mailoriginator, MailRecipient::Originator},
};
constexpr std::pair<enums::mailfiletype, MailFile::Kind> FILE_KINDS[] = {
    {enums::mailfiletype::mailattach, MailFile::Attached},
    {enums::mailfiletype::mailole, MailFile::Ole},
    {enums::mailfiletype::mailolestatic, MailFile::StaticOle},
};

template <size_t COLUMN>
const auto& row_with(const auto& table, auto value) {
    const auto* row =
        std::ranges::find(table, value, [](const auto& each) { return std::get<COLUMN>(each); });
    return row == std::end(table) ? table[0] : *row;
}

template <class Item>
std::vector<Item> read_all(const FN_FIELDS& message, uint32_t field, Item (*read)(const FN_FIELDS&)) {
    std::vector<Item> items;
    for (const WeakHolder& structure : message.objects(field))
        items.push_back(read({message.ctx, structure.get()}));
    return items;
}

template <class Item>
void write_all(const std::vector<Item>& items, const FN_FIELDS& message, uint32_t field,
               void (*write)(const Item&, const FN_FIELDS&)) {
    if (!message.instance)
        return;
    ot_reset_array(message.ctx, ob_get_field_data(message.ctx, message.instance, field), items.size());
    const std::vector<WeakHolder> structures = message.objects(field);
    for (size_t index = 0; index < std::min(items.size(), structures.size()); ++index)
        write(items[index], {message.ctx, structures[index].get()});
}

MailFile FN_MailFileToMapi(const FN_FIELDS& file) {
    return {file.text(of_file::pathname), file.text(of_file::filename),
            row_with<0>(FILE_KINDS, file.choice<enums::mailfiletype>(of_file::filetype)).second,
            static_cast<uint32_t>(file.long_value(of_file::position))};
}

void FN_MailFileFromMapi(const MailFile& from, const FN_FIELDS& file) {
    file.set_text(of_file::pathname, from.path);
    file.set_text(of_file::filename, from.name);
    file.set_choice(of_file::filetype, row_with<1>(FILE_KINDS, from.kind).first);
    file.set_long(of_file::position, from.position);
}

} // namespace

MailRecipient FN_MailRecipientToMapi(const FN_FIELDS& recipient) {
    const OBDATA* entry_id = recipient.instance
                                 ? ob_get_field_data(recipient.ctx, recipient.instance, of_recipient::entryid)
                                 : nullptr;
    return {
        row_with<0>(ROLES, recipient.choice<enums::mailrecipienttype>(of_recipient::recipienttype)).second,
        recipient.text(of_recipient::name), recipient.text(of_recipient::address),
        std::string(FnValue(recipient.ctx, entry_id).as<FnBytes>())};
}

MailRecipients FN_MailRecipientsToMapi(const FN_FIELDS& message) {
    return read_all(message, of_message::recipient, FN_MailRecipientToMapi);
}

MailMessage FN_MailMessageToMapi(const FN_FIELDS& message) {
    return {.subject = message.text(of_message::subject),
            .text = message.text(of_message::notetext),
            .type = message.text(of_message::messagetype),
            .conversation = message.text(of_message::conversationid),
            .receipt_requested = message.flag(of_message::receiptrequested),
            .recipients = FN_MailRecipientsToMapi(message),
            .files = read_all(message, of_message::attachmentfile, FN_MailFileToMapi)};
}

void FN_MailRecipientFromMapi(const MailRecipient& from, const FN_FIELDS& recipient) {
    recipient.set_text(of_recipient::name, from.name);
    recipient.set_text(of_recipient::address, from.address);
    recipient.set_choice(of_recipient::recipienttype, row_with<1>(ROLES, from.role).first);
    if (OB_BLOB* entry_id = recipient.instance ? fn_new_blob(recipient.ctx, from.entry_id).blob : nullptr)
        ob_set_ptr_field(recipient.ctx, recipient.instance, of_recipient::entryid, entry_id);
}

void FN_MailRecipientsFromMapi(const MailRecipients& from, const FN_FIELDS& message) {
    write_all(from, message, of_message::recipient, FN_MailRecipientFromMapi);
}

void FN_MailMessageFromMapi(const MailMessage& from, const FN_FIELDS& message) {
    message.set_text(of_message::subject, from.subject);
    message.set_text(of_message::notetext, from.text);
    message.set_text(of_message::messagetype, from.type);
    message.set_text(of_message::datereceived, from.date_received);
    message.set_text(of_message::conversationid, from.conversation);
    message.set_flag(of_message::receiptrequested, from.receipt_requested);
    message.set_flag(of_message::messagesent, from.sent);
    message.set_flag(of_message::unread, from.unread);
    MailRecipients all = from.recipients;
    all.insert(all.begin(), from.originator);
    FN_MailRecipientsFromMapi(all, message);
    write_all(from.files, message, of_message::attachmentfile, FN_MailFileFromMapi);
}
