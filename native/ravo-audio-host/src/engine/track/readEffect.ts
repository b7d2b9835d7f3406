/*
 * Turns one effect's unchecked settings into a descriptor in three steps: the incoming names and
 * units are mapped to those the shared normalizer reads, the normalizer runs for that one kind,
 * and the result is mapped back. Settings that aren't a record, or are of an unknown kind, end in
 * null before any of this.
 */
import { EFFECT_BUS_IDS, type EffectDescriptor } from "@corvane/agent/audioEngine";
import { clampNumber, isRecord, isTrackEffectKind, normalizeTrackEffects } from "@corvane/sound-catalog";

const MAX_RAMP_MS = 1000;
/** A whole note at 20 beats a minute, which a delay in time with the music may last. */
const MAX_DELAY_SECONDS = 12;
/** What a compressor adds by itself at the lowest threshold. */
const MAX_MAKEUP_DB = 40;

/**
 * Reads an effect's settings, which come unchecked, and brings every value into its range. Null for an unknown effect.
 */
export function readEffect(value: unknown): EffectDescriptor | null {
  if (!isRecord(value) || !isTrackEffectKind(value.kind)) return null;
  const { kind } = value;
  // The spread comes first so that the converted fields win: a `cutoffHz` in the input is replaced
  // by `frequencyHz`, even if that is undefined.
  const params = {
    ...value,
    cutoffHz: value.frequencyHz,
    attackSeconds: secondsOf(value.attackMs),
    releaseSeconds: secondsOf(value.releaseMs),
  };
  const effects = normalizeTrackEffects({ [kind]: params });
  const slot = { enabled: effects[kind].enabled, rampMs: clampNumber(value.rampMs, 0, MAX_RAMP_MS, 10) };
  switch (kind) {
    case "filter": {
      const { cutoffHz, ...filter } = effects.filter;
      return { kind, ...filter, frequencyHz: cutoffHz, ...slot };
    }
    case "compressor": {
      const { attackSeconds, releaseSeconds, ...compressor } = effects.compressor;
      // Read from the raw value again, so that the range here decides: 35 dB stays 35, and 50
      // becomes 40. The normalized gain is only the fallback.
      const makeupDb = clampNumber(value.makeupDb, -MAX_MAKEUP_DB, MAX_MAKEUP_DB, compressor.makeupDb);
      return {
        kind,
        ...compressor,
        attackMs: attackSeconds * 1000,
        releaseMs: releaseSeconds * 1000,
        makeupDb,
        ...slot,
      };
    }
    case "delay": {
      // `syncDivision` is taken out, so the descriptor carries the delay's length only as
      // `timeSeconds`.
      const { syncDivision, ...delay } = effects.delay;
      const timeSeconds = clampNumber(value.timeSeconds, 0, MAX_DELAY_SECONDS, delay.timeSeconds);
      return { kind, ...delay, timeSeconds, sendLevel: delay.wet, busId: EFFECT_BUS_IDS.delay, ...slot };
    }
    case "chorus":
      return { kind, ...effects.chorus, sendLevel: effects.chorus.wet, busId: EFFECT_BUS_IDS.chorus, ...slot };
    case "reverb":
      return { kind, ...effects.reverb, sendLevel: effects.reverb.wet, busId: EFFECT_BUS_IDS.reverb, ...slot };
    case "eq":
      return { kind, ...effects.eq, ...slot };
    case "distortion":
      return { kind, ...effects.distortion, ...slot };
    case "limiter":
      return { kind, ...effects.limiter, ...slot };
    case "spectrum":
      return { kind, ...effects.spectrum, ...slot };
  }
}

/**
 * 250 becomes 0.25. Anything but a number becomes undefined, so a string such as "250" isn't
 * coerced by the division.
 */
function secondsOf(ms: unknown): unknown {
  return typeof ms === "number" ? ms / 1000 : undefined;
}
