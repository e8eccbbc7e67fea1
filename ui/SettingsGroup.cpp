#include "ui/SettingsGroup.h"

#include "platform/log/log.h"
#include "platform/secrets/secrets.h"
#include "platform/settings/settings.h"

using vc::settings::List;

namespace {

QStringList toQt(const List& list)
{
    QStringList result;
    for (const std::string& text : list) result << QString::fromStdString(text);
    return result;
}

// The names of all values and groups directly inside a group.
List entries(const vc::settings::Store& store, const std::string& path)
{
    List names = store.values(path);
    for (std::string& name : store.groups(path)) names.push_back(std::move(name));
    return names;
}

} // namespace

SettingsGroup::SettingsGroup(std::string_view path, std::string_view application)
    : m_store(&vc::settings::store(application)), m_path(path)
{
}

std::string SettingsGroup::fullKey(std::string_view key) const
{
    if (m_path.empty()) return std::string(key);
    return std::string(m_path).append("/").append(key);
}

SettingsGroup SettingsGroup::group(std::string_view path) const
{
    SettingsGroup result = *this;
    if (!path.empty()) result.m_path = fullKey(path);
    return result;
}

SettingsGroup SettingsGroup::child(const QString& name) const
{
    return group(vc::settings::segment(name.toStdString()));
}

bool SettingsGroup::contains(std::string_view key) const
{
    return m_store->contains(fullKey(key));
}

bool SettingsGroup::get(std::string_view key, bool otherwise) const
{
    return m_store->get(fullKey(key), otherwise);
}

int SettingsGroup::get(std::string_view key, int otherwise) const
{
    return m_store->get(fullKey(key), otherwise);
}

qint64 SettingsGroup::get(std::string_view key, qint64 otherwise) const
{
    return m_store->get(fullKey(key), std::int64_t(otherwise));
}

float SettingsGroup::get(std::string_view key, float otherwise) const
{
    return float(get(key, double(otherwise)));
}

double SettingsGroup::get(std::string_view key, double otherwise) const
{
    return m_store->get(fullKey(key), otherwise);
}

QString SettingsGroup::get(std::string_view key, const QString& otherwise) const
{
    return QString::fromStdString(m_store->get(fullKey(key), otherwise.toStdString()));
}

QStringList SettingsGroup::get(std::string_view key, const QStringList& otherwise) const
{
    return contains(key) ? toQt(m_store->get(fullKey(key), List())) : otherwise;
}

QPoint SettingsGroup::get(std::string_view key, QPoint otherwise) const
{
    const QStringList parts = get(key, QStringList());
    return parts.size() == 2 ? QPoint(parts[0].toInt(), parts[1].toInt()) : otherwise;
}

QPointF SettingsGroup::get(std::string_view key, QPointF otherwise) const
{
    const QStringList parts = get(key, QStringList());
    return parts.size() == 2 ? QPointF(parts[0].toDouble(), parts[1].toDouble()) : otherwise;
}

void SettingsGroup::set(std::string_view key, bool value) const
{
    m_store->set(fullKey(key), value);
}

void SettingsGroup::set(std::string_view key, int value) const
{
    m_store->set(fullKey(key), value);
}

void SettingsGroup::set(std::string_view key, qint64 value) const
{
    m_store->set(fullKey(key), value);
}

void SettingsGroup::set(std::string_view key, double value) const
{
    m_store->set(fullKey(key), value);
}

void SettingsGroup::set(std::string_view key, const QString& value) const
{
    m_store->set(fullKey(key), value.toStdString());
}

void SettingsGroup::set(std::string_view key, const QStringList& value) const
{
    List list;
    for (const QString& text : value) list.push_back(text.toStdString());
    m_store->set(fullKey(key), list);
}

void SettingsGroup::set(std::string_view key, QPoint value) const
{
    set(key, QStringList{QString::number(value.x()), QString::number(value.y())});
}

void SettingsGroup::set(std::string_view key, QPointF value) const
{
    const auto text = [](double number) { return QString::number(number, 'g', 10); };
    set(key, QStringList{text(value.x()), text(value.y())});
}

void SettingsGroup::set(std::string_view key, QSize value) const
{
    set(key, QPoint(value.width(), value.height()));
}

QString SettingsGroup::getSecret(std::string_view key) const
{
    return QString::fromStdString(vc::secrets::get(*m_store, fullKey(key)));
}

bool SettingsGroup::setSecret(std::string_view key, const QString& value) const
{
    if (vc::secrets::set(*m_store, fullKey(key), value.toStdString())) return true;
    VC_LOG(Error, "Cannot encrypt the setting %s; it was not stored", fullKey(key).c_str());
    return false;
}

QStringList SettingsGroup::children() const
{
    List names = m_store->groups(m_path);
    for (std::string& name : names) name = vc::settings::unsegment(name);
    return toQt(names);
}

QStringList SettingsGroup::keys() const
{
    return toQt(m_store->values(m_path));
}

void SettingsGroup::remove(std::string_view key) const
{
    m_store->remove(fullKey(key));
}

// clear() and copyTo() go entry by entry, because the store would also take a value that has the same name
// as the group: deleting a profile called "VSync" must not reset that setting.
void SettingsGroup::clear() const
{
    for (const std::string& name : entries(*m_store, m_path)) remove(name);
}

void SettingsGroup::copyTo(const SettingsGroup& target) const
{
    for (const std::string& name : entries(*m_store, m_path))
        m_store->copy(fullKey(name), target.fullKey(name));
}

void SettingsGroup::copyValuesTo(const SettingsGroup& target) const
{
    for (const std::string& name : m_store->values(m_path))
        target.m_store->set(target.fullKey(name), m_store->get(fullKey(name), List()));
}
