// The settings page for recordings: size and frame rate, bitrates, channels and the encoder's settings. Each
// choice is stored at once and applies to the next recording. The page is locked while anything records or
// streams, because another size, frame rate or channel count also rebuilds all graphs.
#pragma once
#include <QWidget>
#include <functional>

class BYCombobox;
class QCheckBox;
class QLabel;
class QLineEdit;
class QVBoxLayout;

class WidgetAboutOutputPage : public QWidget {
    Q_OBJECT
public:
    explicit WidgetAboutOutputPage(QWidget* parent = nullptr);

    // Shows the values that the next recording will use.
    void updateUi();

protected:
    void showEvent(QShowEvent* event) override;

private:
    void createTitleRow(QVBoxLayout* column);
    void createBasicRows(QVBoxLayout* column);
    void createEncoderRows(QVBoxLayout* column);
    void storeChoice(const BYCombobox* list, std::function<void(int)> store);
    void updateGraphResolutionFps();
    void showVideoFormat();
    void showAudio();
    void showAv1Warning();

    QLabel* m_lockedNote;
    QWidget* m_form;
    QLabel* m_title = nullptr;
    QCheckBox* m_expand = nullptr;
    QWidget* m_videoRow = nullptr;
    BYCombobox* m_videoMode = nullptr;
    QLineEdit* m_videoBitrate = nullptr;
    BYCombobox* m_channels = nullptr;
    BYCombobox* m_audioBitrate = nullptr;
    QWidget* m_encoderRows = nullptr;
    BYCombobox* m_format = nullptr;
    QLabel* m_profileName = nullptr;
    BYCombobox* m_profile = nullptr;
    QLabel* m_av1Warning = nullptr;
    BYCombobox* m_gop = nullptr;
    BYCombobox* m_nvidiaPreset = nullptr;
};
