// The face graph: one model proposes boxes, a second fits a mesh into each.
#pragma once
#include "qvxAiDetector/image.h"
#include "qvxAiDetector/modelfolder.h"
#include <array>

namespace vc::detector {

// In pixels of the image.
struct Face {
    Box box;
    std::array<Point, 478> mesh;

    // One of the usual 68 landmarks.
    Point landmark(size_t index) const;
};

class FaceFinder {
public:
    explicit FaceFinder(const ModelFolder& folder); // throws

    // The most certain face comes first.
    std::vector<Face> find(const Image& image);

private:
    struct Candidate {
        float score;
        Box box;
        Point eyeLine; // from the left eye in the image to the right one
    };
    std::vector<Candidate> propose(const Image& image);
    std::vector<Candidate> merge(std::vector<Candidate> candidates) const;
    std::optional<Face> fitMesh(const Image& image, const Candidate& candidate);

    const float minScore_, minPresence_, maxOverlap_;
    infer::Model boxes_, mesh_;
    // For outputs 1 to 5 of the mesh model (lips, eyes, irises): the mesh points that they set.
    std::vector<std::vector<size_t>> refined_;
};

// Of two faces whose noses are closer than 0.15 of the face's width, only the larger stays.
void dropDuplicates(std::vector<Face>& faces);

} // namespace vc::detector
