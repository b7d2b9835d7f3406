// Whoever changes the library, the agent too, also changes what every view shows of it. Who finds a preset gone is told so
// by the list as well.

import type { UserPresetSaveInput } from "@corvane/agent";
import { showChangedUserPresets } from "./userPresetLibrary.ts";
import { askUserPresets, type UserPresetResult } from "./userPresetRequests.ts";

export type { UserPresetSaveInput } from "@corvane/agent";

/**
 * Reading changes nothing, so the list is fetched again only when the preset turns out to be gone.
 */
export const getUserPreset = (id: string) => notingAbsence(askUserPresets(({ get }) => get(id)));
export const materializeUserPreset = (id: string, projectId: string) =>
  notingAbsence(askUserPresets(({ materializeForProject }) => materializeForProject(id, projectId)));

export const saveUserPreset = (input: UserPresetSaveInput) => changing(askUserPresets(({ save }) => save(input)));
export const overwriteUserPreset = (id: string, input: UserPresetSaveInput) =>
  changing(askUserPresets(({ overwrite }) => overwrite(id, input)));
export const renameUserPreset = (id: string, name: string) =>
  changing(askUserPresets(({ rename }) => rename(id, name)));
export const duplicateUserPreset = (id: string) => changing(askUserPresets(({ duplicate }) => duplicate(id)));
/**
 * Takes the whole bridge, because "delete" is a reserved word and can't be a destructured name.
 */
export const deleteUserPreset = (id: string) => changing(askUserPresets((bridge) => bridge.delete(id)));
export const exportUserPreset = (id: string) => changing(askUserPresets(({ exportPreset }) => exportPreset(id)));
export const importUserPreset = () => changing(askUserPresets(({ importPreset }) => importPreset()));

/**
 * Waits for the refresh before it returns, so callers normally find the new list in place. A
 * refresh that fails is logged by showChangedUserPresets and doesn't turn a successful change into
 * a failure. There is one refresh at most: success triggers it here, NOT_FOUND in the inner call.
 */
async function changing<Value>(asked: Promise<UserPresetResult<Value>>): Promise<UserPresetResult<Value>> {
  const result = await notingAbsence(asked);
  if (result.ok) await showChangedUserPresets();
  return result;
}

/**
 * Passes the result on unchanged. Failures with other codes say nothing about the list, so they
 * leave it alone.
 */
async function notingAbsence<Value>(asked: Promise<UserPresetResult<Value>>): Promise<UserPresetResult<Value>> {
  const result = await asked;
  if (!result.ok && result.code === "NOT_FOUND") await showChangedUserPresets();
  return result;
}
