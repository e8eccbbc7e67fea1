// The controls of a device's UVC extension unit. A control is always read and written whole, with the size
// that the device reports. Failures are logged and return DEVICE_IO_FAILED.
#pragma once
#include "qvxsdk/Device/Controller/QVXDeviceControllerBase.h"

namespace QVXSDK::Device::UVC {

using vc::link::Bytes;

// The control selectors.
enum Selector : unsigned {
    StateControl = 10,
    SettingsControl = 11,
    VersionControl = 12,
    VolumeControl = 13,
    NoiseReductionControl = 14,
    ColorRangeControl = 16,
    RecorderControl = 17,
    StreamControl = 18,
    EdidControl = 19, // on the TK208; other devices report HDR metadata in it
    CameraVersionControl = 20,
    CameraFlagsControl = 21,
    FramingControl = 24,
    ItemControl = 26,
    StatusControl = 30,
};

class XUControl {
public:
    explicit XUControl(std::unique_ptr<vc::link::Link> link) : mLink(std::move(link)) {}

    // Makes `bytes` as many zeros as the control has bytes. Fails when those are fewer than `needed`.
    QvxResult getXUSize(Selector selector, std::size_t needed, Bytes& bytes) const
    {
        const int size = mLink->size(selector);
        if (size <= 0) return QVX_FAIL(DEVICE_IO_FAILED, "Failed to get uvc extension size.");
        if (std::size_t(size) < needed) return QVX_FAIL(DEVICE_IO_FAILED, "The uvc extension is too short.");
        bytes.assign(std::size_t(size), 0);
        return SUCCESS;
    }

    QvxResult getXU(Selector selector, Bytes& bytes) const
    {
        return mLink->read(selector, {}, bytes) < 0
                   ? QVX_FAIL(DEVICE_IO_FAILED, "Failed to get uvc extension.")
                   : SUCCESS;
    }

    QvxResult setXU(Selector selector, const Bytes& bytes) const
    {
        return mLink->write(selector, bytes) < 0 ? QVX_FAIL(DEVICE_IO_FAILED, "Failed to set uvc extension.")
                                                 : SUCCESS;
    }

    QvxResult getExtension(Selector selector, std::size_t needed, Bytes& bytes) const
    {
        const QvxResult result = getXUSize(selector, needed, bytes);
        return result ? result : getXU(selector, bytes);
    }

    // Reads the control, lets `edit` change its bytes and writes it back, unless `edit` returns false.
    template <class Edit>
    QvxResult change(Selector selector, std::size_t needed, Edit edit) const
    {
        Bytes bytes;
        if (const QvxResult result = getExtension(selector, needed, bytes)) return result;
        return edit(bytes) ? setXU(selector, bytes) : SUCCESS;
    }

private:
    static constexpr char logTag[] = "XUControl";

    const std::unique_ptr<vc::link::Link> mLink;
};

} // namespace QVXSDK::Device::UVC
