#include "qvxAiDetector/facefinder.h"
#include <algorithm>

namespace vc::detector {
namespace {

constexpr const char* graphFile = "param-afd-g";
constexpr int inputSize = 192;     // of both models
constexpr int grid = 48;           // the box model has one anchor at the centre of each cell
constexpr int boxValues = 16;      // centre, size, and six key points that begin with the eyes
constexpr size_t basePoints = 468; // the mesh without the irises
constexpr size_t presenceOutput = 6;
constexpr size_t maxFaces = 50;
constexpr float cropMargin = 1.5f; // the mesh model was trained on crops of this multiple of the box

constexpr uint16_t meshPointOfLandmark[68] = {
    162, 234, 93,  58,  172, 136, 149, 148, 152, 377, 378, 365, 397, 288, 323, 454, 389, // jaw
    71,  63,  105, 66,  107, 336, 296, 334, 293, 301,                                    // brows
    168, 197, 5,   4,   75,  97,  2,   326, 305,                                         // nose
    33,  160, 158, 133, 153, 144, 362, 385, 387, 263, 373, 380,                          // eyes
    61,  39,  37,  0,   267, 269, 291, 405, 314, 17,  84,  181,                          // outer lips
    78,  82,  13,  312, 308, 317, 14,  87};                                              // inner lips

float jawArea(const Face& face)
{
    float twice = 0;
    for (size_t i = 0; i < 17; ++i) {
        const Point a = face.landmark(i), b = face.landmark((i + 1) % 17);
        twice += a.x * b.y - b.x * a.y;
    }
    return std::abs(twice) / 2;
}

// Rejects NaN and values that would overflow the callers' integers, which a damaged model can produce.
bool isPlausible(const Face& face)
{
    const auto valid = [](Point point) { return std::abs(point.x) < 1e6f && std::abs(point.y) < 1e6f; };
    return valid({face.box.x, face.box.y}) && valid({face.box.width, face.box.height}) &&
           std::ranges::all_of(face.mesh, valid);
}

} // namespace

Point Face::landmark(size_t index) const
{
    return mesh[meshPointOfLandmark[index]];
}

FaceFinder::FaceFinder(const ModelFolder& folder)
    : minScore_(folder.setting(graphFile, "min_score")),
      minPresence_(folder.setting(graphFile, "min_presence")),
      maxOverlap_(folder.setting(graphFile, "max_overlap")), boxes_(folder.bytes("param-afd-m")),
      mesh_(folder.bytes("param-amk-m"))
{
    expectShape(boxes_.input(), {1, inputSize, inputSize, 3});
    expectShape(boxes_.output(0), {1, grid * grid, boxValues});
    expectShape(boxes_.output(1), {1, grid * grid, 1});
    expectShape(mesh_.input(), {1, inputSize, inputSize, 3});
    expectShape(mesh_.output(0), {1, 1, 1, 3 * basePoints});

    // The model crops lips and eyes around the very points that it then refines.
    for (infer::CustomOptions& options : mesh_.customOptions("Landmarks2TransformMatrix")) {
        std::vector<size_t>& points = refined_.emplace_back();
        for (const double index : options["subset_idxs"])
            points.push_back(std::min(size_t(index), basePoints));
    }
    refined_.push_back({468, 469, 470, 471, 472});
    refined_.push_back({473, 474, 475, 476, 477});
    for (size_t i = 0; i < refined_.size(); ++i)
        expectShape(mesh_.output(i + 1), {1, 1, 1, 2 * int(refined_[i].size())});
    expectShape(mesh_.output(presenceOutput), {1, 1, 1, 1});
}

std::vector<Face> FaceFinder::find(const Image& image)
{
    std::vector<Face> faces;
    for (const Candidate& candidate : merge(propose(image)))
        if (const auto face = fitMesh(image, candidate)) faces.push_back(*face);
    dropDuplicates(faces);
    return faces;
}

std::vector<FaceFinder::Candidate> FaceFinder::propose(const Image& image)
{
    const float side = float(std::max(image.width, image.height)), scale = side / inputSize;
    const Crop crop = Crop::square({float(image.width) / 2, float(image.height) / 2}, side, 0, inputSize);
    sample(image, crop, -1, boxes_.input());
    boxes_.run();

    std::vector<Candidate> candidates;
    const std::span<float> logits = boxes_.output(1).values, boxes = boxes_.output(0).values;
    for (int anchor = 0; anchor < grid * grid; ++anchor) {
        const float score = sigmoid(logits[anchor]);
        if (!(score >= minScore_)) continue;
        constexpr float cell = float(inputSize) / grid;
        const float* const value = &boxes[anchor * boxValues];
        const Point corner = crop((float(anchor % grid) + .5f) * cell + value[0] - value[2] / 2,
                                  (float(anchor / grid) + .5f) * cell + value[1] - value[3] / 2);
        candidates.push_back({score,
                              {corner.x, corner.y, value[2] * scale, value[3] * scale},
                              {value[6] - value[4], value[7] - value[5]}});
    }
    return candidates;
}

// Averages overlapping candidates by their scores, which jitters less than keeping only the best.
std::vector<FaceFinder::Candidate> FaceFinder::merge(std::vector<Candidate> candidates) const
{
    std::ranges::sort(candidates, std::greater(), &Candidate::score);
    std::vector<Candidate> merged;
    while (!candidates.empty() && merged.size() < maxFaces) {
        const Box best = candidates.front().box;
        Candidate mean = candidates.front();
        candidates.erase(candidates.begin());
        std::erase_if(candidates, [&](const Candidate& other) {
            if (!(overlap(best, other.box) > maxOverlap_)) return false;
            const float share = other.score / (mean.score += other.score);
            for (const auto member : {&Box::x, &Box::y, &Box::width, &Box::height})
                mean.box.*member = std::lerp(mean.box.*member, other.box.*member, share);
            for (const auto member : {&Point::x, &Point::y})
                mean.eyeLine.*member = std::lerp(mean.eyeLine.*member, other.eyeLine.*member, share);
            return true;
        });
        merged.push_back(mean);
    }
    return merged;
}

std::optional<Face> FaceFinder::fitMesh(const Image& image, const Candidate& candidate)
{
    const Box& box = candidate.box;
    const Crop crop = Crop::square({box.x + box.width / 2, box.y + box.height / 2},
                                   cropMargin * std::max(box.width, box.height),
                                   std::atan2(candidate.eyeLine.y, candidate.eyeLine.x), inputSize);
    sample(image, crop, 0, mesh_.input());
    mesh_.run();
    if (!(sigmoid(mesh_.output(presenceOutput).values[0]) >= minPresence_)) return {};

    Face face{box};
    const std::span<float> base = mesh_.output(0).values;
    for (size_t i = 0; i < basePoints; ++i) face.mesh[i] = crop(base[3 * i], base[3 * i + 1]);
    for (size_t region = 0; region < refined_.size(); ++region) {
        const std::span<float> points = mesh_.output(region + 1).values;
        for (size_t i = 0; i < refined_[region].size(); ++i)
            face.mesh[refined_[region][i]] = crop(points[2 * i], points[2 * i + 1]);
    }
    return isPlausible(face) ? std::optional(face) : std::nullopt;
}

void dropDuplicates(std::vector<Face>& faces)
{
    std::vector<Face> kept;
    for (const Face& face : faces) {
        const auto replaces = [&](const Face& other) {
            const float area = jawArea(face), otherArea = jawArea(other);
            const bool larger = otherArea > area || (otherArea == area && &other < &face);
            return larger && distance(face.landmark(30), other.landmark(30)) <
                                 0.15f * distance(other.landmark(0), other.landmark(16));
        };
        if (std::ranges::none_of(faces, replaces)) kept.push_back(face);
    }
    faces = std::move(kept);
}

} // namespace vc::detector
