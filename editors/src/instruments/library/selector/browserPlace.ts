import {
  type DeviceKind,
  GM_INSTRUMENT_CATEGORIES,
  GM_INSTRUMENT_CATEGORY_LABELS,
  type GmInstrumentCategory,
  SYNTH_FACTORY_PRESET_CATEGORY_LABEL,
  type SynthFactoryPresetCategory,
} from "@corvane/sound-catalog";
import type { InstrumentOption, OptionsByFamily } from "../catalog/instrumentOptions.ts";
import { filterOptionsByQuery, orderSynthOptions, visibleFactoryCategories } from "./optionLists.ts";

/** Where the user is looking. */
export interface BrowserPlace {
  readonly tab: DeviceKind;
  readonly family: GmInstrumentCategory;
  readonly synthCategory: SynthFactoryPresetCategory;
  /** The user's own synthesizer sounds, in place of a category. */
  readonly isUserList: boolean;
}

export const FIRST_PLACE = { family: "piano", synthCategory: "bass", isUserList: false } as const;

/** The part of a place at which an option is found. */
export function placeOfOption({
  deviceKind,
  category,
  isUserPreset,
  factoryCategory,
}: InstrumentOption): Partial<BrowserPlace> {
  if (deviceKind === "sampler") return { family: category };
  if (isUserPreset) return { isUserList: true };
  return factoryCategory ? { isUserList: false, synthCategory: factoryCategory } : {};
}

export interface BrowserOptions {
  /** The built-in ones, then the user's. */
  readonly synth: readonly InstrumentOption[];
  readonly sampler: OptionsByFamily;
  readonly drums: readonly InstrumentOption[];
}

interface BrowserView {
  /** None for the drums. */
  readonly categories: readonly {
    readonly label: string;
    readonly place: Partial<BrowserPlace>;
    readonly isActive: boolean;
  }[];
  readonly categoriesLabel: string;
  readonly listLabel: string;
  readonly shown: readonly InstrumentOption[];
  /** What the arrow keys go through: more than is shown, where categories follow each other. */
  readonly order: readonly InstrumentOption[];
  /** What "previous" and "next" go through. */
  readonly stepOrder: readonly InstrumentOption[];
}

export function browserView(options: BrowserOptions, place: BrowserPlace, query: string): BrowserView {
  if (place.tab === "synth") return synthView(options.synth, place, query);
  if (place.tab === "sampler") return samplerView(options.sampler, place, query);
  const shown = filterOptionsByQuery(options.drums, query);
  return { categories: [], categoriesLabel: "", listLabel: "Drum kits", shown, order: shown, stepOrder: shown };
}

function synthView(options: readonly InstrumentOption[], place: BrowserPlace, query: string): BrowserView {
  const { isUserList, synthCategory } = place;
  const offered = visibleFactoryCategories(options, query);
  const category = offered.includes(synthCategory) ? synthCategory : (offered[0] ?? null);
  const shown = orderSynthOptions(options, query, category, isUserList);
  return {
    categories: [
      { label: "User", place: { isUserList: true }, isActive: isUserList },
      ...offered.map((each) => ({
        label: SYNTH_FACTORY_PRESET_CATEGORY_LABEL[each],
        place: { isUserList: false, synthCategory: each },
        isActive: !isUserList && each === category,
      })),
    ],
    categoriesLabel: "Synth preset categories",
    listLabel: isUserList ? "User presets" : "Factory presets",
    shown,
    order: shown,
    stepOrder: orderSynthOptions(options, query, null),
  };
}

function samplerView(families: OptionsByFamily, place: BrowserPlace, query: string): BrowserView {
  const filled = GM_INSTRUMENT_CATEGORIES.flatMap((family) => {
    const options = filterOptionsByQuery(families[family], query);
    return options.length > 0 ? [{ family, options }] : [];
  });
  const active = filled.find(({ family }) => family === place.family) ?? filled[0];
  const order = filled.flatMap(({ options }) => options);
  return {
    categories: filled.map(({ family }) => ({
      label: GM_INSTRUMENT_CATEGORY_LABELS[family],
      place: { family },
      isActive: family === active?.family,
    })),
    categoriesLabel: "Sampler categories",
    listLabel: "Sampler instruments",
    shown: active?.options ?? [],
    order,
    stepOrder: order,
  };
}

/** The highlighted row, with what was shown when it was highlighted. */
export interface ActiveOption {
  readonly id: string;
  readonly query: string;
  readonly selectedId: string;
}

/** The row that Enter chooses: the one the user went to, until another query or selection makes a new beginning. */
export function findActiveOption(
  shown: readonly InstrumentOption[],
  active: ActiveOption | null,
  now: Pick<ActiveOption, "query" | "selectedId">,
): InstrumentOption | undefined {
  const stays = active?.query === now.query && active.selectedId === now.selectedId;
  const find = (id: string | undefined) => shown.find((option) => option.id === id);
  return (stays ? find(active.id) : undefined) ?? find(now.selectedId) ?? shown[0];
}
