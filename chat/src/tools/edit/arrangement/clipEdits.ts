/*
 * Turns one arrangement edit from the agent into project operations, without applying them. A
 * create edit only needs its track; any other edit first finds its clip by name in the running
 * state and passes a version check, then goes to the audio edits or to `changeClip`. The caller
 * must therefore hand over a state that already contains the edits before this one. Whatever is
 * refused throws before an operation is returned, so an edit never yields part of its work.
 */
import type { EditArrangementOperation } from "@corvane/agent-contracts";
import { EMPTY_RAVOSCRIPT } from "@corvane/midi-shared";
import {
  type EngineProjectSnapshot,
  isAudioTrack,
  type ProjectOperation,
  resolveClipByName,
  resolveTrackByName,
  unwrapNameResolution,
} from "@corvane/project-ops";
import { pickDefined } from "@corvane/sound-catalog";
import { assertSeenVersion } from "../editBatch.ts";
import { isAudioClip, refuseClipEdit, requireEditableAudioClip } from "./audioClips.ts";
import { type AudioEdit, type AudioEditOptions, audioEditToOperations } from "./audioEdits.ts";

interface ArrangementEditOptions extends AudioEditOptions {
  /** The project as it was when the batch began. */
  readonly before: EngineProjectSnapshot;
}

/** What an edit means for the project as the edits before it leave it. */
export function arrangementEditToOperations(
  edit: EditArrangementOperation,
  state: EngineProjectSnapshot,
  options: ArrangementEditOptions,
): readonly ProjectOperation[] | Promise<readonly ProjectOperation[]> {
  if (edit.op === "create") return [createClip(edit, state)];
  const { entity: clip } = unwrapNameResolution(resolveClipByName(state.tracks, state.clips, edit));
  // The clip comes from the running state, but the clips from the start of the batch go along too:
  // the agent's `expectedVersion` can only speak of what it saw before its own edits.
  assertSeenVersion("clip", clip, edit.expectedVersion, options.before.clips);
  return isAudioEdit(edit)
    ? audioEditToOperations(edit, requireEditableAudioClip(clip, state), state, options)
    : [changeClip(edit, clip, state)];
}

/**
 * What remains for `changeClip`. Its switch has no default, so an op added to the contract and not
 * handled there shows up as a type error.
 */
type LayoutEdit = Exclude<EditArrangementOperation, AudioEdit | { op: "create" }>;

/**
 * The prefix alone decides: an audio op whose name doesn't begin with `audio_` would land in
 * `changeClip`.
 */
const isAudioEdit = (edit: Exclude<EditArrangementOperation, { op: "create" }>): edit is AudioEdit =>
  edit.op.startsWith("audio_");

const findTrackNamed = (state: EngineProjectSnapshot, name: string) =>
  unwrapNameResolution(resolveTrackByName(state.tracks, name)).entity;

function createClip(
  {
    trackName,
    clipName: name,
    startBeat,
    lengthBeats,
    contentOffsetBeats,
  }: Extract<EditArrangementOperation, { op: "create" }>,
  state: EngineProjectSnapshot,
): ProjectOperation {
  const track = findTrackNamed(state, trackName);
  if (isAudioTrack(track)) {
    refuseClipEdit(
      "Cannot create clips on audio tracks via the agent. Import audio in the desktop app first, then use edit_arrangement for non-destructive audio edits.",
    );
  }
  // Length and offset go into the operation only where the edit gives them; the start is required.
  const place = { startBeat, ...pickDefined({ lengthBeats, contentOffsetBeats }) };
  const clip = { id: crypto.randomUUID(), trackId: track.id, name, ravoscript: EMPTY_RAVOSCRIPT, ...place };
  return { type: "clip.create", clip };
}

