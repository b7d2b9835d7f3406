/*
 * Decides which instrument options a selector lists, in what order, and where a step through the
 * list lands. The text filter comes first in both the ordering and the category overview, so the
 * two agree on what a query matches. Everything here is a pure function of its arguments.
 */
import {
  isSynthFactoryPresetId,
  SYNTH_FACTORY_PRESET_CATEGORY_ORDER,
  type SynthFactoryPresetCategory,
} from "@corvane/sound-catalog";
import type { InstrumentOption } from "../catalog/instrumentOptions.ts";

type Options = readonly InstrumentOption[];

export const isFactoryOption = ({ id, isUserPreset, isFactoryPreset, factoryCategory }: InstrumentOption): boolean =>
  !isUserPreset && Boolean(isFactoryPreset || factoryCategory || isSynthFactoryPresetId(id));

export function filterOptionsByQuery(options: Options, query: string): Options {
  // A blank query becomes "", which every string includes, so all options pass.
  const wanted = query.trim().toLowerCase();
  return options.filter(({ label, id, instrumentId }) =>
    [label, id, instrumentId].some((text) => text.toLowerCase().includes(wanted)),
  );
}

/** The synthesizer's sounds as its list shows them: all, one category, or the user's own. A query looks through all. */
export function orderSynthOptions(
  options: Options,
  query: string,
  category: SynthFactoryPresetCategory | null,
  isUserOnly = false,
): Options {
  const matching = filterOptionsByQuery(options, query);
  const user = matching.filter(({ isUserPreset }) => isUserPreset);
  const factory = matching.filter(isFactoryOption);
  const ofCategory = (list: Options, wanted: SynthFactoryPresetCategory) =>
    list.filter(({ factoryCategory }) => factoryCategory === wanted);
  // Category and user-only views apply just while the query is blank. With both set, user-only
  // wins.
  if (!query.trim()) {
    if (isUserOnly) return user;
    if (category) return [...ofCategory(user, category), ...ofCategory(factory, category)];
  }
  // A user preset or factory sound with this id doesn't count as the initial sound.
  const isInit = (option: InstrumentOption) => option.id === "Sine Wave" && !isFactoryOption(option);
  // The lists overlap on purpose: the last two catch factory sounds without a listed category and
  // whatever else matched, and the Set drops repeats.
  const ordered = [
    ...matching.filter(isInit),
    ...user,
    ...SYNTH_FACTORY_PRESET_CATEGORY_ORDER.flatMap((each) => ofCategory(factory, each)),
    ...factory,
    ...matching,
  ];
  // Each of them stands where it was named first.
  return [...new Set(ordered)];
}

export function visibleFactoryCategories(options: Options, query: string): readonly SynthFactoryPresetCategory[] {
  const matching = filterOptionsByQuery(options, query).filter(isFactoryOption);
  return SYNTH_FACTORY_PRESET_CATEGORY_ORDER.filter((category) =>
    matching.some(({ factoryCategory }) => factoryCategory === category),
  );
}

/** Round and round. From none (-1), to the nearest end. */
export function stepOptionIndex(count: number, index: number, direction: "previous" | "next"): number {
  // Needs a count of at least 1. With 5 options, next turns both -1 and 4 into 0, and previous
  // turns both -1 and 0 into 4.
  if (direction === "next") return (index + 1) % count;
  return index <= 0 ? count - 1 : index - 1;
}
