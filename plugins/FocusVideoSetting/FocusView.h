// The controls of the focus page: the list of modes, and what belongs to the chosen one.
#pragma once
#include <QWidget>

class BYCombobox;
class QBoxLayout;
class QPushButton;
class QSlider;

class FocusView : public QWidget {
    Q_OBJECT

public:
    // The numbers are stored, and the places in the list.
    enum Mode { Automatic, Manual, Fixed };
    struct State {
        Mode mode = Automatic;
        QList<Mode> modes; // that the camera has
        int level = 0, min = 0, max = 0, step = 1;
    };

    FocusView();
    void showState(const State& state);

signals:
    void modeChosen(int mode);
    void levelChosen(int level);
    void refocusRequested();

private:
    void addStepButton(QBoxLayout* row, const char* objectName, const char* icon, const char* textId,
                       int direction);

    QWidget* m_modeRow;
    BYCombobox* m_modes;
    QWidget* m_levelRow;
    QSlider* m_level;
    QPushButton* m_refocus;
};