function changeClip(
  edit: LayoutEdit,
  clip: EngineProjectSnapshot["clips"][number],
  state: EngineProjectSnapshot,
): ProjectOperation {
  const { id: clipId, version: expectedVersion } = clip;
  // Audio clips are measured in source seconds, so several cases below refuse beat values for them
  // or first require that the clip can be edited.
  const isAudio = isAudioClip(clip, state);
  // The version is that of the clip in the running state, not the one that the edit names, so a
  // second edit of the same clip in a batch is guarded by what the first has left. `clip.update`
  // takes it inside its patch instead.
  const guarded = { clipId, expectedVersion };
  switch (edit.op) {
    case "move": {
      if (isAudio) refuseContentOffset(edit);
      const { startBeat, contentOffsetBeats } = edit;
      return { type: "clip.move", ...guarded, startBeat, ...pickDefined({ contentOffsetBeats }) };
    }
    case "resize": {
      if (isAudio) {
        refuseClipEdit(
          "Audio clips cannot be resized in beats. Use audio_trim_left or audio_trim_right with source-time seconds.",
        );
      }
      const { lengthBeats, contentOffsetBeats } = edit;
      // A plain resize carries nothing but the length. With an offset, both go into one
      // `clip.update`, so that they change together under one version guard.
      if (contentOffsetBeats === undefined) return { type: "clip.resize", ...guarded, lengthBeats };
      return { type: "clip.update", clipId, patch: { expectedVersion, lengthBeats, contentOffsetBeats } };
    }
    case "retarget": {
      const { id: trackId } = findTrackNamed(state, edit.destinationTrackName);
      if (isAudio) refuseContentOffset(edit);
      const { name, startBeat, contentOffsetBeats } = edit;
      const place = { trackId, ...pickDefined({ startBeat, contentOffsetBeats }) };
      // The same choice as for a resize: a transfer is sent without a name, so a retarget that
      // also renames becomes one update of track, place and name.
      if (name === undefined) return { type: "clip.transfer", ...guarded, ...place };
      return { type: "clip.update", clipId, patch: { expectedVersion, name, ...place } };
    }
    case "rename":
      return { type: "clip.update", clipId, patch: { expectedVersion, name: edit.name } };
    case "duplicate": {
      if (isAudio) requireEditableAudioClip(clip, state);
      const { destinationTrackName, name } = edit;
      const trackId = destinationTrackName === undefined ? undefined : findTrackNamed(state, destinationTrackName).id;
      // On its own track the copy can't lie where the clip does.
      const isBehind = trackId === undefined || trackId === clip.trackId;
      // A clip at beat 8 with 4 beats, copied without destination or start, gets its copy at 8 + 4
      // = 12. On another track the start stays undefined and is left out, which `placeOfCopy` in
      // placeClips.ts reads as the source's own beat 8.
      const startBeat = edit.startBeat ?? (isBehind ? clip.startBeat + clip.lengthBeats : undefined);
      return {
        type: "clip.duplicate",
        sourceClipId: clipId,
        newClipId: crypto.randomUUID(),
        expectedVersion,
        ...pickDefined({ trackId, startBeat, name }),
      };
    }
    case "split": {
      if (isAudio) requireEditableAudioClip(clip, state);
      // The name in a split edit is meant for the right part alone; the left part keeps the clip's
      // id and isn't renamed here.
      const { splitBeat, name: rightClipName } = edit;
      const createdClipId = crypto.randomUUID();
      return { type: "clip.split", ...guarded, splitBeat, createdClipId, ...pickDefined({ rightClipName }) };
    }
    case "delete":
      return { type: "clip.delete", ...guarded };
  }
}

/**
 * Only an omitted offset passes: an explicit 0 is refused as well.
 */
function refuseContentOffset({ contentOffsetBeats }: { readonly contentOffsetBeats?: number }): void {
  if (contentOffsetBeats === undefined) return;
  refuseClipEdit(
    "Audio source edits use explicit seconds. Omit contentOffsetBeats and use audio_trim_left, audio_trim_right, or audio_slip.",
  );
}
