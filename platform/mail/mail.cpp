// The mail system: a profile in the settings store, a Maildir to read, and a server to send to.
#include "kx_settings.h"
#include "mail/mail_addresses.h"
#include "mail/mail_folder.h"
#include "mail/mail_module.h"
#include "os/os_file.h"
#include "os/os_module.h"
#include "os/os_path.h"
#include "shr/files/shr_file.h"
#include "shr/files/shr_library.h"
#include "shr/files/shr_settings.h"
#include "shr/text/shr_text.h"
#include "shr/text/shr_texts.h"
#include "shr/values/shr_display.h"
#include "shr/values/shr_local_time.h"
#include "ws/dialogs/ws_form.h"

#include <cstring>
#include <filesystem>
#include <fstream>

namespace fs = std::filesystem;

namespace {

using enum MailResult;
using Text = std::u16string_view;

constexpr Text DEFAULT_PROFILE = u"Default";

// Null stands for the built-in Session. It is atomic because shr_replace_mail_system may change it
// while another thread asks for a session.
std::atomic<std::shared_ptr<MailSession> (*)()> replacement = nullptr;

template <class String>
void wipe(String& secret) {
    // The zeroing has to come before clear(), which would leave a size of zero. explicit_bzero is
    // used since a compiler may drop a plain memset of memory that isn't read again. It counts
    // bytes, so a UTF-16 string of 5 units needs 10.
    explicit_bzero(secret.data(), secret.size() * sizeof secret.front());
    secret.clear();
}

struct Profile {
    MailFolder folder;
    MailRecipient self;
    std::string server;
    std::string user;
    MailAddressBook addresses;

    // An empty name means the default profile. Only the mail folder is essential: when its setting
    // is absent or empty, or MailFolder::at gives nothing, there is no profile. The address book
    // is kept under the same key.
    static std::optional<Profile> named(Text name) {
        const std::u16string key =
            std::u16string(settings::mail_folder.place).append(name.empty() ? DEFAULT_PROFILE : name);
        // A setting that is absent reads as empty, so a profile may lack a server, a user or an
        // address of its own. SendMail turns down one without a valid address.
        const auto value = [&](const KxSettingName& setting) {
            return shr_settings_text(key, setting.name).value_or(u"");
        };
        const std::optional<MailFolder> folder =
            value(settings::mail_folder).empty()
                ? std::nullopt
                : MailFolder::at(os_full_path(shr_to_utf8(value(settings::mail_folder))));
        if (!folder)
            return std::nullopt;
        return Profile{*folder,
                       {MailRecipient::Originator, value(settings::mail_name), value(settings::mail_address)},
                       shr_to_utf8(value(settings::mail_server)),
                       shr_to_utf8(value(settings::mail_user)),
                       MailAddressBook(key)};
    }
};

// --- Files -------------------------------------------------------------------------------------------------

// Messages can be large, and most of one lies behind its header.
std::string header_of(const std::string& path) {
    std::ifstream file(path);
    std::string header;
    // The header ends at the first empty line, which still holds "\r" when the file has CRLF line
    // ends. getline takes the "\n" away, so it is put back.
    for (std::string line; std::getline(file, line) && !line.empty() && line != "\r";)
        header += line + '\n';
    // The empty line that ended the loop is added again, so that the parser gets a complete
    // message with an empty body. A file that can't be opened yields just this line end, not an
    // error.
    return header + '\n';
}

std::optional<std::string> content_of(const std::string& path) {
    OsFile file;
    std::string bytes;
    // An empty file gives an empty string; only a failed open or read gives nullopt.
    return file.open(path, OS_READ) == OsError::None && file.read(bytes) ? std::optional(std::move(bytes))
                                                                         : std::nullopt;
}

// The last part of a name that a stranger has chosen, short enough for a file and with its extension.
std::u16string harmless_name(Text given) {
    // These are UTF-16 units, and each takes at most 3 bytes in UTF-8, so a name has at most 240
    // bytes. Linux file systems commonly allow 255.
    constexpr size_t LONGEST = 80;
    std::u16string name(shr_file_name_of(given));
    // The front is cut off because the extension is at the end: of 100 units the first 20 go.
    name.erase(0, name.size() - std::min(name.size(), LONGEST));
    std::ranges::replace_if(
        name, [](char16_t unit) { return unit < u' '; }, u'_');
    // A name of nothing but dots and spaces, such as "..", could mean a folder instead of a file.
    // The empty name ends up here too.
    return name.find_first_not_of(u". ") == name.npos ? u"attachment" : name;
}

// A private folder, in which each attachment has a folder of its own.
class Attachments {
public:
    Attachments() = default;
    // A copy would remove the same folder a second time, while the other still hands out paths in
    // it.
    Attachments(const Attachments&) = delete;
    Attachments& operator=(const Attachments&) = delete;
    ~Attachments() { clear(); }

