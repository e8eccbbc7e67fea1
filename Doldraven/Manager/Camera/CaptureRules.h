// The mode that a camera or capture card is opened in, as plain functions.
#pragma once
#include "Doldraven/Manager/Device/DeviceInfoController.h"
#include "Doldraven/Manager/Device/VideoFormats.h"

struct CaptureMode {
    int format = -1; // a QvxVideoFormat
    QSize resolution{-1, -1};
    QSize fps{-1, -1}; // numerator and denominator

    bool operator==(const CaptureMode&) const = default;
};

// What a capture card receives. The size is empty without a signal.
struct InputSignal {
    QSize size{0, 0};
    int rate = 0; // in hundredths of a hertz
    bool hdr = false;

    bool operator==(const InputSignal&) const = default;
};

namespace CaptureRules {

// The most lines that one of two paired inputs may have while the other has more.
constexpr int PairedInputLines = 720;

struct Request {
    CaptureMode stored;
    InputSignal signal;
    bool hdrGraph = false;
    bool partnerIsLarge = false; // the other of two paired inputs has the larger mode
    bool yieldToPartner = false; // also when a mode is stored
};

// Returns a mode that the device offers, unless it offers none. `device` has expanded ranges.
CaptureMode choose(const VideoFormats::Device& device, const DeviceInfoController& info,
                   const Request& request);

// Whether the two are the left and the right input of a device whose inputs share their bandwidth.
bool arePairedInputs(const DeviceInfoController& one, const DeviceInfoController& other);

// How long frames are buffered to even out the decoder's delay.
int bufferingMs(const CaptureMode& mode);

} // namespace CaptureRules
