#!/usr/bin/env python3
"""Opens a report, sets its parameters and exports it to PDF, by the names of the members and with ctypes alone.

export_report.py <path of libqelvrun.so> sales.rpt sales.pdf Year=2024
"""
import ctypes as c
import datetime
import sys
import uuid

APPLICATION = 'AF3768B0-6120-4E28-96DD-63FD2DC27B7A'
ICLASSFACTORY, IDISPATCH = '00000001-0000-0000-C000-000000000046', '00020400-0000-0000-C000-000000000046'
METHOD, GET, PUT = 1, 2, 4
# Failures that come without a text.
PLAIN_FAILURES = {0x80020005: 'An argument has the wrong type.', 0x80020006: 'There is no such member.',
                  0x8002000B: 'There is no such item.', 0x8002000E: 'The number of arguments is wrong.',
                  0x80070057: 'An argument is not valid here.'}


# These three are as in platform/com/c_values.h.
class Variant(c.Structure):
    class Value(c.Union):
        _fields_ = [('i2', c.c_int16), ('i4', c.c_int32), ('r8', c.c_double), ('pointer', c.c_void_p)]
    _anonymous_ = ['value']
    _fields_ = [('type', c.c_uint16), ('reserved', c.c_uint16 * 3), ('value', Value)]


class Arguments(c.Structure):
    _fields_ = [('arguments', c.POINTER(Variant)), ('named', c.POINTER(c.c_int32)), ('count', c.c_uint32),
                ('namedCount', c.c_uint32)]


class Failure(c.Structure):
    _fields_ = [('code', c.c_uint16), ('source', c.c_void_p), ('description', c.c_void_p),
                ('helpFile', c.c_void_p), ('helpContext', c.c_uint32), ('result', c.c_int32)]


def guid(text):
    return c.create_string_buffer(uuid.UUID(text).bytes_le, 16)


def slot(pointer, number, *arguments):
    """Calls a function of an object's table."""
    table = c.cast(pointer, c.POINTER(c.POINTER(c.c_void_p))).contents
    return c.CFUNCTYPE(c.c_int32)(table[number])(c.c_void_p(pointer), *arguments)


class Library:
    def __init__(self, path):
        self.c = c.CDLL(path)
        self.c.varnockAllocateText.restype = c.c_void_p

    def create(self, class_id):
        factory, made = c.c_void_p(), c.c_void_p()
        self.check(self.c.DllGetClassObject(guid(class_id), guid(ICLASSFACTORY), c.byref(factory)), class_id)
        result = slot(factory.value, 3, None, guid(IDISPATCH), c.byref(made))
        slot(factory.value, 2)
        self.check(result, class_id)
        return Object(self, made.value)

    @staticmethod
    def check(result, name, text=''):
        if result < 0:
            code = result & 0xFFFFFFFF
            raise RuntimeError(f'{name}: {text or PLAIN_FAILURES.get(code, hex(code))}')

    def take_text(self, text):
        units = c.string_at(text, 2 * self.c.varnockTextLength(c.c_void_p(text))) if text else b''
        self.c.varnockFreeText(c.c_void_p(text))
        return units.decode('utf-16-le')

    def to_variant(self, value):
        if isinstance(value, str):
            units = value.encode('utf-16-le')
            return Variant(type=8, pointer=self.c.varnockAllocateText(units, len(units) // 2))
        if isinstance(value, Object):
            slot(value.pointer, 1)
            return Variant(type=9, pointer=value.pointer)
        if value is None:  # an argument that is left out
            return Variant(type=10, i4=0x80020004)
        if isinstance(value, datetime.date):
            return Variant(type=7, r8=(value - datetime.date(1899, 12, 30)).days)
        if isinstance(value, bool):
            return Variant(type=11, i2=-value)
        return Variant(type=3, i4=value) if isinstance(value, int) else Variant(type=5, r8=value)

    def take_variant(self, value):
        if value.type in (9, 13):
            return value.pointer and Object(self, value.pointer)
        if value.type == 8:
            return self.take_text(value.pointer)
        return {2: value.i2, 3: value.i4, 5: value.r8, 11: value.i2 != 0}.get(value.type)


class Object:
    """`object('Member', arguments...)` reads a property or calls a method; `object.put` writes a property."""

    def __init__(self, library, pointer):
        self.library, self.pointer = library, pointer

    def __del__(self):
        slot(self.pointer, 2)

    def __call__(self, name, *values, kind=METHOD | GET):
        library, none, member = self.library, c.create_string_buffer(16), c.c_int32()
        names = (c.c_char_p * 1)((name + '\0').encode('utf-16-le'))
        library.check(slot(self.pointer, 5, none, names, 1, 0x400, c.byref(member)), name)
        given = (Variant * len(values))(*map(library.to_variant, reversed(values)))
        arguments = Arguments(given, c.pointer(c.c_int32(-3)), len(values), kind == PUT)
        answer, failure = Variant(), Failure()
        result = slot(self.pointer, 6, member, none, 0x400, kind, c.byref(arguments), c.byref(answer),
                      c.byref(failure), None)
        for value in given:
            library.c.varnockClearVariant(c.byref(value))
        texts = [library.take_text(text) for text in (failure.description, failure.source, failure.helpFile)]
        library.check(result, name, texts[0])
        return library.take_variant(answer)

    def put(self, name, value):
        self(name, value, kind=PUT)


def main(library, report_file, pdf_file, *settings):
    report = Library(library).create(APPLICATION)('OpenReport', report_file)
    report('DiscardSavedData')
    for name, value in (setting.split('=', 1) for setting in settings):
        parameter = report('ParameterFields')('GetItemByName', name)
        parameter('ClearCurrentValueAndRange')
        read = {7: float, 8: float, 10: datetime.date.fromisoformat}.get(parameter('ValueType'), str)
        parameter('AddCurrentValue', read(value))
    options = report('ExportOptions')
    options.put('FormatType', 31)  # qvEFTPortableDocFormat
    options.put('DestinationType', 1)  # qvEDTDiskFile
    options.put('DiskFileName', pdf_file)
    report.put('DisplayProgressDialog', False)
    report('Export', False)
    print(f"{pdf_file}: {report('PrintingStatus')('NumberOfRecordSelected')} records")


if __name__ == '__main__':
    try:
        main(*sys.argv[1:])
    except RuntimeError as error:
        sys.exit(error)
