/*
 * Reduces two versions of a clip's text to one changed stretch by taking off what they share at
 * the front, then what they share at the back. The front is measured first because its length
 * limits how far the back may reach. Each preview shows its own text's stretch with some unchanged
 * context on both sides.
 */
import type { MidiMutationResultData } from "@corvane/agent-contracts";
import { CHANGE_PREVIEW_CONTEXT_CHARS, commonPrefixLength, truncateChangePreview } from "./changePreview.ts";

export type SourceDiff = NonNullable<MidiMutationResultData["sourceDiff"]>;

/** Where a clip's text changed, as one stretch. */
export function diffClipSource(before: string, after: string): SourceDiff {
  const lengths = { beforeLength: before.length, afterLength: after.length };
  if (before === after) {
    return { ...lengths, removedChars: 0, addedChars: 0, changeStart: 0, previewBefore: "", previewAfter: "" };
  }
  const changeStart = commonPrefixLength(before, after);
  const suffix = commonSuffixLength(before, after, changeStart);
  const preview = (text: string) => {
    const start = Math.max(0, changeStart - CHANGE_PREVIEW_CONTEXT_CHARS);
    const end = Math.min(text.length, text.length - suffix + CHANGE_PREVIEW_CONTEXT_CHARS);
    return truncateChangePreview(`${start > 0 ? "…" : ""}${text.slice(start, end)}${end < text.length ? "…" : ""}`);
  };
  return {
    ...lengths,
    removedChars: before.length - changeStart - suffix,
    addedChars: after.length - changeStart - suffix,
    changeStart,
    previewBefore: preview(before),
    previewAfter: preview(after),
  };
}

function commonSuffixLength(before: string, after: string, prefix: number): number {
  // Keeps the shared end from overlapping the shared front: "abab" to "ab" has a front of 2, which
  // leaves 0 for the end, so 2 characters count as removed.
  const most = Math.min(before.length, after.length) - prefix;
  let length = 0;
  while (length < most && before[before.length - 1 - length] === after[after.length - 1 - length]) length += 1;
  return length;
}
