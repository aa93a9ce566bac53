#!/usr/bin/env python3
"""Makes C++ of the descriptions in *.interfaces files; docs/interfaces.md tells how they are written.

generate_interfaces.py ROOT OUTPUT FILE...   All files of one build, so that they may name each other's types.
"""
import re
import sys
from dataclasses import dataclass, field
from pathlib import Path

# The type's name in C++ and as a value.
TYPES = {
    'short': ('std::int16_t', 'VT_I2'),
    'long': ('LONG', 'VT_I4'),
    'hyper': ('std::int64_t', 'VT_I8'),
    'byte': ('BYTE', 'VT_UI1'),
    'float': ('float', 'VT_R4'),
    'double': ('double', 'VT_R8'),
    'CY': ('CY', 'VT_CY'),
    'DATE': ('DATE', 'VT_DATE'),
    'BSTR': ('BSTR', 'VT_BSTR'),
    'VARIANT_BOOL': ('VARIANT_BOOL', 'VT_BOOL'),
    'VARIANT': ('VARIANT', 'VT_VARIANT'),
    'OLE_COLOR': ('COLORREF', 'VT_I4'),
    'IDispatch': ('IDispatch*', 'VT_DISPATCH'),
    'IUnknown': ('IUnknown*', 'VT_UNKNOWN'),
}
KINDS = {
    'get': 'DISPATCH_PROPERTYGET',
    'put': 'DISPATCH_PROPERTYPUT',
    'putref': 'DISPATCH_PROPERTYPUTREF',
    'method': 'DISPATCH_METHOD',
}
PASSING = ('in', 'optional', 'inout', 'out')
RESERVED = {'default', 'delete', 'new', 'operator', 'register', 'template', 'this', 'private', 'public', 'class'}
MAX_PARAMETERS = 16
GUID = r'\{([0-9A-Fa-f]{8})-([0-9A-Fa-f]{4})-([0-9A-Fa-f]{4})-([0-9A-Fa-f]{4})-([0-9A-Fa-f]{12})\}'
HEADING = re.compile(rf'(enum|block) (\w+)$|(dual|custom|events) (\w+) {GUID}$|class (\w+) {GUID} (\w+)( \w+)?$')
MEMBER = re.compile(r'((?:(?:get|put|putref) )*(?:get|put|putref|method))\s+(-?\d+|0x[0-9A-Fa-f]+)?\s*'
                    r'([A-Za-z_]\w*)\s*(?:\((.*)\))?\s*(\w+)?$')
PARAMETER = re.compile(r'(?:(in|optional|inout|out)\s+)?(\w+)\s+(\w+)(?:\s*=\s*(-?\w+))?$')


@dataclass
class Parameter:
    type: str
    name: str
    passing: str = 'in'
    default: str = '0'


@dataclass
class Member:
    kind: str
    id: int
    name: str
    parameters: list
    result: str  # '' for none

    def method(self):
        return self.name if self.kind == 'method' else f'{self.kind}_{self.name}'


@dataclass
class Type:
    kind: str  # enum, block, dual, custom, events, class
    name: str
    file: Path
    guid: str = ''
    members: list = field(default_factory=list)
    interface: str = ''  # of a class, as its events
    events: str = ''


class Fault(Exception):
    pass


def guid_of(parts):
    a, b, c, d, e = parts
    tail = ', '.join('0x' + (d + e)[i:i + 2] for i in range(0, 16, 2))
    return f'{{0x{a}, 0x{b}, 0x{c}, {{{tail}}}}}'


def parse_parameters(text):
    parameters = []
    for part in filter(None, (part.strip() for part in (text or '').split(','))):
        match = PARAMETER.match(part)
        if not match:
            raise Fault(f'"{part}" is no parameter')
        passing, type_name, name, default = match.groups()
        parameters.append(Parameter(type_name, name + '_' * (name in RESERVED), passing or 'in', default or '0'))
    return parameters


