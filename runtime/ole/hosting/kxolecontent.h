// An object together with the storage in which it lives. A control makes a new one complete before it gives
// up the one that it has.
//
// The storage of an ordinary object is the object's own. That of a custom control has the control's data in
// the stream "KXOCXSTREAM", and again in the storage "KXOCXSTORAGE". Operations answer 0 or a code.
#pragma once

#include "com/com_embedding.h"
#include "ole/hosting/kxolecontrolcodes.h"

// An empty one in memory, and one with all that the source has. They are null without memory.
Counted<IStorage> KXOLE_NewStorage();
Counted<IStorage> KXOLE_CopyOfStorage(IStorage& source);

struct KXOLECONTENT {
    Counted<IStorage> storage;
    Counted<IStorage> control_storage;
    Counted<IOleObject> object;
    bool is_control =
        false; // It has its site from the start; other objects get theirs when they are adopted.

    // A new object gets a storage in memory.
    [[nodiscard]] int32_t Create(const KX_GUID& class_id);
    [[nodiscard]] int32_t CreateControl(const KX_GUID& class_id, IOleClientSite* site);
    [[nodiscard]] int32_t TakeControl(Counted<IOleObject> made, IOleClientSite* site); // It may be null.
    [[nodiscard]] int32_t CreateFromFile(const std::u16string& file);
    // A file that no class claims can't be linked, and becomes a package here too.
    [[nodiscard]] int32_t CreateLink(const ComMoniker& source);
    [[nodiscard]] int32_t CreateFromData(IDataObject* data, bool as_link, IOleClientSite* site);

    [[nodiscard]] int32_t Load(Counted<IStorage> source, IOleClientSite* site);

    // A new storage in memory with the object as it is now. The object's own storage stays as it is.
    [[nodiscard]] int32_t MakeImage(Counted<IStorage>* image) const;
    // Fills `home` with the image, commits it, and has the object live there. It may be the storage that it
    // has.
    [[nodiscard]] bool Settle(IStorage& image, const Counted<IStorage>& home);
    void MoveTo(Counted<IStorage> home); // which has the content already

    // Closes the object without saving, and lets go of all.
    void Discard();

    bool IsLink() const { return static_cast<bool>(com_query<IOleLink>(object.get())); }
    IStorage* OwnStorage() const { return is_control ? control_storage.get() : storage.get(); }
    KX_GUID ClassId() const; // IID_NULL when it has none
    uint32_t Status() const; // OLEMISC_...

private:
    int32_t load_control(IOleClientSite* site);
    int32_t save_control(IStorage& image) const;
    bool open_control_storage();
};
