// The descriptions of their databases that older reports have.
#include "database/definition/database_definition.h"
#include "foundation/errors/error_chain.h"

namespace varnock {

// NOT_BUILT: the conversion of these descriptions.
ErrorNumber DBDatabaseDefinition::loadFromChunkFile(CZChunkFile&) {
    return setError(errors::databaseNotLoaded, setError(errors::notSupported));
}

}  // namespace varnock
