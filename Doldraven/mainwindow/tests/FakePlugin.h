#pragma once
#include "Doldraven/UiController/VideoEffects/VideoPluginCoordinator.h"
#include <QLabel>

// Stands in for a plug-in that is not under test, and keeps what the host tells it.
class FakePlugin : public IPluginInterface {
public:
    FakePlugin(const QString& id, int kind) : m_id(id), m_kind(kind)
    {
        VideoPluginCoordinator::singleton()->updatePlugin(QList<IPluginInterface*>{this} + m_others);
    }
    ~FakePlugin() override { VideoPluginCoordinator::singleton()->updatePlugin(m_others); }

    QString getPluginGuid() const override { return m_id; }
    QString getName() const override { return "Fake Effect"; }
    QString getPluginVersion() const override { return {}; }
    int getPluginType() const override { return m_kind; }
    QWidget* getMainUiWidget() override
    {
        if (!page) page = new QLabel("A page");
        return page;
    }
    void slotDeviceChanged(const PluginGraph&, const QString&, const QString& id, int source) override
    {
        deviceId = id;
        sourceId = source;
    }
    void initSettingControllerPath(const QString&, const QString& sub) override { path = sub; }
    QString getCurrentDeviceId() const override { return deviceId; }
    bool isFunctionEnabled() const override { return true; }
    void slotUpdateUi() override {}
    void slotEditedSceneChanged(const PluginGraph& scene) override { editedScene = scene; }
    void slotForceUpdateDeviceValue() override { applied << deviceId; }
    bool getOnOff() const override { return on; }
    void setOnOff(bool value) override { on = value; }
    void slotValueChanged(const QString&, const QString& name, const QVariant& value) override
    {
        relayed << name + '=' + value.toString();
    }
    void slotConflictProperty(const QString& name, bool value) override
    {
        relayed << name + '=' + QVariant(value).toString();
    }
    bool setEffectOnOff(const QString& id, const PluginSource& source, bool value,
                        const EffectRequestDone& done) override
    {
        if (id != m_id) return false;
        requested = source;
        on = value;
        answer = done;
        return true;
    }

    QPointer<QWidget> page;
    QString deviceId, path;
    int sourceId = -1;
    bool on = false;
    QStringList applied, relayed;
    PluginGraph editedScene;
    PluginSource requested;
    EffectRequestDone answer;

private:
    const QString m_id;
    const int m_kind;
    const QList<IPluginInterface*> m_others = VideoPluginCoordinator::singleton()->plugins(Video) +
                                              VideoPluginCoordinator::singleton()->plugins(BackgroundRemoval);
};
