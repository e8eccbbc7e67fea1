// The page of an effect: a title with a restore button, a description, and a scrolling column of controls.
//
//     panel.addSwitch(table[0]);
//     panel.addSlider(table[1]);
//     connect(&panel, &EffectPanel::valueEdited, …);
//
// The panel holds no values of its own. A control has the object name of its value's key, followed by
// "Switch", "Slider", "Field" (a typed number), "List", or "Tile" and the tile's value.
#pragma once
#include "plugins/frame/EffectValues.h"
#include <QIcon>
#include <QWidget>
#include <functional>

class QBoxLayout;
class QLabel;
class QPushButton;
class QScrollArea;
class QVBoxLayout;

class VC_API EffectPanel : public QWidget {
    Q_OBJECT

public:
    struct Tile {
        QVariant value;
        QString textId;
        QIcon picture;
    };

    // `descriptionId` may be null.
    EffectPanel(const char* titleId, const char* descriptionId);

    // Controls that are added from now on belong to a section, which can be hidden as a whole.
    QWidget* addSection();
    // These three return the control with its label.
    QWidget* addSwitch(const EffectValue& row, const char* labelId = "LAB_FILTER_ENABLE");
    // Usable while the effect is on.
    QWidget* addSlider(const EffectValue& row);
    // A drop-down list; the value is the index of the entry.
    QWidget* addList(const EffectValue& row, const char* labelId, const QList<const char*>& entryIds);
    // Rows of three PictureTiles, of which the one with the current value is checked.
    void addTiles(const EffectValue& row, const QList<Tile>& tiles, QSize fieldSize, QSize pictureSize);
    // The title of a group of controls. Returns its restore button.
    QPushButton* addHeading(const char* textId, const char* hintId);
    // An explanation in quiet type, and a line between sections.
    QWidget* addNote(const char* textId);
    void addLine();
    // A control of the plug-in's own. `show` is called with every new set of values. Controls are stacked in
    // the order in which they are added; one that expands vertically takes the height that is left.
    void addControl(QWidget* control, std::function<void(const EffectValues&)> show = {});

    // Moves the controls without emitting valueEdited().
    void showValues(const EffectValues& values);
    // Says above the controls that the effect could not be started.
    void showFailure(bool failed);
    QPushButton& restoreButton() const { return *m_restore; }
    void hideRestoreButton();

signals:
    void valueEdited(const char* key, const QVariant& value);

protected:
    bool eventFilter(QObject* watched, QEvent* event) override;

private:
    using ShowNumber = std::function<void(double)>;
    ShowNumber addLevel(QBoxLayout* layout, const EffectValue& row);
    ShowNumber addField(QBoxLayout* layout, const EffectValue& row);
    // Where the page scrolls, the wheel never changes this control, even if it was the last one used.
    void keepFromWheel(QWidget* control);

    QPushButton* m_restore;
    QLabel* m_failure;
    QScrollArea* m_scrollArea;
    QVBoxLayout* m_page;
    QVBoxLayout* m_controls; // of the current section, or m_page
    QList<std::function<void(const EffectValues&)>> m_views;
};
