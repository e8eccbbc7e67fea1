#include "web/admission/RefusalLog.h"
#include <QDebug>

RefusalLog::RefusalLog()
{
    m_minute.setSingleShot(true);
    m_minute.setInterval(std::chrono::minutes(1));
    m_minute.callOnTimeout([this] { writeCount(); });
}

void RefusalLog::add(const char* refusal, const QString& peer)
{
    m_refusal = refusal;
    m_peer = peer;
    if (m_minute.isActive()) {
        ++m_unwritten;
        return;
    }
    qWarning() << refusal << peer;
    m_minute.start();
}

void RefusalLog::writeCount()
{
    if (m_unwritten == 0) return;
    qWarning() << m_refusal << m_peer << "and others. Refusals in a minute:" << std::exchange(m_unwritten, 0);
    m_minute.start();
}
