// Where a report was imported from, and whether it is time to import it again.
#pragma once

#include <ctime>

#include "platform/text/string.h"

namespace varnock {

class CZDoc;
class RecordFields;

struct RDImportSource {
    // Imported now.
    explicit RDImportSource(CString sourcePath = {});

    bool hasPath() const noexcept { return !path.empty(); }
    bool isRepositoryPath() const noexcept;
    bool sourceFileExists() const;
    // Notes when that file was last written; the path stays.
    void setFromFile(TextView filePath);
    // The import counts as made when the document was last changed.
    void setDateFromDocument(const CZDoc& document) noexcept;
    bool isImportTimeDifferent(LONG day, LONG seconds) const noexcept {
        return day != date || seconds != time;
    }
    bool isFileTimeDifferent(std::time_t written) const;
    // `force`: whenever the file is there.
    bool needsReimport(bool force) const;

    void fields(RecordFields& record);

    CString path;
    LONG date;
    LONG time;
    bool isFrozen;  // not imported again when the report is opened
    LONG fileDate = 0;
    LONG fileTime = 0;
};

}  // namespace varnock
