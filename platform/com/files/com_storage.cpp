// The handles on the elements of a tree.
#include "com/com_storage.h"

#include "com/files/com_document.h"

#include <cstring>
#include <vector>

// One open element. Those that were opened in it keep it, to learn of its end.
struct ComOpening {
    std::shared_ptr<ComOpening> parent;
    std::shared_ptr<ComElement> element;
    std::u16string name;
    // Reading is the absence of both write flags: STGM_WRITE alone bars reading, STGM_READWRITE
    // allows both.
    uint32_t mode;
    // A root has depth 0, a storage opened in it 1, a stream in that 2. create_member sets its
    // limit by this.
    uint32_t depth = parent ? parent->depth + 1 : 0;
    bool is_over = false;
    bool is_changed = false;

    // The whole chain up to the root is asked, so ending one storage ends what was opened below
    // it, with no need to visit those openings.
    bool is_alive() const { return !is_over && (!parent || parent->is_alive()); }
    int32_t may_use() const { return is_alive() ? S_OK : STG_E_REVERTED; }
    // An ended element answers STG_E_REVERTED here and in may_write, whatever its mode, since the
    // mode counts only while it is alive.
    int32_t may_read() const { return is_alive() && mode & STGM_WRITE ? STG_E_ACCESSDENIED : may_use(); }
    int32_t may_write() const {
        return is_alive() && !(mode & (STGM_WRITE | STGM_READWRITE)) ? STG_E_ACCESSDENIED : may_use();
    }
    // The mark climbs until it has reached a transacted opening, which is marked itself but tells
    // its parent nothing before Commit. For a stream in a plain storage in a transacted one, those
    // three are marked and the root is not.
    void note_change() {
        is_changed = true;
        if (parent && !(mode & STGM_TRANSACTED))
            parent->note_change();
    }
};

namespace {

using Opening = std::shared_ptr<ComOpening>;

// The element doesn't keep its opening alive. Once the last holder of the opening is gone, lock
// gives null and the element counts as closed.
bool is_open(const ComElement& element) {
    const Opening opening = element.opening.lock();
    return opening && opening->is_alive();
}

void end_opening(const ComElement& element) {
    if (const Opening opening = element.opening.lock())
        opening->is_over = true;
}

// Copies the whole subtree into new elements. No opening is carried over, so nothing in the copy
// is open, and changes on one side don't show on the other.
ComElement clone(const ComElement& element) {
    ComElement copy = {element.is_stream, element.class_id, element.bytes};
    for (const auto& [name, member] : element.members)
        copy.members.emplace_hint(copy.members.end(), name, std::make_shared<ComElement>(clone(*member)));
    return copy;
}

// The element stays the same to whoever has it open; what is open inside it is over.
void replace_content(ComElement& element, ComElement content) {
    // Ending the direct members is enough, as deeper openings ask their parents. Their handles
    // hold the old elements themselves, so these stay valid in memory and answer STG_E_REVERTED.
    for (const auto& [name, member] : element.members)
        end_opening(*member);
    element.class_id = content.class_id;
    element.members = std::move(content.members);
}

ComStat describe(const std::u16string& name, const ComElement& element, uint32_t mode = 0) {
    return {ComOwnedName(com_alloc_name(name)), element.is_stream ? STGTY_STREAM : STGTY_STORAGE,
            element.bytes.size(), mode, element.class_id};
}

// An ended opening still fills the result, with an empty ComStat, so callers may read its fields
// after a failure.
int32_t describe(const ComOpening& opening, ComStat* out) {
    *out = opening.is_alive() ? describe(opening.name, *opening.element, opening.mode) : ComStat();
    return opening.may_use();
}

// T comes from the pointer alone, so a size_t can be told to a uint32_t. Null means that the
// caller doesn't want the value.
template <class T>
void tell(T* out, std::type_identity_t<T> value) {
    if (out)
        *out = value;
}

// --- Streams -----------------------------------------------------------------------------------------------

class Stream final : public ComObject<IStream> {
public:
    // A stream has no Commit of its own. With the flag left on, note_change would stop at the
    // stream and its storage would not learn of the change.
    explicit Stream(Opening opening) : opening_(std::move(opening)) { opening_->mode &= ~STGM_TRANSACTED; }

