// The page of WidgetDeviceSetting: four lists. It keeps no choice of its own, and only reports what the user
// has chosen.
#pragma once
#include "Doldraven/Manager/Camera/CaptureRules.h"
#include "Doldraven/UiController/Effects/Source/SourceChoices.h"
#include "plugins/frame/EffectPanel.h"

class BYCombobox;

class SourcePage : public EffectPanel {
    Q_OBJECT
public:
    struct Content {
        QList<DeviceChoice> devices;
        QString currentDevice;
        CaptureRules::Offer offer;
        bool hasFormats = true; // false for a device that chooses its format by itself
        bool isLocked = false;
        bool isUnplugged = false;
    };

    SourcePage();
    void showContent(const Content& content);

signals:
    void shown();
    void deviceChosen(const QString& deviceId);
    // The current mode with one value changed, which may not exist in this combination.
    void modeChosen(const CaptureMode& wanted);

protected:
    void showEvent(QShowEvent*) override { emit shown(); }

private:
    BYCombobox* addList(const char* objectName, const char* labelId);
    void fill(BYCombobox* list, const QStringList& labels, qsizetype current);

    Content m_content;
    QWidget *m_lockedNote, *m_unpluggedNote;
    BYCombobox *m_devices, *m_resolutions, *m_rates, *m_formats;
};
