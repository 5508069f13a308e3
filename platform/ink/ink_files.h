// What ink and pictures are saved as.
//
// Ink is the mark "KXINK1", a byte that tells whether it is packed, and a count of strokes. Each stroke has
// its colour, width, height, transparency, tip and smoothness, and a count of points. Counts and colours take
// four bytes and the lowest comes first. A point is two numbers of two bytes; when packed it is one byte for
// each of its steps from the point before, or else the byte 0x80 and the two numbers.
#pragma once

#include "ink/ink_strokes.h"

// The GIF file shows the ink, and holds it in a comment.
enum class InkFormat { Serialized, SerializedBase64, Gif, GifBase64 };
enum class InkCompression { Default, Maximum, None }; // `Default` is `Maximum`.

std::string ink_save(const InkStrokes& strokes, InkFormat format, InkCompression compression);
std::optional<InkStrokes> ink_load(std::string_view bytes); // in any of the formats

// The number 0 gives a BMP file, 2 a GIF file, and all others a PNG file. An empty picture gives no bytes.
std::string ink_picture_file(const WsSurface& picture, int32_t format);
