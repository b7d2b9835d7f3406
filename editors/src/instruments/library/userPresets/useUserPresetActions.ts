/*
 * Joins the shared preset library with the actions of one view. Each action goes through a single
 * runner, which marks what is busy, keeps the failure message for display and hands the result
 * back to the caller. The list itself is refreshed by the client functions, not here.
 */
import { messageOf } from "@corvane/page/log";
import { useState } from "react";
import {
  deleteUserPreset,
  duplicateUserPreset,
  exportUserPreset,
  importUserPreset,
  overwriteUserPreset,
  renameUserPreset,
  saveUserPreset,
  type UserPresetSaveInput,
} from "./userPresetClient.ts";
import type { UserPresetResult } from "./userPresetRequests.ts";
import { useUserPresetLibrary } from "./useUserPresetLibrary.ts";

/** The library with what a view can do to it. One view's failures are its own. */
export function useUserPresetActions() {
  // Renamed so that a failure to read the list stays apart from a failed action.
  const { error: libraryError, ...library } = useUserPresetLibrary();
  /** A preset's id, "import" or "save". */
  const [busyId, setBusyId] = useState<string | null>(null);
  const [actionError, setActionError] = useState<string | null>(null);

  async function run<Value>(busyKey: string, act: () => Promise<UserPresetResult<Value>>) {
    setBusyId(busyKey);
    // A new attempt removes the message of the one before.
    setActionError(null);
    try {
      const result = await act();
      // A refused request is returned as a result, while a thrown error is passed on below. Both
      // leave a message, so callers needn't show one but must still handle the rejection.
      if (!result.ok) setActionError(result.message);
      return result;
    } catch (error) {
      setActionError(messageOf(error, "User preset request failed."));
      throw error;
    } finally {
      setBusyId(null);
    }
  }
  return {
    ...library,
    libraryError,
    busyId,
    actionError,
    clearActionError: () => setActionError(null),
    rename: (id: string, name: string) => run(id, () => renameUserPreset(id, name)),
    duplicate: (id: string) => run(id, () => duplicateUserPreset(id)),
    deletePreset: (id: string) => run(id, () => deleteUserPreset(id)),
    exportPreset: (id: string) => run(id, () => exportUserPreset(id)),
    importPreset: () => run("import", importUserPreset),
    overwrite: (id: string, input: UserPresetSaveInput) => run(id, () => overwriteUserPreset(id, input)),
    saveNew: (input: UserPresetSaveInput) => run("save", () => saveUserPreset(input)),
  };
}
