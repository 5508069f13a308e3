// The dialogs that an OLE control shows about its object. None opens in a server, where nobody could close
// it.
#pragma once

#include "com/com_embedding.h"

struct KXOLE_OBJECTDESCRIPTOR;

struct KXOLE_PASTECHOICE {
    bool can_embed;
    bool can_link;
    bool as_link = false; // The user chooses these two.
    bool as_icon = false;
};
bool KXOLE_PasteSpecialDialog(WsWindow owner, const KXOLE_OBJECTDESCRIPTOR& offered,
                              KXOLE_PASTECHOICE* choice);

// The user can update the link, open its source, give it another, and choose how it is updated.
void KXOLE_LinksDialog(WsWindow owner, const Counted<IOleObject>& link);

// It makes the pages of those classes for the object. The result is negative when there is none to show.
int32_t KXOLE_PropertyPagesDialog(WsWindow owner, const Counted<IOleObject>& object,
                                  std::span<const KX_GUID> classes, uint32_t locale);
