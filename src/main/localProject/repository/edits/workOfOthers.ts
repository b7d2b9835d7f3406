import {
  type BeatSpan,
  mergeNotes,
  mergePoints,
  normalizeHistoryMeter,
  notesWrittenBy,
  type ProjectState,
  RECORDED_SPANS_METADATA_KEY,
  reencodeNotes,
  withNotes,
} from "@corvane/agent";
import { normalizeRavoScript } from "@corvane/midi-shared";
import {
  type ClipRecord,
  type EngineProjectSnapshot,
  findAutomationLane,
  findClip,
  type ProjectOperation,
  type SharedSettings,
  selectById,
  sharedSettingsOf,
  type TrackRecord,
  trackAfter,
  valuesEqual,
} from "@corvane/project-ops";
import type { LocalProjectStore } from "../store.ts";
import { choosesInstrument } from "../sync/carriedInstruments.ts";
import { withSettingsOfOthers } from "../sync/carriedSettings.ts";
import { type ConfirmedPiece, piecesOf, piecesOfOthersSince } from "../sync/cutPieces.ts";
import type { LocalMutationInput } from "./mutationRequest.ts";

/**
 * The request as it is to be applied to the project as it is now. An edit writes all notes of a clip, all points of a lane,
 * or all settings of an instrument or a recording. What the agent or another device has put there since the page showed it
 * would be lost, after a change of meter every note would move, and what was written behind another device's cut would be
 * heard no more.
 */
export function withWorkOfOthers<Input extends LocalMutationInput>(
  store: LocalProjectStore,
  { workingSnapshot, confirmedRevision }: ProjectState,
  input: Input,
): Input {
  const { projectId, shown, ops, metadata } = input;
  if (!shown) return input;
  const isLatest = shown.revision === confirmedRevision;
  const cuts = isLatest ? [] : piecesOfOthersSince(store, projectId, shown.revision);
  const notes = notesMerger(workingSnapshot, shown, cuts);
  const points = pointsMerger(workingSnapshot, shown, metadata?.[RECORDED_SPANS_METADATA_KEY] as readonly BeatSpan[]);
  const settings = settingsMerger(workingSnapshot, shown, ops);
  // Without what was shown, nothing is merged a second time.
  return { ...input, ops: ops.flatMap((op) => notes(points(settings(op)))), shown: undefined };
}

type Shown = NonNullable<LocalMutationInput["shown"]>;

function notesMerger(present: EngineProjectSnapshot, shown: Shown, cuts: readonly ConfirmedPiece[]) {
  const meter = normalizeHistoryMeter(present.project.timeSignature);
  const inMeter = (text: string) =>
    meter === shown.meter ? text : normalizeRavoScript(reencodeNotes(text, shown.meter, meter), meter);
  // Several operations may write in one clip.
  const base = new Map(Object.entries(shown.notes));
  const texts = new Map<string, string>();
  return (op: ProjectOperation): readonly ProjectOperation[] => {
    const written = notesWrittenBy(op);
    if (!written) return [op];
    const { clipId = "", text } = written;
    const before = base.get(clipId);
    const mine = inMeter(text);
    function merged(id: string): string | undefined {
      const now = texts.get(id) ?? findClip(present, id)?.ravoscript;
      if (before === undefined || now === undefined) return undefined;
      const result = mergeNotes(inMeter(before), mine, now, meter);
      texts.set(id, result);
      return result === now && id !== clipId ? undefined : result;
    }
    const inPieces = piecesOf(clipId, cuts).flatMap((id): readonly ProjectOperation[] => {
      const ravoscript = merged(id);
      return ravoscript === undefined ? [] : [{ type: "clip.content.replace", clipId: id, ravoscript }];
    });
    const carried = merged(clipId) ?? mine;
    base.set(clipId, text);
    return [...inPieces, carried === text ? op : withNotes(op, carried)];
  };
}

function pointsMerger(present: EngineProjectSnapshot, shown: Shown, recorded?: readonly BeatSpan[]) {
  return (op: ProjectOperation): ProjectOperation => {
    if (op.type !== "automation.points.replace") return op;
    const [before, now] = [shown.points[op.laneId], findAutomationLane(present, op.laneId)?.points];
    return before && now ? { ...op, points: mergePoints(before, op.points, now, recorded) } : op;
  };
}

function settingsMerger(present: EngineProjectSnapshot, shown: Shown, ops: readonly ProjectOperation[]) {
  /** Those that others have set since, as the user had them. */
  const outdated = <Entity extends SharedSettings & { readonly id: string }>(entities: readonly Entity[]) =>
    selectById(entities, Object.keys(shown.settings)).flatMap((entity) => {
      const settings = sharedSettingsOf(shown.settings[entity.id]!);
      return valuesEqual(settings, sharedSettingsOf(entity)) ? [] : [{ ...entity, ...settings }];
    });
  const [tracks, clips] = [outdated(present.tracks), outdated(present.clips)];
  const before = { tracks: byId(tracks), clips: byId(clips) };
  const after = {
    tracks: byId(tracks.flatMap((track) => withSettings(track, ops.filter(setsTrack(track.id))) ?? [])),
    clips: byId(clips.map((clip) => ops.reduce(withPatch, clip))),
  };
  return (op: ProjectOperation) => withSettingsOfOthers(present, op, before, after);
}

/** What is turned at a sampler's own sample chooses no instrument: others may have put one in its place. */
function withSettings(track: TrackRecord, ops: readonly ProjectOperation[]): TrackRecord | undefined {
  const changed = trackAfter(track, ops);
  const { presetId, instrumentId, deviceKind } = track;
  return changed && !ops.some(choosesInstrument) ? { ...changed, presetId, instrumentId, deviceKind } : changed;
}

const byId = <Entity extends { readonly id: string }>(entities: readonly Entity[]): Readonly<Record<string, Entity>> =>
  Object.fromEntries(entities.map((entity) => [entity.id, entity]));

const setsTrack = (trackId: string) => (op: ProjectOperation) =>
  (op.type === "track.update" || op.type.startsWith("device.")) && "trackId" in op && op.trackId === trackId;

const withPatch = (clip: ClipRecord, op: ProjectOperation): ClipRecord =>
  op.type === "clip.update" && op.clipId === clip.id ? ({ ...clip, ...op.patch } as ClipRecord) : clip;
