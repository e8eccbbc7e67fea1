// The tile of one voice profile: a thumbnail, the name and, under the pointer, a menu. It only reports what
// the user chooses. A tile without a thumbnail is an empty placeholder.
#pragma once
#include <QWidget>

class ElidedLabel;
class QButtonGroup;
class QLabel;
class QPushButton;
class QRadioButton;

class RadioBtnAudioConfig : public QWidget {
    Q_OBJECT
public:
    // `group` may be null.
    RadioBtnAudioConfig(QButtonGroup* group, QWidget* parent);

    const QString& configId() const { return m_strConfigId; }
    void setConfigId(const QString& id) { m_strConfigId = id; }
    QString configName() const;
    void setConfigName(const QString& name);
    void setThumbnilImage(const QString& path);
    // Whether the menu is offered.
    void updateDeleteBtn(bool allow) { m_bIsAllowDelete = allow; }
    void setChecked(bool checked);

signals:
    void onDeleteBtnClicked();
    void onClick(bool bIsClick = true);
    void onToggle(const QString& strConfigId, bool bIsOn);
    void onRename(const QString& currentName);

protected:
    void enterEvent(QEnterEvent*) override;
    void leaveEvent(QEvent*) override;

private:
    QRadioButton* m_button;
    QLabel* m_image;
    ElidedLabel* m_name;
    QPushButton* m_menuButton;
    QString m_strConfigId;
    bool m_bIsAllowDelete = true;
};
