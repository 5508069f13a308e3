// What the manager's connections and listeners are both built from.
#pragma once

#include "distrib/manager/smidriver.h"
#include "numbers/texts.h"
#include "shr/services/shr_process.h"

// The way back from a handler, which a driver holds, to an object that the driver must not keep alive.
template <class Object>
class SMI_BACK_POINTER {
public:
    // Takes no reference, so whoever gives out this pointer must make sure that cut() comes before
    // the object's memory goes.
    explicit SMI_BACK_POINTER(Object& object) : object_(&object) {}

    // An object whose last reference has gone may still be in its destructor. The lock makes cut()
    // wait there, so tryHold still has a count to look at, and refuses it. The caller then gets
    // null, as it does after cut().
    Counted<Object> hold() {
        const std::lock_guard guard(lock_);
        return Counted<Object>::tryHold(object_);
    }
    void cut() { // at the latest in the object's destructor
        const std::lock_guard guard(lock_);
        object_ = nullptr;
    }

private:
    std::mutex lock_;
    Object* object_;
};

// Holds those of a list that are not on their way out. The caller has the list's lock.
template <class Object>
std::vector<Counted<Object>> smi_hold_all(const std::vector<Object*>& list) {
    // The list counts nothing, so it may still contain an object whose count is down to zero and
    // whose destructor has yet to take it out. tryHold passes over such an object instead of
    // reviving it.
    std::vector<Counted<Object>> held;
    for (Object* object : list) {
        if (Counted<Object> alive = Counted<Object>::tryHold(object))
            held.push_back(std::move(alive));
    }
    return held;
}

// The three properties that say where to connect or to listen.
struct SMI_ADDRESS {
    explicit SMI_ADDRESS(SMI_ICONTEXT& context);

    SMI_CONNECT_INFO info() const; // points into this
    void journal(SMI_ICOMMON& owner, uint32_t message, const char16_t* outcome, int32_t result) const;

    // Fixed at construction, so that the pointers from info() stay good and the journal lines
    // before and after a call show the same address.
    const std::optional<std::u16string> driver, location, application;
};

SMI_ERROR smi_driver_error(SMI_IDRIVER_OBJECT& driver, uint32_t kind, SMI_ARGUMENTS arguments);

template <class Interface>
class SMI_COMMON : public KX_COUNTED<Interface> {
    using Base = KX_COUNTED<Interface>;

public:
    uint32_t AddRef() final {
        const uint32_t count = Base::AddRef();
        journalCount(texts::journal_add_ref, count);
        return count;
    }
    bool tryAddRef() {
        if (!Base::tryAddRef())
            return false;
        // The count is read anew here, so it may already contain what other threads have done
        // since.
        journalCount(texts::journal_add_ref, Base::referenceCount());
        return true;
    }
    uint32_t Release() final {
        // Journalled first, since Base::Release may destroy this object with its journal and id.
        // At a count of 3 the line shows 2.
        journalCount(texts::journal_release, Base::referenceCount() - 1);
        return Base::Release();
    }

    // Needs no lock: journals_ keeps each journal that was ever used, so the reference stays good
    // as long as this object.
    SMI_JOURNAL& getJournal() final { return *journal_; }
    SMI_STATISTICS& getStatistics() final { return statistics_; }
    uint32_t getId() final { return id_; }
    void lock() final { lock_.lock(); }
    void unlock() final { lock_.unlock(); }

    std::optional<std::u16string> getProperty(const char16_t* name) final {
        return properties_->getProperty(name);
    }
    int32_t getPropertyLong(const char16_t* name, int32_t absent) final {
        return properties_->getPropertyLong(name, absent);
    }
    void putProperty(const char16_t* name, const char16_t* value) final {
        properties_->putProperty(name, value);
    }
    void setProperty(const char16_t* name, const char16_t* value) final {
        properties_->setProperty(name, value);
    }

    SMI_ERROR& getError() final { return *error_; }
    int32_t setError(int32_t code, SMI_ARGUMENTS arguments) final {
        SMI_ERROR error;
        error.setError(code, arguments);
        return record(error, error_message_);
    }
    // A kind below SMI_DRIVER_NUMBERS is journalled as the number, whatever the sign of the code.
    // Other kinds go the way of setError, where the code is the number and only a negative one is
    // journalled. Either way the recorded code is returned.
    int32_t reportDriverError(SMI_IDRIVER_OBJECT& driver, uint32_t kind, SMI_ARGUMENTS arguments) final {
        const SMI_ERROR error = smi_driver_error(driver, kind, arguments);
        if (kind >= SMI_DRIVER_NUMBERS)
            return record(error, error_message_);
        *error_ = error;
        journalError(texts::journal_connection_error, error, kind);
        return error.getErrorCode();
    }

    IOB_ConnectionContext* getContext() final {
        const std::lock_guard guard(lock_);
        return context_;
    }
    void setContext(IOB_ConnectionContext* context) final {
        const std::lock_guard guard(lock_);
        context_ = context;
    }

protected:
    SMI_COMMON(const char16_t* class_name, uint32_t error_message)
        : class_name_(class_name), error_message_(error_message) {
        // There is a journal from the start, so getJournal() never meets a null pointer.
        useJournal(*new SMI_JOURNAL);
    }

    void useJournal(SMI_JOURNAL& journal) {
        const std::lock_guard guard(lock_);
        // Counted before it is published, since readers take journal_ without the lock.
        journals_.emplace_back(&journal);
        journal_ = &journal;
    }

    // Writes a line of the category "SmiCalls", whose first argument is this object.
    template <class... Values>
    void journalCall(uint32_t message, Values... values) {
        getJournal().printMessage(SMI_JOURNAL_CALLS, message, id_, values...);
    }

    // Overwrites the error in place, so that all who share the object behind error_ see it. A code
    // of zero or above is stored and returned without a journal line.
    int32_t record(const SMI_ERROR& error, uint32_t message) {
        *error_ = error;
        const int32_t code = error.getErrorCode();
        if (code < 0)
            journalError(message, error, code);
        return code;
    }

    // Recursive, because a method that has it may call another that takes it, as connectionLost()
    // does with takeLink().
    std::recursive_mutex lock_;
    std::shared_ptr<SMI_PROPERTY> properties_ = std::make_shared<SMI_PROPERTY>();
    std::shared_ptr<SMI_ERROR> error_ = std::make_shared<SMI_ERROR>();

private:
    void journalCount(uint32_t message, uint32_t count) {
        getJournal().printMessage(SMI_JOURNAL_REF_COUNT, message, class_name_, id_, count);
    }
    void journalError(uint32_t message, const SMI_ERROR& error, ShrValue number) {
        getJournal().printMessage(SMI_JOURNAL_ANY, message, id_, error.getErrorText().c_str(), number);
    }

    // Only the pointer is kept, so the text must outlive the object, as a literal does.
    const char16_t* const class_name_;
    const uint32_t error_message_;
    const uint32_t id_ = shr_next_unique_id();
    SMI_STATISTICS statistics_;
    IOB_ConnectionContext* context_ = nullptr;
    std::atomic<SMI_JOURNAL*> journal_;
    // A thread may still be writing to an earlier one.
    std::vector<Counted<SMI_JOURNAL>> journals_;
};
