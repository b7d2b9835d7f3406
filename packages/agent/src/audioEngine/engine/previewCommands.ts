import { clampNumber, isRecord } from "@corvane/sound-catalog";
import { isFiniteNumber, isU32 } from "../values.ts";

// The file browser plays a file or the notes of one beside the project.

export const PREVIEW_MAX_NOTES = 2048;
/** The latest start of a note, its longest duration and the longest preview. */
export const PREVIEW_MAX_BEATS = 4096;
export const PREVIEW_MAX_GAIN = 2;

export interface PreviewNote {
  pitch: number;
  velocity: number;
  startBeats: number;
  durationBeats: number;
}

export type PreviewNoteWire = [pitch: number, velocity: number, startBeats: number, durationBeats: number];

export interface PreviewTiming {
  tempo: number;
  timeSignature: { numerator: number; denominator: number };
  /** "next_bar" waits for the next bar of the running transport. */
  quantize: "next_bar" | "now";
  loop: boolean;
  /** Comes back with the preview's state, so that the sender knows its newest start from an older one. */
  startId?: number;
}

export type PreviewStartCommand = { type: "preview_start" } & PreviewTiming &
  (
    | { previewId: string; notes?: undefined }
    | { notes: PreviewNoteWire[]; previewId?: undefined; lengthBeats?: number }
  );

export interface PreviewStopCommand {
  type: "preview_stop";
}

export interface SetPreviewGainCommand {
  type: "set_preview_gain";
  gain: number;
}

/** Starts a file that the host has loaded under this id. */
export function buildLoadedPreviewStart(previewId: string, timing: PreviewTiming): PreviewStartCommand {
  return { type: "preview_start", previewId, ...timing };
}

export function buildNotesPreviewStart(
  notes: readonly PreviewNote[],
  timing: PreviewTiming,
  lengthBeats?: number,
): PreviewStartCommand {
  const command = { type: "preview_start" as const, notes: buildPreviewNoteWires(notes), ...timing };
  if (!isFiniteNumber(lengthBeats) || lengthBeats <= 0) return command;
  return { ...command, lengthBeats: Math.min(lengthBeats, PREVIEW_MAX_BEATS) };
}

export function buildPreviewStop(): PreviewStopCommand {
  return { type: "preview_stop" };
}

export function buildSetPreviewGain(gain: number): SetPreviewGainCommand {
  return { type: "set_preview_gain", gain: clampNumber(gain, 0, PREVIEW_MAX_GAIN, 0) };
}

/** The first notes by their start; those that can't sound are left out. */
export function buildPreviewNoteWires(notes: readonly PreviewNote[]): PreviewNoteWire[] {
  return notes
    .map(toPreviewNoteWire)
    .filter((note) => note !== undefined)
    .sort(([, , a], [, , b]) => a - b)
    .slice(0, PREVIEW_MAX_NOTES)
    .map(shorten);
}

/**
 * Four decimals are far below what can be heard. With more, a full list of triplets would be longer than a request line
 * may be, and the preview of a large file would fail.
 */
function shorten([pitch, velocity, startBeats, durationBeats]: PreviewNoteWire): PreviewNoteWire {
  const round = (beats: number) => Math.round(beats * 1e4) / 1e4;
  return [pitch, velocity, round(startBeats), Math.max(round(durationBeats), 1e-4)];
}

export function toPreviewNoteWire({
  pitch,
  velocity,
  startBeats,
  durationBeats,
}: PreviewNote): PreviewNoteWire | undefined {
  if (![pitch, velocity, startBeats, durationBeats].every(Number.isFinite)) return undefined;
  if (durationBeats <= 0 || velocity <= 0 || startBeats > PREVIEW_MAX_BEATS) return undefined;
  return [
    Math.min(Math.max(Math.round(pitch), 0), 127),
    Math.min(Math.max(Math.round(velocity), 1), 127),
    Math.max(startBeats, 0),
    Math.min(durationBeats, PREVIEW_MAX_BEATS),
  ];
}

export function isPreviewStartCommand(value: unknown): value is PreviewStartCommand {
  if (!isRecord(value) || !hasTiming(value)) return false;
  const { previewId, notes, lengthBeats } = value;
  if (typeof previewId === "string") return notes === undefined;
  return (
    Array.isArray(notes) && notes.every(isPreviewNoteWire) && (lengthBeats === undefined || isFiniteNumber(lengthBeats))
  );
}

export function isPreviewNoteWire(value: unknown): value is PreviewNoteWire {
  return Array.isArray(value) && value.length === 4 && value.every(isFiniteNumber);
}

function hasTiming({ tempo, timeSignature, quantize, loop, startId }: Readonly<Record<string, unknown>>): boolean {
  return (
    isFiniteNumber(tempo) &&
    isRecord(timeSignature) &&
    isFiniteNumber(timeSignature.numerator) &&
    isFiniteNumber(timeSignature.denominator) &&
    (quantize === "next_bar" || quantize === "now") &&
    typeof loop === "boolean" &&
    (startId === undefined || isU32(startId))
  );
}
