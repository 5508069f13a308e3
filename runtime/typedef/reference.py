"""The reference for script writers, docs/reference.md, as the tables tell it."""
import itertools
import re

import tables

OPENING = '''\
# Reference

The classes, functions, events and enumerations that every script knows. Made from the tables in `runtime/typedef`; after a change there run `scripts/reference`.

A class also has all that its ancestors have. [language.md](language.md) tells how scripts are written; the other documents explain the subjects.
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


def text():
    classes = sorted((owner for owner in tables.classes if owner.name != 'systemfunctions'), key=lambda c: c.name)
    lines = [OPENING, '## Global functions\n', '```', *scripts_of('systemfunctions', 'function'), '```\n', '## Classes\n']
    for owner in classes:
        lines += class_section(owner)
    lines.append('## Enumerations\n')
    by_type = itertools.groupby(sorted(tables.enums, key=lambda value: value.type), key=lambda value: value.type)
    lines += (f'- **{name}**: {" ".join(f"`{value.name}!`" for value in values)}' for name, values in by_type)
    return '\n'.join(lines) + '\n'
