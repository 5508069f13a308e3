#include "com/com_thread.h"
#include "com/com_transfer.h"
#include "shr/text/shr_encoding.h"
#include "ws/ws_clipboard.h"

#include <mutex>

namespace {

constexpr ComFormat TEXT_FORMAT = {CF_UNICODETEXT};

// --- Rendered data -----------------------------------------------------------------------------------------

int32_t stream_bytes(IStream& stream, std::string& bytes) {
    ComStat stat;
    if (stream.Stat(&stat) < 0 || stream.Seek(0, STREAM_SEEK_SET, nullptr) < 0)
        return E_FAIL;
    bytes.resize(static_cast<uint32_t>(stat.size));
    return stream.Read(bytes.data(), static_cast<uint32_t>(bytes.size()), nullptr);
}

// `format` gets the medium in which the bytes came.
std::optional<std::string> render(IDataObject& object, ComFormat& format) {
    ComMedium medium;
    if (com_guarded([&] { return object.GetData(format, &medium); }) < 0)
        return std::nullopt;
    std::string bytes;
    int32_t result = medium.kind == TYMED_NULL ? E_FAIL : S_OK;
    if (medium.kind == TYMED_ISTORAGE)
        result = com_storage_to_bytes(medium.storage, &bytes);
    else if (medium.kind == TYMED_ISTREAM)
        result = stream_bytes(*medium.stream, bytes);
    else if (result >= 0)
        bytes = com_block_bytes(medium.block);
    format.medium = medium.kind;
    com_medium_release(&medium);
    return result >= 0 ? std::optional(bytes) : std::nullopt;
}

// It doesn't change once it is filled, so any thread may use it.
class RenderedData final : public ComDataSource {
public:
    void add(const ComFormat& format, std::string bytes) {
        formats_.push_back(format);
        contents_.push_back(std::move(bytes));
    }

    int32_t GetData(const ComFormat& format, ComMedium* out) override {
        *out = {};
        const std::optional<size_t> position = position_of(format);
        if (!position)
            return DV_E_FORMATETC;
        const uint32_t kind = formats_[*position].medium;
        const std::string& bytes = contents_[*position];
        Counted<IStorage> storage;
        if (kind == TYMED_ISTREAM)
            return give_stream(bytes, out);
        if (kind == TYMED_ISTORAGE && com_storage_from_bytes(bytes, &storage) >= 0)
            *out = {.kind = kind, .storage = storage.detach()};
        else if (ComBlock* block = kind == TYMED_ISTORAGE ? nullptr : com_block_copy(bytes))
            *out = {.kind = kind, .block = block};
        return out->kind == kind ? S_OK : E_OUTOFMEMORY;
    }

private:
    // The stream lives in a storage of its own, which the medium keeps.
    static int32_t give_stream(const std::string& bytes, ComMedium* out) {
        Counted<IStorage> storage;
        Counted<IStream> stream;
        if (com_storage_open(nullptr, COM_NEW_STORAGE, &storage) < 0 ||
            storage->CreateStream(u"data", COM_NEW_STORAGE, stream.receive()) < 0 ||
            stream->Write(bytes.data(), static_cast<uint32_t>(bytes.size()), nullptr) < 0)
            return E_OUTOFMEMORY;
        stream->Seek(0, STREAM_SEEK_SET, nullptr);
        *out = {.kind = TYMED_ISTREAM, .stream = stream.detach(), .owner = storage.detach()};
        return S_OK;
    }

    std::vector<std::string> contents_;
};

Counted<IDataObject> render_all(IDataObject& object) {
    const Counted<RenderedData> data = new RenderedData;
    Counted<IEnumFORMATETC> formats;
    IEnumFORMATETC** out = formats.receive();
    if (com_guarded([&] { return object.EnumFormatEtc(DATADIR_GET, out); }) < 0 || !formats)
        return data.get();
    for (ComFormat format; com_guarded([&] { return formats->Next(1, &format, nullptr); }) == S_OK;) {
        if (std::optional<std::string> bytes = render(object, format))
            data->add(format, std::move(*bytes));
    }
    return data.get();
}

// --- The clipboard -----------------------------------------------------------------------------------------

// A live object is held by its own thread, so that no other one ever calls it. `serial` tells the thread
// whether it is still the clipboard's.
struct Clipboard {
    std::mutex lock;
    uint64_t serial = 0;
    std::u16string text; // The object is out of date when the desktop has another.
    Counted<IDataObject> rendered;
};

Clipboard& clipboard() {
    static Clipboard& the_clipboard = *new Clipboard; // Threads may outlive the process's statics.
    return the_clipboard;
}

bool is_current(uint64_t serial, const std::u16string& text) {
    const std::scoped_lock lock(clipboard().lock);
    return clipboard().serial == serial && clipboard().text == text;
}

} // namespace

int32_t com_clipboard_set(IDataObject* object) {
    ComThread& thread = com_thread();
    const Counted<KX_UNKNOWN> previous = std::exchange(thread.on_clipboard, object);
    ComFormat format = TEXT_FORMAT;
    const std::optional<std::string> bytes = object ? render(*object, format) : std::nullopt;
    const std::u16string text = ShrEncoding(ShrEncoding::UTF16LE).decode(bytes.value_or("")).c_str();
    ws_set_clipboard_text(text);
    std::u16string as_kept = ws_clipboard_text();

    const std::scoped_lock lock(clipboard().lock);
    thread.clipboard_serial = ++clipboard().serial;
    clipboard().text = std::move(as_kept);
    clipboard().rendered = nullptr;
    return S_OK;
}

Counted<IDataObject> com_clipboard_get() {
    ComThread& thread = com_thread();
    const std::u16string text = ws_clipboard_text();
    if (!is_current(thread.clipboard_serial, text))
        thread.on_clipboard = nullptr;
    if (thread.on_clipboard)
        return static_cast<IDataObject*>(thread.on_clipboard.get());

    const std::scoped_lock lock(clipboard().lock);
    if (clipboard().rendered && clipboard().text == text)
        return clipboard().rendered;
    const Counted<RenderedData> data = new RenderedData;
    if (!text.empty())
        data->add(TEXT_FORMAT, ShrEncoding(ShrEncoding::UTF16LE).encode(text + u'\0'));
    return data.get();
}

void com_clipboard_flush() {
    ComThread& thread = com_thread();
    const Counted<KX_UNKNOWN> object = std::move(thread.on_clipboard);
    if (!object)
        return;
    const Counted<IDataObject> rendered = render_all(static_cast<IDataObject&>(*object));
    const std::scoped_lock lock(clipboard().lock);
    if (clipboard().serial == thread.clipboard_serial)
        clipboard().rendered = rendered;
}
