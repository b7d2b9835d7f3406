/** 0 to 255, and the alpha from 0 to 1. */
export interface Rgba {
  readonly r: number;
  readonly g: number;
  readonly b: number;
  readonly a: number;
}

/**
 * Three, four, six or eight digits; five or seven don't match.
 */
const HEX = /^#([\da-f]{3,4}|[\da-f]{6}|[\da-f]{8})$/i;
/**
 * The first group is set only for `rgb(` and `rgba(`. That tells the scales apart: channels up to
 * 255 there, up to 1 in `color(srgb ...)`.
 */
const FUNCTION = /^(?:(rgba?)\(|color\(\s*srgb\s)(.*)\)$/is;

/** What a sheet may say, and what a browser answers when it is asked for a computed colour. */
export function parseColorText(text: string): Rgba | null {
  const trimmed = text.trim();
  const digits = HEX.exec(trimmed)?.[1];
  if (digits) return parseHex(digits);
  const found = FUNCTION.exec(trimmed);
  return found ? parseChannels(found[2]!, found[1] ? 255 : 1) : null;
}

/**
 * Channels have to be whole numbers, as the parser makes them: `toString(16)` would write out a
 * fraction.
 */
export function formatColor(color: Rgba): string {
  const { r, g, b, a } = color;
  if (a < 1) return rgbaText(color);
  return `#${[r, g, b].map((channel) => channel.toString(16).padStart(2, "0")).join("")}`;
}

/**
 * The factor multiplies the alpha that is there: 0.4 by 0.5 gives 0.2. Text that can't be parsed
 * comes back unchanged.
 */
export function withAlpha(text: string, factor: number): string {
  const color = parseColorText(text);
  return color ? rgbaText({ ...color, a: clampTo(1, color.a * factor) }) : text;
}

const rgbaText = ({ r, g, b, a }: Rgba): string => `rgba(${r}, ${g}, ${b}, ${Math.round(a * 1000) / 1000})`;

function parseHex(digits: string): Rgba {
  // Short forms double each digit: `#f80` is read as ff, 88 and 00, so 255, 136 and 0.
  const pairs = digits.length > 4 ? digits.match(/../g)! : Array.from(digits, (digit) => digit + digit);
  const [r, g, b, a = 255] = pairs.map((pair) => Number.parseInt(pair, 16)) as [number, number, number, number?];
  return { r, g, b, a: a / 255 };
}

function parseChannels(inside: string, scale: number): Rgba | null {
  const slash = inside.indexOf("/");
  const channels = (slash < 0 ? inside : inside.slice(0, slash)).split(/[\s,]+/).filter(Boolean);
  if (channels.length !== 3 && channels.length !== 4) return null;
  // An alpha after the slash wins over a fourth channel.
  const alpha = (slash < 0 ? "" : inside.slice(slash + 1).trim()) || channels[3];
  const [r, g, b] = channels
    .slice(0, 3)
    .map((channel) => Math.round((clampTo(scale, shareOf(channel, scale)) * 255) / scale)) as [number, number, number];
  const a = alpha === undefined ? 1 : clampTo(1, shareOf(alpha, 1));
  // A word among the channels becomes NaN, which passes through the clamping and is refused here.
  return [r, g, b, a].every(Number.isFinite) ? { r, g, b, a } : null;
}

/**
 * On a scale of 255, 50% is 127.5, which the channel's rounding makes 128.
 */
const shareOf = (text: string, scale: number): number =>
  text.endsWith("%") ? (Number(text.slice(0, -1)) / 100) * scale : Number(text);

const clampTo = (max: number, value: number): number => Math.min(max, Math.max(0, value));
