/** Three decimals at most, halves upward: as fine as places and lengths are written. */
export function roundToThousandth(value: number): number {
  return Math.round(value * 1000) / 1000 + 0;
}

/** The shortest text that reads back as the same number; never with an exponent, which the notation can't read. */
export function decimalText(value: number): string {
  const text = String(value);
  const [mantissa, exponent] = text.split("e");
  if (mantissa === undefined || exponent === undefined) return text;
  const [whole = "", fraction = ""] = mantissa.split(".");
  const shift = Number(exponent);
  return shift < 0 ? `0.${"0".repeat(-shift - 1)}${whole}${fraction}` : whole + fraction.padEnd(shift, "0");
}
