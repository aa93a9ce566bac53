#include "ui/mapping/map_fields_dialog.h"

#include "foundation/text/message_texts.h"
#include "foundation/text/text_compare.h"
#include "model/settings/database_options.h"
#include "platform/ui/item_boxes.h"
#include "ui/framework/resize_dialog.h"

namespace varnock {

namespace {

using enum ControlKind;

constexpr DWORD unmappedReportTree = 17820;
constexpr DWORD unmappedDatabaseTree = 17821;
constexpr DWORD mappedHeading = 17822;
constexpr DWORD mappedReportTree = 17823;
constexpr DWORD mappedDatabaseTree = 17824;
constexpr DWORD matchTypeBox = 17825;
constexpr DWORD mapButton = 17826;
constexpr DWORD unmapButton = 17827;
constexpr DWORD mappingAdvice = 17707;

constexpr DialogItem mapFieldsItems[] = {
    dialogItem(label, dialogId::none, u"Unmapped Fields", 7, 7, 140, 8),
    dialogItem(tree, unmappedReportTree, u"", 7, 17, 140, 90),
    dialogItem(tree, unmappedDatabaseTree, u"", 152, 17, 140, 90),
    dialogItem(button, mapButton, u"&Map", 299, 17, 54, 14),
    dialogItem(check, matchTypeBox, u"Match &type", 299, 36, 56, 10),
    dialogItem(
        label, mappingAdvice,
        u"Select a report field on the left and the database field that takes its place on the right, then "
        u"press Map. Fields that stay unmapped are removed from the report.",
        7, 111, 285, 18),
    dialogItem(label, mappedHeading, u"Mapped Fields", 7, 134, 140, 8),
    dialogItem(tree, mappedReportTree, u"", 7, 144, 140, 80),
    dialogItem(tree, mappedDatabaseTree, u"", 152, 144, 140, 80),
    dialogItem(button, unmapButton, u"&Unmap", 299, 144, 54, 14),
    dialogItem(button, dialogId::ok, u"OK", 183, 232, 54, 14, controlStyle::isDefault),
    dialogItem(button, dialogId::cancel, u"Cancel", 241, 232, 54, 14),
    dialogItem(button, dialogId::help, u"&Help", 299, 232, 54, 14),
};
constexpr DialogTemplate mapFieldsTemplate = dialogTemplate(16895, u"Map Fields", 360, 253, mapFieldsItems);

constexpr LONG reportFieldsText = 16840;

// A tree with a root, a table below it, and the table's fields.
class FieldTree {
public:
    static constexpr LONG firstField = 2;

    FieldTree(CZTreeCtrl& tree, CString root, CString table)
        : control(tree), root_(std::move(root)), table_(std::move(table)) {}

    void fill(std::vector<ColumnRefPtr> fields) {
        fields_ = std::move(fields);
        control.resetContent();
        control.appendItem(0, root_, wire::Icon::database);
        control.appendItem(1, table_, wire::Icon::table);
        for (const ColumnRefPtr& field : fields_) control.appendItem(2, field->getName(), wire::Icon::field);
    }

    ColumnRefPtr selectedField() const {
        return control.selection() < firstField
                   ? nullptr
                   : fields_[static_cast<std::size_t>(control.selection() - firstField)];
    }

    CZTreeCtrl& control;

private:
    const CString root_;
    const CString table_;
    std::vector<ColumnRefPtr> fields_;
};

class MapFieldsDialog final : public CZResizeDialog {
public:
    explicit MapFieldsDialog(FieldMapping& mapping) : CZResizeDialog(mapFieldsTemplate), mapping_(mapping) {
        for (const FieldMapping::Pair& pair : mapped_) reportFields_.push_back(pair.reportField);
    }

private:
    using Pairs = std::vector<FieldMapping::Pair>;

    FieldTree reportTree(DWORD id) const {
        return {item<CZTreeCtrl>(id), messageText(reportFieldsText), mapping_.oldTable.getDisplayName()};
    }
    FieldTree databaseTree(DWORD id) const {
        return {item<CZTreeCtrl>(id), mapping_.newTable.getName(), mapping_.newTable.location()};
    }

