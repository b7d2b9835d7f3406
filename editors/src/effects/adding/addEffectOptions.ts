/*
 * Holds the effects that can be added to a track, each with its words, icon and starting sound,
 * and the search over them. The offers are written by effect kind, so the type check demands an
 * entry for each kind and a start that fits its params. They are flattened once, at load, into
 * options that each carry a ready update for the track's effects. A kind may have several offers,
 * or an empty list when it isn't to be offered.
 */
import type { IconName } from "@corvane/page/ui";
import {
  EFFECT_KIND_LABELS,
  getEffectPresetParams,
  type TrackEffectKind,
  type TrackEffectParams,
  type TrackEffectsUpdate,
} from "@corvane/sound-catalog";

/**
 * The dialog shows its headings in this order, and the type of an option's group is taken from
 * this list, so a new group has to be added here first.
 */
export const ADD_EFFECT_GROUPS = ["Dynamics", "Tone", "Space and time", "Character"] as const;

export interface AddEffectOption {
  readonly key: TrackEffectKind;
  /**
   * Must be unique among the options: the dialog uses it as the row's key, in its element id and
   * to remember the active row.
   */
  readonly label: string;
  readonly description: string;
  readonly group: (typeof ADD_EFFECT_GROUPS)[number];
  readonly icon: IconName;
  /** The sound that the effect begins with. */
  readonly update: TrackEffectsUpdate;
}

/**
 * The type parameter ties the start to the params of one kind, so a reverb's field can't slip into
 * a delay.
 */
interface EffectOffer<Kind extends TrackEffectKind> extends Omit<AddEffectOption, "key" | "label" | "update"> {
  /** Without one, the effect's own name. */
  readonly label?: string;
  /** The sound that it begins with. */
  readonly start: Partial<TrackEffectParams[Kind]>;
}

/** As what each kind is offered, in the order of the menu. */
const OFFERS: { readonly [Kind in TrackEffectKind]: readonly EffectOffer<Kind>[] } = {
  eq: [{ group: "Tone", icon: "fx-eq", description: "Low, mid, and high band shaping.", start: {} }],
  compressor: [
    {
      group: "Dynamics",
      icon: "fx-compressor",
      description: "Dynamic control for punch and consistency.",
      start: { ...getEffectPresetParams("compressor", "Glue") },
    },
  ],
  distortion: [
    {
      group: "Character",
      icon: "fx-distortion",
      description: "Drive and saturation for grit and harmonic edge.",
      start: { amount: 0.24, wet: 0.34 },
    },
  ],
  limiter: [
    {
      group: "Dynamics",
      icon: "fx-limiter",
      description: "Peak protection at the end of the insert chain.",
      start: { ...getEffectPresetParams("limiter", "Safety") },
    },
  ],
  chorus: [
    {
      group: "Character",
      icon: "fx-chorus",
      description: "Animated width and gentle modulation.",
      start: { depth: 0.52, frequencyHz: 0.28, delayTimeMs: 7.5, wet: 0.28, voices: 2, feedback: 0 },
    },
    {
      label: "Flanger",
      group: "Character",
      icon: "fx-flanger",
      description: "Short-delay comb motion with feedback.",
      start: { depth: 0.65, frequencyHz: 0.35, delayTimeMs: 2.5, wet: 0.32, voices: 2, feedback: 0.7 },
    },
  ],
  delay: [
    {
      group: "Space and time",
      icon: "fx-delay",
      description: "Echo repeats with feedback and blend.",
      start: { timeSeconds: 0.25, feedback: 0.28, wet: 0.35, dampingHz: 6000, mode: "stereo", timeMode: "digital" },
    },
  ],
  reverb: [
    {
      group: "Space and time",
      icon: "fx-reverb",
      description: "Tail length and space for the track.",
      start: {
        decaySeconds: 2.8,
        wet: 0.35,
        preDelayMs: 25,
        size: 1.05,
        dampingHz: 5500,
        lowCutHz: 160,
        width: 1.1,
      },
    },
  ],
  filter: [
    {
      group: "Tone",
      icon: "fx-filter",
      description: "Resonant tone shaping before the rest of the chain.",
      start: { mode: "lowpass", cutoffHz: 3400, q: 1.3, mix: 1 },
    },
  ],
  spectrum: [],
};

/**
 * Object.entries keeps the order in which the kinds are written, so that is the order of the
 * options within a group.
 */
export const ADD_EFFECT_OPTIONS: readonly AddEffectOption[] = Object.entries(OFFERS).flatMap(([kind, offers]) => {
  // Object.entries widens the keys to plain strings, though they are the kinds themselves.
  const key = kind as TrackEffectKind;
  // The second chorus offer becomes key "chorus", label "Flanger" and an update of { chorus: {
  // enabled: true, depth: 0.65, ... } }. An empty start, as for the eq, gives an update that only
  // enables the effect.
  return offers.map(({ start, label = EFFECT_KIND_LABELS[key], ...shown }) => ({
    key,
    label,
    ...shown,
    update: { [key]: { enabled: true, ...start } },
  }));
});

/** All words of the query must occur, in any order. */
export function matchesEffectSearch(
  { label, description, group }: Pick<AddEffectOption, "label" | "description" | "group">,
  query: string,
): boolean {
  // The three texts are searched as one, so words may come from different fields: "space echo"
  // finds the delay by its group and its description.
  const text = `${label} ${description} ${group}`.toLowerCase();
  // Parts of words count, so "satur" finds "saturation". An empty query splits into one empty
  // term, which any text includes, and so matches all options.
  return query
    .toLowerCase()
    .split(/\s+/)
    .every((term) => text.includes(term));
}
