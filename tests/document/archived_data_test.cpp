// Reports of version 5 with saved data: an archive for each data source, compressed streams, and texts with
// one byte per character.
#include <gmock/gmock.h>

#include <map>

#include "charts/adapter/chart_interface.h"
#include "charts/model/chart_object.h"
#include "fields/formats/field_format.h"
#include "legacy_files.h"
#include "model/analysis/cross_tab_value_grid.h"
#include "model/grids/cross_tab_object.h"
#include "platform/text/code_page.h"
#include "records/manager/data_source_manager.h"
#include "records/parameters/parameter_handle.h"
#include "rows/progress/status_sinks.h"
#include "saved/batches/record_batch.h"
#include "support/old_objects.h"
#include "support/sql_databases.h"

namespace varnock::legacy_file {
namespace {

// Typed as WORD so that it can stand in the braced lists of words below without a cast. Records
// that go on with values of a later version write 0x0501 or 0x0502 in its place, as the field
// manager does for the OLAP grid.
constexpr WORD archiveVersion = firstArchiveVersion;

// Writes a version and then a null object for each condition that the format stores, so that no
// property has a formula. Conditions with an id above `newestInArchives` are left out, because one
// null too many would shift everything that follows in the archive.
void writeNoFormulas(CArchive& out, const FormatDescription& format) {
    out.writeValue(archiveVersion);
    for (const ConditionId id : format.storedConditions) {
        if (id <= FormatConditions::newestInArchives) out.WriteObject(nullptr);
    }
}

// Used for areas, with `isOfSection` 0, and for sections, with 1. `kind` is one of the numbers in
// addAreas(), so the header of the details passes 4, 1, 0 and the section inside it 4, 1, 1.
void writeShownOptions(CArchive& out, WORD kind, WORD isHeader, WORD isOfSection) {
    writeWords(out, {archiveVersion, archiveVersion, kind, isHeader, isOfSection, 1, 1, 0, 0, 0, 0, 0, 0, 0});
    writeNumbers(out, {-1});
    writeNoFormulas(out, RDSectionOptionsInstance::description());
}

// Writes a field format that shows numbers without decimals.
void writePlainFieldFormat(CArchive& out) {
    // Writes one part of the format: two versions, its own words, `texts` empty strings, the words
    // that follow the strings, and the null formulas. A numeric part, for example, has nine words,
    // three empty strings and one more word 0. `texts` is a copy, so the loop can count it down.
    const auto part = [&](const FormatDescription& format, std::initializer_list<WORD> words, int texts,
                          std::initializer_list<WORD> after = {}) {
        writeWords(out, {archiveVersion, archiveVersion});
        writeWords(out, words);
        for (; texts > 0; --texts) out.writeString(u"");
        writeWords(out, after);
        writeNoFormulas(out, format);
    };
    writeWords(out, {archiveVersion, archiveVersion});
    part(RDCommonFieldFormatInstance::description(), {0, 0}, 0);
    // The archive holds two numeric parts in a row, both described by the same format class. The
    // parts carry no keys or names, so their number and order must stay as they are.
    for (int twice = 0; twice < 2; ++twice)
        part(RDNumericFieldFormatInstance::description(), {0, 1, 0, 1, 0, 11, 0, 0, 0}, 3, {0});
    part(RDBooleanFieldFormatInstance::description(), {0}, 0);
    part(RDDateFieldFormatInstance::description(), {0, 0, 0, 0, 2, 2}, 3);
    part(RDTimeFieldFormatInstance::description(), {0, 0, 0, 0, 0}, 4);
    part(RDDateTimeFieldFormatInstance::description(), {0}, 1);
    part(RDStringFieldFormatInstance::description(), {0, 0, 0, 0, 0, 0, 0, 0}, 0);
}

// Writes the archive of a report. Objects have keys, because some refer to others that are written later.
class ArchivedListing {
public:
    // `olapGrid` adds a grid of the cube "Stock" in "cube.db" below the details. `charts` adds charts and a
    // cross-tab to the report header, and a group, but leaves out the data.
    enum Extra { nothing, olapGrid, charts };

    // The report shows all columns of the table, and the data of its only source is in stream 1.
    explicit ArchivedListing(Extra extra = nothing)
        : withOlapGrid_(extra == olapGrid), hasCharts_(extra == charts) {}

