// An image that owns its bytes, encoded or raw.
#pragma once
#include <cstdint>
#include <qvxsdk/QvxResolution.h>

namespace QVXSDK {

enum QvxImageFormat : int {
    IMAGE_FORMAT_NONE = 0,
    IMAGE_FORMAT_JPEG = 1,
    IMAGE_FORMAT_PNG = 2,
    IMAGE_FORMAT_GRAY8 = 4, // a mask, width x height bytes
    IMAGE_FORMAT_BGRA = 5,  // width x height x 4 bytes
};

class QVXSDK_API QvxImage {
public:
    QvxImage();
    QvxImage(const QvxImage& other);
    QvxImage& operator=(const QvxImage& other);
    ~QvxImage();

    // Copies `length` bytes; null data or a length of 0 leaves an image without bytes.
    void setImage(QvxImageFormat format, const QvxResolution& size, const char* data, std::uint64_t length);
    // Null when the image holds no bytes; valid until the image changes.
    const char* getData(QvxImageFormat& format, std::uint64_t& length) const;
    QvxResolution getSize() const;

private:
    struct Record;
    Record* mRecord;
};

} // namespace QVXSDK
