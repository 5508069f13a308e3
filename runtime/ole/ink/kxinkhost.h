// The hosts of the Ink components. Each lives as long as its control, keeps the component in the control's
// window, and turns what happens there into the control's messages and events.
//
// A host is its component's event sink, so it is held while one of its events runs, even if the script ends
// the control. It knows the descriptor only through the window.
#pragma once

#include "host/descriptors/fnctldata.h"
#include "ink/ink_edit.h"
#include "ink/ink_picture.h"

class KXInkAxContainer : public ComDispatchObject<KXInkAxContainer> {
public:
    // Makes the component unless there is one, and its window in that one.
    bool Create(WsWindow host_window, bool design_mode);
    void Destroy();

    WsWindow window() const { return host_window_; }
    const Counted<CKXInkBase>& control() const { return control_; } // It is null when it couldn't be made.

protected:
    KXInkAxContainer(ComMembers handlers, const InkEventIds& events, const char16_t* property)
        : ComDispatchObject(handlers), events_(events), property_(property) {}

    virtual Counted<CKXInkBase> CreateControl() = 0;
    virtual void PostCreateInitialization() = 0;

    // It sees the messages of the component's window first, and is true for one that shall go no further.
    virtual bool intercept(const WsMessage& message) = 0;

    // What the script has returned, if there is one and it has run.
    std::optional<int16_t> fire(uint32_t slot, std::initializer_list<OBDATA> arguments = {}) const;
    void fire_cancellable(uint32_t slot, std::initializer_list<OBDATA> arguments,
                          const ComVariant& cancel) const;
    void fire_right_button(uint32_t slot, const ComVariant* mouse) const;

    WsWindow host_window_ = 0;
    bool design_mode_ = false;
    Counted<CKXInkBase> control_;

private:
    static intptr_t procedure(WsWindow window, uint32_t number, uintptr_t wparam, intptr_t lparam);
    void unsubclass();

    const InkEventIds& events_;
    const char16_t* const property_; // of the component's window; it leads here
    Counted<IConnectionPoint> point_;
    uint32_t cookie_ = 0;
    WsWindowProc previous_ = nullptr;
};

// The keyboard on the screen. There is no such class unless one is registered.
class IPenInputPanel : public KX_UNKNOWN {
public:
    static constexpr KX_GUID CLASS = {
        0xF744E496, 0x1B5A, 0x489E, {0x81, 0xDC, 0xFB, 0xD7, 0xAC, 0x62, 0x98, 0xA8}};
    static constexpr KX_GUID IID = {
        0xFA7A4083, 0x5747, 0x4040, {0xA1, 0x82, 0x0B, 0x0E, 0x9F, 0xD4, 0xFA, 0xC7}};
    virtual int32_t put_AttachedEditWindow(WsWindow window) = 0;
    virtual int32_t put_AutoShow(bool on) = 0;
};

class KXAxInkEdit final : public KXInkAxContainer {
public:
    KXAxInkEdit();

    Counted<CKXInkEdit> edit() const { return static_cast<CKXInkEdit*>(control_.get()); }
    bool GetModified() const { return modified_; }
    void SetModified(bool modified);

private:
    struct Events;

    Counted<CKXInkBase> CreateControl() override;
    void PostCreateInitialization() override;
    bool intercept(const WsMessage& message) override;

    bool modified_ = false;
    Counted<IPenInputPanel> panel_;
};

class KXAxInkPicture final : public KXInkAxContainer {
public:
    KXAxInkPicture();

    Counted<CKXInkPicture> picture() const { return static_cast<CKXInkPicture*>(control_.get()); }

private:
    struct Events;

    Counted<CKXInkBase> CreateControl() override;
    void PostCreateInitialization() override;
    bool intercept(const WsMessage& message) override;
    void turn_pen(bool to_eraser);

    std::optional<CKXInkPicture::Editing> saved_mode_; // while the eraser end is in use
};

// The class extension of both controls.
struct FN_INK_STATE {
    Counted<KXInkAxContainer> host;
    FN_RESOURCE cursor;

    ~FN_INK_STATE() {
        if (host)
            host->Destroy();
    }
};

// The component of a control of that class, or null.
template <class Component>
Counted<Component> FN_InkComponent(FN_CTLDATA& ctl) {
    const Counted<KXInkAxContainer>& host = ctl.state<FN_INK_STATE>().host;
    return host ? static_cast<Component*>(host->control().get()) : nullptr;
}
