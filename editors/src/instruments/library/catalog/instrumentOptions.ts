import { normalizeInstrumentDisplayId } from "@corvane/page/appState";
import {
  canDownloadInstrument,
  canRemoveInstrumentDownload,
  categoryOrMisc,
  deviceKindOfInstrument,
  getInstallStatus,
  type InstallStatus,
  type InstrumentCatalogRow,
} from "@corvane/playback/library";
import {
  type DeviceKind,
  GM_INSTRUMENT_CATEGORIES,
  type GmInstrumentCategory,
  SYNTH_FACTORY_PRESET_CATALOG,
  type SynthFactoryPresetCategory,
} from "@corvane/sound-catalog";

/** A sound that can be chosen for a track. */
export interface InstrumentOption {
  /** As tracks name it. */
  readonly id: string;
  readonly label: string;
  /** As the library names it. */
  readonly instrumentId: string;
  readonly category: GmInstrumentCategory;
  readonly deviceKind: DeviceKind;
  /** Played by the built-in synthesizer. */
  readonly isBasicSynth?: boolean;
  readonly isFactoryPreset?: boolean;
  readonly isUserPreset?: boolean;
  /** Where the name alone doesn't tell it from another. */
  readonly savedAt?: string;
  readonly factoryCategory?: SynthFactoryPresetCategory;
  readonly installStatus: InstallStatus;
  /** In whole percent, while it installs. */
  readonly downloadProgress?: number;
  readonly canDownload: boolean;
  readonly canRemoveDownload: boolean;
}

/** What is true of every sound that needs no samples. */
export const BUILT_IN_SOUND = {
  deviceKind: "synth",
  isBasicSynth: true,
  installStatus: "installed",
  canDownload: false,
  canRemoveDownload: false,
} as const;

export const BASIC_SYNTH_OPTIONS: readonly InstrumentOption[] = [
  { ...BUILT_IN_SOUND, id: "Sine Wave", instrumentId: "Sine Wave", label: "Init", category: "synthLead" },
  ...SYNTH_FACTORY_PRESET_CATALOG.map(({ id, name, category }) => ({
    ...BUILT_IN_SOUND,
    id,
    instrumentId: id,
    label: name,
    category: "misc" as const,
    isFactoryPreset: true,
    factoryCategory: category,
  })),
];

/** `installingId`: what the view itself is installing, so that its row keeps its button. */
export function toInstrumentOption(
  row: InstrumentCatalogRow,
  installingId: string | null,
  usesLocalAssets: boolean,
): InstrumentOption {
  const { id, displayName, category, deviceKind, install } = row;
  return {
    id: normalizeInstrumentDisplayId(id),
    label: displayName,
    instrumentId: id,
    category: categoryOrMisc(category),
    deviceKind: deviceKindOfInstrument({ instrumentId: id, category, deviceKind }),
    installStatus: getInstallStatus(row),
    ...(install?.status === "installing" &&
      install.downloadProgress !== undefined && { downloadProgress: Math.round(install.downloadProgress) }),
    canDownload: canDownloadInstrument(row, installingId),
    canRemoveDownload: canRemoveInstrumentDownload(row, installingId, usesLocalAssets),
  };
}

export type OptionsByFamily = Readonly<Record<GmInstrumentCategory, readonly InstrumentOption[]>>;

const byLabel = new Intl.Collator("en");

/** The sampler's instruments, each family in the order of its names. */
export function groupByFamily(options: readonly InstrumentOption[]): OptionsByFamily {
  const samplers = options
    .filter(
      ({ deviceKind, isBasicSynth, isFactoryPreset }) => deviceKind === "sampler" && !isBasicSynth && !isFactoryPreset,
    )
    .sort((a, b) => byLabel.compare(a.label, b.label));
  return Object.fromEntries(
    GM_INSTRUMENT_CATEGORIES.map((family) => [family, samplers.filter(({ category }) => category === family)]),
  ) as unknown as OptionsByFamily;
}

export const groupByDeviceKind = (
  options: readonly InstrumentOption[],
): Readonly<Record<DeviceKind, readonly InstrumentOption[]>> => ({
  // The built-in synthesizer is the only one: it doesn't play what else the library calls so.
  synth: [...BASIC_SYNTH_OPTIONS],
  sampler: options.filter(({ deviceKind }) => deviceKind === "sampler"),
  drums: options.filter(({ deviceKind }) => deviceKind === "drums"),
});
