/*
 * Splits a project layout into the part of the arrangement and the part of the piano roll, and
 * answers questions about either. The two defaults objects decide which field belongs where: both
 * picking and field detection go by their keys. Reading sanitizes the whole layout first and then
 * picks, whereas the pick functions take values as they are.
 */
import { isRecord } from "@corvane/sound-catalog";
import type { PianoRollViewport } from "./pianoRollViewport.ts";
import {
  ARRANGEMENT_LAYOUT_DEFAULTS,
  type ArrangementLayout,
  PIANO_ROLL_LAYOUT_DEFAULTS,
  type PianoRollLayout,
  sanitizeProjectLayout,
} from "./projectLayout.ts";
import { LAYOUT_SCROLL_TOLERANCE } from "./zoom.ts";

// A stored layout has two halves, and each editor reads and writes its own.

export const readArrangementLayout = (value: unknown): ArrangementLayout =>
  pickArrangementLayout(sanitizeProjectLayout(value));
export const readPianoRollLayout = (value: unknown): PianoRollLayout =>
  pickPianoRollLayout(sanitizeProjectLayout(value));

export const pickArrangementLayout = (layout: ArrangementLayout): ArrangementLayout =>
  pick(layout, ARRANGEMENT_LAYOUT_DEFAULTS);
export const pickPianoRollLayout = (layout: PianoRollLayout): PianoRollLayout =>
  pick(layout, PIANO_ROLL_LAYOUT_DEFAULTS);

/**
 * Looks at the raw value, before sanitizing, as a sanitized layout has every field filled in.
 */
export const hasArrangementLayoutFields = (value: unknown): boolean => hasAny(value, ARRANGEMENT_LAYOUT_DEFAULTS);
export const hasPianoRollLayoutFields = (value: unknown): boolean => hasAny(value, PIANO_ROLL_LAYOUT_DEFAULTS);

export const isNonEmptyRecord = (value: unknown): value is Record<string, unknown> =>
  isRecord(value) && Object.keys(value).length > 0;

/** A track's lanes show when the user said so, or when there are any and the user said nothing. */
export const resolveAutomationLaneVisibility = (stored: boolean | undefined, laneCount: number): boolean =>
  stored ?? laneCount > 0;

export interface PianoRollTarget {
  kind: "clip" | "track";
  id: string | null | undefined;
}

export function pianoRollViewportFor(
  layout: PianoRollLayout | null | undefined,
  { kind, id }: PianoRollTarget,
): PianoRollViewport | undefined {
  // An empty id counts as no target, like null.
  if (!layout || !id) return undefined;
  const viewports = kind === "clip" ? layout.pianoRollViewportByClip : layout.pianoRollViewportByTrack;
  // Ids are arbitrary strings, so one like "constructor" must not find what the record inherits.
  return Object.hasOwn(viewports, id) ? viewports[id] : undefined;
}

export function pianoRollViewportsEqual(one: PianoRollViewport | undefined, other: PianoRollViewport): boolean {
  return (
    one !== undefined &&
    isNear(one.scrollXBeats, other.scrollXBeats) &&
    isNear(one.centerPitch, other.centerPitch) &&
    isNear(one.centerRow, other.centerRow)
  );
}

function isNear(one: number | undefined, other: number | undefined): boolean {
  // An absent value equals only another absent one; it is not taken for 0.
  if (one === undefined || other === undefined) return one === other;
  // A strict bound: a difference of exactly the tolerance already counts as movement.
  return Math.abs(one - other) < LAYOUT_SCROLL_TOLERANCE;
}

/**
 * Copies just the keys of part, whose values go unused. The result is a new object, but nested
 * records are shared with the layout.
 */
function pick<Part extends object>(layout: Part, part: Readonly<Part>): Part {
  const keys = Object.keys(part) as (keyof Part)[];
  return Object.fromEntries(keys.map((key) => [key, layout[key]])) as Part;
}

function hasAny(value: unknown, part: object): boolean {
  // An own key is enough, whatever its value, so a field set to null or undefined counts as
  // present.
  return isRecord(value) && Object.keys(part).some((key) => Object.hasOwn(value, key));
}
