import { resolveMeter } from "@corvane/midi-shared";
import {
  type AutomationLaneRecord,
  type ClipRecord,
  carrySound,
  type EngineProjectSnapshot,
  type EntitySnapshots,
  guardedLane,
  type HistoryMeter,
  type HistoryStepBasis,
  indexById,
  isSameDevice,
  readEffects,
  type TrackRecord,
  valuesEqual,
} from "@corvane/project-ops";
import { takeBackPoints } from "../automation/mergedPoints.ts";
import { takeBackNotes } from "../notes/takenBackNotes.ts";
import { withWindowTakenBack } from "./besideOthersWindow.ts";
import {
  CLIP_GROUPS,
  changedGroup,
  type Defaults,
  type FieldGroup,
  fieldOf,
  HISTORY_RESTORE_DEFAULTS,
  LANE_GROUPS,
  PROJECT_GROUPS,
  TRACK_GROUPS,
  withFields,
} from "./fieldGroups.ts";
import { normalizeHistoryMeter, reencodeNotes } from "./historyMeter.ts";
import { restoreEffects } from "./restoreEffects.ts";

const PLAIN_CLIP_GROUPS = CLIP_GROUPS.filter(({ fields }) => !fields.includes("startBeat"));

/** By the clip, its notes as each later edit had left them, written in the meter that the project has. */
export type NotesSince = ReadonlyMap<string, readonly string[]>;

/**
 * The step that a batch would have been, had it only just led to the project as it is now. Undoing it also takes back
 * what others have since made of the same values, and nothing else of theirs.
 */
export function stepOnPresent(
  live: EngineProjectSnapshot,
  before: EntitySnapshots,
  after: EntitySnapshots,
  meter: HistoryMeter,
  notesSince: NotesSince = new Map(),
): HistoryStepBasis {
  const { track: trackDefaults, project: projectDefaults } = HISTORY_RESTORE_DEFAULTS;
  const liveMeter = normalizeHistoryMeter(live.project.timeSignature);
  const finalMeter = meter.before === meter.after ? liveMeter : meter.before;
  const inFinalMeter = (clip: ClipRecord, writtenIn: string): ClipRecord => ({
    ...clip,
    ravoscript: reencodeNotes(clip.ravoscript, writtenIn, finalMeter),
  });

  const tracks = onPresent<TrackRecord>(live.tracks, before.tracks, after.tracks, (track, earlier, later) => ({
    ...withChangesTakenBack(track, earlier, later, TRACK_GROUPS, trackDefaults),
    ...withSoundTakenBack(track, earlier, later),
    effects: withEffectsTakenBack(track, earlier, later),
  }));
  const isOnCreatedTrack = ({ trackId }: ClipRecord | AutomationLaneRecord) =>
    trackId !== null && Object.hasOwn(tracks.after, trackId) && !Object.hasOwn(tracks.before, trackId);

  const clips = onPresent<ClipRecord>(live.clips, before.clips, after.clips, (clip, earlier, later) => {
    const plain = withChangesTakenBack(clip, earlier, later, PLAIN_CLIP_GROUPS);
    const restored = withWindowTakenBack(plain, [later, earlier], live.project.tempo);
    // A text that the batch left alone can read the same in both of its meters.
    const isAsFound = finalMeter !== liveMeter && clip.ravoscript === later.ravoscript;
    const earliest = inFinalMeter({ ...restored, ravoscript: earlier.ravoscript }, meter.before);
    if (isAsFound) return earliest;
    const present = inFinalMeter({ ...restored, ravoscript: clip.ravoscript }, liveMeter);
    if (earlier.ravoscript === later.ravoscript) return present;
    const left = inFinalMeter(later, meter.after);
    const since = finalMeter === meter.after && finalMeter === liveMeter ? (notesSince.get(clip.id) ?? []) : [];
    const texts = [left.ravoscript, ...since, present.ravoscript];
    // Who has written anew did so in the bars of today.
    const { absoluteUnitsPerBar } = resolveMeter(liveMeter);
    const ravoscript = takeBackNotes(earliest.ravoscript, texts, finalMeter, absoluteUnitsPerBar);
    return { ...restored, ravoscript };
  });
  const returning = Object.entries(clips.before).map(([id, clip]): [string, ClipRecord] => [
    id,
    Object.hasOwn(clips.after, id) ? clip : inFinalMeter(clip, meter.before),
  ]);

  // An older lane names its effect by the place that this had among the others.
  const lanesOf = ({ tracks, automationLanes }: EntitySnapshots) =>
    byId(Object.values(automationLanes).map((lane) => guardedLane(lane, [...Object.values(tracks), ...live.tracks])));
  const presentLanes = (live.automationLanes ?? []).map((lane) => guardedLane(lane, live.tracks));
  const lanes = onPresent<AutomationLaneRecord>(presentLanes, lanesOf(before), lanesOf(after), (...sides) => {
    const [lane, earlier, later] = sides;
    const points = takeBackPoints(earlier.points, later.points, lane.points);
    return { ...withChangesTakenBack(...sides, LANE_GROUPS), points };
  });

  const project =
    before.project &&
    after.project &&
    withChangesTakenBack(live.project, before.project, after.project, PROJECT_GROUPS, projectDefaults);
  return {
    before: {
      tracks: tracks.before,
      clips: Object.fromEntries(returning),
      automationLanes: lanes.before,
      ...(project && { project }),
    },
    after: {
      tracks: tracks.after,
      // A new track goes with everything that others have put on it.
      clips: { ...clips.after, ...byId(live.clips.filter(isOnCreatedTrack)) },
      automationLanes: { ...lanes.after, ...byId(presentLanes.filter(isOnCreatedTrack)) },
      ...(project && { project: live.project }),
    },
    meter: { before: finalMeter, after: liveMeter },
  };
}

