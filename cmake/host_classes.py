"""Generates the classes through which C++ hosts call the described interfaces."""
import re
import textwrap

# For each type, the C++ type of an argument, and the expression that the slot receives.
ARGUMENTS = {
    'short': ('short', '{}'),
    'long': ('int', '{}'),
    'double': ('double', '{}'),
    'OLE_COLOR': ('unsigned', '{}'),
    'CY': ('double', 'calling::currency({})'),
    'DATE': ('const host::Value&', '{}.date()'),
    'BSTR': ('std::string_view', 'calling::SentText({})'),
    'VARIANT_BOOL': ('host::Flag', '{}'),
    'VARIANT': ('const host::Value&', '{}.variant()'),
    'IDispatch': ('const host::GivenField&', '{}'),
}
# For each type, the C++ type of a result, the variable that the slot fills, the expression by which the slot receives
# it, and the expression that the host receives.
ANSWERS = {
    'short': ('short', 'short {} = 0', '&{}', '{}'),
    'long': ('int', 'int {} = 0', '&{}', '{}'),
    'double': ('double', 'double {} = 0', '&{}', '{}'),
    'OLE_COLOR': ('unsigned', 'unsigned {} = 0', '&{}', '{}'),
    'CY': ('double', 'CY {}{{}}', '&{}', 'static_cast<double>({}.int64) / 10000'),
    'DATE': ('host::Value', 'DATE {} = 0', '&{}', 'Variant::fromDate({})'),
    'BSTR': ('std::string', 'Bstr {}', '{}.out()', 'toUtf8({}.view())'),
    'VARIANT_BOOL': ('bool', 'VARIANT_BOOL {} = 0', '&{}', '{} != 0'),
    'VARIANT': ('host::Value', 'host::Value {}', '{}.out()', '{}'),
}
# For arguments that the slot changes, their C++ type, and the expression that the slot receives.
CHANGED = {'VARIANT': ('host::Value', '{}.inOut()'), 'long': ('int', '&{}')}
# The C++ types of the arguments of event handlers.
HEARD = {'long': 'int', 'VARIANT': 'host::Value', 'VARIANT_BOOL': 'bool'}


def comment_lines(text, indent=''):
    return textwrap.wrap(text, 110, initial_indent=indent + '// ', subsequent_indent=indent + '// ')


def folded(line):
    """Wraps the line, but only between arguments."""
    whole = re.sub(r'(?<!,) ', '\0', line)
    return [part.replace('\0', ' ') for part in textwrap.wrap(whole, 112, subsequent_indent=' ' * 8)] or ['']


def class_name(interface):
    return 'Object' if interface == 'IDispatch' else interface[1:]


def shown_name(parameter):
    """Returns the parameter's name without the p of a pointer."""
    return re.sub(r'^p+(?=[A-Z])', '', parameter.name)


