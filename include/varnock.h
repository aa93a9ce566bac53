// Everything that a C++ host needs to use the Varnock report run-time library; see docs/guide.md.
//
//     const varnock::host::Report report = varnock::host::Application().OpenReport("sales.rpt");
//     report.RecordSelectionFormula("{Orders.Amount} > 100").Export(false);
//
// automation/host_classes.h lists all classes with their members. Objects can also be called
// through their raw interfaces (see `Object::as`), as hosts in other languages do.
#pragma once

// Without this check, compilers with an older default would report hundreds of errors.
#if __cplusplus < 202002L
#error "Varnock needs C++20: compile with -std=c++20"
#else
// Hides macros of the ODBC and X11 headers, which a host may include first.
#pragma push_macro("BOOL")
#undef BOOL
#pragma push_macro("Bool")
#undef Bool
#include "automation/host_classes.h"
#include "automation/server/create_object.h"
#include "platform/com/error_info.h"
#include "platform/com/persistence.h"
#include "platform/com/safe_array.h"
#include "platform/com/stock_objects.h"
#include "platform/hosts/arguments.h"
#include "platform/hosts/elements.h"
#include "platform/hosts/listening.h"
#include "platform/text/code_page.h"
#pragma pop_macro("Bool")
#pragma pop_macro("BOOL")
#endif
