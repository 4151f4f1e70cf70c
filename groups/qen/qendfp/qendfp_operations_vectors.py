#!/usr/bin/env python3
"""Writes what the decimal operations must give, by Python's own decimal arithmetic.

A line holds the operation, the rounding direction, the status flags, the result and the operands. Decimal numbers are
encoded words, those of 128 bits in two halves, the high one first. The numbers aim at what is hard: ties, both ends of
the exponent range, sums that cancel, digits just inside and outside of the precision.
"""

import decimal
import itertools
import random
from decimal import Decimal

ROUNDINGS = [decimal.ROUND_HALF_EVEN, decimal.ROUND_FLOOR, decimal.ROUND_CEILING, decimal.ROUND_DOWN,
             decimal.ROUND_HALF_UP]
FLAGS = {decimal.InvalidOperation: 0x01, decimal.Overflow: 0x08, decimal.Underflow: 0x10, decimal.Inexact: 0x20}
SPECIALS = {'F': 0x78, 'n': 0x7c, 'N': 0x7e}  # infinity, quiet and signaling NaN: the first byte of their words
CLASSES = ['sNaN', 'NaN', '-Infinity', '-Normal', '-Subnormal', '-Zero', '+Zero', '+Subnormal', '+Normal', '+Infinity']


class Format:
    def __init__(self, width, precision, bias, exponent_bits):
        self.width, self.precision, self.bias, self.exponent_bits = width, precision, bias, exponent_bits
        self.lowest, self.highest = -bias, 3 * 2**(exponent_bits - 2) - 1 - bias

    def context(self, rounding=decimal.ROUND_HALF_EVEN):
        return decimal.Context(prec=self.precision, rounding=rounding, Emin=self.lowest + self.precision - 1,
                               Emax=self.highest + self.precision - 1, clamp=1, traps=[])

    def encode(self, value):
        sign, digits, exponent = value.as_tuple()
        coefficient = int(''.join(map(str, digits)) or 0)
        if exponent in SPECIALS:
            word = SPECIALS[exponent] << (self.width - 8) | coefficient
        else:
            coefficient_bits = self.width - 1 - self.exponent_bits
            if coefficient < 2**coefficient_bits:
                word = (exponent + self.bias) << coefficient_bits | coefficient
            else:
                word = 3 << (self.width - 3) | (exponent + self.bias) << (coefficient_bits - 2) \
                    | coefficient - 2**coefficient_bits
        word |= sign << (self.width - 1)
        return f'{word >> 64} {word % 2**64}' if self.width == 128 else str(word)

    def any(self):
        """A number or, sometimes, a NaN."""
        if random.random() < 0.9:
            return self.number()
        return Decimal(random.choice(['', '-']) + random.choice(['NaN', 'sNaN']) + random.choice(['', '5', '31']))

    def number(self, near=None):
        """A number of this format; its exponent is near the one given, or anywhere."""
        if random.random() < 0.02:
            return Decimal('Infinity' if random.random() < 0.5 else '-Infinity')
        length = random.choice([1, 2, self.precision - 1, self.precision, random.randint(1, self.precision)])
        coefficient = random.choice([random.randrange(10**length), 10**length - 1, 10**(length - 1), 5 * 10**(length - 1),
                                     10**(length - 1) + 1, random.randrange(10**length) // 10**(length // 2) * 10**(length // 2)])
        if near is None:
            near = random.choice([self.lowest, self.highest, 0, random.randint(self.lowest, self.highest)])
        exponent = near + random.randint(-self.precision - 3, self.precision + 3)
        exponent = min(max(exponent, self.lowest), self.highest)
        return Decimal((random.randrange(2), tuple(map(int, str(coefficient))), exponent))


DECIMAL32, DECIMAL64, DECIMAL128 = FORMATS = [Format(32, 7, 101, 8), Format(64, 16, 398, 10), Format(128, 34, 6176, 14)]


def exponent_of(value):
    return value.as_tuple().exponent if value.is_finite() else 0


def write(name, form, compute, *operands, directions=range(5)):
    """Computes in the context of the format."""
    direction = random.choice(directions)
    context = form.context(ROUNDINGS[direction])
    result = compute(context)
    flags = sum(bit for signal, bit in FLAGS.items() if context.flags[signal])
    print(name, direction, flags, form.encode(result) if isinstance(result, Decimal) else int(result), *operands)


def write_arithmetic(count):
    for result, x, y in itertools.product([DECIMAL128, DECIMAL64], [DECIMAL64, DECIMAL128], [DECIMAL64, DECIMAL128]):
        if result is x is y is DECIMAL64:
            continue
        formats = '' if result is x is y else f'Decimal{x.width}Decimal{y.width}'
        start = f'decimal{result.width}'
        for _ in range(count):
            a = x.number()
            b = y.number(exponent_of(a))
            operands = x.encode(a), y.encode(b)
            write(f'{start}Add{formats}', result, lambda context: context.add(a, b), *operands)
            write(f'{start}Subtract{formats}', result, lambda context: context.subtract(a, b), *operands)
            near_end = random.choice([result.lowest, result.highest]) - exponent_of(a)
            b = y.number(random.choice([0, near_end]))
            write(f'{start}Multiply{formats}', result, lambda context: context.multiply(a, b), x.encode(a), y.encode(b))

            z = random.choice([DECIMAL64, DECIMAL128])
            all_formats = '' if result is x is y is z else f'Decimal{x.width}Decimal{y.width}Decimal{z.width}'
            c = z.number(exponent_of(a) + exponent_of(b) + random.choice([0, -x.precision, x.precision]))
            write(f'{start}FusedMultiplyAdd{all_formats}', result, lambda context: context.fma(a, b, c), x.encode(a),
                  y.encode(b), z.encode(c))


# Whether a comparison holds for x below, equal to and above y, and where one is a NaN.
QUIET_COMPARISONS = {'Equal': (0, 1, 0, 0), 'NotEqual': (1, 0, 1, 1), 'Ordered': (1, 1, 1, 0), 'Unordered': (0, 0, 0, 1)}
COMPARISONS = {
    'Greater': (0, 0, 1, 0), 'GreaterEqual': (0, 1, 1, 0), 'GreaterUnordered': (0, 0, 1, 1), 'NotGreater': (1, 1, 0, 1),
    'Less': (1, 0, 0, 0), 'LessEqual': (1, 1, 0, 0), 'LessUnordered': (1, 0, 0, 1), 'NotLess': (0, 1, 1, 1),
}
# Operations that Python's contexts have, for one operand and for two.
UNARY = {
    'RoundToIntegralExact': 'to_integral_exact', 'IsSignMinus': 'is_signed', 'IsNormal': 'is_normal',
    'IsSubnormal': 'is_subnormal', 'IsFinite': 'is_finite', 'IsZero': 'is_zero', 'IsInfinite': 'is_infinite',
    'IsNaN': 'is_nan', 'IsSignaling': 'is_snan', 'IsCanonical': 'is_canonical', 'Copy': 'copy_decimal',
    'Negate': 'copy_negate', 'Abs': 'copy_abs',
}
BINARY = {'SameQuantum': 'same_quantum', 'CopySign': 'copy_sign'}
ROUNDINGS_TO_INTEGRAL = ['TiesToEven', 'TowardNegative', 'TowardPositive', 'TowardZero', 'TiesToAway']


def write_comparisons(form, a, b):
    is_ordered = not a.is_nan() and not b.is_nan()
    column = int(a.compare(b)) + 1 if is_ordered else 3
    for kind, comparisons in ('Quiet', QUIET_COMPARISONS | COMPARISONS), ('Signaling', COMPARISONS):
        is_invalid = a.is_snan() or b.is_snan() or (kind == 'Signaling' and not is_ordered)
        for name, holds in comparisons.items():
            print(f'decimal{form.width}Compare{kind}{name}', 0, int(is_invalid), holds[column], form.encode(a),
                  form.encode(b))


def write_for_each_format(count):
    for form, _ in itertools.product(FORMATS, range(count)):
        start = f'decimal{form.width}'
        a, fraction = form.any(), form.number(-form.precision // 2)
        b = random.choice([form.number(exponent_of(a)), form.any(), a])
        for name, method in UNARY.items():
            x = random.choice([a, fraction])
            write(start + name, form, lambda context: getattr(context, method)(x), form.encode(x))
        for name, method in BINARY.items():
            write(start + name, form, lambda context: getattr(context, method)(a, b), form.encode(a), form.encode(b))
        write(f'{start}Class', form, lambda context: CLASSES.index(context.number_class(a)), form.encode(a))
        for name, method in {'TotalOrder': 'compare_total', 'TotalOrderMag': 'compare_total_mag'}.items():
            write(start + name, form, lambda context: getattr(context, method)(a, b) <= 0, form.encode(a), form.encode(b))
        write_comparisons(form, a, b)
        for direction, name in enumerate(ROUNDINGS_TO_INTEGRAL):
            write(f'{start}RoundToIntegral{name}', form, lambda context: context.to_integral_value(fraction),
                  form.encode(fraction), directions=[direction])

        scale = random.randint(-form.precision, form.precision) + random.choice(
            [0, form.lowest - exponent_of(a), form.highest - exponent_of(a)])
        write(f'{start}ScaleB', form, lambda context: context.scaleb(a, scale), form.encode(a), scale)

        digits = ''.join(random.choice('000123456789') for _ in range(random.choice([3, form.precision + 2, 60])))
        digits = random.choice([digits, digits.ljust(70, '0'), '9' * form.precision + digits[:5], digits + '5'])
        point = random.randrange(len(digits))
        exponent = random.choice([0, form.lowest, form.highest]) + random.randint(-40, 40)
        text = f"{random.choice(['', '-', '+'])}{digits[:point]}.{digits[point:]}{random.choice('eE')}{exponent}"
        write(f'{start}FromString', form, lambda context: context.create_decimal(text), text)


def write_conversions(count):
    for source, result in [(DECIMAL32, DECIMAL64), (DECIMAL64, DECIMAL32), (DECIMAL64, DECIMAL128),
                           (DECIMAL128, DECIMAL64)]:
        for _ in range(count):
            a = source.number(random.choice([0, result.lowest, result.highest]))
            write(f'decimal{source.width}ToDecimal{result.width}', result, lambda context: context.create_decimal(a),
                  source.encode(a))
    for form, bits, signed, _ in itertools.product(FORMATS, [32, 64], [True, False], range(count)):
        limits = (-2**(bits - 1), 2**(bits - 1) - 1) if signed else (0, 2**bits - 1)
        integer = random.choice([*limits, random.randint(*limits), random.randint(*limits) // 10**6 * 10**6 + 5 * 10**5])
        integer = min(max(integer, limits[0]), limits[1])
        write(f"decimal{form.width}From{'Int' if signed else 'Uint'}{bits}", form,
              lambda context: context.create_decimal(integer), integer)


random.seed(1)
write_arithmetic(500)
write_for_each_format(300)
write_conversions(200)
