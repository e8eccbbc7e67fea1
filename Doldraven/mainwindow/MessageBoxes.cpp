#include "Doldraven/mainwindow/MessageBoxes.h"
#include "Doldraven/Util/Settings/Constants.h"
#include "ui/MessageDialog.h"
#include "ui/Texts.h"

MessageDialog* MessageBoxes::create(const QString& title, const QString& subject)
{
    if (!subject.isEmpty() && find(subject)) return nullptr;
    MessageDialog* const box = MessageDialog::create(m_window, title);
    add(box, subject);
    return box;
}

void MessageBoxes::warn(const char* textId)
{
    MessageDialog* const box = create(PRODUCT_DISPLAY_NAME, textId);
    if (!box) return;
    box->setText(uiText(textId));
    box->setButtonInfo(false, {}, true, uiText("LAB_OK"));
    box->showWithoutInterrupting();
}

MessageDialog* MessageBoxes::find(const QString& subject) const
{
    return qobject_cast<MessageDialog*>(m_open.value(subject).get());
}

void MessageBoxes::close(const QString& subject)
{
    if (MessageDialog* const box = find(subject)) box->reject();
}

void MessageBoxes::closeAll()
{
    for (const QPointer<QDialog>& dialog : m_open.values())
        if (dialog && dialog->isVisible()) dialog->reject();
}

void MessageBoxes::add(QDialog* dialog, const QString& subject)
{
    m_open.insert(subject, dialog);
    const auto forget = [this, dialog, subject] { m_open.remove(subject, dialog); };
    connect(dialog, &QDialog::accepted, this, forget); // what follows may ask the next question
    connect(dialog, &QDialog::finished, this, forget);
    connect(dialog, &QDialog::finished, dialog, &QObject::deleteLater);
}
