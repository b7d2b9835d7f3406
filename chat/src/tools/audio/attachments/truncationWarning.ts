/*
 * Words the warning for a reading cut at the character cap, naming the bars shown and, through
 * `hintFor`, a follow-up call that depends on whether the last bar is cut and one part was chosen.
 */
import { type MidiAttachmentReading, READ_ATTACHMENT_MAX_RAVOSCRIPT_CHARS } from "@corvane/agent-contracts";
import type { ToolWarning } from "../../results/toolResultEnvelope.ts";

/** Says what is shown of a long file, and how the agent gets at the rest. */
export function attachmentTruncationWarning({
  selection,
  truncated,
}: Pick<MidiAttachmentReading, "selection" | "truncated">): ToolWarning | undefined {
  if (!truncated) return undefined;
  const { throughBar, lastBar, partialBar } = truncated;
  const shown =
    selection.bars.start === throughBar
      ? `bar ${throughBar}${partialBar ? " (partly)" : ""}`
      : `bars ${selection.bars.start}–${throughBar}`;
  const cap = READ_ATTACHMENT_MAX_RAVOSCRIPT_CHARS.toLocaleString("en-US");
  return {
    code: "TRUNCATED",
    message: `Output capped at ${cap} characters: showing ${shown} of ${lastBar}.${hintFor(selection.part, truncated)}`,
  };
}

function hintFor(
  part: number | null,
  { throughBar, nextBar, lastBar, partialBar }: NonNullable<MidiAttachmentReading["truncated"]>,
): string {
  // With `nextBar` 9 and `lastBar` 20 this is `bars {start: 9, end: 20}`; past the last bar it is
  // empty, and `rest &&` then adds nothing.
  const rest = nextBar <= lastBar ? `bars {start: ${nextBar}, end: ${lastBar}}` : "";
  if (partialBar && part === null) {
    const then = rest && `, then ${rest}`;
    return ` Call read_attachment with a part and bars {start: ${throughBar}, end: ${throughBar}} to read that bar one part at a time${then}.`;
  }
  // With a part already chosen there is nothing narrower to ask for, so the hint goes on to the
  // later bars.
  if (partialBar) {
    const then = rest && ` Call read_attachment with ${rest} for the rest.`;
    return ` Bar ${throughBar} of part ${part} is too dense to show whole; the lines shown are its earliest notes.${then}`;
  }
  if (!rest) return "";
  return ` Call read_attachment with ${rest}${part === null ? " (and a part, to fit more bars)" : ""} for the rest.`;
}