type ById<Entity> = Readonly<Record<string, Entity>>;

/** What others have deleted has no side left, nor has what is already back. */
function onPresent<Entity extends { readonly id: string }>(
  live: readonly Entity[],
  before: ById<Entity>,
  after: ById<Entity>,
  takeBack: (present: Entity, earlier: Entity, later: Entity) => Entity,
): { readonly before: ById<Entity>; readonly after: ById<Entity> } {
  const present = indexById(live);
  const left = Object.values(after).flatMap(({ id }) => present.get(id) ?? []);
  const deleted = Object.values(before).filter(({ id }) => !Object.hasOwn(after, id) && !present.has(id));
  const changed = left.filter(({ id }) => Object.hasOwn(before, id));
  return {
    before: byId([...deleted, ...changed.map((entity) => takeBack(entity, before[entity.id]!, after[entity.id]!))]),
    after: byId(left),
  };
}

function byId<Entity extends { readonly id: string }>(entities: readonly Entity[]): ById<Entity> {
  return Object.fromEntries(entities.map((entity) => [entity.id, entity]));
}

function withChangesTakenBack<Entity extends object>(
  present: Entity,
  earlier: Entity,
  later: Entity,
  groups: readonly FieldGroup[],
  defaults?: Defaults,
): Entity {
  const changed = groups.filter(
    (group) => !group.isDeep && changedGroup({ before: earlier, after: later }, group, defaults),
  );
  const fields = changed.flatMap((group) => group.fields).map((field) => [field, fieldOf(earlier, field)]);
  return withFields(present, Object.fromEntries(fields));
}

/**
 * Settings belong to their instrument: they come back with it, and go with it. Those of an instrument that is still there
 * are taken back knob by knob.
 */
function withSoundTakenBack(
  present: TrackRecord,
  earlier: TrackRecord,
  later: TrackRecord,
): Pick<TrackRecord, "instrumentSource"> {
  const [live, from, to] = [present.instrumentSource, later.instrumentSource, earlier.instrumentSource];
  const [wasChosen, isChosenSince] = [!isSameDevice(earlier, later), !isSameDevice(later, present)];
  if (wasChosen) return isSameDevice(earlier, present) ? {} : { instrumentSource: to ?? {} };
  if (isChosenSince) return { instrumentSource: live ?? {} };
  if (valuesEqual(live, from) || valuesEqual(from, to)) return {};
  return { instrumentSource: carrySound(present, { before: from, mine: to, theirs: live }) };
}

/** Setting by setting, and where others have added or removed effects since, these stay as they are. */
function withEffectsTakenBack(present: TrackRecord, earlier: TrackRecord, later: TrackRecord): TrackRecord["effects"] {
  const [live, from, to] = [readEffects(present.effects), readEffects(later.effects), readEffects(earlier.effects)];
  if (valuesEqual(from, to)) return present.effects;
  const asLeft = live.insertOrder.map((kind) => {
    const changed = Object.entries(from[kind] ?? {}).filter(([name, value]) => !valuesEqual(value, to[kind]?.[name]));
    return [kind, { ...live[kind], ...Object.fromEntries(changed) }];
  });
  const effects = { insertOrder: live.insertOrder, ...Object.fromEntries(asLeft) };
  return restoreEffects(effects, later.effects, earlier.effects, { restored: 0, skipped: 0, meterSkipped: 0 });
}
