// Reads and writes one group of the process-wide settings store (platform/settings) in Qt's types.
//
//   const SettingsGroup scene = SettingsGroup("Profile").child(profile).child(sceneId);
//   scene.set("Order", 3);
//   scene.get("SceneName", QString())          the default decides the type
//
// A group is only a path: it is cheap to copy, caches nothing and may be used from any thread. Writes are
// visible at once and reach the file within 200 ms. Letter case does not matter in keys and names.
#pragma once
#include "platform/api.h"
#include <QPoint>
#include <QSize>
#include <QStringList>
#include <string>
#include <string_view>

namespace vc::settings {
class Store;
}

class VC_API SettingsGroup {
public:
    // Each "/" in `path` opens a level. An empty path is the top of the store.
    explicit SettingsGroup(std::string_view path = {}, std::string_view application = "Vireocast");

    // The group at a fixed path below this one. Each "/" opens a level.
    SettingsGroup group(std::string_view path) const;
    // The group named by arbitrary text, such as a device id: always one level, whatever the text holds.
    // An empty name adds no level.
    SettingsGroup child(const QString& name) const;
    const std::string& path() const { return m_path; }

    bool contains(std::string_view key) const;
    bool get(std::string_view key, bool otherwise) const;
    int get(std::string_view key, int otherwise) const;
    qint64 get(std::string_view key, qint64 otherwise) const;
    float get(std::string_view key, float otherwise) const;
    double get(std::string_view key, double otherwise) const;
    QString get(std::string_view key, const QString& otherwise) const;
    QString get(std::string_view key, const char* otherwise) const { return get(key, QString(otherwise)); }
    QStringList get(std::string_view key, const QStringList& otherwise) const;
    QPoint get(std::string_view key, QPoint otherwise) const;
    QPointF get(std::string_view key, QPointF otherwise) const;

    void set(std::string_view key, bool value) const;
    void set(std::string_view key, int value) const;
    void set(std::string_view key, unsigned value) const { set(key, qint64(value)); }
    void set(std::string_view key, qint64 value) const;
    void set(std::string_view key, double value) const;
    void set(std::string_view key, const QString& value) const;
    void set(std::string_view key, const char* value) const { set(key, QString(value)); }
    void set(std::string_view key, const QStringList& value) const;
    void set(std::string_view key, QPoint value) const;
    void set(std::string_view key, QPointF value) const;
    void set(std::string_view key, QSize value) const;

    // Passwords, stream keys and tokens: encrypted in the file. setSecret returns false, logs and stores
    // nothing when the value cannot be encrypted.
    QString getSecret(std::string_view key) const;
    bool setSecret(std::string_view key, const QString& value) const;

    // Names of the groups one level below, as child() takes them, in alphabetical order.
    QStringList children() const;
    // Names of the values directly in this group.
    QStringList keys() const;

    // Removes a value and the group of the same name. An empty key removes nothing.
    void remove(std::string_view key) const;
    // Removes everything inside this group.
    void clear() const;
    // Copies everything inside this group over what `target` holds. Both must be in the same store.
    void copyTo(const SettingsGroup& target) const;
    // The same without the sub-groups.
    void copyValuesTo(const SettingsGroup& target) const;

private:
    std::string fullKey(std::string_view key) const;

    vc::settings::Store* m_store;
    std::string m_path;
};
