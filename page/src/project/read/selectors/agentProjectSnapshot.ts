/*
 * Turns the app's view and the known transport facts into one plain object for the agent's tools.
 * `buildAgentProjectSnapshot` takes the view apart, copies tracks and clips field by field through
 * `pick`, and adds a device kind to each track. The field lists decide both what is copied and
 * what the types promise, so the two can't drift apart. Nothing is kept between calls: the maps of
 * tracks and clips are built anew each time, while `lists` and the automation lanes are the view's
 * own objects.
 */
import type { ClipRecord, ConfirmedRevision, ProjectMetadataRecord, TrackRecord } from "@corvane/project-ops";
import { type DeviceKind, pickDefined } from "@corvane/sound-catalog";
import type { AppView } from "../../../appState/appView.ts";
import type { CompositionSettings } from "../../../appState/compositionSettings.ts";
import type { ProjectLists } from "../../../appState/projectView.ts";
import { listRecordArmedTrackIds } from "./inputTracks.ts";
import { trackDeviceKind } from "./trackRecords.ts";

/** What the agent is told of the transport, as far as it is known. */
interface AgentTransportFacts {
  readonly loopStart?: number;
  readonly loopEnd?: number;
  readonly isLooping?: boolean;
  readonly masterVolumeDb?: number;
  readonly monitorEnabled?: boolean;
  readonly metronomeEnabled?: boolean;
  readonly countInEnabled?: boolean;
}

/**
 * `automationMode` stands outside `TRACK_FIELDS` because the builder adds it by a rule of its own:
 * only when the track has one.
 */
type AgentTrack = Pick<TrackRecord, (typeof TRACK_FIELDS)[number] | "automationMode"> & {
  readonly deviceKind: DeviceKind;
};
type AgentClip = Pick<ClipRecord, (typeof CLIP_FIELDS)[number]>;

/** The open project as the agent's tools see it. What isn't known is left out. */
export interface AgentProjectSnapshot
  extends Omit<AgentTransportFacts, "isLooping">,
    Partial<Pick<CompositionSettings, "quantization" | "compositionLength">>,
    Pick<ProjectMetadataRecord, "description" | "tags"> {
  readonly projectId: string;
  readonly projectName: string;
  readonly trackId: string | null;
  readonly activeClipId: string | null;
  readonly arrangementCursor: AppView["arrangementCursor"];
  readonly activeCompositionSettings?: Pick<
    CompositionSettings,
    "tempo" | "selectedKey" | "selectedScale" | "timeSignature"
  >;
  /**
   * The transport's `isLooping` under another name.
   */
  readonly loopEnabled?: boolean;
  readonly confirmedRevision?: ConfirmedRevision;
  /**
   * Sorted by id, not in the order of the tracks.
   */
  readonly armedTrackIds: readonly string[];
  /**
   * Left out altogether when both loop bounds are known.
   */
  readonly snapshotWarnings?: readonly { readonly code: string; readonly message: string }[];
  readonly entities: {
    readonly tracks: ReadonlyMap<string, AgentTrack>;
    readonly clips: ReadonlyMap<string, AgentClip>;
    readonly automationLanes: AppView["entities"]["automationLanes"];
  };
  readonly lists: ProjectLists;
}

/**
 * A name added here reaches the agent and the type `AgentTrack` at once. `as const` keeps the
 * names as literals for that type, and `satisfies` refuses one that `TrackRecord` doesn't have.
 */
const TRACK_FIELDS = [
  ...(["id", "name", "projectId", "version", "orderIndex", "recordArmed", "monitorEnabled", "ravoscript"] as const),
  ...(["trackKind", "instrumentId", "presetId", "colorIndex", "volume", "pan", "muted", "solo"] as const),
  ...(["effects", "instrumentSource"] as const),
] as const satisfies readonly (keyof TrackRecord)[];

const CLIP_FIELDS = [
  ...(["id", "trackId", "name", "ravoscript", "version"] as const),
  ...(["startBeat", "lengthBeats", "contentOffsetBeats", "asset", "audioState"] as const),
] as const satisfies readonly (keyof ClipRecord)[];

export function buildAgentProjectSnapshot(view: AppView, transport: AgentTransportFacts): AgentProjectSnapshot {
  const { projectId, projectName, trackId, activeClipId, arrangementCursor, entities, lists } = view;
  // `settings` keeps what isn't named here; quantization and composition length are read from it
  // below, outside `activeCompositionSettings`.
  const { tempo, selectedKey, selectedScale, timeSignature, ...settings } = view.activeCompositionSettings;
  const { loopStart, loopEnd, isLooping: loopEnabled, masterVolumeDb } = transport;
  const { monitorEnabled, metronomeEnabled, countInEnabled } = transport;
  // Tests the type, not the truth, so that a loop from 0 to 16 counts as known. With `loopStart` 4
  // and no end, the 4 is still passed on, together with the warning.
  const knowsLoop = typeof loopStart === "number" && typeof loopEnd === "number";
  // An empty `trackId` becomes null, and the cursor is cut down to its two members. `toSorted`
  // copies, so the order in the view stays as it is.
  return {
    projectId,
    projectName,
    trackId: trackId || null,
    activeClipId,
    arrangementCursor: arrangementCursor && { trackId: arrangementCursor.trackId, beat: arrangementCursor.beat },
    activeCompositionSettings: { tempo, selectedKey, selectedScale, timeSignature },
    ...pickDefined({ loopStart, loopEnd, loopEnabled, masterVolumeDb }),
    ...pickDefined({ monitorEnabled, metronomeEnabled, countInEnabled }),
    quantization: settings.quantization,
    compositionLength: settings.compositionLength,
    confirmedRevision: view.confirmedRevision,
    armedTrackIds: listRecordArmedTrackIds(view).toSorted(),
    ...(!knowsLoop && { snapshotWarnings: [LOOP_BOUNDS_UNAVAILABLE] }),
    entities: {
      tracks: mapValues(entities.tracks, (track) => ({
        ...pick(track, TRACK_FIELDS),
        deviceKind: trackDeviceKind(track),
        ...(track.automationMode && { automationMode: track.automationMode }),
      })),
      clips: mapValues(entities.clips, (clip) => pick(clip, CLIP_FIELDS)),
      automationLanes: entities.automationLanes,
    },
    lists,
  };
}

const LOOP_BOUNDS_UNAVAILABLE = {
  code: "LOOP_BOUNDS_UNAVAILABLE",
  message: "Loop bounds are not available on the current project snapshot.",
};

/**
 * Keys and their order stay the same; only the values are replaced.
 */
const mapValues = <Entity, Told>(entities: ReadonlyMap<string, Entity>, tell: (entity: Entity) => Told) =>
  new Map(Array.from(entities, ([id, entity]) => [id, tell(entity)]));

/**
 * `Object.fromEntries` forgets which key has which type, hence the cast. Fields are read by name,
 * so whatever else the record holds stays out of the snapshot.
 */
const pick = <Entity extends object, Field extends keyof Entity>(entity: Entity, fields: readonly Field[]) =>
  pickDefined(Object.fromEntries(fields.map((field) => [field, entity[field]]))) as Pick<Entity, Field>;
