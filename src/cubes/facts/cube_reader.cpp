#include "cubes/facts/cube_reader.h"

#include <limits>
#include <map>

#include "cubes/facts/fact_cube.h"
#include "cubes/facts/member_tree.h"
#include "database/engine/engine_errors.h"
#include "database/engine/session_cache.h"
#include "database/engine/value_conversions.h"
#include "database/queries/selection_filter.h"
#include "foundation/errors/error_chain.h"
#include "foundation/text/number_text.h"

namespace varnock {

namespace {

constexpr TextView measuresName = u"Measures";

// A query on one table. It looks up all column names in the table, so that no unchecked name gets into the
// SQL.
class CubeTableQuery {
public:
    ErrorNumber open(const QEObjectRef& database, const CString& name) {
        QETableChanges changes;
        if (ErrorNumber error = database.findTable(name, QETableKind::table, table_)) return error;
        query_.textRules = &reportTextRules(false);
        return reportQueryEngineError(database.connection()->checkTable(*table_, {}, changes));
    }

    ErrorNumber addColumn(const CString& name, QESummary summary = QESummary::none) {
        const QEField* field = table_->findField(name);
        if (!field) return setError(errors::databaseFieldNotFound, errors::none, table_->name + u'.' + name);
        query_.fields.push_back({{table_, *field}, nullptr, summary, field->type, field->length});
        return errors::none;
    }
    // Groups by the columns that were added so far.
    void group() { query_.groups = query_.fields; }

    template <class Visit>
    ErrorNumber forEachRow(Visit&& visit) const {
        QEEnginePtr engine;
        std::unique_ptr<QERowset> rows;
        ErrorNumber error = getQueryEngine(engine);
        if (!error) error = reportQueryEngineError(engine->openRowset(query_, false, rows));
        while (!error && !rows->isAtEnd()) {
            visit(rows->row());
            error = reportQueryEngineError(rows->moveNext());
        }
        return error;
    }

private:
    QETablePtr table_;
    QEQuery query_;
};

class CubeReader {
public:
    CubeReader(const QEObjectRef& database, const CString& cube) : database_(database), cube_(cube) {}

    ErrorNumber read(bool namesInBrackets, std::shared_ptr<const OlapConnection>& connection) {
        if (ErrorNumber error = readDescription()) return error;
        std::vector<MemberTree> trees(levels_.size());
        FactCube::Facts facts;
        if (ErrorNumber error = readFacts(trees, facts)) return error;

        std::vector<OlapDimension> dimensions;
        for (const auto& [name, levels] : levels_) {
            const std::size_t index = dimensions.size();
            std::vector<CString> keyColumns;
            for (const auto& [position, level] : levels) keyColumns.push_back(level.keyColumn);
            const auto members = trees[index].addMembersTo(
                dimensions.emplace_back(name, namesInBrackets, std::move(keyColumns)));
            for (std::size_t at = index; at < facts.members.size(); at += levels_.size())
                facts.members[at] = members[facts.members[at]];
        }
        OlapDimension& measures = dimensions.emplace_back(measuresName, namesInBrackets);
        for (const auto& [name, column] : measures_) measures.addMember(OlapMember::noParent, name, name);
        connection = std::make_shared<FactCube>(std::move(dimensions), std::move(facts));
        return errors::none;
    }

private:
    struct Level {
        CString keyColumn;
        CString captionColumn;
    };

    // Calls `visit` for each row of `table` that describes this cube, with the texts in `columns`.
    template <class Visit>
    ErrorNumber forEachEntry(const CString& table, std::initializer_list<TextView> columns,
                             Visit&& visit) const {
        CubeTableQuery query;
        ErrorNumber error = query.open(database_, table);
        if (!error) error = query.addColumn(u"cube");
        for (const TextView column : columns) {
            if (!error) error = query.addColumn(column);
        }
        if (error) return error;
        return query.forEachRow([&](std::span<const QEValue> row) {
            std::vector<CString> texts;
            for (const QEValue& value : row.subspan(1)) texts.push_back(textOfCubeValue(value));
            if (isSameEngineName(textOfCubeValue(row[0]), cube_)) visit(texts);
        });
    }

    ErrorNumber readDescription() {
        ErrorNumber error =
            forEachEntry(u"cube_levels", {u"dimension", u"position", u"key_column", u"caption_column"},
                         [this](const std::vector<CString>& texts) {
                             levels_[texts[0]][parseInteger(texts[1])] = {
                                 texts[2], texts[3].empty() ? texts[2] : texts[3]};
                         });
        if (error) return error;
        error = forEachEntry(u"cube_measures", {u"name", u"value_column"},
                             [this](const std::vector<CString>& texts) { measures_[texts[0]] = texts[1]; });
        if (error) return error;
        if (levels_.empty() || measures_.empty()) return setError(errors::tableNotFound, errors::none, cube_);
        return levels_.contains(measuresName) ? setError(errors::notSupported, errors::none, measuresName)
                                              : error;
    }

    // Lets the database sum up the facts if it can group as the library does; otherwise reads each row of the
    // fact table.
    ErrorNumber readFacts(std::vector<MemberTree>& trees, FactCube::Facts& facts) const {
        CubeTableQuery query;
        bool groups = false;
        if (ErrorNumber error = query.open(database_, cube_)) return error;
        if (ErrorNumber error = database_.getInfoProperty(u"Can Push Down Grouping", groups)) return error;
        for (const auto& [name, levels] : levels_) {
            for (const auto& [position, level] : levels) {
                if (ErrorNumber error = query.addColumn(level.keyColumn)) return error;
                if (level.captionColumn == level.keyColumn) continue;
                if (ErrorNumber error = query.addColumn(level.captionColumn)) return error;
            }
        }
        if (groups) query.group();
        for (const auto& [name, column] : measures_) {
            if (ErrorNumber error = query.addColumn(column, groups ? QESummary::sum : QESummary::none))
                return error;
        }
        return query.forEachRow([&](std::span<const QEValue> row) { addFact(row, trees, facts); });
    }

    void addFact(std::span<const QEValue> row, std::vector<MemberTree>& trees, FactCube::Facts& facts) const {
        auto value = row.begin();
        auto tree = trees.begin();
        for (const auto& [name, levels] : levels_) {
            MemberTree::Node node = 0;
            for (const auto& [position, level] : levels) {
                const QEValue& key = *value++;
                node =
                    tree->findOrAddChild(node, key, level.captionColumn == level.keyColumn ? key : *value++);
            }
            facts.members.push_back(node);
            ++tree;
        }
        for (; value != row.end(); ++value) {
            facts.values.push_back(value->kind == QEValue::Kind::real ? toEngineNumber(value->real)
                                   : value->kind == QEValue::Kind::integer
                                       ? static_cast<double>(value->integer) * 100
                                       : std::numeric_limits<double>::quiet_NaN());
        }
        ++facts.count;
    }

    const QEObjectRef& database_;
    const CString& cube_;
    // The levels of each dimension, by position.
    std::map<CString, std::map<LONG, Level>> levels_;
    // Column names, keyed by the name of the measure.
    std::map<CString, CString> measures_;
};

}  // namespace

ErrorNumber readFactCube(const QEObjectRef& database, const CString& cube, bool namesInBrackets,
                         std::shared_ptr<const OlapConnection>& connection) {
    return CubeReader(database, cube).read(namesInBrackets, connection);
}

}  // namespace varnock
