// The small table of numbers that a chart or map draws for one group of the report.
#pragma once

#include <functional>
#include <map>
#include <unordered_map>
#include <variant>

#include "foundation/objects/observed_ptr.h"
#include "model/grids/grid_axis.h"
#include "rows/values/data_values.h"

namespace varnock {

class IGridValueData;
class RDAnalysisObject;
class RDReportDefinition;
class RecordFields;
struct VARIANT;

// Identifies the data from which a grid was computed: a data source, and a group in it.
struct DSGridKey {
    static constexpr DWORD noDataSource = 0xFFFFFFFF;

    // Identifies the group on its level.
    DWORD instanceNumber = 0;
    WORD groupLevel = 0;
    // Any number by which the grid manager identifies the source.
    DWORD dataSource = noDataSource;

    friend bool operator==(const DSGridKey&, const DSGridKey&) = default;
};

// Converts between data sources and their indexes in files. 0xFFFF means no source.
struct GridSourceIndexes {
    std::function<WORD(DWORD dataSource)> indexOf;
    std::function<DWORD(WORD index)> sourceAt;
};

// The table of numbers for a chart or map, with a column for each group and a row for each series. Numbers
// aren't multiplied by 100, unlike those in records. Dependants are notified when the grid is deleted.
class DSGridValueBase : public CZObjectWithDependencies {
public:
    // Nothing, a number or a label.
    using GridValue = std::variant<std::monostate, double, CString>;
    // Files store the table's size in 16 bits, including the row or column of labels. Further rows and
    // columns are dropped.
    static constexpr WORD maxLines = 0xFFFE;
    static constexpr COLORREF noColour = 0xFF000000;

    // Creates the grid of a chart or map.
    static std::unique_ptr<DSGridValueBase> create(RDAnalysisObject& owner);
    ~DSGridValueBase() override;

    // Null if the owner has been deleted.
    RDAnalysisObject* getOwner() const noexcept;
    DSGridKey key;
    // The run of the data source in which the grid was last used (`DSDataSourceBase::generation`).
    DWORD stamp = 0;
    // Returns the interface for the chart engine. It is valid as long as the grid, whatever its reference
    // count.
    IGridValueData& dataInterface();

    // --- Reading.
    virtual WORD getCount(GridAxis axis) const = 0;
    WORD getRowCount() const { return getCount(GridAxis::rows); }
    WORD getColumnCount() const { return getCount(GridAxis::columns); }
    // Whether the groups are in the table's rows instead of its columns, as for a map. Such a table contains
    // no labels.
    virtual bool isTransposed() const { return false; }
    // Returns null if the cell is empty. In a chart's table, row 0 and column 0 have the labels.
    const GridValue* getCellValue(DWORD row, DWORD column, WORD series) const noexcept;
    // Returns a number of a chart's table. `row` and `column` count from the second row and column, because
    // the first ones have the labels. For a map, use `getCellValue`.
    const double* getValuePtr(DWORD row, DWORD column, WORD series) const noexcept;
    double getValueAsDouble(DWORD row, DWORD column, WORD series) const noexcept;
    // Returns an empty text if there is no such label.
    virtual CString getLabel(GridAxis axis, DWORD index) const = 0;
    // Returns a text such as "North: 2004 : 12.5", or only the column's label if there is no row.
    CString getValueText(std::optional<DWORD> row, std::optional<DWORD> column) const;
    // Returns the value that a column's label stands for, or null.
    DSDataValue* getColumnItem(WORD index) const noexcept;
    COLORREF getHighlightColour(GridAxis axis, DWORD index) const;
    // Whether this is a map of groups that the report defines as lists of values, such as several regions.
    virtual bool hasPlainSpecifiedGroups() const { return false; }

    // --- Filling.
    // Returns the index for the next label, or none if the grid is full.
    std::optional<WORD> nextIndex(GridAxis axis) const;
    virtual std::optional<WORD> findLabel(GridAxis axis, TextView text) const = 0;
    virtual void setLabel(GridAxis axis, WORD index, const CString& text) = 0;
    // Adds a column and returns its index, or none if the grid is full.
    std::optional<WORD> addColumnItem(DataValuePtr item, const CString& label);
    // Returns the row for an inner group of the column. Groups in different columns share a row if their
    // items are equal under `condition`. Equal groups in the same column get separate rows, because finished
    // totals can't be combined. Columns must be filled one after the other.
    std::optional<WORD> findOrAddRowItem(WORD column, const CountedPtr<DSCachedDataValue>& item,
                                         LONG condition, const CString& label);
    // Adds `value` to the cell's current value.
    virtual void addValue(WORD row, WORD column, WORD series, double value) = 0;
    // Add a value of any type, but ignore nulls. For charts, `setValueFromTyped` converts dates and times to
    // days since 1899. All other values that aren't numbers count as 0.
    void setValueFromTyped(WORD row, WORD column, WORD series, const void* value, ValueType type);
    void setValueFromVariant(WORD row, WORD column, WORD series, const VARIANT& value);
    void setHighlightColour(GridAxis axis, WORD index, COLORREF colour) { colours_[axis][index] = colour; }
    void clearHighlightColours() { colours_ = {}; }