    // At the end this gives S_OK with a count of 0, so callers must look at the count. With 10
    // bytes, position 8 and most 5, it reads 2 and stops at 10.
    int32_t Read(void* to, uint32_t most, uint32_t* count) override {
        const int32_t result = opening_->may_read();
        // The position can lie past the end after Seek or a shrinking SetSize, and string::copy
        // throws there.
        const bool has_some = result >= 0 && position_ < bytes().size();
        const size_t read = has_some ? bytes().copy(static_cast<char*>(to), most, position_) : 0;
        position_ += read;
        tell(count, read);
        return result;
    }

    // SetSize does the checks, the growing and the note of the change; the maximum keeps a write
    // in the middle from cutting the tail. With 10 bytes and position 12, writing 4 makes 16, and
    // bytes 10 and 11 are zero. An empty write checks access and changes nothing.
    int32_t Write(const void* from, uint32_t size, uint32_t* count) override {
        const int32_t result =
            size ? SetSize(std::max<uint64_t>(bytes().size(), position_ + size)) : opening_->may_write();
        const uint32_t written = result >= 0 ? size : 0;
        if (written)
            std::memcpy(bytes().data() + position_, from, written);
        position_ += written;
        tell(count, written);
        return result;
    }

    // A failed seek tells position 0 but leaves the real position where it was.
    int32_t Seek(int64_t offset, ComSeekOrigin origin, uint64_t* position) override {
        tell(position, 0);
        if (!opening_->is_alive())
            return STG_E_REVERTED;
        const int64_t from = origin == STREAM_SEEK_SET   ? 0
                             : origin == STREAM_SEEK_CUR ? position_
                                                         : bytes().size();
        // The limits are compared without first adding, so that a huge offset can't overflow. From
        // 100, an offset of -100 reaches 0 and -101 is refused. Going past the end is allowed up
        // to MOST_BYTES.
        if (origin > STREAM_SEEK_END || offset < -from || offset > MOST_BYTES - from)
            return STG_E_INVALIDFUNCTION;
        position_ = from + offset;
        tell(position, position_);
        return S_OK;
    }

    // A failed resize leaves the bytes as they were, and the change is noted only after it has
    // worked. The position stays put even when the stream becomes shorter than that.
    int32_t SetSize(uint64_t size) override try {
        if (const int32_t result = opening_->may_write(); result < 0)
            return result;
        if (size > MOST_BYTES)
            return STG_E_MEDIUMFULL;
        bytes().resize(size);
        opening_->note_change();
        return S_OK;
    } catch (const std::bad_alloc&) {
        return STG_E_INSUFFICIENTMEMORY;
    }

    int32_t Stat(ComStat* out) override { return describe(*opening_, out); }

private:
    static constexpr int64_t MOST_BYTES = INT32_MAX; // The format takes no more.

    std::string& bytes() { return opening_->element->bytes; }

    const Opening opening_;
    uint64_t position_ = 0;
};

// --- Storages ----------------------------------------------------------------------------------------------

class Elements final : public ComObject<IEnumSTATSTG> {
public:
    // The descriptions are taken now, so later changes to the storage don't show, and the list
    // outlives the storage's handle.
    explicit Elements(const ComElement& storage) {
        for (const auto& [name, member] : storage.members)
            all_.push_back(describe(name, *member));
    }

