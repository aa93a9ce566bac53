"""Makes reports from databases.

    import varnock
    report = varnock.Application().OpenReport('sales.rpt')
    report.ParameterFields['Year'].SetCurrentValue(2025)
    report.ExportOptions.FormatType = varnock.qvEFTPortableDocFormat
    for section in report.Sections:
        print(section.Name, section.Height)

Properties are attributes, methods are called. A property with arguments is called to read it, and written by index:
`section.ConditionFormula[varnock.qvColorConditionFormulaType] = 'qvRed'`.

None means an argument that is left out, a null value, or no object. Arguments can also be named. A member with several
results returns them as a tuple. A failed call raises `varnock.Error`.

`help(varnock.Section)` lists the members of a section. Objects needn't be closed: they are released when nothing refers
to them any more.
"""
from __future__ import annotations

import contextlib
import ctypes as c
import datetime
import enum
import math
import numbers
import os
import threading
import uuid
from decimal import Decimal
from pathlib import Path
from typing import TYPE_CHECKING, Any, Generic, Iterator, TypeVar

if TYPE_CHECKING:
    # For annotations such as `varnock.Areas`, in classes whose own member `Areas` hides the class of that name.
    import varnock

_DAY_ZERO = datetime.datetime(1899, 12, 30)
_IUNKNOWN, _ICLASSFACTORY, _IDISPATCH, _IENUMVARIANT = (
    uuid.UUID(f'{number:08X}-0000-0000-C000-000000000046').bytes_le for number in (0, 1, 0x20400, 0x20404))
_NO_ID = bytes(16)
_METHOD, _GET, _PUT = 1, 2, 4 | 8
_NO_MEMBER, _VALUE_OF_PUT = -1, c.c_int32(-3)
_NO_ARGUMENT = -0x7FFDFFFC
_NOT_OF_THIS_KIND, _WRONG_TYPE, _NO_SUCH_ITEM, _NO_SUCH_NAME = 0x80020003, 0x80020005, 0x8002000B, 0x80047CB2
# The members that other threads may call while one thread uses the report.
_ASKED_MEANWHILE = {'CancelPrinting', 'PrintingStatus', 'Progress', 'NumberOfRecordRead', 'NumberOfRecordSelected',
                    'NumberOfRecordPrinted'}
# The texts for failures for which the library has none.
_PLAIN_FAILURES = {
    0x80004001: "The library doesn't support this.",
    0x80004003: 'The object, or another one that it needs, is missing.',
    0x8007000E: 'Memory full.',
    0x80020005: 'An argument has the wrong type.',
    0x8002000A: 'A number is too large.',
    0x8002000B: 'There is no such item.',
    0x8002000E: 'There are too many arguments.',
    0x8002000F: 'An argument is missing.',
    0x80070005: "Not possible in the report's present state.",
    0x80070057: 'An argument is not valid here.',
}


class Error(Exception):
    """A failed call. `str()` returns the library's error text, and `result` is the error's number."""

    def __init__(self, result, text):
        super().__init__(result, text)
        self.result = result

    def __str__(self):
        return self.args[1]


class MissingItem(Error, KeyError, IndexError):
    """A collection has no item with this number or name."""


# These structures have the layouts in platform/com/c_values.h.
class _Bound(c.Structure):
    _fields_ = [('count', c.c_uint32), ('lower', c.c_int32)]


class _Array(c.Structure):
    _fields_ = [('dimensions', c.c_uint16), ('type', c.c_uint16), ('element_size', c.c_uint32), ('locks', c.c_uint32),
                ('data', c.c_void_p), ('bounds', _Bound * 1)]


class _Variant(c.Structure):
    class _Value(c.Union):
        _fields_ = [('i1', c.c_int8), ('u1', c.c_uint8), ('i2', c.c_int16), ('u2', c.c_uint16), ('i4', c.c_int32),
                    ('u4', c.c_uint32), ('i8', c.c_int64), ('u8', c.c_uint64), ('r4', c.c_float), ('r8', c.c_double),
                    ('pointer', c.c_void_p), ('array', c.POINTER(_Array))]
    _anonymous_ = ['value']
    _fields_ = [('type', c.c_uint16), ('reserved', c.c_uint16 * 3), ('value', _Value)]