    // Works in two steps. The add functions only register writers under keys, in any order, and
    // nothing is written until the archive meets the report below, whose writer pulls in the other
    // objects. Since the writers keep `this`, copy a listing only before this call. The writers of
    // a later copy would still use the objects of the original.
    Bytes contents() {
        addFields();
        addAreas();
        if (withOlapGrid_) {
            addCube();
            addOlapGrid();
        }
        if (hasCharts_) {
            addCrossTab();
            addCharts();
        }
        // The root of the object graph. The order of the values is the format, so the optional
        // parts must stay where they are: the cubes before the fields, and the two lists of the
        // OLAP grid at the very end.
        add("report", "RDReportDefinition", [this](CArchive& out) {
            // The higher version announces the cube manager and the two lists at the end, which
            // are written under the same condition.
            writeWords(out, {withOlapGrid_ ? WORD{0x0502} : archiveVersion, 0, 0, 0, archiveVersion});
            for (int text = 0; text < 2; ++text) out.writeString(u"");
            writeNumbers(out, {0, 0, 0, 0});
            writeWords(out, {1});
            write(out, {"", "", ""});  // no printer or fonts
            if (withOlapGrid_) write(out, {"cubes"});
            write(out, {"fields", "", "", "", ""});  // no selections
            // The last number is the count of the area pairs written next: 2 for the report header
            // and the details, or 3 when the charts need the group pair between them.
            writeNumbers(out, {360, 360, 360, 360, 0, 0, 2 + hasCharts_});
            write(out, {"pair2"});
            if (hasCharts_) write(out, {"pair3"});
            write(out, {"pair4", ""});
            writeNumbers(out, {0, 0});
            if (!withOlapGrid_) return;
            writeList(out, {});
            writeList(out, {"grid"});
        });
        CZMemoryFile file;
        CArchive out(file.getFile(), CArchive::Mode::store);
        writeWords(out, {0x0501, 5, 0});
        out.writeString(u"Listing");
        writeWords(out, {0});
        write(out, {"report"});
        writeNumbers(out, {0, 0});
        writeWords(out, {0});
        write(out, {""});
        writeWords(out, {archiveVersion});
        writeNumbers(out, {36000, 60, 9});
        writeWords(out, {0, 3, 1, 1, archiveVersion});  // no subreports; saved data follows
        // The first number is 1 if there is saved data and 0 with charts, because the chart test
        // writes no data streams.
        writeNumbers(out, {!hasCharts_, 0, 0, 0, 0, 0});
        if (withOlapGrid_) writeWords(out, {0});  // no computed grids
        // Closing flushes what the archive still holds in its buffer, so it must come before the
        // bytes are taken from the memory file.
        out.close();
        const std::vector<BYTE> bytes = file.detach();
        return {bytes.begin(), bytes.end()};
    }

private:
    // Keeps the first entry if a key is added twice. The keys "grid" and "cell" are used by the
    // OLAP grid as well as by the cross-tab, which works because a listing has at most one of
    // these extras. An entry that no written object refers to does not appear in the file.
    void add(const std::string& key, const char* className, std::function<void(CArchive&)> writer) {
        objects_.try_emplace(key, className, std::move(writer));
    }
    // An empty key writes a null object. An unknown key throws from at(), so a misspelled
    // reference stops the test instead of producing a damaged file. Objects refer to each other in
    // circles, such as the report and its fields. Writing ends because the archive stores a
    // reference when it meets the same address again.
    void write(CArchive& out, std::initializer_list<std::string> keys) const {
        for (const std::string& key : keys) out.WriteObject(key.empty() ? nullptr : &objects_.at(key));
    }
    // Writes the count and then the objects. Places where the archive has a fixed number of
    // objects, or where the count is part of a longer run of numbers, call write() directly
    // instead.
    void writeList(CArchive& out, std::initializer_list<std::string> keys) const {
        writeNumbers(out, {static_cast<LONG>(keys.size())});
        write(out, keys);
    }
    static void writeGivenText(CArchive& out, TextView text) {
        writeWords(out, {0});
        out.writeString(text);
    }

    // Stores a position under the key "<name> place", where the writers of the report objects look
    // it up. The default section is that of the details. Objects in the report header must pass
    // "section2", the key that addSection() makes from the number of the area kind.
    void addPlace(const std::string& name, POINT place, const char* section = "section4") {
        add(name + " place", "RDSectionContainerRef", [=, this](CArchive& out) {
            writeWords(out, {archiveVersion});
            write(out, {section});
            writeNumbers(out, {place.x, place.y});
        });
    }
    // Adds a font, a format and the object itself under keys that start with `name`. The caller
    // must also add a place with the same name, but the order doesn't matter, because the place is
    // looked up during writing. The object is "<name> object", since the plain name of a column
    // already belongs to its field definition.
    void addFieldObject(const std::string& name, const char* className, const std::string& field,
                        bool isInGrid = false) {
        add(name + " font", "RDFontColour", [](CArchive& out) {
            writeWords(out, {archiveVersion, archiveVersion});
            for (const TextView text : {u"Arial", u""}) out.writeString(text);
            writeWords(out, {0});
            writeNumbers(out, {0, 200, 0, 0, 0});
            writeWords(out, {archiveVersion});
            out.WriteObject(nullptr);
        });
        add(name + " format", "RDFieldFormat", writePlainFieldFormat);
        add(name + " object", className, [=, this](CArchive& out) {
            writeReportObjectPart(out, &objects_.at(name + " place"));
            writeWords(out, {archiveVersion});
            write(out, {field, name + " font", name + " format"});
            // An object in a grid has a longer record, which ends with a reference back to that
            // grid.
            if (!isInGrid) return;
            writeWords(out, {archiveVersion});
            write(out, {"grid"});
        });
    }

    // Shared by the group of the report, which passes its field and its area pair, and by the rows
    // and columns of the cross-tab, which have no owner. An empty `field` becomes a null object,
    // as in the total row.
    void writeGroupOptions(CArchive& out, const std::string& field, const std::string& owner) const {
        writeWords(out, {archiveVersion});
        write(out, {field});
        writeWords(out, {0, 0, 0});
        write(out, {owner, ""});
        out.writeString(u"");
        writeWords(out, {0, 0});
        out.writeString(u"");
        write(out, {"", ""});
    }

