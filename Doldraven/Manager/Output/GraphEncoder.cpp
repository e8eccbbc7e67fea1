#include "Doldraven/Manager/Output/GraphEncoder.h"
#include "ui/AutoLogger.h"

using namespace QVXSDK;

GraphEncoder::~GraphEncoder()
{
    if (m_id < 0) return;
    if (const int result = m_graph.destroyEncoder(m_id))
        UI_LOG(Error) << "destroyEncoder fail, result =" << result;
}

OutputResult GraphEncoder::create(const EncoderPlan& plan)
{
    if (!plan.result.ok()) {
        UI_LOG(Error) << "No usable encoder:" << plan.result.text << plan.result.code;
        return plan.result;
    }
    const auto& [video, audio] = plan.param;
    UI_LOG(Info).nospace() << "Video encoder " << video.mEncoder << ": " << video.mResultion.mWidth << "x"
                           << video.mResultion.mHeight << " at " << video.mFrameRate.mNumerator << " fps, "
                           << video.mBitrate << " kbit/s, key frame interval " << video.mKeyFrameInterval
                           << ", H.264 profile " << video.mH264Profile << "; audio encoder " << audio.mEncoder
                           << ": " << audio.mChannel << " channels, " << audio.mBitrate << " bit/s";

    int id = -1;
    if (const int result = m_graph.createEncoder(plan.param, id)) {
        UI_LOG(Error) << "createEncoder fail, result =" << result;
        return {result, OutputResult::createEncoderError};
    }
    m_id = id;
    m_fps = video.mFrameRate.mNumerator;
    if (isNvidiaEncoder(video.mEncoder)) {
        Encoder::QvxAdvancedNVENCParam advanced(video.mEncoder);
        advanced.mPreset = plan.nvidiaPreset;
        if (const int result = m_graph.setAdvancedVideoEncoderParam(m_id, advanced))
            UI_LOG(Warning) << "The NVIDIA preset was refused, result =" << result;
    }
    return {};
}

bool GraphEncoder::checkLag()
{
    Encoder::QvxEncoderStats stats;
    return m_graph.getEncoderStats(m_id, stats) == SUCCESS && m_lag.check(stats, m_fps, 1.0);
}
