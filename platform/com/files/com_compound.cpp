// libgsf knows the format. It trusts what it reads and what it is given, so all checks are made here.
#include "com/files/com_compound.h"

#include "os/os_library.h"
#include "os/os_thread.h"
#include "shr/text/shr_text.h"

#include <gsf/gsf.h>

#include <algorithm>
#include <mutex>

namespace {

// clang-format off
#define GLIB_FUNCTIONS(X) X(g_log_default_handler) X(g_log_remove_handler) X(g_log_set_handler)
#define OBJECT_FUNCTIONS(X) X(g_object_unref)
#define GSF_FUNCTIONS(X) \
    X(gsf_infile_child_by_index) X(gsf_infile_msole_get_class_id) X(gsf_infile_msole_new) \
    X(gsf_infile_num_children) X(gsf_input_memory_new) X(gsf_input_name) X(gsf_input_read) X(gsf_input_size) \
    X(gsf_outfile_msole_new) X(gsf_outfile_msole_set_class_id) X(gsf_outfile_new_child) X(gsf_output_close) \
    X(gsf_output_memory_get_bytes) X(gsf_output_memory_new) X(gsf_output_size) X(gsf_output_write)
// clang-format on

struct Library {
#define MEMBER(name) decltype(&::name) name = nullptr;
    GLIB_FUNCTIONS(MEMBER) OBJECT_FUNCTIONS(MEMBER) GSF_FUNCTIONS(MEMBER)
#undef MEMBER
};

std::optional<Library> load_library() {
    constexpr char COMPOUND_FILES[] = "Compound files";
    Library found;
// The first module or symbol that is missing ends the loading, so a Library that exists has all
// its pointers and the calls below needn't test them.
#define FIND(name)                                                                                           \
    if (!module || !(found.name = reinterpret_cast<decltype(found.name)>(os_module_symbol(module, #name))))  \
        return std::nullopt;
    OsModule* module = os_library_load(u"libglib-2.0.so.0", COMPOUND_FILES);
    GLIB_FUNCTIONS(FIND)
    module = os_library_load(u"libgobject-2.0.so.0", COMPOUND_FILES);
    OBJECT_FUNCTIONS(FIND)
    module = os_library_load(u"libgsf-1.so.114", COMPOUND_FILES);
    GSF_FUNCTIONS(FIND)
#undef FIND
    return found;
}

// The load runs once, on the first call, and other threads wait for it. A failure is kept too, so
// libraries that are installed later aren't found until the process starts anew.
const std::optional<Library>& library() {
    static const std::optional<Library> loaded = load_library();
    return loaded;
}

// Takes over one reference. unique_ptr doesn't call its deleter on null, so the result of a failed
// call can be wrapped first and tested later.
template <class T>
auto owned(T* object) {
    return std::unique_ptr<T, void (*)(void*)>(object, library()->g_object_unref);
}

// The one use of the library at a time. The library goes on after damage, and only logs it: that is heard
// here, and not printed.
class Use {
public:
    Use() {
        const auto levels = GLogLevelFlags(G_LOG_LEVEL_MASK | G_LOG_FLAG_RECURSION);
        complained_ = &has_complaint_;
        for (size_t at = 0; at < DOMAINS.size(); ++at)
            handlers_[at] = gsf_.g_log_set_handler(DOMAINS[at], levels, hear, nullptr);
    }
    // The handlers go before complained_ is cleared, and lock_ lets go of turn_ only after this
    // body, when the members are destroyed.
    ~Use() {
        for (size_t at = 0; at < DOMAINS.size(); ++at)
            gsf_.g_log_remove_handler(DOMAINS[at], handlers_[at]);
        complained_ = nullptr;
    }

    bool read(std::string_view bytes, ComElement& root) {
        const auto* data = reinterpret_cast<const guint8*>(bytes.data());
        const auto input = owned(gsf_.gsf_input_memory_new(data, std::ssize(bytes), false));
        const auto file = owned(gsf_.gsf_infile_msole_new(input.get(), nullptr));
        unclaimed_ = bytes.size();
        // has_complaint_ is tested last, since damage may be logged at any point of the walk while
        // the calls themselves seem to succeed.
        return file && read_storage(file.get(), root, 0) && !has_complaint_;
    }

    bool write(const ComElement& root, std::string& bytes) {
        const auto output = owned(gsf_.gsf_output_memory_new());
        const auto file = owned(reinterpret_cast<GsfOutput*>(gsf_.gsf_outfile_msole_new(output.get())));
        if (!write_element(file.get(), root) || has_complaint_)
            return false;
        const guint8* data =
            gsf_.gsf_output_memory_get_bytes(reinterpret_cast<GsfOutputMemory*>(output.get()));
        bytes.assign(reinterpret_cast<const char*>(data), gsf_.gsf_output_size(output.get()));
        return true;
    }

private:
    static constexpr std::array<const char*, 3> DOMAINS = {"libgsf", "libgsf:msole", nullptr};
    static inline constinit std::mutex turn_;
    static inline thread_local bool* complained_ = nullptr;

    // Log handlers serve the whole process, so a message from another thread can arrive here
    // during a Use. On that thread complained_ is null, and the message goes to the default
    // handler instead of spoiling this read or write.
    static void hear(const char* domain, GLogLevelFlags level, const char* message, void*) {
        if (complained_)
            *complained_ = true;
        else
            library()->g_log_default_handler(domain, level, message, nullptr);
    }

    // The root has depth 0. A storage at depth 256 may still hold streams, but a storage inside it
    // refuses the whole file, which bounds the recursion.
    bool read_storage(GsfInfile* storage, ComElement& element, uint32_t depth) {
        static_assert(sizeof element.class_id == 16);
        gsf_.gsf_infile_msole_get_class_id(reinterpret_cast<GsfInfileMSOle*>(storage),
                                           reinterpret_cast<guint8*>(&element.class_id));
        const int count = gsf_.gsf_infile_num_children(storage);
        for (int index = 0; index < count; ++index) {
            const auto child = owned(gsf_.gsf_infile_child_by_index(storage, index));
            const char* bytes = child ? gsf_.gsf_input_name(child.get()) : nullptr;
            const std::u16string name = shr_from_utf8(bytes ? bytes : "");
            const auto member = std::make_shared<ComElement>();
            // A null child or name has become an empty name by now and is refused here, so child
            // can be used below. Names that differ only in case, such as "Data" and "DATA", are
            // equal under ComNameOrder, and the second one fails.
            if (!com_is_element_name(name) || !element.members.emplace(name, member).second)
                return false;
            auto* inner = reinterpret_cast<GsfInfile*>(child.get());
            // libgsf gives a negative count for a stream, while an empty storage gives 0.
            member->is_stream = gsf_.gsf_infile_num_children(inner) < 0;
            if (member->is_stream ? !read_stream(child.get(), member->bytes)
                                  : depth == COM_MOST_NESTING || !read_storage(inner, *member, depth + 1))
                return false;
        }
        return true;
    }

    // Streams that share their sectors could fill all memory.
    bool read_stream(GsfInput* stream, std::string& bytes) {
        const auto size = static_cast<uint64_t>(gsf_.gsf_input_size(stream));
        if (size > unclaimed_)
            return false;
        // All streams together may claim no more bytes than the file has. In a file of 10,000
        // bytes a stream of 6,000 leaves 4,000, so a second one of 6,000 is refused before memory
        // is taken for it.
        unclaimed_ -= size;
        bytes.resize(size);
        return !size || gsf_.gsf_input_read(stream, size, reinterpret_cast<guint8*>(bytes.data()));
    }

    // After a failure the walk goes on, so that each output that was opened is also closed;
    // written carries the failure up.
    bool write_element(GsfOutput* output, const ComElement& element) {
        if (!output)
            return false;
        const auto* data = reinterpret_cast<const guint8*>(element.bytes.data());
        bool written =
            element.is_stream
                ? gsf_.gsf_output_write(output, element.bytes.size(), data)
                : gsf_.gsf_outfile_msole_set_class_id(reinterpret_cast<GsfOutfileMSOle*>(output),
                                                      reinterpret_cast<const guint8*>(&element.class_id));
        for (const auto& [name, member] : element.members) {
            const auto child = owned(gsf_.gsf_outfile_new_child(
                reinterpret_cast<GsfOutfile*>(output), shr_to_utf8(name).c_str(), !member->is_stream));
            written &= write_element(child.get(), *member);
        }
        // Closing stands first so that it runs even when written is false, and it follows the
        // members because they are written into this output.
        return gsf_.gsf_output_close(output) && written;
    }

    const std::scoped_lock<std::mutex> lock_{turn_};
    const Library& gsf_ = *library();
    std::array<guint, DOMAINS.size()> handlers_;
    bool has_complaint_ = false;
    uint64_t unclaimed_ = 0;
};

} // namespace

// Length decides first, so "Z" sorts before "AA". Two names of which neither comes first are one
// key in a storage's map.
bool ComNameOrder::operator()(const std::u16string& a, const std::u16string& b) const {
    if (a.size() != b.size())
        return a.size() < b.size();
    return std::ranges::lexicographical_compare(a, b, {}, shr_upper_unit, shr_upper_unit);
}

bool com_is_element_name(std::u16string_view name) {
    constexpr size_t LONGEST = 31;
    return !name.empty() && name.size() <= LONGEST && name.find_first_of(u"/\\:!") == name.npos &&
           shr_wide_to_bytes(name, SHR_UTF8);
}

int32_t com_compound_read(std::string_view bytes, ComElement* root) {
    if (!bytes.starts_with(COM_COMPOUND_MARK))
        return STG_E_FILEALREADYEXISTS;
    if (!library())
        return CO_E_DLLNOTFOUND;
    // The library recurses once for each member of a storage.
    const size_t stack = (1 << 20) + 4 * bytes.size();
    ComElement tree;
    bool sound = false;
    // A file of 1 MiB gets a stack of 1 + 4 = 5 MiB. Use is made and ended inside the call, so the
    // lock and complained_ belong to the thread that does the reading.
    if (!os_run_with_stack(stack, [&] { sound = Use().read(bytes, tree); }))
        return STG_E_INSUFFICIENTMEMORY;
    // The tree is filled apart from root, so a file that is refused halfway leaves the caller's
    // tree alone.
    if (sound)
        *root = std::move(tree);
    return sound ? S_OK : STG_E_DOCFILECORRUPT;
}

int32_t com_compound_write(const ComElement& root, std::string* bytes) {
    if (!library())
        return CO_E_DLLNOTFOUND;
    return Use().write(root, *bytes) ? S_OK : STG_E_WRITEFAULT;
}
