// Hues are OpenCV's: 0 to 179, with green at 60.
#include "video/keyplate/keyplate.h"
#include "platform/log/log.h"
#include <algorithm>
#include <array>
#include <numeric>
#include <opencv2/imgcodecs.hpp>
#include <opencv2/imgproc.hpp>

namespace vc::video {
namespace {

constexpr int firstGreen = 30, lastGreen = 90, leastSaturation = 50, leastValue = 50;
using Histogram = std::array<int, 180>;

cv::Mat converted(const cv::Mat& image, cv::ColorConversionCodes code)
{
    cv::Mat result;
    cv::cvtColor(image, result, code);
    return result;
}

cv::Mat1b inRange(const cv::Mat3b& hsv, const cv::Scalar& low, const cv::Scalar& high)
{
    cv::Mat1b mask;
    cv::inRange(hsv, low, high, mask);
    return mask;
}

cv::Mat1b despeckled(const cv::Mat1b& mask)
{
    const cv::Mat shape = cv::getStructuringElement(cv::MORPH_ELLIPSE, {5, 5});
    cv::Mat1b result;
    cv::morphologyEx(mask, result, cv::MORPH_CLOSE, shape);
    cv::morphologyEx(result, result, cv::MORPH_OPEN, shape);
    return result;
}

// ---- Correction of a screen that leans towards cyan; the key applies the same to each frame

double smoothstep(double t)
{
    t = std::clamp(t, 0., 1.);
    return t * t * (3 - 2 * t);
}

cv::Mat3b liftShadows(const cv::Mat3b& bgr)
{
    cv::Mat unit;
    bgr.convertTo(unit, CV_32F, 1. / 255);
    cv::Mat3f lab = converted(unit, cv::COLOR_BGR2Lab);
    for (cv::Vec3f& pixel : lab) {
        const double l = std::clamp(pixel[0] / 100., 0., 1.);
        pixel[0] = float(100 * std::lerp(std::pow(l, 2. / 3), l, smoothstep((l - 0.026) / 0.948)));
    }
    cv::Mat3b result;
    converted(lab, cv::COLOR_Lab2BGR).convertTo(result, CV_8U, 255);
    return result;
}

// Squeezes the hues from green to the pivot onto green to the target, and stretches the rest up to blue.
double pivotCurve(double x)
{
    constexpr double green = 1. / 3, blue = 2. / 3, pivot = 0.5, target = 0.4, soft = 0.01;
    if (x < green - soft || x > blue) return x;
    const double low = green + (target - green) / (pivot - green) * (std::max(x, green) - green);
    const double high = target + (blue - target) / (blue - pivot) * (x - pivot);
    const auto past = [&](double corner) { return smoothstep((x - corner + soft) / (2 * soft)); };
    return std::lerp(std::lerp(x, low, past(green)), high, past(pivot));
}

cv::Mat3b compressHues(const cv::Mat3b& bgr)
{
    std::array<uchar, 180> table;
    for (int hue = 0; hue < 180; ++hue)
        table[hue] = cv::saturate_cast<uchar>(pivotCurve(hue / 180.) * 180 + 0.5);
    cv::Mat3b hsv = converted(bgr, cv::COLOR_BGR2HSV);
    for (cv::Vec3b& pixel : hsv) pixel[0] = table[pixel[0]];
    return converted(hsv, cv::COLOR_HSV2BGR);
}

// ---- Finding the screen

Histogram hueHistogram(const cv::Mat3b& hsv)
{
    Histogram counts{};
    for (const cv::Vec3b& pixel : hsv) ++counts[pixel[0]];
    return counts;
}

double countHues(const Histogram& counts, int first, int last)
{
    return std::accumulate(&counts[first], &counts[last] + 1, 0.);
}

std::vector<int> findHuePeaks(const Histogram& counts)
{
    const double total = countHues(counts, firstGreen, lastGreen);
    std::vector<int> peaks;
    for (int hue = firstGreen + 1; hue < lastGreen; ++hue)
        if (counts[hue] > std::max(counts[hue - 1], counts[hue + 1]) && counts[hue] * 10. >= total)
            peaks.push_back(hue);
    if (peaks.empty())
        peaks.push_back(int(std::max_element(&counts[firstGreen], &counts[lastGreen] + 1) - counts.data()));
    return peaks;
}

cv::Mat1b peakMask(const cv::Mat3b& hsv)
{
    cv::Mat1b mask(hsv.size(), 0);
    for (const int peak : findHuePeaks(hueHistogram(hsv)))
        mask |= inRange(hsv, cv::Scalar(std::max(peak - 5, firstGreen), leastSaturation, leastValue),
                        cv::Scalar(std::min(peak + 5, lastGreen), 255, 255));
    return despeckled(mask);
}

KeyRange estimateKeyRange(const cv::Mat3b& hsv, const cv::Mat3b& estimateHsv)
{
    const cv::Mat1b mask = peakMask(estimateHsv) & inRange(hsv, {firstGreen, 0, 0}, {lastGreen, 255, 255});
    if (!cv::countNonZero(mask)) {
        VC_LOG(Warning, "No valid green pixels found in high-confidence mask areas!");
        return {};
    }
    cv::Mat channels[3];
    cv::split(hsv, channels);
    double low[3], high[3];
    for (int c = 0; c < 3; ++c) cv::minMaxLoc(channels[c], &low[c], &high[c], nullptr, nullptr, mask);
    return {float(low[0]) / 180, float(high[0]) / 180, float(low[1]) / 255, 1, float(low[2]) / 255, 1};
}

cv::Mat1b rangeMask(const cv::Mat3b& hsv, const cv::Mat3b& estimateHsv, const KeyRange& range)
{
    // The bounds came from integers, which rounding must not turn into the next lower ones.
    const auto whole = [](float share, int scale) { return std::floor(share * double(scale) + 1e-3); };
    return despeckled(
        inRange(hsv, {whole(range.minHue, 180), whole(range.minSaturation, 255), whole(range.minValue, 255)},
                {whole(range.maxHue, 180), 255, 255}) &
        inRange(estimateHsv, {0, leastSaturation, leastValue}, {255, 255, 255}));
}

// ---- Painting over the rest

struct LineMean {
    cv::Vec3i sum;
    int count = 0;

