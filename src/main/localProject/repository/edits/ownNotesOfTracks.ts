import { randomUUID } from "node:crypto";
import { parseRavoScript, resolveMeter, SHORTEST_EDITED_PIECE_BEATS } from "@corvane/midi-shared";
import {
  type EngineProjectSnapshot,
  MIN_CLIP_LENGTH_BEATS,
  materializeGeneratedIds,
  operationRefusal,
  type ProjectOperation,
  sliceWindow,
  type TrackRecord,
} from "@corvane/project-ops";
import { requireProjectState } from "../projectStateRows.ts";
import { applyOpsToSnapshot } from "../replay.ts";
import type { LocalProjectStore } from "../store.ts";
import type { LocalMutationInput } from "./mutationRequest.ts";

/**
 * An older project may have notes on a track itself, from its beginning on. They are silent once the track has a clip, so
 * whatever brings the first one puts them into clips, too: into a new one without notes, and into others around the rest.
 */
export function withOwnNotesOfTracks(store: LocalProjectStore, input: LocalMutationInput): readonly ProjectOperation[] {
  const { projectId, guardPolicy } = input;
  const { workingSnapshot: before } = requireProjectState(store, projectId);
  const tracks = before.tracks.filter(
    ({ id, ravoscript }) => ravoscript.trim() !== "" && before.clips.every(({ trackId }) => trackId !== id),
  );
  if (tracks.length === 0) return input.ops;
  const ops = materializeGeneratedIds(input.ops);
  try {
    const { snapshot } = applyOpsToSnapshot(before, ops, Date.now(), guardPolicy);
    return [...ops, ...tracks.flatMap((track) => clipsForOwnNotes(track, snapshot))];
  } catch (error) {
    if (operationRefusal(error)) return ops;
    throw error;
  }
}

function clipsForOwnNotes({ id: trackId, ravoscript }: TrackRecord, after: EngineProjectSnapshot): ProjectOperation[] {
  const { timeSignature, tempo } = after.project;
  const clips = after.clips
    .filter((clip) => clip.trackId === trackId)
    .sort((one, other) => one.startBeat - other.startBeat);
  const notes = notesIn(ravoscript, timeSignature);
  if (clips.length === 0 || notes.length === 0) return [];

  // Also what is left of a long note, as of one whose clip is cut.
  const isHeard = (from: number, to: number) =>
    notes.some(({ startBeats, durationBeats }) => {
      const reachesIn = startBeats + durationBeats - from >= SHORTEST_EDITED_PIECE_BEATS;
      return startBeats < to && (startBeats >= from || reachesIn);
    });
  const { absoluteUnitsPerBar } = resolveMeter(timeSignature);
  const lastNoteEnd = Math.max(...notes.map(({ startBeats, durationBeats }) => startBeats + durationBeats));
  const end = Math.ceil(lastNoteEnd / absoluteUnitsPerBar) * absoluteUnitsPerBar;

  const starts = [0, ...clips.map(({ startBeat, lengthBeats }) => startBeat + lengthBeats)];
  const ends = [...clips.map(({ startBeat }) => Math.min(startBeat, end)), end];
  const whole = { startBeat: 0, lengthBeats: end, contentOffsetBeats: 0, audioState: null };
  const around = starts.flatMap((startBeats, index): ProjectOperation[] => {
    const endBeats = ends[index]!;
    // The engine makes a shorter clip longer, and for that there is no room.
    if (endBeats - startBeats < MIN_CLIP_LENGTH_BEATS || !isHeard(startBeats, endBeats)) return [];
    const { audioState, ...window } = sliceWindow(whole, { startBeats, endBeats }, tempo);
    return [{ type: "clip.create", clip: { id: randomUUID(), trackId, ravoscript, ...window } }];
  });
  const within = clips
    .filter(({ startBeat, lengthBeats }) => isHeard(startBeat, startBeat + lengthBeats))
    .filter((clip) => notesIn(clip.ravoscript, timeSignature).length === 0)
    .map(({ id, startBeat }): ProjectOperation => {
      return { type: "clip.update", clipId: id, patch: { ravoscript, contentOffsetBeats: startBeat } };
    });
  return [...within, ...around];
}

function notesIn(ravoscript: string, meter: string | null | undefined) {
  const { notes, chords } = parseRavoScript(ravoscript, meter);
  return [...notes, ...chords];
}
