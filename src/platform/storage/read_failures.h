// What keeps a sound file from being read for a moment, told apart from damage.
#pragma once

#include "platform/storage/storage.h"

namespace varnock {

// A stream whose place in its file makes no sense.
inline constexpr HRESULT STG_E_DAMAGED = makeResult(0x80030109);

// The machine failed, which says nothing of the file: the next attempt may succeed.
constexpr bool isFailureOfMachine(HRESULT result) noexcept {
    return result == STG_E_READFAULT || result == STG_E_TOOMANYOPENFILES ||
           result == STG_E_INSUFFICIENTMEMORY || result == E_OUTOFMEMORY;
}

// The last such failure to read from the file that the storage lies in, since this was last asked.
HRESULT takeReadFailure(IStorage* storage) noexcept;

}  // namespace varnock
