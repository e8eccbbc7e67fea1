// Appends nested boxes to a file whose sizes are known only at their end.
#pragma once
#include <cstdint>
#include <span>
#include <vector>

namespace QVXSDK::Sink {

class Mp4Writer {
public:
    // Writes from `position` on. The file stays open.
    Mp4Writer(int file, std::uint64_t position) : mFile(file), mFlushed(position) {}

    void put32(std::uint64_t value);
    void put64(std::uint64_t value);
    void put(std::span<const std::uint8_t> bytes);

    // Ends its box when it goes out of scope.
    class Box {
    public:
        Box(Mp4Writer& writer, const char* type);
        ~Box();
        Box(const Box&) = delete;
        Box& operator=(const Box&) = delete;

    private:
        Mp4Writer& mWriter;
        const std::uint64_t mStart;
    };

    std::uint64_t position() const { return mFlushed + mBuffer.size(); }
    // Returns 0, or the `errno` of the first failure; after one, nothing more is written.
    [[nodiscard]] int flush();

private:
    void write(std::uint64_t position, std::span<const std::uint8_t> data);

    const int mFile;
    std::uint64_t mFlushed;
    std::vector<std::uint8_t> mBuffer;
    int mError = 0;
};

} // namespace QVXSDK::Sink
