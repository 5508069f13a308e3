#!/usr/bin/env python3
"""What the build derives from slots.tsv about built-in functions.

generate.py lists FOLDER      writes the lists that kxbuiltins.h and its kin include
generate.py missing OBJECT... prints the functions that none of the engine's object files defines
"""
import pathlib
import subprocess
import sys

import tables


def write(path, lines):
    text = '// Generated from runtime/typedef/slots.tsv.\n' + ''.join(line + '\n' for line in lines)
    if not path.exists() or path.read_text() != text:  # what includes it isn't compiled again for nothing
        path.write_text(text)


def binding_rows():
    stand_ins = {'body': 'body_without_machine_code', 'rowboard': 'rowboard_forwarder'}
    for owner in tables.classes:
        rows = [slot for slot in tables.slots if slot.owner == owner.name and slot.binding != 'none']
        yield f'KX_CLASS({owner.id}, {len(rows)})'
        for slot in rows:
            yield f'KX_SLOT({slot.number}, {stand_ins.get(slot.binding, slot.served_by)})'


def lists(folder):
    folder = pathlib.Path(folder)
    folder.mkdir(parents=True, exist_ok=True)
    write(folder / 'kxbuiltins.inc', (f'KX_BUILTIN({name})' for name in tables.builtins))
    write(folder / 'kxbindings.inc', binding_rows())


def missing(*objects):
    symbols = subprocess.run(['nm', '--defined-only', *objects], capture_output=True, text=True, check=True)
    defined = {line.split()[2] for line in symbols.stdout.splitlines() if ' T ' in line}
    names = [name for name in tables.builtins if name not in defined]
    print(*names, f'{len(names)} of {len(tables.builtins)} built-in functions are missing', sep='\n')


if __name__ == '__main__':
    {'lists': lists, 'missing': missing}[sys.argv[1]](*sys.argv[2:])
