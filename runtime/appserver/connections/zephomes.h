// Instances of components, and their homes, found through a session that is open. Nobody holds the proxies
// yet.
#pragma once

#include "appserver/connections/zepsession.h"

// Has the component's factory make an instance. The other two names are those of `createProxy`.
[[nodiscard]] int32_t zep_create_instance(ZEP_RemoteSession& remote, const std::u16string& full_name,
                                          const std::u16string& name, const std::u16string& declared,
                                          OB_OBJECT** out);

// It is nil when the server doesn't have the name, or can't be asked.
CORBA_Object zep_look_up(ZEP_RemoteSession& remote, const std::u16string& full_name);

// Tries the interfaces that the names suggest, or the one of the type name ("a.b.CartHome") if there is one.
std::optional<CORBA_Object> obZepNarrowToHome(const std::u16string& class_name,
                                              const std::u16string& full_name, const CORBA_Object& found,
                                              const std::optional<std::u16string>& type_name);

// The class "tools::cart" stands for the component "cart", and "tools::carthome" for its home.
std::u16string zep_component_of_class(const std::u16string& class_name);
std::u16string zep_component_of_home(const std::u16string& class_name);

// A component that runs in the server acts as the user who has called it.
[[nodiscard]] int32_t obZepInServerCreateInstance(OB_LOCAL_SESSION& session, const std::u16string& component,
                                                  const std::u16string& class_name, OB_OBJECT** out);
[[nodiscard]] int32_t obZepInServerLookup(OB_LOCAL_SESSION& session, const std::u16string& class_name,
                                          const std::u16string& component,
                                          const std::optional<std::u16string>& type_name, OB_OBJECT** out);
