import type { BarRange, ReadingTruncation } from "@corvane/agent-contracts";

/**
 * The lines of the window, through the last bar with which they fit into so many characters. `linesThrough` gives the
 * lines of the window up to and with a bar.
 */
export function truncateToBudget(
  linesThrough: (bar: number) => string[],
  { start, end }: BarRange,
  maxChars: number,
): { lines: string[]; truncated?: ReadingTruncation } {
  const fits = (lines: readonly string[]) => joinedLength(lines) <= maxChars;
  const all = linesThrough(end);
  if (fits(all)) return { lines: all };

  const firstBar = linesThrough(start);
  if (!fits(firstBar)) {
    const truncated = { throughBar: start, nextBar: start + 1, lastBar: end, partialBar: true } as const;
    return { lines: fittingLines(firstBar, maxChars), truncated };
  }

  let low = start;
  let high = end - 1;
  while (low < high) {
    const middle = Math.ceil((low + high) / 2);
    if (fits(linesThrough(middle))) low = middle;
    else high = middle - 1;
  }
  return { lines: linesThrough(low), truncated: { throughBar: low, nextBar: low + 1, lastBar: end } };
}

/** Of the lines with a line feed between each two. */
export function joinedLength(lines: readonly string[]): number {
  return lines.reduce((length, line) => length + line.length, Math.max(0, lines.length - 1));
}

/** The first of lines that don't fit all. */
function fittingLines(lines: readonly string[], maxChars: number): string[] {
  let length = -1;
  const firstTooMany = lines.findIndex((line) => {
    length += 1 + line.length;
    return length > maxChars;
  });
  return lines.slice(0, firstTooMany);
}
