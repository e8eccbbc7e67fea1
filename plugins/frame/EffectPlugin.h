// The part of a plug-in that audio and video effects share. It answers the host from one description, keeps
// the values of the current source, and connects them with the panel, the settings and the SDK.
//
// Every change is applied and stored at once, and always with all values, so a source never gets those of
// another. Only a change by the user sends an analytics event.
#pragma once
#include "Doldraven/Interface/IPluginInterface.h"
#include "plugins/frame/EffectValues.h"
#include "plugins/frame/SourceBinding.h"
#include <QPointer>

class EffectPanel;

struct EffectDescription {
    const char* id;
    const char* nameId;
    const char* descriptionId;   // may be null
    const char* group;           // in the settings; also the name of its analytics events
    const char* switchAnalytics; // the property of the event that a change of the first row sends; or null
    EffectTable table;
    const char* version = "1.0.1.1";
};

class VC_API EffectPlugin : public IPluginInterface {
    Q_OBJECT
    Q_INTERFACES(IPluginInterface)

public:
    QString getPluginGuid() const override { return m_description.id; }
    QString getName() const override;
    QString getPluginVersion() const override { return m_description.version; }
    QWidget* getMainUiWidget() override;
    void slotDeviceInfoGa(IDllPluginInterface* analytics) override { m_analytics = analytics; }

    void slotDeviceChanged(const PluginGraph& graph, const QString& devicePath, const QString& deviceId,
                           int sourceId) override;
    void initSettingControllerPath(const QString& root, const QString& sub) override;
    void slotDeviceDelete() override { slotDeviceChanged({}, {}, {}, -1); }
    QString getCurrentDeviceId() const override { return m_source.deviceId; }
    bool isFunctionEnabled() const override { return true; }
    void slotUpdateUi() override;
    void slotForceUpdateDeviceValue() override;

    bool getOnOff() const override { return values().isOn(); }
    void slotUpdateTempValue() override { m_remembered = values(); }
    void slotRestoreLastValue() override;
    void slotProfileChanged(const QString& from, const QString& to) override;
    void slotProfileRename(const QString& oldName, const QString& newName) override;
    void slotProfileCopy(const QString& original, const QString& copy) override;

protected:
    // `kind` is "Audio" or "Video".
    EffectPlugin(const EffectDescription& description, const char* kind);

    // Sends the values to the current source.
    virtual void apply(const EffectValues& values) = 0;
    // By default the switch and one slider for each row that has a label.
    virtual void fillPanel(EffectPanel& panel);
    // A control was moved. By default it calls edit() with that one value changed.
    virtual void onValueEdited(const char* key, const QVariant& value);
    // By default every value but the switch returns to its initial one.
    virtual void restoreDefaults();
    // Where the current values are stored; nothing without a source.
    virtual std::optional<SettingsGroup> valueGroup() const { return effectGroup(); }
    // By default both use the table.
    virtual EffectValues read(const SettingsGroup& group) const;
    virtual void store(const EffectValue& row, const QVariant& value);
    virtual bool canRestoreDefaults() const { return true; }
    // Whether the effect could not be started on the source. The page then shows it as off.
    virtual bool hasFailed() const { return false; }

    const EffectValues& values() const;
    // Shows and applies `next`, and stores the values that differ from the current ones.
    void change(const EffectValues& next);
    // change() on the user's behalf: it also sends the analytics event if the first row changes.
    void edit(const EffectValues& next);
    void sendAnalytics(bool on, int value, const char* property, int propertyValue) const;
    // Refreshes the panel from values().
    void showValues();
    // Makes values() read the settings again.
    void forgetValues() { m_values.reset(); }

    const EffectDescription& description() const { return m_description; }
    const SourceBinding& source() const { return m_source; }
    std::optional<SettingsGroup> effectGroup() const;
    // As the application has stored them for the current source. Analytics events carry the name.
    virtual QString deviceName() const { return sourceText("DeviceName"); }
    QString devicePath() const { return sourceText("DevicePath"); }

private:
    void bindTo(const SourceBinding& source);
    QString sourceText(const char* key) const;

    const EffectDescription m_description;
    const char* const m_kind;
    SourceBinding m_source;
    // Read on first use. They differ from the settings when store() has declined a change.
    mutable std::optional<EffectValues> m_values;
    std::optional<EffectValues> m_remembered;
    QPointer<EffectPanel> m_panel;
    IDllPluginInterface* m_analytics = nullptr;
};