class _Arguments(c.Structure):
    # `named` is a plain address, because under Apache, a pointer type changes when another application imports ctypes.
    _fields_ = [('arguments', c.POINTER(_Variant)), ('named', c.c_void_p), ('count', c.c_uint32),
                ('named_count', c.c_uint32)]


class _Exception(c.Structure):
    _fields_ = [('code', c.c_uint16), ('source', c.c_void_p), ('description', c.c_void_p), ('help_file', c.c_void_p),
                ('help_context', c.c_uint32), ('result', c.c_int32)]


_I4, _R8, _CURRENCY, _DATE, _TEXT, _DISPATCH, _BOOL, _VARIANT, _UNKNOWN, _BYTE = 3, 5, 6, 7, 8, 9, 11, 12, 13, 17
_ARRAY, _REFERENCE = 0x2000, 0x4000
_NOTHING = (0, 1, 10)  # empty, null and left out
_LEFT_OUT = object()
_NUMBERS = {2: 'i2', 3: 'i4', 4: 'r4', 5: 'r8', 16: 'i1', 17: 'u1', 18: 'u2', 19: 'u4', 20: 'i8', 21: 'u8', 22: 'i4',
            23: 'u4'}

try:
    _library = c.CDLL(str(Path(__file__).resolve().with_name('libqelvrun.so')))
except OSError as error:
    raise OSError(f'{error}. Build Varnock on this version of the system, and install the packages that '
                  'docs/servers.md lists.') from None


def _function(name, result, *types):
    function = getattr(_library, name)
    function.restype, function.argtypes = result, types
    return function


_allocate_text = _function('varnockAllocateText', c.c_void_p, c.c_char_p, c.c_uint32)
_free_text = _function('varnockFreeText', None, c.c_void_p)
_text_length = _function('varnockTextLength', c.c_uint32, c.c_void_p)
_clear = _function('varnockClearVariant', c.c_int32, c.POINTER(_Variant))
_create_array = _function('varnockCreateArray', c.POINTER(_Array), c.c_uint16, c.c_uint32, c.POINTER(_Bound))
_take_error_text = _function('varnockTakeErrorText', c.c_void_p)
_interface_name = _function('varnockInterfaceName', c.c_void_p, c.c_void_p)
_create_font = _function('varnockCreateFont', c.c_int32, c.c_char_p, c.POINTER(c.c_void_p))
_class_object = _function('DllGetClassObject', c.c_int32, c.c_char_p, c.c_char_p, c.POINTER(c.c_void_p))


def _slot(number, *types):
    """Returns a function that calls a slot of an object. Its first argument is the object."""
    prototype, address, offset = c.CFUNCTYPE(c.c_int32, c.c_void_p, *types), c.c_void_p.from_address, 8 * number
    return lambda pointer, *arguments: prototype(address(address(pointer).value + offset).value)(pointer, *arguments)


_query_interface = _slot(0, c.c_char_p, c.POINTER(c.c_void_p))
_add_reference = _slot(1)
_release = _slot(2)
_create_instance = _slot(3, c.c_void_p, c.c_char_p, c.POINTER(c.c_void_p))
_next_item = _slot(3, c.c_uint32, c.POINTER(_Variant), c.POINTER(c.c_uint32))
_ids_of_names = _slot(5, c.c_char_p, c.POINTER(c.c_char_p), c.c_uint32, c.c_uint32, c.POINTER(c.c_int32))
_invoke = _slot(6, c.c_int32, c.c_char_p, c.c_uint32, c.c_uint16, c.POINTER(_Arguments), c.POINTER(_Variant),
                c.POINTER(_Exception), c.c_void_p)