    void addFields() {
        // Adds a definition, a place and an object for each column. The objects stand side by side
        // in the details, at 0, 1500, 3000 and so on.
        for (LONG left = 0; const Column& column : lostColumns) {
            const std::string name = column.name;
            add(name, "RDDatabaseFieldDefinition", [=, this](CArchive& out) {
                // The final zero belongs to the stored name and is counted in its length, so
                // "sales.amount" is written with length 13. These are raw bytes, one for each
                // character, unlike the wide strings around them.
                const Bytes qualified = "sales." + name + '\0';
                writeWords(out, {archiveVersion});
                out.writeString(toWideString("sales." + name));
                writeWords(out, {WORD(column.type), WORD(column.length)});
                write(out, {"fields"});
                out.writeString(toWideString(name));
                writeWords(out, {archiveVersion, archiveVersion, 4104, WORD(qualified.size())});
                out.write(qualified.data(), static_cast<DWORD>(qualified.size()));
            });
            addPlace(name, {left, 0});
            addFieldObject(name, "RDFieldObject", name);
            left += 1500;
        }
        // Lists the definitions of the columns and, depending on the extra, the summary for the
        // charts or the fields of the cube. The definitions refer back to this manager through the
        // key "fields".
        add("fields", "RDFieldManager", [this](CArchive& out) {
            writeWords(out, {withOlapGrid_ ? WORD{0x0501} : archiveVersion});
            write(out, {"report"});
            writeNumbers(out, {std::size(lostColumns)});
            for (const Column& column : lostColumns) write(out, {column.name});
            // The last number counts the summaries, so it is 1 exactly when "sum" follows.
            writeNumbers(out, {0, 0, hasCharts_});
            if (hasCharts_) write(out, {"sum"});
            writeNumbers(out, {0, 0});
            if (!withOlapGrid_) return;
            writeList(out, {"Time", "Way", "Place", "Measures"});
            writeList(out, {"Time level", "Way level"});
            write(out, {"value"});
        });
    }

    // Adds the definition of the cube and its fields. The name "Stock" and the database "cube.db"
    // must match what the OLAP test creates with SQLite, or the grid finds no values.
    void addCube() {
        add("cube", "RDOlapCubeInfo", [this](CArchive& out) {
            writeWords(out, {archiveVersion});
            write(out, {"cubes"});
            for (const TextView text : {u"", u"", u"", u"", u"Stock", u"", u"Driver=sqlite;Database=cube.db"})
                writeGivenText(out, text);
        });
        add("cubes", "RDOLAPCubeManager", [this](CArchive& out) {
            writeWords(out, {archiveVersion});
            write(out, {"report"});
            writeList(out, {"cube"});
        });
        // The start that the records of all cube fields have in common. The writers below copy
        // this function by capturing with `=`, because they run after addCube() has returned. A
        // capture by reference would then refer to a variable that no longer exists.
        const auto writeField = [this](CArchive& out, const std::string& name, ValueType type) {
            writeWords(out, {archiveVersion});
            out.writeString(toWideString(name));
            writeWords(out, {WORD(type), 8});
            write(out, {"fields"});
            out.writeString(u"");
        };
        add("value", "RDOlapGridSummaryFieldDefinition",
            [=](CArchive& out) { writeField(out, "Value", ValueType::number); });
        // Each dimension gets two fields: the dimension itself, under its plain name, and its
        // first level, such as "Time, Level 1" under the key "Time level". The level refers to its
        // dimension, and the dimension to the cube.
        for (const std::string name : {"Time", "Way", "Place", "Measures"}) {
            add(name, "RDOlapDimensionFieldDefinition", [=, this](CArchive& out) {
                writeField(out, name, ValueType::string);
                writeWords(out, {archiveVersion});
                writeGivenText(out, toWideString(name));
                write(out, {"cube"});
            });
            add(name + " level", "RDOlapGenerationFieldDefinition", [=, this](CArchive& out) {
                writeField(out, name + ", Level 1", ValueType::string);
                writeWords(out, {archiveVersion, 2});
                write(out, {name});
            });
        }
    }

