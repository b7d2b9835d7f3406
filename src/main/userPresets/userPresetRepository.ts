/*
 * Keeps the user's presets as rows in SQLite and brings them together with their sample files.
 * Saving and importing deal with the samples first and write the row last, so a failure on the way
 * leaves no new preset. Reading goes from the row to a parsed envelope, and export and use in a
 * project then check each sample file as well. The helpers for rows and blobs take the repository
 * itself as their PresetLibrary, so they share its one connection and blob folder.
 */
import { randomUUID } from "node:crypto";
import { mkdirSync } from "node:fs";
import { dirname, join } from "node:path";
import {
  copyUserPresetPatch,
  cutText,
  errorMessage,
  isUserPresetId,
  listEmbeddedUserPresetSampleRefs,
  nextUserPresetRevision,
  normalizeUserPresetName,
  parseRavoPresetFile,
  rewriteEmbeddedToProjectAssets,
  type SynthFactoryPresetCategory,
  type SynthPatch,
  type SynthSampleReference,
  serializeRavoPresetFile,
  USER_PRESET_DEVICE_KIND,
  USER_PRESET_FILE_FORMAT,
  USER_PRESET_FILE_FORMAT_VERSION,
  USER_PRESET_INITIAL_REVISION,
  USER_PRESET_NAME_MAX_LENGTH,
  USER_PRESET_SCHEMA_VERSION,
  type UserPresetEnvelope,
  UserPresetError,
  type UserPresetLineage,
  userPresetExportFileName,
} from "@corvane/sound-catalog";
import Database from "better-sqlite3";
import { PROJECTS_DIR_NAME } from "../localProject/assetFiles/assetPaths.ts";
import { assertProfileNotNewer } from "../localProject/profileGuard.ts";
import {
  CREATE_USER_PRESET_BLOBS_TABLE,
  CREATE_USER_PRESETS_TABLE,
} from "../localProject/repository/schema/userPresetTables.ts";
import { prepareStoredPayload } from "./embeddedSamples.ts";
import { nowIso, type PresetLibrary } from "./presetLibrary.ts";
import { insertPreset, rowToEnvelope, type UserPresetRow, updatePreset } from "./presetRows.ts";
import {
  blobAbsolutePath,
  isContent,
  readVerifiedBlob,
  type Sample,
  type SampleContent,
  storeSample,
} from "./sampleBlobs.ts";

/** A sound as the user saves it from a track. */
export interface UserPresetInput {
  readonly name: string;
  readonly category?: SynthFactoryPresetCategory;
  readonly patch: SynthPatch;
  readonly lineage?: UserPresetLineage;
}

type ProjectSampleReference = Extract<SynthSampleReference, { kind: "projectAsset" }>;

/** Copies a sample's file into a project. */
export type IngestSample = (
  sample: Sample & { readonly sourcePath: string },
) => ProjectSampleReference | Promise<ProjectSampleReference>;

/** The sounds that the user saved under names of their own. They belong to no project. */
export class UserPresetRepository implements PresetLibrary {
  readonly db: Database.Database;
  readonly blobRoot: string;
  readonly projectsBaseDir: string;

  constructor(
    dbPath: string,
    blobRoot: string,
    { projectsBaseDir = join(dirname(dbPath), PROJECTS_DIR_NAME) }: { readonly projectsBaseDir?: string } = {},
  ) {
    this.blobRoot = blobRoot;
    this.projectsBaseDir = projectsBaseDir;
    // Has to come before the database is opened: SQLite creates a missing file but no missing
    // folder, and the blob folder may lie in the same new directory as the database.
    mkdirSync(blobRoot, { recursive: true });
    this.db = new Database(dbPath);
    try {
      assertProfileNotNewer(this.db);
      this.db.pragma("journal_mode = WAL");
      // A preset that was answered has to outlast a power cut too; in this mode, less would leave that to chance.
      this.db.pragma("synchronous = FULL");
      // SQLite keeps this setting and the next for a connection, not in the file, so they are set
      // at each opening. The timeout lets a statement wait up to 5 seconds while another
      // connection holds the lock.
      this.db.pragma("foreign_keys = ON");
      this.db.pragma("busy_timeout = 5000");
      this.db.exec(CREATE_USER_PRESETS_TABLE);
      this.db.exec(CREATE_USER_PRESET_BLOBS_TABLE);
    } catch (error) {
      // The caller gets no object when a constructor throws, so nobody else could close this
      // connection.
      this.db.close();
      throw error;
    }
  }

