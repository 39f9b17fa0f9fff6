/*
 * Builds a dialog with a tab for each page and a row for each field, then copies the values back
 * if the user accepts. The AddRow overloads create the controls and return a Commit, which
 * MakePage collects in one list. The commits hold plain pointers to the controls, so they have to
 * run while the dialog still exists. After a cancel they are dropped unused.
 */
#include "platform/value_sheet/value_sheet.h"

#include <QCheckBox>
#include <QComboBox>
#include <QDialog>
#include <QDialogButtonBox>
#include <QFormLayout>
#include <QMessageBox>
#include <QPushButton>
#include <QSpinBox>
#include <QTabWidget>
#include <functional>

namespace {

// Writes what a control shows into its variable.
using Commit = std::function<void()>;

Commit AddRow(QFormLayout& form, const QString& label, const SheetField::Check& field) {
    auto* box = new QCheckBox(label);
    box->setChecked(*field.value);
    form.addRow(box);
    // Captures a copy of the field, which is just the pointer; the variable itself must outlive
    // the sheet.
    return [=] { *field.value = box->isChecked(); };
}

Commit AddRow(QFormLayout& form, const QString& label, const SheetField::Integer& field) {
    auto* box = new QSpinBox;
    box->setButtonSymbols(QAbstractSpinBox::NoButtons);
    // The range has to come before the value, which is clamped to it. A variable of 150 with a
    // range of 0 to 100 shows 100, and OK writes 100 even if nobody touched it.
    box->setRange(field.lowest, field.highest);
    box->setValue(*field.value);
    form.addRow(label, box);
    return [=] { *field.value = box->value(); };
}

Commit AddRow(QFormLayout& form, const QString& label, const SheetField::Decimal& field) {
    auto* box = new QDoubleSpinBox;
    box->setButtonSymbols(QAbstractSpinBox::NoButtons);
    // Set before the value, which would otherwise be rounded to the default two places. A variable
    // of 0.12345 shows 0.123 and keeps 0.12345 unless the user enters another number.
    box->setDecimals(3);
    box->setSingleStep(0.01);
    box->setRange(field.lowest, field.highest);
    box->setValue(*field.value);
    form.addRow(label, box);
    // What is shown is rounded, so an untouched field leaves its variable alone.
    return [=, shown = box->value()] {
        if (box->value() != shown) *field.value = static_cast<float>(box->value());
    };
}

Commit AddRow(QFormLayout& form, const QString& label, const SheetField::Choice& field) {
    auto* box = new QComboBox;
    for (const std::string& item : field.items)
        box->addItem(QString::fromStdString(item));
    box->setCurrentIndex(*field.index);
    form.addRow(label, box);
    // Takes the pointer alone, to spare a copy of the item list. The index is -1 if the list is
    // empty or the variable pointed outside it; the variable then stays as it was.
    return [box, index = field.index] {
        if (box->currentIndex() >= 0) *index = box->currentIndex();
    };
}

QWidget* MakePage(const SheetPage& page, std::vector<Commit>& commits) {
    auto* widget = new QWidget;
    auto* form = new QFormLayout(widget);
    for (const SheetField& field : page.fields) {
        const QString label = QString::fromStdString(field.label);
        // The type held in the variant selects the AddRow overload, so a new kind of field needs
        // one of its own to compile.
        commits.push_back(
            std::visit([&](const auto& kind) { return AddRow(*form, label, kind); }, field.kind));
    }
    return widget;
}

QDialogButtonBox* MakeButtons(QDialog& dialog) {
    auto* buttons = new QDialogButtonBox;
    buttons->addButton("OK", QDialogButtonBox::AcceptRole);
    buttons->addButton("Cancel", QDialogButtonBox::RejectRole);
    QObject::connect(buttons, &QDialogButtonBox::accepted, &dialog, &QDialog::accept);
    QObject::connect(buttons, &QDialogButtonBox::rejected, &dialog, &QDialog::reject);
    return buttons;
}

}  // namespace

bool RunValueSheet(const std::string& title, const std::vector<SheetPage>& pages) {
    QDialog dialog;
    dialog.setWindowTitle(QString::fromStdString(title));
    // The controls inherit this locale, so decimals are shown and typed with a point in any user
    // language.
    dialog.setLocale(QLocale::c());
    std::vector<Commit> commits;
    auto* tabs = new QTabWidget;
    for (const SheetPage& page : pages)
        tabs->addTab(MakePage(page, commits), QString::fromStdString(page.title));
    auto* layout = new QVBoxLayout(&dialog);
    layout->addWidget(tabs);
    layout->addWidget(MakeButtons(dialog));

    // Escape and closing the window count as a rejection too.
    if (dialog.exec() != QDialog::Accepted) return false;
    for (const Commit& commit : commits)
        commit();
    return true;
}

// Returns only after the user has closed the box.
void ShowSheetNote(const std::string& title, const std::string& text) {
    QMessageBox::about(nullptr, QString::fromStdString(title), QString::fromStdString(text));
}