    // Adds a grid with a row for each of two years, and with one column for sales on the web. Its slice is
    // the region of the record.
    void addOlapGrid() {
        // Pairs each field object of the grid with the field it shows: the row and the column show
        // the captions of their levels, and the cell shows the value. The names become prefixes of
        // keys, so "cell" leads to "cell object", which the cell below refers to.
        for (const auto& [name, field] : {std::pair<std::string, std::string>{"Time", "Time level"},
                                          {"Way", "Way level"},
                                          {"cell", "value"}}) {
            addPlace(name, {});
            addFieldObject(name, "RDFieldObjectInCrossTab", field, true);
        }
        add("cell", "RDOlapGridCell", [this](CArchive& out) {
            writeWords(out, {archiveVersion});
            writeNumbers(out, {100, 100});
            writeWords(out, {0});
            writeNumbers(out, {0, 0, 1640, 920});
            write(out, {"grid"});
            writeWords(out, {archiveVersion, 1});
            write(out, {"cell object"});
        });
        // Writes a member by its path from the top of its dimension. After the C++ escapes are
        // resolved, the key 1998 gives \\All\\1998, with two backslashes on each side of All.
        const auto writeMember = [](CArchive& out, const std::string& key) {
            writeWords(out, {1});
            writeGivenText(out, toWideString("\\\\All\\\\" + key));
            writeWords(out, {0});
        };
        // The cube also has pieces for the year 2000, which must not appear in the grid because
        // that year is not selected here.
        for (const std::string year : {"1998", "1999"}) {
            add(year, "RDOlapDimensionHierarchy", [=](CArchive& out) {
                writeWords(out, {archiveVersion, 1});
                writeMember(out, year);
            });
        }
        for (const std::string name : {"Time", "Way"}) {
            const bool isRow = name == "Time";
            add(name + " selection", "RDOlapDimensionSelection", [=, this](CArchive& out) {
                // The two selections cover two forms of the record. The row has the first version
                // and a list of two member objects, while the column has version 0x0501 and holds
                // its one member "web" directly, without a separate object.
                writeWords(out, {isRow ? archiveVersion : WORD{0x0501}});
                writeGivenText(out, toWideString(name));
                writeWords(out, {2, 2, 1});
                if (isRow) return writeList(out, {"1998", "1999"});
                writeWords(out, {archiveVersion});
                writeMember(out, "web");
            });
            add(name + " group", isRow ? "RDOlapGridRow" : "RDOlapGridColumn", [=, this](CArchive& out) {
                writeWords(out, {archiveVersion});
                writeNumbers(out, {-1, 1640, 920, 0, 0});
                writeList(out, {"cell"});
                write(out, {name + " object"});
                writeWords(out, {archiveVersion});
                write(out, {name + " selection", name + " level", ""});
                writeNumbers(out, {1640, 920});
                writeWords(out, {1});
                write(out, {"grid"});
            });
        }
        // Takes the member of the dimension Place from the first column of the current record. The
        // grid therefore changes from record to record: a record for South shows 11 and 12, and
        // one for North shows 21 and 22.
        add("by record", "RDOlapGridQualifyDimCondition", [this](CArchive& out) {
            writeWords(out, {archiveVersion});
            write(out, {"Place"});
            writeWords(out, {1});
            writeList(out, {lostColumns[0].name});
        });
        // Uses the same class as the condition above, but with a fixed member in place of a field.
        // The path resolves to \\Pieces and must match the name in the view `cube_measures`.
        add("fixed", "RDOlapGridQualifyDimCondition", [this](CArchive& out) {
            writeWords(out, {0x0501});
            write(out, {"Measures"});
            writeWords(out, {0});
            writeGivenText(out, u"\\\\Pieces");
            writeWords(out, {0});
        });
        // The field objects are at height 0 in the same section, so the grid starts below them.
        addPlace("grid", {0, 720});
        add("grid", "RDOlapGridObject", [this](CArchive& out) {
            writeReportObjectPart(out, &objects_.at("grid place"));
            writeWords(out, {archiveVersion, 1, 1});
            writeNumbers(out, {0, 920, 1640, 0, 0});
            // Writes three lists with one object each: the cells, the rows and the columns. The
            // two years are members of the one row group and not groups of their own.
            for (const char* only : {"cell", "Time group", "Way group"}) writeList(out, {only});
            writeWords(out, {archiveVersion});
            write(out, {"cube"});
            writeList(out, {"by record", "fixed"});
            writeWords(out, {1});
        });
    }

    void addAreas() {
        constexpr WORD ofReport = 2;
        constexpr WORD ofGroup = 3;
        constexpr WORD ofDetails = 4;
        const std::pair<WORD, const char*> pairs[] = {
            {ofReport, "RDReportAreaPair"}, {ofGroup, "RDGroupAreaPair"}, {ofDetails, "RDDetailArea"}};
        for (const auto& [kind, className] : pairs) {
            // The number of the kind is the link between the keys: kind 4 gives "pair4", "pair4
            // header" and "section4". All three pairs are registered every time, but the report
            // refers to "pair3" only if it has charts.
            const std::string pair = "pair" + std::to_string(kind);
            add(pair, className, [=, this](CArchive& out) {
                writeWords(out, {archiveVersion});
                write(out, {"report"});
                writeWords(out, {archiveVersion, kind, 0});
                write(out, {pair + " header", pair + " footer"});
                writeWords(out, {archiveVersion});
                // A group pair has a longer record than the other two. It ends with the options of
                // the group, which name the field "region" and the pair itself as the owner.
                if (kind != ofGroup) return;
                writeWords(out, {0, 0});
                writeGroupOptions(out, "region", pair);
            });
            for (const WORD isHeader : {WORD{1}, WORD{0}}) {
                add(pair + (isHeader ? " header" : " footer"), "RDArea", [=, this](CArchive& out) {
                    // The header of the details has a section in every report, and the header of
                    // the report has one only with charts. The group areas and the footers stay
                    // empty. The count below must agree with this, since a section is written only
                    // if it is 1.
                    const bool hasSection =
                        isHeader && (kind == ofDetails || (kind == ofReport && hasCharts_));
                    writeWords(out, {archiveVersion});
                    writeShownOptions(out, kind, isHeader, 0);
                    write(out, {pair});
                    writeWords(out, {archiveVersion, archiveVersion, kind, 0, isHeader});
                    writeNumbers(out, {hasSection});
                    if (hasSection) write(out, {"section" + std::to_string(kind)});
                    writeNumbers(out, {0});
                });
            }
        }
        std::vector<std::string> fields;
        for (const Column& column : lostColumns) fields.push_back(column.name + " object");
        if (withOlapGrid_) fields.push_back("grid");
        addSection(ofDetails, "RDDetailSection", fields);
        // Registered even without charts, when the charts named here don't exist. That does no
        // harm, because the header then has no section, this writer doesn't run, and the missing
        // keys are not looked up.
        addSection(ofReport, "RDReportHeaderSection",
                   {"group chart", "cross-tab chart", "detail chart", "grid"});
    }

