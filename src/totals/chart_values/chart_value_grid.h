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

// Which data a grid was computed from. Whether two data sources count as the same is for their owner to say.
struct DSGridKey {
    static constexpr DWORD noDataSource = 0xFFFFFFFF;

    // Tells the groups of the level apart.
    DWORD instanceNumber = 0;
    WORD groupLevel = 0;
    // Any number that the owner of the grid knows the source by.
    DWORD dataSource = noDataSource;

    friend bool operator==(const DSGridKey&, const DSGridKey&) = default;
};

// How files know data sources: by their indexes, 0xFFFF for none.
struct GridSourceIndexes {
    std::function<WORD(DWORD dataSource)> indexOf;
    std::function<DWORD(WORD index)> sourceAt;
};

// Columns are the groups of a chart and rows its series; a cell has a value for each summary. Numbers are
// plain, not times 100. Dependants hear of the grid's end.
class DSGridValueBase : public CZObjectWithDependencies {
public:
    // Nothing, a number or a label.
    using GridValue = std::variant<std::monostate, double, CString>;
    // The table's counts are stored in 16 bits, with the line of the labels. What lies beyond is dropped.
    static constexpr WORD mostLines = 0xFFFE;
    static constexpr COLORREF noColour = 0xFF000000;

    // A chart's grid or a map's.
    static std::unique_ptr<DSGridValueBase> create(RDAnalysisObject& owner);
    ~DSGridValueBase() override;

    // None once it has been deleted.
    RDAnalysisObject* getOwner() const noexcept;
    DSGridKey key;
    // The generation of the data source when the grid was last handed out.
    DWORD stamp = 0;
    // It has no use count of its own, and ends with the grid.
    IGridValueData& dataInterface();

    // --- Reading.
    virtual WORD getCount(GridAxis axis) const = 0;
    WORD getRowCount() const { return getCount(GridAxis::rows); }
    WORD getColumnCount() const { return getCount(GridAxis::columns); }
    // A map has its groups in the rows of the table, and no line of labels before them.
    virtual bool isTransposed() const { return false; }
    // Counts all lines of the table, the first of which hold a chart's labels; none where there is nothing.
    const GridValue* getCellValue(DWORD row, DWORD column, WORD series) const noexcept;
    // Counts from behind the table's first row and column, even for a map, which has no labels there.
    const double* getValuePtr(DWORD row, DWORD column, WORD series) const noexcept;
    double getValueAsDouble(DWORD row, DWORD column, WORD series) const noexcept;
    // Empty past the end.
    virtual CString getLabel(GridAxis axis, DWORD index) const = 0;
    // "North: 2004 : 12.5"; only the column's label without a row.
    CString getValueText(std::optional<DWORD> row, std::optional<DWORD> column) const;
    // The value behind the label of a column; none past the end.
    DSDataValue* getColumnItem(WORD index) const noexcept;
    COLORREF getHighlightColour(GridAxis axis, DWORD index) const;
    // Only maps: the groups are specified ones, and each of them a list of values.
    virtual bool hasPlainSpecifiedGroups() const { return false; }

    // --- Filling.
    // The index that the next label gets; none when the grid is full.
    std::optional<WORD> nextIndex(GridAxis axis) const;
    virtual std::optional<WORD> findLabel(GridAxis axis, TextView text) const = 0;
    virtual void setLabel(GridAxis axis, WORD index, const CString& text) = 0;
    // A further column; none when the grid is full.
    std::optional<WORD> addColumnItem(DataValuePtr item, const CString& label);
    // The row of an item in another column that equals this one under `condition`, or a further row. Equal
    // items of one column have a row each, since finished totals can't be added up. Columns are filled one
    // after the other.
    std::optional<WORD> findOrAddRowItem(WORD column, const CountedPtr<DSCachedDataValue>& item,
                                         LONG condition, const CString& label);
    // Adds to the value that the cell has already.
    virtual void addValue(WORD row, WORD column, WORD series, double value) = 0;
    // A chart passes over nulls and takes dates and times as days since 1899; a map has 0 for all of these.
    void setValueFromTyped(WORD row, WORD column, WORD series, const void* value, ValueType type);
    void setValueFromVariant(WORD row, WORD column, WORD series, const VARIANT& value);
    void setHighlightColour(GridAxis axis, WORD index, COLORREF colour) { colours_[axis][index] = colour; }
    void clearHighlightColours() { colours_ = {}; }

