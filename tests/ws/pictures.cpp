// Picture files are outside data: each kind is read whole, cut short at every byte, and damaged.
#include "support/jpeg_file.h"
#include "ws/draw/ws_icon.h"
#include "ws/draw/ws_picture.h"

#include <gtest/gtest.h>

using namespace std::string_literals;

namespace {

// Builds tiny picture files byte by byte and checks what the loader makes of them. The helpers put
// headers and pixel data together, samples gathers one whole file of each kind with the colour its
// first pixel must have, and load hands over the bytes for decoding. The tests then cut and damage
// those samples, and use larger files to check frames, turning, reduced loading and refusal.
// ws_picture_outline is checked beside the loader, since it tells a size without decoding pixels.
constexpr WsColor RED = ws_rgb(255, 0, 0);

// The lowest byte goes first, as bitmap and icon files want it: 40 becomes 40, 0, 0, 0.
std::string words(std::initializer_list<uint32_t> values) {
    std::string bytes;
    for (const uint32_t value : values) {
        for (const int shift : {0, 8, 16, 24})
            bytes += static_cast<char>(value >> shift);
    }
    return bytes;
}

std::string bitmap_header(uint32_t width, uint32_t height, uint32_t bits, uint32_t compression = 0,
                          uint32_t colors = 0) {
    return words({40, width, height, bits << 16 | 1, compression, 0, 0, 0, colors, 0});
}

std::string bitmap_file(const std::string& head, const std::string& rows) {
    // The rows start after these 14 bytes and the head, palette included: at 54 for a bare header
    // of 40.
    return "BM" + words({0, 0, static_cast<uint32_t>(14 + head.size())}) + head + rows;
}

std::string icon_file(char kind, const std::string& image) {
    // The s suffix keeps the zero bytes inside the literals. The image starts at 22, after a file
    // header of 6 bytes and one entry of 16.
    return "\0\0"s + kind + "\0\1\0\1\1\0\0"s + words({0, static_cast<uint32_t>(image.size()), 22}) + image;
}

std::string gif_frame(char codes) {
    return "\x21\xF9\4\0\x14\0\0\0\x2C\0\0\0\0\1\0\1\0\0\2\2"s + codes + "\1\0"s;
}

// A red frame, and perhaps a blue one. The last byte of the file is missing.
std::string unended_gif_file(size_t frames) {
    return "GIF89a\1\0\1\0\x80\0\0\xFF\0\0\0\0\xFF"s + gif_frame('\x44') +
           (frames > 1 ? gif_frame('\x4C') : "");
}

struct Sample {
    const char* name;
    std::string bytes;
    WsColor color = RED;
};

std::vector<Sample> samples() {
    // The bytes 0, 0, 255, 0 serve both as a palette entry and as a row of one 24-bit pixel, blue
    // first, padded to four.
    const std::string red = words({0xFF0000});
    const std::string png = ws_encode_png(WsSurface({1, 1}, ws_pixel(RED)));
    // The bitmap in an icon states double its height, to count the mask as well, so 2 stands for
    // one row of picture.
    return {
        {"true colour", bitmap_file(bitmap_header(1, 1, 24), red)},
        {"palette", bitmap_file(bitmap_header(1, 1, 1) + words({0}) + red, words({0x80}))},
        {"runs", bitmap_file(bitmap_header(1, 1, 8, 1, 2) + words({0}) + red, "\1\1\0\1"s)},
        {"icon", icon_file(1, bitmap_header(1, 2, 24) + red + words({0}))},
        {"icon without a mask", icon_file(1, bitmap_header(1, 2, 32) + words({0xFFFF0000}))},
        {"cursor", icon_file(2, png)},
        {"png", png},
        {"gif", unended_gif_file(2) + ";"},
        {"jpeg", jpeg_file(), ws_rgb(128, 128, 128)},
    };
}

// A string keeps a zero after its last byte, where a read one too far would go unseen; the vector
// has none.
std::optional<WsPicture> load(const std::string& bytes) {
    const std::vector<uint8_t> exact(bytes.begin(), bytes.end()); // The sanitizer sees a read past its end.
    return WsPicture::from_bytes(exact);
}

TEST(Pictures, LoadOnlyWhenWhole) {
    for (const auto& [name, bytes, color] : samples()) {
        const auto picture = load(bytes);
        ASSERT_TRUE(picture) << name;
        EXPECT_EQ(picture->image().color_at({}), color) << name;
        EXPECT_FALSE(picture->has_transparency()) << name;
        if (const auto outline = ws_picture_outline(ws_bytes_of(bytes))) {
            EXPECT_EQ(outline->size, picture->own_size()) << name;
        }
        for (size_t length = 0; length < bytes.size(); length++) {
            const std::string cut = bytes.substr(0, length);
            // A GIF that stops right after a complete frame still loads, so two cuts of that
            // sample are good.
            const bool is_whole = cut == unended_gif_file(1) || cut == unended_gif_file(2);
            EXPECT_EQ(load(cut).has_value(), is_whole) << name << " cut to " << length;
        }
    }
}

TEST(Pictures, SurviveDamage) {
    for (const Sample& sample : samples()) {
        for (size_t place = 0; place < sample.bytes.size(); place++) {
            for (const char value : {'\0', '\xFF'}) {
                std::string bytes = sample.bytes;
                bytes[place] = value;
                // Damage may be refused or may still give a picture, but then the picture must
                // have pixels.
                if (const auto picture = load(bytes)) {
                    EXPECT_FALSE(picture->image().empty()) << sample.name << " at " << place;
                }
            }
        }
    }
}

TEST(Pictures, HaveFrames) {
    const std::vector<Sample> all = samples();
    // The name is a char pointer, so it is compared with a std::string to match the text and not
    // the address. The list needs a variable of its own, or the iterator would outlive it.
    auto picture = load(std::ranges::find(all, "gif"s, &Sample::name)->bytes);
    ASSERT_EQ(picture->frame_count(), 2u);
    EXPECT_EQ(picture->delay_ms(), 200u);
    picture->next_frame();
    EXPECT_EQ(picture->image().color_at({}), ws_rgb(0, 0, 255));
    picture->next_frame();
    EXPECT_EQ(picture->frame(), 0u);
}

TEST(Pictures, WithTooManyFramesStandStill) {
    std::string clip = "GIF89a\0\x10\0\x10\x80\0\0\xFF\0\0\0\0\xFF"s; // 4096 pixels wide and high
    // Five frames of 4096 by 4096 would need 83,886,080 pixels, so only the first is kept, and the
    // outline has to agree.
    for (int frame = 0; frame < 5; frame++)
        clip += gif_frame('\x44');
    const auto picture = load(clip);
    ASSERT_TRUE(picture);
    EXPECT_EQ(picture->frame_count(), 1u);
    EXPECT_EQ(picture->image().color_at({}), RED);
    EXPECT_EQ(ws_picture_outline(ws_bytes_of(clip))->frames, 1u);
}

TEST(Pictures, StandAsTheCameraWasHeld) {
    EXPECT_EQ(load(jpeg_file(2, CAMERA_LAY))->image().size(), (WsSize{2, 1}));
    EXPECT_EQ(load(jpeg_file(2, CAMERA_STOOD))->image().size(), (WsSize{1, 2}));
}

TEST(Pictures, OfManyPixelsAreSmallerForTheScreenUntilTheyAreDrawnLarge) {
    WsSurface photograph({2600, 100}, ws_pixel(RED));
    // Halving would blur a column one pixel wide, so the comparisons below can tell the full
    // picture from a reduced one.
    photograph.fill({0, 0, 1, 100}, ws_pixel(ws_rgb(0, 0, 255)));
    const std::string bytes = ws_encode_png(photograph);
    auto picture = WsPicture::for_screen(ws_bytes_of(bytes), {260, 10});
    ASSERT_TRUE(picture);
    EXPECT_EQ(picture->own_size(), photograph.size());
    EXPECT_EQ(picture->image().size(), (WsSize{1300, 50}));
    // One pixel wider than the reduced image, which is enough to bring in the full one.
    picture->set_size({1301, 50});
    EXPECT_EQ(picture->image(), photograph);
    EXPECT_EQ(WsPicture::for_screen(ws_bytes_of(bytes), {})->image(), photograph);
    EXPECT_EQ(load(bytes)->image(), photograph);
}

TEST(Pictures, OfOtherKindsOrHugeSizesAreRefused) {
    EXPECT_FALSE(load("<svg xmlns='http://www.w3.org/2000/svg' width='1' height='1'/>"));
    // The header claims 900,000,000 pixels with two bytes of data behind it.
    EXPECT_FALSE(load(bitmap_file(bitmap_header(30000, 30000, 8, 1, 1) + words({0}), "\0\1"s)));
    // Read as a signed height this is the lowest 32-bit value, which has no positive counterpart.
    EXPECT_FALSE(load(bitmap_file(bitmap_header(1, 0x80000000, 24), words({0}))));
}

TEST(Pictures, TellTheirSizeBeforeTheyHavePixels) {
    const auto size_of = [](const std::string& bytes) {
        const auto outline = ws_picture_outline(ws_bytes_of(bytes));
        return outline ? outline->size : WsSize{};
    };
    const std::string rows = words({0});
    EXPECT_EQ(size_of(large_jpeg_file(60000, 50000)), (WsSize{60000, 50000}));
    EXPECT_EQ(size_of(unended_gif_file(2)), (WsSize{1, 1}));
    // Two bytes of run-coded data do not keep the outline from giving the size, while the
    // uncompressed bitmap below needs all its rows.
    EXPECT_EQ(size_of(bitmap_file(bitmap_header(8000, 8000, 8, 1, 1) + rows, "\0\1"s)), (WsSize{8000, 8000}));
    EXPECT_EQ(size_of(bitmap_file(bitmap_header(1, 2, 24), rows)), WsSize()); // A row is missing.
}

TEST(Pictures, MayBeLargerThanASurfaceWhereTheyAreShownSmall) {
    const std::string photograph = large_jpeg_file(12000, 9000);
    EXPECT_FALSE(load(photograph));
    const auto picture = WsPicture::from_bytes(ws_bytes_of(photograph), {1000, 700});
    ASSERT_TRUE(picture);
    // This is one eighth of each side, and still covers the 1000 by 700 asked for.
    EXPECT_EQ(picture->image().size(), (WsSize{1500, 1125}));
    EXPECT_FALSE(WsPicture::from_bytes(ws_bytes_of(large_jpeg_file(60000, 50000)), {1000, 700}));
}

} // namespace
