// Reads the values of a few fields independently of the report's runs, for instance to show what a column
// contains.
#pragma once

#include "database/queries/field_binding.h"

namespace varnock {

class QEQueryBuilder;

class QEFieldReader {
public:
    QEFieldReader(DBDatabaseDefinition& definition, bool distinct)
        : definition_(definition), distinct_(distinct) {}

    // Adds a database field or an SQL expression. Fails for other fields.
    ErrorNumber addField(RDFieldDefinition& field);
    // Runs the query, which uses the report's links if there are several fields.
    ErrorNumber prepare();
    ErrorNumber fetchNext(bool& gotRow);

    // Returns the value of a field in its stored form, or null if it has none, and for memos and blobs.
    // `index` counts the fields in the order in which they were added.
    const void* value(std::size_t index) const;
    bool isNull(std::size_t index) const;
    ErrorNumber readBlob(std::size_t index, GlobalBlockPtr& blob) const {
        return binding_->readBlobValue(fields_[index], blob);
    }

private:
    void layOutRecord();
    ErrorNumber passProcedureValues(QEQueryBuilder& query) const;

    DBDatabaseDefinition& definition_;
    bool distinct_;
    BoundFields fields_;
    std::unique_ptr<QEFieldBinding> binding_;
    std::vector<BYTE> record_;
    bool hasFetched_ = false;
};

}  // namespace varnock
