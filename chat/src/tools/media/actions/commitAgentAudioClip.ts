/*
 * Puts an imported or recorded sound on an audio track as a new clip, in a single project
 * operation batch. It first plans against one snapshot: the track, the length in beats, the start
 * and a free name. Then it applies the batch and builds the receipt, with warnings drawn from
 * comparing the state before and after.
 */
import type { AudioImportResult } from "@corvane/agent";
import { EMPTY_RAVOSCRIPT } from "@corvane/midi-shared";
import { clampTempoBpm } from "@corvane/page/api";
import { durationSecondsToBeats, findFreeClipStart, toClipAssetReference } from "@corvane/page/project/edit";
import { assertClipHasRoom, createAudioClipState, firstAvailableDisplayName, isAudioTrack } from "@corvane/project-ops";
import { behindRoundedEnd } from "../../edit/arrangement/roundedEnds.ts";
import { automationOfNewClips } from "../../edit/unaskedChanges.ts";
import type { ProjectToolPort } from "../../ports/projectToolPort.ts";
import { stateAfterCommit } from "../../results/receiptNames.ts";
import { buildToolProjectState } from "../../toolProjectState.ts";
import { type MediaTarget, resolveMediaTrack } from "../requests/mediaTracks.ts";
import type { CommittedMediaClip } from "../results/mediaOutcome.ts";
import { describeCommittedClip } from "../results/mediaReceipts.ts";
import { findTakeTrack, tellNewPlace } from "./takeTrack.ts";

interface AgentAudioClip {
  readonly port: ProjectToolPort;
  readonly action: "import_audio" | "record_audio";
  readonly target: MediaTarget;
  readonly importResult: AudioImportResult;
  readonly startBeat?: number;
  readonly clipName?: string;
  readonly clipId: string;
  readonly clientOpId: string;
}

/** Makes a clip of a sound that the project has. */
export async function commitAgentAudioClip(clip: AgentAudioClip): Promise<CommittedMediaClip> {
  const { port, action, target, importResult, clipId, clientOpId } = clip;
  const snapshot = port.getSnapshot();
  // Read together with the snapshot, before anything is awaited, so that the expectation sent with
  // the batch belongs to the state that the plan was made from.
  const expectedWorkingGeneration = port.getWorkingGeneration();
  if (!snapshot.projectId) throw new Error("No active project");
  const state = buildToolProjectState(snapshot);
  const isTake = action === "record_audio";
  // A take may bring operations that create its track, and they go into the same batch ahead of
  // the clip. An import has to find its track in the project.
  const found = isTake
    ? await findTakeTrack(state, target, "audio")
    : { track: resolveMediaTrack(state, target), creation: [] };
  const { track, creation } = found;
  if (!isAudioTrack(track)) {
    throw new Error(`Track "${track.name}" must be an audio track for audio import/recording`);
  }

  const existingClips = state.clips.filter(({ trackId }) => trackId === track.id);
  const tempo = clampTempoBpm(snapshot.activeCompositionSettings?.tempo);
  // Sound is measured in seconds and clips in beats, so the tempo decides the length: at 120 BPM,
  // 3 seconds are 6 beats.
  const lengthBeats = durationSecondsToBeats(importResult.durationSeconds, tempo);
  const preferredStartBeat = clip.startBeat ?? 0;
  // A file goes where the agent wants it or nowhere. A take is there already, and needs a place.
  const hasPlace = !isTake && clip.startBeat !== undefined;
  // An import without a startBeat is placed like a take, with the search beginning at beat 0.
  const startBeat = hasPlace
    ? behindRoundedEnd(preferredStartBeat, existingClips, tempo)
    : findFreeClipStart({ preferredStartBeat, lengthBeats, existingClips });
  // A name of blanks counts as none, so the sound's own name is tried next, and then a fixed word.
  const name = firstAvailableDisplayName(
    clip.clipName?.trim() || importResult.clipName.trim() || "Audio",
    existingClips.map((each) => each.name),
  );
  const asset = toClipAssetReference(importResult);
  const receipt = await port
    .applyProjectOperations({
      operations: [
        ...creation,
        {
          type: "clip.create",
          clip: {
            id: clipId,
            trackId: track.id,
            name,
            ravoscript: EMPTY_RAVOSCRIPT,
            startBeat,
            lengthBeats,
            contentOffsetBeats: 0,
            asset,
            audioState: createAudioClipState(asset),
          },
        },
      ],
      expectedWorkingGeneration,
      clientOpId,
      originatingTool: "request_media_action",
      originatingAction: action,
    })
    .catch((error) => {
      // Names the clip that is in the way, which the store's refusal doesn't.
      if (hasPlace) assertClipHasRoom(state, { id: clipId, trackId: track.id, startBeat, lengthBeats });
      // Reached when the place was searched for, or when the check above finds room: the refusal
      // had another cause and is passed on unchanged.
      throw error;
    });
  const committed = describeCommittedClip(action, receipt, {
    trackName: track.name,
    clipName: name,
    startBeat,
    asset: importResult,
  });
  // Needs the state from before the commit as well, so the plan's state must not be replaced by
  // the new one.
  const automated = automationOfNewClips(receipt, stateAfterCommit(port, state), state);
  return {
    ...committed,
    warnings: [...tellNewPlace(found), ...automated.map((message) => ({ code: "HEARD_OTHERWISE", message }))],
  };
}
