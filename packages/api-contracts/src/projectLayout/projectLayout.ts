/*
 * Turns whatever was stored of a project's views into a complete layout. `sanitizeProjectLayout`
 * hands the same record to two builders, one for the arrangement and one for the piano roll, and
 * merges what they return. Both read their fields by name, so fields they don't name fall away.
 * Single values go through the clamps and resolvers of the neighbouring modules, and the maps by
 * track or clip go through `entriesOf`. The exported defaults come from the same builders, fed an
 * empty record.
 */
import { clampBoolean, deepFreeze, isRecord } from "@corvane/sound-catalog";
import { type PianoRollViewport, sanitizePianoRollViewport } from "./pianoRollViewport.ts";
import { clampArrangementTrackHeight } from "./trackHeight.ts";
import {
  DEFAULT_VELOCITY_LANE_HEIGHT,
  normalizeVelocityLaneHeight,
  resolveVelocityLaneStyle,
  type VelocityLaneStyle,
} from "./velocityLane.ts";
import {
  clampArrangementVerticalZoom,
  clampArrangementZoomBars,
  clampDisplayedBars,
  clampLayoutScroll,
  clampNoteZoom,
} from "./zoom.ts";

/**
 * Written into each sanitized layout. The version in the stored value isn't read, so a layout
 * saved under another number is taken field by field like any other.
 */
export const PROJECT_LAYOUT_VERSION = 1;

export interface ArrangementLayout {
  /** By track, in pixels; a track without an entry has the default height. */
  arrangementTrackHeights: Record<string, number>;
  /** Whether a track's automation lanes are shown; without an entry they are when there are any. */
  automationVisibilityByTrack: Record<string, boolean>;
  arrangementZoomBars: number;
  arrangementVerticalZoom: number;
  /** In beats. */
  arrangementScrollX: number;
  /** In pixels. */
  arrangementScrollY: number;
  selectedTrackId: string | null;
}

export interface PianoRollLayout {
  pianoRollInspectorVisible: boolean;
  /** 0 when the lane is hidden. */
  pianoRollVelocityLaneHeight: number;
  /** The height that the lane has when it is shown again. */
  pianoRollVelocityLanePreviousHeight: number;
  pianoRollVelocityLaneStyle: VelocityLaneStyle;
  pianoRollScaleHighlightingEnabled: boolean;
  pianoRollGhostNotesEnabled: boolean;
  pianoRollFoldEnabled: boolean;
  audioClipInspectorVisible: boolean;
  pianoRollDisplayedBars: number;
  pianoRollNoteZoom: number;
  pianoRollViewportByClip: Record<string, PianoRollViewport>;
  pianoRollViewportByTrack: Record<string, PianoRollViewport>;
}

/** How a user left a project's views. */
export interface ProjectLayoutSnapshot extends ArrangementLayout, PianoRollLayout {
  version: typeof PROJECT_LAYOUT_VERSION;
}

/** A complete layout from whatever was stored. */
export function sanitizeProjectLayout(value: unknown): ProjectLayoutSnapshot {
  // Null, a string or an array becomes an empty record here, so the layout then consists of
  // defaults instead of failing.
  const stored = isRecord(value) ? value : {};
  return { version: PROJECT_LAYOUT_VERSION, ...arrangementLayoutOf(stored), ...pianoRollLayoutOf(stored) };
}

export function sanitizeSelectedTrackId(value: unknown): string | null {
  // The length is checked after trimming, so an id of blanks gives null. One of more than 256
  // characters gives null too: cut short, it would name another track or none.
  const id = typeof value === "string" ? value.trim() : "";
  return id.length >= 1 && id.length <= 256 ? id : null;
}

type Fields = Record<string, unknown>;

function arrangementLayoutOf(stored: Fields): ArrangementLayout {
  // A height that isn't a finite number loses its entry, so the track goes back to the default by
  // having none. A finite one is kept within bounds: 20 becomes 48 and 500 becomes 180.
  return {
    arrangementTrackHeights: entriesOf(stored.arrangementTrackHeights, (height) =>
      Number.isFinite(height) ? clampArrangementTrackHeight(height) : undefined,
    ),
    automationVisibilityByTrack: entriesOf(stored.automationVisibilityByTrack, (isShown) =>
      typeof isShown === "boolean" ? isShown : undefined,
    ),
    arrangementZoomBars: clampArrangementZoomBars(stored.arrangementZoomBars),
    arrangementVerticalZoom: clampArrangementVerticalZoom(stored.arrangementVerticalZoom),
    arrangementScrollX: clampLayoutScroll(stored.arrangementScrollX),
    arrangementScrollY: clampLayoutScroll(stored.arrangementScrollY),
    selectedTrackId: sanitizeSelectedTrackId(stored.selectedTrackId),
  };
}

function pianoRollLayoutOf(stored: Fields): PianoRollLayout {
  // The previous height must not be 0, or showing the lane again would leave it hidden. A stored
  // 30 is below the minimum of 48 and normalizes to 0, which `||` turns into 80; the current
  // height may stay 0.
  return {
    pianoRollInspectorVisible: clampBoolean(stored.pianoRollInspectorVisible, false),
    pianoRollVelocityLaneHeight: normalizeVelocityLaneHeight(stored.pianoRollVelocityLaneHeight),
    pianoRollVelocityLanePreviousHeight:
      normalizeVelocityLaneHeight(stored.pianoRollVelocityLanePreviousHeight) || DEFAULT_VELOCITY_LANE_HEIGHT,
    pianoRollVelocityLaneStyle: resolveVelocityLaneStyle(stored.pianoRollVelocityLaneStyle),
    pianoRollScaleHighlightingEnabled: clampBoolean(stored.pianoRollScaleHighlightingEnabled, false),
    pianoRollGhostNotesEnabled: clampBoolean(stored.pianoRollGhostNotesEnabled, false),
    pianoRollFoldEnabled: clampBoolean(stored.pianoRollFoldEnabled, false),
    audioClipInspectorVisible: clampBoolean(stored.audioClipInspectorVisible, false),
    pianoRollDisplayedBars: clampDisplayedBars(stored.pianoRollDisplayedBars),
    pianoRollNoteZoom: clampNoteZoom(stored.pianoRollNoteZoom),
    pianoRollViewportByClip: entriesOf(stored.pianoRollViewportByClip, sanitizePianoRollViewport),
    pianoRollViewportByTrack: entriesOf(stored.pianoRollViewportByTrack, sanitizePianoRollViewport),
  };
}

/**
 * Worked out while the module loads, which is possible because `arrangementLayoutOf` and
 * `entriesOf` are hoisted function declarations. Frozen because all importers share the one
 * object.
 */
export const ARRANGEMENT_LAYOUT_DEFAULTS: Readonly<ArrangementLayout> = deepFreeze(arrangementLayoutOf({}));
export const PIANO_ROLL_LAYOUT_DEFAULTS: Readonly<PianoRollLayout> = deepFreeze(pianoRollLayoutOf({}));

/** Entries for which there is no value are left out. */
function entriesOf<Value>(stored: unknown, resolve: (value: unknown) => Value | undefined): Record<string, Value> {
  const entries = Object.entries(isRecord(stored) ? stored : {}).map(([id, value]) => [id, resolve(value)] as const);
  // Compares with undefined and not for truth, so that a stored `false`, such as hidden automation
  // lanes, keeps its entry.
  return Object.fromEntries(entries.filter((entry): entry is [string, Value] => entry[1] !== undefined));
}
