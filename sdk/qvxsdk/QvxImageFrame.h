// One captured video frame whose pixels stay inside the SDK. They are valid until the frame is released,
// assigned to, moved from or destroyed.
#pragma once
#include <cstdint>
#include <qvxsdk/QvxExport.h>

namespace QVXSDK {

class QVXSDK_API QvxImageFrame {
public:
    static constexpr int MAX_PLANES = 4;

    QvxImageFrame();
    QvxImageFrame(QvxImageFrame&& other) noexcept;
    QvxImageFrame& operator=(QvxImageFrame&& other) noexcept;
    ~QvxImageFrame();

    std::uint8_t* mData[MAX_PLANES] = {}; // null beyond mPlaneCount
    int mStride[MAX_PLANES] = {};         // bytes per row
    int mPlaneHeight[MAX_PLANES] = {};    // rows
    int mWidth = 0;
    int mHeight = 0;
    int mPlaneCount = 0;
    int mComponentCount = 1;

private:
    struct Mapping;
    friend struct ImageFrameAccess;
    QvxImageFrame& operator=(const QvxImageFrame&) = default; // field by field, for the moves
    Mapping* mMapping = nullptr;
};

} // namespace QVXSDK