    void clear() {
        std::error_code error;
        // folder_ is emptied in the same step, so the next add() makes a new folder. With the
        // error code a failed removal throws nothing, which matters in the destructor.
        if (!folder_.empty())
            fs::remove_all(std::exchange(folder_, {}), error);
    }

    MailResult add(const MailAttachment& attachment, std::vector<MailFile>& files) {
        std::error_code error;
        if (folder_.empty()) {
            // mkdtemp writes over the six X in place and creates the folder for its owner alone,
            // so it needs a string that can be changed.
            std::string pattern = fs::absolute(fs::temp_directory_path(error) / "kx-mail-XXXXXX", error);
            if (!mkdtemp(pattern.data()))
                return AttachmentWriteFailure;
            // It is set only once the folder exists. After a failure the next add() tries again,
            // and clear() has nothing to remove.
            folder_ = pattern;
        }
        // The numbered folder lets two attachments called "a.txt" lie side by side as 1/a.txt and
        // 2/a.txt, each under its own name.
        const std::string own_folder = folder_ + '/' + std::to_string(++count_);
        const std::u16string name = harmless_name(attachment.name);
        const std::string path = own_folder + '/' + shr_to_utf8(name);
        fs::create_directory(own_folder, error);
        const MailResult result = mail_write_file(path, attachment.bytes);
        files.push_back({shr_from_utf8(path), name});
        // Only the general Failure is made more precise here; other results of the writing reach
        // the caller as they are.
        return result == Failure ? AttachmentWriteFailure : result;
    }

private:
    std::string folder_;
    uint32_t count_ = 0;
};

// --- Letters -----------------------------------------------------------------------------------------------

// A line end would begin another header, or another command to the server.
bool has_line_end(const MailLetter& letter) {
    const auto broken = [](Text text) {
        return text.find_first_of(u"\r\n") != text.npos;
    };
    const auto broken_recipient = [&](const MailRecipient& each) {
        return broken(each.name) || broken(each.address);
    };
    // The text is left out, because line ends are normal there. What is checked are the short
    // fields and the names and addresses, in which one line is all there may be.
    return broken(letter.subject) || broken(letter.type) || broken(letter.conversation) ||
           broken_recipient(letter.originator) || std::ranges::any_of(letter.recipients, broken_recipient) ||
           std::ranges::any_of(letter.attachments, broken, &MailAttachment::name);
}

// A message that was read names its originator among the recipients.
MailResult make_letter(const Profile& profile, const MailMessage& message, MailLetter& letter) {
    const auto is_originator = [](const MailRecipient& each) {
        return each.role == MailRecipient::Originator;
    };
    // The letter starts as a copy of the message, and anything it held before is gone.
    letter = {message};
    // The search goes through the message, not the letter, so that the iterator outlives the
    // erasing below. Without an originator among the recipients the profile's own identity is
    // used; message.originator isn't consulted.
    const auto originator = std::ranges::find_if(message.recipients, is_originator);
    letter.originator = originator == message.recipients.end() ? profile.self : *originator;
    std::erase_if(letter.recipients, is_originator);
    for (const MailFile& file : message.files) {
        std::optional<std::string> bytes = content_of(shr_native_path(file.path));
        // One unreadable file fails the whole letter, so nothing goes out with an attachment
        // silently left off.
        if (!bytes)
            return AttachmentNotFound;
        // Only the last part of the name goes into the letter, so the sender's folders aren't
        // disclosed. A file without a name takes that of its path.
        letter.attachments.push_back(
            {std::u16string(shr_file_name_of(file.name.empty() ? file.path : file.name)), std::move(*bytes)});
    }
    return has_line_end(letter) ? Failure : Success;
}

// "a;;b" gives "a", "" and "b", while "a;" gives only "a" and an empty list gives no parts. With
// an empty delimiter the whole list is one part.
std::vector<std::u16string> split(Text list, Text delimiter) {
    std::vector<std::u16string> parts;
    for (size_t start = 0, end; start < list.size(); start = end + delimiter.size()) {
        // The limit to the list's size ends the loop after the last part. With npos itself, adding
        // the delimiter's length would wrap around and start again near the front.
        end = delimiter.empty() ? list.size() : std::min(list.find(delimiter, start), list.size());
        parts.emplace_back(list.substr(start, end - start));
    }
    return parts;
}

std::u16string date_of(const MailEntry& entry) {
    // The pattern is compiled once, on first use. It is a constant, so the result is dereferenced
    // without a test.
    static const ShrDateFormat format = *shr_format_compile_date(u"yyyy/mm/dd hh:mm");
    // floor rounds towards the past even before 1970: -0.5 seconds becomes -1, where a plain cast
    // would give 0.
    const auto time = std::chrono::floor<std::chrono::seconds>(std::chrono::nanoseconds(entry.time_ns));
    return shr_format_apply_date(format, shr_datetime_local(time.count()));
}

// --- The session -------------------------------------------------------------------------------------------

class Session final : public MailSession {
public:
    ~Session() override { wipe(password_); }

