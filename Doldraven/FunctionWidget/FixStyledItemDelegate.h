// An item delegate whose inline editor covers exactly its item, whatever the style's margins.
#pragma once
#include <QStyledItemDelegate>

class FixStyledItemDelegate : public QStyledItemDelegate {
    Q_OBJECT
public:
    explicit FixStyledItemDelegate(QWidget* parent = nullptr) : QStyledItemDelegate(parent) {}

    void updateEditorGeometry(QWidget* editor, const QStyleOptionViewItem& option,
                              const QModelIndex&) const override
    {
        editor->setGeometry(option.rect);
    }
};
