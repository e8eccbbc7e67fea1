// The tile of one colour profile. Its menu can also restore the profile's defaults.
#pragma once
#include "Doldraven/UiController/AudioEffects/RadioBtnAudioConfig.h"

class RadioBtnColorConfig : public RadioBtnAudioConfig {
    Q_OBJECT
public:
    // The default profile can be neither renamed nor deleted. `group` may be null.
    RadioBtnColorConfig(QButtonGroup* group, QWidget* parent, bool isDefault);

signals:
    void onReset(const QString& strConfigId);
};
