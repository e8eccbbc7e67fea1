// The video of a graph for its encoders, converted once for all of them:
//
//     proxysrc ! convert ! download ! tee, a proxysink for each encoder
//
// The first encoder decides the format; others convert it themselves if they need to.
#pragma once
#include "qvxsdk/Pipeline/BasePipeline.h"
#include <qvxsdk/Graph/QvxGraphicsAPI.h>
#include <qvxsdk/QvxFormat.h>
#include <qvxsdk/QvxResolution.h>
#include <qvxsdk/QvxResult.h>

namespace QVXSDK::Graph {

class VideoTeeGraph final : public BasePipeline {
public:
    struct Format {
        QvxGraphicsAPI api;
        std::string name;        // "I420"
        std::string colorimetry; // may be empty
        bool onBlack;            // the graph's background is transparent
        bool ignoreAlpha;
    };
    VideoTeeGraph(const std::string& name, const Format& format);
    ~VideoTeeGraph() override { endPipeline(); }

    void setProxySink(GstElement* proxysink); // of the main pipeline, once created
    const std::string& getOutputFormat() const { return mFormat.name; }

    // Returns a "proxysink" for an encoder, or null on failure. No frames flow until it is linked.
    GstElement* addBranch();
    void linkBranch(GstElement* proxysink);
    // The encoder receives the frames in flight, then EOS.
    void removeBranch(GstElement* proxysink);
    int getBranchCount() const { return mBranches; }

private:
    QvxResult implementPipeline() override;

    const Format mFormat;
    GstElement* mInput = nullptr;
    GstElement* mTee = nullptr;
    int mBranches = 0;
};

} // namespace QVXSDK::Graph
