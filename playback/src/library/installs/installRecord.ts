import { GM_INSTRUMENT_CATEGORIES, type GmInstrumentCategory } from "@corvane/sound-catalog";
import type { PresetSourceMetadata } from "../presets/presetSource.ts";

/** An instrument without a record isn't installed either. */
export type InstallStatus = "not_installed" | "installing" | "installed" | "failed" | "needs_repair";

/** An instrument whose samples are on this computer, or on their way. */
export interface InstrumentInstallRecord {
  readonly instrumentId: string;
  readonly displayName: string;
  readonly category: GmInstrumentCategory;
  /** "bundled": its files lie beside the page. "downloaded": they are in the sample cache. */
  readonly source: "bundled" | "downloaded";
  readonly status: InstallStatus;
  /** Null until it is. */
  readonly installedAt: number | null;
  readonly sampleCount: number;
  readonly bytesStored?: number;
  readonly manifestVersion?: string;
  /** In percent. */
  readonly downloadProgress?: number;
  readonly error?: string;
  /** By preset id. */
  readonly presetSourceMetadata?: Readonly<Record<string, PresetSourceMetadata>>;
}

export const MISSING_SAMPLES = "Cached samples are missing";

/** What earlier libraries call the families. */
const INSTRUMENT_CATEGORY_ALIASES: Readonly<Record<string, GmInstrumentCategory>> = {
  keys: "piano",
  drumKit: "percussion",
  orchestra: "ensemble",
};

export const normalizeInstrumentCategory = (category: string | undefined): GmInstrumentCategory =>
  category !== undefined && Object.hasOwn(INSTRUMENT_CATEGORY_ALIASES, category)
    ? INSTRUMENT_CATEGORY_ALIASES[category]
    : categoryOrMisc(category);

export const categoryOrMisc = (category: string | undefined): GmInstrumentCategory =>
  GM_INSTRUMENT_CATEGORIES.find((each) => each === category) ?? "misc";

export class InstrumentNotInstalledError extends Error {
  override readonly name = "InstrumentNotInstalledError";
  readonly instrumentId: string;

  constructor(instrumentId: string) {
    super(`Instrument not installed: ${instrumentId}`);
    this.instrumentId = instrumentId;
  }
}

export class SampleNotCachedError extends Error {
  override readonly name = "SampleNotCachedError";
  readonly instrumentId: string;
  readonly samplePath: string;

  constructor(instrumentId: string, samplePath: string) {
    super(`Sample not cached for ${instrumentId}: ${samplePath}`);
    this.instrumentId = instrumentId;
    this.samplePath = samplePath;
  }
}
