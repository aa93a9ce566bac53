#!/usr/bin/env python3
"""Adds to python/varnock.py what the *.interfaces files describe: enumerations, the classes that hosts make, and the
members that answer through their arguments.

generate_python.py ROOT SOURCE OUTPUT FILE...
"""
import re
import sys
from pathlib import Path

from generate_interfaces import Descriptions, write


def creatable_class(type_):
    number = ''.join(re.findall(r'0x(\w+)', type_.guid))
    return [f'class {type_.name}(Object):', '    def __init__(self):', f"        super().__init__(_create('{number}'))",
            '', '']


def members_by_reference(types):
    """They are told apart by their names alone, so those of one name must be alike."""
    found = {}
    for type_ in types:
        for member in type_.members if type_.kind == 'dual' else ():
            passing = [p.passing.replace('optional', 'in') for p in member.parameters] + ['result'] * bool(member.result)
            if member.kind != 'method' or not {'out', 'inout'} & {*passing}:
                continue
            if found.setdefault(member.name, passing) != passing:
                sys.exit(f'{type_.file}: another {member.name} passes its arguments differently')
    return ['_BY_REFERENCE = {', *(f"    '{name.lower()}': {tuple(passing)}," for name, passing in found.items()), '}']


def main():
    root, source, output, *files = map(Path, sys.argv[1:])
    descriptions = Descriptions(root)
    for file in files:
        descriptions.read(file)
    descriptions.finish()
    types = descriptions.types.values()
    lines = [source.read_text().rstrip(), '', '']
    for type_ in types:
        if type_.kind == 'class' and type_.is_creatable:
            lines += creatable_class(type_)
    lines += members_by_reference(types)
    for type_ in types:
        if type_.kind == 'enum':
            lines += ['', f'# {type_.name}', *(f'{name} = {value}' for name, value in type_.members)]
    write(output, [*lines, ''])


main()
