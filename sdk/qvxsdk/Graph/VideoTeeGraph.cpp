#include "qvxsdk/Graph/VideoTeeGraph.h"
#include "qvxsdk/Pipeline/Chain.h"
#include "qvxsdk/Pipeline/GstHelper.h"
#include "qvxsdk/Pipeline/TeeBranch.h"
#include <qvxsdk/QvxResult.h>

namespace QVXSDK::Graph {
namespace {

constexpr unsigned maxQueuedFrames = 15;
constexpr int blackBackground = 1;

} // namespace

VideoTeeGraph::VideoTeeGraph(const std::string& name, const Format& format)
    : BasePipeline(name, false, false), mFormat(format)
{
}

QvxResult VideoTeeGraph::implementPipeline()
{
    Chain chain(getPipeline());
    mInput = chain.addProxySrc(maxQueuedFrames);
    GstElement* const backdrop =
        mFormat.onBlack ? chain.add(GstHelper::getTransformationName(mFormat.api)) : nullptr;
    if (backdrop)
        g_object_set(backdrop, "background", blackBackground, "ignore-alpha", mFormat.ignoreAlpha, nullptr);
    chain.add(GstHelper::getConvertName(mFormat.api));
    chain.add(GstHelper::getDownloadName(mFormat.api));
    chain.addCaps(parseCaps("video/x-raw, format=" + mFormat.name +
                            (mFormat.colorimetry.empty() ? "" : ", colorimetry=" + mFormat.colorimetry) +
                            ", interlace-mode=progressive"));
    mTee = chain.add("tee");
    if (!chain.isComplete()) return CREATE_FAILED;
    g_object_set(mTee, "allow-not-linked", TRUE, nullptr);
    return SUCCESS;
}

void VideoTeeGraph::setProxySink(GstElement* proxysink)
{
    g_object_set(mInput, "proxysink", proxysink, nullptr);
}

GstElement* VideoTeeGraph::addBranch()
{
    GstElement* const proxysink = GstHelper::createElement(getPipeline(), "proxysink");
    if (!proxysink) return nullptr;
    gst_element_sync_state_with_parent(proxysink);
    ++mBranches;
    return proxysink;
}

void VideoTeeGraph::linkBranch(GstElement* proxysink)
{
    linkToTee(mTee, proxysink);
}

void VideoTeeGraph::removeBranch(GstElement* proxysink)
{
    endTeeBranch(proxysink);
    --mBranches;
}

} // namespace QVXSDK::Graph
