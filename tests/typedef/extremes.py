#!/usr/bin/env python3
"""Writes tables of script cases that call every function and use every field of the system types with null, empty,
lowest and highest values, each on a fresh object. Each may give a result or an error, and nothing worse.

extremes.py TABLES FOLDER    the folder of the type library's tables, and the one for null.cases and the others
"""
import itertools
import pathlib
import sys

sys.path.insert(0, sys.argv[1])
sys.dont_write_bytecode = True
import tables  # noqa: E402

USES_IN_A_CASE = 50
ROUNDS = ('null', 'empty', 'lowest', 'highest')

# They end the run, or take as much time or memory as they are told.
UNCALLED = {'restart', 'signalerror', 'debugbreak', 'sleep', 'fill', 'filla', 'fillw', 'space'}

EXTREMES = {
    'boolean': ('false', 'true'),
    'byte': ('0', '255'),
    'integer': ('-32768', '32767'),
    'unsignedinteger': ('0', '65535'),
    'long': ('-2147483647 - 1', '2147483647'),
    'unsignedlong': ('0', '4294967295'),
    'longptr': ('-1', '2147483647'),
    'longlong': ('-9223372036854775807 - 1', '9223372036854775807'),
    'real': ('-3e38', '3e38'),
    'double': ('-1e308', '1e308'),
    'decimal': ('-9999999999999999999999999999', '9999999999999999999999999999'),
    'character': ('"~001"', '"漢"'),
    'string': ('"%s~"*?[(~t/../~n"', 'Fill("漢", 2000)'),
    'blob': ('Blob("x")', 'Blob(Fill("y", 2000))'),
    'date': ('1000-01-01', '3000-12-31'),
    'time': ('00:00:00', '23:59:59.999999'),
    'datetime': ('DateTime(1000-01-01, 00:00:00)', 'DateTime(3000-12-31, 23:59:59.999999)'),
    'any': ('-1', '"text"'),
}
for name, values in itertools.groupby(sorted(tables.enums, key=lambda value: value.type), lambda value: value.type):
    numbers = sorted((int(value.number), value.name + '!') for value in values)
    EXTREMES[name] = (numbers[0][1], numbers[-1][1])

ANCESTORS = {owner.name: owner.ancestor for owner in tables.classes}


def is_structure(name):
    while name in ANCESTORS and name != 'structure':
        name = ANCESTORS[name]
    return name == 'structure'


def assignment(variable, type_name, kind):
    """The statement that gives the variable its value for a round; None when it needs none."""
    if type_name.endswith('[]'):
        item = assignment(f'{variable}[1]', type_name[:-2], kind)
        return item if kind in ROUNDS[2:] else None
    if is_structure(type_name):
        return None
    if kind == 'null':
        return f'SetNull({variable})'
    if kind == 'empty':
        return None
    if type_name in EXTREMES:
        return f'{variable} = {EXTREMES[type_name][ROUNDS.index(kind) - 2]}'
    return f'{variable} = create {type_name}'


class Case:
    """A routine whose every use of a value has variables of its own."""

    def __init__(self):
        self.variables = []
        self.lines = []

    def variable(self, type_name):
        name = f'v{len(self.variables)}'
        self.variables.append(f'{type_name.removesuffix("[]")} {name}{"[]" if type_name.endswith("[]") else ""}')
        return name

    def add(self, statements):
        self.lines += ['try', *statements, f'catch (throwable problem_{len(self.lines)})', 'end try']

    def call(self, owner, slot, kind):
        given, statements = [], []
        arguments = [] if slot.arguments == '-' else slot.arguments.split(', ')
        for argument in arguments:
            words = argument.split()
            type_name = words[words[0] in ('ref', 'readonly')]
            type_name = 'string' if type_name == '...' else type_name
            variable = self.variable(type_name)
            given.append(variable)
            statements.append(assignment(variable, type_name, kind))
        function = f'{slot.name}({", ".join(given)})'
        self.add([*filter(None, statements), *self.on_fresh_object(owner, function)])

    def use_field(self, owner, field, kind):
        if not field.default.startswith('-/'):  # a property without a function that sets it
            variable = self.variable(field.type)
            value = assignment(variable, field.type, kind)
            self.add([*filter(None, [value]), *self.on_fresh_object(owner, f'{field.name} = {variable}')])
        self.add(self.on_fresh_object(owner, field.name, f'{self.variable(field.type)} = '))

    def on_fresh_object(self, owner, what, before=''):
        if owner == 'systemfunctions':
            return [what]
        target = self.variable(owner)
        made = [] if is_structure(owner) else [f'{target} = create {owner}']
        return [*made, f'{before}{target}.{what}']

    def text(self, name):
        windows = (name for type_name, name in map(str.split, self.variables)
                   if type_name == 'window' and not name.endswith('[]'))
        closed = (f'if IsValid({window}) then Close({window})' for window in windows)
        return '\n'.join([f'== {name}', *self.variables, *self.lines, *closed, 'return true', '=> true', ''])


def cases(kind):
    for owner in tables.classes:
        uses = [lambda case, slot=slot: case.call(owner.name, slot, kind) for slot in tables.slots
                if slot.owner == owner.name and slot.kind == 'function' and slot.name not in UNCALLED]
        uses += [lambda case, field=field: case.use_field(owner.name, field, kind) for field in tables.fields
                 if field.owner == owner.name and not field.name.startswith(('__', 'init_'))]
        for first in range(0, len(uses), USES_IN_A_CASE):
            case = Case()
            for use in uses[first:first + USES_IN_A_CASE]:
                use(case)
            yield case.text(f'{owner.name} from {first}')


folder = pathlib.Path(sys.argv[2])
folder.mkdir(exist_ok=True)
for kind in ROUNDS:
    (folder / f'{kind}.cases').write_text('\n'.join(cases(kind)), encoding='utf-8')
