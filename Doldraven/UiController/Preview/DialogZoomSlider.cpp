#include "Doldraven/UiController/Preview/DialogZoomSlider.h"
#include "Doldraven/Manager/Editors/SceneEditor.h"
#include "ui/Build.h"
#include "ui/Texts.h"
#include <QBoxLayout>
#include <QPushButton>
#include <QSlider>

DialogZoomSlider::DialogZoomSlider(QWidget* parent)
    : ToolPopup("DialogZoomSlider", "LAB_ZOOM", 284, parent), m_slider(new QSlider(Qt::Horizontal)),
      m_number(new QLabel)
{
    m_slider->setObjectName("zoomSlider");
    m_slider->setRange(100, 400);
    m_slider->setSingleStep(10);
    m_number->setObjectName("labZoomSize");
    m_number->setFixedWidth(48);
    m_number->setAlignment(Qt::AlignRight | Qt::AlignVCenter);

    auto* row = new QHBoxLayout;
    row->setSpacing(4);
    body()->addLayout(row);
    addStepButton(row, false);
    row->addWidget(m_slider, 1);
    addStepButton(row, true);
    row->addWidget(m_number);
    setFocusProxy(m_slider);
    connect(m_slider, &QSlider::valueChanged, this, &DialogZoomSlider::onZoomSliderValueChanged);
}

void DialogZoomSlider::addStepButton(QBoxLayout* row, bool zoomIn)
{
    constexpr int repeatMs = 33;
    QPushButton* button = zoomIn ? Build::iconButton("btnRectAdd", "groupBtn", "LAB_ZOOM_CLOSER")
                                 : Build::iconButton("btnRectSubstract", "groupBtn", "LAB_ZOOM_WIDER");
    button->setAutoRepeat(true);
    button->setAutoRepeatDelay(repeatMs);
    button->setAutoRepeatInterval(repeatMs);
    connect(button, &QPushButton::clicked, this, [this, zoomIn] {
        m_slider->triggerAction(zoomIn ? QSlider::SliderSingleStepAdd : QSlider::SliderSingleStepSub);
    });
    row->addWidget(button);
}

void DialogZoomSlider::dialogUpdateUi()
{
    const SceneEditor scene = SceneEditor::current();
    const QSignalBlocker blocker(m_slider);
    if (const auto source = scene.selectedSource()) m_slider->setValue(scene.zoomOf(source->strDeviceId));
    showNumber();
}

void DialogZoomSlider::restoreDefaults()
{
    m_slider->setValue(m_slider->minimum());
}

void DialogZoomSlider::onZoomSliderValueChanged(int value)
{
    const SceneEditor scene = SceneEditor::current();
    const auto source = scene.selectedSource();
    if (source) scene.zoom(source->strDeviceId, value);
    // The graph refuses a zoom under a fill mode, and resets it while a camera frames by itself.
    dialogUpdateUi();
}

void DialogZoomSlider::showNumber()
{
    m_number->setText(uiText("LAB_VALUE_IN_PERCENT").arg(m_slider->value()));
}
