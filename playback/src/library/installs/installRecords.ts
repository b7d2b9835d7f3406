import { pageLogger } from "@corvane/page/log";
import { createEventChannel } from "@corvane/page/store";
import type { InstallStatus, InstrumentInstallRecord } from "./installRecord.ts";
import { installStore } from "./installStore.ts";

// The records in memory are what counts. The store only carries them over to the next start.

let records: ReadonlyMap<string, InstrumentInstallRecord> = new Map();
let isLoaded = false;
let loading: Promise<void> | null = null;
const changed = createEventChannel("instrumentInstalls");

export const subscribe = (listener: () => void): (() => void) => changed.on(listener);
export const notifySubscribers = (): void => changed.emit();

export const isHydrated = (): boolean => isLoaded;

/** Reads the records, once. After a failure the next call tries again. */
export async function hydrate(): Promise<void> {
  if (isLoaded) return;
  loading ??= loadRecords().finally(() => {
    loading = null;
  });
  await loading;
}

async function loadRecords(): Promise<void> {
  await installStore.open();
  const stored = await installStore.getAllInstalls();
  // Whoever was still downloading these is gone with the page that was closed. Without a record they are taken up again,
  // and find the files that had arrived.
  const cutOff = stored.filter(({ status }) => status === "installing");
  for (const { instrumentId } of cutOff) writeBehind(installStore.deleteInstall(instrumentId));
  records = new Map(stored.filter((record) => !cutOff.includes(record)).map((record) => [record.instrumentId, record]));
  isLoaded = true;
}

export const getInstallRecord = (instrumentId: string): InstrumentInstallRecord | undefined =>
  records.get(instrumentId);
export const getAllInstallRecords = (): readonly InstrumentInstallRecord[] => [...records.values()];
export const getStatus = (instrumentId: string): InstallStatus => records.get(instrumentId)?.status ?? "not_installed";
export const isInstalled = (instrumentId: string): boolean => getStatus(instrumentId) === "installed";

export function setInstall(record: InstrumentInstallRecord): void {
  records = new Map(records).set(record.instrumentId, record);
  writeBehind(installStore.putInstall(record));
  changed.emit();
}

/** Subscribers are told by whoever calls. Ends when the record is gone from the disk. */
export async function forgetInstall(instrumentId: string): Promise<void> {
  records = new Map([...records].filter(([id]) => id !== instrumentId));
  await installStore.deleteInstall(instrumentId);
}

export function writeBehind(written: Promise<void>): void {
  written.catch((error) => pageLogger.warn("[InstrumentInstallService] Failed to store an install record", error));
}
