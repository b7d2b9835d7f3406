// What lies in one block and is referred to from another, or goes on over blank lines.
const REACHES_ACROSS = /^ {0,3}(?:\[[^\]]+\]:|<(?:pre|script|style|textarea|[!?]))/im;
const FENCE = /^\s*(?:(?:[-*+]|\d{1,9}[.)])\s+)?(`{3,}|~{3,}|\${2,})([^`$]*)$/;
const CONTINUES_LIST = /^(?:\s|[-*+]\s|\d{1,9}[.)]\s)/;

/**
 * Cuts a text where each piece means the same alone as in the whole. While a reply streams in, only its last piece has to
 * be read again.
 */
export function splitMarkdown(markdown: string): string[] {
  if (REACHES_ACROSS.test(markdown)) return [markdown];
  const blocks: string[] = [];
  let lines: string[] = [];
  let fence = "";
  for (const line of markdown.split("\n")) {
    const isAfterBlank = lines.length > 0 && lines.at(-1)?.trim() === "";
    if (!fence && isAfterBlank && line.trim() !== "" && !CONTINUES_LIST.test(line)) {
      blocks.push(lines.join("\n"));
      lines = [];
    }
    lines.push(line);
    const [, mark = "", info = ""] = FENCE.exec(line) ?? [];
    if (!fence) fence = mark;
    else if (mark.startsWith(fence) && info.trim() === "") fence = "";
  }
  if (lines.length > 0) blocks.push(lines.join("\n"));
  return blocks;
}
