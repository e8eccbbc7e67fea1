#include "qvxAiDetector/qvxhumandetector.h"
#include "platform/log/log.h"
#include "platform/text/text.h"
#include "qvxAiDetector/image.h"
#include "qvxAiDetector/modelfolder.h"
#include <algorithm>
#include <cstdio>
#include <mutex>

using namespace vc::detector;

namespace {

constexpr int inputSize = 300;

struct Person {
    Box box; // in fractions of the frame
    float score;
};

// The default boxes of the single-shot detector, in the order of its outputs. x and y are their centres.
std::vector<Box> makeAnchors()
{
    constexpr int grids[] = {19, 10, 5, 3, 2, 1};
    struct Kind {
        float aspect, size;
    };
    std::vector<Box> anchors;
    for (int layer = 0; layer < 6; ++layer) {
        const float size = .2f + .15f * float(layer), between = std::sqrt(size * std::min(size + .15f, 1.f));
        std::vector<Kind> kinds = {{1, layer == 0 ? .1f : size}, {2, size}, {.5f, size}};
        if (layer > 0) kinds.insert(kinds.end(), {{3, size}, {1.f / 3, size}, {1, between}});
        const int grid = grids[layer];
        for (int cell = 0; cell < grid * grid; ++cell)
            for (const Kind& kind : kinds)
                anchors.push_back({(float(cell % grid) + .5f) / float(grid),
                                   (float(cell / grid) + .5f) / float(grid),
                                   kind.size * std::sqrt(kind.aspect), kind.size / std::sqrt(kind.aspect)});
    }
    return anchors;
}

class PersonFinder {
public:
    PersonFinder(const ModelFolder& folder, float minScore)
        : model_(folder.bytes("param-ahd-m")), minScore_(minScore),
          maxOverlap_(folder.setting("param-ahd-g", "max_overlap"))
    {
        const std::vector<std::string> labels = folder.lines("param-ahd-c");
        classes_ = labels.size();
        personClass_ = size_t(std::ranges::find(labels, "Person") - labels.begin());
        if (personClass_ == classes_) throw std::runtime_error("the label map has no class \"Person\"");
        expectShape(model_.input(), {1, inputSize, inputSize, 3});
        expectShape(model_.output(0), {1, int(anchors_.size()), 4});
        expectShape(model_.output(1), {1, int(anchors_.size()), int(classes_)});
    }

    std::vector<Person> find(const Image& image)
    {
        const Crop whole{{}, {float(image.width) / inputSize, 0}, {0, float(image.height) / inputSize}};
        sample(image, whole, -1, model_.input());
        model_.run();
        std::vector<Person> candidates, people;
        for (size_t i = 0; i < anchors_.size(); ++i)
            if (const float score = sigmoid(model_.output(1).values[i * classes_ + personClass_]);
                score >= minScore_)
                candidates.push_back({decode(anchors_[i], &model_.output(0).values[4 * i]), score});
        std::ranges::sort(candidates, std::greater(), &Person::score);
        for (const Person& candidate : candidates) {
            const auto covers = [&](const Person& better) {
                return overlap(better.box, candidate.box) > maxOverlap_;
            };
            if (std::ranges::none_of(people, covers)) people.push_back(candidate);
        }
        return people;
    }

private:
    // The model gives y, x, height and width relative to the anchor, scaled by 10, 10, 5 and 5.
    static Box decode(const Box& anchor, const float* value)
    {
        const float height = std::exp(value[2] / 5) * anchor.height,
                    width = std::exp(value[3] / 5) * anchor.width;
        return {anchor.x + value[1] / 10 * anchor.width - width / 2,
                anchor.y + value[0] / 10 * anchor.height - height / 2, width, height};
    }

    vc::infer::Model model_;
    const float minScore_, maxOverlap_;
    const std::vector<Box> anchors_ = makeAnchors();
    size_t classes_, personClass_;
};

HumanBox toPixels(const Box& box, float width, float height, bool turned)
{
    const HumanBox upright{box.x * width, box.y * height, (box.x + box.width) * width,
                           (box.y + box.height) * height};
    if (!turned) return upright;
    return {width - upright.left, height - upright.top, width - upright.right, height - upright.bottom};
}

} // namespace

class CQvxHumanDect {
public:
    std::mutex mutex;
    std::optional<PersonFinder> finder;
};

CQvxHumanDect* qvxCreateHumanDetector()
{
    return new (std::nothrow) CQvxHumanDect;
}

void qvxDeleteHumanDetector(CQvxHumanDect* detector)
{
    delete detector;
}

int qvxHumanDectInit(CQvxHumanDect* detector, int, float minScore, const char* modelFolder)
{
    if (!detector || !modelFolder) return -1;
    const std::lock_guard lock(detector->mutex);
    if (detector->finder) return 0;
    // Older callers name a file of the folder.
    constexpr std::string_view legacyFile = "/param-ahd-1";
    std::string folder = modelFolder;
    if (const size_t at = folder.find(legacyFile); at != folder.npos) folder.erase(at, legacyFile.size());
    try {
        detector->finder.emplace(ModelFolder(folder, "HumanModels"), minScore);
        return 0;
    } catch (const std::exception& error) {
        VC_LOG(Error, "Cannot load the human detection model: %s", error.what());
        return -1;
    }
}

int qvxHumanDectInitW(CQvxHumanDect* detector, int, float minScore, const char16_t* modelFolder)
{
    return modelFolder ? qvxHumanDectInit(detector, 0, minScore, vc::text::toUtf8(modelFolder).c_str()) : -1;
}

int qvxHumanDetect(CQvxHumanDect* detector, const uint8_t* pixels, int width, int height, int* count,
                   HumanBox** boxes, float** scores, int rgb, int rotationCode)
{
    if (!detector) return -1;
    const std::lock_guard lock(detector->mutex);
    if (!detector->finder) return 0;
    if (!pixels) {
        std::puts("Input image is a NULL pointer");
        return 0;
    }
    if (!boxes || !scores || width <= 0 || height <= 0) return -1;
    try {
        const bool turned = turnOf(rotationCode) == Turn::half;
        const std::vector<Person> people = detector->finder->find(
            Image{pixels, width, height, !rgb}.turned(turned && !rgb ? Turn::half : Turn::none));
        auto newBoxes = std::make_unique<HumanBox[]>(people.size());
        auto newScores = std::make_unique<float[]>(people.size());
        for (size_t i = 0; i < people.size(); ++i) {
            newBoxes[i] = toPixels(people[i].box, float(width), float(height), turned);
            newScores[i] = people[i].score;
        }
        if (count) *count = int(people.size());
        *boxes = newBoxes.release();
        *scores = newScores.release();
        return 0;
    } catch (const std::exception& error) {
        VC_LOG(Error, "Human detection failed: %s", error.what());
        return -1;
    }
}

void qvxFreeHumanDetectData(CQvxHumanDect* detector, HumanBox* boxes, float* scores)
{
    if (!detector) return;
    delete[] boxes;
    delete[] scores;
}

void qvxHumanDectUnInit(void**) {}