    // Entries are moved out, so each is given once. With 3 members and 2 wanted, the calls give 2
    // with S_OK, 1 with S_FALSE, then 0 with S_FALSE.
    int32_t Next(uint32_t wanted, ComStat* out, uint32_t* fetched) override {
        uint32_t count = 0;
        while (count < wanted && next_ < all_.size())
            out[count++] = std::move(all_[next_++]);
        tell(fetched, count);
        return count == wanted ? S_OK : S_FALSE;
    }

private:
    std::vector<ComStat> all_;
    size_t next_ = 0;
};

// Merges into the target: members that only the target has stay. It stops at the first failure and
// leaves what was copied by then.
int32_t copy_storage(const ComElement& from, IStorage& to) {
    constexpr uint32_t MERGING = STGM_READWRITE | STGM_SHARE_EXCLUSIVE;
    int32_t result = to.SetClass(from.class_id);
    for (auto each = from.members.begin(); result >= 0 && each != from.members.end(); ++each) {
        const char16_t* name = each->first.c_str();
        const ComElement& member = *each->second;
        if (member.is_stream) {
            Counted<IStream> stream;
            result = to.CreateStream(name, COM_NEW_STORAGE, stream.receive());
            if (result >= 0)
                result =
                    stream->Write(member.bytes.data(), static_cast<uint32_t>(member.bytes.size()), nullptr);
            continue;
        }
        // An existing storage is opened so that its other members survive; only when none is found
        // is one created. The handle goes at the end of the round, which closes the element again.
        Counted<IStorage> inner;
        result = to.OpenStorage(name, MERGING, inner.receive());
        if (result == STG_E_FILENOTFOUND)
            result = to.CreateStorage(name, COM_NEW_STORAGE, inner.receive());
        if (result >= 0)
            result = copy_storage(member, *inner);
    }
    return result;
}

class Storage : public ComObject<IStorage> {
public:
    explicit Storage(Opening opening) : opening_(std::move(opening)) {}
    // Openings made in this storage keep its opening alive through parent, so letting go of it
    // would not end them. The flag does. Uncommitted work in a transacted storage is lost here.
    ~Storage() override { opening_->is_over = true; }

    // A transacted storage works on a copy, and Commit puts that where it came from.
    void begin_transaction() {
        // The original stays in the parent's members and keeps the note of its opening, so it
        // still counts as open while this handle works on the copy.
        committed_ = std::exchange(opening_->element, std::make_shared<ComElement>(clone(tree())));
    }
    ComElement& tree() { return *opening_->element; }

    int32_t CreateStream(const char16_t* name, uint32_t mode, IStream** out) override {
        return open(name, mode, true, out);
    }
    int32_t OpenStream(const char16_t* name, uint32_t mode, IStream** out) override {
        return open(name, mode, false, out);
    }
    int32_t CreateStorage(const char16_t* name, uint32_t mode, IStorage** out) override {
        return open(name, mode, true, out);
    }
    int32_t OpenStorage(const char16_t* name, uint32_t mode, IStorage** out) override {
        return open(name, mode, false, out);
    }

    // The target may lie inside this storage.
    int32_t CopyTo(IStorage* target) override {
        // The clone is taken first, so a target inside this storage can grow without the copying
        // meeting its own output.
        const int32_t result = target ? opening_->may_use() : STG_E_INVALIDPOINTER;
        return result < 0 ? result : copy_storage(clone(tree()), *target);
    }

    int32_t Commit() override {
        // The order of the tests matters: is_changed is cleared only if there is something to
        // commit. A plain storage keeps its mark.
        if (opening_->is_alive() && committed_ && std::exchange(opening_->is_changed, false)) {
            // A fresh clone goes out, so that later work in the transaction doesn't reach the
            // committed elements. The parent then learns of the change that note_change held back.
            replace_content(*committed_, clone(tree()));
            if (opening_->parent)
                opening_->parent->note_change();
        }
        return opening_->may_use();
    }

    int32_t Revert() override {
        if (opening_->is_alive() && committed_) {
            // Handles opened inside this storage end, while this one goes on with the committed
            // content. A storage that isn't transacted is left as it is.
            replace_content(tree(), clone(*committed_));
            opening_->is_changed = false;
        }
        return opening_->may_use();
    }

    int32_t EnumElements(IEnumSTATSTG** out) override {
        com_give(opening_->is_alive() ? new Elements(tree()) : nullptr, out);
        return opening_->may_use();
    }

    int32_t DestroyElement(const char16_t* name) override {
        if (const int32_t result = check(name, true); result < 0)
            return result;
        const auto member = tree().members.extract(name);
        if (!member)
            return STG_E_FILENOTFOUND;
        // Unlike renaming, destroying doesn't refuse an open element. Its handles keep the element
        // in memory but answer STG_E_REVERTED from now on.
        end_opening(*member.mapped());
        opening_->note_change();
        return S_OK;
    }

