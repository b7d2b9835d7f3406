// Which preset a card names. A sound that is only near one still has its name.
import {
  EFFECT_PRESET_CATALOG,
  effectPresetIdsForKind,
  type TrackEffectKind,
  type TrackEffectParams,
} from "@corvane/sound-catalog";

/** How far each number may be off; 0 stands for a field that must be the same. */
type Tolerances<Kind extends TrackEffectKind> = { readonly [Field in keyof TrackEffectParams[Kind]]?: number };

const nearest =
  <Kind extends TrackEffectKind>(kind: Kind, fallback: string, tolerances: Tolerances<Kind>) =>
  (settings: TrackEffectParams[Kind]): string => {
    const fields = Object.entries(tolerances) as [keyof TrackEffectParams[Kind], number][];
    const isNear = (id: string) => {
      const preset = EFFECT_PRESET_CATALOG[kind][id]!;
      return fields.every(([field, tolerance]) => {
        const [mine, theirs] = [settings[field], preset[field]];
        return mine === theirs || Math.abs(Number(mine) - Number(theirs)) <= tolerance;
      });
    };
    return effectPresetIdsForKind(kind).find(isNear) ?? fallback;
  };

export const nearestFilterPreset = nearest("filter", "Low Cut", { mode: 0, cutoffHz: 50, q: 0.35, slopeDbOct: 0 });

export const nearestEqPreset = nearest("eq", "Gentle Shelf", { lowDb: 1.25, midDb: 1.25, highDb: 1.25 });

export const nearestChorusPreset = nearest("chorus", "Ensemble", {
  frequencyHz: 0.08,
  delayTimeMs: 0.5,
  depth: 0.08,
  wet: 0.08,
  voices: 0,
  stereoPhaseDeg: 8,
  feedback: 0.08,
});

export const nearestDelayPreset = nearest("delay", "Stereo", {
  mode: 0,
  timeMode: 0,
  timeSeconds: 0.03,
  feedback: 0.05,
  wet: 0.05,
  dampingHz: 250,
});

export const nearestReverbPreset = nearest("reverb", "Plate", {
  decaySeconds: 0.25,
  wet: 0.08,
  preDelayMs: 5,
  size: 0.08,
  dampingHz: 300,
  lowCutHz: 25,
  width: 0.08,
});

/** Of a compressor, and of a limiter below, the threshold and what goes with it make the character. */
export const nearestCompressorPreset = ({ thresholdDb, ratio }: TrackEffectParams["compressor"]): string =>
  Math.abs(thresholdDb + 14) < 1.5 && Math.abs(ratio - 4) < 0.5 ? "Punch" : "Glue";

export const nearestLimiterPreset = ({ thresholdDb, ceilingDb }: TrackEffectParams["limiter"]): string =>
  Math.abs(thresholdDb + 6) < 1.5 && Math.abs(ceilingDb + 0.5) < 0.75 ? "Loud" : "Safety";
