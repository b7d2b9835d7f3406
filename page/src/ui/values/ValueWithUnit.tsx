/** "12.5 kHz" as "12.5" and " kHz". */
type SplitValue = (text: string) => readonly [number: string, unit: string];

const KNOWN_UNIT = /^(.*\d)(\s*(?:%|dBFS|dB|kHz|Hz|ms|s|st|ct))$/s;
const ANY_UNIT = /^(.*\d)(\s*[\p{L}%]+)$/su;

/** Splits off the units of the rack only: "6k" and "20R" stay whole. */
export const splitValueUnit: SplitValue = (text) => split(text, KNOWN_UNIT);
/** Splits off whatever letters follow the last digit. */
export const splitTrailingUnit: SplitValue = (text) => split(text, ANY_UNIT);

function split(text: string, pattern: RegExp): readonly [string, string] {
  const [, number = text, unit = ""] = pattern.exec(text) ?? [];
  return [number, unit];
}

/** A value with its unit dimmer, and with the minus sign of all levels: a hyphen is hardly seen before a number. */
export function ValueWithUnit({ text, split = splitValueUnit }: { text: string; split?: SplitValue }) {
  const [number, unit] = split(text.replace(/^-(?=\d)/, "−"));
  return (
    <span className="value">
      {number}
      {unit && <span className="unit">{unit}</span>}
    </span>
  );
}