  close(): void {
    this.db.close();
  }

  /** The one changed last first. A preset that can't be read must not cost the user all the others. */
  list({ deviceKind = USER_PRESET_DEVICE_KIND }: { readonly deviceKind?: string } = {}): UserPresetEnvelope[] {
    // Times are ISO text in UTC, so ordering them as text orders them by time. Presets changed in
    // the same millisecond follow by name regardless of case: "a" comes before "B".
    const rows = this.db
      .prepare<[string], UserPresetRow>(
        "SELECT * FROM user_presets WHERE device_kind = ? ORDER BY updated_at DESC, name COLLATE NOCASE",
      )
      .all(deviceKind);
    const skipped: string[] = [];
    // An unreadable row adds an empty list and so drops out, while its id and reason are gathered
    // for a single warning.
    const presets = rows.flatMap((row) => {
      try {
        return [rowToEnvelope(row)];
      } catch (error) {
        skipped.push(`${row.id}: ${errorMessage(error)}`);
        return [];
      }
    });
    if (skipped.length > 0) {
      console.warn(`[local-project] skipped ${skipped.length} unreadable user preset(s): ${skipped.join("; ")}`);
    }
    return presets;
  }

  /**
   * Null means that no such preset exists. A row that exists but can't be parsed throws instead,
   * and `require` passes that error on, so it isn't mistaken for NOT_FOUND.
   */
  get(id: string): UserPresetEnvelope | null {
    if (!isUserPresetId(id)) return null;
    const row = this.db.prepare<[string], UserPresetRow>("SELECT * FROM user_presets WHERE id = ?").get(id);
    return row ? rowToEnvelope(row) : null;
  }

  require(id: string): UserPresetEnvelope {
    const preset = this.get(id);
    if (!preset) throw new UserPresetError("NOT_FOUND", `Unknown user preset: ${id}`);
    return preset;
  }

  save({ name, category, patch, lineage }: UserPresetInput, now?: Date): UserPresetEnvelope {
    const payload = prepareStoredPayload(this, patch);
    const presetName = normalizeUserPresetName(name);
    // The spread comes first and brings id, revision and times. A name that can't be used has
    // thrown by now, before the insert.
    return insertPreset(this, { ...newPreset(now), name: presetName, category, lineage, payload });
  }

  /** Without a category the preset has none from then on; without a lineage it keeps its own. */
  overwrite(id: string, { name, category, patch, lineage }: UserPresetInput, now?: Date): UserPresetEnvelope {
    const preset = this.require(id);
    const payload = prepareStoredPayload(this, patch);
    // The spread keeps id, device kind and creation time; the fields after it replace the rest.
    // The revision counts up, from "1" to "2" on the first overwrite.
    return updatePreset(this, {
      ...preset,
      revision: nextUserPresetRevision(preset.revision),
      name: normalizeUserPresetName(name),
      category,
      updatedAt: nowIso(now),
      lineage: lineage ?? preset.lineage,
      payload,
    });
  }

  /**
   * The revision stays, because the sound is the same; the new `updatedAt` still moves the preset
   * to the top of the list.
   */
  rename(id: string, name: string, now?: Date): UserPresetEnvelope {
    const preset = this.require(id);
    return updatePreset(this, { ...preset, name: normalizeUserPresetName(name), updatedAt: nowIso(now) });
  }

  duplicate(id: string, now?: Date): UserPresetEnvelope {
    const { name, category, lineage, payload } = this.require(id);
    // A factory origin in the lineage is kept, while an earlier `copiedFromUserPresetId` gives way
    // to the preset copied now. The payload refers to samples by hash, so both presets play the
    // same files and none is copied.
    return insertPreset(this, {
      ...newPreset(now),
      name: duplicateName(name),
      category,
      lineage: { ...lineage, copiedFromUserPresetId: id },
      payload,
    });
  }

  /** Its samples stay: other presets may play them. */
  delete(id: string): void {
    this.require(id);
    this.db.prepare("DELETE FROM user_presets WHERE id = ?").run(id);
  }

