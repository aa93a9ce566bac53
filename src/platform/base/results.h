// HRESULT values of the automation, storage and embedding interfaces.
#pragma once

#include "platform/base/types.h"

namespace varnock {

// The codes are written as unsigned hex numbers, and those from 0x80000000 up don't fit into the
// signed `HRESULT`. The cast keeps their 32 bits and makes them negative: 0x80004005 becomes
// -2147467259.
constexpr HRESULT makeResult(std::uint32_t value) {
    return static_cast<HRESULT>(value);
}
// Tests the sign instead of comparing with `S_OK`, so that positive results such as `S_FALSE` and
// `STG_S_CONVERTED` count as success too.
constexpr bool succeeded(HRESULT result) {
    return result >= 0;
}
// The exact opposite of `succeeded`: a result is a failure if its top bit is set, whatever the
// other bits say.
constexpr bool failed(HRESULT result) {
    return result < 0;
}

inline constexpr HRESULT S_OK = 0;
// Passes `succeeded`, so a caller that must tell it from `S_OK` has to compare the value itself.
inline constexpr HRESULT S_FALSE = 1;
inline constexpr HRESULT E_NOTIMPL = makeResult(0x80004001);
inline constexpr HRESULT E_NOINTERFACE = makeResult(0x80004002);
inline constexpr HRESULT E_POINTER = makeResult(0x80004003);
inline constexpr HRESULT E_ABORT = makeResult(0x80004004);
inline constexpr HRESULT E_FAIL = makeResult(0x80004005);
inline constexpr HRESULT E_UNEXPECTED = makeResult(0x8000FFFF);
// In the results that begin with 0x8007, the low 16 bits are a Windows system error number: 5 is
// access denied, and 0x57, or 87, is an invalid parameter.
inline constexpr HRESULT E_ACCESSDENIED = makeResult(0x80070005);
inline constexpr HRESULT E_HANDLE = makeResult(0x80070006);
inline constexpr HRESULT E_OUTOFMEMORY = makeResult(0x8007000E);
inline constexpr HRESULT E_INVALIDARG = makeResult(0x80070057);

// Results that begin with 0x8004 belong to individual interfaces, so the same number can mean
// something else when another interface returns it.
inline constexpr HRESULT CLASS_E_NOAGGREGATION = makeResult(0x80040110);
// Returned by the class registry both for an unknown class or program id and for a module that
// can't supply the class.
inline constexpr HRESULT REGDB_E_CLASSNOTREG = makeResult(0x80040154);
inline constexpr HRESULT CONNECT_E_NOCONNECTION = makeResult(0x80040200);
inline constexpr HRESULT CONNECT_E_ADVISELIMIT = makeResult(0x80040201);
inline constexpr HRESULT CONNECT_E_CANNOTCONNECT = makeResult(0x80040202);
// Two results that hosts expect if type information is missing.
inline constexpr HRESULT TYPE_E_ELEMENTNOTFOUND = makeResult(0x8002802B);
inline constexpr HRESULT TYPE_E_CANTLOADLIBRARY = makeResult(0x80029C4A);

inline constexpr HRESULT DISP_E_MEMBERNOTFOUND = makeResult(0x80020003);
// Also serves as a value: a variant of type 10 with this number in `i4` stands for an omitted
// argument.
inline constexpr HRESULT DISP_E_PARAMNOTFOUND = makeResult(0x80020004);
inline constexpr HRESULT DISP_E_TYPEMISMATCH = makeResult(0x80020005);
inline constexpr HRESULT DISP_E_UNKNOWNNAME = makeResult(0x80020006);
inline constexpr HRESULT DISP_E_BADVARTYPE = makeResult(0x80020008);
// Tells the caller of Invoke that the details are in the exception structure it passed, not in the
// result.
inline constexpr HRESULT DISP_E_EXCEPTION = makeResult(0x80020009);
inline constexpr HRESULT DISP_E_OVERFLOW = makeResult(0x8002000A);
inline constexpr HRESULT DISP_E_BADINDEX = makeResult(0x8002000B);
inline constexpr HRESULT DISP_E_ARRAYISLOCKED = makeResult(0x8002000D);
inline constexpr HRESULT DISP_E_BADPARAMCOUNT = makeResult(0x8002000E);
inline constexpr HRESULT DISP_E_PARAMNOTOPTIONAL = makeResult(0x8002000F);

// Many of the low numbers among the storage results repeat system error numbers: 2 is a missing
// file, 0x20, or 32, a sharing violation, and 0x70, or 112, a full disk.
inline constexpr HRESULT STG_E_INVALIDFUNCTION = makeResult(0x80030001);
inline constexpr HRESULT STG_E_FILENOTFOUND = makeResult(0x80030002);
inline constexpr HRESULT STG_E_PATHNOTFOUND = makeResult(0x80030003);
inline constexpr HRESULT STG_E_TOOMANYOPENFILES = makeResult(0x80030004);
// Not equal to `E_ACCESSDENIED`, although both end in 5, so code that handles both must compare
// with both.
inline constexpr HRESULT STG_E_ACCESSDENIED = makeResult(0x80030005);
inline constexpr HRESULT STG_E_INVALIDHANDLE = makeResult(0x80030006);
inline constexpr HRESULT STG_E_INSUFFICIENTMEMORY = makeResult(0x80030008);
inline constexpr HRESULT STG_E_INVALIDPOINTER = makeResult(0x80030009);
inline constexpr HRESULT STG_E_NOMOREFILES = makeResult(0x80030012);
inline constexpr HRESULT STG_E_DISKISWRITEPROTECTED = makeResult(0x80030013);
inline constexpr HRESULT STG_E_SEEKERROR = makeResult(0x80030019);
inline constexpr HRESULT STG_E_WRITEFAULT = makeResult(0x8003001D);
inline constexpr HRESULT STG_E_READFAULT = makeResult(0x8003001E);
inline constexpr HRESULT STG_E_SHAREVIOLATION = makeResult(0x80030020);
inline constexpr HRESULT STG_E_LOCKVIOLATION = makeResult(0x80030021);
inline constexpr HRESULT STG_E_FILEALREADYEXISTS = makeResult(0x80030050);
inline constexpr HRESULT STG_E_INVALIDPARAMETER = makeResult(0x80030057);
inline constexpr HRESULT STG_E_MEDIUMFULL = makeResult(0x80030070);
inline constexpr HRESULT STG_E_INVALIDHEADER = makeResult(0x800300FB);
inline constexpr HRESULT STG_E_INVALIDNAME = makeResult(0x800300FC);
inline constexpr HRESULT STG_E_UNIMPLEMENTEDFUNCTION = makeResult(0x800300FE);
inline constexpr HRESULT STG_E_INVALIDFLAG = makeResult(0x800300FF);
inline constexpr HRESULT STG_E_INUSE = makeResult(0x80030100);
inline constexpr HRESULT STG_E_NOTCURRENT = makeResult(0x80030101);
inline constexpr HRESULT STG_E_REVERTED = makeResult(0x80030102);
// Has no top bit, unlike the other storage results here, so `succeeded` accepts it.
inline constexpr HRESULT STG_S_CONVERTED = makeResult(0x00030200);

// Differs from `E_FAIL` only in the position of the 4: 0x80040005 here, 0x80004005 there.
inline constexpr HRESULT OLE_E_NOTRUNNING = makeResult(0x80040005);
inline constexpr HRESULT OLE_E_CLASSDIFF = makeResult(0x80040008);

}  // namespace varnock
