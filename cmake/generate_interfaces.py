#!/usr/bin/env python3
"""Generates C++ code from the descriptions in *.interfaces files; docs/interfaces.md explains how to write them.

generate_interfaces.py ROOT OUTPUT FILE...   All files of a build at once, because they may use each other's types.
"""
import re
import sys
from dataclasses import dataclass, field
from pathlib import Path

from host_classes import HostClasses, comment_lines

# For each type, its C++ type and its VARIANT type.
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
    'IFontDisp': ('IFontDisp*', 'VT_DISPATCH'),
    'IPictureDisp': ('IPictureDisp*', 'VT_DISPATCH'),
}
# The types in TYPES that platform/com/stock_objects.interfaces describes.
STOCK_OBJECTS = {'IFontDisp', 'IPictureDisp'}
# How slots convert arguments of these types for the members.
READERS = {'BSTR': 'bstrView({})', 'VARIANT_BOOL': '{} != 0', 'VARIANT': 'Argument({})'}
KINDS = {
    'get': 'DISPATCH_PROPERTYGET',
    'put': 'DISPATCH_PROPERTYPUT',
    'putref': 'DISPATCH_PROPERTYPUTREF',
    'method': 'DISPATCH_METHOD',
}
PASSING = ('in', 'optional', 'inout', 'out')
RESERVED = {'default', 'delete', 'new', 'operator', 'register', 'template', 'this', 'private', 'public', 'class',
            'export', 'out', 'call', 'iid'}
# The folder for whose interfaces faces (docs/interfaces.md) and host classes are generated.
FACED_FOLDER = 'automation'
MAX_PARAMETERS = 16
GUID = r'\{([0-9A-Fa-f]{8})-([0-9A-Fa-f]{4})-([0-9A-Fa-f]{4})-([0-9A-Fa-f]{4})-([0-9A-Fa-f]{12})\}'
HEADING = re.compile(rf'(enum|flags|block) (\w+)$|(dual|custom|events|declare) (\w+) {GUID}$|'
                     rf'(creatable )?class (\w+) {GUID} (\w+)( \w+)?$')
