#!/usr/bin/env python3
"""Prints known_values.inc: what Python's decimal and datetime modules make of generated column values.

A row has the type code, the column's scale, the wire bytes, a precision and a scale to ask for, and then answers in the
notation of OutputFixture.hpp, with "|" between them all. The hosts are

    for a number   ASCII, INT8, DOUBLE, NUMERIC, DECIMAL, and DECFLOAT(INTEL) of 8 bytes
    for a date     ASCII and TIMESTAMP

"overflow" stands for any overflow, and "?" for a host whose rule is not decimal arithmetic.
"""
import random
import struct
from datetime import datetime, timedelta
from decimal import ROUND_DOWN, ROUND_HALF_EVEN, Context, Decimal, setcontext

setcontext(Context(prec=200))
dice = random.Random(1)


def cut(is_cut):
    return " cut" if is_cut else ""


def number(most_digits):
    count = dice.randint(1, most_digits)
    tail = dice.choice(["", "", "5", "9" * count, "0" * dice.randint(1, 8)])
    return max(1, int(("".join(dice.choices("0123456789", k=count)) + tail)[-count:])) * dice.choice([1, -1])


def as_text(text):
    return f"{text}~ {len(text)}"


def as_integer(value, is_cut):
    return f"{int(value)}{cut(is_cut)}" if -(2**63) <= int(value) < 2**63 else "overflow"


def as_numeric(value, precision, scale, rounding, limit, reports):
    scaled = value.scaleb(scale).to_integral_value(rounding)
    if abs(scaled) >= limit:
        return "overflow"
    return f"{'-' if value < 0 else ''}{abs(int(scaled))} p{precision} s{scale}{cut(reports and scaled != value.scaleb(scale))}"


def as_packed(value, precision, scale, reports=True):
    scaled = abs(int(value.scaleb(scale)))
    if scaled >= 10**precision:
        return "overflow"
    size = (precision + 2) // 2
    nibbles = f"{scaled}{'D' if value < 0 else 'C'}".zfill(2 * size)
    return f"{bytes.fromhex(nibbles).hex(' ').upper()} {size}{cut(reports and scaled != abs(value.scaleb(scale)))}"


def as_decimal64(value):
    sign, digits, exponent = Context(prec=16, rounding=ROUND_HALF_EVEN).create_decimal(value).as_tuple()
    coefficient, field = int("".join(map(str, digits))), exponent + 398
    bits = field << 53 | coefficient if coefficient < 2**53 else 3 << 61 | field << 51 | coefficient % 2**51
    return f"{sign << 63 | bits:016X}"


def fixed(code, size, digits, precision, scale):
    unscaled, column = number(digits), dice.randint(0, digits)
    value = Decimal(unscaled).scaleb(-column)
    return (code, column, b"\1" + unscaled.to_bytes(size, "little", signed=True), as_text(f"{value:f}"),
            as_integer(value, value != int(value)), float(unscaled) / float(10**column) if size == 8 else float(value),
            as_numeric(value, digits, scale, ROUND_DOWN, 2**127, False), as_packed(value, precision, scale),
            as_decimal64(value.normalize()) if digits < 34 else "?")


def decimal(precision, scale):
    coefficient, exponent = number(34), dice.randint(-34, 4)
    column = max(-exponent, 0) + dice.choice([0, 0, 3])
    value = Decimal(coefficient).scaleb(exponent)
    bits = (coefficient < 0) << 127 | (exponent + 6176) << 113 | abs(coefficient)
    return (5, column, bits.to_bytes(16, "little"), as_text(f"{value:.{column}f}"), as_integer(value, exponent < 0),
            float(value), as_numeric(value, precision, scale, ROUND_HALF_EVEN, 10**34, True),
            as_packed(value, precision, scale), as_decimal64(value))


def double(precision, scale):
    value = Decimal(number(13)).scaleb(-dice.randint(0, 6))
    return (7, 0, struct.pack("<d", float(value)), "?", as_integer(value, False), float(value), "?",
            as_packed(value, precision, scale, reports=False), "?")


def text(precision, scale):
    value = Decimal(number(34)).scaleb(dice.randint(-34, 4))
    written = format(value, dice.choice("feE"))
    return (11, 0, bytes([len(written)]) + written.encode(), as_text(written), "?", float(value), "?",
            as_packed(value, precision, scale), "?")


def dates():
    first = datetime(1582, 10, 15)
    days = dice.choice([dice.randint(0, (datetime.max - first).days), dice.randint(140000, 165000)])
    moment = first + timedelta(days, dice.randrange(86400))
    second = moment.hour * 3600 + moment.minute * 60 + moment.second
    seconds, ticks = (moment.toordinal() + 1) * 86400 + second, dice.randrange(10**7)
    day, time = f"{moment.year}-{moment.month}-{moment.day}", f"{moment.hour}:{moment.minute}:{moment.second}"
    yield 61, struct.pack("<q", seconds * 10**7 + ticks + 1), f"{moment}.{ticks:07}00", f"{day} {time}.{ticks * 100}"
    yield 62, struct.pack("<q", seconds + 1), str(moment), f"{day} {time}.0"
    yield 63, struct.pack("<i", moment.toordinal() + 2), str(moment.date()), f"{day} 0:0:0.0"
    yield 64, struct.pack("<i", second + 1), str(moment.time()), f"0-0-0 {time}.0"


print('// Written by known_values.py, which explains the columns.\nR"(')
for _ in range(40):
    for make in (lambda *shape: fixed(81, 8, 18, *shape), lambda *shape: fixed(82, 12, 28, *shape),
                 lambda *shape: fixed(76, 16, 38, *shape), decimal, double, text):
        precision = dice.randint(8, 38)
        scale = dice.randint(0, precision // 2)
        code, column, wire, *answers = make(precision, scale)
        print(code, column, wire.hex(), precision, scale, *answers, sep="|")
for _ in range(25):
    for code, wire, written, fields in dates():
        print(code, 0, wire.hex(), 0, 0, as_text(written), fields, sep="|")
print(')"')
