import { GENERAL_MIDI_PROGRAMS, type MidiPartSound } from "@corvane/midi-shared";
import { instrumentBaseId } from "@corvane/page/appState";
import { errorMessageOf, pageLogger } from "@corvane/page/log";
import { type InstrumentAssignment, resolveInstrumentAssignment } from "@corvane/page/project/read";
import { getInstrumentManifest, instrumentInstallService, type ManifestPreset } from "@corvane/playback/library";
import { GM_INSTRUMENT_CATEGORIES, type GmInstrumentCategory } from "@corvane/sound-catalog";

/** Has every drum of General MIDI, and is small; the kits that are there from the start have 15 keys. */
const FULL_KIT = "StandardKit1";
const STARTER_KIT = "AcousticDrumKit";
/** A download that fails mostly does so at once. What takes longer is on its way, and playing waits for it. */
const LONGEST_WAIT_MS = 3000;

/** Which families can stand in for one of which nothing is installed. For organs and flutes that is a sine wave. */
const KIN: Partial<Record<GmInstrumentCategory, readonly GmInstrumentCategory[]>> = {
  chromaticPercussion: ["piano"],
  strings: ["ensemble"],
  ensemble: ["strings", "synthPad"],
  brass: ["synthLead"],
  reed: ["synthLead"],
  synthPad: ["ensemble"],
  synthEffects: ["synthPad"],
  ethnic: ["guitar"],
};
const PROGRAMS_OF_FAMILY = 8;

/**
 * What is to play the parts of a MIDI file: of the installed instruments those nearest to what the file names, and a
 * whole drum kit, which is brought if it may be. Nothing where none fits.
 */
export async function chooseDevices(
  parts: readonly MidiPartSound[],
  { mayDownload = true } = {},
): Promise<readonly (InstrumentAssignment | undefined)[]> {
  const presets = await comingPresets();
  const kit = parts.some(({ percussion }) => percussion) ? await drumKit(mayDownload) : undefined;
  return parts.map(({ instrument, percussion }) => {
    if (percussion) return kit === undefined ? undefined : resolveInstrumentAssignment(kit, "drums");
    const preset = nearestPreset(instrument, presets);
    return preset && resolveInstrumentAssignment(preset.id, preset.deviceKind);
  });
}

/** None where there is no library: the notes are imported all the same. */
async function comingPresets(): Promise<readonly ManifestPreset[]> {
  try {
    await instrumentInstallService.hydrate();
    const { presets = [] } = (await getInstrumentManifest()) ?? {};
    return presets.filter(({ id }) => isComing(instrumentBaseId(id)));
  } catch (error) {
    pageLogger.warn("[chooseDevices] The instruments are unknown:", errorMessageOf(error, "unknown error"));
    return [];
  }
}

/** Also what is still waiting for its turn after the first start. */
const isComing = (instrumentId: string): boolean =>
  ["installed", "installing"].includes(instrumentInstallService.getStatus(instrumentId)) ||
  instrumentInstallService.getStarterPackQueue().includes(instrumentId);

async function drumKit(mayDownload: boolean): Promise<string | undefined> {
  const fallback = isComing(STARTER_KIT) ? STARTER_KIT : undefined;
  if (isComing(FULL_KIT)) return FULL_KIT;
  if (!mayDownload) return fallback;
  const download = instrumentInstallService.install(FULL_KIT).then(
    () => FULL_KIT,
    (error) => {
      pageLogger.warn(`[chooseDevices] ${FULL_KIT} could not be downloaded:`, errorMessageOf(error, "unknown error"));
      return fallback;
    },
  );
  const patience = new Promise<string>((resolve) => setTimeout(resolve, LONGEST_WAIT_MS, FULL_KIT));
  return Promise.race([download, patience]);
}

/** By the name that General MIDI has for it. */
export function nearestPreset(instrument: string, presets: readonly ManifestPreset[]): ManifestPreset | undefined {
  const program = GENERAL_MIDI_PROGRAMS.indexOf(instrument);
  const family = GM_INSTRUMENT_CATEGORIES[Math.floor(program / PROGRAMS_OF_FAMILY)];
  if (!family) return undefined;
  const distance = (preset: ManifestPreset) => Math.abs(preset.program - program);
  // "Electric Guitar (Jazz)" stands between an acoustic guitar and an electric one.
  const [kind = ""] = instrument.split(" ");
  const isOtherKind = (preset: ManifestPreset) => Number(!GENERAL_MIDI_PROGRAMS[preset.program]?.startsWith(kind));
  for (const category of [family, ...(KIN[family] ?? [])]) {
    const [nearest] = presets
      .filter((preset) => preset.category === category)
      .sort(
        (one, other) =>
          distance(one) - distance(other) || isOtherKind(one) - isOtherKind(other) || one.bank - other.bank,
      );
    if (nearest) return nearest;
  }
  return undefined;
}
