// The first settings page: language, save folder, notices, updates, versions and usage data. Each change is
// stored and applied at once. The save folder and VSync are locked while anything records or streams.
#pragma once
#include <QWidget>

class BYCombobox;
class ElidedLabel;
class VersionList;
class QCheckBox;
class QLabel;
class QPushButton;
class QVBoxLayout;

class WidgetAboutSettingNormalPage : public QWidget {
    Q_OBJECT
public:
    explicit WidgetAboutSettingNormalPage(QWidget* parent = nullptr);

protected:
    void showEvent(QShowEvent* event) override;

private:
    void createLanguageList(QVBoxLayout* page);
    void createFolderRow(QVBoxLayout* page);
    void createSwitches(QVBoxLayout* page);
    void createUpdateRow(QVBoxLayout* rows);
    void createUsageDataRows(QVBoxLayout* page);
    void updateUi();
    void updateLock();
    void chooseLanguage(int index);
    void chooseFolder();
    bool isValid(int choice) const;
    void useFolder(const QString& folder);
    void switchVSync(bool on);

    QLabel* m_lockedNote;
    BYCombobox* m_language = nullptr;
    ElidedLabel* m_folder = nullptr;
    QPushButton* m_changeFolder = nullptr;
    QLabel* m_folderError = nullptr;
    int m_lastChoice = 0; // of a folder
    QCheckBox* m_noiseNotice = nullptr;
    QCheckBox* m_vSync = nullptr;
    QCheckBox* m_autoUpdate = nullptr;
    QWidget* m_newVersion = nullptr;
    VersionList* m_versions = nullptr;
    QCheckBox* m_usageData = nullptr;
};
