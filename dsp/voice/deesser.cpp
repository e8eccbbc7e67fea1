#include "dsp/voice/deesser.h"
#include "dsp/voice/highbandlimiter.h"
#include "dsp/voice/splitbanddeesser.h"

using qvxafx::DeEsser;

Deesser::Deesser(int sampleRate, libqvxvoice::DeesserType type) : type_(type)
{
    if (type == libqvxvoice::SplitBand) {
        split_ = std::make_unique<DeEsser>(sampleRate);
    } else {
        single_ = std::make_unique<HighBandLimiter>(sampleRate);
    }
}

Deesser::~Deesser() = default;
Deesser::Deesser(Deesser&&) noexcept = default;

void Deesser::prepare()
{
    if (split_) split_->reset();
    if (single_) single_->prepare();
}

void Deesser::process(std::span<float> samples)
{
    if (split_) split_->process(samples);
    if (single_) single_->process(samples);
}

void Deesser::process(short* samples, long count)
{
    vc::dsp::processShorts({samples, size_t(count > 0 ? count : 0)},
                           [this](auto floats) { process(floats); });
}

#define VC_SINGLE(Setting, field)                                                                            \
    void Deesser::set##Setting(int value)                                                                    \
    {                                                                                                        \
        if (single_) single_->field = value;                                                                 \
    }                                                                                                        \
    void Deesser::get##Setting(int& value) const                                                             \
    {                                                                                                        \
        if (single_) value = single_->field;                                                                 \
    }
VC_SINGLE(EnhanceVocal, enhanceDb)
VC_SINGLE(AttackTime, attack)
VC_SINGLE(ReleaseTime, release)
#undef VC_SINGLE

template <>
VC_API void Deesser::setThreshold<int>(int db)
{
    if (single_) single_->thresholdDb = db;
}
template <>
VC_API void Deesser::getThreshold<int>(int& db) const
{
    if (single_) db = single_->thresholdDb;
}
template <>
VC_API void Deesser::setFrequency<int>(int hz)
{
    if (single_) single_->frequency = hz;
}
template <>
VC_API void Deesser::getFrequency<int>(int& hz) const
{
    if (single_) hz = single_->frequency;
}

template <>
VC_API void Deesser::setThreshold<float>(float db)
{
    if (split_) split_->setParameter(DeEsser::threshold, db);
}
template <>
VC_API void Deesser::getThreshold<float>(float& db) const
{
    if (split_) split_->getParameter("threshold", db);
}
template <>
VC_API void Deesser::setFrequency<float>(float hz)
{
    if (split_) split_->setParameter(DeEsser::frequency, hz);
}
template <>
VC_API void Deesser::getFrequency<float>(float& hz) const
{
    if (split_) split_->getParameter("freq", hz);
}

void Deesser::setRange(float db)
{
    if (split_) split_->setParameter(DeEsser::range, db);
}

void Deesser::getRange(float& db) const
{
    if (split_) split_->getParameter("range", db);
}

void Deesser::setMonitor(bool on)
{
    if (split_) split_->setParameter(DeEsser::monitor, on);
}

void Deesser::getMonitor(bool& on) const
{
    float value;
    if (split_ && split_->getParameter("monitor", value) == qvxafx::Result::success) on = value > 0.5f;
}