    // --- Records (chart_value_records.cpp).
    // Files hold a place for every pair of a row and a column. Grids with too many are made again from the
    // saved records.
    bool isStorable() const noexcept;
    ErrorNumber store(TslvStream& stream, const GridSourceIndexes& sources) const;
    // notSupported for another record, and when the report has no such object.
    static ErrorNumber loadValueGrid(TslvStream& stream, RDReportDefinition& report,
                                     const GridSourceIndexes& sources, bool hasUnicodeTexts,
                                     std::unique_ptr<DSGridValueBase>& grid);

protected:
    DSGridValueBase();

    // The table grows as it must.
    GridValue& cellValue(DWORD row, DWORD column, WORD series);
    // Answers the sum.
    double addToCell(DWORD row, DWORD column, WORD series, double value);
    WORD tableSize(GridAxis axis) const noexcept { return tableSize_[axis]; }
    // The fields that only charts or only maps have, stored before those of all grids.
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
        // Of the column that was filled last, so many have their row.
        WORD column = 0;
        std::size_t taken = 0;
    };
    class DataInterface;

    void fields(RecordFields& record, RDReportDefinition& report, const GridSourceIndexes& sources,
                bool hasUnicodeTexts);
    void cellFields(RecordFields& record, bool hasUnicodeTexts);
    void keyFields(RecordFields& record, RDReportDefinition& report, const GridSourceIndexes& sources);

    ObservedPtr<RDAnalysisObject> owner_;
    // Most pairs of a row and a column may be empty, so only what was set is here.
    std::unordered_map<std::uint64_t, GridValue> cells_;
    PerAxis<WORD> tableSize_{1, 1};
    WORD depth_ = 1;
    PerAxis<std::map<WORD, COLORREF>> colours_;
    std::vector<DataValuePtr> columnItems_;
    std::map<RowItem, EqualRows> rowItems_;
    std::shared_ptr<IGridValueData> interface_;
};

// Its labels stand in the first row and column of the table, without their trailing blanks.
class DSChartValueGrid final : public DSGridValueBase {
public:
    static constexpr WORD firstTag = 104;

    WORD getCount(GridAxis axis) const override { return tableSize(axis) - 1; }
    CString getLabel(GridAxis axis, DWORD index) const override;
    // Knows the labels that `setLabel` has set, not those that were loaded.
    std::optional<WORD> findLabel(GridAxis axis, TextView text) const override;
    void setLabel(GridAxis axis, WORD index, const CString& text) override;
    void addValue(WORD row, WORD column, WORD series, double value) override;
    // Of all values and sums that were added, and at least 0.
    double largestValue() const noexcept { return largestValue_; }

private:
    void ownFields(RecordFields& record) override;

    PerAxis<std::unordered_map<CString, WORD>> labelIndexes_;
    double largestValue_ = 0;
};

// It is filled like a chart's grid, with its groups as columns; readers find them as rows.
class DSMapValueGrid final : public DSGridValueBase {
public:
    static constexpr WORD firstTag = 102;

    WORD getCount(GridAxis axis) const override { return static_cast<WORD>(labels_[otherAxis(axis)].size()); }
    bool isTransposed() const override { return true; }
    CString getLabel(GridAxis axis, DWORD index) const override;
    std::optional<WORD> findLabel(GridAxis axis, TextView text) const override;
    // Inserts the text before the label that has the index.
    void setLabel(GridAxis axis, WORD index, const CString& text) override;
    void addValue(WORD row, WORD column, WORD series, double value) override;
    bool hasPlainSpecifiedGroups() const override;

private:
    void ownFields(RecordFields& record) override;

    PerAxis<std::vector<CString>> labels_;
};

}  // namespace varnock
