#!/usr/bin/env python3
"""Prints known_numbers.inc: what Python's decimal module makes of generated numbers at every scale from 0 to 38.

A row has six columns:

    source   text, packed, numeric, double or float
    input    the text; HEX/PRECISION/SCALE; SIGNED_MAGNITUDE/SCALE; the bits of a double or a float
    scale
    fixed    the input times 10^scale as an integer: cut, but a double or a float is rounded to 34 digits, then half up
    decimal  the input as a decimal128, COEFFICIENTeEXPONENT
    numeric  the coefficient of that decimal when it is rounded to the scale, ties to even

"-" stands for a number that doesn't fit.
"""
import random
import struct
from decimal import ROUND_DOWN, ROUND_HALF_EVEN, ROUND_HALF_UP, Context, Decimal, InvalidOperation, setcontext

setcontext(Context(prec=2000))
DECIMAL128 = Context(prec=34, rounding=ROUND_HALF_EVEN)
dice = random.Random(1)


def digits(count):
    """Random digits, often with a run of nines or zeros, or a 5, at the end."""
    tail = dice.choice(["", "", "5", "9" * count, "0" * dice.randint(1, 8)])
    return ("".join(dice.choices("0123456789", k=count)) + tail)[-count:] if count else ""


def size():
    """How many digits the scaled number is to have: mostly about where one of the three widths ends."""
    return dice.choice([dice.randint(-2, 38), dice.randint(1, 18), 19, 29, 38, 39])


def fixed(value, scale, rounding=ROUND_DOWN, limit=10**38):
    unscaled = int(value.scaleb(scale).quantize(1, rounding))
    return unscaled if abs(unscaled) < limit else "-"


def quantized(value, exponent):
    try:
        return DECIMAL128.quantize(value, Decimal(1).scaleb(exponent))
    except InvalidOperation:
        return None


def exactly(value):
    return DECIMAL128.plus(value).copy_sign(value) if DECIMAL128.plus(value) == value else None


def text(scale):
    whole, fraction = digits(dice.randint(1, 42)), digits(dice.randint(0, 42))
    written = f"{dice.choice(['', '-', '+'])}{whole}.{fraction}"
    written += f"E{size() - scale - len(whole)}"
    if dice.random() < 0.4:
        written = f"{Decimal(written):f}"
    value = Decimal(written)
    return written, fixed(value, scale), Context(prec=34, rounding=ROUND_DOWN).plus(value) if value else Decimal(0)


def packed(scale):
    precision = dice.randint(1, 44)
    places = min(max(precision + scale - size(), 0), precision)
    written, sign = digits(precision), dice.choice("abcdef")
    value = Decimal(f"{'-' if sign in 'bd' else ''}{written}E-{places}")
    pad = dice.choice("0f") if precision % 2 == 0 else ""
    return f"{pad}{written}{sign}/{precision}/{places}", fixed(value, scale), exactly(value)


def numeric(scale):
    magnitude, sign = int(digits(dice.randint(1, 38))) or 1, dice.choice(["", "-"])
    places = len(str(magnitude)) + scale - size()
    value = Decimal(f"{sign}{magnitude}E{-places}")
    decimal = exactly(value.normalize()) if magnitude < 2**113 else None
    return f"{sign}{magnitude}/{places}", fixed(value, scale, limit=2**127), decimal


def binary(scale, form):
    bits = struct.pack(form, float(f"{dice.choice(['', '-'])}0.{digits(dice.randint(1, 17))}1E{min(size() - scale, 38)}"))
    value = DECIMAL128.plus(Decimal(struct.unpack(form, bits)[0]))
    decimal = quantized(value, value.adjusted() - 16 if form == ">d" else -7)
    return bits.hex(), fixed(value, scale, ROUND_HALF_UP), decimal


def coefficient(value):
    return "-" * value.is_signed() + "".join(map(str, value.as_tuple().digits))


SOURCES = {
    "text": text,
    "packed": packed,
    "numeric": numeric,
    "double": lambda scale: binary(scale, ">d"),
    "float": lambda scale: binary(scale, ">f"),
}

print('// Written by known_numbers.py, which explains the columns.\nR"(')
for scale in range(39):
    for source, make in SOURCES.items():
        for _ in range(1 if source == "float" else 3):
            written, unscaled, decimal = make(scale)
            rounded = None if decimal is None else quantized(decimal, -scale)
            print(source, written, scale, unscaled,
                  "-" if decimal is None else f"{coefficient(decimal)}e{decimal.as_tuple().exponent}",
                  "-" if rounded is None else coefficient(rounded))
print(')"')