def parse_members(line, needs_id):
    """The accessors of one line, in the order of their slots."""
    match = MEMBER.match(line)
    if not match:
        raise Fault(f'"{line}" is no member')
    kinds, number, name, parameters, result = match.groups()
    if needs_id and number is None:
        raise Fault(f'{name} has no number')
    for kind in kinds.split():
        taken = parse_parameters(parameters)
        if kind.startswith('put'):
            if not result:
                raise Fault(f'{name} has no type')
            taken.append(Parameter(result, 'value'))
        if len(taken) > MAX_PARAMETERS:
            raise Fault(f'{name} has more than {MAX_PARAMETERS} parameters')
        yield Member(kind, int(number or '0', 0), name, taken, '' if kind.startswith('put') else result or '')


class Descriptions:
    def __init__(self, root):
        self.root = root
        self.types = {}

    def read(self, file):
        current = None
        for number, line in enumerate(file.read_text().splitlines(), 1):
            text = line.split('#')[0].rstrip()
            if not text:
                continue
            try:
                if text[0].isspace():
                    self.add_line(current, text.strip())
                else:
                    current = self.add_heading(text, file)
            except Fault as fault:
                sys.exit(f'{file}:{number}: {fault}')

    def add_heading(self, text, file):
        match = HEADING.match(text)
        if not match:
            raise Fault(f'"{text}" begins nothing that is known')
        groups = match.groups()
        if groups[0]:
            made = Type(groups[0], groups[1], file)
        elif groups[2]:
            made = Type(groups[2], groups[3], file, guid_of(groups[4:9]))
        else:
            made = Type('class', groups[9], file, guid_of(groups[10:15]), interface=groups[15],
                        events=(groups[16] or '').strip())
        if made.name in self.types or made.name in TYPES:
            raise Fault(f'{made.name} is described twice')
        self.types[made.name] = made
        return made

    def add_line(self, current, text):
        if not current or current.kind == 'class':
            raise Fault(f'"{text}" belongs to nothing')
        words = text.split()
        if current.kind == 'enum':
            if len(words) != 2:
                raise Fault(f'"{text}" is no name with its value')
            current.members.append((words[0], int(words[1], 0)))
        elif words[0] == 'include':
            block = self.types.get(words[1])
            if not block or block.kind != 'block':
                raise Fault(f'there is no block {words[1]} before this line')
            current.members += block.members
        else:
            current.members += parse_members(text, current.kind != 'custom')

    # --- C++

    def find(self, name, user):
        if name not in self.types:
            sys.exit(f'{user.file}: {user.name} uses {name}, which nobody describes')
        return self.types[name]

    def cpp_type(self, name, user):
        if name in TYPES:
            return TYPES[name][0]
        return name if self.find(name, user).kind == 'enum' else name + '*'

    def description(self, name, user):
        if not name:
            return '{}'
        if name in TYPES:
            return f'{{{TYPES[name][1]}}}'
        used = self.find(name, user)
        if used.kind == 'enum':
            return f'{{VT_I4, &describe{name}}}'
        return f'{{{"VT_UNKNOWN" if used.kind == "custom" else "VT_DISPATCH"}, nullptr, &{name}::description}}'

    def include_path(self, file):
        path = file.relative_to(self.root)
        return path.with_name(path.stem + '_interfaces.h')

    def used_types(self, described):
        names = set()
        for type_ in described:
            if type_.kind in ('dual', 'custom', 'events'):
                for member in type_.members:
                    names.update([p.type for p in member.parameters] + [member.result])
            names.update([type_.interface, type_.events])
        names -= TYPES.keys() | {''}
        return [self.find(name, described[0]) for name in sorted(names)]

    def signature(self, member, user):
        parameters = []
        for parameter in member.parameters:
            pointer = '*' if parameter.passing in ('out', 'inout') else ''
            parameters.append(f'{self.cpp_type(parameter.type, user)}{pointer} {parameter.name}')
        if member.result:
            parameters.append(f'{self.cpp_type(member.result, user)}* out')
        return f'virtual HRESULT {member.method()}({", ".join(parameters)}) = 0;'

    def header(self, file, described):
        out = [f'// Made from {file.name}.', '#pragma once', '',
               '#include "platform/com/interface_description.h"', '', 'namespace varnock {', '']
        for used in self.used_types(described):
            out.append(f'enum {used.name} : LONG;' if used.kind == 'enum' else f'class {used.name};')
        for type_ in described:
            if type_.kind != 'block':
                out.append('')
            if type_.kind == 'enum':
                out.append(f'enum {type_.name} : LONG {{')
                out += [f'    {name} = {value},' for name, value in type_.members]
                out += ['};', f'extern const EnumerationDescription describe{type_.name};']
            elif type_.kind == 'class':
                out.append(f'extern const CoclassDescription describe{type_.name};')
            elif type_.kind != 'block':
                base = 'IUnknown' if type_.kind == 'custom' else 'IDispatch'
                out += [f'class {type_.name} : public {base} {{', 'public:',
                        f'    static constexpr IID iid{type_.guid};',
                        '    static const InterfaceDescription description;', '']
                if type_.kind == 'events':
                    out += [f'    static constexpr DISPID {m.name} = {m.id};' for m in type_.members]
                else:
                    out += ['    ' + self.signature(member, type_) for member in type_.members]
                out.append('};')
        return out + ['', '}  // namespace varnock', '']

    def tables(self, type_):
        if type_.kind == 'custom':
            return []
        out = []
        rows = []
        for index, member in enumerate(type_.members):
            parameters = '{}'
            if member.parameters:
                parameters = f'parametersOf{type_.name}{index}'
                out.append(f'constexpr ParameterDescription {parameters}[] = {{')
                for p in member.parameters:
                    passing = 'inOut' if p.passing == 'inout' else p.passing
                    out.append(f'    {{u"{p.name}", {self.description(p.type, type_)}, '
                               f'ParameterPassing::{passing}, {p.default}}},')
                out.append('};')
            call = 'nullptr' if type_.kind == 'events' else f'&MemberCall<&{type_.name}::{member.method()}>::call'
            slot = 0 if type_.kind == 'events' else 7 + index
            rows.append(f'    {{{member.id}, u"{member.name}", {KINDS[member.kind]}, {slot}, {parameters}, '
                        f'{self.description(member.result, type_)}, {call}}},')
        return out + [f'constexpr MemberDescription membersOf{type_.name}[] = {{'] + rows + ['};'] if rows else []

    def source(self, file, described):
        headers = {self.include_path(used.file) for used in self.used_types(described)}
        own = self.include_path(file)
        out = [f'// Made from {file.name}.', f'#include "{own}"', '', '#include "platform/com/member_call.h"']
        out += [f'#include "{header}"' for header in sorted(headers - {own})]
        out += ['', 'namespace varnock {', '', 'namespace {']
        for type_ in described:
            if type_.kind == 'enum':
                out.append(f'constexpr EnumerationDescription::Member membersOf{type_.name}[] = {{')
                out += [f'    {{u"{name}", {value}}},' for name, value in type_.members] + ['};']
            elif type_.kind in ('dual', 'custom', 'events'):
                out += self.tables(type_)
        out += ['}  // namespace', '']
        for type_ in described:
            name = type_.name
            if type_.kind == 'enum':
                out.append(f'constinit const EnumerationDescription describe{name}{{u"{name}", membersOf{name}}};')
            elif type_.kind == 'class':
                events = f'&{type_.events}::description' if type_.events else 'nullptr'
                out.append(f'constinit const CoclassDescription describe{name}{{u"{name}", {type_.guid}, '
                           f'&{type_.interface}::description, {events}}};')
            elif type_.kind != 'block':
                kind = {'events': 'dispatch'}.get(type_.kind, type_.kind)
                members = f'membersOf{name}' if type_.members and type_.kind != 'custom' else '{}'
                out.append(f'constinit const InterfaceDescription {name}::description{{u"{name}", &{name}::iid, '
                           f'InterfaceKind::{kind}, {members}}};')
        return out + ['', '}  // namespace varnock', '']


def write(path, lines):
    """Unchanged files keep their time, so that what includes them isn't built again."""
    text = '\n'.join(lines)
    path.parent.mkdir(parents=True, exist_ok=True)
    if not path.exists() or path.read_text() != text:
        path.write_text(text)


def main():
    root, output, *files = map(Path, sys.argv[1:])
    descriptions = Descriptions(root)
    for file in files:
        descriptions.read(file)
    for file in files:
        described = [type_ for type_ in descriptions.types.values() if type_.file == file]
        header = output / descriptions.include_path(file)
        write(header, descriptions.header(file, described))
        write(header.with_suffix('.cpp'), descriptions.source(file, described))


main()
