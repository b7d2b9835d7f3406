import { GENERAL_MIDI_PROGRAMS, type MidiPartSound } from "@corvane/midi-shared";
import { instrumentBaseId } from "@corvane/page/appState";
import { errorMessageOf, pageLogger } from "@corvane/page/log";
import { type InstrumentAssignment, resolveInstrumentAssignment } from "@corvane/page/project/read";
import { sleep } from "@corvane/page/time";
import { getInstrumentManifest, instrumentInstallService, type ManifestPreset } from "@corvane/playback/library";
import { GM_INSTRUMENT_CATEGORIES, type GmInstrumentCategory } from "@corvane/sound-catalog";
import { standInNotice } from "./soundNotices.ts";

/** Has every drum of General MIDI, and is small; the kits that are there from the start have 15 keys. */
const FULL_KIT = "StandardKit1";
const STARTER_KIT = "AcousticDrumKit";
/** Those that are as full, by the names that files have for them. */
const OTHER_KITS: Readonly<Record<string, string>> = {
  "Room Kit": "Room",
  "Power Kit": "RockKit",
  "Electronic Kit": "ElectronicKit",
  "Analog Kit": "Tr808",
  "Jazz Kit": "JazzKit",
  "Brush Kit": "BrushKit",
  "Orchestra Kit": "OrchestraKit",
};
/** A download that fails mostly does so at once. What takes longer is on its way, and playing waits for it. */
const LONGEST_WAIT_MS = 3000;

/** Which families can stand in for one of which nothing is here. For organs and flutes there is none. */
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
/** What plays a part that names none, as everywhere. Without it, a piano that was exported here would come back as a sine wave. */
const [UNNAMED = ""] = GENERAL_MIDI_PROGRAMS;

type OnStandIn = (lacking: string, part: MidiPartSound) => void;

/**
 * What is to play the parts of a MIDI file: a whole drum kit, and of the library's instruments those nearest to what the
 * file names. What this computer doesn't have is brought, if it may be; otherwise what it has stands in, where it fits.
 * Those who ask hear for which sounds that is.
 */
export async function chooseDevices(
  parts: readonly MidiPartSound[],
  { mayDownload = true, onStandIn }: { mayDownload?: boolean; onStandIn?: OnStandIn } = {},
): Promise<readonly (InstrumentAssignment | undefined)[]> {
  const presets = await libraryPresets();
  if (mayDownload) {
    const wanted = parts.flatMap(({ instrument, percussion }) => {
      if (percussion) return OTHER_KITS[instrument] ?? FULL_KIT;
      const preset = nearestPreset(instrument || UNNAMED, presets);
      return preset ? instrumentBaseId(preset.id) : [];
    });
    await bringInstruments([...new Set(wanted)].filter((id) => !isComing(id)));
  }
  const melodic = presets.filter(({ deviceKind }) => deviceKind !== "drums");
  const coming = melodic.filter(({ id }) => isComing(instrumentBaseId(id)));
  return parts.map((part) => {
    const { instrument, percussion } = part;
    if (percussion) {
      const kit = OTHER_KITS[instrument] ?? FULL_KIT;
      const playing = [kit, FULL_KIT, STARTER_KIT].find(isComing) ?? kit;
      if (playing !== kit) {
        // As the list of sounds has it, where the user is to look for it.
        const listed = presets.find(({ id }) => instrumentBaseId(id) === kit);
        onStandIn?.(listed?.displayName ?? (instrument || "Standard Kit 1"), part);
      }
      return resolveInstrumentAssignment(playing, "drums");
    }
    const named = nearestPreset(instrument || UNNAMED, melodic);
    // Where nothing is here to stand in, a track names what it lacks: the studio tells of it, and offers to download it.
    const preset = nearestPreset(instrument || UNNAMED, coming) ?? named;
    if (named && preset !== named) onStandIn?.(named.displayName, part);
    return preset && resolveInstrumentAssignment(preset.id, preset.deviceKind);
  });
}

/** For an import that has no other way to say for which sounds something stands in. */
export async function chooseDevicesAndTell(parts: readonly MidiPartSound[], tell: (notice: string) => void) {
  const lacking = new Set<string>();
  const devices = await chooseDevices(parts, { onStandIn: (sound) => lacking.add(sound) });
  for (const notice of standInNotice(lacking)) tell(notice);
  return devices;
}

/** None where there is no library: the notes are imported all the same. */
async function libraryPresets(): Promise<readonly ManifestPreset[]> {
  try {
    await instrumentInstallService.hydrate();
    return (await getInstrumentManifest())?.presets ?? [];
  } catch (error) {
    pageLogger.warn("[chooseDevices] The instruments are unknown:", errorMessageOf(error, "unknown error"));
    return [];
  }
}

/** Also what is still waiting for its turn after the first start. */
const isComing = (instrumentId: string): boolean =>
  instrumentInstallService.isInstalled(instrumentId) || instrumentInstallService.isOnItsWay(instrumentId);

/** Whether a preset that was chosen here will be heard. */
export const isInstrumentComing = (presetId: string): boolean => isComing(instrumentBaseId(presetId));

async function bringInstruments(instrumentIds: readonly string[]): Promise<void> {
  if (instrumentIds.length === 0) return;
  const downloads = instrumentIds.map((id) =>
    instrumentInstallService.install(id).catch((error) => {
      pageLogger.warn(`[chooseDevices] ${id} could not be downloaded:`, errorMessageOf(error, "unknown error"));
    }),
  );
  await Promise.race([Promise.all(downloads), sleep(LONGEST_WAIT_MS)]);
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
