#include "ui/DialogInstructions.h"
#include "ui/Build.h"
#include "ui/Look.h"
#include "ui/Texts.h"
#include <QLabel>
#include <QPainter>
#include <QPushButton>
#include <QVariantAnimation>

namespace {

// Shows a scene being edited on the left and then going on air on the right. It loops while it is visible.
class DirectorAnimation : public QWidget {
public:
    explicit DirectorAnimation(QWidget* parent) : QWidget(parent)
    {
        setFixedSize(560, 380);
        m_time.setStartValue(0.0);
        m_time.setEndValue(1.0);
        m_time.setDuration(5000);
        m_time.setLoopCount(-1);
        connect(&m_time, &QVariantAnimation::valueChanged, this, qOverload<>(&QWidget::update));
    }

protected:
    void showEvent(QShowEvent*) override { m_time.start(); }
    void hideEvent(QHideEvent*) override { m_time.stop(); }

    void paintEvent(QPaintEvent*) override
    {
        const double time = m_time.currentValue().toDouble();
        const double moved = QEasingCurve(QEasingCurve::InOutQuad).valueForProgress((time - 0.1) / 0.35);
        const bool pressed = time > 0.55 && time < 0.65;
        const bool onAir = time > 0.6;

        QPainter painter(this);
        painter.setRenderHint(QPainter::Antialiasing);
        painter.fillRect(rect(), Look::color("ground"));
        drawScene(painter, {24, 127, 224, 126}, moved, "chosen");
        drawScene(painter, {312, 127, 224, 126}, onAir ? 1 : 0, "on-air");
        const QRect button(264, 174, 32, 32);
        painter.setPen(Qt::NoPen);
        painter.setBrush(Look::color(pressed ? "frame" : "control"));
        painter.drawRoundedRect(button, 4, 4);
        m_arrow.paint(&painter, button.adjusted(6, 6, -6, -6));
    }

private:
    // `moved` is how far the camera has travelled from the bottom left to the top right.
    void drawScene(QPainter& painter, const QRect& area, double moved, const char* frameColor) const
    {
        painter.setPen(QPen(Look::color(frameColor), 2));
        painter.setBrush(Look::color("row"));
        painter.drawRect(area);
        const QRect camera(area.topLeft() + QPoint(8 + qRound(moved * 128), 66 - qRound(moved * 58)),
                           QSize(80, 52));
        painter.fillRect(camera, Look::color("control-down"));
        m_person.paint(&painter, camera.adjusted(8, 8, -8, -8));
    }

    QVariantAnimation m_time;
    QIcon m_arrow = Look::icon("ic_next");
    QIcon m_person = Look::icon("ic_user");
};

} // namespace

DialogInstructions::DialogInstructions(QWidget* parent) : FramelessDialog(parent)
{
    setObjectName("DialogInstructions");
    setFixedSize(562, 642);
    setBaseSize(size());
    setTitleId("LAB_DIRECTOR_INSTRUCTIONS");
    setCloseButtonVisible(false);

    auto* page = Build::column(body());
    Build::add<DirectorAnimation>(page, "label_8");
    Build::add<QLabel>(page, "label", "line")->setFixedHeight(1);
    auto* texts = Build::column(Build::add<QWidget>(page, "texts"), {16, 16, 16, 16}, 8);
    auto* headline = Build::add<QLabel>(texts, "label_10", "pageTitle");
    auto* explanation = Build::add<QLabel>(texts, "label_9", "detail");
    texts->addStretch();
    headline->setWordWrap(true);
    explanation->setWordWrap(true);
    Texts::bind(headline, "LAB_DIRECTOR_INSTRUCTIONS");
    Texts::bind(explanation, "LAB_DIRECTOR_CONTENT");
    connect(addButton("btnDone", "LAB_CLOSE", Primary), &QPushButton::clicked, this, &QDialog::accept);
}