    void add(const cv::Vec3b& hsv)
    {
        sum += cv::Vec3i(hsv);
        ++count;
    }
    cv::Vec3b colour() const
    {
        return count ? cv::Vec3b(sum[0] / count, sum[1] / count, sum[2] / count) : cv::Vec3b(60, 255, 200);
    }
};

cv::Mat3b fillOutsideMask(const cv::Mat3b& bgr, const cv::Mat3b& hsv, const cv::Mat1b& mask)
{
    std::vector<LineMean> rows(hsv.rows), columns(hsv.cols);
    for (int y = 0; y < hsv.rows; ++y)
        for (int x = 0; x < hsv.cols; ++x) {
            if (!mask(y, x)) continue;
            rows[y].add(hsv(y, x));
            columns[x].add(hsv(y, x));
        }
    cv::Mat3b fill(hsv.size());
    for (int y = 0; y < hsv.rows; ++y)
        for (int x = 0; x < hsv.cols; ++x)
            fill(y, x) = (rows[y].count >= columns[x].count ? rows[y] : columns[x]).colour();
    cv::Mat3b plate = converted(fill, cv::COLOR_HSV2BGR);
    bgr.copyTo(plate, mask);
    return plate;
}

// The range comes from HSV in 8 bits, but the key tests the plate's exact colours against it and leaves the
// rest unkeyed. Widens the range by the rounding, as far as the plate needs it.
void coverPlate(KeyRange& range, const cv::Mat3b& plate)
{
    cv::Mat unit;
    plate.convertTo(unit, CV_32F, 1. / 255);
    const KeyRange rounded = range;
    const auto widen = [](float& low, float& high, float value) {
        constexpr float noise = 1e-6f; // the key tolerates this much
        if (value < low - noise) low = value;
        if (value > high + noise) high = value;
    };
    for (const cv::Vec3f& pixel : cv::Mat3f(converted(unit, cv::COLOR_BGR2HSV))) {
        const float hue = pixel[0] / 360;
        if (hue < rounded.minHue - 1.f / 180 || hue > rounded.maxHue + 1.f / 180 ||
            pixel[1] < rounded.minSaturation - 3.f / 255)
            continue;
        widen(range.minHue, range.maxHue, hue);
        widen(range.minSaturation, range.maxSaturation, pixel[1]);
    }
}

// `estimate` is the image itself or its corrected version.
KeyRange makePlate(const cv::Mat3b& hsv, const cv::Mat3b& estimate, cv::Mat3b& plate)
{
    const cv::Mat3b estimateHsv = converted(estimate, cv::COLOR_BGR2HSV);
    KeyRange range = estimateKeyRange(hsv, estimateHsv);
    plate = fillOutsideMask(estimate, estimateHsv, rangeMask(hsv, estimateHsv, range));
    if (range.maxHue - range.minHue < 0.01f) {
        range.minHue -= 0.01f;
        range.minSaturation = std::max(range.minSaturation - 0.01f, 0.f);
        range.minValue = std::max(range.minValue - 0.01f, 0.f);
    }
    return range;
}

} // namespace
} // namespace vc::video

bool vcEstimateKeyPlates(std::span<const uint8_t> file, vc::video::KeyPlates& result)
try {
    using namespace vc::video;
    if (file.empty()) return false;
    const cv::Mat bgr = cv::imdecode(cv::_InputArray(file.data(), int(file.size())),
                                     cv::IMREAD_COLOR | cv::IMREAD_IGNORE_ORIENTATION);
    if (bgr.empty()) return false;
    const cv::Mat3b hsv = converted(bgr, cv::COLOR_BGR2HSV);
    cv::Mat3b plates[2];
    result.range = makePlate(hsv, bgr, plates[0]);
    result.corrected = countHues(hueHistogram(hsv), 76, 89) * 10 > double(hsv.total());
    plates[1] = plates[0];
    if (result.corrected) result.range = makePlate(hsv, compressHues(liftShadows(bgr)), plates[1]);
    coverPlate(result.range, plates[0]);
    for (int i = 0; i < 2; ++i)
        if (!cv::imencode(".bmp", converted(plates[i], cv::COLOR_BGR2BGRA), result.files[i])) return false;
    return true;
} catch (const std::exception& error) {
    VC_LOG(Warning, "Cannot estimate the chroma key's background: %s", error.what());
    return false;
}
