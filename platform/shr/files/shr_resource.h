// Resources: data that a module brings along, found by kind and number.
//
// They are entries of the module's library, named as in "icon/101". The engine's library lies beside it; any
// other module or program has its own at the end of its file. A resource is the bytes of the file that it was
// made from: what they mean is the affair of whoever asks for that kind. Texts are UTF-8.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

struct OsModule;

enum class ShrResourceKind { Text, Bitmap, Icon, Cursor, Menu };
constexpr ShrResourceKind SHR_RESOURCE_KINDS[] = {ShrResourceKind::Text, ShrResourceKind::Bitmap,
                                                  ShrResourceKind::Icon, ShrResourceKind::Cursor,
                                                  ShrResourceKind::Menu};

constexpr uint32_t SHR_APPLICATION_ICON = 1; // the number of an executable's own icon

const char* shr_resource_kind_name(ShrResourceKind kind);

// Nothing when the module has no such resource. Each call reads the file: who asks often keeps the answer.
std::optional<std::string> shr_resource_find(OsModule* module, ShrResourceKind kind, uint32_t number);
// The same for the file of a module, which isn't loaded.
std::optional<std::string> shr_resource_read(const char16_t* path, ShrResourceKind kind, uint32_t number);

// Into an existing library, in place of one of that kind and number.
[[nodiscard]] bool shr_resource_store(const char16_t* library, ShrResourceKind kind, uint32_t number,
                                      std::string_view bytes);