    MailResult Logon(WsWindow owner, Text name, Text password, uint32_t flags) override {
        std::optional<Profile> profile = Profile::named(name);
        // The fields hold the given values from the start, so the code below reads them the same
        // way whether or not the form is shown.
        WsFormField fields[] = {
            {WsFormField::Text, shr_text(ShrText::MailProfile),
             std::u16string(name.empty() ? DEFAULT_PROFILE : name)},
            {WsFormField::Password, shr_text(ShrText::MailPassword), std::u16string(password)}};
        auto& [given_name, given_password] = fields;
        // The form appears only if the caller allows it and something is lacking: the profile
        // itself, or the password of a profile that names a user. Without the flag a missing
        // password is no error here, and the session logs on with an empty one.
        if (flags & MAIL_LOGON_UI && (!profile || (!profile->user.empty() && password.empty()))) {
            const WsChoice choice = ws_ask_form(owner, shr_text(ShrText::Mail), fields);
            if (choice != WsChoice::Chosen)
                return choice == WsChoice::Cancelled ? UserAbort : LoginFailure;
            // The user may have entered another profile's name, so the lookup is repeated.
            profile = Profile::named(given_name.value);
        }
        // A profile is set only when the module has loaded. The other methods rely on this: where
        // profile_ isn't null, they use mail_module() without a test.
        if (profile && mail_module()) {
            // Each logon makes a new object, so send_composed can tell by comparing pointers
            // whether the session has logged off or on again meanwhile.
            profile_ = std::make_shared<Profile>(std::move(*profile));
            password_ = shr_to_utf8(given_password.value);
        }
        wipe(given_password.value);
        return profile_ ? Success : LoginFailure;
    }

    MailResult Logoff() override {
        wipe(password_);
        // The paths that ReadMail gave out become invalid here, since their files are removed.
        attachments_.clear();
        // A second Logoff finds no profile and gives Failure. An operation with a dialog still
        // open keeps the old profile through its own pointer.
        return std::exchange(profile_, nullptr) ? Success : Failure;
    }

    MailResult SendMail(WsWindow owner, const MailMessage& message, uint32_t flags) override {
        // This copy keeps the profile alive while a dialog runs events, one of which may log off
        // and reset profile_.
        const std::shared_ptr<Profile> held = profile_;
        if (!held || !mail_is_address(held->self.address))
            return Failure;
        MailLetter letter;
        // The attached files are read before any dialog opens, so changing or deleting them
        // afterwards doesn't affect the letter.
        if (const MailResult result = make_letter(*held, message, letter); result != Success)
            return result;
        // The letter goes out under the profile's own identity whatever the message says. The
        // writer it named is kept only for the check below.
        const MailRecipient writer = std::exchange(letter.originator, held->self);
        if (flags & MAIL_DIALOG)
            return send_composed(owner, held, letter);
        // Whoever answers a letter in this way would never learn that its writer got nothing.
        if (!(writer.name + writer.address).empty() && !shr_names_equal(writer.address, held->self.address))
            return Failure;
        return send(std::move(letter));
    }

    MailResult SendDocuments(WsWindow owner, Text delimiter, Text paths, Text names) override {
        MailMessage message;
        const std::vector<std::u16string> shown = split(names, delimiter);
        for (size_t index = 0; const std::u16string& path : split(paths, delimiter)) {
            // Names belong to paths by position. With paths "a;b" and names "x", b gets an empty
            // name, and make_letter then takes the one in its path.
            message.files.push_back({path, index < shown.size() ? shown[index] : u""});
            ++index;
        }
        return SendMail(owner, message, MAIL_DIALOG);
    }

    bool ListsInBulk() const override { return true; }

