/** Three decimals at most, halves upward: as fine as places and lengths are written. */
export function roundToThousandth(value: number): number {
  return Math.round(value * 1000) / 1000 + 0;
}

/**
 * So many beats can the end of a note lie behind what was meant, or be too far from the start of another, as places and
 * lengths are rounded: a place to the thousandth of a felt beat, which is one and a half beats long in 6/8.
 */
export const TEXT_ROUNDING_BEATS = 0.002;

/** The shortest text that reads back as the same number; never with an exponent, which the notation can't read. */
export function decimalText(value: number): string {
  const text = String(value);
  const [mantissa, exponent] = text.split("e");
  if (mantissa === undefined || exponent === undefined) return text;
  const [whole = "", fraction = ""] = mantissa.split(".");
  const shift = Number(exponent);
  return shift < 0 ? `0.${"0".repeat(-shift - 1)}${whole}${fraction}` : whole + fraction.padEnd(shift, "0");
}
