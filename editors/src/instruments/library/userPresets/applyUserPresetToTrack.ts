import { normalizeTrackSynthPatch, type SynthPatch, UserPresetError } from "@corvane/sound-catalog";
import type { ChosenSound } from "../../device/chosenSound.ts";
import { getUserPreset, materializeUserPreset } from "./userPresetClient.ts";
import { showChangedUserPresets } from "./userPresetLibrary.ts";
import type { UserPresetResult } from "./userPresetRequests.ts";

/**
 * A user preset as a sound that a track may have. With a project, the preset's own samples become samples of the project.
 * Without a value, the preset had no sound.
 */
export async function applyUserPresetToTrack(
  presetId: string,
  projectId?: string | null,
): Promise<UserPresetResult<ChosenSound>> {
  if (projectId) {
    const result = await materializeUserPreset(presetId, projectId);
    return result.ok ? trackSound(presetId, result.value) : result;
  }
  const result = await getUserPreset(presetId);
  if (!result.ok) return result;
  if (result.value) return trackSound(presetId, result.value.payload.patch);
  await showChangedUserPresets();
  return { ok: false, code: "NOT_FOUND", message: `Unknown user preset: ${presetId}` };
}

function trackSound(presetId: string, patch: SynthPatch | undefined): UserPresetResult<ChosenSound> {
  if (!patch) return { ok: true };
  try {
    const instrumentSource = { synthPatch: normalizeTrackSynthPatch(patch), synthVoice: null };
    return { ok: true, value: { presetId, deviceKind: "synth", instrumentSource } };
  } catch (error) {
    if (error instanceof UserPresetError) return { ok: false, code: error.code, message: error.message };
    throw error;
  }
}