def _query(pointer, interface):
    found = c.c_void_p()
    _query_interface(pointer, interface, c.byref(found))
    return found.value


def _create(class_id):
    factory, made = c.c_void_p(), c.c_void_p()
    _check(_class_object(uuid.UUID(class_id).bytes_le, _ICLASSFACTORY, c.byref(factory)))
    try:
        _check(_create_instance(factory.value, None, _IDISPATCH, c.byref(made)))
    finally:
        _release(factory.value)
    return made.value


def _check(result, text='', member=''):
    if result < 0:
        code = result & 0xFFFFFFFF
        plain = _PLAIN_FAILURES.get(code, f'Failure 0x{code:08X}.')
        raise Error(code, text or (f'{member}: {plain}' if member else plain))


def _read_text(text):
    return c.string_at(text, 2 * _text_length(text)).decode('utf-16-le', 'surrogatepass') if text else ''


def _take_text(text):
    try:
        return _read_text(text)
    finally:
        _free_text(text)


def _read(variant, turn=None) -> Any:
    """Returns a copy of the variant's value. An object gets the `turn` of the object that returned it."""
    kind = variant.type
    if kind & _ARRAY:
        return _read_array(variant.array[0])
    if kind in _NUMBERS:
        return getattr(variant, _NUMBERS[kind])
    if kind == _BOOL:
        return variant.i2 != 0
    if kind == _TEXT:
        return _read_text(variant.pointer)
    if kind == _CURRENCY:
        return variant.i8 / 10000
    if kind == _DATE:
        return _read_date(variant.r8)
    if kind in _NOTHING or not variant.pointer:
        return None
    if kind == _UNKNOWN:
        return _Items(_query(variant.pointer, _IENUMVARIANT), turn)
    if kind == _DISPATCH:
        _add_reference(variant.pointer)
        return _adopt(globals().get(_take_text(_interface_name(variant.pointer))[1:], Object), variant.pointer, turn)
    raise TypeError(f'the library returned a value of the unknown type {kind}')


def _read_date(date):
    """Converts a date of the library. Day zero means a time without a date. Earlier days also begin at midnight."""
    day = int(date)
    moment = _DAY_ZERO + datetime.timedelta(days=day, seconds=round(abs(date - day) * 86400))
    return moment if day else moment.time()


def _read_array(array):
    bounds = c.cast(c.byref(array, _Array.bounds.offset), c.POINTER(_Bound))
    counts = [bounds[i].count for i in range(array.dimensions)]
    if array.type == _BYTE and len(counts) == 1:
        return c.string_at(array.data, counts[0])
    values = []
    for number in range(math.prod(counts)):
        place = array.data + number * array.element_size
        if array.type == _VARIANT:
            element = _Variant.from_address(place)
        else:
            element = _Variant(type=array.type)
            c.memmove(c.addressof(element) + _Variant.value.offset, place, array.element_size)
        values.append(_read(element))
    return _nested(values, counts)


def _nested(values, counts):
    """Returns nested lists, one level for each dimension. In `values`, the first index varies fastest."""
    if len(counts) < 2:
        return values
    return [_nested(values[i::counts[0]], counts[1:]) for i in range(counts[0])]


