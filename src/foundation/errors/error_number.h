// The numbers that engine operations return: 0, or what failed. Most errors are the id of their message.
#pragma once

#include "platform/base/types.h"

namespace varnock {

class [[nodiscard]] ErrorNumber {
public:
    constexpr ErrorNumber() noexcept = default;
    constexpr ErrorNumber(LONG number) noexcept : number_(number) {}

    // True when the operation failed: `if (ErrorNumber error = save(stream)) return error;`
    constexpr explicit operator bool() const noexcept { return number_ != 0; }
    constexpr LONG value() const noexcept { return number_; }
    // Shows that the error is ignored on purpose, for the rare caller that can do nothing about it.
    constexpr void ignore() const noexcept {}

    friend constexpr bool operator==(ErrorNumber a, ErrorNumber b) noexcept = default;

private:
    LONG number_ = 0;
};

namespace errors {
inline constexpr ErrorNumber none{0};
// Files: `fileGroup` + 1 + `CFileException::Cause`.
inline constexpr ErrorNumber fileGroup{14528};
inline constexpr ErrorNumber fileFailed{14530};
inline constexpr ErrorNumber fileNotFound{14531};
inline constexpr ErrorNumber invalidDirectory{14532};
inline constexpr ErrorNumber tooManyOpenFiles{14533};
inline constexpr ErrorNumber accessDenied{14534};
inline constexpr ErrorNumber invalidFileHandle{14535};
inline constexpr ErrorNumber badSeek{14538};
inline constexpr ErrorNumber sharingViolation{14540};
inline constexpr ErrorNumber lockViolation{14541};
inline constexpr ErrorNumber diskFull{14542};
inline constexpr ErrorNumber endOfFile{14543};
inline constexpr ErrorNumber fileExists{14561};
inline constexpr ErrorNumber noMoreFiles{14562};
inline constexpr ErrorNumber invalidRecord{14563};
inline constexpr ErrorNumber recordNotFound{14565};
inline constexpr ErrorNumber pastEndOfRecord{14566};
inline constexpr ErrorNumber notImplemented{14593};
inline constexpr ErrorNumber memoryFull{14594};
inline constexpr ErrorNumber resourcesExhausted{14595};
inline constexpr ErrorNumber notSupported{14596};
inline constexpr ErrorNumber userCancelled{14597};
inline constexpr ErrorNumber wrongVersion{14598};
// Archives: `archiveGroup` + 1 + `CArchiveException::Cause`.
inline constexpr ErrorNumber archiveGroup{14656};
inline constexpr ErrorNumber oleFailed{14667};
// The oldest report files.
inline constexpr ErrorNumber notOldestReport{29833};
// Loadable modules.
inline constexpr ErrorNumber moduleLoadFailed{14721};
inline constexpr ErrorNumber moduleNotFound{14722};
inline constexpr ErrorNumber moduleUnusable{14723};
}  // namespace errors

}  // namespace varnock
