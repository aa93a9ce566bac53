// Lists of one or two columns, and trees.
#include <QHeaderView>
#include <QHelpEvent>
#include <QToolTip>
#include <QTreeWidget>

#include <algorithm>

#include "icons.h"
#include "shown_control.h"

namespace varnock::dialogs {

namespace {

// Answers a list's tool tip events. They arrive at the viewport, so the filter sits there and not
// on the list; as a child of the list, it is deleted with it.
class TitleTips final : public QObject {
public:
    explicit TitleTips(QAbstractItemView& list) : QObject(&list), list_(list) {
        list.viewport()->installEventFilter(this);
    }

private:
    bool eventFilter(QObject*, QEvent* event) override {
        if (event->type() != QEvent::ToolTip) return false;
        const auto& help = *static_cast<QHelpEvent*>(event);
        const QModelIndex item = list_.indexAt(help.pos());
        const QRect inSight = list_.visualRect(item) & list_.viewport()->rect();
        // Compares the width that the item wants with the part of it in view: 180 pixels wanted
        // and 120 in view give a tip. Beside the items the index is invalid, and the empty tip
        // hides one still shown.
        const bool isCut = item.isValid() && list_.sizeHintForIndex(item).width() > inSight.width();
        const QString tip = isCut ? plainTip(item.data().toString()) : QString();
        QToolTip::showText(help.globalPos(), tip, list_.viewport(), inSight);
        return true;
    }

    QAbstractItemView& list_;
};

class ShownList final : public ShownControl {
public:
    ShownList(DWORD window, QTreeWidget* list) : ShownControl(window, list), list_(*list) {
        list_.setUniformRowHeights(true);
        list_.setAllColumnsShowFocus(true);
        list_.setExpandsOnDoubleClick(true);
        list_.header()->setSectionsMovable(false);
        addTitleTips(list_);
        connect(list, &QTreeWidget::itemSelectionChanged, this, [this] {
            if (const auto rows = list_.selectedItems(); !rows.empty())
                send(wire::EventKind::selected, indexOf(*rows.front()));
        });
        connect(list, &QTreeWidget::itemDoubleClicked, this,
                [this](QTreeWidgetItem* row) { send(wire::EventKind::doubleClicked, indexOf(*row)); });
    }

private:
    // The item's type carries its index in the library's list, as set in fill: index 3 is stored
    // as UserType + 3. In a tree, the row number under the parent would not do.
    static LONG indexOf(const QTreeWidgetItem& row) { return row.type() - QTreeWidgetItem::UserType; }

    void show(const wire::ControlState& state, bool hasNewValue) override {
        const bool hasColumns = state.secondColumnAt > 0;
        list_.setRootIsDecorated(state.kind == wire::ControlKind::tree);
        list_.setColumnCount(hasColumns ? 2 : 1);
        list_.setHeaderHidden(state.kind != wire::ControlKind::columnList);
        if (hasColumns) list_.setHeaderLabels({toQt(state.header.text), toQt(state.header.secondColumn)});
        // Gives a single column the full item width instead of the control's width, so that Qt
        // offers a horizontal scroll bar.
        const bool scrolls = !hasColumns && state.itemWidth > state.place.width();
        list_.header()->setStretchLastSection(!scrolls);
        if (state.items) fill(*state.items);
        // Sets the width of two columns along with new items and leaves it otherwise, so a width
        // dragged by the user outlasts other updates.
        if (scrolls || (hasColumns && state.items))
            list_.setColumnWidth(0, scrolls ? state.itemWidth : state.secondColumnAt);
        if (!hasNewValue) return;
        // A number of -1 becomes a huge index here, which fails the range check and leaves no
        // current item.
        const auto selected = static_cast<std::size_t>(state.number);
        list_.clearSelection();
        list_.setCurrentItem(selected < rows_.size() ? rows_[selected] : nullptr);
    }

    void fill(const std::vector<wire::Item>& items) {
        list_.clear();
        rows_.clear();
        QList<QTreeWidgetItem*> roots;
        std::vector<QTreeWidgetItem*> ancestors;
        for (const wire::Item& item : items) {
            auto* row = new QTreeWidgetItem({toQt(item.text), toQt(item.secondColumn)},
                                            QTreeWidgetItem::UserType + static_cast<int>(rows_.size()));
            if (item.icon != wire::Icon::none) row->setIcon(0, iconOf(item.icon));
            // Keeps the path to the current item's parent. For depths 0, 1, 2, 1, the fourth item
            // cuts the path from three entries to one and goes under the first. A depth beyond the
            // path counts as one below the item before.
            ancestors.resize(std::min(ancestors.size(), static_cast<std::size_t>(item.depth)));
            if (ancestors.empty())
                roots.append(row);
            else
                ancestors.back()->addChild(row);
            ancestors.push_back(row);
            rows_.push_back(row);
        }
        list_.addTopLevelItems(roots);
        list_.expandAll();
    }

    QTreeWidget& list_;
    std::vector<QTreeWidgetItem*> rows_;
};

}  // namespace

void addTitleTips(QAbstractItemView& list) {
    new TitleTips(list);
}

std::unique_ptr<ShownControl> makeListControl(DWORD window, QWidget* parent) {
    return std::make_unique<ShownList>(window, new QTreeWidget(parent));
}

}  // namespace varnock::dialogs
