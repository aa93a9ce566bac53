/*
 * Remembers where a report was imported from and decides whether to import it again. It keeps two
 * moments, each as a local day and seconds: that of the import, and that of the last change to the
 * source file as setFromFile() found it. needsReimport() compares the latter with the file's
 * present time.
 */
#include "model/document/import_source.h"

#include "foundation/dates/day_numbers.h"
#include "foundation/document/document.h"
#include "foundation/files/named_files.h"
#include "foundation/records/record_fields.h"
#include "model/settings/new_object_defaults.h"

namespace varnock {

namespace {

constexpr TextView repositoryScheme = u"qvei://";

std::pair<LONG, LONG> localDayAndSeconds(std::time_t moment) {
    std::tm local{};
    // A failure gives 0 and 0, the same as a source whose file time was never set.
    if (!::localtime_r(&moment, &local)) return {};
    return {makeDayNumber(local.tm_year + 1900, local.tm_mon + 1, local.tm_mday),
            makeTimeSeconds(local.tm_hour, local.tm_min, local.tm_sec)};
}

}  // namespace

RDImportSource::RDImportSource(CString sourcePath)
    : path(std::move(sourcePath)),
      date(getTodayDayNumber()),
      time(getNowSeconds()),
      isFrozen(!getNewObjectDefaults().reimportSubreportsOnFileOpen) {}

bool RDImportSource::isRepositoryPath() const noexcept {
    return path.view().starts_with(repositoryScheme);
}

bool RDImportSource::sourceFileExists() const {
    return fileExists(path);
}

void RDImportSource::setFromFile(TextView filePath) {
    FileTimes times;
    // If the times can't be read, the earlier values stay.
    if (getFileTimes(filePath, times)) std::tie(fileDate, fileTime) = localDayAndSeconds(times.written);
}

void RDImportSource::setDateFromDocument(const CZDoc& document) noexcept {
    date = document.modificationDay();
    time = document.modificationTime();
}

bool RDImportSource::isFileTimeDifferent(std::time_t written) const {
    return localDayAndSeconds(written) != std::pair(fileDate, fileTime);
}

bool RDImportSource::needsReimport(bool force) const {
    if (!hasPath()) return false;
    // There is no file to examine here, so only `isFrozen` counts, and `force` has no effect.
    if (isRepositoryPath()) return !isFrozen;
    // Even `force` can't import a file that is gone; the report keeps the subreport it has.
    if (!sourceFileExists()) return false;
    if (force) return true;
    FileTimes times;
    return !isFrozen && getFileTimes(path, times) && isFileTimeDifferent(times.written);
}

void RDImportSource::fields(RecordFields& record) {
    record.string(path);
    record.int32(date);
    record.int32(time);
    record.packed15(isFrozen);
    record.int32(fileDate);
    record.int32(fileTime);
}

}  // namespace varnock