    void addSection(WORD kind, const char* className, const std::vector<std::string>& objects) {
        add("section" + std::to_string(kind), className, [=, this](CArchive& out) {
            writeWords(out, {archiveVersion});
            write(out, {"pair" + std::to_string(kind) + " header"});
            writeWords(out, {archiveVersion, archiveVersion, archiveVersion, kind, 0, 1, 0});
            // Without the OLAP grid the section ends at 720, which is exactly where the grid would
            // start, so a report with the grid needs a higher section.
            writeNumbers(out, {withOlapGrid_ ? 3800 : 720});
            write(out, {""});
            writeShownOptions(out, kind, 1, 1);
            writeNumbers(out, {LONG(objects.size())});
            for (const std::string& name : objects) write(out, {name});
            writeWords(out, {archiveVersion});
        });
    }

    // Adds a cross-tab with a row for each item, but without values.
    void addCrossTab() {
        // The two cells differ only in their keys. The rows and the column refer to them, and each
        // cell refers back to the grid.
        for (const char* cell : {"cell", "total cell"}) {
            add(cell, "RDCrossTabCell", [this](CArchive& out) {
                writeWords(out, {archiveVersion, 0, 0, 0, 0, 0});
                writeNumbers(out, {0, 0, 0, 0});
                write(out, {"grid"});
                writeWords(out, {archiveVersion, 0, 0, 0, 0, 0, 0});
            });
        }
        // Rows and columns have the same record and differ only in class, field and cells. The
        // cells are captured by value, because the writer runs long after the argument is gone. An
        // empty field gives a group without a condition.
        const auto addGroup = [this](const char* key, const char* className, const char* field,
                                     std::vector<std::string> cells) {
            add(key, className, [=, this](CArchive& out) {
                writeWords(out, {archiveVersion});
                writeNumbers(out, {-1, 0, 0, 0, 0, LONG(cells.size())});
                for (const std::string& cell : cells) write(out, {cell});
                write(out, {""});
                writeGroupOptions(out, field, "");
                write(out, {"", "grid"});
            });
        };
        // The total row comes first, and the list of cells in the column follows the same order:
        // the total cell, then the cell of the row. The chart test later expects the group at
        // index 0 of the rows to be the one for "item".
        addGroup("total row", "RDCrossTabRow", "", {"total cell"});
        addGroup("row", "RDCrossTabRow", "item", {"cell"});
        addGroup("column", "RDCrossTabColumn", "", {"total cell", "cell"});
        addPlace("grid", {6000, 0}, "section2");
        add("grid", "RDCrossTabObject", [this](CArchive& out) {
            writeReportObjectPart(out, &objects_.at("grid place"));
            writeWords(out, {archiveVersion, 1, 0});
            // The last number counts the two cells written next. The rows and the column follow in
            // the same way, with counts of 2 and 1.
            writeNumbers(out, {0, 0, 0, 0, 0, 2});
            write(out, {"cell", "total cell"});
            writeNumbers(out, {2});
            write(out, {"total row", "row"});
            writeNumbers(out, {1});
            write(out, {"column"});
        });
    }

    void addCharts() {
        // The sum of the amounts in each group of pair 3. Both the field manager and the group
        // chart refer to it, so it must be registered whenever there are charts.
        add("sum", "RDSummaryFieldDefinition", [this](CArchive& out) {
            writeWords(out, {archiveVersion});
            out.writeString(u"Sum of sales.amount");
            writeWords(out, {WORD(ValueType::number), 8});
            write(out, {"fields"});
            out.writeString(u"");
            writeWords(out, {archiveVersion});
            write(out, {"pair3", "", "amount"});
            writeWords(out, {0, 0});
        });
        // The charts differ in where their values come from: a summary, the cross-tab, or the
        // fields of the details. The old type numbers 2, 80 and 40 must turn into the subtypes 1,
        // 13 and 31 that the test expects.
        addChart("group chart", "RDChartDefinition", 2, "sum", [](CArchive&) {});
        addChart("cross-tab chart", "RDCrossTabChartDefinition", 80, "", [this](CArchive& out) {
            writeWords(out, {archiveVersion});
            write(out, {"grid"});
        });
        addChart("detail chart", "RDDetailChartDefinition", 40, "", [this](CArchive& out) {
            writeWords(out, {archiveVersion, 0});
            write(out, {"item"});
            writeNumbers(out, {1});
            write(out, {"amount"});
        });
    }

    // Adds the place, the definition and the object that shows it. `writeOwnPart` runs at the end
    // of the definition and writes what the derived class adds to the common record, which is
    // nothing for the group chart.
    void addChart(const std::string& name, const char* className, WORD type, const std::string& summary,
                  std::function<void(CArchive&)> writeOwnPart) {
        addPlace(name, {}, "section2");
        add(name + " definition", className, [=, this](CArchive& out) {
            writeWords(out, {archiveVersion, 0, 0, 0, 0xFFFF, type, 0});
            writeNumbers(out, {0, 0, 0, 0});
            write(out, {summary});
            // All titles are empty. A test that wants to see a title must first ask for the
            // default one.
            for (int title = 0; title < 8; ++title) out.writeString(u"");
            writeOwnPart(out);
        });
        add(name, "RDChartObject", [=, this](CArchive& out) {
            writeReportObjectPart(out, &objects_.at(name + " place"));
            writeWords(out, {archiveVersion, archiveVersion});
            writeNumbers(out, {0, 0, 0, 0, 1000, 1000});
            writeWords(out, {archiveVersion});
            write(out, {name + " definition"});
            writeNumbers(out, {1440, 720});
        });
    }

