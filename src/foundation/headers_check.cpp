#include "foundation/errors/error_chain.h"
#include "foundation/objects/dependants.h"
#include "foundation/records/record_fields.h"
