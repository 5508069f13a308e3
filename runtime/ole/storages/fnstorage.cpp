// The functions of OLEStorage and OLEStream.
#include "core/context/objapi.h"
#include "engine/calls/fncall.h"
#include "numbers/fields.h"
#include "ole/storages/kxroistg.h"

namespace {

constexpr int16_t NO_OBJECT = -99;

// Another session's object belongs to its thread, so a proxy has none.
template <class Object>
Object* object_in(COB_THIS* ctx, OB_OBJECT* instance, uint32_t field) {
    return instance && instance->is_local
               ? reinterpret_cast<Object*>(ob_get_longptr_field(ctx, instance, field))
               : nullptr;
}

// The category of what the entry answers for the function's own storage or stream.
template <class Object, class... Parameters, class... Arguments>
int16_t call(COB_THIS* ctx, int32_t (*entry)(Object*, Parameters...), const Arguments&... arguments) {
    // The one field number below serves storages and streams alike, which works only while both
    // fields have the same number.
    static_assert(fields::omstorage::storage == fields::omstream::stream);
    Object* object = object_in<Object>(ctx, ctx->curr_instance, fields::omstorage::storage);
    return object ? KXROI_CategoryOf(entry(object, arguments...)) : NO_OBJECT;
}

template <class Object>
uint32_t create(COB_THIS* ctx, int32_t (*entry)(Object**)) {
    Object* made;
    entry(&made);
    // The address travels as a number; object_in turns the number in an instance's field back into
    // a pointer.
    return fn_return(ctx, FnLongPtr(reinterpret_cast<intptr_t>(made)));
}

template <class Object>
uint32_t destroy(COB_THIS* ctx, int32_t (*entry)(Object*), uint32_t field) {
    return fn_call(ctx, [=](FnThis self) {
        Object* object = object_in<Object>(ctx, self.instance, field);
        // The field is emptied before the object goes, so that code which runs during the
        // destruction finds none through the instance.
        ob_set_longptr_field(ctx, self.instance, field, 0);
        entry(object);
    });
}

uint32_t tell_name(COB_THIS* ctx, const auto* object) {
    return object ? fn_return(ctx, FnText(object->GetName())) : 0;
}

// A parent that is named but isn't there mustn't be taken for none, which would mean a file.
struct Parent {
    // An omitted argument gives no storage and isn't missing, so a file is meant. An instance with
    // a storage gives that one. An instance that is null or has no storage is missing, so a null
    // passed on purpose is refused.
    Parent(COB_THIS* ctx, std::optional<OB_OBJECT*> given)
        : storage(FN_OleStorageOfInstance(ctx, given.value_or(nullptr))), is_missing(given && !storage) {}

