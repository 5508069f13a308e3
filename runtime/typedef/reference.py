"""The reference for script writers, docs/reference.md, as the tables tell it."""
import itertools
import re

import constants
import tables

OPENING = '''\
# Reference

The classes, functions, events and enumerations that every script knows; then [run-time errors](#run-time-errors), [formats](#formats), [messages](#messages) and [stock pictures](#stock-pictures). Made by `scripts/reference` from the engine's tables.

A class also has all that its ancestors have. [language.md](language.md) tells how scripts are written; the other documents explain the subjects.
'''

CLOSING = '''
## Run-time errors

The field `number` of a `runtimeerror`, and of `error` in the event `systemerror`. 96 there is an exception of your own that no script has caught.

| number | means | usual cause |
|---|---|---|
{errors}

Errors of databases and of the engine itself are counted from 1 again, and their texts tell no place:

| number | means | usual cause |
|---|---|---|
{fatal_errors}

## Formats

Those of `String(value, format)`, of a Rowboard's `shown` and of a graph's `format`:

```
{formats}
```

The patterns of `Match(text, pattern)`:

```
{patterns}
```

## Messages

An event that is declared with such a name, as in `event typed kxm_enchange`, comes with that message and has these arguments.

```
{messages}
```

## Stock pictures

Fields that take the file of a picture, an icon or a pointer take these names too.

- Pictures: {pictures}
- Icons: {icons}
- Pointers: {pointers}
'''


def public(name):
    """The engine's own fields can't be spelled in a script."""
    return not name.startswith(('__', 'init_', 'spare'))


def declared(variable):
    """A script writes the brackets of an array behind its name."""
    return re.sub(r'\[\] (\w+)', r' \1[]', variable)


def head(slot):
    result = '' if slot.result == 'none' else slot.result + ' '
    return f'{result}{slot.name}({"" if slot.arguments == "-" else declared(slot.arguments)})'


def code(title, lines):
    lines = list(lines)
    return [f'{title}\n', '```', *lines, '```\n'] if lines else []


def scripts_of(owner, kind):
    slots = [slot for slot in tables.slots if slot.owner == owner and slot.kind == kind and public(slot.name)]
    return (head(slot) for slot in sorted(slots, key=lambda slot: slot.name))


def class_section(owner):
    yield f'### {owner.name}\n'
    if owner.ancestor != '-':
        yield f'From [{owner.ancestor}](#{owner.ancestor}).\n'
    fields = [f'`{declared(field.type + " " + field.name)}`' for field in tables.fields
              if field.owner == owner.name and public(field.name)]
    if fields:
        yield f'Fields: {", ".join(fields)}.\n'
    yield from code('Functions:', scripts_of(owner.name, 'function'))
    yield from code('Events:', scripts_of(owner.name, 'event'))


# --- What stands in the engine's sources ---


def source(path):
    return (constants.ROOT / path).read_text(encoding='utf-8')


def opening_comment(header):
    """How a header explains itself."""
    lines = source(header).split('\n#pragma once')[0].splitlines()
    return '\n'.join(line.removeprefix('//').removeprefix(' ') for line in lines)


def errors_from(first):
    """The rows of one kind of errors, which scripts count from 1."""
    numbers = {name: int(number) for name, number in constants.messages(run_time_errors=True)}
    kinds = numbers['division_by_zero'], numbers['no_application']
    for row in tables.errors:
        base = max(kind for kind in kinds if kind <= numbers[row.name])
        if base == numbers[first]:
            yield f'| {numbers[row.name] - base + 1} | {row.meaning} | {row.cause.removeprefix("-")} |'


def script_type(code):
    """The engine names most types as scripts do, but for what stands before and behind."""
    others = {'OB_HANDLE': 'longptr', 'OB_INT': 'integer', 'OB_UINT': 'unsignedinteger', 'OB_ULONG': 'unsignedlong',
              'OB_BOOL': 'boolean', 'OB_CHAR': 'character'}
    return others.get(code) or re.sub(r'^OB_|^classes::|^type_id\(enums::|{}\)$', '', code).lower()


def messages():
    for line in source('runtime/host/events/fnevents.inc').split('\nFN_EVENT(u"')[1:]:
        name, rest = line.split('"', 1)
        arguments = [('ref ' if passing == 'REFERENCE' else '') + f'{script_type(code)} {argument}'
                     for passing, code, argument in re.findall(r'FN_(\w+)\((.+), u"(\w+)"\)', rest)]
        yield f'{name}({", ".join(arguments)})'


def stock(file, table):
    rows = source(f'runtime/host/resources/stock/{file}').split(f' {table}[] = {{\n')[1].split('\n}')[0]
    return ' '.join(f'`{name}`' for name in re.findall(r'^    {u"(\w+!)"', rows, re.M))


def closing():
    return CLOSING.format(
        errors='\n'.join(errors_from('division_by_zero')),
        fatal_errors='\n'.join(errors_from('no_application')),
        formats=opening_comment('platform/shr/values/shr_display.h'),
        patterns=opening_comment('platform/shr/text/shr_pattern.h'),
        messages='\n'.join(messages()),
        pictures=stock('fnstockpictures.cpp', 'UNNUMBERED'),
        icons=stock('fnstock.cpp', 'ICONS'),
        pointers=stock('fnstock.cpp', 'CURSORS'))


def text():
    classes = sorted((owner for owner in tables.classes if owner.name != 'systemfunctions'), key=lambda c: c.name)
    lines = [OPENING, '## Global functions\n', '```', *scripts_of('systemfunctions', 'function'), '```\n', '## Classes\n']
    for owner in classes:
        lines += class_section(owner)
    lines.append('## Enumerations\n')
    by_type = itertools.groupby(sorted(tables.enums, key=lambda value: value.type), key=lambda value: value.type)
    lines += (f'- **{name}**: {" ".join(f"`{value.name}!`" for value in values)}' for name, values in by_type)
    return '\n'.join(lines) + '\n' + closing()