    int32_t RenameElement(const char16_t* name, const char16_t* new_name) override {
        for (const char16_t* each : {name, new_name}) {
            if (const int32_t result = check(each, true); result < 0)
                return result;
        }
        auto& members = tree().members;
        const auto member = members.find(name), other = members.find(new_name);
        if (member == members.end())
            return STG_E_FILENOTFOUND;
        // Finding the same member under both names is no clash, so an element can be renamed to
        // its own name.
        if (other != members.end() && other != member)
            return STG_E_FILEALREADYEXISTS;
        // An opening has its own copy of the name, which Stat would go on giving after a rename.
        if (is_open(*member->second))
            return STG_E_ACCESSDENIED;
        // The node is given a new key and put back, so the element itself is neither copied nor
        // replaced.
        auto moved = members.extract(member);
        moved.key() = new_name;
        members.insert(std::move(moved));
        opening_->note_change();
        return S_OK;
    }

    int32_t SetClass(const KX_GUID& class_id) override {
        const int32_t result = opening_->may_write();
        // Setting the class it already has is no change, so it causes no commit or writing of the
        // file.
        if (result >= 0 && std::exchange(tree().class_id, class_id) != class_id)
            opening_->note_change();
        return result;
    }

    int32_t Stat(ComStat* out) override { return describe(*opening_, out); }

protected:
    const Opening opening_;

private:
    int32_t check(const char16_t* name, bool writes) const {
        if (const int32_t result = writes ? opening_->may_write() : opening_->may_use(); result < 0)
            return result;
        return !name ? STG_E_INVALIDPOINTER : com_is_element_name(name) ? S_OK : STG_E_INVALIDNAME;
    }

    int32_t create_member(const char16_t* name, uint32_t mode, bool is_stream) {
        // A storage at the greatest depth may still hold streams, but no further storages.
        if (!is_stream && opening_->depth == COM_MOST_NESTING)
            return STG_E_MEDIUMFULL;
        // This adds an empty slot for a new name. Both refusals below need a member that was there
        // before, so neither leaves an empty slot behind.
        std::shared_ptr<ComElement>& member = tree().members[name];
        if (member && !(mode & STGM_CREATE))
            return STG_E_FILEALREADYEXISTS;
        if (member && is_open(*member))
            return STG_E_ACCESSDENIED;
        member = std::make_shared<ComElement>(ComElement{is_stream});
        opening_->note_change();
        return S_OK;
    }

    // The common path of the four calls that create or open; the type of the handle tells streams
    // from storages. Creating first puts a new element in place and then opens it like an old one.
    template <class Handle>
    int32_t open(const char16_t* name, uint32_t mode, bool creates, Handle** out) {
        constexpr bool IS_STREAM = std::is_same_v<Handle, IStream>;
        *out = nullptr;
        // Creating, or opening for writing, needs a storage that may itself be written.
        int32_t result = check(name, creates || mode & (STGM_WRITE | STGM_READWRITE));
        if (result >= 0 && creates)
            result = create_member(name, mode, IS_STREAM);
        if (result < 0)
            return result;
        const auto member = tree().members.find(name);
        if (member == tree().members.end() || member->second->is_stream != IS_STREAM)
            return STG_E_FILENOTFOUND;
        // An element has one live handle at a time, whatever share flags the mode has.
        if (is_open(*member->second))
            return STG_E_ACCESSDENIED;
        const auto opening =
            std::make_shared<ComOpening>(ComOpening{opening_, member->second, member->first, mode});
        // This must be entered before a transaction begins, because begin_transaction makes the
        // handle's opening point to a copy.
        member->second->opening = opening;
        auto* handle = new std::conditional_t<IS_STREAM, Stream, Storage>(opening);
        if constexpr (!IS_STREAM) {
            if (mode & STGM_TRANSACTED)
                handle->begin_transaction();
        }
        return com_give(handle, out);
    }