class HostClasses:
    def __init__(self, types):
        self.interfaces = [type_ for type_ in types.values() if type_.kind == 'dual']
        self.enumerations = {name for name, type_ in types.items() if type_.kind == 'enum'}
        self.coclasses = {type_.interface: type_ for type_ in types.values() if type_.kind == 'class'}
        self.types = types

    def argument(self, type_):
        if type_ in self.enumerations:
            return f'host::{type_}', '{}'
        return ARGUMENTS.get(type_) or (f'const host::Given<host::{class_name(type_)}>&', '{}')

    def answer(self, type_):
        if type_ in self.enumerations:
            return f'host::{type_}', f'host::{type_} {{}}{{{{}}}}', '&{}', '{}'
        made = 'host::' + class_name(type_)
        return ANSWERS.get(type_) or (made, made + ' {}(nullptr)', 'answerOf({})', '{}')

    def parameter(self, parameter, with_default):
        """Returns the declaration of a parameter, which must not be `out`, as hosts see it."""
        changed = parameter.passing == 'inout'
        type_ = CHANGED[parameter.type][0] if changed else self.argument(parameter.type)[0]
        default = ''
        if with_default and parameter.passing == 'optional':
            default = {'VARIANT': ' = omitted', 'BSTR': ' = {}'}.get(parameter.type, f' = {parameter.default}')
        return f'{type_} {shown_name(parameter)}{default}'

    def member(self, owner, member):
        """Returns the declaration, with a struct if the member has several results, and the definition."""
        variables, passed, answers = [], [], []
        if member.result:
            answers.append((member.result, 'result'))
        for parameter in member.parameters:
            name = shown_name(parameter)
            if parameter.passing == 'inout':
                passed.append(CHANGED[parameter.type][1].format(name))
            elif parameter.passing != 'out':
                passed.append(self.argument(parameter.type)[1].format(name))
            if parameter.passing in ('out', 'inout') and not member.kind.startswith('put'):
                answers.append((parameter.type, name))
            if parameter.passing == 'out':
                _, variable, slot_gets, _ = self.answer(parameter.type)
                variables.append(variable.format(name))
                passed.append(slot_gets.format(name))
        if member.result:
            _, variable, slot_gets, _ = self.answer(member.result)
            variables.append(variable.format('result'))
            passed.append(slot_gets.format('result'))
        values = [self.answer(type_)[3].format(name) for type_, name in answers]
        declaration = []
        if not answers:
            type_, answered = owner, '*this'
        elif len(answers) == 1:
            type_, answered = self.answer(answers[0][0])[0], values[0]
        else:
            type_, answered = f'{owner}::{member.name}Answer', '{' + ', '.join(values) + '}'
            fields = ' '.join(f'{self.answer(type_)[0]} {name};' for type_, name in answers)
            declaration.append(f'struct {member.name}Answer {{ {fields} }};')

        def signature(with_defaults):
            taken = [self.parameter(p, with_defaults) for p in member.parameters if p.passing != 'out']
            return f'{member.name}({", ".join(taken)}) const'
        declaration.append(f'{type_.removeprefix(owner + "::")} {signature(True)};')
        slot = f'raw()->{member.method()}({", ".join(passed)})'
        return declaration, [f'inline {type_} {owner}::{signature(False)} {{',
                             *(f'    {variable};' for variable in variables),
                             f'    throwIfFailed({slot});', f'    return {answered};', '}']

    def collection(self, owner, members):
        """Returns the members for loops through a collection, and for access to one element."""
        by_place = next(member for member in members if member.name == 'Item')
        element = self.answer(by_place.result)[0]
        declared = [f'host::Elements<{element}> begin() const;',
                    'calling::EndOfElements end() const { return {}; }',
                    'std::size_t size() const { return static_cast<std::size_t>(Count()); }']
        # Reads pages one at a time, because each page is laid out when a loop reaches it.
        takes_all = 'false' if element == 'host::Page' else 'true'
        defined = [f'inline host::Elements<{element}> {owner}::begin() const {{',
                   '    CountedPtr<IUnknown> elements;',
                   '    throwIfFailed(raw()->get__NewEnum(elements.out()));',
                   f'    return host::Elements<{element}>(elements.get(), {takes_all});', '}']
        by_name = [member for member in members if member.name == 'GetItemByName']
        for name, member in [('operator[]', by_place), *((n, m) for m in by_name for n in ('Item', 'operator[]'))]:
            signature = f'{name}({self.parameter(member.parameters[0], False)}) const'
            declared.append(f'{element} {signature};')
            defined += [f'inline {element} {owner}::{signature} {{',
                        f'    return {member.name}({shown_name(member.parameters[0])});', '}']
        return declared, defined

    @staticmethod
    def event(events, member):
        heard = [(HEARD.get(p.type, f'host::{class_name(p.type)}') + '&' * (p.passing == 'inout'), shown_name(p)) for p in member.parameters]
        types = ', '.join(type_ for type_, _ in heard)
        takes = ', '.join(f'{type_} {name}'.replace('host::', '') for type_, name in heard)
        return [*comment_lines(f'{member.comment} The handler takes ({takes}).'.strip()),
                f'template <calling::Hears<{types}> Handler>',
                f'[[nodiscard]] host::Listening {member.name}(Handler handler) const {{',
                f'    return calling::listen<{types}>(*this, {events}::iid, {events}::{member.name}, std::move(handler));',
                '}']

    def one_class(self, type_):
        owner = class_name(type_.name)
        coclass = self.coclasses.get(type_.name)
        body = [f'using Interface = {type_.name};', '']
        definitions = []
        if coclass and coclass.is_creatable:
            body.append(f'{owner}();')
            definitions += [f'inline {owner}::{owner}() : Object(nullptr) {{',
                            f'    *answerOf(*this) = createObject<{type_.name}>(CLSID_{coclass.name}).detach();', '}']
        body += [f'{owner}(std::nullptr_t) noexcept : Object(nullptr) {{}}', '']
        explained = ''
        for member in type_.members:
            if member.name == '_NewEnum':
                continue
            if member.comment and explained != member.name:
                body += comment_lines(member.comment)
            explained = member.name
            declaration, definition = self.member(owner, member)
            body += declaration
            definitions += definition
        if any(member.name == '_NewEnum' for member in type_.members):
            declaration, definition = self.collection(owner, type_.members)
            body += ['', *declaration]
            definitions += definition
        if coclass and coclass.events:
            for member in self.types[coclass.events].members:
                body += ['', *self.event(coclass.events, member)]
        return [*comment_lines(type_.comment), f'class {owner} : public Object {{', 'public:',
                *('    ' + part if part else '' for line in body for part in folded(line)), '',
                'private:', f'    {type_.name}* raw() const {{ return static_cast<{type_.name}*>(existing()); }}', '};',
                ''], definitions

    def headers(self, interface_headers):
        """Returns the lines of host_classes.h, which people read, and of host_members.h."""
        declared, defined = [], []
        for type_ in self.interfaces:
            declaration, definition = self.one_class(type_)
            declared += declaration
            defined += definition
        return ['// The classes for C++ hosts, generated from the *.interfaces files.', '#pragma once', '',
                *(f'#include "{header}"' for header in interface_headers),
                '#include "platform/com/stock_objects_interfaces.h"', '#include "platform/hosts/arguments.h"',
                '#include "platform/hosts/elements.h"', '#include "platform/hosts/listening.h"', '',
                'namespace varnock::host {', '',
                *(f'class {class_name(type_.name)};' for type_ in self.interfaces), '',
                *declared, '}  // namespace varnock::host', '', '#include "automation/host_members.h"', ''], [
            '// The definitions of the members in host_classes.h.', '#pragma once', '',
            '#include "automation/host_classes.h"', '#include "automation/server/create_object.h"',
            '#include "platform/text/code_page.h"', '',
            'namespace varnock::host {', '', *defined, '', '}  // namespace varnock::host', '']
