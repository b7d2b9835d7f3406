/*
 * Lets a view play a sound without giving it to a track, and tells it which one is being tried and
 * what went wrong. Each accepted request takes a number, and only the newest may play or change
 * the state after a wait. Sampled instruments are loaded first, while synth presets go straight to
 * the playback controls.
 */
import { instrumentBaseId, normalizeInstrumentDisplayId } from "@corvane/page/appState";
import { pageLogger } from "@corvane/page/log";
import { getPlaybackControls, type PresetAuditionOptions } from "@corvane/playback/host";
import { instrumentInstallService, instrumentLibrary } from "@corvane/playback/library";
import { isSynthFactoryPresetId, isUserPresetId } from "@corvane/sound-catalog";
import { useRef, useState } from "react";
import { auditionErrorMessage, factoryAuditionDefaults } from "./auditionRules.ts";

/** Plays a note of a sound that no track has to have. */
export function useInstrumentAudition() {
  const [auditionPresetId, setAuditionPresetId] = useState<string | null>(null);
  const [auditionError, setAuditionError] = useState<string | null>(null);
  const latestRequest = useRef(0);

  async function auditionPreset(id: string, options: PresetAuditionOptions = {}): Promise<void> {
    const presetId = normalizeInstrumentDisplayId(id);
    const isBuiltIn = isSynthFactoryPresetId(presetId) || isUserPresetId(presetId);
    // Returns before a number is taken, so asking for an instrument that isn't installed doesn't
    // disturb a running audition.
    if (!isBuiltIn && !instrumentInstallService.isInstalled(instrumentBaseId(presetId))) return;
    latestRequest.current += 1;
    const request = latestRequest.current;
    const isNewest = () => request === latestRequest.current;
    setAuditionPresetId(presetId);
    setAuditionError(null);
    try {
      if (!isBuiltIn) await instrumentLibrary.loadInstrument(instrumentBaseId(presetId));
      // Loading may take long enough for another sound to be asked for. The older one is then
      // dropped without being played.
      if (isNewest()) await play(presetId, isBuiltIn, options);
    } catch (error) {
      const what = isSynthFactoryPresetId(presetId) ? "Factory preset audition" : "Audition";
      pageLogger.error(`[useInstrumentAudition] ${what} failed:`, error);
      if (isNewest()) setAuditionError(auditionErrorMessage(error));
    } finally {
      if (isNewest()) setAuditionPresetId(null);
    }
  }
  return {
    auditionPreset,
    auditionPresetId,
    auditionError,
    isAuditioning: (id: string) => auditionPresetId !== null && normalizeInstrumentDisplayId(id) === auditionPresetId,
    clearAuditionError: () => setAuditionError(null),
  };
}

async function play(presetId: string, isBuiltIn: boolean, options: PresetAuditionOptions): Promise<void> {
  const controls = getPlaybackControls();
  if (!controls && isBuiltIn) {
    throw new Error(`Preset audition unavailable: transport audition bridge missing for "${presetId}"`);
  }
  // A spread copies undefined values too: `{ pitch: undefined }` would wipe out the preset's own
  // pitch, so such entries are removed first.
  const given = Object.fromEntries(Object.entries(options).filter(([, value]) => value !== undefined));
  await controls?.auditionPreset(presetId, { ...factoryAuditionDefaults(presetId), ...given });
}
