// The audio effects of a source. Each is a plain value: its kind and its settings. The get…Range functions
// give the ranges for sliders; isValid reports whether an element accepts the values.
#pragma once
#include <qvxsdk/QvxFeature.h>
#include <qvxsdk/QvxString.h>
#include <qvxsdk/Source/Processor/Audio/QvxAudioEqualizer.h>

namespace QVXSDK::Source::Processor {

enum QvxAudioProcessorType : int {
    VOLUME = 0,
    AI_NOISE_SUPPRESSION = 2,
    NVIDIA_MAXINE_NOISE_SUPPRESSION = 3,
    AMPLIFY = 4,
    REVERB = 5,
    DE_ESSER = 6,
    EQUALIZER = 7,
    DIRAC = 8,
    NOISE_GATE = 9,
    PITCH = 10,
    EFFECT = 11,
    AEC = 12,
    COMPRESSOR = 13,
};

class QVXSDK_API QvxAudioProcessor {
public:
    QvxAudioProcessor(const QvxAudioProcessor&) = default;
    virtual ~QvxAudioProcessor();
    virtual bool isValid() const = 0;

    QvxAudioProcessorType type; // of the kind; assignment never changes it

protected:
    explicit QvxAudioProcessor(const QvxAudioProcessorType& type) : type(type) {}
    QvxAudioProcessor& operator=(const QvxAudioProcessor&) { return *this; }
};

namespace Audio {

class QVXSDK_API QvxAudioVolumeProcessor : public QvxAudioProcessor {
public:
    QvxAudioVolumeProcessor() : QvxAudioProcessor(VOLUME) {}
    bool isValid() const override;
    static void getVolumeRange(QvxSettingRange<int>& range);
    static void getDBRange(QvxSettingRange<float>& range);

    bool isDBMode = false;
    int volume = 100; // percent
    float db = 0.0f;
    bool mute = false;
};

class QVXSDK_API QvxAudioAINoiseSupprProcessor : public QvxAudioProcessor {
public:
    QvxAudioAINoiseSupprProcessor() : QvxAudioProcessor(AI_NOISE_SUPPRESSION) {}
    bool isValid() const override;

    QvxWString dfnPluginPath; // the plug-in library that does the work
};

class QVXSDK_API QvxAudioNVIDIAMaxineNoiseSupprProcessor : public QvxAudioProcessor {
public:
    QvxAudioNVIDIAMaxineNoiseSupprProcessor() : QvxAudioProcessor(NVIDIA_MAXINE_NOISE_SUPPRESSION) {}
    bool isValid() const override;
    static void getIntensityRange(QvxSettingRange<int>& range);

    int intensity = 100;
};

class QVXSDK_API QvxAudioAmplifyProcessor : public QvxAudioProcessor {
public:
    QvxAudioAmplifyProcessor() : QvxAudioProcessor(AMPLIFY) {}
    bool isValid() const override;
    static void getAmplifyRange(QvxSettingRange<int>& range);

    int amplify = 0; // tenths of a dB
};

class QVXSDK_API QvxAudioReverbProcessor : public QvxAudioProcessor {
public:
    QvxAudioReverbProcessor() : QvxAudioProcessor(REVERB) {}
    bool isValid() const override;
    static void getRoomSizeRange(QvxSettingRange<float>& range);
    static void getDampRange(QvxSettingRange<float>& range);
    static void getWetRange(QvxSettingRange<float>& range);
    static void getDryRange(QvxSettingRange<float>& range);

    float roomSize = 0.5f;
    float damp = 0.2f;
    float wet = 0.5f;
    float dry = 0.5f;
};

class QVXSDK_API QvxAudioDeEsserProcessor : public QvxAudioProcessor {
public:
    QvxAudioDeEsserProcessor() : QvxAudioProcessor(DE_ESSER) {}
    bool isValid() const override;
    static void getThresholdRange(QvxSettingRange<float>& range);
    static void getRangeRange(QvxSettingRange<float>& range);
    static void getFrequencyRange(QvxSettingRange<float>& range);

    float threshold = -20.0f; // dB
    float range = -16.0f;     // dB
    float frequency = 3500.0f;
    bool monitor = false; // output only the removed signal
};

class QVXSDK_API QvxAudioEqualizerProcessor : public QvxAudioProcessor {
public:
    QvxAudioEqualizerProcessor() : QvxAudioProcessor(EQUALIZER) {}
    bool isValid() const override;

    QvxAudioEqualizer equalizer;
};

class QVXSDK_API QvxDiracAudioProcessor : public QvxAudioProcessor {
public:
    QvxDiracAudioProcessor() : QvxAudioProcessor(DIRAC) {}
    bool isValid() const override;

    QvxWString darFile; // preset file
    QvxString config;
};

class QVXSDK_API QvxNoiseGateAudioProcessor : public QvxAudioProcessor {
public:
    QvxNoiseGateAudioProcessor() : QvxAudioProcessor(NOISE_GATE) {}
    bool isValid() const override;
    static void getThresholdRange(QvxSettingRange<float>& range);
    static void getRatioRange(QvxSettingRange<float>& range);
    static void getAttackTimeRange(QvxSettingRange<float>& range);
    static void getReleaseTimeRange(QvxSettingRange<float>& range);
    static void getRangeRange(QvxSettingRange<float>& range);

    float threshold = -40.0f; // dB
    float ratio = 4.0f;
    float attackTime = 1.0f;    // ms
    float releaseTime = 500.0f; // ms
    float range = -30.0f;       // dB
};

class QVXSDK_API QvxAudioPitchProcessor : public QvxAudioProcessor {
public:
    QvxAudioPitchProcessor() : QvxAudioProcessor(PITCH) {}
    bool isValid() const override;
    static void getSemitoneRange(QvxSettingRange<int>& range);

    int semitone = 0;
};

class QVXSDK_API QvxAudioEffectProcessor : public QvxAudioProcessor {
public:
    QvxAudioEffectProcessor() : QvxAudioProcessor(EFFECT) {}
    bool isValid() const override;

    QvxWString resFolder;
    QvxWString configFile;
};

class QVXSDK_API QvxAudioAECProcessor : public QvxAudioProcessor {
public:
    QvxAudioAECProcessor() : QvxAudioProcessor(AEC) {}
    bool isValid() const override;
};

class QVXSDK_API QvxCompressorAudioProcessor : public QvxAudioProcessor {
public:
    QvxCompressorAudioProcessor() : QvxAudioProcessor(COMPRESSOR) {}
    bool isValid() const override;
    static void getRatioRange(QvxSettingRange<int>& range);
    static void getThresholdRange(QvxSettingRange<float>& range);
    static void getAttackTimeRange(QvxSettingRange<int>& range);
    static void getReleaseTimeRange(QvxSettingRange<int>& range);
    static void getOutputGainRange(QvxSettingRange<float>& range);

    int ratio = 10;
    float threshold = -18.0f; // dB
    int attackTime = 6;       // ms
    int releaseTime = 60;     // ms
    float outputGain = 0.0f;  // dB
};

} // namespace Audio
} // namespace QVXSDK::Source::Processor
