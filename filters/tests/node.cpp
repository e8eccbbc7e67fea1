// The V4L2 node, through the system calls that clients make.
#include "filters/descriptor.h"
#include "support.h"
#include <fcntl.h>
#include <future>
#include <linux/videodev2.h>
#include <poll.h>
#include <sys/ioctl.h>
#include <sys/mman.h>
#include <sys/stat.h>
#include <sys/sysmacros.h>
#include <sys/wait.h>

// The C library no longer declares them.
extern "C" int __xstat64(int, const char*, struct stat64*), __lxstat64(int, const char*, struct stat64*),
    __fxstat64(int, int, struct stat64*), __fxstatat64(int, int, const char*, struct stat64*, int);

namespace {

constexpr uint32_t capture = V4L2_BUF_TYPE_VIDEO_CAPTURE;

struct Camera {
    Descriptor file;

    explicit Camera(int flags = 0) : file(open("/dev/video42", O_RDWR | flags)) {}

    template <class Argument>
    int call(unsigned long request, Argument&& argument) const
    {
        return ioctl(file.get(), request, &argument) == 0 ? 0 : errno;
    }
    static v4l2_buffer buffer(unsigned index = 0)
    {
        return {.index = index, .type = capture, .memory = V4L2_MEMORY_MMAP};
    }
    static v4l2_format format(uint32_t width, uint32_t height, uint32_t fourcc)
    {
        return {.type = capture, .fmt = {.pix = {width, height, fourcc}}};
    }
    void start(unsigned queued) const
    {
        ASSERT_EQ(call(VIDIOC_S_FMT, format(640, 360, V4L2_PIX_FMT_BGR24)), 0);
        ASSERT_EQ(call(VIDIOC_REQBUFS, v4l2_requestbuffers{4, capture, V4L2_MEMORY_MMAP}), 0);
        for (unsigned i = 0; i < queued; ++i) ASSERT_EQ(call(VIDIOC_QBUF, buffer(i)), 0);
        ASSERT_EQ(call(VIDIOC_STREAMON, int(capture)), 0);
    }
    bool isReadable(int milliseconds) const
    {
        pollfd entry{file.get(), POLLIN};
        return poll(&entry, 1, milliseconds) == 1;
    }
};

TEST(Node, ReturnsTheFormatThatItUsesAndRemembersIt)
{
    const Camera camera;
    v4l2_format format = Camera::format(2500, 1500, V4L2_PIX_FMT_MJPEG);
    const auto result = [&] {
        return std::tuple(format.fmt.pix.width, format.fmt.pix.height, format.fmt.pix.pixelformat);
    };
    ASSERT_EQ(camera.call(VIDIOC_S_FMT, format), 0);
    EXPECT_EQ(result(), std::tuple(2560, 1440, V4L2_PIX_FMT_YUYV));
    EXPECT_EQ(format.fmt.pix.ycbcr_enc, V4L2_YCBCR_ENC_601);
    ASSERT_EQ(camera.call(VIDIOC_TRY_FMT, format = Camera::format(~0u, 0, V4L2_PIX_FMT_BGR24)), 0);
    ASSERT_EQ(Camera().call(VIDIOC_G_FMT, format), 0);
    EXPECT_EQ(result(), std::tuple(2560, 1440, V4L2_PIX_FMT_YUYV));

    for (const auto& [asked, used] : {std::pair{60u, 60u}, {50, 30}, {0, 30}}) {
        v4l2_streamparm parameters{.type = capture, .parm = {.capture = {.timeperframe = {1, asked}}}};
        ASSERT_EQ(camera.call(VIDIOC_S_PARM, parameters), 0);
        EXPECT_EQ(parameters.parm.capture.timeperframe.denominator, used);
    }
}

TEST(Node, IsSeenByProgramsForAnOlderGlibc)
{
    const Camera camera;
    struct stat64 results[4]{};
    EXPECT_EQ(__xstat64(1, "/dev/video42", &results[0]), 0);
    EXPECT_EQ(__lxstat64(1, "/dev/video42", &results[1]), 0);
    EXPECT_EQ(__fxstatat64(1, AT_FDCWD, "/dev/video42", &results[2], 0), 0);
    EXPECT_EQ(__fxstat64(1, camera.file.get(), &results[3]), 0);
    for (const auto& info : results)
        EXPECT_TRUE(S_ISCHR(info.st_mode) && info.st_rdev == makedev(81, 42)) << &info - results;
}

TEST(Node, RefusesWhatADriverWould)
{
    const Camera camera(O_NONBLOCK);
    EXPECT_EQ(camera.call(VIDIOC_STREAMON, int(capture)), EINVAL);
    EXPECT_EQ(camera.call(VIDIOC_DQBUF, Camera::buffer()), EINVAL);
    EXPECT_EQ(ioctl(camera.file.get(), VIDIOC_QUERYCAP, nullptr), -1);
    camera.start(0);
    EXPECT_EQ(camera.call(VIDIOC_DQBUF, Camera::buffer()), EAGAIN);
    EXPECT_EQ(camera.call(VIDIOC_QBUF, Camera::buffer(4)), EINVAL);
    EXPECT_EQ(camera.call(VIDIOC_QUERYBUF, Camera::buffer(~0u)), EINVAL);
    EXPECT_EQ(camera.call(VIDIOC_QBUF, Camera::buffer(1)), 0);
    EXPECT_EQ(camera.call(VIDIOC_QBUF, Camera::buffer(1)), EINVAL);
    EXPECT_EQ(camera.call(VIDIOC_S_FMT, Camera::format(3840, 2160, V4L2_PIX_FMT_YUYV)), EBUSY);
    EXPECT_EQ(camera.call(VIDIOC_REQBUFS, v4l2_requestbuffers{0, capture, V4L2_MEMORY_MMAP}), EBUSY);
}

TEST(Node, StreamsInOrderAndRestartsEmpty)
{
    const Feeder feeder;
    const Camera camera;
    camera.start(4);
    int64_t previous = -1;
    for (int received = 0; received < 10;) {
        v4l2_buffer buffer = Camera::buffer();
        ASSERT_EQ(camera.call(VIDIOC_DQBUF, buffer), 0);
        EXPECT_GT(int64_t(buffer.sequence), std::exchange(previous, buffer.sequence));
        auto* data = static_cast<uint8_t*>(
            mmap(nullptr, buffer.length, PROT_READ, MAP_SHARED, camera.file.get(), buffer.m.offset));
        ASSERT_NE(data, MAP_FAILED);
        received += data[2] == Feeder::red && isOneColour({data, buffer.bytesused});
        munmap(data, buffer.length);
        ASSERT_EQ(camera.call(VIDIOC_QBUF, buffer), 0);
        ASSERT_LT(previous, 1000);
    }
    ASSERT_TRUE(camera.isReadable(10'000));
    ASSERT_EQ(camera.call(VIDIOC_STREAMOFF, int(capture)), 0);
    EXPECT_FALSE(camera.isReadable(0) || isInUse());

    // With no buffer queued, only stopping ends the wait.
    ASSERT_EQ(camera.call(VIDIOC_STREAMON, int(capture)), 0);
    auto waiting = std::async([&] { return camera.call(VIDIOC_DQBUF, Camera::buffer()); });
    EXPECT_EQ(waiting.wait_for(100ms), std::future_status::timeout);
    ASSERT_EQ(camera.call(VIDIOC_STREAMOFF, int(capture)), 0);
    EXPECT_EQ(waiting.get(), EINVAL);
}

TEST(Node, CapturesUntilItsLastDescriptorIsClosed)
{
    Camera camera;
    camera.start(4);
    camera.file = Descriptor(dup(camera.file.get()));
    const pid_t child = fork();
    if (child == 0) _exit(close(camera.file.get()));
    waitpid(child, nullptr, 0);
    EXPECT_EQ(camera.call(VIDIOC_DQBUF, Camera::buffer()), 0);
    EXPECT_TRUE(eventually(isInUse));
    camera.file = Descriptor();
    EXPECT_FALSE(isInUse());
}

} // namespace
