import { clampTempoBpm } from "@corvane/page/api";

interface KeyTexts {
  readonly label: string;
  readonly tooltip: string;
}

export function keyTexts(key: string, scale: string): KeyTexts {
  if (key === "Any" && scale === "Any") return { label: "—", tooltip: "Key / Scale" };
  return { label: `${key} ${scale.slice(0, 3).toLowerCase()}`, tooltip: `${key} ${scale}` };
}

const BPM_PER_PIXEL = 0.5;

/** What can't be read leaves the tempo as it is. */
export function readTypedTempo(text: string, stored: number): number {
  const typed = Number.parseInt(text, 10);
  return Number.isNaN(typed) ? stored : clampTempoBpm(typed);
}

/** Whether more was typed than a whole number, and so isn't taken over. */
export const hasFraction = (text: string): boolean => /^\s*\d+[.,]\d*[1-9]/.test(text);

export const draggedTempo = (from: number, pixelsUp: number): number => clampTempoBpm(from + pixelsUp * BPM_PER_PIXEL);
