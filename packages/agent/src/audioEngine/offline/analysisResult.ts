/*
 * Describes what the host reports after an offline analysis and checks at run time that an unknown
 * value has that form. The exported guard tests the frame counts and warnings common to all
 * results, then hands over to a check chosen by kind. That check combines the shared evidence
 * guards with small local ones for lists, bands and buses. Nothing is thrown or repaired: any
 * mismatch makes the whole result false.
 */
import {
  AUDIO_EVIDENCE_FREQUENCY_BANDS,
  AUDIO_EVIDENCE_WARNING_CODES,
  type AudioEvidenceWarningCode,
  isLevelEvidence,
  isSignalEvidence,
  type LevelEvidence,
  type SignalEvidence,
} from "@corvane/agent-contracts";
import { isRecord } from "@corvane/sound-catalog";
import { type Fields, isFiniteNumber, isOneOf } from "../values.ts";

/**
 * Serves both as the run-time list and as the source of the tap type. A track's postFader level is
 * not among the taps, so a finding that names it is refused.
 */
const TAPS = ["content", "preFx", "postFx", "master"] as const;

export interface SidecarOfflineAnalysisFinding {
  tap: (typeof TAPS)[number];
  code: AudioEvidenceWarningCode;
  measuredValue: number;
  threshold: number;
}

export interface SidecarOfflineAnalysisMixTrack {
  trackId: string;
  level: LevelEvidence;
  /**
   * Null is a valid value, but the key must be there: undefined is neither null nor a finite
   * number.
   */
  stereo: { balance: number | null; correlation: number | null; width: number | null };
  /** In the order of the frequency bands; left out only where the result is marked as truncated. */
  bands?: (number | null)[];
}

/** What the host measured. The full tier of evidence is taken where sound is made, the level alone where it passes. */
export type SidecarOfflineAnalysisResult = {
  warmupFrameCount: number;
  measuredFrameCount: number;
  tailFrameCount: number;
  warnings: SidecarOfflineAnalysisFinding[];
} & (
  | { kind: "clip"; trackId: string; clipId: string; content: SignalEvidence }
  | {
      kind: "track";
      trackId: string;
      preFx: SignalEvidence;
      postFx: SignalEvidence;
      postFader: LevelEvidence;
    }
  | {
      kind: "mix";
      master: SignalEvidence;
      tracks: SidecarOfflineAnalysisMixTrack[];
      buses: { busId: 0 | 1 | 2; level: LevelEvidence }[];
      truncated: boolean;
      silentTrackIds?: string[];
    }
);

/**
 * The record test must come first, since the later operands read properties. Counts must be whole,
 * so 0.5 frames fails the result.
 */
export function isSidecarOfflineAnalysisResult(value: unknown): value is SidecarOfflineAnalysisResult {
  return (
    isRecord(value) &&
    Number.isInteger(value.warmupFrameCount) &&
    Number.isInteger(value.measuredFrameCount) &&
    Number.isInteger(value.tailFrameCount) &&
    isListOf(value.warnings, isFinding) &&
    hasMeasurements(value)
  );
}

/**
 * The fields are taken into constants so that the narrowing of truncated to a boolean still holds
 * inside the callback that checks the tracks.
 */
function hasMeasurements(result: Fields): boolean {
  const { kind, trackId, truncated, silentTrackIds } = result;
  switch (kind) {
    case "clip":
      return isText(trackId) && isText(result.clipId) && isSignalEvidence(result.content);
    case "track":
      return (
        isText(trackId) &&
        isSignalEvidence(result.preFx) &&
        isSignalEvidence(result.postFx) &&
        isLevelEvidence(result.postFader)
      );
    case "mix":
      // The type of truncated is settled before the tracks are looked at, because it decides
      // whether a track may lack its bands. An absent silentTrackIds passes, but a present one
      // must be a list of strings.
      return (
        isSignalEvidence(result.master) &&
        typeof truncated === "boolean" &&
        (silentTrackIds === undefined || isListOf(silentTrackIds, isText)) &&
        isListOf(result.tracks, (track) => isMixTrack(track, truncated)) &&
        isListOf(result.buses, isBus)
      );
    default:
      return false;
  }
}

/**
 * Missing bands take the value of truncated as their verdict: fine in a truncated mix, refused in
 * a complete one. Bands that are present are checked in full even when the mix is truncated.
 */
function isMixTrack(value: unknown, truncated: boolean): boolean {
  return (
    isRecord(value) &&
    isText(value.trackId) &&
    isLevelEvidence(value.level) &&
    isRecord(value.stereo) &&
    [value.stereo.balance, value.stereo.correlation, value.stereo.width].every(isFiniteOrNull) &&
    (value.bands === undefined ? truncated : isBands(value.bands))
  );
}

function isBus(value: unknown): boolean {
  return isRecord(value) && isOneOf([0, 1, 2], value.busId) && isLevelEvidence(value.level);
}

/**
 * Entries are matched to bands by position, so the length must equal that of the shared list; an
 * unmeasured band is null and not skipped. The list test comes first because it proves that length
 * can be read.
 */
function isBands(value: unknown): boolean {
  return isListOf(value, isFiniteOrNull) && value.length === AUDIO_EVIDENCE_FREQUENCY_BANDS.length;
}

function isFinding(value: unknown): boolean {
  return (
    isRecord(value) &&
    isOneOf(TAPS, value.tap) &&
    isOneOf(AUDIO_EVIDENCE_WARNING_CODES, value.code) &&
    isFiniteNumber(value.measuredValue) &&
    isFiniteNumber(value.threshold)
  );
}

/**
 * An empty list passes, so a result without warnings or tracks is valid. The wrapper hands over
 * the entry alone, without the index and array that every also supplies.
 */
function isListOf(value: unknown, isEntry: (entry: unknown) => boolean): value is unknown[] {
  return Array.isArray(value) && value.every((entry) => isEntry(entry));
}

const isText = (value: unknown) => typeof value === "string";
const isFiniteOrNull = (value: unknown) => value === null || isFiniteNumber(value);
