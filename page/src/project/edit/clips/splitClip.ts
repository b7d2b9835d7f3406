/*
 * Splits one clip in two at a beat. The two windows are worked out first, so a beat that can't be
 * split at throws before the selection changes or anything is submitted. Then the right piece is
 * opened while the store is still being asked, and a refusal puts the earlier choice back and is
 * thrown on to the caller. Notices about fades come only after the store has accepted.
 */
import { type ClipRecord, clampAudioClipState, firstAvailableDisplayName, splitWindow } from "@corvane/project-ops";
import { getAppView } from "../../../appState/appView.ts";
import { minimumAudioClipBeats } from "../../../appState/audioClipWindows.ts";
import { readChosen } from "../../../appState/chosen.ts";
import { submitClipSplit } from "../../core/commands/clipCommands.ts";
import { FIRST_VERSION } from "../../core/commands/previewClipPatch.ts";
import { postHistoryNotice } from "../../core/history/historyNotice.ts";
import { requireAcceptedChange } from "../../core/mutations/mutationOutcome.ts";
import { haveCrossfadesEnded } from "../../read/recordingsNotice.ts";
import { requireClip, requireOpenProjectId } from "../openEntities.ts";
import { activeTempo, clipNamesOf, finiteBeat, SHORTEST_MIDI_CLIP_BEATS } from "./clipEditContext.ts";
import { isFadeCut } from "./cutFades.ts";
import { activateClip, openClip, reopenInsteadOf } from "./openClip.ts";

const CROSSFADE_ENDED = "A crossfade has ended, since the clip was split inside it. Undo brings it back.";
const FADE_CUT =
  "A fade is shorter now, and sounds different, since the clip was split inside it. Undo brings it back.";

interface SplitPieces {
  readonly leftClip: ClipRecord;
  readonly rightClip: ClipRecord;
}

/** The left piece stays the clip that it was, the right one is new and opened at once. */
export async function splitClip(clipId: string, beat: number): Promise<SplitPieces> {
  const clip = requireClip(clipId);
  const projectId = requireOpenProjectId();
  const splitBeat = finiteBeat(beat, clip.startBeat);
  const { left, right } = cutWindow(clip, splitBeat);
  // The order of the spreads matters: the right window replaces the place and length of the whole
  // clip, and what it doesn't name, such as the track, stays as it was.
  const rightClip = {
    ...clip,
    ...right,
    id: crypto.randomUUID(),
    name: firstAvailableDisplayName(clip.name, clipNamesOf(clip.trackId)),
    version: FIRST_VERSION,
  };
  // In a menu, it may be another than the chosen one.
  activateClip(clipId);
  // Read after the clip was activated, so a refused split returns to this clip, and before the
  // submission, so the later comparison still has the view with the clip whole.
  const [before, viewBefore] = [readChosen(), getAppView()];
  const submission = submitClipSplit(
    projectId,
    { clipId, expectedVersion: clip.version, splitBeat, left, right: rightClip, rightClipName: rightClip.name },
    { history: { label: "arrangement" } },
  );
  openClip(rightClip);
  try {
    requireAcceptedChange(await submission);
  } catch (error) {
    reopenInsteadOf(rightClip, before);
    throw error;
  }
  if (haveCrossfadesEnded(viewBefore, getAppView())) postHistoryNotice({ type: "info", message: CROSSFADE_ENDED });
  // Compares with the record taken at the start, since the clip in the store is only the left
  // piece by now.
  if (isFadeCut(clip, [left, right])) postHistoryNotice({ type: "info", message: FADE_CUT });
  const { clips } = getAppView().entities;
  return { leftClip: clips.get(clipId) ?? { ...clip, ...left }, rightClip: clips.get(rightClip.id) ?? rightClip };
}

function cutWindow(clip: ClipRecord, splitBeat: number) {
  const tempo = activeTempo();
  const audioState = clip.audioState && clampAudioClipState(clip.audioState, clip.asset);
  const minimumPieceBeats = audioState ? minimumAudioClipBeats(tempo) : SHORTEST_MIDI_CLIP_BEATS;
  // The minimum holds for both kinds of clip, but is measured differently: for audio it depends on
  // the tempo.
  const split = splitWindow({ ...clip, audioState }, splitBeat, tempo, { minimumPieceBeats });
  if (split.ok) return split;
  throw new Error(
    audioState
      ? "Split point must fall inside the selected audio source range."
      : "Split point must leave at least one beat on both sides of the clip.",
  );
}
