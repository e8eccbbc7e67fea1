// The page of widgetAudioProfile: one tile for each voice profile, and the questions for adding, renaming and
// deleting one.
#pragma once
#include <QWidget>

class MessageDialog;
class QButtonGroup;
class QGridLayout;
class QPushButton;
class RadioBtnAudioConfig;
class widgetAudioProfile;

class VoiceProfileGrid : public QWidget {
    Q_OBJECT
public:
    // `profiles` must outlive the grid.
    explicit VoiceProfileGrid(widgetAudioProfile& profiles);

    void refreshAudioConfigList(int checkedNumber = 0);

protected:
    void showEvent(QShowEvent*) override;

private:
    RadioBtnAudioConfig* addTile();
    MessageDialog* createNameQuestion(const char* titleId, const QString& name);
    void askToAdd();
    void askToRename(int number, const QString& name);
    void askToDelete(int number, const QString& name);

    widgetAudioProfile& m_profiles;
    QButtonGroup* m_group;
    QPushButton* m_add;
    QGridLayout* m_grid;
    QList<RadioBtnAudioConfig*> m_tiles;
};
