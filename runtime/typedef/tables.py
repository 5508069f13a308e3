"""The tables beside this file, as lists of records."""
import collections
import pathlib

FOLDER = pathlib.Path(__file__).parent


def read(name, columns):
    row = collections.namedtuple(name, columns + ' fixed')
    lines = (FOLDER / f'{name}.tsv').read_text(encoding='utf-8').splitlines()
    return [row(*line.split('\t')) for line in lines[1:]]


enums = read('enums', 'id type name number')
classes = read('classes', 'id name ancestor first_field first_slot')
fields = read('fields', 'owner number name type default')
slots = read('slots', 'owner number kind name result arguments served_by binding event')

builtins = sorted({slot.served_by for slot in slots if slot.binding == 'engine'})
