"""What can be set from outside an application, docs/settings.md, as the table of names tells it."""
import re

import constants

PAGE = '''\
# Settings

What outside an application changes how the engine works. Made by `scripts/reference` from `include/kx_settings.inc`.

## Variables of the environment

{variables}

## On the command line

After `/` or `-`, as in `./app /DEBUG=27/KXDEBUG`. The application gets them too.

{switches}

## In kx.ini

The first file of that name in the working folder, the folder of the application or one of `PATH`. Its lines are `[section]` and `key=value`.

{keys}

## In the settings store

Scripts reach it with `RegistrySet` and `RegistryGet`. An application's own keys begin with a root, as `HKEY_CURRENT_USER\\Software\\Library`; without one these give -1. It also holds what applications and the engine keep themselves: the layouts of docked sheets, the settings of `twsync` objects, and the classes of components.

An administrator can write the file too: it is UTF-8, and a `%` in a value is written `%25`. While it has a line of another form, nothing can be read from it or stored in it.

    [Printing]
    Folder=text:/srv/slips
    [Mail\\Default]
    Server=text:smtps://mail.example

{stored}
'''


def rows(kind):
    """Each with its names and its meaning."""
    for row in re.findall(rf'^{kind}\(\w+, (.+)\)$', (constants.ROOT / 'include/kx_settings.inc').read_text(encoding='utf-8'), re.M):
        *names, meaning = re.findall(r'"((?:[^"\\]|\\.)*)"', row)
        yield [name.replace('\\\\', '\\') for name in names], meaning


def table(heads, kind):
    lines = [f'| {" | ".join(heads)} | does |', '|---' * (len(heads) + 1) + '|']
    lines += (f'| {" | ".join(f"`{name}`" for name in names)} | {meaning} |' for names, meaning in rows(kind))
    return '\n'.join(lines)


def text():
    return PAGE.format(variables=table(['variable'], 'KX_VARIABLE'), switches=table(['switch'], 'KX_SWITCH'),
                       keys=table(['section', 'key'], 'KX_INI_KEY'), stored=table(['key', 'value'], 'KX_STORED'))
