// One fake camera. It handles V4L2 ioctls like the kernel's UVC driver and fills the client's buffers at the
// camera's rate, on its own thread. Open files are identified by a number.
#pragma once
#include "description.h"
#include "firmware/firmware.h"
#include "picture.h"
#include "protocol.h"
#include <chrono>
#include <condition_variable>
#include <deque>
#include <map>
#include <mutex>
#include <thread>

namespace fakecam {

class Camera {
public:
    // `file` stands for the node; clients map the frame buffers from it.
    Camera(Description description, std::string node, std::string file);
    ~Camera();
    void unplug(); // open files get ENODEV

    const Description& description() const { return m_description; }
    const std::string& node() const { return m_node; }

    void open(int client, int ready); // `ready` gets a byte for each frame; the camera closes it
    void close(int client);
    int answer(int client, Message& message); // 0 or an errno

    void freeze(bool frozen);                   // no frames, but ioctls still work
    void write(const std::vector<Mode>& modes); // of a loopback device's writer; none when it stops
    void show(const std::string& film);         // see Scene::loadFilm(); also while streaming
    std::string state();                        // "busy=1 captured=120 dropped=0 format=YUYV 1920x1080"
    void describeStream(Surroundings& world);
    // On other makers' cameras: the value of an extension-unit control, which a program sets and reads with
    // UVCIOC_CTRL_QUERY.
    std::vector<unsigned char>& control(unsigned unit, unsigned selector)
    {
        return m_controls[{unit, selector}];
    }
    std::mutex& lock() { return m_lock; }

private:
    struct Done {
        unsigned index, sequence;
        std::size_t bytes;
        std::int64_t time; // microseconds
    };

    int acquire(int client); // setting a format reserves the camera, as in the kernel
    int perform(int client, Message& message);
    int enumerate(unsigned long request, void* argument) const;
    int format(int client, unsigned long request, void* argument);
    int rate(int client, unsigned long request, void* argument);
    int buffers(int client, void* argument);
    int buffer(unsigned long request, void* argument);
    int extension(Message& message);
    const Mode& nearest(std::uint32_t format, unsigned width, unsigned height) const;
    void stop();
    void unmap();
    void run();
    void capture();

    const Description m_description;
    std::vector<Mode> m_modes;
    bool m_isWritten = true; // only a loopback device can lack its writer
    const std::string m_node, m_file;
    std::mutex m_lock;
    std::condition_variable m_changed;
    std::map<int, int> m_clients; // open file, its `ready` socket
    int m_owner = -1;
    bool m_streaming = false, m_frozen = false, m_gone = false;
    Mode m_mode;
    Rate m_rate;
    Scene m_scene;
    unsigned char* m_memory = nullptr;
    std::size_t m_stride = 0;
    unsigned m_count = 0;
    std::deque<unsigned> m_queued;
    std::deque<Done> m_done;
    std::int64_t m_start = 0; // microseconds
    unsigned m_sequence = 0, m_dropped = 0;
    std::map<std::pair<unsigned, unsigned>, std::vector<unsigned char>> m_controls;
    std::thread m_thread;
};

} // namespace fakecam