def _write(variant, value):
    """Stores a value in an empty variant, which then owns it."""
    if value is None:
        return
    if value is _LEFT_OUT:
        variant.type, variant.i4 = 10, _NO_ARGUMENT
    elif isinstance(value, bool):
        variant.type, variant.i2 = _BOOL, -value
    elif isinstance(value, numbers.Integral) and -2**31 <= value < 2**31:
        variant.type, variant.i4 = _I4, int(value)
    elif isinstance(value, (numbers.Real, Decimal)):
        variant.type, variant.r8 = _R8, float(value)
    elif isinstance(value, (str, os.PathLike)):
        text = os.fsdecode(value)
        if any('\udc80' <= letter <= '\udcff' for letter in text):
            # os.listdir returns such texts for names that aren't UTF-8. The library would use another file.
            raise Error(0x80070057, 'A text is not UTF-8. If it names a file, rename that first.')
        if '\0' in text:
            # The name of a file would end here, so a check of its extension would see another name.
            raise Error(0x80070057, 'A text contains a null character.')
        units = text.encode('utf-16-le', 'surrogatepass')
        variant.type, variant.pointer = _TEXT, _allocate_text(units, len(units) // 2)
    elif isinstance(value, (datetime.date, datetime.time)):
        variant.type, variant.r8 = _DATE, _date_number(value)
    elif isinstance(value, _Answer):
        variant.type, variant.pointer = _REFERENCE | _VARIANT, c.addressof(value)
    elif isinstance(value, Object):
        _add_reference(value._pointer)
        variant.type, variant.pointer = _DISPATCH, value._pointer
    elif isinstance(value, (list, tuple)):
        counts, items = [len(value)], value
        if value and all(isinstance(row, (list, tuple)) and len(row) == len(value[0]) > 0 for row in value):
            # Rows of equal length become an array of two dimensions, which `_read_array` turns back into rows.
            counts, items = [len(value), len(value[0])], [item for column in zip(*value) for item in column]
        array = _create_array(_VARIANT, len(counts), (_Bound * len(counts))(*((count, 0) for count in counts)))
        variant.type, variant.array = _ARRAY | _VARIANT, array
        for element, item in zip((_Variant * len(items)).from_address(array[0].data or 0), items):
            _write(element, item)
    else:
        raise TypeError(f"the library doesn't accept a value of the type {type(value).__name__}")


def _number(value):
    """Leaves out an argument that is None, because an empty one would become 0, False or midnight."""
    return _LEFT_OUT if value is None else value


def _colour(value):
    """Makes a colour a signed number: system colours, and 0xFFFFFFFF for none, have the highest of 32 bits set."""
    is_high = isinstance(value, numbers.Integral) and 2**31 <= value < 2**32
    return value - 2**32 if is_high else _number(value)


def _date_number(value):
    """Converts a date for the library. Drops fractions of seconds, which would round time.max to the next day."""
    if isinstance(value, datetime.time):
        value = datetime.datetime.combine(_DAY_ZERO, value)
    elif not isinstance(value, datetime.datetime):
        value = datetime.datetime(value.year, value.month, value.day)
    if value.tzinfo:
        raise Error(0x80070057, 'Dates have no time zone here. Give the local time, as '
                    'value.astimezone().replace(tzinfo=None) does.')
    since = value - _DAY_ZERO
    time = since.seconds / 86400
    return since.days + time if since.days >= 0 else since.days - time


class _Answer(_Variant):
    """An argument that a member sets, and whose former value it may read."""

    def __init__(self, value=None):
        super().__init__()
        _write(self, value)

    def __del__(self, clear=_clear):
        clear(self)

    def read(self):
        return _read(self)


def _adopt(class_, pointer, turn=None):
    """Makes an object that takes over the reference in `pointer`."""
    made = object.__new__(class_)
    object.__setattr__(made, '_pointer', pointer)
    # The application has no lock, because all threads may call it at once.
    object.__setattr__(made, '_turn', None if issubclass(class_, Application) else turn or _Turn())
    return made


class _Turn:
    """The lock of a report and of all objects obtained from it. Two threads at a time would corrupt its memory."""

    def __init__(self):
        # A call fails while another thread makes one, but waits while another thread releases an object.
        self.memory, self._caller, self._dropped = threading.RLock(), None, []

    def take(self, waits=True):
        """Acquires the lock for a `for` loop, which runs once. Its body must call nothing before the `try` that
        releases the lock. With a plain `acquire`, or with `with` from Python 3.14 on, a signal handler could raise an
        exception just after the lock is acquired, and it would never be released."""
        return map(self.memory.acquire, (waits,))

    def run(self, function, *arguments):
        thread = threading.get_ident()
        if self._caller not in (None, thread):
            raise Error(0x80070005, 'Another thread uses the report. Open one for each request, or guard it by a lock.')
        try:
            for _ in self.take():
                outer, self._caller = self._caller, thread
                try:
                    return function(*arguments)
                finally:
                    self._caller = outer
                    self.memory.release()
        finally:
            self.drop()

    def drop(self, *pointers, release=_release):
        """Releases objects. Python may call this on any thread. If another one has the lock, that thread releases the
        objects after its own call, so that this one needn't wait for a job."""
        self._dropped += pointers
        taken = True
        while taken and self._dropped:
            for taken in self.take(waits=False):
                if taken:
                    try:
                        release(self._dropped.pop())
                    except IndexError:
                        pass  # another thread has released the object
                    finally:
                        self.memory.release()


class Object:
    """An object of the library, such as a report or a section. Two are equal if they represent the same object."""
    __slots__ = ('_pointer', '_turn', '__weakref__')

    def __new__(cls):
        raise TypeError(f'only the library can create a {cls.__name__}: begin with varnock.Application()')

    def __del__(self, release=_release):
        (self._turn.drop if self._turn else release)(self._pointer)

    def __reduce__(self):
        raise TypeError('an object of the library can neither be copied nor pickled: pass the name of its file instead')

    def __repr__(self):
        with contextlib.suppress(AttributeError, Error):
            return f'<varnock.{type(self).__name__} {type(self).Name.fget(self)!r}>'
        return super().__repr__()

    # Hidden from type checkers, which would otherwise accept members of any name.
    if not TYPE_CHECKING:
        def __getattr__(self, name):
            """Finds members in any letter case, and the sections and objects of a report by their names."""
            member = self._member(name)
            return getattr(self, member) if member else self._get(name)

        def __setattr__(self, name, value):
            try:
                super().__setattr__(name, value)
            except AttributeError:
                if member := self._member(name):
                    return setattr(self, member, value)
                if not hasattr(type(self), name):
                    raise
                setter = f'Set{name}'
                advice = f', but {setter} can be called' if hasattr(type(self), setter) else ''
                raise AttributeError(f"{name} can't be written{advice}") from None

    def __eq__(self, other):
        return isinstance(other, Object) and self._identity() == other._identity()

    def __hash__(self):
        return hash(self._identity())

    def _identity(self):
        pointer = _query(self._pointer, _IUNKNOWN)
        _release(pointer)
        return pointer

    def _member(self, name):
        """Returns the member whose name differs only in case, as the library ignores case, or None."""
        return next((each for each in dir(type(self)) if each != name and each.lower() == name.lower()), None)

    def _get(self, name, *index) -> Any:
        return self._invoke(name, _GET, index)

    def _put(self, name, value, *index):
        if isinstance(value, FontDisp) and value._turn is not self._turn:
            value = _copy_font(value, self._turn)
        self._invoke(name, _PUT, (*index, value))

    def _call(self, name, *values) -> Any:
        return self._invoke(name, _METHOD, values)

    def _invoke(self, name, kind, values):
        if not self._turn or name in _ASKED_MEANWHILE:
            return self._run(name, kind, values)
        return self._turn.run(self._run, name, kind, values)

    def _run(self, name, kind, values):
        member = c.c_int32()
        _ids_of_names(self._pointer, _NO_ID, c.c_char_p(name.encode('utf-16-le') + bytes(2)), 1, 0, member)
        if member.value == _NO_MEMBER:
            raise AttributeError(f"'{type(self).__name__}' object has no attribute '{name}'")
        arguments, result, failure = (_Variant * len(values))(), _Variant(), _Exception()
        try:
            for argument, value in zip(arguments, reversed(values)):
                _write(argument, value)
            all_arguments = _Arguments(arguments, c.addressof(_VALUE_OF_PUT), len(values), kind == _PUT)
            code = _invoke(self._pointer, member, _NO_ID, 0, kind, all_arguments, result, failure, None)
            if code < 0:
                _free_text(failure.source)
                _free_text(failure.help_file)
                if code & 0xFFFFFFFF == _NOT_OF_THIS_KIND:
                    raise AttributeError(f"'{type(self).__name__}' object has no attribute '{name}' that can be read")
                text = _take_text(failure.description)
                if not failure.result:
                    text = text or _take_text(_take_error_text())
                _check(failure.result or code, text, name)
            return _read(result, self._turn)
        finally:
            for variant in (*arguments, result):
                _clear(variant)


def _copy_font(font, turn):
    """Copies a font for another report. A shared font would update the objects of both reports, which may belong to
    different threads."""
    made = c.c_void_p()
    _check(_create_font(bytes(2), c.byref(made)))
    copy = _adopt(FontDisp, made.value, turn)
    for _ in font._turn.take():
        try:
            for name in 'Name', 'Size', 'Weight', 'Italic', 'Underline', 'Strikethrough', 'Charset':
                copy._run(name, _PUT, [font._run(name, _GET, [])])
        finally:
            font._turn.memory.release()
    font._turn.drop()
    return copy


_Value = TypeVar('_Value')


class Collection(Object, Generic[_Value]):
    """A collection of objects. Index it with a number, from 1, or a name; `in` accepts a name or an object."""
    __slots__ = ()
    # The default `reversed` would count the items from 0.
    __reversed__ = None

    def __iter__(self) -> Iterator[_Value]:
        items = self._get('_NewEnum')
        # Copies the list, because the loop may add or delete items. Pages are the exception: each is laid out only when
        # the loop reaches it.
        return items if isinstance(self, Pages) else iter(list(items))

    def __len__(self) -> int:
        return self._get('Count')

    def __getitem__(self, index: int | str) -> _Value:
        """Returns the item with this number, from 1, or with this name."""
        try:
            if isinstance(index, str) and hasattr(type(self), 'GetItemByName'):
                return self._call('GetItemByName', index)
            return self._get('Item', index)
        except Error as error:
            if error.result in (_NO_SUCH_ITEM, _NO_SUCH_NAME):
                raise MissingItem(*error.args) from None
            if not isinstance(index, str) or error.result != _WRONG_TYPE:
                raise
        for item in self:
            if getattr(item, 'Name', None) == index:
                return item
        raise MissingItem(_NO_SUCH_ITEM, f'Nothing here is called "{index}".')

    def __contains__(self, item: object) -> bool:
        if not isinstance(item, str):
            return any(item == each for each in self)
        if hasattr(type(self), 'NameIDs'):
            # Connections return a property for any name, even if it doesn't exist.
            return item in self._get('NameIDs')
        try:
            self[item]
        except MissingItem:
            return False
        return True


class Indexed(Generic[_Value]):
    """A property with an argument. Call or index it to read it; to write it, assign to an index."""

    def __init__(self, owner: Object, name: str, taken: Any = lambda value: value):
        self._owner, self._name, self._taken = owner, name, taken

    def __call__(self, index: Any) -> _Value:
        return self._owner._get(self._name, index)

    def __getitem__(self, index: Any) -> _Value:
        return self(index)

    def __setitem__(self, index: Any, value: _Value) -> None:
        self._owner._put(self._name, self._taken(value), index)


class _Items:
    """Iterates over a collection."""

    def __init__(self, pointer, turn):
        self._pointer, self._turn = pointer, turn

    def __del__(self):
        self._turn.drop(self._pointer)

    def __iter__(self):
        return self

    def __next__(self):
        return self._turn.run(self._next)

    def _next(self):
        item = _Variant()
        result = _next_item(self._pointer, 1, item, None)
        if result < 0:
            _check(result, _take_text(_take_error_text()))
        if result:
            raise StopIteration
        try:
            return _read(item, self._turn)
        finally:
            _clear(item)


class _Enumeration(enum.IntEnum):
    @classmethod
    def _missing_(cls, value):
        """Accepts a number without a name, such as that of a printer's own paper."""
        made = int.__new__(cls, value)
        made._name_, made._value_ = str(value), value
        return made
