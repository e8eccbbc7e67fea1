#include "qvxsdk/Source/Video/PngReader.h"
#include <csetjmp>

namespace QVXSDK::Source {

// libpng reports an error by a jump back to setjmp(), so no object with a destructor may live in the
// functions that call it. Its own handlers would also print.
static void leave(png_structp png, const char*)
{
    png_longjmp(png, 1);
}

static void ignore(png_structp, const char*) {}

PngReader::PngReader(const std::string& path)
    : mFile(std::fopen(path.c_str(), "rbe"), [](std::FILE* file) { return file ? std::fclose(file) : 0; }),
      mPng(png_create_read_struct(PNG_LIBPNG_VER_STRING, nullptr, leave, ignore))
{
    if (mPng) mInfo = png_create_info_struct(mPng);
}

PngReader::~PngReader()
{
    png_destroy_read_struct(&mPng, &mInfo, nullptr);
}

bool PngReader::readHeader()
{
    if (!mFile || !mInfo || setjmp(png_jmpbuf(mPng))) return false;
    png_init_io(mPng, mFile.get());
    png_read_info(mPng, mInfo);
    png_set_expand(mPng);
    png_set_scale_16(mPng);
    png_set_gray_to_rgb(mPng);
    png_set_add_alpha(mPng, 0xff, PNG_FILLER_AFTER);
    if (!isInterlaced()) png_read_update_info(mPng, mInfo);
    return true;
}

bool PngReader::readRow(std::uint8_t* rgba)
{
    if (setjmp(png_jmpbuf(mPng))) return false;
    png_read_row(mPng, rgba, nullptr);
    return true;
}

} // namespace QVXSDK::Source