MEMBER = re.compile(r'((?:(?:get|put|putref) )*(?:get|put|putref|method))\s+(0x[0-9A-Fa-f]+|-?\d+)?\s*'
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
    result: str  # '' for a method without a result
    comment: str = ''

    def method(self):
        return self.name if self.kind == 'method' else f'{self.kind}_{self.name}'


@dataclass
class Inclusion:
    block: str
    place: str


@dataclass
class Type:
    kind: str  # enum, block, dual, custom, events, class
    name: str
    file: Path
    guid: str = ''
    members: list = field(default_factory=list)
    interface: str = ''  # only of a class, like `events`
    events: str = ''
    comment: str = ''
    comments: dict = field(default_factory=dict)  # of an enumeration's members, by name
    is_combined: bool = False  # an enumeration whose values hosts combine with |
    is_creatable: bool = False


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
    """Yields the members that a line describes, in the order of their slots."""
    match = MEMBER.match(line)
    if not match:
        raise Fault(f'"{line}" is no member')
    kinds, number, name, parameters, result = match.groups()
    if needs_id and number is None:
        raise Fault(f'{name} has no number')
    for kind in kinds.split():
        taken = parse_parameters(parameters)
        if kind.startswith('put'):
            if result:
                taken.append(Parameter(result, 'value'))
            elif not taken:
                raise Fault(f'{name} has no type')
        if len(taken) > MAX_PARAMETERS:
            raise Fault(f'{name} has more than {MAX_PARAMETERS} parameters')
        yield Member(kind, int(number, 0) if number else None, name, taken, '' if kind.startswith('put') else result or '')


class Descriptions:
    def __init__(self, root):
        self.root = root
        self.types = {}
        self.declared = {}

    def read(self, file):
        current = None
        comment = []  # the remark above the line or behind it
        for number, line in enumerate(file.read_text().splitlines(), 1):
            text, mark, remark = line.partition('#')
            text = text.rstrip()
            comment = [*comment, remark.strip()] if mark else comment if text else []
            if not text:
                continue
            try:
                if text[0].isspace():
                    self.add_line(current, text.strip(), f'{file}:{number}', ' '.join(comment))
                else:
                    current = self.add_heading(text, file, ' '.join(comment))
            except Fault as fault:
                sys.exit(f'{file}:{number}: {fault}')
            comment = []

    def add_heading(self, text, file, comment):
        match = HEADING.match(text)
        if not match:
            raise Fault(f'"{text}" begins nothing that is known')
        groups = match.groups()
        if groups[0]:
            made = Type('block' if groups[0] == 'block' else 'enum', groups[1], file, is_combined=groups[0] == 'flags')
        elif groups[2]:
            made = Type(groups[2], groups[3], file, guid_of(groups[4:9]))
        else:
            made = Type('class', groups[10], file, guid_of(groups[11:16]), interface=groups[16],
                        events=(groups[17] or '').strip(), is_creatable=bool(groups[9]))
        made.comment = comment
        if made.kind == 'declare':
            made.kind = 'dual'
            self.declared.setdefault(made.name, made)
            return None
        if made.name in self.types or made.name in TYPES.keys() - STOCK_OBJECTS:
            raise Fault(f'{made.name} is described twice')
        self.types[made.name] = made
        return made

    def add_line(self, current, text, place, comment):
        if not current or current.kind == 'class':
            raise Fault(f'"{text}" belongs to nothing')
        words = text.split()
        if current.kind == 'enum':
            if len(words) != 2:
                raise Fault(f'"{text}" is no name with its value')
            current.members.append((words[0], int(words[1], 0)))
            current.comments[words[0]] = comment
        elif words[0] == 'include':
            current.members.append(Inclusion(words[1], place))
        else:
            for member in parse_members(text, current.kind not in ('custom', 'block')):
                member.comment = comment
                current.members.append(member)

    def finish(self):
        """Resolves declared types and included blocks, after all files have been read."""
        for name, declared in self.declared.items():
            self.types.setdefault(name, declared)
        for type_ in self.types.values():
            type_.members = list(self.with_blocks(type_, ()))
            if type_.kind == 'dual':
                self.check_numbers(type_)

    def with_blocks(self, type_, including):
        for member in type_.members:
            if not isinstance(member, Inclusion):
                yield member
                continue
            block = self.types.get(member.block)
            if not block or block.kind != 'block' or member.block in including:
                sys.exit(f'{member.place}: there is no block {member.block} to include')
            yield from self.with_blocks(block, (*including, member.block))

    @staticmethod
    def check_numbers(interface):
        names = {}
        for member in interface.members:
            if member.id is None:
                sys.exit(f'{interface.file}: {member.name} of {interface.name} has no number')
            if names.setdefault(member.id, member.name) != member.name:
                sys.exit(f'{interface.file}: {names[member.id]} and {member.name} of {interface.name} have one number')

    # --- C++

    def find(self, name, user):
        if name not in self.types:
            sys.exit(f'{user.file}: {user.name} uses {name}, which nobody describes')
        return self.types[name]

    def cpp_type(self, name, user):
        if name in TYPES:
            return TYPES[name][0]
        return 'host::' + name if self.find(name, user).kind == 'enum' else name + '*'

    def description(self, name, user):
        if not name:
            return '{}'
        if name in STOCK_OBJECTS:
            return f'{{VT_DISPATCH, nullptr, &{name}::description}}'
        if name in TYPES:
            return f'{{{TYPES[name][1]}}}'
        used = self.find(name, user)
        if used.kind == 'enum':
            return f'{{VT_I4, &host::describe{name}}}'
        return f'{{{"VT_UNKNOWN" if used.kind == "custom" else "VT_DISPATCH"}, nullptr, &{name}::description}}'

    def include_path(self, file, ending='_interfaces.h'):
        path = file.relative_to(self.root)
        return path.with_name(path.stem + ending)

    @staticmethod
    def used_names(described):
        names = set()
        for type_ in described:
            if type_.kind in ('dual', 'custom', 'events'):
                for member in type_.members:
                    names.update([p.type for p in member.parameters] + [member.result])
            names.update([type_.interface, type_.events])
        return names - {''}

    def used_types(self, described):
        return [self.find(name, described[0]) for name in sorted(self.used_names(described) - TYPES.keys())]

    def includes(self, file, described):
        """Returns the #include lines for the types that come from other files."""
        headers = {self.include_path(used.file) for used in self.used_types(described) if used.file != file}
        return [f'#include "{header}"' for header in sorted(headers)]

    def signature(self, member, user):
        parameters = []
        for parameter in member.parameters:
            pointer = '*' if parameter.passing in ('out', 'inout') else ''
            parameters.append(f'{self.cpp_type(parameter.type, user)}{pointer} {parameter.name}')
        if member.result:
            parameters.append(f'{self.cpp_type(member.result, user)}* out')
        return f'HRESULT {member.method()}({", ".join(parameters)})'

    def header(self, file, described):
        out = [f'// Made from {file.name}.', '#pragma once', '',
               '#include "platform/com/interface_description.h"']
        if self.used_names(described) & STOCK_OBJECTS:
            out.append('#include "platform/com/stock_objects_interfaces.h"')
        out += ['', 'namespace varnock {', '']
        for used in self.used_types(described):
            out.append(f'namespace host {{ enum {used.name} : LONG; }}' if used.kind == 'enum' else f'class {used.name};')
        for type_ in described:
            if type_.kind != 'block':
                out.append('')
            if type_.kind == 'enum':
                out += ['namespace host {', *comment_lines(type_.comment), f'enum {type_.name} : LONG {{']
                for name, value in type_.members:
                    out += [*comment_lines(type_.comments[name], '    '), f'    {name} = {value},']
                out += ['};', f'extern const EnumerationDescription describe{type_.name};',
                        f'inline const EnumerationDescription& describe({type_.name}) {{ return describe{type_.name}; }}']
                if type_.is_combined:
                    out += [f'constexpr {type_.name} operator|({type_.name} a, {type_.name} b) {{',
                            f'    return static_cast<{type_.name}>(LONG{{a}} | LONG{{b}});', '}']
                out.append('}  // namespace host')
            elif type_.kind == 'class':
                out += [f'inline constexpr CLSID CLSID_{type_.name}{type_.guid};',
                        f'extern const CoclassDescription describe{type_.name};']
            elif type_.kind != 'block':
                base = 'IUnknown' if type_.kind == 'custom' else 'IDispatch'
                # The remarks of other interfaces are written to the host classes.
                remarks = comment_lines if type_.kind == 'custom' else lambda *_: []
                out += [*remarks(type_.comment), f'class {type_.name} : public {base} {{', 'public:',
                        f'    static constexpr IID iid{type_.guid};',
                        '    static const InterfaceDescription description;', '']
                if type_.kind == 'events':
                    out += [f'    static constexpr DISPID {m.name} = {m.id};' for m in type_.members]
                else:
                    for member in type_.members:
                        out += [*remarks(member.comment, '    '), f'    virtual {self.signature(member, type_)} = 0;']
                out.append('};')
        return out + ['', '}  // namespace varnock', '']

    def slot(self, member, user):
        """Returns a slot that calls the member of the same name; see automation/frame/member_frame.h."""
        arguments = ['frame::selfOf<FaceObject>(*this)']
        prepared = []
        for p in member.parameters:
            if p.passing == 'out':
                prepared.append(f'frame::clear({p.name})')
                arguments.append(f'Out(*{p.name})')
            elif p.passing == 'inout':
                prepared.append(p.name)
                arguments.append('*' + p.name)
            else:
                arguments.append(READERS.get(p.type, '{}').format(p.name))
        answer = f'FaceMembers::{member.name}({", ".join(arguments)})'
        if member.result:
            prepared.insert(0, 'frame::clear(out)')
            body = f'frame::{"storeFlag" if member.result == "VARIANT_BOOL" else "store"}(out, {answer})'
        else:
            body = f'call.finish([&] {{ return {answer}; }})'
        out = [f'{self.signature(member, user)} override {{']
        if prepared:
            out.append(f'    if (!frame::allOf({", ".join(prepared)})) return frame::missingPointer();')
        return out + ['    const frame::Call call(static_cast<FaceObject&>(*this), iid);',
                      f'    try {{ return {body}; }} catch (...) {{ return call.failure(); }}', '}']

    def faces(self, file, described):
        out = [f'// Made from {file.name}.', '#pragma once', '', '#include "automation/frame/member_frame.h"',
               f'#include "{self.include_path(file)}"', *self.includes(file, described), '', 'namespace varnock {']
        for type_ in described:
            if type_.kind in ('dual', 'custom'):
                out += ['', 'template <class FaceObject, class FaceMembers>',
                        f'class {type_.name}Face : public {type_.name} {{', 'public:']
                out += ['    ' + line for member in type_.members for line in self.slot(member, type_)]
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
                    default = 'host::' + p.default if p.default.startswith('qv') else p.default
                    out.append(f'    {{u"{p.name}", {self.description(p.type, type_)}, '
                               f'ParameterPassing::{passing}, {default}}},')
                out.append('};')
            call = 'nullptr' if type_.kind == 'events' else f'&MemberCall<&{type_.name}::{member.method()}>::call'
            slot = 0 if type_.kind == 'events' else 7 + index
            rows.append(f'    {{{member.id}, u"{member.name}", {KINDS[member.kind]}, {slot}, {parameters}, '
                        f'{self.description(member.result, type_)}, {call}}},')
        return out + [f'constexpr MemberDescription membersOf{type_.name}[] = {{'] + rows + ['};'] if rows else []

    def source(self, file, described):
        out = [f'// Made from {file.name}.', f'#include "{self.include_path(file)}"', '',
               '#include "platform/com/member_call.h"', *self.includes(file, described)]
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
                out.append(f'constinit const EnumerationDescription host::describe{name}{{u"{name}", membersOf{name}}};')
            elif type_.kind == 'class':
                events = f'&{type_.events}::description' if type_.events else 'nullptr'
                out.append(f'constinit const CoclassDescription describe{name}{{u"{name}", CLSID_{name}, '
                           f'&{type_.interface}::description, {events}}};')
            elif type_.kind != 'block':
                kind = {'events': 'dispatch'}.get(type_.kind, type_.kind)
                members = f'membersOf{name}' if type_.members and type_.kind != 'custom' else '{}'
                out.append(f'constinit const InterfaceDescription {name}::description{{u"{name}", &{name}::iid, '
                           f'InterfaceKind::{kind}, {members}}};')
        return out + ['', '}  // namespace varnock', '']


def write(path, lines):
    """Doesn't write unchanged files: a new file time would rebuild everything that includes them."""
    text = '\n'.join(lines)
    path.parent.mkdir(parents=True, exist_ok=True)
    if not path.exists() or path.read_text() != text:
        path.write_text(text)


def main():
    root, output, *files = map(Path, sys.argv[1:])
    descriptions = Descriptions(root)
    for file in files:
        descriptions.read(file)
    descriptions.finish()
    for file in files:
        described = [type_ for type_ in descriptions.types.values() if type_.file == file]
        header = output / descriptions.include_path(file)
        write(header, descriptions.header(file, described))
        write(header.with_suffix('.cpp'), descriptions.source(file, described))
        if file.relative_to(root).parts[0] == FACED_FOLDER:
            write(output / descriptions.include_path(file, '_faces.h'), descriptions.faces(file, described))
    if files[0].relative_to(root).parts[0] == FACED_FOLDER:
        fonts_and_pictures = Descriptions(root)
        fonts_and_pictures.read(root / 'platform/com/stock_objects.interfaces')
        types = descriptions.types | {name: fonts_and_pictures.types[name] for name in sorted(STOCK_OBJECTS)}
        classes, members = HostClasses(types).headers(descriptions.include_path(file) for file in files)
        write(output / FACED_FOLDER / 'host_classes.h', classes)
        write(output / FACED_FOLDER / 'host_members.h', members)


if __name__ == '__main__':
    main()
