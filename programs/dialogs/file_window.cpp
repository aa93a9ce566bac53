// Qt's own dialog for files and folders. Controls that the library adds are in a pane at its side.
#include <QBoxLayout>
#include <QFileDialog>
#include <QGridLayout>
#include <QHeaderView>
#include <QLineEdit>
#include <QPushButton>
#include <QTreeView>

#include "shown_window.h"

namespace varnock::dialogs {

namespace {

class AskingFileDialog final : public Asking<QFileDialog> {
public:
    using Asking::Asking;

    // Adds the default extension to names such as "Sales 12.2025", because Qt adds it only to names without a
    // dot. If the filter shows all files, leaves the name alone: the text after the dot may be the extension
    // that the user wants.
    void accept() override {
        const QString extension = u'.' + defaultSuffix();
        const QString path = selectedFiles().value(0);
        if (acceptMode() == AcceptSave && !defaultSuffix().isEmpty() &&
            selectedNameFilter().contains(extension) && !path.endsWith(extension, Qt::CaseInsensitive) &&
            !QFileInfo(path).isDir()) {
            auto* name = findChild<QLineEdit*>(QStringLiteral("fileNameEdit"));
            name->setText(name->text() + extension);
        }
        Asking::accept();
    }

    // Sends the chosen path. Qt has already checked the name and asked before replacing a file.
    void done(int result) override {
        if (result != Accepted || selectedFiles().empty()) return;
        sendEvent({.kind = wire::EventKind::pathChosen,
                   .window = window_,
                   .text = selectedFiles().front().toStdU16String()});
    }
};

QStringList nameFiltersOf(const QString& filter) {
    QStringList parts = filter.split(u'|', Qt::SkipEmptyParts);
    QStringList filters;
    for (qsizetype name = 0; name + 1 < parts.size(); name += 2) {
        const QString patterns =
            parts[name + 1].replace(u';', u' ').replace(QStringLiteral("*.*"), QStringLiteral("*"));
        filters += QStringLiteral("%1 (%2)").arg(parts[name].section(QStringLiteral(" (*"), 0, 0), patterns);
    }
    return filters;
}

class FileWindow final : public ShownWindow {
public:
    FileWindow(const wire::WindowUpdate& first, QFileDialog* shown)
        : ShownWindow(first.window, shown), dialog_(*shown) {
        using enum wire::WindowKind;
        const wire::WindowKind kind = first.state.kind;
        const wire::FileChoice& choice = first.state.file;
        dialog_.setOption(QFileDialog::DontUseNativeDialog);
        dialog_.setOption(QFileDialog::ShowDirsOnly, kind == folder);
        dialog_.setAcceptMode(kind == saveFile ? QFileDialog::AcceptSave : QFileDialog::AcceptOpen);
        dialog_.setFileMode(kind == folder     ? QFileDialog::Directory
                            : kind == saveFile ? QFileDialog::AnyFile
                                               : QFileDialog::ExistingFile);
        dialog_.setDefaultSuffix(toQt(choice.extension));
        if (!choice.filter.empty()) dialog_.setNameFilters(nameFiltersOf(toQt(choice.filter)));
        QList<QUrl> places{QUrl(QStringLiteral("file:")), QUrl::fromLocalFile(QDir::homePath())};
        for (const wire::Text& place : choice.places) places += QUrl::fromLocalFile(toQt(place));
        dialog_.setSidebarUrls(places);
        // Adapts the column widths, because Qt's defaults cut off sizes and dates in this font.
        if (const auto* details = dialog_.findChild<QTreeView*>(QStringLiteral("treeView"))) {
            details->header()->setStretchLastSection(false);
            details->header()->setSectionResizeMode(QHeaderView::ResizeToContents);
            details->header()->setSectionResizeMode(0, QHeaderView::Stretch);
        }

        const QFileInfo start(toQt(choice.start));
        dialog_.setDirectory(choice.start.empty() ? QDir::currentPath()
                             : start.isDir()      ? start.absoluteFilePath()
                                                  : start.absolutePath());
        if (!choice.start.empty() && !start.isDir()) dialog_.selectFile(start.fileName());
        QObject::connect(&dialog_, &QFileDialog::currentChanged, [window = window_](const QString& path) {
            sendEvent({.kind = wire::EventKind::pathShown, .window = window, .text = path.toStdU16String()});
        });
    }

private:
    // Puts buttons in a row, and other controls below them.
    std::unique_ptr<ShownControl> addControl(const wire::ControlState& state) override {
        if (!pane_) makePane();
        std::unique_ptr<ShownControl> control = ShownWindow::addControl(state);
        if (auto* button = qobject_cast<QPushButton*>(control->widget())) {
            button->setAutoDefault(false);
            buttons_->addWidget(button);
        } else {
            control->widget()->setFixedWidth(state.place.width());
            control->widget()->setMinimumHeight(state.place.height());
            pane_->insertWidget(pane_->count() - 1, control->widget(), 1);
        }
        return control;
    }

    void makePane() {
        pane_ = new QVBoxLayout;
        buttons_ = new QHBoxLayout;
        pane_->addLayout(buttons_);
        pane_->addStretch();
        auto& grid = dynamic_cast<QGridLayout&>(*dialog_.layout());
        grid.addLayout(pane_, 0, grid.columnCount(), grid.rowCount(), 1);
        dialog_.resize(dialog_.sizeHint().width() + 200, dialog_.sizeHint().height());
    }

    QFileDialog& dialog_;
    QVBoxLayout* pane_ = nullptr;
    QHBoxLayout* buttons_ = nullptr;
};

}  // namespace

std::unique_ptr<ShownWindow> makeFileWindow(const wire::WindowUpdate& first, QWidget* parent) {
    return std::make_unique<FileWindow>(first, new AskingFileDialog(first.window, parent));
}

}  // namespace varnock::dialogs
