#include "qvxsdk/Sink/RecordSink.h"
#include "qvxsdk/Log/Logger.h"
#include "qvxsdk/Util/Text.h"
#include <algorithm>
#include <cerrno>
#include <filesystem>
#include <fstream>
#include <qvxsdk/QvxResult.h>
#include <span>
#include <utility>

using namespace std::chrono_literals;

namespace QVXSDK::Sink {
namespace {

const char logTag[] = "RecordSink";
constexpr GstClockTime maxQueued = 20 * GST_SECOND; // a disk may have to spin up
constexpr auto pollInterval = 250ms;
constexpr auto drainTimeout = 4s; // for the frames that the encoder still holds
constexpr int maxDrainRounds = 8; // of drainTimeout each, while a slow encoder still delivers
constexpr auto closeTimeout = 2s; // for the muxer, while the disk has nothing to do

// "a.mp4" is followed by "a_part2.mp4". An older file of that name stays.
std::string pathOfNextPart(const std::filesystem::path& first, std::size_t part)
{
    std::filesystem::path next;
    std::error_code error;
    do {
        next = first;
        next.replace_filename(first.stem().string() + "_part" + std::to_string(part++) +
                              first.extension().string());
    } while (std::filesystem::exists(next, error));
    return next.string();
}

} // namespace

RecordSink::RecordSink(const std::string& name, const QvxRecordParam& param, bool video, bool audio,
                       Report report)
    : EncodedSink(video, audio, maxQueued), mName(name), mFormat(param.mFileFormat),
      mPath(utf8FromWide(param.mOutputPath.getString())), mReport(std::move(report))
{
    getOutput()->setListener([this](Output::Event event) { onOutputEvent(event); });
}

RecordSink::~RecordSink()
{
    mSupervisor.stop();
    getOutput()->setListener(nullptr);
    getOutput()->detach();
    std::unique_lock lock(mFilesLock);
    const auto files = std::exchange(mFiles, {}); // destroyed without the lock, which onFileEnded() takes
    lock.unlock();
}

QvxResult RecordSink::start()
{
    auto file = createFile(mPath);
    if (!file) return CREATE_FAILED;
    getOutput()->attach(file->getSources());
    mFiles.push_back(std::move(file));
    mSupervisor.post([this] { supervise(); });
    return SUCCESS;
}

std::unique_ptr<RecordFile> RecordSink::createFile(const std::string& path)
{
    auto file = std::make_unique<RecordFile>(mName, mFormat, path, *getOutput(),
                                             [this](int error) { onFileEnded(error); });
    return file->start() == SUCCESS ? std::move(file) : nullptr;
}

void RecordSink::supervise()
{
    std::string path = mPath;
    while (mSupervisor.sleepUntil(vc::tasks::Queue::Clock::now() + pollInterval)) {
        reportLoss();
        releaseWrittenFiles();
        continueInNextFile();
        if (const std::string current = getPath(); std::exchange(path, current) != current) {
            QVX_LOG(INFO, "The recording continues in %s.", current.c_str());
            mReport(Graph::RECORD_CONTINUED);
        }
    }
}

void RecordSink::reportLoss()
{
    const bool dropping = getOutput()->isDropping();
    if (dropping && !mLossReported) {
        QVX_LOG(WARNING, "%s has a gap: the disk is too slow.", getPath().c_str());
        mReport(Graph::RECORD_DATA_LOST);
    }
    mLossReported = dropping;
}

void RecordSink::releaseWrittenFiles()
{
    std::vector<std::unique_ptr<RecordFile>> written; // destroyed without the lock, which onFileEnded() takes
    const std::lock_guard lock(mFilesLock);
    const std::size_t needed = getOutput()->isAboutToContinue() ? 2 : 1;
    while (mFiles.size() > needed && mFiles.front()->hasEnded()) {
        written.push_back(std::move(mFiles.front()));
        mFiles.erase(mFiles.begin());
    }
}

void RecordSink::continueInNextFile()
{
    Output& output = *getOutput();
    if (output.hasEnded() || output.isAboutToContinue()) return;
    const bool isCutOff = mIsCutOff.exchange(false) && mFiles.back()->hasEnded();
    // Leaves an eighth for the index and for what arrives until the next key frame.
    const std::uint64_t largest = mFiles.back()->getWriter().getLargestSize();
    const bool isLarge = largest && output.getSentBytes() > largest - largest / 8;
    if (!isLarge && !isCutOff) return;

    auto file = createFile(pathOfNextPart(mPath, ++mPart));
    if (!file) return giveUp();
    const std::lock_guard lock(mFilesLock);
    isCutOff ? output.attach(file->getSources()) : output.continueIn(file->getSources());
    mFiles.push_back(std::move(file));
}

void RecordSink::onFileEnded(int error)
{
    Output& output = *getOutput();
    if (error == EFBIG && !output.hasEnded()) { // a limit that the file system does not tell
        mIsCutOff = true;
        mReport(Graph::RECORD_DATA_LOST);
    } else if (error) {
        if (!conclude(Progress::Failed)) return;
        output.close();
        const bool isFull = error == ENOSPC || error == EDQUOT;
        mReport(isFull ? Graph::RECORD_DISK_FULL : Graph::RECORD_FAILED);
    } else if (output.hasEnded()) {
        const std::lock_guard lock(mFilesLock);
        const auto used = std::span(mFiles).first(mFiles.size() - output.isAboutToContinue());
        if (std::ranges::all_of(used, &RecordFile::hasEnded, &std::unique_ptr<RecordFile>::operator*))
            conclude(Progress::Complete);
    }
}

std::string RecordSink::getPath() const
{
    const std::lock_guard lock(mFilesLock);
    return mFiles.at(mFiles.size() - (getOutput()->isAboutToContinue() ? 2 : 1))->getWriter().getPath();
}

void RecordSink::onOutputEvent(Output::Event event)
{
    if (event == Output::EndedEmpty) {
        if (!conclude(Progress::Failed)) return;
        QVX_LOG(ERROR, "Nothing was encoded, so no file was written.");
    }
    mReport(event == Output::InputStalled ? Graph::RECORD_INPUT_STALLED : Graph::RECORD_FAILED);
}

void RecordSink::giveUp()
{
    if (conclude(Progress::Failed)) mReport(Graph::RECORD_FAILED);
}

bool RecordSink::conclude(Progress result)
{
    std::lock_guard lock(mProgressLock);
    if (mProgress != Progress::Writing) return false;
    mProgress = result;
    mProgressChanged.notify_all();
    return true;
}

QvxResult RecordSink::check(const QvxRecordParam& param, const Encoder::QvxEncoderParam& encoder)
{
    constexpr char function[] = "isRecordParamValid";
    const auto& [video, audio] = encoder;
    if (param.mFileFormat < RECORD_FORMAT_MP4 || param.mFileFormat > RECORD_FORMAT_MP3) {
        QVX_LOG_AS(function, WARNING, "Recording format %d is not supported", param.mFileFormat);
        return NOT_SUPPORTED;
    }
    if (param.mFileFormat == RECORD_FORMAT_MP3 &&
        (video.mEncoder || audio.mEncoder != Encoder::AUDIO_ENCODER_MP3)) {
        QVX_LOG_AS(function, WARNING, "MP3 format supports MP3 only and no video encoder.");
        return INVALID_PARAMETER;
    }
    const std::string path = utf8FromWide(param.mOutputPath.getString());
    std::error_code error;
    const bool existed = std::filesystem::exists(path, error);
    const bool writable = std::ofstream(path, std::ios::binary | std::ios::app).is_open();
    if (!existed && writable) std::filesystem::remove(path, error);
    if (!writable) QVX_LOG_AS(function, WARNING, "Invalid output path.");
    return writable ? SUCCESS : INVALID_PARAMETER;
}

void RecordSink::drain()
{
    const Output& output = *getOutput();
    for (int round = 0; round < maxDrainRounds && !output.hasEnded(); ++round) {
        const GstClockTimeDiff progress = output.getVideoProgress();
        const auto end = std::chrono::steady_clock::now() + drainTimeout;
        while (!output.hasEnded() && std::chrono::steady_clock::now() < end)
            if (waitForEnd(10ms)) return;
        if (output.getVideoProgress() == progress) break;
    }
}

bool RecordSink::finish()
{
    drain();
    Output& output = *getOutput();
    const bool lacksVideo = output.hasVideo() && output.getVideoProgress() == G_MININT64;
    const bool lacksFrames = !output.hasEnded() || lacksVideo;
    output.close();
    // Giving up a blocked disk would gain nothing: the write cannot be interrupted.
    unsigned steps = 0;
    while (!waitForEnd(closeTimeout) && isDiskBusy(steps)) {
    }
    mSupervisor.stop();
    reportLoss();
    if (conclude(Progress::Failed)) {
        QVX_LOG(WARNING, "%s has ended before it was complete.", getPath().c_str());
        mReport(Graph::RECORD_FAILED);
    }
    if (mProgress != Progress::Complete) return false;
    if (lacksFrames) {
        QVX_LOG(WARNING, "%s lacks %s: the encoder is too slow.", getPath().c_str(),
                lacksVideo ? "its video" : "its last frames");
        mReport(Graph::RECORD_DATA_LOST);
    }
    return true;
}

bool RecordSink::isDiskBusy(unsigned& steps) const
{
    const std::lock_guard lock(mFilesLock);
    unsigned now = 0;
    bool isBusy = false;
    for (const auto& file : mFiles) {
        const unsigned ofFile = file->getDiskSteps();
        now += ofFile;
        isBusy = isBusy || ofFile % 2;
    }
    return std::exchange(steps, now) != now || isBusy;
}

bool RecordSink::waitForEnd(std::chrono::milliseconds timeout)
{
    std::unique_lock lock(mProgressLock);
    return mProgressChanged.wait_for(lock, timeout, [this] { return mProgress != Progress::Writing; });
}

} // namespace QVXSDK::Sink
