import { EMPTY_RAVOSCRIPT } from "@corvane/midi-shared";
import {
  AUDIO_CLIP_BEAT_EPSILON,
  atSlowestTempo,
  audioWindowLengthBeats,
  canPassSlowestTempo,
  createAudioClipState,
  finiteOr,
  firstAvailableDisplayName,
  isAudioTrack,
  type ProjectOperation,
  SLOWEST_TEMPO,
  secondsToAudioBeats,
} from "@corvane/project-ops";
import { clampTempoBpm } from "../../../api/tempo.ts";
import { batchAppViewUpdates, getAppView } from "../../../appState/appView.ts";
import { readChosen } from "../../../appState/chosen.ts";
import { clipCreateOp, type NewClip } from "../../core/commands/clipCommands.ts";
import { previewClipPatchFromOps } from "../../core/commands/previewClipPatch.ts";
import type { HistoryGesture } from "../../core/history/historyGesture.ts";
import { requireAcceptedChange } from "../../core/mutations/mutationOutcome.ts";
import { submitProjectOps } from "../../core/mutations/submitProjectMutation.ts";
import { selectTrack } from "../../read/selectors/trackListSelection.ts";
import { clearSpanOps } from "../clips/clearSpanOps.ts";
import { clipNamesOf, savedTempo } from "../clips/clipEditContext.ts";
import { activateClip, isActiveClip, openClip, reopenInsteadOf } from "../clips/openClip.ts";
import { placeClipOps } from "../clips/overlappingSounds.ts";
import { isStillOpen, requireOpenProjectId } from "../openEntities.ts";
import { type ImportedAudio, toClipAssetReference } from "./importedContent.ts";

export interface PlacedAudioClip {
  readonly trackId: string;
  readonly clipId: string;
}

interface RecordedAudio {
  /**
   * A take was played there and then: it makes room for itself, and an undo brings back what it covers. A file can go
   * elsewhere, and is refused where a clip lies.
   */
  readonly kind: "take" | "file";
  readonly trackId: string;
  readonly importResult: ImportedAudio;
  readonly startBeat?: number;
  /** Up to which a take was played. At a faster tempo that was set since, its clip reaches further. */
  readonly endBeat?: number;
  /** What of the sound comes before the clip. It stays in the file, as does what comes after the duration. */
  readonly sourceOffsetSeconds?: number;
  readonly sourceDurationSeconds?: number;
  /** A UUID. Whoever may have to ask again after a restart asks with the same one, and gets one clip. */
  readonly requestKey?: string;
  /** With what it is undone. */
  readonly gesture?: HistoryGesture;
  /** Leaves open what is open. */
  readonly inBackground?: boolean;
  readonly onSuccess?: (placed: PlacedAudioClip) => void;
}

/** Makes a clip of a recorded or imported sound, and opens it at once unless it is asked not to. Fails when the store refuses it. */
export async function commitRecordedAudioClip({
  kind,
  trackId,
  importResult,
  startBeat = 0,
  endBeat,
  sourceOffsetSeconds,
  sourceDurationSeconds,
  requestKey = crypto.randomUUID(),
  gesture,
  inBackground = false,
  onSuccess,
}: RecordedAudio): Promise<PlacedAudioClip> {
  const projectId = requireOpenProjectId();
  const before = readChosen();
  const view = getAppView();
  const track = view.entities.tracks.get(trackId);
  if (!track || !isAudioTrack(track)) throw new Error("Select an audio track before committing an audio clip");
  const offset = Math.max(0, finiteOr(sourceOffsetSeconds, 0));
  const available = importResult.durationSeconds - offset;
  const duration = Math.min(available, finiteOr(sourceDurationSeconds, available));
  if (!(duration > 0)) throw new Error("The recorded audio ends before the start of the timeline");

  const asset = toClipAssetReference(importResult);
  // The same request makes the same clip.
  const clipId = requestKey;
  const clip = {
    id: clipId,
    trackId,
    name: firstAvailableDisplayName(importResult.clipName, clipNamesOf(trackId)),
    ravoscript: EMPTY_RAVOSCRIPT,
    startBeat,
    lengthBeats: durationSecondsToBeats(duration, clampTempoBpm(view.activeCompositionSettings.tempo)),
    contentOffsetBeats: 0,
    asset,
    audioState: { ...createAudioClipState(asset), sourceStartSeconds: offset, sourceDurationSeconds: duration },
  };
  const history = { label: "arrangement", gesture } as const;
  const ops = kind === "take" ? placeTakeOps(clip, endBeat) : [clipCreateOp(clip)];
  const submission = submitProjectOps(projectId, ops, { clips: previewClipPatchFromOps(ops) }, { requestKey, history });
  if (!inBackground) openClip(clip);
  try {
    requireAcceptedChange(await submission);
  } catch (error) {
    if (!inBackground && isStillOpen(projectId)) reopenInsteadOf(clip, before);
    throw error;
  }
  if (isActiveClip(clipId)) {
    batchAppViewUpdates(() => {
      selectTrack(trackId);
      activateClip(clipId);
    });
  }
  const placed = { trackId, clipId };
  onSuccess?.(placed);
  return placed;
}

/**
 * What the take was played over gives way to it. Where a faster tempo was set since, all of it is placed as if that had been
 * done afterwards: then sounds that only touched, or stood apart, lie over one another.
 */
function placeTakeOps(clip: NewClip, endBeat = Number.POSITIVE_INFINITY): readonly ProjectOperation[] {
  const { startBeat } = clip;
  const tempo = savedTempo();
  const create = clipCreateOp(clip);
  const lengthBeats = audioWindowLengthBeats(clip.audioState!, tempo);
  const isLonger = endBeat - startBeat < lengthBeats - AUDIO_CLIP_BEAT_EPSILON;
  if (!isLonger || !canPassSlowestTempo(tempo) || clearSpanOps(clip).length === 0) {
    return placeClipOps(clip, create, { overwrite: true });
  }
  // Only rounding makes it slower than that, and then the sounds would be a hair too long for their places.
  const playedTempo = Math.max(SLOWEST_TEMPO, (tempo * (endBeat - startBeat)) / lengthBeats);
  return atSlowestTempo([...clearSpanOps(clip, { tempo: playedTempo }), create], tempo);
}

const SHORTEST_RECORDED_CLIP_BEATS = 1;

export const durationSecondsToBeats = (seconds: number, tempo: number): number =>
  Math.max(SHORTEST_RECORDED_CLIP_BEATS, secondsToAudioBeats(seconds, tempo));