    MailResult List(Text type, uint32_t flags, std::vector<std::u16string>& ids) override {
        // Without a logon there are no entries either, so both cases end as Failure and leave the
        // caller's ids as they were.
        const std::optional<std::vector<MailEntry>> entries =
            profile_ ? profile_->folder.list() : std::nullopt;
        if (!entries)
            return Failure;
        ids.clear();
        for (const MailEntry& entry : *entries) {
            // The cheap tests come first: is_of_type opens and parses the file, which is spared
            // for messages already ruled out and when no type is asked for.
            if ((entry.is_unread() || !(flags & MAIL_UNREAD_ONLY)) &&
                (type.empty() || is_of_type(entry, type)))
                ids.push_back(shr_from_utf8(entry.id));
        }
        return ids.empty() ? NoMessages : Success;
    }

    MailResult ReadMail(Text id, uint32_t flags, MailMessage& message) override {
        // An entry is found only when logged on, so profile_ needs no test further down. Without a
        // logon the result is InvalidMessage.
        const std::optional<MailEntry> entry = find(id);
        if (!entry)
            return InvalidMessage;
        const std::optional<std::string> bytes =
            flags & MAIL_ENVELOPE_ONLY ? header_of(entry->path) : content_of(entry->path);
        std::optional<MailLetter> letter = bytes ? mail_module()->parse(*bytes) : std::nullopt;
        if (!letter)
            return Failure;
        // These three come from the folder's entry and replace whatever the parser set.
        letter->date_received = date_of(*entry);
        letter->unread = entry->is_unread();
        letter->sent = !entry->is_draft();
        // This branch wins over MAIL_BODY_AS_FILE, so with both flags the body stays in the text.
        if (flags & (MAIL_ENVELOPE_ONLY | MAIL_SUPPRESS_ATTACH))
            letter->attachments.clear();
        else if (flags & MAIL_BODY_AS_FILE)
            letter->attachments.insert(
                letter->attachments.begin(),
                {u"message.txt", shr_to_bytes(std::exchange(letter->text, {}), shr_code_page())});
        // The files are written before the message is marked as read. If the disk is full, it
        // stays unread and can be fetched again.
        for (const MailAttachment& attachment : letter->attachments) {
            if (const MailResult result = attachments_.add(attachment, letter->files); result != Success)
                return result;
        }
        if (!(flags & MAIL_PEEK) && !profile_->folder.mark_read(*entry))
            return Failure;
        // The caller's message changes only here, after all that can fail. Just the MailMessage
        // part is taken over; the attachments' bytes are on disk by now.
        message = std::move(*letter);
        return Success;
    }

    MailResult SaveMail(const MailMessage& message, std::u16string& id) override {
        if (!profile_)
            return Failure;
        MailLetter letter;
        const MailResult result = make_letter(*profile_, message, letter);
        return result == Success ? save(*profile_, letter, id) : result;
    }

    MailResult DeleteMail(Text id) override {
        const std::optional<MailEntry> entry = find(id);
        return !entry ? InvalidMessage : profile_->folder.remove(*entry) ? Success : Failure;
    }

    MailResult Address(WsWindow owner, uint32_t edit_fields, MailRecipients& recipients) override {
        const std::shared_ptr<Profile> held = profile_;
        return held ? held->addresses.choose(owner, edit_fields, recipients) : Failure;
    }

    MailResult Details(WsWindow owner, const MailRecipient& recipient, uint32_t flags) override {
        const std::shared_ptr<Profile> held = profile_;
        return held ? held->addresses.show_details(owner, recipient, !(flags & MAIL_AB_NOMODIFY)) : Failure;
    }

    MailResult ResolveName(WsWindow owner, Text name, uint32_t flags, MailRecipient& recipient) override {
        const std::shared_ptr<Profile> held = profile_;
        MailRecipient found = {MailRecipient::To, std::u16string(name)};
        // A copy is resolved, as To, and handed over only on success. Without MAIL_DIALOG a name
        // with several matches isn't asked about.
        const MailResult result = held ? held->addresses.resolve(found, owner, flags & MAIL_DIALOG) : Failure;
        if (result == Success)
            recipient = found;
        return result;
    }

private:
    // What the user has typed comes back to him until it is sent. When he gives up then, it becomes a draft.
    MailResult send_composed(WsWindow owner, const std::shared_ptr<Profile>& held, MailLetter& letter) {
        // Giving up in this first form discards the letter without a draft; drafts are made only
        // after an attempt to send.
        if (const MailResult result = mail_ask_message(owner, letter); result != Success)
            return result;
        for (;;) {
            // A logoff, or a new logon, during the form counts as a failed attempt, since the
            // letter was written for the held profile.
            const MailResult result = profile_ == held ? send(letter) : Failure;
            if (result == Success)
                return Success;
            const ShrText caption =
                result == UnknownRecipient ? ShrText::UnknownRecipient : ShrText::MessageNotSent;
            // It can't be sent any more when an event has logged off.
            if (profile_ != held || mail_ask_message(owner, letter, caption) != Success) {
                // The empty id makes a new draft. It goes to the held profile, because profile_
                // may be null by now.
                std::u16string id;
                const MailResult saved = save(*held, letter, id);
                // The user's letter is kept, but the caller still learns why it wasn't sent. Only
                // a failure to save takes precedence over that reason.
                return saved == Success ? result : saved;
            }
        }
    }

