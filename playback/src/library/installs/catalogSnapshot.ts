import type { DeviceKind } from "@corvane/sound-catalog";
import { drumKitSamplePaths } from "../drums/drumKits.ts";
import { deviceKindOfInstrument, deviceKindOfManifestPreset } from "../manifest/deviceKindOfInstrument.ts";
import { getInstrumentManifest } from "../manifest/instrumentManifest.ts";
import type { InstrumentManifest } from "../manifest/manifestFile.ts";
import { hydrate } from "./installRecords.ts";
import { type InstallBootstrapMeta, installStore } from "./installStore.ts";

/** What can be chosen and downloaded: the library's list without its samples. */
export interface InstrumentCatalogSnapshot {
  readonly version?: number;
  readonly cachedAt: number;
  readonly instruments: readonly (CatalogFacts & { readonly sampleCount: number })[];
  readonly presets: readonly CatalogFacts[];
}

interface CatalogFacts {
  readonly id: string;
  readonly displayName: string;
  /** As the library has it. */
  readonly category?: string;
  readonly deviceKind: DeviceKind;
  readonly description?: string;
}

/** The list as it was when somebody last asked for a fresh one. */
export async function getCatalogSnapshot(): Promise<InstrumentCatalogSnapshot | undefined> {
  try {
    await hydrate();
    return (await installStore.getManifestSnapshot()) ?? (await refreshCatalogSnapshot());
  } catch (error) {
    // The browser opens no store on a full disk. The synthesizer's sounds can be chosen all the same.
    const manifest = await getInstrumentManifest();
    if (!manifest) throw error;
    return snapshotOf(manifest, Date.now());
  }
}

/** Reads the library's list again. When the library can't be reached, the old one stays. */
export async function refreshCatalogSnapshot(): Promise<InstrumentCatalogSnapshot | undefined> {
  await cacheManifestSnapshot();
  return installStore.getManifestSnapshot();
}

export async function cacheManifestSnapshot(): Promise<void> {
  const manifest = await getInstrumentManifest();
  if (!manifest) return;
  const cachedAt = Date.now();
  await installStore.putManifestSnapshot(snapshotOf(manifest, cachedAt));
  const manifestVersion = manifest.version === undefined ? null : String(manifest.version);
  await installStore.putMeta({ ...(await readInstallMeta()), manifestCachedAt: cachedAt, manifestVersion });
}

export const readInstallMeta = async (): Promise<InstallBootstrapMeta> =>
  (await installStore.getMeta()) ?? {
    key: "bootstrap",
    starterPackSeeded: false,
    manifestCachedAt: null,
    manifestVersion: null,
  };

const snapshotOf = ({ version, instruments, presets }: InstrumentManifest, cachedAt: number) => ({
  version,
  cachedAt,
  instruments: instruments.map(({ id, displayName, category, deviceKind, description, samples }) => ({
    id,
    displayName,
    category,
    deviceKind: deviceKindOfInstrument({ instrumentId: id, category, deviceKind }),
    description,
    // The library lists none for the built-in kits.
    sampleCount: samples.length || drumKitSamplePaths(id).length,
  })),
  presets: presets.map((preset) => ({
    id: preset.id,
    displayName: preset.displayName,
    category: preset.category,
    deviceKind: deviceKindOfManifestPreset(preset),
    description: preset.description,
  })),
});
