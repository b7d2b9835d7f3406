/*
 * Names the channels for keeping, changing and passing on a user's presets. Failures come back as
 * a code and a message, so the page looks at `ok` before it uses a value. Most changes answer with
 * the whole envelope, which saves the page a second call to read it.
 */
import type { SynthPatch, UserPresetEnvelope, UserPresetErrorCode, UserPresetLineage } from "@corvane/sound-catalog";
import { plainChannel } from "./plainEdge.ts";

/** What every preset channel answers: none ever rejects the page's call. */
export type UserPresetChannelResult<Value = unknown> =
  | { readonly ok: true; readonly value?: Value }
  | { readonly ok: false; readonly code: UserPresetErrorCode; readonly message: string };

export interface UserPresetSaveInput {
  name: string;
  category?: UserPresetEnvelope["category"];
  /**
   * Any value compiles here, so the type gives a handler no assurance about the patch's shape.
   */
  patch: unknown;
  lineage?: UserPresetLineage;
}

/**
 * Cancelling is no failure: the page gets `{ ok: true, value: { canceled: true } }` and has to
 * look at both flags.
 */
export type PresetExportAnswer = { canceled: true } | { canceled: false; fileName: string };
export type PresetImportAnswer = { canceled: true } | { canceled: false; envelope: UserPresetEnvelope };

/**
 * `value` is optional even when `ok` is true. A caller of `get` therefore has three cases to
 * handle: an envelope, null and undefined.
 */
type Result<Value> = UserPresetChannelResult<Value>;

export const userPresetsEdge = {
  list: plainChannel<(deviceKind?: string) => Result<UserPresetEnvelope[]>>("userPresets/list", 1),
  get: plainChannel<(id: string) => Result<UserPresetEnvelope | null>>("userPresets/get", 1),
  save: plainChannel<(input: UserPresetSaveInput) => Result<UserPresetEnvelope>>("userPresets/save", 1),
  overwrite: plainChannel<(id: string, input: UserPresetSaveInput) => Result<UserPresetEnvelope>>(
    "userPresets/overwrite",
    2,
  ),
  rename: plainChannel<(id: string, name: string) => Result<UserPresetEnvelope>>("userPresets/rename", 2),
  duplicate: plainChannel<(id: string) => Result<UserPresetEnvelope>>("userPresets/duplicate", 1),
  delete: plainChannel<(id: string) => Result<void>>("userPresets/delete", 1),
  materializeForProject: plainChannel<(id: string, projectId: string) => Result<SynthPatch>>(
    "userPresets/materializeForProject",
    2,
  ),
  exportPreset: plainChannel<(id: string) => Result<PresetExportAnswer>>("userPresets/export", 1),
  importPreset: plainChannel<() => Result<PresetImportAnswer>>("userPresets/import"),
};