  exportToFileContents(id: string): { readonly fileName: string; readonly json: string } {
    const envelope = this.require(id);
    const blobs = listEmbeddedUserPresetSampleRefs(envelope.payload.patch).map(
      ({ contentHash, byteLength, mediaType }) => {
        // A missing or damaged sample throws here, so no text is made for a preset whose sound
        // would be incomplete.
        const bytes = this.readVerifiedBlob(contentHash, byteLength);
        return { contentHash, byteLength, mediaType, bytes };
      },
    );
    const format = USER_PRESET_FILE_FORMAT;
    const formatVersion = USER_PRESET_FILE_FORMAT_VERSION;
    return {
      fileName: userPresetExportFileName(envelope.name),
      json: serializeRavoPresetFile({ format, formatVersion, envelope, blobs }),
    };
  }

  /** Always makes a new preset, also of a file that was imported before. */
  importFromFileContents(text: string, now?: Date): UserPresetEnvelope {
    const { envelope, blobs } = parseRavoPresetFile(parseJson(text));
    for (const { bytes, ...sample } of blobs) {
      // The hash in a preset file is only a statement until the bytes are measured against it.
      // `storeSample` relies on this check, as it takes the bytes for what the sample says.
      if (!isContent(bytes, sample)) {
        throw new UserPresetError("INVALID_PATCH", "Imported sample blob hash did not match the file header.");
      }
      storeSample(this, sample, bytes);
    }
    const { id, name, category, lineage, payload } = envelope;
    // The file's id, revision and times are not taken over; its id lives on only in the lineage.
    // Importing one file twice therefore gives two presets with ids of their own.
    return insertPreset(this, {
      ...newPreset(now),
      name,
      category,
      lineage: { ...lineage, copiedFromUserPresetId: id },
      payload,
    });
  }

  readVerifiedBlob(contentHash: string, byteLength: number): Uint8Array {
    return readVerifiedBlob(this, { contentHash, byteLength });
  }

  /** The preset's patch for a track, with its samples in the track's project. */
  async materializePatchForProject(id: string, ingest: IngestSample): Promise<SynthPatch> {
    const { patch } = this.require(id).payload;
    const samples = listEmbeddedUserPresetSampleRefs(patch);
    if (samples.length === 0) return copyUserPresetPatch(patch);
    const ingested = new Map<string, ProjectSampleReference>();
    for (const { contentHash, byteLength, mediaType } of samples) {
      // The bytes aren't used here. The read makes sure that the file is intact before `ingest`
      // gets its path.
      this.readVerifiedBlob(contentHash, byteLength);
      const sourcePath = blobAbsolutePath(this, contentHash);
      const reference = await ingest({ contentHash, byteLength, mediaType, sourcePath });
      // Checks what the project reports having stored, so the patch isn't pointed at other
      // content.
      if (!isSameContent(reference.asset, { contentHash, byteLength })) {
        throw new UserPresetError("INVALID_PATCH", "Ingested sample hash or length did not match the library blob.");
      }
      // Keyed by content, so two oscillators that play the same sample end up with the same
      // project asset.
      ingested.set(contentHash, reference);
    }
    return rewriteEmbeddedToProjectAssets(patch, ingested);
  }
}

/**
 * Reads the clock once, so a new preset starts with equal creation and change times.
 */
function newPreset(now?: Date) {
  const createdAt = nowIso(now);
  return {
    id: randomUUID(),
    revision: USER_PRESET_INITIAL_REVISION,
    deviceKind: USER_PRESET_DEVICE_KIND,
    schemaVersion: USER_PRESET_SCHEMA_VERSION,
    createdAt,
    updatedAt: createdAt,
  } as const;
}

/** `duplicateName("Warm")` is "Warm copy"; a long name is cut to make room. */
export function duplicateName(name: string): string {
  const suffix = " copy";
  const longest = USER_PRESET_NAME_MAX_LENGTH - suffix.length;
  // A cut can end in a space, and trimming it avoids a double one: if 74 letters and a space
  // remain, the space goes and the result is the 74 letters plus " copy", 79 characters.
  const base = name.length > longest ? cutText(name, longest).trimEnd() : name;
  return `${base}${suffix}`;
}

/**
 * Turns the SyntaxError into a UserPresetError with a message for the user; whether the value is a
 * preset file is left to `parseRavoPresetFile`.
 */
function parseJson(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    throw new UserPresetError("UNSUPPORTED_SCHEMA", "User preset file is not valid JSON.");
  }
}

function isSameContent(one: SampleContent, other: SampleContent): boolean {
  return one.contentHash === other.contentHash && one.byteLength === other.byteLength;
}
