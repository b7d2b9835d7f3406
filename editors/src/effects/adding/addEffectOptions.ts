import type { IconName } from "@corvane/page/ui";
import { getEffectPresetParams, type TrackEffectKind, type TrackEffectsUpdate } from "@corvane/sound-catalog";

export const ADD_EFFECT_GROUPS = ["Dynamics", "Tone", "Space and time", "Character"] as const;

export interface AddEffectOption {
  readonly key: TrackEffectKind;
  readonly label: string;
  readonly description: string;
  readonly group: (typeof ADD_EFFECT_GROUPS)[number];
  readonly icon: IconName;
  /** The sound that the effect begins with. */
  readonly update: TrackEffectsUpdate;
}

export const ADD_EFFECT_OPTIONS: readonly AddEffectOption[] = [
  {
    key: "eq",
    label: "EQ",
    group: "Tone",
    icon: "fx-eq",
    description: "Low, mid, and high band shaping.",
    update: { eq: { enabled: true } },
  },
  {
    key: "compressor",
    label: "Compressor",
    group: "Dynamics",
    icon: "fx-compressor",
    description: "Dynamic control for punch and consistency.",
    update: { compressor: { enabled: true, ...getEffectPresetParams("compressor", "Glue") } },
  },
  {
    key: "distortion",
    label: "Distortion",
    group: "Character",
    icon: "fx-distortion",
    description: "Drive and saturation for grit and harmonic edge.",
    update: { distortion: { enabled: true, amount: 0.24, wet: 0.34 } },
  },
  {
    key: "limiter",
    label: "Limiter",
    group: "Dynamics",
    icon: "fx-limiter",
    description: "Peak protection at the end of the insert chain.",
    update: { limiter: { enabled: true, ...getEffectPresetParams("limiter", "Safety") } },
  },
  {
    key: "chorus",
    label: "Chorus",
    group: "Character",
    icon: "fx-chorus",
    description: "Animated width and gentle modulation.",
    update: {
      chorus: { enabled: true, depth: 0.52, frequencyHz: 0.28, delayTimeMs: 7.5, wet: 0.28, voices: 2, feedback: 0 },
    },
  },
  {
    key: "chorus",
    label: "Flanger",
    group: "Character",
    icon: "fx-flanger",
    description: "Short-delay comb motion with feedback.",
    update: {
      chorus: { enabled: true, depth: 0.65, frequencyHz: 0.35, delayTimeMs: 2.5, wet: 0.32, voices: 2, feedback: 0.7 },
    },
  },
  {
    key: "delay",
    label: "Delay",
    group: "Space and time",
    icon: "fx-delay",
    description: "Echo repeats with feedback and blend.",
    update: {
      delay: {
        enabled: true,
        timeSeconds: 0.25,
        feedback: 0.28,
        wet: 0.35,
        dampingHz: 6000,
        mode: "stereo",
        timeMode: "digital",
      },
    },
  },
  {
    key: "reverb",
    label: "Reverb",
    group: "Space and time",
    icon: "fx-reverb",
    description: "Tail length and space for the track.",
    update: {
      reverb: {
        enabled: true,
        decaySeconds: 2.8,
        wet: 0.35,
        preDelayMs: 25,
        size: 1.05,
        dampingHz: 5500,
        lowCutHz: 160,
        width: 1.1,
      },
    },
  },
  {
    key: "filter",
    label: "Filter",
    group: "Tone",
    icon: "fx-filter",
    description: "Resonant tone shaping before the rest of the chain.",
    update: { filter: { enabled: true, mode: "lowpass", cutoffHz: 3400, q: 1.3, mix: 1 } },
  },
];

/** All words of the query must occur, in any order. */
export function matchesEffectSearch(
  { label, description, group }: Pick<AddEffectOption, "label" | "description" | "group">,
  query: string,
): boolean {
  const text = `${label} ${description} ${group}`.toLowerCase();
  return query
    .toLowerCase()
    .split(/\s+/)
    .every((term) => text.includes(term));
}
