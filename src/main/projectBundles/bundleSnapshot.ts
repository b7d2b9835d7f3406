/*
 * Lets a snapshot in only if it would hold up as a project of the studio.
 * parseProjectBundleSnapshot takes the steps in a fixed order, from the rough shape to the
 * comparison with the manifest. Later steps count on earlier ones: decoding the versions goes
 * through tracks and clips, which the shape check has shown to be arrays. Whichever step fails,
 * the caller gets a ProjectBundleImportError.
 */
import { MAX_BEATS_PER_BAR, meterFeltBeatsPerBar } from "@corvane/midi-shared";
import {
  CLIP_FIELDS,
  contentOf,
  discoverProjectAssets,
  type EngineProjectSnapshot,
  PROJECT_FIELDS,
  parseProjectAssetReferences,
  requireEntityVersion,
  TRACK_FIELDS,
  validateOps,
} from "@corvane/project-ops";
import { automationLaneSchema } from "@corvane/sound-catalog";
import { z } from "zod";
import { validateMigratedAudioSnapshot } from "../localProject/migrations/validateMigratedAudioSnapshot.ts";
import { freshenImportedSnapshotIds } from "../localProject/repository/projects/importedSnapshotIds.ts";
import type { ImportedManifest } from "./bundleManifest.ts";
import { ProjectBundleImportError } from "./importError.ts";
import { withInstrumentValuesInRange } from "./instrumentValues.ts";

const identified = z
  .array(z.looseObject({ id: z.string() }))
  .refine((records) => new Set(records.map(({ id }) => id)).size === records.length, "ids must be unique");

const snapshotShape = z.looseObject({
  projectId: z.string(),
  revision: z.number(),
  project: z.looseObject({ name: z.string() }),
  tracks: identified,
  clips: identified,
  automationLanes: z.array(automationLaneSchema).optional(),
});

/**
 * The project as the studio itself could have made it. Whoever opens it later relies on that, and looks no further. It
 * keeps its ids; the import gives it others.
 */
export function parseProjectBundleSnapshot(value: unknown, manifest: ImportedManifest): EngineProjectSnapshot {
  try {
    // Only checks: what it returns is dropped, and the value itself goes on to the next step.
    snapshotShape.parse(value);
    const decoded = decodeSnapshotVersions(value as EngineProjectSnapshot);
    parseProjectAssetReferences(decoded);
    // Has to come before the checks below, so that they judge the very values that are returned.
    const snapshot = withInstrumentValuesInRange(decoded);
    validateMigratedAudioSnapshot(snapshot);
    assertRecordsMatchOperationSchemas(snapshot);
    assertAssetsListed(snapshot, manifest);
    return snapshot;
  } catch (error) {
    if (error instanceof ProjectBundleImportError) throw error;
    throw new ProjectBundleImportError("Project bundle snapshot is invalid.", "invalid_bundle", error);
  }
}

/** Other programs may have written them as texts. */
export function decodeSnapshotVersions(snapshot: EngineProjectSnapshot): EngineProjectSnapshot {
  const decode = <Entity extends { version: unknown }>(entity: Entity) => ({
    ...entity,
    version: requireEntityVersion(entity.version),
  });
  return { ...snapshot, tracks: snapshot.tracks.map(decode), clips: snapshot.clips.map(decode) };
}

/** Every record has to be one that operations could write. They know entities by UUIDs only, hence the new ids. */
export function assertRecordsMatchOperationSchemas(snapshot: EngineProjectSnapshot): void {
  const { project, tracks, clips, automationLanes = [] } = freshenImportedSnapshotIds(snapshot);
  // Fields that are missing are left out of the updates further down and wouldn't be noticed
  // there, so those that a track or clip must have are asked for here.
  z.array(z.object({ name: z.string(), ravoscript: z.string() })).parse(tracks);
  z.array(z.object({ name: z.string(), ravoscript: z.string(), startBeat: z.number(), lengthBeats: z.number() })).parse(
    clips,
  );
  // Operations take any text for the meter, and one endless bar keeps the window from ever drawing the next song.
  z.number().max(MAX_BEATS_PER_BAR).parse(meterFeltBeatsPerBar(project.timeSignature));
  // Nothing is carried out: the operations are built only to be judged, and then forgotten.
  validateOps([
    { type: "project.update", updates: present(project, PROJECT_CONTENT) },
    ...tracks.map((track) => ({ type: "track.update", trackId: track.id, updates: present(track, TRACK_CONTENT) })),
    ...clips.map((clip) => ({ type: "clip.update", clipId: clip.id, patch: present(clip, CLIP_CONTENT) })),
    ...automationLanes.map((lane) => ({ type: "automation.lane.create", lane })),
  ]);
}

const namesOf = (table: object) => contentOf(table).map(([name]) => name);
const PROJECT_CONTENT = namesOf(PROJECT_FIELDS);
const TRACK_CONTENT = [...namesOf(TRACK_FIELDS), "version", "trackKind"];
const CLIP_CONTENT = namesOf(CLIP_FIELDS);

/**
 * With the names ["name"], a record { id: "t", name: "Bass" } becomes { name: "Bass" }. Fields
 * that are in no table therefore pass unjudged.
 */
const present = (record: object, names: readonly string[]) =>
  Object.fromEntries(Object.entries(record).filter(([name, value]) => value !== undefined && names.includes(name)));

function assertAssetsListed(snapshot: EngineProjectSnapshot, { assets }: ImportedManifest): void {
  const listed = new Map(assets.map((asset) => [asset.assetId, asset]));
  for (const { asset } of discoverProjectAssets(snapshot)) {
    const found = listed.get(asset.assetId);
    // An asset that isn't listed has no hash to match and fails at the first comparison, before
    // its length is read. Assets that are listed but not used by the snapshot are let through.
    if (found?.contentHash !== asset.contentHash || found.byteLength !== asset.byteLength) {
      throw new Error(`The manifest doesn't list the asset "${asset.assetId}" as the snapshot has it`);
    }
  }
}
