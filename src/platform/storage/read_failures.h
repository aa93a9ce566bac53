// Read failures that don't mean that the file is damaged, such as too little memory.
#pragma once

#include "platform/storage/storage.h"

namespace varnock {

// The result for a stream whose position in its file is invalid.
inline constexpr HRESULT STG_E_DAMAGED = makeResult(0x80030109);

// Whether the machine caused the failure, for instance because memory ran out. The file may be intact then,
// and the next attempt may succeed.
constexpr bool isFailureOfMachine(HRESULT result) noexcept {
    return result == STG_E_READFAULT || result == STG_E_TOOMANYOPENFILES ||
           result == STG_E_INSUFFICIENTMEMORY || result == E_OUTOFMEMORY;
}

// Returns the last failure to read the storage's file for which `isFailureOfMachine` is true, and resets it
// to S_OK.
HRESULT takeReadFailure(IStorage* storage) noexcept;

}  // namespace varnock
