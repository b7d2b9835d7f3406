/*
 * Describes what an analysis reports and checks unknown values against that shape. A result passes
 * only if its target and its evidence are of the same kind; the kind then decides which fields are
 * checked and whether the range needs beats. How signal content is judged is passed in by the
 * caller, so one walk through the result serves both full content and content without tempo or
 * key.
 */
import {
  isMixTrackEvidence,
  isNamedLevelEvidence,
  type MixTrackEvidence,
  type NamedLevelEvidence,
} from "./mixEntries.ts";
import {
  type AudioEvidenceBeatRange,
  type AudioEvidenceSecondsRange,
  validateAudioEvidenceBeatRange,
  validateAudioEvidenceSecondsRange,
} from "./range.ts";
import { isFiniteNumber, isNonEmptyText, isRecord } from "./records.ts";
import {
  isLevelEvidence,
  isSignalEvidenceWithOptionalEstimates,
  type LevelEvidence,
  type SignalEvidence,
  type SignalEvidenceWithOptionalEstimates,
} from "./signalEvidence.ts";
import { isTrackDeltaEvidence, type TrackDeltaEvidence } from "./trackDelta.ts";
import { type AudioEvidenceWarning, isAudioEvidenceWarning } from "./warning.ts";

export type AudioEvidenceTarget =
  | { kind: "clip"; trackName: string; clipName: string }
  | { kind: "track"; trackName: string }
  | { kind: "mix" }
  | { kind: "attachment"; attachmentId: string; fileName: string; fileDurationSeconds: number };

export interface MixEvidence<Content = SignalEvidence> {
  kind: "mix";
  master: Content;
  /**
   * Lighter entries than the master, with levels, stereo figures and band energies instead of a
   * full Content.
   */
  tracks: MixTrackEvidence[];
  buses: NamedLevelEvidence[];
  /** Band lists of tracks were left out. */
  truncated: boolean;
}

/**
 * Nothing in the types ties this kind to that of the target beside it; isAudioEvidenceResult
 * compares the two.
 */
export type AudioEvidence<Content = SignalEvidence> =
  | { kind: "clip"; content: Content }
  | { kind: "attachment"; content: Content }
  | { kind: "track"; preFx: Content; postFx: Content; postFader: LevelEvidence; delta: TrackDeltaEvidence }
  | MixEvidence<Content>;

/** What the agent is told of analysed audio. */
export interface AudioEvidenceResult<Content = SignalEvidence> {
  analyzedAudio: true;
  heardAudio: false;
  target: AudioEvidenceTarget;
  /** In beats too for a range of the project; for an attachment in seconds of the file. */
  resolvedRange: AudioEvidenceSecondsRange | AudioEvidenceBeatRange;
  cache: { status: "hit" | "miss" };
  warnings: AudioEvidenceWarning[];
  evidence: AudioEvidence<Content>;
}

/**
 * The lenient entry: tempo and key may be missing, but one that is there must be valid.
 */
export function isInspectAudioResultData(
  value: unknown,
): value is AudioEvidenceResult<SignalEvidenceWithOptionalEstimates> {
  return isAudioEvidenceResult(value, isSignalEvidenceWithOptionalEstimates);
}

export function isAudioEvidenceResult<Content>(
  value: unknown,
  isContent: (content: unknown) => content is Content,
): value is AudioEvidenceResult<Content> {
  if (!isRecord(value)) return false;
  const { target, evidence, cache, warnings } = value;
  // The order matters: target, cache and evidence are proved to be records before their fields are
  // read, and warnings to be an array before its entries are checked.
  return (
    value.analyzedAudio === true &&
    value.heardAudio === false &&
    isRecord(target) &&
    isResolvedRange(value.resolvedRange, target.kind) &&
    isRecord(cache) &&
    (cache.status === "hit" || cache.status === "miss") &&
    Array.isArray(warnings) &&
    warnings.every(isAudioEvidenceWarning) &&
    isRecord(evidence) &&
    evidence.kind === target.kind &&
    isEvidenceOfTarget(target, evidence, isContent)
  );
}

/**
 * The kind is still unchecked here. Whatever isn't an attachment takes the project path with
 * beats, and an unknown kind is refused later by isEvidenceOfTarget.
 */
function isResolvedRange(range: unknown, targetKind: unknown): boolean {
  if (!isRecord(range)) return false;
  const { startSeconds, endSeconds, startBeat, endBeat } = range;
  if (!isFiniteNumber(startSeconds) || !isFiniteNumber(endSeconds)) return false;
  // A file's span from 2000 to 2600 seconds passes here, while the same span on a clip ends beyond
  // 1800 and is refused. Beats on an attachment are not looked at.
  if (targetKind === "attachment") {
    return validateAudioEvidenceSecondsRange({ startSeconds, endSeconds }, { absoluteEnd: false }).ok;
  }
  if (!isFiniteNumber(startBeat) || !isFiniteNumber(endBeat)) return false;
  return validateAudioEvidenceBeatRange({ startSeconds, endSeconds, startBeat, endBeat }).ok;
}

/**
 * Relies on the caller having compared the kinds: it switches on the target's kind and reads the
 * evidence's fields accordingly.
 */
function isEvidenceOfTarget(
  target: Record<string, unknown>,
  evidence: Record<string, unknown>,
  isContent: (content: unknown) => boolean,
): boolean {
  switch (target.kind) {
    case "clip":
      return isNonEmptyText(target.trackName) && isNonEmptyText(target.clipName) && isContent(evidence.content);
    case "attachment":
      return (
        isNonEmptyText(target.attachmentId) &&
        isNonEmptyText(target.fileName) &&
        isFiniteNumber(target.fileDurationSeconds) &&
        target.fileDurationSeconds > 0 &&
        isContent(evidence.content)
      );
    case "track":
      return (
        isNonEmptyText(target.trackName) &&
        isContent(evidence.preFx) &&
        isContent(evidence.postFx) &&
        isLevelEvidence(evidence.postFader) &&
        isTrackDeltaEvidence(evidence.delta)
      );
    case "mix":
      return isMixContent(evidence, isContent);
    // Also catches two missing kinds, which are equal as undefined and so pass the comparison in
    // the caller.
    default:
      return false;
  }
}

/**
 * A track may lack its bands only in a truncated mix, so the flag goes along to each track check
 * and must be proved a boolean before that. Empty lists of tracks or buses pass.
 */
function isMixContent(
  { master, tracks, buses, truncated }: Record<string, unknown>,
  isContent: (content: unknown) => boolean,
): boolean {
  return (
    isContent(master) &&
    typeof truncated === "boolean" &&
    Array.isArray(tracks) &&
    tracks.every((track) => isMixTrackEvidence(track, truncated)) &&
    Array.isArray(buses) &&
    buses.every(isNamedLevelEvidence)
  );
}
