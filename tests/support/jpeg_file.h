// The smallest photographs.
#pragma once

#include <cstdint>
#include <string>

constexpr char CAMERA_LAY = 1;
constexpr char CAMERA_STOOD = 6;

// A row of grey pixels, with the smallest tables that can describe them, and perhaps a camera's own notes.
inline std::string jpeg_file(char width = 1, char orientation = 0) {
    using namespace std::string_literals;
    const std::string one_code = "\1"s + std::string(16, '\0');
    const std::string notes = "\xFF\xE1\0\x22"
                              "Exif\0\0II*\0\x08\0\0\0\1\0\x12\1\3\0\1\0\0\0"s +
                              orientation + std::string(7, '\0');
    return "\xFF\xD8"s + (orientation ? notes : "") + "\xFF\xDB\0\x43\0"s + std::string(64, '\1') +
           "\xFF\xC0\0\x0B\x08\0\1\0"s + width + "\1\1\x11\0"s + "\xFF\xC4\0\x14\0"s + one_code +
           "\xFF\xC4\0\x14\x10"s + one_code + "\xFF\xDA\0\x08\1\1\0\0\x3F\0\x3F\xFF\xD9"s;
}

// One that claims so many pixels. The decoder makes grey ones for all that are missing.
inline std::string large_jpeg_file(uint16_t width, uint16_t height) {
    constexpr size_t SIZE = 5; // in its block: the height, and then the width
    const char size[] = {static_cast<char>(height >> 8), static_cast<char>(height),
                         static_cast<char>(width >> 8), static_cast<char>(width)};
    std::string file = jpeg_file();
    return file.replace(file.find("\xFF\xC0") + SIZE, std::size(size), size, std::size(size));
}
