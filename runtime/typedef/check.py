#!/usr/bin/env python3
"""Checks the tables of the system type library against the rules in README.md; prints what breaks them."""
import collections
import hashlib
import re
import sys

from tables import classes, enums, fields, slots

BASIC = set('any blob boolean byte character date datetime decimal double integer long longlong longptr real '
            'string time unsignedinteger unsignedlong'.split())
FONT = ['integer', 'integer', 'charset', 'fontpitch', 'fontfamily', 'string', 'boolean', 'boolean']
NAME = re.compile(r'[a-z_][a-z0-9_]*$')
FIRST_TYPE = 16384
# Compiled libraries call by slot. When a slot that they know moves, they must all be compiled again: only then, or
# when classes.tsv counts more of them, is there a new digest.
KNOWN_SLOTS = 'ed3d8d059a4f9274'
# They also hold fields and enumerated values by their numbers. README.md tells what a new one asks for.
KNOWN_NUMBERS = '69f3d7edf9c2f53c'

ancestor = {c.name: c.ancestor for c in classes}
class_id = {c.name: int(c.id) for c in classes}
type_names = BASIC | set(class_id) | {e.type for e in enums}
own_fields = collections.defaultdict(list)
own_slots = collections.defaultdict(list)
for row in fields:
    own_fields[row.owner].append(row)
for row in slots:
    own_slots[row.owner].append(row)
faults = []


def need(holds, *message):
    if not holds:
        faults.append(' '.join(map(str, message)))


def unique(items):
    items = list(items)
    return len(items) == len(set(items))


def digest_of(lines):
    return hashlib.sha256('\n'.join(lines).encode()).hexdigest()[:16]


def line_of(name):
    """The class and its ancestors."""
    while name in ancestor:
        yield name
        name = ancestor[name]


def is_type(text):
    return text.removesuffix('[]') in type_names


def parameters(slot):
    """The arguments without their names."""
    return tuple(a.rsplit(' ', 1)[0] for a in slot.arguments.split(', ') if a != '-')


def signature(slot):
    return slot.kind == 'event', slot.name, parameters(slot)


def check_types():
    ids = sorted({(int(e.id), e.type) for e in enums} | {(int(c.id), c.name) for c in classes})
    need([i for i, _ in ids] == list(range(FIRST_TYPE, FIRST_TYPE + len(ids))), 'type ids have a gap or overlap')
    need(unique(name for _, name in ids), 'two types share a name')
    need(unique(e.name for e in enums), 'two enumerated values share a name')
    for e in enums:
        need(NAME.match(e.type) and NAME.match(e.name) and -32768 <= int(e.number) <= 32767, 'bad value', *e)
    need([c.name for c in classes if c.ancestor == '-'] == ['korvobject', 'systemfunctions'], 'wrong roots')
    for c in classes:
        need(c.ancestor == '-' or class_id.get(c.ancestor, sys.maxsize) < int(c.id), c.name, 'has a wrong ancestor')
    for name, rows in ('classes', [c.name for c in classes]), ('fields', [f.owner for f in fields]), \
            ('slots', [s.owner for s in slots]):
        need(rows == sorted(rows, key=class_id.__getitem__), name, 'are out of order')


def check_fields(c):
    stored = [f for f in own_fields[c.name] if f.number != '-']
    first = sum(f.number != '-' for a in line_of(c.ancestor) for f in own_fields[a])
    need(int(c.first_field) == first, c.name, 'has a wrong first field')
    need([int(f.number) for f in stored] == list(range(first, first + len(stored))), c.name, 'misnumbers its fields')
    need(unique(f.name for a in line_of(c.name) for f in own_fields[a]), c.name, 'repeats a field name')
    for at, f in enumerate(stored):
        need(not f.name.endswith('textsize') or [x.type for x in stored[at:at + 8]] == FONT,
             c.name, f.name, 'starts no run of eight font fields')
    for f in own_fields[c.name]:
        need(NAME.match(f.name) and is_type(f.type), 'bad field', *f)
        if f.number == '-':
            check_property(f)


