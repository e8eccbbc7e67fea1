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
    bool superSpeed = true;      // of its USB link
    bool partnerIsLarge = false; // the other of two paired inputs has the larger mode
    bool yieldToPartner = false; // also when a mode is stored
};

// Returns a mode that the device offers, unless it offers none. `device` has expanded ranges.
CaptureMode choose(const VideoFormats::Device& device, const DeviceInfoController& info,
                   const Request& request);

// Whether the two are the left and the right input of a device whose inputs share their bandwidth.
bool arePairedInputs(const DeviceInfoController& one, const DeviceInfoController& other);

// Whether the capture size of an open device follows its input. A USB 2 link could not carry every signal.
bool followsSignal(const DeviceInfoController& info, bool superSpeed);

// The modes among which the user may choose.
struct Offer {
    QList<int> formats;       // the most preferred first
    QList<QSize> resolutions; // of the chosen format, the largest first
    QList<QSize> rates;       // of the chosen resolution, the highest first
    CaptureMode chosen;       // what is wanted, as far as it is offered
    bool isFormatFixed = false;
};

// `current` has the mode in use as `stored`, which is always offered.
Offer offer(const VideoFormats::Device& device, const DeviceInfoController& info, const Request& current,
            const CaptureMode& wanted);

// How long frames are buffered to even out the decoder's delay.
int bufferingMs(const CaptureMode& mode);

} // namespace CaptureRules
