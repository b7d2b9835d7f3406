/*
 * Turns a batch of track edits into project operations and runs them through the shared project
 * edit runner. Input is parsed first, then each edit becomes exactly one operation, built from the
 * state the batch builder passes in and the snapshot from before the batch. Tracks are addressed
 * by name in the input and by id in the operations. After the run, the receipt is extended with
 * the ids of tracks that the batch brought into being.
 */
import { type EditTracksInput, type EditTracksOperation, editTracksInputSchema } from "@corvane/agent-contracts";
import { dbToFaderPosition } from "@corvane/page/project/read";
import { pickTrackColorIndex } from "@corvane/page/theme";
import {
  DEFAULT_INSTRUMENT,
  type EngineProjectSnapshot,
  findTrack,
  type ProjectOperation,
  resolveTrackByName,
  unwrapNameResolution,
} from "@corvane/project-ops";
import { pickDefined } from "@corvane/sound-catalog";
import { defineClientTool } from "../clientTool.ts";
import type { ProjectToolPort } from "../ports/projectToolPort.ts";
import { receiptEntityNames } from "../results/receiptNames.ts";
import { compactReceiptToolResults } from "../results/resultFamilies.ts";
import { assertSeenVersion, buildEditBatch } from "./editBatch.ts";
import { type EditOptions, runProjectEdit, type TellEdit } from "./runProjectEdit.ts";

export const editTracksToolEntry = defineClientTool({
  tool: "edit_tracks",
  run: (input, context) => runEditTracks(input ?? {}, context.port, context),
  results: compactReceiptToolResults,
});

export async function runEditTracks(input: unknown, port: ProjectToolPort, options: EditOptions) {
  const parsed = editTracksInputSchema.parse(input);
  return runProjectEdit(port, options, (before) => buildTrackEditOperations(before, parsed), tellTracks);
}

/** Other tools ask for a track's id, and a track that was just made is in no list that the agent has. */
const tellTracks: TellEdit = (receipt, after, before) => {
  // An affected track with no before-snapshot counts as new. An id that findTrack no longer finds
  // in the after state is dropped.
  const newTracks = receipt.affected.trackIds
    .filter((id) => !receipt.revert.beforeSnapshots.tracks[id])
    .flatMap((trackId) => {
      const track = findTrack(after, trackId);
      return track ? [{ trackName: track.name, trackId }] : [];
    });
  return { ...receiptEntityNames(receipt, after, before), ...(newTracks.length > 0 && { newTracks }) };
};

export const buildTrackEditOperations = (
  before: EngineProjectSnapshot,
  { operations }: EditTracksInput,
): Promise<readonly ProjectOperation[]> =>
  buildEditBatch(
    before,
    operations.map((edit) => [edit]),
    (edit, state) => [trackEditToOperation(edit, state, before)],
  );

function trackEditToOperation(
  edit: EditTracksOperation,
  state: EngineProjectSnapshot,
  before: EngineProjectSnapshot,
): ProjectOperation {
  if (edit.op === "create") {
    const { trackName: name, trackKind } = edit;
    // The store changes and automates only an instrument that the track states, not one that is merely heard.
    const instrument = trackKind === "audio" ? {} : DEFAULT_INSTRUMENT;
    // A track without a colour index counts as 0, so indexes 3, none and 5 give [3, 0, 5], and the
    // pick is made with a count of 3.
    const colors = state.tracks.map(({ colorIndex = 0 }) => colorIndex);
    const colorIndex = pickTrackColorIndex(colors.length, colors);
    const track = { id: crypto.randomUUID(), name, colorIndex, ...pickDefined({ trackKind }), ...instrument };
    return { type: "track.create", track };
  }
  const track = unwrapNameResolution(resolveTrackByName(state.tracks, edit.trackName)).entity;
  const { id: trackId } = track;
  assertSeenVersion("track", track, edit.expectedVersion, before.tracks);
  // The operation carries the version of the track as it stands in state, not the number the
  // caller sent, which is checked along with the tracks from before the batch. Without
  // expectedVersion the operation goes out with no version guard.
  const version = edit.expectedVersion === undefined ? undefined : track.version;
  const guard = pickDefined({ expectedVersion: version });
  switch (edit.op) {
    case "update": {
      // The addressing fields are taken out here so that they don't end up among the updates. When
      // both volumeDb and volume are given, volumeDb wins, and 0 dB is still converted because
      // only undefined counts as absent. The version travels inside updates here, not as a guard
      // beside them.
      const { op, trackName, expectedVersion, volumeDb, ...fields } = edit;
      const volume = volumeDb === undefined ? fields.volume : dbToFaderPosition(volumeDb);
      return { type: "track.update", trackId, updates: pickDefined({ ...fields, volume, version }) };
    }
    case "reorder":
      return { type: "track.reorder", trackId, toIndex: edit.toIndex, ...guard };
    case "delete":
      return { type: "track.delete", trackId, ...guard };
    case "duplicate": {
      // A lane or clip whose trackId is null never matches, so it is not copied with the track.
      const ofTrack = (each: { readonly trackId: string | null }) => each.trackId === trackId;
      const lanes = state.automationLanes?.filter(ofTrack) ?? [];
      return {
        type: "track.duplicate",
        sourceTrackId: trackId,
        newTrackId: crypto.randomUUID(),
        clipIds: newIdsFor(state.clips.filter(ofTrack)),
        ...(lanes.length > 0 && { automationLaneIds: newIdsFor(lanes) }),
        ...pickDefined({ name: edit.name, orderIndex: edit.toIndex }),
        ...guard,
      };
    }
  }
}

/**
 * Maps each source id to a fresh one: clips a and b give { a: new id, b: new id }. An empty list
 * gives an empty object.
 */
const newIdsFor = (sources: readonly { readonly id: string }[]): Record<string, string> =>
  Object.fromEntries(sources.map(({ id }) => [id, crypto.randomUUID()]));
