const READABLE_LENGTH = 113;
const SEPARATOR = "\u001f";

/** One id for each file that a preset plays, which the host takes: its readable part, and a hash that tells it apart. */
export function sidecarSampleAssetId(instrumentId: string, presetId: string, bufferKey: string, path = ""): string {
  const readable =
    `${instrumentId}_${presetId}_${bufferKey}`.replace(/[^a-zA-Z0-9_-]+/g, "_").replace(/^[^a-zA-Z0-9]+/, "") ||
    "sample";
  return `${readable.slice(0, READABLE_LENGTH)}_${textHash([instrumentId, presetId, bufferKey, path].join(SEPARATOR))}`;
}

/** Two numbers of 32 bits, since one alone would meet another too soon. */
export function textHash(text: string): string {
  let one = 2166136261;
  let other = 2654435769;
  for (let index = 0; index < text.length; index++) {
    const unit = text.charCodeAt(index);
    one = Math.imul(one ^ unit, 16777619);
    other = Math.imul(other ^ (unit + index), 2246822507);
  }
  return [one, other].map((lane) => (lane >>> 0).toString(36).padStart(7, "0")).join("");
}
