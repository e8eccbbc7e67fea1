#include "qvxAiDetector/qvxfacelandmark.h"
#include "platform/log/log.h"
#include "platform/text/text.h"
#include "qvxAiDetector/facefinder.h"
#include <algorithm>
#include <cstdio>
#include <cstring>
#include <mutex>
#include <numbers>

using namespace vc::detector;

static_assert(sizeof(FaceBox) == 16 && sizeof(FaceLandmarks68) == 544 && sizeof(RefinedFaceMesh) == 3832);

namespace {

std::mutex g_mtxFaceLandmark; // serialises creation and deletion
int g_nFaceLandmarkInstanceCount = 0;
std::string g_lastFailure; // callers retry ten times a second; a repeated failure is logged once

// A face whose points all moved less than this is reported where it was, so that a still face does not
// jitter.
constexpr float stillLandmarks = 0.004f; // of the frame's width and height
constexpr float stillMesh = 3;           // pixels

using Landmarks = std::array<Point, 68>; // in fractions of the analysed frame

bool isStill(const Landmarks& a, const Landmarks& b)
{
    return std::ranges::equal(a, b, [](Point p, Point q) { return distance(p, q) < stillLandmarks; });
}

bool isStill(const RefinedFaceMesh& a, const RefinedFaceMesh& b)
{
    for (int i = 0; i < a.count; ++i)
        if (std::hypot(a.x[i] - b.x[i], a.y[i] - b.y[i]) >= stillMesh) return false;
    return true;
}

// Returns `current` with each still record replaced by its predecessor, which serves only once.
template <class Record>
std::vector<Record> holdStill(std::vector<Record> current, std::vector<Record> previous)
{
    for (Record& record : current) {
        const auto found =
            std::ranges::find_if(previous, [&](const Record& old) { return isStill(record, old); });
        if (found == previous.end()) continue;
        record = *found;
        previous.erase(found);
    }
    return current;
}

// The way back from the analysed frame to the caller's.
struct Orientation {
    Turn turn = Turn::none;
    float width = 0, height = 0; // of the analysed frame

    Point restore(Point p) const
    {
        const Point byTurn[] = {p, {p.y, width - p.x}, {width - p.x, height - p.y}, {height - p.y, p.x}};
        return byTurn[int(turn)];
    }
    float rollOf(Point leftEye, Point rightEye) const
    {
        const float clockwise = std::atan2(rightEye.y - leftEye.y, rightEye.x - leftEye.x);
        return 90 * float(turn) - clockwise * 180 / std::numbers::pi_v<float>;
    }
};

} // namespace

struct FaceLandmarkDetector {
    int32_t count = 0; // first, because callers may read it through the handle
    std::vector<FaceBox> boxes;
    std::vector<FaceLandmarks68> landmarks;
    std::vector<float> angles;

    explicit FaceLandmarkDetector(const ModelFolder& folder) : finder_(folder)
    {
        boxes.reserve(1); // the array is never null, even when it is empty
    }

    void detect(const Image& image, Turn turn)
    {
        faces_ = finder_.find(image);
        orientation_ = {turn, float(image.width), float(image.height)};
        std::vector<Landmarks> found(faces_.size());
        for (size_t i = 0; i < found.size(); ++i)
            for (size_t j = 0; j < found[i].size(); ++j) {
                const Point point = faces_[i].landmark(j);
                found[i][j] = {point.x / orientation_.width, point.y / orientation_.height};
            }
        heldLandmarks_ = holdStill(std::move(found), heldLandmarks_);

        count = int32_t(faces_.size());
        boxes.clear();
        landmarks.clear();
        angles.clear();
        for (size_t i = 0; i < faces_.size(); ++i) publish(faces_[i].box, heldLandmarks_[i]);
    }

    // Returns null if the meshes of the last detection were taken already.
    const std::vector<RefinedFaceMesh>* takeMeshes()
    {
        if (faces_.empty()) return nullptr;
        std::vector<RefinedFaceMesh> meshes;
        for (const Face& face : faces_) {
            RefinedFaceMesh& mesh = meshes.emplace_back(RefinedFaceMesh{int64_t(face.mesh.size())});
            for (size_t i = 0; i < face.mesh.size(); ++i) {
                const Point point = orientation_.restore(face.mesh[i]);
                mesh.x[i] = int32_t(point.x);
                mesh.y[i] = int32_t(point.y);
            }
        }
        faces_.clear();
        return &(heldMeshes_ = holdStill(std::move(meshes), heldMeshes_));
    }

private:
    void publish(const Box& box, Landmarks points)
    {
        boxes.push_back(
            {std::round(box.x), std::round(box.y), std::round(box.width), std::round(box.height)});
        FaceLandmarks68& record = landmarks.emplace_back();
        for (size_t i = 0; i < points.size(); ++i) {
            points[i] = {points[i].x * orientation_.width, points[i].y * orientation_.height};
            const Point restored = orientation_.restore(points[i]);
            record.x[i] = restored.x;
            record.y[i] = restored.y;
        }
        // From the held points, so that the angle of a still face is still too.
        angles.push_back(orientation_.rollOf(points[36], points[45]));
    }

