import { listInstrumentPresets, normalizePresetKey } from "@corvane/editors/instruments";
import { instrumentInstallService } from "@corvane/playback/library";
import { isRecord, isSyntheticPresetId, SYNTH_FACTORY_PRESET_CATALOG } from "@corvane/sound-catalog";

interface AssignableInstrument {
  /** By which edit_device finds it. */
  readonly name: string;
  /** How people call it, where that is something else. */
  readonly label?: string;
}

/** The instruments that the agent may put on a track now. */
export async function listAssignableInstruments(clientContext: unknown): Promise<readonly AssignableInstrument[]> {
  const allowedPresetIds = await presetIdsAllowedToAgent(clientContext);
  const taken = new Set<string>();
  const ofSynth = new Set(SYNTH_FACTORY_PRESET_CATALOG.map(({ name }) => normalizePresetKey(name)));
  return (await listInstrumentPresets({ allowedPresetIds })).map(({ presetId, presetName }) => {
    const key = normalizePresetKey(presetName);
    const isFoundByName = !isSyntheticPresetId(presetId) && !taken.has(key);
    taken.add(key);
    if (isFoundByName) return { name: presetName };
    const isSampled = !isSyntheticPresetId(presetId) && ofSynth.has(key);
    return { name: presetId, label: isSampled ? `${presetName}, sampled` : presetName };
  });
}

/** What this computer has, unless the user lets the agent download the rest: then nothing is left out. */
export async function presetIdsAllowedToAgent(clientContext: unknown): Promise<readonly string[] | undefined> {
  const { agentCanDownloadInstruments, installedPresetIds } = isRecord(clientContext) ? clientContext : {};
  if (agentCanDownloadInstruments === true) return undefined;
  const isListed = Array.isArray(installedPresetIds) && installedPresetIds.length > 0;
  const installed: readonly string[] = isListed ? installedPresetIds : await readInstalledPresetIds();
  // The synthesizer's own sounds come with the studio, and are never installed.
  return [...installed, ...SYNTH_FACTORY_PRESET_CATALOG.map(({ id }) => id)];
}

async function readInstalledPresetIds(): Promise<readonly string[]> {
  await instrumentInstallService.hydrate();
  return instrumentInstallService.getAssignablePresetIds();
}
