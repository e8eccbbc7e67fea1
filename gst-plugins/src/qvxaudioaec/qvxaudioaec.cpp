/*
qvxaudioaec removes the computer's own playback from a microphone signal, so that a remote guest hears no
echo. While nothing plays it only delays the audio by 8 ms.

    gst-launch-1.0 pulsesrc num-buffers=200 ! audioconvert ! audioresample ! \
        qvxaudioaec ! wavenc ! filesink location=microphone.wav
*/
#include "dsp/echolane/echolane.h"
#include "gst-plugins/src/audiocommon/element.h"
#include "gst-plugins/src/qvxaudioaec/loopback.h"
using namespace vc::audio;

class EchoCanceller : public Engine {
public:
    explicit EchoCanceller(const Settings&)
        : echolane_(CreateEcholane(0, blockFrames, sampleRate, sampleRate))
    {
    }
    ~EchoCanceller() override { DisposeEcholane(0, echolane_); }
    EchoCanceller(const EchoCanceller&) = delete;

    bool wholeBlocks() const override { return true; }
    int lag() const override { return blockFrames; }
    void process(Block block) override
    {
        float played[blockFrames];
        loopback_.take(played);
        for (size_t i = 0; i < block.size(); ++i)
            EcholaneProcessFloat(echolane_, 0, block[i].data(), played, int(i));
    }

private:
    Echolane* echolane_;
    Loopback loopback_;
};

static const Description element = {
    "qvxaudioaec", "GstAudioAEC", "AudioAEC", "Audio Acoustic Echo Cancelling", {}, make<EchoCanceller>};

VC_ELEMENT_PLUGIN(qvxaudioaec, "Quorvane Audio Acoustic Echo Cancelling", element)