    FaceFinder finder_;
    Orientation orientation_;
    std::vector<Face> faces_;
    std::vector<Landmarks> heldLandmarks_;
    std::vector<RefinedFaceMesh> heldMeshes_;
};

FaceLandmarkDetector* qvxCreateFaceLandmarkDetector(void*, const char* modelFolder, const char*)
{
    if (!modelFolder) return nullptr;
    const std::lock_guard lock(g_mtxFaceLandmark);
    try {
        auto detector = std::make_unique<FaceLandmarkDetector>(ModelFolder(modelFolder, "FaceModels"));
        ++g_nFaceLandmarkInstanceCount;
        VC_LOG(Info, "qvxCreateFaceLandmarkDetector g_nFaceLandmarkInstanceCount = %d",
               g_nFaceLandmarkInstanceCount);
        g_lastFailure.clear();
        return detector.release();
    } catch (const std::exception& error) {
        if (g_lastFailure != error.what()) VC_LOG(Error, "Cannot load the face models: %s", error.what());
        g_lastFailure = error.what();
        return nullptr;
    }
}

FaceLandmarkDetector* qvxCreateFaceLandmarkDetectorW(void*, const char16_t* modelFolder, const char16_t*)
{
    if (!modelFolder) return nullptr;
    return qvxCreateFaceLandmarkDetector(nullptr, vc::text::toUtf8(modelFolder).c_str(), nullptr);
}

void qvxDeleteFaceLandmarkDetector(FaceLandmarkDetector* detector)
{
    if (!detector) return;
    const std::lock_guard lock(g_mtxFaceLandmark);
    const std::unique_ptr<FaceLandmarkDetector> owner(detector);
    --g_nFaceLandmarkInstanceCount;
    VC_LOG(Info, "qvxDeleteFaceLandmarkDetector g_nFaceLandmarkInstanceCount = %d",
           g_nFaceLandmarkInstanceCount);
}

int qvxFaceDetect(FaceLandmarkDetector* detector, const uint8_t* pixels, int width, int height, int,
                  bool rotate, int rotationCode)
{
    if (!detector) return -1;
    if (!pixels) {
        std::puts("Input image is a NULL pointer");
        return detector->count;
    }
    if (width <= 0 || height <= 0) return -1;
    try {
        const Turn turn = turnOf(rotationCode);
        detector->detect(Image{pixels, width, height, true}.turned(rotate ? turn : Turn::none), turn);
        return detector->count;
    } catch (const std::exception& error) {
        VC_LOG(Error, "Face detection failed: %s", error.what());
        return -1;
    }
}

int qvxGetDetectedFaceNumber(const FaceLandmarkDetector* detector)
{
    return detector ? detector->count : -1;
}

const FaceBox* qvxGetFaceBoundingbox(const FaceLandmarkDetector* detector)
{
    return detector ? detector->boxes.data() : nullptr;
}

float qvxGetFaceAngle(const FaceLandmarkDetector* detector, int index)
{
    return detector && index >= 0 && index < detector->count ? detector->angles[index] : -1;
}

const FaceLandmarks68* qvxGetFaceLandmark(const FaceLandmarkDetector* detector, const FaceBox* box)
{
    if (!detector || !box) return nullptr;
    for (int i = detector->count - 1; i >= 0; --i)
        if (std::memcmp(&detector->boxes[i], box, sizeof *box) == 0) return &detector->landmarks[i];
    return nullptr;
}

int qvxGetRefinedFaceLandmarkArray(FaceLandmarkDetector* detector, RefinedFaceMesh* meshes, uint64_t capacity)
{
    if (!detector || !meshes) {
        VC_LOG(Error, "%s", detector ? "The pExistingArray is empty" : "The detector is not valid");
        return -1;
    }
    if (detector->count == 0) return 0;
    const std::vector<RefinedFaceMesh>* const built = detector->takeMeshes();
    if (!built) {
        VC_LOG(Error, "The refined face landmarks are not valid");
        return -1;
    }
    std::copy_n(built->begin(), std::min<uint64_t>(capacity, built->size()), meshes);
    return int(built->size());
}

int qvxFaceLandmarkDetect(const FaceLandmarkDetector* detector, ...)
{
    return detector ? 68 : -1;
}

// clang-format off
float qvxGetFaceConfidence(const FaceLandmarkDetector*, ...) { return 1; }
int qvxGetFaceLandmark3D(const FaceLandmarkDetector*, ...) { return 1; }
int qvxGetPerformance(const FaceLandmarkDetector*, ...) { return 1; }
int qvxSetPerformance(const FaceLandmarkDetector*, ...) { return 1; }
int qvxSetTargetCPU(const FaceLandmarkDetector*, ...) { return 1; }
int qvxSetTargetOPENCL(const FaceLandmarkDetector*, ...) { return 1; }
int qvxSmoothSkin(const FaceLandmarkDetector*, ...) { return 1; }
int qvxSetTargetCUDA(const FaceLandmarkDetector*, ...) { return 0; }
int qvxFaceWarp(const FaceLandmarkDetector*, ...) { return 0; }
int qvxSetModelDLIB(const FaceLandmarkDetector*, ...) { return 0; }
int qvxSetModelLAB(const FaceLandmarkDetector*, ...) { return 0; }
// clang-format on
