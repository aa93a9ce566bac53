// What a report stores about its database: tables with their fields and parameters, and the links between
// them.
#pragma once

#include <memory>

#include "database/engine/engine_connection.h"

namespace varnock {

struct QEField {
    CString name;
    CString description;
    ValueType type = ValueType::string;
    DWORD length = 0;  // of a string, in bytes, including its terminating zero
    // The database's name for the type, in lower case. Empty if the column has no declared type.
    CString nativeType;

    // Whether the column has whole numbers. Also looks for "int" and "serial" in the database's type name,
    // because numbers that are too wide for a report's integer types have another `type`.
    bool holdsWholeNumbers() const {
        return isIntegerType(type) || nativeType.find(u"int") >= 0 || nativeType.find(u"serial") >= 0;
    }
    bool holdsBinaryNumbers() const {
        return nativeType.find(u"real") >= 0 || nativeType.find(u"floa") >= 0 ||
               nativeType.find(u"doub") >= 0;
    }
    friend bool operator==(const QEField&, const QEField&) = default;
};

enum class QEParameterKind : LONG {
    undeclared = 0,  // named in the text of a query file that doesn't declare it
    input = 1,
    output = 2,
    inputOutput = 3
};

// A parameter of a stored procedure or a command.
struct QEParameter : QEField {
    QEParameterKind kind = QEParameterKind::input;
    bool allowsNull = true;
    bool allowsMultipleValues = false;
    QEValue defaultValue;

    bool isInput() const noexcept {
        return kind == QEParameterKind::input || kind == QEParameterKind::inputOutput;
    }
    friend bool operator==(const QEParameter&, const QEParameter&) = default;
};

enum class QETableKind : LONG {
    table = 1,
    view = 2,
    systemTable = 3,
    synonym = 4,
    procedure = 5,
    alias = 6,
    command = 7  // an SQL command or, without a command text, the rows of a host
};

// The engine's copy of a host's rows.
class QEHostRows {
public:
    virtual ~QEHostRows() = default;
    // Makes the next run copy the rows of the host's object again.
    virtual void expire() noexcept = 0;
    // Whether both are copies of the same host object. Each table has its own copy.
    virtual bool areOfSameObject(const QEHostRows& other) const noexcept = 0;
};

class QETable : public Counted<QETable> {
public:
    // Returns the name with its schema.
    CString location() const { return schema.empty() ? name : schema + u"." + name; }
    bool holdsHostRows() const noexcept { return kind == QETableKind::command && commandText.empty(); }
    QETablePtr clone() const { return new QETable(*this); }

    // Finds a field by its exact name or, if there is none, in any letter case. The pointer is valid until
    // the table changes.
    const QEField* findField(TextView fieldName) const noexcept { return findNamed(fields, fieldName); }
    const QEParameter* findParameter(TextView parameterName) const noexcept {
        return findNamed(parameters, parameterName);
    }

    QEConnectionPtr connection;
    QETableKind kind = QETableKind::table;
    CString schema;
    CString name;
    CString alias;  // never empty
    CString description;
    CString dataFile;  // only for drivers that have a file for each table
    // "{?Name}" stands for a parameter.
    CString commandText;
    std::vector<QEField> fields;
    std::vector<QEParameter> parameters;
    std::shared_ptr<QEHostRows> hostRows;

private:
    template <class Named>
    static const Named* findNamed(const std::vector<Named>& all, TextView wanted) noexcept {
        auto found = std::ranges::find_if(all, [&](const Named& one) { return one.name == wanted; });
        if (found == all.end())
            found = std::ranges::find_if(
                all, [&](const Named& one) { return isSameEngineName(one.name, wanted); });
        return found == all.end() ? nullptr : &*found;
    }
};

// A table with a copy of one of its fields, which doesn't change with the table.
struct QEColumn {
    QETablePtr table;
    QEField field;

    CString fullName() const { return table->alias + u"." + field.name; }
    bool isSame(const QEColumn& other) const noexcept {
        return table == other.table && field.name == other.field.name;
    }
};

enum class QELinkOperator : LONG {
    equal = 4,
    notEqual = 8,
    less = 16,
    lessOrEqual = 32,
    greater = 64,
    greaterOrEqual = 128
};

enum class QEJoinType : LONG {
    inner = 1,
    leftOuter = 2,
    rightOuter = 4,
    fullOuter = 8,
    // Look-ups: older programs searched the second table for each row of the first. All three kinds now run
    // as left outer joins.
    lookupParallel = 64,
    lookupSeries = 128,
    lookupProduct = 256
};

// One pair of fields: `from` compared with `to`.
struct QELink {
    QEColumn from;
    QEColumn to;
    QELinkOperator comparison = QELinkOperator::equal;
    QEJoinType joinType = QEJoinType::inner;
};

// The tables and links that are stored in a report's file, without passwords.
struct QESession {
    std::vector<QETablePtr> tables;
    std::vector<QELink> links;
};

}  // namespace varnock
