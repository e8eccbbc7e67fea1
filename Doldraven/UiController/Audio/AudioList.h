// The audio rows of the source panel: the default microphone, which every scene has, and below it what only
// the scene on air and the edited one have. It scrolls when the panel has too little room.
#pragma once
#include <QScrollArea>

class QLabel;
class QVBoxLayout;
class WidgetAudioItem;

class AudioList : public QScrollArea {
    Q_OBJECT
public:
    explicit AudioList(QWidget* parent = nullptr);

    void refresh();
    void clear();

    QSize sizeHint() const override;
    QSize minimumSizeHint() const override;

private:
    QVBoxLayout* m_layout;
    QLabel* m_programCaption;
    QLabel* m_sceneCaption;
    QList<WidgetAudioItem*> m_rows;
};
