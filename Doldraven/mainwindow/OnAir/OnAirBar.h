// The right end of the tool row: HDR switch, snapshot, record group and stream group. It only shows
// state and reports clicks; OnAir connects it to the controllers.
#pragma once
#include <QWidget>
#include <memory>

namespace Ui {
class OnAirBar;
}

class OnAirBar : public QWidget {
    Q_OBJECT

public:
    explicit OnAirBar(QWidget* parent = nullptr);
    ~OnAirBar() override;

private:
    std::unique_ptr<Ui::OnAirBar> m_ui;
};
