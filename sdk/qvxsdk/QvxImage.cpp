#include <qvxsdk/QvxImage.h>
#include <vector>

namespace QVXSDK {

struct QvxImage::Record {
    QvxResolution size;
    std::vector<char> bytes;
    QvxImageFormat format = IMAGE_FORMAT_NONE;
};

QvxImage::QvxImage() : mRecord(new Record) {}
QvxImage::QvxImage(const QvxImage& other) : mRecord(new Record(*other.mRecord)) {}
QvxImage::~QvxImage()
{
    delete mRecord;
}

QvxImage& QvxImage::operator=(const QvxImage& other)
{
    if (this != &other) *mRecord = Record(*other.mRecord); // a failed copy changes nothing
    return *this;
}

void QvxImage::setImage(QvxImageFormat format, const QvxResolution& size, const char* data,
                        std::uint64_t length)
{
    // A new vector: `data` may point into the old one.
    std::vector<char> bytes;
    if (data) bytes.assign(data, data + length);
    *mRecord = {size, std::move(bytes), format};
}

const char* QvxImage::getData(QvxImageFormat& format, std::uint64_t& length) const
{
    format = mRecord->format;
    length = mRecord->bytes.size();
    return length ? mRecord->bytes.data() : nullptr;
}

QvxResolution QvxImage::getSize() const
{
    return mRecord->size;
}

} // namespace QVXSDK
