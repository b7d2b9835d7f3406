/*
 * Reads a chord's style, such as "strum↑:1/8", into a type, a direction and a rate, and writes it
 * back in brackets. Reading doesn't reject anything: an unknown name becomes "block", and a
 * missing or unreadable rate becomes undefined.
 */
import { decimalText } from "./decimalText.ts";

export const VALID_CHORD_STYLES = [
  "block",
  "roll",
  "strum",
  "arp",
  "bounce",
  "pulse",
  "flutter",
  "push",
  "spray",
  "swell",
] as const;

type ChordStyleType = (typeof VALID_CHORD_STYLES)[number];
type ChordStyleDirection = "up" | "down" | "alternate";

/** How a chord is played. */
export interface ChordStyle {
  readonly type: ChordStyleType;
  readonly direction?: ChordStyleDirection | undefined;
  readonly rate?: number | undefined;
}

/**
 * The name is matched lazily so that an arrow before the colon lands in its own group; a greedy
 * name would swallow it. The colon is required, the rate behind it isn't.
 */
export const CHORD_STYLE_REGEX = /\[([^:]+?)([↑↓↕])?:([\d/.]+)?\]/;

// Anchored, so that a text full of brackets isn't searched from each of them.
const WHOLE_CHORD_STYLE = new RegExp(`^${CHORD_STYLE_REGEX.source}$`);

const DIRECTION_OF_ARROW: Readonly<Record<string, ChordStyleDirection>> = { "↑": "up", "↓": "down", "↕": "alternate" };
const ARROW_OF_DIRECTION = { up: "↑", down: "↓", alternate: "↕" };

// What people and models write for a style, by its first letters; the first that fits counts.
const STYLE_OF_BEGINNING: readonly (readonly [string, ChordStyleType])[] = [
  ["arp", "arp"],
  ["stru", "strum"],
  ["bo", "bounce"],
  ["pus", "push"],
  ["pu", "pulse"],
  ["ro", "roll"],
  ["fl", "flutter"],
  ["sp", "spray"],
  ["sw", "swell"],
];

/**
 * Found by exact equality, which works because these fractions are exact in binary. Other rates
 * are written as decimals.
 */
const NAMED_RATES = new Map([
  [0.25, "1/4"],
  [0.125, "1/8"],
  [0.0625, "1/16"],
  [0.5, "1/2"],
  [1, "1/1"],
]);

/** `parseChordStyle("strum↑:1/8")`: the text between a chord line's brackets. */
export function parseChordStyle(text: string): ChordStyle {
  const match = WHOLE_CHORD_STYLE.exec(`[${text}]`);
  // Without a colon the whole text is taken as the name.
  if (!match) return { type: validateChordStyle(text), direction: undefined, rate: undefined };
  const [, name = "", arrow = "", rate = ""] = match;
  return { type: validateChordStyle(name), direction: DIRECTION_OF_ARROW[arrow], rate: parseRate(rate) };
}

export function validateChordStyle(name: string): ChordStyleType {
  const text = name.trim().toLowerCase();
  const exact = VALID_CHORD_STYLES.find((style) => style === text);
  // An exact name wins over a beginning. After that the order counts: "pushed" meets "pus" before
  // "pu" and gives push, while "pump" gives pulse.
  return exact ?? STYLE_OF_BEGINNING.find(([beginning]) => text.startsWith(beginning))?.[1] ?? "block";
}

function parseRate(text: string): number | undefined {
  const [dividend, divisor] = text.split("/");
  // "1/8" gives 0.125 and "0.5" stays 0.5. An empty text gives NaN and "1/0" gives Infinity, both
  // of which end as undefined.
  const rate = divisor === undefined ? Number.parseFloat(text) : Number(dividend) / Number(divisor);
  return Number.isFinite(rate) ? rate : undefined;
}

export function formatChordStyle({ type, direction, rate }: ChordStyle): string {
  const arrow = direction ? ARROW_OF_DIRECTION[direction] : "";
  return `[${type}${arrow}${rate === undefined ? "" : `:${formatRate(rate)}`}]`;
}

export function formatRate(rate: number): string {
  return NAMED_RATES.get(rate) ?? decimalText(rate);
}
