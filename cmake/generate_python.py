#!/usr/bin/env python3
"""Makes the Python module: adds to python/varnock.py a class for each interface and enumeration in *.interfaces files.

generate_python.py ROOT SOURCE OUTPUT FILE...
"""
import re
import sys
import textwrap
from pathlib import Path

from generate_interfaces import STOCK_OBJECTS, Descriptions, write
from host_classes import class_name

TYPES = {
    'short': 'int', 'long': 'int', 'OLE_COLOR': 'int', 'double': 'float', 'CY': 'float', 'BSTR': 'str',
    'VARIANT_BOOL': 'bool', 'DATE': 'datetime.datetime', 'VARIANT': 'Any', 'IDispatch': 'Any',
    # Returned as an object of its own class, such as a chart or a cross-tab.
    'IReportObject': 'Any',
}
# Types whose arguments accept more than the type of a result.
TAKEN = {'DATE': 'datetime.date | datetime.time'}
# Types for which None must not reach the library, which would take it for 0, False or midnight.
NUMBERS = ('short', 'long', 'double', 'CY', 'VARIANT_BOOL', 'DATE')


def remark(text, indent=''):
    lines = textwrap.wrap(f'"""{text}"""', 120 - len(indent)) if text else []
    return [indent + line for line in lines]


class PythonClasses:
    def __init__(self, types):
        self.interfaces = [type_ for type_ in types.values() if type_.kind == 'dual']
        self.enumerations = [type_ for type_ in types.values() if type_.kind == 'enum']
        self.numbers = {type_.name for type_ in self.enumerations}
        self.made = {type_.interface: ''.join(re.findall(r'0x(\w+)', type_.guid))
                     for type_ in types.values() if type_.kind == 'class' and type_.is_creatable}

    def answered(self, type_):
        """Returns the type of a result, with its module, because a member of the class may have the same name."""
        return TYPES.get(type_) or f'varnock.{type_ if type_ in self.numbers else class_name(type_)}'

    def taken(self, type_, name, passing='in'):
        given = TAKEN.get(type_) or self.answered(type_)
        if type_ == 'BSTR' and re.search('File|Location', name):
            given = 'str | os.PathLike[str]'
        is_optional, is_object = passing == 'optional', type_ not in TYPES and type_ not in self.numbers
        return given + ' | None' * (is_object or is_optional and given != 'Any') + ' = None' * is_optional

    def passing(self, type_):
        """Returns the name of the function that converts arguments of the type, or '' if there is none."""
        return '_colour' if type_ == 'OLE_COLOR' else '_number' * (type_ in NUMBERS or type_ in self.numbers)

    def passed(self, type_, value):
        function = self.passing(type_)
        return f'{function}({value})' if function else value

    def read(self, type_, value):
        return f'{type_}({value})' if type_ in self.numbers else value

    def property(self, name, kinds):
        """Returns a property. One that can only be written has a getter as well, which fails."""
        get, put = kinds.get('get'), kinds.get('put') or kinds.get('putref')
        result = get.result if get else put.parameters[-1].type
        is_indexed = get and get.parameters
        if is_indexed:
            taken = self.passing(result)
            type_, value = f'Indexed[{self.answered(result)}]', f"Indexed(self, '{name}'{', ' * bool(taken)}{taken})"
        else:
            type_, value = self.answered(result), self.read(result, f"self._get('{name}')")
        comment = (get or put).comment
        if result not in TYPES:  # `help` shows no types of properties, so the description names the class
            comment = f"{comment} Type: {self.answered(result).removeprefix('varnock.')}.".strip()
        lines = ['@property', f'def {name}(self) -> {type_}:', *remark(comment, '    '), f'    return {value}']
        if put and not is_indexed:
            lines += ['', f'@{name}.setter',
                      f'def {name}(self, value: {self.taken(put.parameters[-1].type, name)}) -> None:',
                      f"    self._put('{name}', {self.passed(put.parameters[-1].type, 'value')})"]
        return lines

    def method(self, member):
        taken, passed, made, answers = ['self'], [repr(member.name)], [], []
        for p in member.parameters:
            given = '' if p.passing == 'out' else p.name
            if given:
                taken.append(f'{given}: {self.taken(p.type, given, p.passing)}')
            if p.passing in ('out', 'inout'):
                passed.append(f'{p.name}_answer')
                made.append(f'{passed[-1]} = _Answer({given})')
                answers.append((p.type, f'{passed[-1]}.read()'))
            else:
                passed.append(self.passed(p.type, given))
        call = f'self._call({", ".join(passed)})'
        if answers:
            made.append('result = ' * bool(member.result) + call)
        if member.result:
            answers.insert(0, (member.result, 'result' if answers else call))
        type_ = ', '.join(self.answered(type_) for type_, _ in answers) or 'None'
        values = ', '.join(self.read(*answer) for answer in answers)
        return [f'def {member.name}({", ".join(taken)}) -> {f"tuple[{type_}]" if len(answers) > 1 else type_}:',
                *remark(member.comment, '    '), *('    ' + line for line in made),
                f'    return {values}' if answers else f'    {call}']

    def interface(self, type_):
        name = class_name(type_.name)
        members = {}
        for member in type_.members:
            members.setdefault(member.name, {})[member.kind] = member
        base = f"Collection['{self.answered(members['Item']['get'].result)}']" if '_NewEnum' in members else 'Object'
        lines = [f'class {name}({base}):', *remark(type_.comment, '    '), '    __slots__ = ()']
        if type_.name in self.made:
            lines += ['', f'    def __new__(cls) -> varnock.{name}:',
                      f"        return _adopt(cls, _create('{self.made[type_.name]}'))"]
        for member, kinds in members.items():
            if member != '_NewEnum':
                described = self.method(kinds['method']) if 'method' in kinds else self.property(member, kinds)
                lines += ['', *('    ' * bool(line) + line for line in described)]
        return [*lines, '', '']

    @staticmethod
    def enumeration(type_):
        return [f'class {type_.name}({"enum.IntFlag" if type_.is_combined else "_Enumeration"}):',
                *remark(type_.comment, '    '), *(f'    {name} = {value}' for name, value in type_.members), '', '',
                *(line for name, _ in type_.members
                  for line in [f'{name} = {type_.name}.{name}', *remark(type_.comments[name])]), '', '']

    def lines(self):
        return [line for kind, types in ((self.interface, self.interfaces), (self.enumeration, self.enumerations))
                for type_ in types for line in kind(type_)]


def main():
    root, source, output, *files = map(Path, sys.argv[1:])
    descriptions, fonts_and_pictures = Descriptions(root), Descriptions(root)
    for file in files:
        descriptions.read(file)
    descriptions.finish()
    fonts_and_pictures.read(root / 'platform/com/stock_objects.interfaces')
    types = descriptions.types | {name: fonts_and_pictures.types[name] for name in sorted(STOCK_OBJECTS)}
    # `import *` must not import modules, which would replace a host's own `datetime`, or its variable `c`. Type
    # checkers don't see this list, because they understand only lists that are written out.
    exported = ['if not TYPE_CHECKING:',
                '    __all__ = [name for name in dir()',
                "               if name[0] != '_' and getattr(globals()[name], '__module__', None) == __name__]"]
    write(output, [source.read_text().rstrip(), '', '', *PythonClasses(types).lines()[:-1], *exported, ''])


main()
