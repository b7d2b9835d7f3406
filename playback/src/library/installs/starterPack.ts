import { pageLogger } from "@corvane/page/log";
import { readInstallMeta } from "./catalogSnapshot.ts";
import { localInstrumentAvailable } from "./installableSamples.ts";
import { cancelInstall, install, markBundledInstalled } from "./installInstrument.ts";
import { getStatus, hydrate, isInstalled, notifySubscribers } from "./installRecords.ts";
import { installStore } from "./installStore.ts";

/** What every studio has from its first start, the drums first. */
export const STARTER_PACK_INSTRUMENT_IDS: readonly string[] = Object.freeze([
  "AcousticDrumKit",
  "ElectronicDrumsKit",
  "AcousticGuitar",
  "BassGuitar",
  "ElectricGuitar",
  "ElectricPiano",
  "FeltPiano",
  "GrandPiano",
  "Lofi",
  "SquareSaw",
  "StringEnsemble2",
  "WidePad",
  "WidePluck",
]);

let queue: string[] = [];
/** The queue that is being worked off. After it was cancelled, a new one doesn't wait for its end. */
let running: string[] | null = null;

/** Answers when the downloads have been lined up, not when they have ended. */
export async function seedStarterPackIfNeeded(extraInstrumentIds: readonly string[] = []): Promise<void> {
  await hydrate();
  const meta = await readInstallMeta();
  for (const id of new Set([...STARTER_PACK_INSTRUMENT_IDS, ...extraInstrumentIds.filter(Boolean)])) {
    if (["installed", "installing"].includes(getStatus(id))) continue;
    if (await localInstrumentAvailable(id)) await markBundledInstalled(id);
    else if (!queue.includes(id)) queue.push(id);
  }
  if (!meta.starterPackSeeded) await installStore.putMeta({ ...meta, starterPackSeeded: true });
  runStarterPackQueue();
}

/** One instrument after the other, so that the first can be played soon. */
async function runStarterPackQueue(): Promise<void> {
  if (running === queue || queue.length === 0) return;
  const own = queue;
  running = own;
  while (own.length > 0) {
    const [id] = own;
    try {
      // The user may have downloaded it meanwhile.
      if (!isInstalled(id)) await install(id);
    } catch (error) {
      pageLogger.warn(`[InstrumentInstallService] Starter pack install failed for ${id}`, error);
    }
    if (own[0] === id) own.shift();
    if (running !== own) return;
    if (own.length === 0) running = null;
    notifySubscribers();
  }
}

/** What the open project plays comes next, after the one that is being downloaded. */
export function hastenStarterPack(instrumentIds: readonly string[]): void {
  const waiting = queue.splice(1);
  const isWanted = (id: string) => instrumentIds.includes(id);
  queue.push(...waiting.filter(isWanted), ...waiting.filter((id) => !isWanted(id)));
}

export const getStarterPackQueue = (): readonly string[] => [...queue];
export const isStarterPackDownloading = (): boolean => running !== null || queue.length > 0;

export function cancelStarterPackQueue(): void {
  const cancelled = queue;
  queue = [];
  running = null;
  for (const id of cancelled.splice(0)) cancelInstall(id);
  notifySubscribers();
}
