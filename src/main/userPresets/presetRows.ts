/*
 * Translates between preset envelopes and rows of the `user_presets` table. Both directions go
 * through `parseUserPresetEnvelope`: a write parses before its statement runs, so a preset that
 * fails leaves the table as it was, and a read parses what the columns hold. Lineage and payload
 * are kept as JSON text.
 */
import { parseUserPresetEnvelope, type UserPresetEnvelope } from "@corvane/sound-catalog";
import type { PresetLibrary } from "./presetLibrary.ts";

export interface UserPresetRow {
  readonly id: string;
  readonly revision: string;
  readonly device_kind: string;
  readonly schema_version: number;
  readonly name: string;
  readonly category: string | null;
  readonly created_at: string;
  readonly updated_at: string;
  readonly lineage_json: string | null;
  readonly payload_json: string;
}

/** Fails on a preset that this build can't play as it was saved. */
export function rowToEnvelope(row: UserPresetRow): UserPresetEnvelope {
  // SQL null turns into undefined for category and lineage, and `envelopeToRow` turns it back.
  // Column text that isn't JSON throws a plain SyntaxError from JSON.parse before the envelope is
  // looked at.
  return parseUserPresetEnvelope({
    id: row.id,
    revision: row.revision,
    deviceKind: row.device_kind,
    schemaVersion: row.schema_version,
    name: row.name,
    category: row.category ?? undefined,
    createdAt: row.created_at,
    updatedAt: row.updated_at,
    lineage: row.lineage_json === null ? undefined : JSON.parse(row.lineage_json),
    payload: JSON.parse(row.payload_json),
  });
}

function envelopeToRow(envelope: UserPresetEnvelope): UserPresetRow {
  return {
    id: envelope.id,
    revision: envelope.revision,
    device_kind: envelope.deviceKind,
    schema_version: envelope.schemaVersion,
    name: envelope.name,
    category: envelope.category ?? null,
    created_at: envelope.createdAt,
    updated_at: envelope.updatedAt,
    lineage_json: envelope.lineage ? JSON.stringify(envelope.lineage) : null,
    payload_json: JSON.stringify(envelope.payload),
  };
}

/** Answers the preset as it is stored. */
export function insertPreset({ db }: PresetLibrary, preset: UserPresetEnvelope): UserPresetEnvelope {
  const envelope = parseUserPresetEnvelope(preset);
  db.prepare(
    `INSERT INTO user_presets (
       id, revision, device_kind, schema_version, name, category, created_at, updated_at, lineage_json, payload_json
     ) VALUES (
       @id, @revision, @device_kind, @schema_version, @name, @category, @created_at, @updated_at, @lineage_json,
       @payload_json
     )`,
  ).run(envelopeToRow(envelope));
  return envelope;
}

/**
 * Device kind, schema version and creation time aren't in the SET list, so a caller has to pass
 * them as stored, or the answer differs from the row. An id without a row changes nothing and
 * raises no error; the repository looks the preset up first for that reason.
 */
export function updatePreset({ db }: PresetLibrary, preset: UserPresetEnvelope): UserPresetEnvelope {
  const envelope = parseUserPresetEnvelope(preset);
  db.prepare(
    `UPDATE user_presets SET revision = @revision, name = @name, category = @category, updated_at = @updated_at,
       lineage_json = @lineage_json, payload_json = @payload_json
     WHERE id = @id`,
  ).run(envelopeToRow(envelope));
  return envelope;
}