    KXROISTORAGE* storage;
    bool is_missing;
};

// The code for a missing parent differs by function: -2 here, -3 in save_as and -4 in open_stream,
// so the constants can't be shared.
int16_t open_storage(COB_THIS* ctx, FnText name, std::optional<KXROI_ACCESS> access,
                     std::optional<KXROI_SHARING> sharing, std::optional<OB_OBJECT*> container) {
    constexpr int16_t PARENT_NOT_OPEN = -2, NOT_OPENED = -3;
    const Parent parent(ctx, container);
    if (parent.is_missing)
        return PARENT_NOT_OPEN;
    const KXROI_STORAGE_OPEN request = {std::u16string(name), access.value_or(KXROI_ACCESS::Default),
                                        sharing.value_or(KXROI_SHARING::Default), parent.storage};
    // A file comes into being under the same condition as in open_file of kxolestorage.cpp: there
    // is no parent, the access can write, and the name isn't found. Default access counts as
    // writing. The two must stay in step, else the question below would miss a new file.
    const bool makes_file = !parent.storage && request.access != KXROI_ACCESS::ReadOnly &&
                            com_is_storage(request.name.c_str()) == STG_E_FILENOTFOUND;
    // The question is asked only when a file would be made, not when an existing one is opened.
    if (makes_file && fn_is_forbidden(ctx, u"Open"))
        return NOT_OPENED;
    return call(ctx, KXROI_StorageOpen, request);
}

int16_t save_as(COB_THIS* ctx, FnText name, std::optional<OB_OBJECT*> container) {
    constexpr int16_t PARENT_NOT_OPEN = -3;
    const Parent parent(ctx, container);
    // With a missing parent the request would seem to name a file, so it mustn't reach the entry.
    const KXROI_STORAGE_SAVE_AS request = {std::u16string(name), parent.storage};
    return parent.is_missing ? PARENT_NOT_OPEN : call(ctx, KXROI_StorageSaveAs, request);
}

int16_t open_stream(COB_THIS* ctx, FnThis self, OB_OBJECT* container, FnText name,
                    std::optional<KXROI_ACCESS> access, std::optional<KXROI_SHARING> sharing) {
    constexpr int16_t PARENT_NOT_OPEN = -4;
    const KXROI_STREAM_OPEN request = {FN_OleStorageOfInstance(ctx, container), std::u16string(name),
                                       access.value_or(KXROI_ACCESS::Default),
                                       sharing.value_or(KXROI_SHARING::Default)};
    const KXROISTREAM* own = FN_OleStreamOfInstance(ctx, self.instance);
    // A missing parent is told only for a stream that could be opened now. For a stream that is
    // open already, or an instance that has none, call gives the answer instead. A null container
    // isn't caught here and goes on as a request without a storage.
    if (container && !request.storage && own && !own->IsOpen())
        return PARENT_NOT_OPEN;
    const int16_t result = call(ctx, KXROI_StreamOpen, request);
    // The instance refers to its container from a successful opening on; fnCloseStm takes the
    // reference away again.
    if (!result)
        ob_set_obinst_field(ctx, self.instance, fields::omstream::parentstorage, container);
    return result;
}

// The count is in bytes. Text is read in whole characters, and at least one.
int16_t read_stream(COB_THIS* ctx, FnRef variable, std::optional<int32_t> count) {
    // The int16_t result also carries the count, and this is the largest even number that fits in
    // it.
    constexpr uint32_t MOST_BYTES = 32766;
    constexpr int16_t FAILED = -1, END_OF_STREAM = -100;
    const bool is_blob = variable.value().type() == OB_BINARY;
    // A negative count becomes a huge unsigned number and is cut down: -1 asks for 32766 bytes.
    uint32_t size = std::min<uint32_t>(count.value_or(MOST_BYTES), MOST_BYTES);
    // For text, 5 becomes 4, while 1 becomes 2, as 0 would read no character.
    if (!is_blob && size % 2)
        size = std::max(size - 1, 2u);

    // The extra character ends the text with a zero, and makes room for the odd count of a blob: 5
    // bytes need 3 characters.
    std::u16string buffer(size / 2 + 1, u'\0');
    KXROI_TRANSFER transfer = {size, buffer.data()};
    // Failures other than a missing object all become -1, so they can't be mistaken for the end of
    // the stream.
    if (const int16_t result = call(ctx, KXROI_StreamRead, &transfer))
        return result == NO_OBJECT ? result : FAILED;
    if (!transfer.done)
        return END_OF_STREAM;
    const bool is_stored = is_blob ? variable.set(FnBytes(static_cast<char*>(transfer.bytes), transfer.done))
                                   : variable.set(buffer.c_str());
    // The count is in bytes for text too: 10 characters give 20.
    return is_stored ? static_cast<int16_t>(transfer.done) : FAILED;
}

int32_t write_stream(COB_THIS* ctx, FnValue data) {
    const FnText text = data.as<FnText>();
    // The bytes may point into text, which must therefore live as long as they do. No closing zero
    // is written, so "abc" makes 6 bytes.
    const FnBytes bytes = data.type() == OB_BINARY ? data.as<FnBytes>()
                                                   : FnBytes(reinterpret_cast<const char*>(text.data()),
                                                             text.size() * sizeof text[0]);
    KXROI_TRANSFER transfer = {static_cast<uint32_t>(bytes.size()), const_cast<char*>(bytes.data())};
    const int16_t result = call(ctx, KXROI_StreamWrite, &transfer);
    // The wider result has room for more than the 32766 bytes that one read can give.
    return result ? result : static_cast<int32_t>(transfer.done);
}

} // namespace

// --- Storages ----------------------------------------------------------------------------------------------

KXROISTORAGE* FN_OleStorageOfInstance(COB_THIS* ctx, OB_OBJECT* instance) {
    return object_in<KXROISTORAGE>(ctx, instance, fields::omstorage::storage);
}