    // The letter is a copy, so the resolved addresses don't replace what the user typed when
    // send_composed shows the form again.
    MailResult send(MailLetter letter) {
        MailDispatch dispatch = {profile_->server, profile_->user, password_.c_str(),
                                 shr_to_utf8(profile_->self.address)};
        for (MailRecipient& recipient : letter.recipients) {
            // Nobody is asked here, so an ambiguous name ends as UnknownRecipient just like one
            // that isn't found.
            if (profile_->addresses.resolve(recipient) != Success)
                return UnknownRecipient;
            // Recipients of every role are added, Bcc included.
            dispatch.receivers.push_back(shr_to_utf8(recipient.address));
        }
        // make_letter has made this check already, but the form and the address book may have
        // changed subject, names and addresses since.
        if (dispatch.receivers.empty() || has_line_end(letter))
            return Failure;
        return mail_module()->send(dispatch, mail_module()->compose(letter, MailModule::Purpose::Sending));
    }

    // A name that can't be resolved yet is kept as it is.
    static MailResult save(Profile& profile, MailLetter letter, std::u16string& id) {
        for (MailRecipient& recipient : letter.recipients) {
            // Unlike send(), a draft tolerates a bare name without a match. An address that is
            // present but invalid is still refused.
            if (profile.addresses.resolve(recipient) != Success && !recipient.address.empty())
                return UnknownRecipient;
        }
        if (has_line_end(letter))
            return Failure;
        std::string name = shr_to_utf8(id);
        const MailResult result =
            profile.folder.save(name, mail_module()->compose(letter, MailModule::Purpose::Draft));
        id = shr_from_utf8(name);
        return result;
    }

    std::optional<MailEntry> find(Text id) {
        return profile_ ? profile_->folder.find(shr_to_utf8(id)) : std::nullopt;
    }

    static bool is_of_type(const MailEntry& entry, Text type) {
        const std::optional<MailLetter> letter = mail_module()->parse(header_of(entry.path));
        // The type is compared as a beginning: "IPM" finds a message of type "IPM.Note", but not
        // the other way round. A message that can't be parsed has no type and matches none.
        return letter && shr_names_equal(Text(letter->type).substr(0, type.size()), type);
    }

    std::shared_ptr<Profile> profile_; // An event during a dialog can log off.
    std::string password_;
    Attachments attachments_;
};

MailModule* load_module() {
    OsModule* module = os_module_load_placed(u"kxmail126.dll");
    void* entry = module ? os_module_symbol(module, "mail_module_entry") : nullptr;
    // The type for the cast comes from the entry's own declaration, so the two can't drift apart.
    // A missing module or symbol gives null.
    return entry ? reinterpret_cast<decltype(&mail_module_entry)>(entry)() : nullptr;
}

} // namespace

MailModule* mail_module() {
    // The first call loads the module, and the language makes other threads wait for it. A failure
    // is remembered as well: there is no second attempt in this process.
    static MailModule* const module = load_module();
    return module;
}

bool shr_mail_is_there() {
    // With a replacement set, the module isn't loaded.
    return replacement || mail_module();
}

std::shared_ptr<MailSession> shr_mail_open_session() {
    // It is loaded once into a local, so the pointer tested is the one called even if it is
    // replaced in between.
    const auto make = replacement.load();
    return make ? make() : std::make_shared<Session>();
}

MailResult shr_mail_send_documents(WsWindow owner, Text delimiter, Text paths, Text names) {
    const std::shared_ptr<MailSession> session = shr_mail_open_session();
    if (const MailResult result = session->Logon(owner, {}, {}, MAIL_LOGON_UI); result != Success)
        return result;
    const MailResult result = session->SendDocuments(owner, delimiter, paths, names);
    // The session is logged off whether or not the documents were sent, and the result of sending
    // is what the caller gets.
    session->Logoff();
    return result;
}

void shr_replace_mail_system(std::shared_ptr<MailSession> (*make)()) {
    replacement = make;
}
