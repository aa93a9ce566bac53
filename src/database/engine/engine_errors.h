// The errors of the database layer, and how failures of the query engine become such errors.
#pragma once

#include "foundation/errors/error_number.h"

namespace varnock::errors {

inline constexpr ErrorNumber unknownEngineError{31809};
inline constexpr ErrorNumber engineError{31810};
inline constexpr ErrorNumber databaseFieldNotFound{31811};
inline constexpr ErrorNumber tableNotFound{31812};
inline constexpr ErrorNumber procedureParameterNotFound{31813};
inline constexpr ErrorNumber aliasInUse{31814};
inline constexpr ErrorNumber noSqlExpressions{31815};
inline constexpr ErrorNumber logonFailed{31816};
inline constexpr ErrorNumber tableInUse{31817};
inline constexpr ErrorNumber databaseNotSaved{31818};
inline constexpr ErrorNumber sessionNotSaved{31819};
inline constexpr ErrorNumber databaseNotLoaded{31820};
inline constexpr ErrorNumber sessionNotLoaded{31821};
inline constexpr ErrorNumber engineNotInitialized{31823};
inline constexpr ErrorNumber rowsetColumnNotFound{31825};
inline constexpr ErrorNumber rowsetNotOpened{31826};
inline constexpr ErrorNumber noMatchingConnection{31827};
inline constexpr ErrorNumber linkNotCreated{31828};
inline constexpr ErrorNumber engineNotCreated{31832};
inline constexpr ErrorNumber dataObjectNotOpened{31833};
inline constexpr ErrorNumber fieldsNotInResult{31836};

}  // namespace varnock::errors

namespace varnock {

// Returns 0 if the result isn't a failure.
ErrorNumber mapQueryEngineErrorToMessage(HRESULT result);
// Records a failure together with the reasons that the engine has stored for the thread. Must be called
// directly after the engine:
//   if (ErrorNumber error = reportQueryEngineError(connection->open())) return error;
ErrorNumber reportQueryEngineError(HRESULT result);

}  // namespace varnock
