// The controls of the background removal page. Without a picture of the background they offer to take one;
// after that, they adjust the result.
#pragma once
#include "plugins/AiBackgroundRemoveVideoPlugin/Background.h"
#include <functional>

class BYCombobox;
class EffectPanel;
class QCheckBox;
class QLabel;
class QPushButton;

class MattingPanel : public QObject {
    Q_OBJECT

public:
    struct State {
        Background::Fit background = Background::Missing;
        bool isCapturing = false;
        QVXSDK::QvxResult captureResult = QVXSDK::SUCCESS; // of the last one
        const Matting::ColorKeys* failedPick = nullptr;    // null unless it could not be offered a picture
    };

    // Fills `panel`, which becomes the parent. `getState` is called whenever the panel shows values.
    MattingPanel(EffectPanel& panel, std::function<State(const EffectValues&)> getState);

    // How long the user wants to have for leaving the scene.
    int countDownSeconds() const;

signals:
    void captureRequested();
    void colorRangeRequested();
    void colorEdited(const Matting::ColorKeys& keys, const QColor& color);
    // The user wants to pick the colour on a picture.
    void colorPickRequested(const Matting::ColorKeys& keys);
    void restoreRequested(Matting::Group group);

private:
    void addAdjustments();
    void addAdvanced();
    void addCapture();
    void addSliders(const QList<const char*>& keys);
    void addHeading(const char* textId, const char* hintId, Matting::Group group, const char* restoreName);
    void addColor(const Matting::ColorKeys& keys, const char* colorName, const char* pickName);
    void show(const EffectValues& values);

    EffectPanel& m_panel;
    const std::function<State(const EffectValues&)> m_getState;

    QWidget *m_adjustments, *m_qualityNote, *m_performanceNote, *m_advanced, *m_capture;
    QCheckBox* m_expander;
    BYCombobox* m_seconds;
    QPushButton *m_captureButton, *m_rangeButton;
    QLabel *m_wrongSizeNote, *m_captureNote, *m_captureError;
    QMap<const Matting::ColorKeys*, QLabel*> m_pickErrors;
};
