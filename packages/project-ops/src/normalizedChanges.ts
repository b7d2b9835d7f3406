// What a batch changed, value by value, for whoever reviews it. Nothing is ever applied from this list.
import { DEFAULT_AUTOMATION_RECORDING_MODE, isRecord, pickDefined } from "@corvane/sound-catalog";
import { collator } from "./collation.ts";
import { indexById } from "./projection.ts";
import { CLIP_CONTENT } from "./recordFields/clipFields.ts";
import { LANE_CONTENT } from "./recordFields/laneFields.ts";
import { TRACK_CONTENT } from "./recordFields/trackFields.ts";
import type {
  AutomationLaneRecord,
  ClipRecord,
  EngineProjectSnapshot,
  ProjectMetadataRecord,
  TrackRecord,
} from "./records.ts";
import { valuesEqual } from "./valueEqual.ts";

/** One value that a batch changed. Null is a value; a side on which there was none is absent. */
export interface NormalizedChange {
  /** The value's place, as in "tracks.{id}.name". */
  readonly path: string;
  readonly before?: unknown;
  readonly after?: unknown;
}

/** An entity that was created or deleted is one change, with its whole record. */
export function buildNormalizedProjectChanges(
  before: EngineProjectSnapshot,
  after: EngineProjectSnapshot,
): NormalizedChange[] {
  const changes: NormalizedChange[] = [];
  pushChange(changes, "revision", before.revision, after.revision);
  diffEntities(changes, "tracks", before.tracks, after.tracks, diffTrack);
  diffEntities(changes, "clips", before.clips, after.clips, diffClip);
  diffEntities(changes, "automationLanes", before.automationLanes, after.automationLanes, diffLane);
  diffProjectMeta(changes, before.project, after.project);
  return changes.sort((a, b) => collator.compare(a.path, b.path));
}

function diffEntities<Entity extends { readonly id: string }>(
  changes: NormalizedChange[],
  collection: string,
  before: readonly Entity[] | undefined,
  after: readonly Entity[] | undefined,
  diff: (changes: NormalizedChange[], path: string, before: Entity, after: Entity) => void,
): void {
  // Most records are the same on both sides, since snapshots share what a batch left alone.
  const [earlier, later] = [indexById(without(before, after)), indexById(without(after, before))];
  for (const id of new Set([...earlier.keys(), ...later.keys()])) {
    if (id === "") continue;
    const [old, now] = [earlier.get(id), later.get(id)];
    const path = `${collection}.${id}`;
    if (old && now) diff(changes, path, old, now);
    else pushChange(changes, path, old, now);
  }
}

function without<Entity>(entities: readonly Entity[] = [], others: readonly Entity[] = []): Entity[] {
  const shared = new Set(others);
  return entities.filter((entity) => !shared.has(entity));
}

/** What stands in a track as one value. */
const PLAIN_TRACK_FIELDS = TRACK_CONTENT.filter(
  (field) => field !== "effects" && field !== "instrumentSource" && field !== "automationMode",
);

function diffTrack(changes: NormalizedChange[], path: string, before: TrackRecord, after: TrackRecord): void {
  for (const field of [...PLAIN_TRACK_FIELDS, "trackKind", "version"] as const)
    pushChange(changes, `${path}.${field}`, before[field], after[field]);
  const mode = (track: TrackRecord) => track.automationMode ?? DEFAULT_AUTOMATION_RECORDING_MODE;
  pushChange(changes, `${path}.automationMode`, mode(before), mode(after));

  const { insertOrder: orderBefore = [], ...effectsBefore } = before.effects ?? {};
  const { insertOrder: orderAfter = [], ...effectsAfter } = after.effects ?? {};
  pushChange(changes, `${path}.effects.insertOrder`, orderBefore, orderAfter);
  for (const kind of keysOf(effectsBefore, effectsAfter)) {
    diffPlainObject(changes, `${path}.effects.${kind}`, effectsBefore[kind], effectsAfter[kind]);
  }
  diffPlainObject(changes, `${path}.instrumentSource`, before.instrumentSource, after.instrumentSource);
}

function diffClip(changes: NormalizedChange[], path: string, before: ClipRecord, after: ClipRecord): void {
  pushChange(changes, `${path}.version`, before.version, after.version);
  for (const field of CLIP_CONTENT)
    pushChange(changes, `${path}.${field}`, before[field] ?? null, after[field] ?? null);
}

function diffLane(
  changes: NormalizedChange[],
  path: string,
  before: AutomationLaneRecord,
  after: AutomationLaneRecord,
): void {
  const [earlier, later] = [before, after].map((lane) => ({ ...lane, enabled: lane.enabled ?? true }));
  for (const field of [...LANE_CONTENT, "trackId"] as const) {
    pushChange(changes, `${path}.${field}`, earlier![field], later![field]);
  }
}

function diffProjectMeta(changes: NormalizedChange[], before: ProjectMetadataRecord, after: ProjectMetadataRecord) {
  for (const key of keysOf(before, after)) {
    if (key !== "id") pushChange(changes, `project.${key}`, before[key], after[key]);
  }
}

/**
 * Goes into records that both sides have; what only one of them has is reported whole, and so is every list. The hosted
 * service can have written a missing record as null.
 */
function diffPlainObject(changes: NormalizedChange[], path: string, before: unknown, after: unknown): void {
  const [earlier, later] = [isRecord(before) ? before : {}, isRecord(after) ? after : {}];
  for (const key of keysOf(earlier, later)) {
    const [old, now] = [earlier[key], later[key]];
    if (isRecord(old) && isRecord(now)) diffPlainObject(changes, `${path}.${key}`, old, now);
    else pushChange(changes, `${path}.${key}`, old, now);
  }
}

function keysOf<Fields extends object>(before: Fields, after: Fields): (keyof Fields & string)[] {
  return [...new Set([...Object.keys(before), ...Object.keys(after)])] as (keyof Fields & string)[];
}

function pushChange(changes: NormalizedChange[], path: string, before: unknown, after: unknown): void {
  if (!valuesEqual(before, after)) changes.push(pickDefined({ path, before, after }));
}
