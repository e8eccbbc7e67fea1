// The small bars beside the selected source that start and stop a capture device's own recording. They only
// show the scene manager's state. Each hides three seconds after its last activity, unless the pointer is on
// it.
#pragma once
#include <QTimer>
#include <QWidget>

class QPushButton;

class RecordToolBar : public QWidget {
    Q_OBJECT
public:
    void setDeviceId(const QString& deviceId);
    // Shows the bar and restarts its three seconds.
    void markActivityTime();

    // Like a click on the button, for the shortcuts. They do nothing while it is locked or missing.
    void toggleRecording();
    virtual void toggleVrr() {}

protected:
    RecordToolBar(const char* objectName, QWidget* parent);

    const QString& deviceId() const { return m_deviceId; }
    QPushButton* recordButton() const { return m_record; }
    QPushButton* stateLine() const { return m_stateLine; }
    void showProblem(const QString& text);

    virtual void setRecording(bool on) = 0;
    virtual void showState();

    void hideEvent(QHideEvent* event) override;
    void leaveEvent(QEvent* event) override;

private:
    QString m_deviceId;
    QPushButton* m_record;
    QPushButton* m_stateLine;
    QTimer m_clock;
    QTimer m_idle;
};

// Records on the device's SD card.
class WidgetTk208ToolBar : public RecordToolBar {
    Q_OBJECT
public:
    explicit WidgetTk208ToolBar(QWidget* parent);

private:
    void setRecording(bool on) override;
    void showState() override;
};

// Records the source by itself into a file on this computer.
class widgetSourceToolBar : public RecordToolBar {
    Q_OBJECT
public:
    explicit widgetSourceToolBar(QWidget* parent, const char* objectName = "widgetSourceToolBar");

protected:
    virtual bool usesVrr() const { return false; }
    void showState() override;

private:
    void setRecording(bool on) override;

    bool m_busy = false; // a start or stop is under way
};

// The same, with a switch that lets the file follow the input's variable refresh rate.
class widgetToolBar : public widgetSourceToolBar {
    Q_OBJECT
public:
    explicit widgetToolBar(QWidget* parent);

    void toggleVrr() override;

private:
    bool usesVrr() const override;
    void showState() override;

    QPushButton* m_vrr;
};