def check_property(f):
    names = f.default.split('/')
    need(len(names) in (2, 5), f.owner, f.name, 'has a bad list of functions')
    for role, name in enumerate(names):
        found = [s for s in own_slots[f.owner] if s.name == name and s.kind == 'hidden']
        need(found or name == '-', f.owner, f.name, 'lacks', name)
        for s in found:
            need(role != 0 or parameters(s) == (f.type,), f.owner, name, 'takes another type')
            need(role != 1 or (s.result, s.arguments) == (f.type, '-'), f.owner, name, 'gives another type')
            need(role != 2 or s.result + '[]' == f.type, f.owner, name, 'gives another element type')


def check_slots(c):
    own = own_slots[c.name]
    inherited = {signature(s): int(s.number) for a in line_of(c.ancestor) for s in own_slots[a]}
    first = len(set(inherited.values()))
    new = [int(s.number) for s in own if signature(s) not in inherited]
    need(int(c.first_slot) == first, c.name, 'has a wrong first slot')
    need(new == list(range(first, first + len(new))), c.name, 'misnumbers its slots')
    need(unique(map(signature, own)), c.name, 'repeats a prototype')
    need(unique(s.event for a in line_of(c.name) for s in own_slots[a] if s.event != '-'),
         c.name, 'has one system event in two slots')
    for s in own:
        need(inherited.get(signature(s), int(s.number)) == int(s.number), c.name, s.name, 'overrides another slot')
        check_prototype(s)
        if s.binding == 'body':
            check_body(s)


def check_prototype(s):
    where = s.owner, s.number
    need(s.kind in ('function', 'event', 'hidden') and NAME.match(s.name), *where, 'has a bad kind or name')
    need(s.result == 'none' or is_type(s.result), *where, 'has a bad result')
    need(s.binding in ('none', 'engine', 'rowboard', 'body') and (s.binding == 'none') == (s.served_by == '-'),
         *where, 'has a bad binding')
    need(s.event == '-' or s.kind == 'event' and s.result in ('long', 'integer'), *where, 'is no system event')
    arguments = s.arguments.removesuffix('...').removesuffix(', ').split(', ')
    for argument in set(arguments) - {'-', ''}:
        parts = re.match(r'(?:ref |readonly )?(\S+) [A-Za-z_]\w*$', argument)
        need(parts and is_type(parts[1]), *where, 'has the bad argument', argument)
    need(unique(a.split(' ')[-1] for a in arguments), *where, 'repeats an argument name')


def check_body(s):
    form, *numbers = s.served_by.split()
    if form in ('keep', 'pass', 'get', 'set'):
        number = numbers.pop(0)
        wanted = {'keep': 'longptr', 'get': s.result, 'set': ''.join(parameters(s))}.get(form)
        need(any(f.number == number and wanted in (None, f.type) for a in line_of(s.owner) for f in own_fields[a]),
             s.owner, s.name, 'lacks a fitting field', number)
    bound = {x.number for x in own_slots[s.owner] if x.binding in ('engine', 'rowboard')}
    need(set(numbers) <= bound, s.owner, s.name, 'calls a slot without a function')


def check_known_slots():
    known = []
    for c in classes:
        for s in own_slots[c.name][:int(c.known_rows)]:
            served = next(what for what in (s.served_by, s.event, s.name) if what != '-')
            known.append(f'{c.id} {s.number} {served}')
    digest = digest_of(known)
    need(digest == KNOWN_SLOTS, 'slots that compiled libraries know have moved; their digest is now', digest)


def check_known_numbers():
    held = [f'{class_id[f.owner]} {f.number} {f.name} {f.type}' for f in fields if f.number != '-']
    digest = digest_of(held + [f'{e.id} {e.number} {e.name}' for e in enums])
    need(digest == KNOWN_NUMBERS, 'fields or enumerated values are new or have changed, for which README.md has rules;',
         'their digest is now', digest)


check_types()
for row in classes:
    check_fields(row)
    check_slots(row)
check_known_slots()
check_known_numbers()
sys.exit('\n'.join(faults) or 0)
