/** How much of a text is shown on each side of what changed in it. */
export const CHANGE_PREVIEW_CONTEXT_CHARS = 24;
const CHANGE_PREVIEW_MAX_CHARS = 240;

export function commonPrefixLength(before: string, after: string): number {
  const most = Math.min(before.length, after.length);
  let length = 0;
  while (length < most && before[length] === after[length]) length += 1;
  return length;
}

export const truncateChangePreview = (preview: string): string =>
  preview.length > CHANGE_PREVIEW_MAX_CHARS ? `${preview.slice(0, CHANGE_PREVIEW_MAX_CHARS)}…` : preview;
