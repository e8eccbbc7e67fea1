#include "web/TextChannel.h"

#include <QDataStream>

static constexpr std::size_t CAPACITY = 1024;

TextChannel::TextChannel(const QString& key) : m_channel(vc::Channel::share(key.toStdString(), CAPACITY))
{
    if (!m_channel) qWarning("Cannot open the channel %s: %s", qPrintable(key), std::strerror(errno));
}

bool TextChannel::write(const QString& text)
{
    QByteArray encoded;
    QDataStream stream(&encoded, QIODevice::WriteOnly);
    stream << text;
    const std::span<std::byte> memory = m_channel.bytes();
    if (std::size_t(encoded.size()) > memory.size()) return false;
    return m_channel.locked([&] { std::memcpy(memory.data(), encoded.data(), std::size_t(encoded.size())); });
}

QString TextChannel::take()
{
    const std::span<std::byte> memory = m_channel.bytes();
    QByteArray encoded(qsizetype(memory.size()), Qt::Uninitialized);
    if (!m_channel || !m_channel.locked([&] {
            std::memcpy(encoded.data(), memory.data(), memory.size());
            std::ranges::fill(memory, std::byte());
        }))
        return {};
    QString text;
    QDataStream stream(encoded);
    stream >> text;
    return text;
}