    bool withOlapGrid_;
    bool hasCharts_;
    // Holds the objects by key. A map doesn't move its entries when others are added, so the
    // addresses passed to the archive stay valid, and the archive needs the same address each time
    // to recognize an object it has already written.
    std::map<std::string, OldObject> objects_;
};

// Puts a header and one zero word for each record in front of the records. The size of `records`
// must be a multiple of `recordSize`. With three memo items of 12 bytes, 36 / 12 gives a count of
// 3, so six zero bytes follow the header.
Bytes batchOf(StoreKind kind, DWORD recordSize, const Bytes& records) {
    const auto count = static_cast<DWORD>(records.size() / recordSize);
    Bytes head(BatchImageHeader::size + count * sizeof(WORD), 0);
    BatchImageHeader{kind, count, recordSize, 1000}.write(reinterpret_cast<BYTE*>(head.data()));
    return head + records;
}

// Writes a complete file: the report, the description of its missing table, and the saved data in
// its streams. An existing file at `path` is replaced, so tests can call this in a loop to start
// afresh.
void writeArchivedFile(const CString& path, ArchivedListing listing) {
    constexpr int version = firstArchiveVersion;
    constexpr int recordSize = saleSize + 4;
    Bytes records;
    Bytes items;
    Bytes memos;
    for (const Sale& sale : sales) {
        // The last four bytes of a record hold its number, and with it the position of its memo
        // item. The size is read before the new record is appended, which gives 0, 1 and 2 for
        // three sales.
        records += saleImage(sale, 0) + dword(records.size() / recordSize);
        // Must come before the memo is appended, because the current size of `memos` is where the
        // new memo will start. The first item thus has the offset 0. The length counts one more
        // byte than the note has.
        items += dword(3) + dword(memos.size()) + dword(sale.note.size() + 1);
        memos += memoOf(sale);
    }
    // Used twice: inside the description of the data source and again in the stream of parameters,
    // so both copies agree.
    const Bytes parameters = words({0, 1, version, 1, 1, 0});
    Bytes columns = words({4});
    // Adds one entry for each column. The count 4 above must match the number of entries, because
    // nothing else marks their end.
    for (const int index : {0, 1, 2, 3})
        columns += words({0, 3, version, 0, 0, index, version, 1 + 8 * index, index, version});
    const Bytes savedRecords = words({0, 1, version, recordSize, 0, 1, 0}) + dword(3) +
                               words({1, 0, 0, 1, 1, 0, 0}) + dword(2) + dword(3) + dword(0) + dword(0) +
                               dword(0) + words({0});
    // Joins the parts built above into one stream without separators. Each part is found only by
    // reading what precedes it, so adding or removing a single word would shift the rest.
    const Bytes source = words({1, 0x0501}) + parameters + words({0}) +           // no subreports
                         words({0x0502, version, 0, 3, 1, 0, 0, 0}) + dword(0) +  // the numbers of fields
                         words({0, 0, recordSize, 0, 0}) + dword(3) + words({0}) + dword(2450000) + dword(0) +
                         columns + words({0, 0, 0, 1, 1, 0, 0, 0, 0}) +  // no other items
                         words({1, 0, 0, 1}) +  // the parts of the data that are valid
                         words({0, 0, 0}) + dword(0) + words({0}) + savedRecords;

    CountedPtr<IStorage> root;
    // A failed assertion leaves only this function, and the calling test goes on with an
    // incomplete file. The storage is released at the end of the function, before the tests open
    // the file.
    ASSERT_EQ(StgCreateDocfile(path, stgm::create | ownReadWrite, root.out()), S_OK);
    // The batches of records and of memo items are joined before they are compressed, so they form
    // a single compressed stream. The memos have a compressed stream of their own, without batch
    // headers. The other streams are not compressed.
    const std::pair<TextView, Bytes> streams[] = {
        {u"Contents", listing.contents()},
        {u"Database (TLV)", lostTable()},
        {u"DataSource0 1l", source},
        {u"SavedRecordsStream 2l", imploded(batchOf(StoreKind::database, recordSize, records) +
                                            batchOf(StoreKind::memoItems, 12, items))},
        {u"MemoValuesStream 3l", imploded(memos)},
        {u"ReportParametersStream 0l", words({1, 0, 1, version, 1, 1, 1}) + parameters}};
    for (const auto& [name, bytes] : streams) ASSERT_EQ(writeStream(*root, name, bytes), S_OK);
}

using ArchivedData = RunningReportTest;

TEST_F(ArchivedData, IsConvertedShownAndSavedInTheCurrentFormat) {
    // The accented letter is a single byte in the old file, so it also proves that the text was
    // converted with the right code page.
    const std::string expected = "South plums 3 North apples 1 cr\u00E8me South pears 2 ripe";
    writeArchivedFile(folder_.text("old.rpt"), ArchivedListing());
    const std::string before = folder_.read("old.rpt");
    // The first round shows the report before saving it. The second opens it read-only and saves
    // it at once, so the save itself has to convert the records.
    for (const bool showsFirst : {true, false}) {
        const Document document = open("old.rpt", showsFirst ? AccessMode::edit : AccessMode::readOnly);
        ASSERT_TRUE(document->reportDefinition() && document->hasSavedData());
        if (showsFirst) {
            EXPECT_EQ(wordsOf(*document), expected);
        }
        ASSERT_EQ(document->saveToFile(folder_.text("new.rpt"), true), errors::none);
        EXPECT_EQ(wordsOf(*open("new.rpt")), expected);
    }
    // Converting must not touch the original file. Comparing inside EXPECT_TRUE keeps a failure
    // from printing two binary files.
    EXPECT_TRUE(folder_.read("old.rpt") == before);
}

TEST_F(ArchivedData, ReportsItsConversionAndHandlesNoMessagesMeanwhile) {
    writeArchivedFile(folder_.text("old.rpt"), ArchivedListing());
    const Document document = open("old.rpt");
    int polls = 0;
    // Adds 1 for each status that arrives while the document would poll for a cancellation. A sum
    // of 0 proves something only because the checks of the text and the total show that a status
    // did arrive.
    const CountedPtr<DSSyncStatusSink> sink =
        new DSSyncStatusSink([&] { polls += document->isCancelPollingEnabled(); });
    std::unique_ptr<DSReportParametersRef> run;
    ASSERT_EQ(DSReportParametersRef::create(*document, {}, run), errors::none);
    DSDataSourceBase* source = nullptr;
    ASSERT_EQ(run->prepareDataSource(source, false, sink.get()), errors::none);
    EXPECT_EQ(sink->status().text, u"Converting Saved Records");
    EXPECT_EQ(sink->status().total, 3u);
    EXPECT_EQ(polls, 0);
}

TEST_F(ArchivedData, KeepsItsRecordsThroughSavesWithOtherSelections) {
    const auto setSelection = [](const Document& document, TextView text) {
        document->reportDefinition()->setFormulaText(selectionOf(*document), text, QVFormulaSyntax::varnock);
    };
    // The second selection fails while the records are read. The third can't be compiled, so the records are
    // saved in their old form, with one byte per character.
    for (const TextView selection :
         {u"{sales.amount} > 1", u"1 / ({sales.amount} - 1) > 0", u"{sales.amount} >"}) {
        writeArchivedFile(folder_.text("saved.rpt"), ArchivedListing());
        // The first round saves records that come from the archive, and the second saves what the
        // first has written. Both write over the file that they opened.
        for (int times = 0; times < 2; ++times) {
            const Document document = open("saved.rpt");
            setSelection(document, selection);
            ASSERT_EQ(document->saveToFile(folder_.text("saved.rpt"), true), errors::none);
        }
        // With the selection removed, all three records must be back. The first selection hides
        // the apples, whose amount is 1, and the second divides by 1 - 1 = 0 at the same record,
        // so a save that stored only selected records would lose them.
        const Document document = open("saved.rpt");
        setSelection(document, {});
        EXPECT_EQ(wordsOf(*document), "South plums 3 North apples 1 cr\u00E8me South pears 2 ripe");
    }
}

// The databases of both files are missing, so new records can't be read, and the saved ones must remain.
TEST_F(ArchivedData, RemainsUntilOtherRecordsHaveReplacedIt) {
    Report oldest;
    oldest.bands = {
        band(2000),
        band(4000, {line({item(0, region), item(1500, product), item(3000, amount), item(4500, note)})}),
        band(7000)};
    folder_.write("oldest.rpt", oldest.bytes());
    writeArchivedFile(folder_.text("old.rpt"), ArchivedListing());
    for (const char* name : {"oldest.rpt", "old.rpt"}) {
        for (const bool isShownBefore : {true, false}) {
            const Document document = open(name);
            // Reads the rows from a second document, so that `document` itself remains unshown in
            // the round that needs it that way.
            const std::string rows = wordsOf(*open(name));
            EXPECT_THAT(rows, testing::HasSubstr("North apples 1 cr\u00E8me"));
            if (isShownBefore) {
                EXPECT_EQ(wordsOf(*document), rows);
            }
            // A refresh asks for new records, which fails without the database. Undoing it must
            // bring back the saved records instead of leaving the report without data.
            document->dataSourceManager().beginRefresh();
            EXPECT_EQ(wordsOf(*document), "failed");
            document->dataSourceManager().undoRefresh();
            EXPECT_EQ(wordsOf(*document), rows);

            // A reference into the report, so the next line changes the setting directly. The
            // report doesn't notice such a change by itself and has to be told with setModified().
            // After that the saved records no longer fit the report, and showing it fails.
            bool& convertsNulls = document->reportDefinition()->databaseSettings.convertNullFieldToDefault;
            convertsNulls = !convertsNulls;
            document->reportDefinition()->setModified();
            EXPECT_EQ(wordsOf(*document), "failed");
            ASSERT_EQ(document->saveToFile(folder_.text("new.rpt"), true), errors::none);
            for (const Document& each : {document, open("new.rpt")}) {
                each->reportDefinition()->databaseSettings.convertNullFieldToDefault = !convertsNulls;
                each->reportDefinition()->setModified();
                EXPECT_EQ(wordsOf(*each), rows);
            }
        }
    }
}

// If neither the saved data nor the database can be read, a save must fail, because it would lose the data.
TEST_F(ArchivedData, ThatCannotBeReadIsNotReplacedByASave) {
    // The file is written again in each round, because the last step of a round replaces it with
    // one without data.
    for (const bool isShownBefore : {true, false}) {
        writeArchivedFile(folder_.text("old.rpt"), ArchivedListing());
        {
            // The file starts out complete, and then its records are replaced by 60 bytes that
            // can't be unpacked. The inner block releases the storage before the file is read and
            // opened again.
            CountedPtr<IStorage> root;
            ASSERT_EQ(StgOpenStorage(folder_.text("old.rpt"), ownReadWrite, root.out()), S_OK);
            ASSERT_EQ(writeStream(*root, u"SavedRecordsStream 2l", Bytes(60, 'x')), S_OK);
        }
        const std::string before = folder_.read("old.rpt");
        const Document document = open("old.rpt");
        if (isShownBefore) {
            EXPECT_EQ(wordsOf(*document), "failed");
        }
        EXPECT_NE(document->saveToFile(folder_.text("old.rpt"), true), errors::none);
        EXPECT_TRUE(folder_.read("old.rpt") == before);
        // Once the user no longer wants the data in the file, nothing can be lost, and the same
        // report can be saved over the original.
        document->setSaveDataWithReport(false);
        EXPECT_TRUE(document->saveDocument(folder_.text("old.rpt"), 0));
    }
}

// Calls the inner function for saving, which skips the usual comparison of the report with its data.
TEST_F(ArchivedData, IsCompleteInAFileThatWasSavedWithoutTheUsualCheck) {
    writeArchivedFile(folder_.text("old.rpt"), ArchivedListing());
    const Document document = open("old.rpt");
    document->setSaveDataWithReport(true);
    // Naming the class in the call selects its own function even if a derived class overrides it.
    // The choice to save the data is normally passed to saveToFile(), so it has to be set by hand
    // above.
    ASSERT_TRUE(document->PagedDocument::saveDocument(folder_.text("new.rpt"), 0));
    EXPECT_EQ(wordsOf(*open("new.rpt")), wordsOf(*open("old.rpt")));
}

TEST_F(ArchivedData, ChoosesTheSlicesOfAnOlapGrid) {
    // Must run before the report is opened, because the archive has no computed grids and their
    // values come from this database. The year 2000 and the way "shop" are there to be left out:
    // neither 13 nor 23 may appear below.
    runSqlite(folder_.path("cube.db"),
              R"(CREATE TABLE Stock (Region TEXT, Year TEXT, Way TEXT, Pieces INTEGER);
        INSERT INTO Stock VALUES ('South', 1998, 'web', 11), ('South', 1999, 'web', 12), ('South', 2000, 'web', 13),
            ('North', 1998, 'web', 21), ('North', 1999, 'web', 22), ('North', 1999, 'shop', 23);
        CREATE VIEW cube_levels (cube, dimension, position, key_column, caption_column) AS VALUES
            ('Stock', 'Place', 1, 'Region', ''), ('Stock', 'Time', 1, 'Year', ''), ('Stock', 'Way', 1, 'Way', '');
        CREATE VIEW cube_measures (cube, name, value_column) AS VALUES ('Stock', 'Pieces', 'Pieces');)");
    const std::string expected =
        "South plums 3 web 1998 11 1999 12 North apples 1 cr\u00E8me web 1998 21 1999 22 "
        "South pears 2 ripe web 1998 11 1999 12";
    writeArchivedFile(folder_.text("old.rpt"), ArchivedListing(ArchivedListing::olapGrid));
    const Document document = open("old.rpt");
    ASSERT_TRUE(document->reportDefinition());
    EXPECT_EQ(wordsOf(*document), expected);
    ASSERT_EQ(document->saveToFile(folder_.text("new.rpt"), true), errors::none);
    // Without the cube, the new file can show the same numbers only if the values of the grids
    // were saved with it.
    std::filesystem::remove(folder_.path("cube.db"));
    EXPECT_EQ(wordsOf(*open("new.rpt")), expected);
}

TEST_F(ArchivedData, ChartsFindTheirGroupsFieldsAndCrossTabs) {
    {
        // Writes just the report and its table. There are no data streams, so this test looks at
        // definitions and doesn't show any records.
        CountedPtr<IStorage> root;
        ASSERT_EQ(StgCreateDocfile(folder_.text("old.rpt"), stgm::create | ownReadWrite, root.out()), S_OK);
        ASSERT_EQ(writeStream(*root, u"Contents", ArchivedListing(ArchivedListing::charts).contents()), S_OK);
        ASSERT_EQ(writeStream(*root, u"Database (TLV)", lostTable()), S_OK);
    }
    // Describes each chart by its converted subtype and by what it is linked to. A chart of a
    // cross-tab gives the field of the first row group, which proves that it found its grid. The
    // others give their default title, which names their summary and group.
    const auto chartsOf = [](const Document& document) {
        std::vector<std::string> charts;
        for (RDAnalysisObject* chart : document->reportDefinition()->grids().analysisObjects()) {
            RDChartStyle& style = *asChart(chart)->getStyle();
            // The archived titles are empty, so the default must be switched on to get a text such
            // as "Sum of sales.amount / sales.region".
            style.setTitleByDefault(ChartTitle::title, true);
            const auto* cells = objectCast<RDCrossTabValueGridDefinition>(chart->getValueGridDefinition());
            const RDCrossTabObject* grid = cells ? cells->gridObject() : nullptr;
            const CString shown = grid ? grid->getGroupOptions(GridAxis::rows, 0).conditionField()->getName()
                                       : style.title(ChartTitle::title).text;
            charts.push_back(std::to_string(style.adapterOnOwnGraph()->getChartType().subtype) + ' ' +
                             toUtf8(shown));
        }
        return charts;
    };
    // The order of the charts doesn't matter. The same description must hold after saving, so the
    // links have to survive the current format as well.
    const auto asWritten = testing::UnorderedElementsAre(
        "1 Sum of sales.amount / sales.region", "13 sales.item", "31 Sum of sales.amount / sales.item");
    const Document document = open("old.rpt");
    ASSERT_TRUE(document->reportDefinition());
    EXPECT_THAT(chartsOf(document), asWritten);
    ASSERT_EQ(document->saveToFile(folder_.text("new.rpt"), true), errors::none);
    EXPECT_THAT(chartsOf(open("new.rpt")), asWritten);
}

}  // namespace
}  // namespace varnock::legacy_file