    // Null unless the storage is transacted. Then it is the element that Commit fills and Revert
    // reads, while tree() gives the working copy.
    std::shared_ptr<ComElement> committed_;
};

Opening open_root(std::u16string name, uint32_t mode) {
    return std::make_shared<ComOpening>(
        ComOpening{nullptr, std::make_shared<ComElement>(), std::move(name), mode});
}

// A root whose committed state is the file. STGM_TRANSACTED makes no second tree here, it only
// decides whether changes are written without a Commit.
class FileStorage final : public Storage {
public:
    FileStorage(const char16_t* path, uint32_t mode) : Storage(open_root(path, mode)) {}
    ~FileStorage() override {
        // This runs before the base destructor ends the opening and before document_ is destroyed,
        // so the file can still be written.
        if (!(opening_->mode & (STGM_TRANSACTED | STGM_DELETEONRELEASE)))
            Commit();
    }

    int32_t open() {
        const int32_t result = document_.open(opening_->name.c_str(), opening_->mode, &tree());
        // A document that isn't written yet counts as changed, so that Commit writes it even if
        // nobody adds an element.
        opening_->is_changed = result >= 0 && !document_.is_written();
        return result;
    }

    int32_t Commit() override {
        const int32_t result = opening_->is_changed ? document_.write(tree()) : S_OK;
        // After a failed write the mark stays, and a later Commit tries again.
        opening_->is_changed = result < 0;
        return result;
    }

    int32_t Revert() override {
        // The file is read into a separate element, so a failed read leaves the tree and its open
        // handles alone.
        ComElement written;
        const int32_t result = document_.read(&written);
        if (result >= 0) {
            replace_content(tree(), std::move(written));
            opening_->is_changed = false;
        }
        return result;
    }

    bool is_of_file(const std::u16string& path) const { return document_.is_at(path); }

private:
    ComDocument document_;
};

} // namespace

// With no path the storage lives in memory. With one, a failed open drops the new handle, and its
// destructor writes nothing because open has left is_changed false.
int32_t com_storage_open(const char16_t* path, uint32_t mode, Counted<IStorage>* out) {
    if (!path) {
        auto* storage = new Storage(open_root({}, mode));
        if (mode & STGM_TRANSACTED)
            storage->begin_transaction();
        *out = storage;
        return S_OK;
    }
    *out = nullptr;
    const Counted<FileStorage> storage = new FileStorage(path, mode);
    const int32_t result = storage->open();
    if (result >= 0)
        *out = storage.get();
    return result;
}

// Only the root handle of a file matches; a storage opened inside it is a plain Storage and gives
// false.
bool com_is_of_file(IStorage* storage, const std::u16string& path) {
    const auto* root = dynamic_cast<FileStorage*>(storage);
    return root && root->is_of_file(path);
}

int32_t com_storage_from_bytes(std::string_view bytes, Counted<IStorage>* out) {
    const Counted<Storage> storage = new Storage(open_root({}, STGM_READWRITE | STGM_SHARE_EXCLUSIVE));
    const int32_t result = com_compound_read(bytes, &storage->tree());
    *out = result >= 0 ? storage.get() : nullptr;
    return result;
}

// The copy goes through CopyTo and not through the tree, so the source may be some other kind of
// IStorage. On a failed copy the result stays empty.
int32_t com_storage_to_bytes(IStorage* storage, std::string* out) {
    out->clear();
    const Counted<Storage> copy = new Storage(open_root({}, COM_NEW_STORAGE));
    const int32_t result = storage->CopyTo(copy.get());
    return result < 0 ? result : com_compound_write(copy->tree(), out);
}

int32_t com_read_class(IStorage* storage, KX_GUID* out) {
    ComStat stat;
    const int32_t result = storage->Stat(&stat);
    *out = stat.class_id;
    return result;
}

int32_t com_read_class(IStream* stream, KX_GUID* out) {
    KX_GUID read;
    uint32_t count = 0;
    const int32_t result = stream->Read(&read, sizeof read, &count);
    *out = count == sizeof read ? read : IID_NULL;
    // A stream that ends early reports success, so the count decides: a short read gives IID_NULL
    // and STG_E_READFAULT. An error from Read itself is passed on.
    return result < 0 || count == sizeof read ? result : STG_E_READFAULT;
}

int32_t com_write_class(IStream* stream, const KX_GUID& class_id) {
    return stream->Write(&class_id, sizeof class_id, nullptr);
}
