// Where a report was imported from, and whether it is time to import it again.
#pragma once

#include <ctime>

#include "platform/text/string.h"

namespace varnock {

class CZDoc;
class RecordFields;

struct RDImportSource {
    // Sets the time of the import to now.
    explicit RDImportSource(CString sourcePath = {});

    bool hasPath() const noexcept { return !path.empty(); }
    bool isRepositoryPath() const noexcept;
    bool sourceFileExists() const;
    // Stores when the file was last written. Doesn't change `path`.
    void setFromFile(TextView filePath);
    // Sets the time of the import to that of the document's last change.
    void setDateFromDocument(const CZDoc& document) noexcept;
    bool isImportTimeDifferent(LONG day, LONG seconds) const noexcept {
        return day != date || seconds != time;
    }
    bool isFileTimeDifferent(std::time_t written) const;
    // With `force`, it is enough that the source file exists.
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
