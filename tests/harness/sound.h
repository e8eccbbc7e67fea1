// A PulseAudio server of the test's own. It has a loudspeaker ("speaker", the default) and a microphone
// ("microphone", the default); what is played into the sink "microphone-feed" is heard by the microphone.
//
//   Sound sound;                                       // PULSE_SERVER now names it
//   const auto tone = sound.play("microphone-feed", 440, -12);
//   EXPECT_NEAR(sound.level("microphone", 440), -12, 0.1);
//
// From the shell: tests/with-sound COMMAND …, or with-sound --pipewire for PipeWire in its place, in which
// `sound play speaker 440 -12 SECONDS`, `sound level speaker.monitor 440` and pactl work. A test may also be
// declared with `vc_test(… WITH sound)`; then `Sound sound(Sound::around)` uses the server that is already
// there.
#pragma once
#include "pipewire.h"
#include <atomic>
#include <memory>
#include <thread>

namespace vc::harness {

class Sound {
public:
    enum Where { own, pipeWire, around };
    explicit Sound(Where where = own);
    ~Sound();

    // Plays until the object ends. `level`: peak in dB of full scale.
    // 0 Hz plays the noise of a fan, as loud as such a tone.
    class Tone {
    public:
        Tone(const std::string& server, const std::string& sink, double hz, double level);
        ~Tone();

    private:
        std::atomic<bool> m_end{false};
        std::thread m_thread;
    };
    std::unique_ptr<Tone> play(const std::string& sink, double hz, double level = -12) const;

    // A microphone that hears 1000 Hz at -12 dB in the first 200 ms of each second of the monotonic clock,
    // when a fake camera with "flash=1" is white. Like hardware, and unlike a feed, it delivers each sample
    // only after its time. It is plugged in for as long as the object exists.
    class Beeps {
    public:
        Beeps(Sound& sound, std::string name);
        ~Beeps();

    private:
        Sound& m_sound;
        const std::string m_name;
        const Folder m_folder;
        std::jthread m_thread;
    };

    // Writes an AC-3 file of 5.1 channels with a tone at -12 dB on the front left one.
    static void encodeAc3(const std::filesystem::path& file, double hz, double seconds);
    // Plays an AC-3 file as IEC 61937 bursts, as an HDMI source would, until it or the process ends.
    Process playAc3(const std::string& sink, const std::filesystem::path& file) const;

    // Peak in dB of full scale of one frequency, or with 0 Hz of all that is heard, averaged over `seconds`.
    double level(const std::string& source, double hz = 0, double seconds = 0.5) const;

    // `properties` as PulseAudio writes them: "device.vendor.id=3a9f device.serial=A". Those of a microphone
    // in the same device as a fake camera come from Cameras::microphone(port). Its feed is "NAME-feed".
    void plugMicrophone(const std::string& name, const std::string& description,
                        const std::string& properties = "", int channels = 2);
    void plugSpeaker(const std::string& name, const std::string& description,
                     const std::string& properties = "", int channels = 2);
    // "speaker" plays what this one gets, 200 ms later, as over Bluetooth. With PulseAudio only.
    void plugLateSpeaker(const std::string& name, const std::string& description);
    void unplug(const std::string& name);

    const std::string& server() const { return m_server; }

private:
    std::string load(const std::vector<std::string>& module) const;

    void startPulseAudio();

    std::unique_ptr<Folder> m_folder;
    std::unique_ptr<PipeWire> m_pipeWire;
    std::string m_server;
    Process m_process;
};

} // namespace vc::harness