    // --- Records (chart_value_records.cpp).
    // Whether the grid is small enough to be saved: files store every pair of a row and a column. Larger
    // grids are computed again from the saved records.
    bool isStorable() const noexcept;
    ErrorNumber store(TslvStream& stream, const GridSourceIndexes& sources) const;
    // Fails with notSupported if the next record isn't a grid, or if the report doesn't have its chart or
    // map.
    static ErrorNumber loadValueGrid(TslvStream& stream, RDReportDefinition& report,
                                     const GridSourceIndexes& sources, bool hasUnicodeTexts,
                                     std::unique_ptr<DSGridValueBase>& grid);

protected:
    DSGridValueBase();

    // Returns a cell, and enlarges the table if necessary.
    GridValue& cellValue(DWORD row, DWORD column, WORD series);
    // Adds `value` to the cell, and returns the sum.
    double addToCell(DWORD row, DWORD column, WORD series, double value);
    WORD tableSize(GridAxis axis) const noexcept { return tableSize_[axis]; }
    // Loads or saves the fields that only charts or only maps have, which are stored before the common
    // fields.
    virtual void ownFields(RecordFields& record) = 0;

private:
    struct RowItem {
        CountedPtr<DSCachedDataValue> value;
        LONG condition;
        TextOrder texts;

        bool operator<(const RowItem& other) const;
    };
    struct EqualRows {
        std::vector<WORD> rows;
        // The column that was filled last. It uses the first `taken` of the `rows`.
        WORD column = 0;
        std::size_t taken = 0;
    };
    class DataInterface;

    void fields(RecordFields& record, RDReportDefinition& report, const GridSourceIndexes& sources,
                bool hasUnicodeTexts);
    void cellFields(RecordFields& record, bool hasUnicodeTexts);
    void keyFields(RecordFields& record, RDReportDefinition& report, const GridSourceIndexes& sources);

    ObservedPtr<RDAnalysisObject> owner_;
    // Contains only cells that have been set, because most may be empty.
    std::unordered_map<std::uint64_t, GridValue> cells_;
    PerAxis<WORD> tableSize_{1, 1};
    WORD depth_ = 1;
    PerAxis<std::map<WORD, COLORREF>> colours_;
    std::vector<DataValuePtr> columnItems_;
    std::map<RowItem, EqualRows> rowItems_;
    std::shared_ptr<IGridValueData> interface_;
};

// The grid of a chart. Its labels are in the first row and column of the table, without trailing blanks.
class DSChartValueGrid final : public DSGridValueBase {
public:
    static constexpr WORD firstTag = 104;

    WORD getCount(GridAxis axis) const override { return tableSize(axis) - 1; }
    CString getLabel(GridAxis axis, DWORD index) const override;
    // Finds only labels that were set by `setLabel`, not loaded ones.
    std::optional<WORD> findLabel(GridAxis axis, TextView text) const override;
    void setLabel(GridAxis axis, WORD index, const CString& text) override;
    void addValue(WORD row, WORD column, WORD series, double value) override;
    // Returns the largest of all values and sums so far, and at least 0.
    double maxValue() const noexcept { return largestValue_; }

private:
    void ownFields(RecordFields& record) override;

    PerAxis<std::unordered_map<CString, WORD>> labelIndexes_;
    double largestValue_ = 0;
};

// The grid of a map. It is filled like a chart's grid, with the groups as columns, but read with the groups
// as rows.
class DSMapValueGrid final : public DSGridValueBase {
public:
    static constexpr WORD firstTag = 102;

    WORD getCount(GridAxis axis) const override { return static_cast<WORD>(labels_[otherAxis(axis)].size()); }
    bool isTransposed() const override { return true; }
    CString getLabel(GridAxis axis, DWORD index) const override;
    std::optional<WORD> findLabel(GridAxis axis, TextView text) const override;
    // Inserts a label at this index, which moves the following labels.
    void setLabel(GridAxis axis, WORD index, const CString& text) override;
    void addValue(WORD row, WORD column, WORD series, double value) override;
    bool hasPlainSpecifiedGroups() const override;

private:
    void ownFields(RecordFields& record) override;

    PerAxis<std::vector<CString>> labels_;
};

}  // namespace varnock
