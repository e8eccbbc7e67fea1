// The effects of one microphone: the audio plug-ins on the left, the page of the chosen one on the right.
// Every change is heard and stored at once.
//
// The dialog stays with its source, also while other microphones are opened and while the graphs are rebuilt.
// It closes when that source is removed or unplugged, or its scene is deleted.
#pragma once
#include "Doldraven/Manager/Editors/AudioEditor.h"
#include "ui/FramelessDialog.h"

class EffectPages;
class QVBoxLayout;

class DialogAudioEffectEdit : public FramelessDialog {
    Q_OBJECT
public:
    // One at a time; see EffectPages.
    DialogAudioEffectEdit(const AudioEditor& source, QWidget* parent);

protected:
    void retranslate() override;

private:
    void createRows(QVBoxLayout* column);
    void refreshPages();
    void showSource();
    void followSource();

    const AudioEditor m_source;
    EffectPages* m_pages;
};
