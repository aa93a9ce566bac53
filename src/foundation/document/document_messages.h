// The numbers of the messages that a document shows to its user.
#pragma once

#include "platform/base/types.h"

namespace varnock::messages {

inline constexpr LONG generalCaption = 14592;
inline constexpr LONG saveFailedCaption = 4358;
// Takes two texts: the path that was refused, then the path that was written instead.
inline constexpr LONG savedElsewhere = 4359;
inline constexpr LONG saveChanges = 4361;

// This and `failedToSave` are the defaults for a failed load or save. The messages from
// `fileNotFound` to `diskFull` replace them if the storage's status tells the cause.
inline constexpr LONG failedToOpen = 61697;
inline constexpr LONG failedToSave = 61698;
inline constexpr LONG fileNotFound = 61699;
inline constexpr LONG openedByOthers = 61700;
inline constexpr LONG notWritable = 61701;
inline constexpr LONG readFault = 61702;
inline constexpr LONG writeFault = 61703;
inline constexpr LONG diskFull = 61704;

inline constexpr LONG objectFailed = 61830;
inline constexpr LONG discardChanges = 61831;
inline constexpr LONG untitled = 61832;

}  // namespace varnock::messages
