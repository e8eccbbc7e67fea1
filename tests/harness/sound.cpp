#include "sound.h"
#include "tone.h"
#include <cstdlib>
#include <fcntl.h>
#include <fstream>
#include <pulse/error.h>
#include <pulse/simple.h>
#include <random>
#include <sstream>
#include <stdexcept>
#include <unistd.h>

namespace vc::harness {
namespace {

// Like the server, it does not work with a sanitizer.
std::string pactl(std::vector<std::string> arguments)
{
    arguments.insert(arguments.begin(), "pactl");
    return outputOf(arguments, {.environment = {{"LD_PRELOAD", ""}}});
}

constexpr unsigned rate = 48000;

struct Stream {
    Stream(const std::string& server, const std::string& device, bool record)
    {
        const pa_sample_spec format{PA_SAMPLE_FLOAT32LE, rate, 1};
        const std::uint32_t period = rate / 50 * sizeof(float);
        // Buffer enough for a busy machine, so that neither playback nor capture drops samples.
        const pa_buffer_attr buffer{period * 50, period * 20, ~0u, ~0u, period};
        int error = 0;
        simple = pa_simple_new(server.c_str(), "harness", record ? PA_STREAM_RECORD : PA_STREAM_PLAYBACK,
                               device.c_str(), "tone", &format, nullptr, &buffer, &error);
        if (!simple) throw std::runtime_error(device + ": " + pa_strerror(error));
    }
    ~Stream() { pa_simple_free(simple); }
    pa_simple* simple;
};

// As a sound card has them. Blanks part the entries, so a name with blanks is quoted.
std::string quoted(const std::string& description, const std::string& properties)
{
    return "device.class=sound device.description='" + description + "' " + properties;
}

} // namespace

Sound::Tone::Tone(const std::string& server, const std::string& sink, double hz, double level)
{
    auto stream = std::make_unique<Stream>(server, sink, false);
    m_thread = std::thread([this, hz, level, stream = std::move(stream)] {
        const double amplitude = std::pow(10, level / 20);
        std::vector<float> samples(rate / 100);
        std::minstd_rand random;
        // White noise through a one-pole low-pass at 400 Hz, scaled to the power of a sine.
        constexpr double pole = 0.95;
        std::normal_distribution<double> white(0, std::sqrt((1 - pole * pole) / 2));
        double noise = 0;
        for (std::uint64_t at = 0; !m_end; at += samples.size()) {
            for (std::size_t i = 0; i < samples.size(); ++i) {
                noise = pole * noise + white(random);
                const double phase = 2 * std::numbers::pi * std::fmod(hz * double(at + i) / rate, 1);
                samples[i] = float(amplitude * (hz > 0 ? std::sin(phase) : noise));
            }
            if (pa_simple_write(stream->simple, samples.data(), samples.size() * sizeof(float), nullptr) < 0)
                return;
        }
    });
}

Sound::Tone::~Tone()
{
    m_end = true;
    m_thread.join();
}

Sound::Beeps::Beeps(Sound& sound, std::string name) : m_sound(sound), m_name(std::move(name))
{
    // The server delivers 4096 bytes at a time, which in this format are the 10 ms of a sound card.
    const std::string pipe = m_folder / "pipe";
    sound.load({"module-pipe-source", "source_name=" + m_name, "file=" + pipe, "format=float32le",
                "rate=48000", "channels=2", "source_properties=\"" + quoted(m_name, "") + "\""});
    m_thread = std::jthread([pipe](std::stop_token stop) {
        using Samples = std::chrono::duration<std::int64_t, std::ratio<1, rate>>;
        using Blocks = std::chrono::duration<std::int64_t, std::ratio<1, 200>>;
        // The server reads the pipe only while it is recorded; at other times a small one overflows at once.
        const int output = open(pipe.c_str(), O_WRONLY | O_NONBLOCK | O_CLOEXEC);
        fcntl(output, F_SETPIPE_SZ, 32768);
        auto time = std::chrono::floor<Blocks>(std::chrono::steady_clock::now());
        while (!stop.stop_requested()) {
            std::int64_t at = Samples(time.time_since_epoch()).count() % rate;
            std::this_thread::sleep_until(time += Blocks(1));
            float block[Samples(Blocks(1)).count()][2];
            for (auto& [left, right] : block) {
                left = right =
                    at < rate / 5 ? float(0.2512 * std::sin(2 * std::numbers::pi * double(at) / 48)) : 0;
                ++at;
            }
            std::ignore = write(output, block, sizeof block);
        }
        close(output);
    });
}

Sound::Beeps::~Beeps()
{
    m_thread = {};
    m_sound.unplug(m_name);
}

Sound::Sound(Where where)
{
    if (where == around) {
        const char* server = std::getenv("PULSE_SERVER");
        if (!server) throw std::runtime_error("no sound server here: start this through tests/with-sound");
        m_server = server;
        return;
    }
    if (where == pipeWire) {
        m_pipeWire = std::make_unique<PipeWire>();
        m_server = m_pipeWire->soundServer();
    } else {
        startPulseAudio();
    }
    setenv("PULSE_SERVER", m_server.c_str(), 1);
    setenv("VC_SOUND", "1", 1); // tells with-camera that this server is the harness' own
    plugSpeaker("speaker", "Test Speaker");
    plugMicrophone("microphone", "Test Microphone");
    pactl({"set-default-sink", "speaker"});
    pactl({"set-default-source", "microphone"});
}

void Sound::startPulseAudio()
{
    m_folder = std::make_unique<Folder>();
    const std::string socket = *m_folder / "native";
    m_server = "unix:" + socket;
    std::ofstream(*m_folder / "start.pa")
        << "load-module module-native-protocol-unix auth-anonymous=1 socket=" << socket << "\n"
        << "load-module module-always-sink\n";
    const auto log = *m_folder / "log";
    // As root it warns, and works.
    m_process =
        Process({"pulseaudio", "-n", "--system=no", "--daemonize=no", "--use-pid-file=no",
                 "--exit-idle-time=-1", "--realtime=no", "--high-priority=no", "-F", *m_folder / "start.pa"},
                {.environment = {{"HOME", m_folder->path()},
                                 {"XDG_RUNTIME_DIR", m_folder->path()},
                                 {"XDG_CONFIG_HOME", m_folder->path()},
                                 {"PULSE_RUNTIME_PATH", m_folder->path()},
                                 {"LD_PRELOAD", ""}, // it hangs under a sanitizer
                                 {"PULSE_SERVER", ""}},
                 .output = log,
                 .folder = {}});
    setenv("PULSE_COOKIE", (*m_folder / "cookie").c_str(), 1);
    if (!eventually([&] { return std::filesystem::exists(socket) || !m_process.running(); }) ||
        !m_process.running())
        throw std::runtime_error("PulseAudio does not start: " + contents(log));
}

Sound::~Sound()
{
    m_process.stop();
}

std::string Sound::load(const std::vector<std::string>& module) const
{
    std::vector<std::string> command = {"-s", m_server, "load-module"};
    command.insert(command.end(), module.begin(), module.end());
    return pactl(command);
}

void Sound::plugSpeaker(const std::string& name, const std::string& description,
                        const std::string& properties, int channels)
{
    // Without rewinds its latency is 50 ms, as with real hardware, and not 2 s.
    load({"module-null-sink", "sink_name=" + name, "norewinds=1", "format=float32le", "rate=48000",
          "channels=" + std::to_string(channels),
          "sink_properties=\"" + quoted(description, properties) + "\""});
}

void Sound::plugMicrophone(const std::string& name, const std::string& description,
                           const std::string& properties, int channels)
{
    plugSpeaker(name + "-feed", "Feed of " + description, "", channels);
    load({"module-remap-source", "source_name=" + name, "master=" + name + "-feed.monitor", "remix=no",
          "source_properties=\"" + quoted(description, properties) + "\""});
}

// A tunnel has a latency, but no description of its own.
void Sound::plugLateSpeaker(const std::string& name, const std::string& description)
{
    load({"module-tunnel-sink", "sink_name=" + name + "-feed", "server=" + m_server, "sink=speaker",
          "latency_msec=200", "format=float32le", "rate=48000"});
    load({"module-remap-sink", "sink_name=" + name, "master=" + name + "-feed", "remix=no",
          "sink_properties=\"" + quoted(description, "") + "\""});
}

// Modules are found by the name in their arguments; the microphone goes before its feed.
void Sound::unplug(const std::string& name)
{
    std::istringstream modules(pactl({"-s", m_server, "list", "short", "modules"}));
    std::vector<std::string> found;
    for (std::string line; std::getline(modules, line);)
        for (const std::string& argument :
             {"sink_name=" + name + " ", "source_name=" + name + " ", "sink_name=" + name + "-feed "})
            if ((line + " ").find(argument) != std::string::npos)
                found.insert(found.begin(), line.substr(0, line.find('\t')));
    if (found.empty()) throw std::runtime_error("no sound device " + name);
    for (const std::string& module : found) pactl({"-s", m_server, "unload-module", module});
}

std::unique_ptr<Sound::Tone> Sound::play(const std::string& sink, double hz, double level) const
{
    return std::make_unique<Tone>(m_server, sink, hz, level);
}

void Sound::encodeAc3(const std::filesystem::path& file, double hz, double seconds)
{
    const std::string tone = "aevalsrc='0.2512*sin(" + std::to_string(hz) +
                             "*2*PI*t)|0|0|0|0|0':c=5.1:s=48000:d=" + std::to_string(seconds);
    outputOf({"ffmpeg", "-v", "error", "-f", "lavfi", "-i", tone, "-b:a", "448k", "-dialnorm", "-31", file},
             {.environment = {{"LD_PRELOAD", ""}}});
}

Process Sound::playAc3(const std::string& sink, const std::filesystem::path& file) const
{
    const Options options{.environment = {{"LD_PRELOAD", ""}}};
    const std::string bursts = file.string() + ".spdif";
    outputOf({"ffmpeg", "-v", "error", "-y", "-i", file, "-c", "copy", "-f", "spdif", bursts}, options);
    return Process({"pacat", "-s", m_server, "-d", sink, "--raw", "--format=s16le", "--rate=48000",
                    "--channels=2", bursts},
                   options);
}

double Sound::level(const std::string& source, double hz, double seconds) const
{
    const Stream stream(m_server, source, true);
    std::vector<float> samples(std::size_t(seconds * rate));
    // The first moments may hold silence from before, or a tone that is just starting.
    std::vector<float> before(rate / 4);
    int error = 0;
    for (std::vector<float>* part : {&before, &samples})
        if (pa_simple_read(stream.simple, part->data(), part->size() * sizeof(float), &error) < 0)
            throw std::runtime_error(source + ": " + pa_strerror(error));
    return toneLevel(samples, hz, rate);
}

} // namespace vc::harness