uint32_t fnstgCreate(COB_THIS* ctx, uint32_t) {
    return create(ctx, KXROI_StorageCreate);
}

uint32_t fnstgDestroy(COB_THIS* ctx, uint32_t) {
    return destroy(ctx, KXROI_StorageDestroy, fields::omstorage::storage);
}

uint32_t KXROI_StoragesysGetDocName(COB_THIS* ctx, uint32_t) {
    return tell_name(ctx, FN_OleStorageOfInstance(ctx, ctx->curr_instance));
}

uint32_t fnOpenStg(COB_THIS* ctx, uint32_t) {
    return fn_call(ctx, open_storage);
}

uint32_t fnCloseStg(COB_THIS* ctx, uint32_t) {
    return fn_return(ctx, call(ctx, KXROI_StorageClose));
}

uint32_t fnSTGSave(COB_THIS* ctx, uint32_t) {
    return fn_return(ctx, call(ctx, KXROI_StorageSave));
}

uint32_t fnSTGSaveAs(COB_THIS* ctx, uint32_t) {
    return fn_call_outside(ctx, u"SaveAs", save_as);
}

uint32_t fnSTGClear(COB_THIS* ctx, uint32_t) {
    return fn_return(ctx, call(ctx, KXROI_StorageClear));
}

uint32_t fnMemberExists(COB_THIS* ctx, uint32_t) {
    return fn_call(ctx, [=](const char16_t* name, FnRef variable) {
        bool exists = false;
        const int16_t result = call(ctx, KXROI_StorageMemberExists, name, &exists);
        // After a failure the caller's variable keeps its value.
        if (!result)
            variable.set(exists);
        return result;
    });
}

uint32_t fnMemberDelete(COB_THIS* ctx, uint32_t) {
    return fn_call(ctx, [=](const char16_t* name) { return call(ctx, KXROI_StorageMemberDelete, name); });
}

uint32_t fnMemberRename(COB_THIS* ctx, uint32_t) {
    return fn_call(ctx, [=](const char16_t* name, const char16_t* new_name) {
        return call(ctx, KXROI_StorageMemberRename, name, new_name);
    });
}

// --- Streams -----------------------------------------------------------------------------------------------

KXROISTREAM* FN_OleStreamOfInstance(COB_THIS* ctx, OB_OBJECT* instance) {
    return object_in<KXROISTREAM>(ctx, instance, fields::omstream::stream);
}

uint32_t fnstmCreate(COB_THIS* ctx, uint32_t) {
    return create(ctx, KXROI_StreamCreate);
}

uint32_t fnstmDestroy(COB_THIS* ctx, uint32_t) {
    return destroy(ctx, KXROI_StreamDestroy, fields::omstream::stream);
}

uint32_t KXROI_StreamsysGetName(COB_THIS* ctx, uint32_t) {
    return tell_name(ctx, FN_OleStreamOfInstance(ctx, ctx->curr_instance));
}

uint32_t fnOpenStm(COB_THIS* ctx, uint32_t) {
    return fn_call(ctx, open_stream);
}

uint32_t fnCloseStm(COB_THIS* ctx, uint32_t) {
    return fn_call(ctx, [=](FnThis self) {
        const int16_t result = call(ctx, KXROI_StreamClose);
        // The container is let go only when the stream has really closed; a failure leaves the
        // reference in place.
        if (!result)
            ob_set_obinst_field(ctx, self.instance, fields::omstream::parentstorage, nullptr);
        return result;
    });
}

uint32_t fnLength(COB_THIS* ctx, uint32_t) {
    return fn_call(ctx, [=](FnRef variable) {
        uint32_t length = 0;
        const int16_t result = call(ctx, KXROI_StreamLength, &length);
        if (!result)
            variable.set(static_cast<int32_t>(length));
        return result;
    });
}

uint32_t fnSeek(COB_THIS* ctx, uint32_t) {
    return fn_call(ctx, [=](int32_t offset, std::optional<KXROI_ORIGIN> origin) {
        // Without an origin the offset counts from the start.
        return call(ctx, KXROI_StreamSeek, offset, origin.value_or(KXROI_ORIGIN::Start));
    });
}

uint32_t fnRead(COB_THIS* ctx, uint32_t) {
    return fn_call(ctx, read_stream);
}

uint32_t fnWrite(COB_THIS* ctx, uint32_t) {
    return fn_call(ctx, write_stream);
}
