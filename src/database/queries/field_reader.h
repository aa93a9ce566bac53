// Reads the values of a few fields apart from any run of the report: to show what a column holds, say.
#pragma once

#include "database/queries/field_binding.h"

namespace varnock {

class QEQueryBuilder;

class QEFieldReader {
public:
    QEFieldReader(DBDatabaseDefinition& definition, bool distinct)
        : definition_(definition), distinct_(distinct) {}

    // Database fields and SQL expressions.
    ErrorNumber addField(RDFieldDefinition& field);
    // Runs the query. The links of the report take part when there are several fields.
    ErrorNumber prepare();
    ErrorNumber fetchNext(bool& gotRow);

    // By the order in which the fields were added. The stored form of the value; none for null, memos and
    // blobs.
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
