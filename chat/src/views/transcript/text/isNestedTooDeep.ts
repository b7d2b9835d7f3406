/** Drawing takes a multiple of the time with each level, and nobody reads that far. */
const DEEPEST_LEVEL = 24;

const LEADING_MARKS = /^(?:\s*(?:[-*+>]|\d{1,9}[.)])(?=[\s>]|$))+/;
const MARK = /[-*+>]|\d+[.)]/g;
const BRACKETS = /[[\]]/g;
const EMPHASIS = /[^\s*_][*_]{48}|[*_]{48}[^\s*_]/;

/** Whether lists, quotes, brackets or emphasis lie in each other more deeply than they can be drawn. */
export function isNestedTooDeep(markdown: string): boolean {
  return markdown.split("\n").some((line) => {
    const marks = LEADING_MARKS.exec(line)?.[0];
    if (marks && (marks.match(MARK)?.length ?? 0) + marks.search(/\S/) / 2 > DEEPEST_LEVEL) return true;
    if (EMPHASIS.test(line)) return true;
    let depth = 0;
    return (line.match(BRACKETS) ?? []).some((bracket) => {
      depth = Math.max(0, depth + (bracket === "[" ? 1 : -1));
      return depth > DEEPEST_LEVEL;
    });
  });
}