    void onInitDialog() override {
        constexpr Anchor anchors[] = {
            {unmappedReportTree, 0.5, 0.5, 0, 0},
            {mappedReportTree, 0.5, 0.5, 0, 0.5},
            {unmappedDatabaseTree, 0.5, 0.5, 0.5, 0},
            {mappedDatabaseTree, 0.5, 0.5, 0.5, 0.5},
            {mapButton, 0, 0, 1, 0},
            {matchTypeBox, 0, 0, 1, 0},
            {unmapButton, 0, 0, 1, 0.5},
            {mappedHeading, 0, 0, 0, 0.5},
            {mappingAdvice, 1, 0, 0, 0.5},
            {dialogId::ok, 0, 0, 1, 1},
            {dialogId::cancel, 0, 0, 1, 1},
            {dialogId::help, 0, 0, 1, 1},
        };
        CZResizeDialog::onInitDialog();
        for (const Anchor& anchor : anchors) addAnchor(anchor);
        matchType_.setChecked(true);
        fillTrees();

        matchType_.onClicked = [this] { fillPartners(); };
        unmappedReport_.control.onSelected = [this] {
            const ColumnRefPtr field = unmappedReport_.selectedField();
            if (field && field->valueType() != selectedType_) fillPartners();
            updateButtons();
        };
        unmappedDatabase_.control.onSelected = [this] { updateButtons(); };
        mappedReport_.control.onSelected = [this] { selectPair(mappedReport_.control.selection()); };
        mappedDatabase_.control.onSelected = [this] { selectPair(mappedDatabase_.control.selection()); };
        item(mapButton).onClicked = [this] { map(); };
        item(unmapButton).onClicked = [this] { unmap(); };
    }

    void onOK() override {
        mapping_.mapped = mapped_;
        mapping_.unmapped = unmappedOf(reportFields_, &FieldMapping::Pair::reportField);
        CZResizeDialog::onOK();
    }

    std::vector<ColumnRefPtr> unmappedOf(std::vector<ColumnRefPtr> fields,
                                         ColumnRefPtr FieldMapping::Pair::*side) const {
        std::erase_if(fields, [&](const ColumnRefPtr& field) {
            return std::ranges::find(mapped_, field, side) != mapped_.end();
        });
        return fields;
    }

    static std::vector<ColumnRefPtr> inUsersOrder(std::vector<ColumnRefPtr> fields) {
        if (getDatabaseOptions().sortFieldNames) {
            std::ranges::stable_sort(fields, [](const ColumnRefPtr& a, const ColumnRefPtr& b) {
                return compareStringsNoCase(a->getName(), b->getName()) < 0;
            });
        }
        return fields;
    }

    void fillTrees() {
        std::vector<ColumnRefPtr> ofReport;
        std::vector<ColumnRefPtr> ofDatabase;
        for (const FieldMapping::Pair& pair : mapped_) {
            ofReport.push_back(pair.reportField);
            ofDatabase.push_back(pair.databaseField);
        }
        mappedReport_.fill(std::move(ofReport));
        mappedDatabase_.fill(std::move(ofDatabase));
        unmappedReport_.fill(inUsersOrder(unmappedOf(reportFields_, &FieldMapping::Pair::reportField)));
        unmappedReport_.control.select(FieldTree::firstField);
        fillPartners();
    }

    // Lists the database fields that can replace the selected report field.
    void fillPartners() {
        if (const ColumnRefPtr field = unmappedReport_.selectedField()) selectedType_ = field->valueType();
        std::vector<ColumnRefPtr> fields =
            unmappedOf(mapping_.databaseFields, &FieldMapping::Pair::databaseField);
        std::erase_if(fields, [&](const ColumnRefPtr& field) {
            return !areFieldTypesCompatible(matchType_.isChecked(), selectedType_, field->valueType());
        });
        unmappedDatabase_.fill(inUsersOrder(std::move(fields)));
        updateButtons();
    }

    void selectPair(LONG index) {
        mappedReport_.control.select(index);
        mappedDatabase_.control.select(index);
        updateButtons();
    }

    void updateButtons() {
        item(mapButton).enable(unmappedReport_.selectedField() && unmappedDatabase_.selectedField());
        item(unmapButton).enable(static_cast<bool>(mappedReport_.selectedField()));
    }

    void map() {
        mapped_.push_back({unmappedReport_.selectedField(), unmappedDatabase_.selectedField()});
        fillTrees();
        selectPair(mappedReport_.control.count() - 1);
        setFocus(unmappedReport_.control);
    }

    void unmap() {
        mapped_.erase(mapped_.begin() + (mappedReport_.control.selection() - FieldTree::firstField));
        fillTrees();
        setFocus(unmappedReport_.control);
    }

    FieldMapping& mapping_;
    std::vector<ColumnRefPtr> reportFields_ = mapping_.unmapped;
    Pairs mapped_ = mapping_.mapped;
    ValueType selectedType_ = ValueType::none;
    CheckBox& matchType_ = item<CheckBox>(matchTypeBox);
    FieldTree unmappedReport_ = reportTree(unmappedReportTree);
    FieldTree unmappedDatabase_ = databaseTree(unmappedDatabaseTree);
    FieldTree mappedReport_ = reportTree(mappedReportTree);
    FieldTree mappedDatabase_ = databaseTree(mappedDatabaseTree);
};

}  // namespace

MapFieldsAnswer runMapFieldsDialog(FieldMapping& mapping) {
    MapFieldsDialog dialog(mapping);
    if (dialog.doModal() == dialogId::ok) return MapFieldsAnswer::mapped;
    return dialog.lackedUser() ? MapFieldsAnswer::nobodyThere : MapFieldsAnswer::cancelled;
}

}  // namespace varnock
