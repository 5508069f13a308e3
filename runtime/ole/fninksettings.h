// The components that Ink edits and Ink pictures host, as their fields reach them.
#pragma once

#include "host/descriptors/fnctldata.h"

class CKXInkBase {
public:
    virtual ~CKXInkBase() = default;

    virtual WsWindow get_hWnd() = 0;
    virtual void put_BackColor(WsColor color) = 0;
    virtual void put_Enabled(bool on) = 0;
    virtual void LoadCursorW(const std::u16string& name) = 0;

    virtual void put_IgnorePressure(bool on) = 0;
    virtual void put_InkAntiAliased(bool on) = 0;
    virtual void put_InkColor(FN_COLOR color) = 0;
    virtual void put_InkHeight(int32_t height) = 0;
    virtual void put_InkWidth(int32_t width) = 0;
    virtual void put_InkTransparency(int32_t transparency) = 0;
    virtual void put_PenTip(enums::inkpentip tip) = 0;
};

class CKXInkEdit : public CKXInkBase {
public:
    enum class Alignment { Left, Right, Center };
    static constexpr uint32_t BAR_ACROSS = 1;
    static constexpr uint32_t BAR_DOWN = 2;

    virtual Alignment get_SelAlignment() = 0;
    virtual void put_TextAlignment(Alignment alignment) = 0;
    virtual void put_Text(const std::u16string& text) = 0;
    virtual void put_TextColor(WsColor color) = 0;
    virtual void put_Locked(bool on) = 0;
    virtual void put_MaxLength(int32_t length) = 0;
    virtual void put_ScrollBars(uint32_t bars) = 0;
    virtual void put_RTL(bool on) = 0;

    virtual void put_FontName(std::u16string_view face) = 0;
    virtual void put_FontPointSize(int32_t points) = 0;
    virtual void put_FontBold(bool on) = 0;
    virtual void put_FontItalic(bool on) = 0;
    virtual void put_FontUnderLine(bool on) = 0;

    virtual void put_Factoid(const std::u16string& factoid) = 0;
    virtual void put_InkMode(enums::inkmode mode) = 0;
    virtual void put_InkInsertMode(bool as_ink) = 0;
    virtual void put_RecognitionTimeout(int32_t ms) = 0;
    virtual void put_UseMouseForInput(bool on) = 0;
};

class CKXInkPicture : public CKXInkBase {
public:
    virtual void put_AutoErase(bool on) = 0;
    virtual void put_CollectionMode(enums::inkcollectionmode mode) = 0;
    virtual void put_DynamicRendering(bool on) = 0;
    virtual void put_EditingMode(enums::inkpiceditmode mode) = 0;
    virtual void put_EraserMode(int32_t mode) = 0;
    virtual void put_EraserWidth(int32_t width) = 0;
    virtual void put_SupportHighContrastInk(bool on) = 0;
    virtual void put_InkEnabled(bool on) = 0;
    virtual void put_MarginX(int32_t margin) = 0;
    virtual void put_MarginY(int32_t margin) = 0;
    virtual void LoadPicture(const std::u16string& file) = 0;
    virtual void put_SizeMode(enums::displaysizemode mode) = 0;
};

// It is the descriptor's, and of the class that goes with the control's. Null until the set-up has made it.
CKXInkBase* FN_InkHostOf(FN_CTLDATA& ctl);
