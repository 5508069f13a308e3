"""The tables beside this file, as lists of records."""
import collections
import pathlib

FOLDER = pathlib.Path(__file__).parent


def read(name, columns):
    row = collections.namedtuple(name, columns)
    lines = (FOLDER / f'{name}.tsv').read_text(encoding='utf-8').splitlines()
    return [row(*line.split('\t')) for line in lines[1:]]


enums = read('enums', 'id type name number fixed')
classes = read('classes', 'id name ancestor first_field first_slot known_rows fixed')
fields = read('fields', 'owner number name type default fixed')
slots = read('slots', 'owner number kind name result arguments served_by binding event fixed')
errors = read('errors', 'name meaning cause')

builtins = sorted({slot.served_by for slot in slots if slot.binding == 'engine'})
