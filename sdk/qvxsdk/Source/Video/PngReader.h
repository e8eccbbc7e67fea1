// Reads a PNG file row by row, because gdk-pixbuf needs the memory for all of its pixels. A file of a few
// megabytes can have a gigabyte of them.
#pragma once
#include <cstdint>
#include <cstdio>
#include <memory>
#include <png.h>
#include <string>

namespace QVXSDK::Source {

class PngReader {
public:
    explicit PngReader(const std::string& path);
    ~PngReader();

    // Each returns false when the file is damaged. Interlaced files have no rows to read one by one.
    [[nodiscard]] bool readHeader();
    [[nodiscard]] bool readRow(std::uint8_t* rgba);

    int width() const { return int(png_get_image_width(mPng, mInfo)); }
    int height() const { return int(png_get_image_height(mPng, mInfo)); }
    bool isInterlaced() const { return png_get_interlace_type(mPng, mInfo) != PNG_INTERLACE_NONE; }

private:
    const std::unique_ptr<std::FILE, int (*)(std::FILE*)> mFile;
    png_structp mPng;
    png_infop mInfo = nullptr;
};

} // namespace QVXSDK::Source
