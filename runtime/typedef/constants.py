"""The headers of named numbers, made from the tables: each function gives the lines of one."""
import collections
import re

import tables

ROOT = tables.FOLDER.parent.parent
# A name that C++ has taken, or that is its scope's own, gets an underscore behind it.
TAKEN = set('''and auto bool break case catch char class const continue default delete do double else enum errno
    export false float for goto if int linux long namespace new not operator or private protected public register
    return short signed static struct switch template this throw true try union unix unsigned using virtual void
    while xor'''.split())


def identifier(name, scope=None):
    name = name.lstrip('_')
    return name + '_' if name in TAKEN or name == scope else name


def constants(kind, pairs):
    return [f'constexpr {kind} {identifier(name)} = {number};' for name, number in pairs]


def by_class(rows, name_of):
    """Each class is a struct that inherits its ancestor's numbers. Overloads are name, name_2 and so on."""
    owned = collections.defaultdict(list)
    for row in rows:
        owned[row.owner].append(row)
    for owner in tables.classes:
        base = '' if owner.ancestor == '-' else f' : {identifier(owner.ancestor)}'
        yield f'struct {identifier(owner.name)}{base} {{'
        seen = collections.Counter()
        for row in owned[owner.name]:
            name = name_of(row).lstrip('_')
            seen[name] += 1
            name += f'_{seen[name]}' if seen[name] > 1 else ''
            yield f'    static constexpr uint32_t {identifier(name, owner.name)} = {row.number};'
        yield '};'


def messages(run_time_errors):
    text = (ROOT / 'include/kx_messages.inc').read_text(encoding='utf-8')
    for number, name in re.findall(r'^KX_(?:MESSAGE|LABEL)\((\d+), (\w+),', text, re.M):
        if (20500 < int(number) < 21000 or 25000 <= int(number) < 26000) == run_time_errors:
            yield name, number


def errors():
    return constants('uint32_t', messages(run_time_errors=True))


def texts():
    return constants('uint32_t', messages(run_time_errors=False))


def events():
    text = (ROOT / 'runtime/host/events/fnevents.inc').read_text(encoding='utf-8')
    names = re.findall(r'^FN_EVENT\(u"(\w+)"', text, re.M)
    return constants('uint32_t', ((name, number) for number, name in enumerate(names)))


def classes():
    return constants('uint16_t', ((row.name, row.id) for row in tables.classes))


def fields():
    return by_class((row for row in tables.fields if row.number != '-'), lambda row: row.name)


def slots():
    return by_class(tables.slots, lambda row: 'on_' + row.name if row.kind == 'event' else row.name)


def enums():
    types = collections.defaultdict(list)
    for row in tables.enums:
        types[identifier(row.type), row.id].append(f'{identifier(row.name)} = {int(row.number) & 0xFFFF}')
    for (name, type_id), values in types.items():
        yield f'enum class {name} : uint16_t {{ {", ".join(values)} }};'
        yield f'constexpr uint16_t type_id({name}) {{ return {type_id}; }}'


HEADERS = (errors, texts, events, classes, fields, slots, enums)
