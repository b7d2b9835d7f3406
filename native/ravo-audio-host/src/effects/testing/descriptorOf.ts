/*
 * Builds the message that the engine gets for one effect from a kind and a few catalog parameters.
 * The catalog's normalizer fills in what the caller left out, and the switch then adapts the
 * fields of those kinds that the engine describes in other names or units.
 */
import type { EffectDescriptor } from "@corvane/agent/audioEngine";
import { normalizeTrackEffects, type TrackEffectParams } from "@corvane/sound-catalog";
import type { EffectKind } from "../effectKind.ts";

/** What the engine is sent for an effect that is switched on and, but for these parameters, as it comes. */
export function descriptorOf<Kind extends EffectKind>(
  kind: Kind,
  params: Partial<TrackEffectParams[Kind]> = {},
): EffectDescriptor {
  const effects = normalizeTrackEffects({ [kind]: { enabled: true, ...params } });
  // Spread last in each case, so these two win over parameters of the same name.
  const common = { enabled: effects[kind].enabled, rampMs: 10 };
  switch (kind) {
    case "filter":
      return { kind, ...effects.filter, frequencyHz: effects.filter.cutoffHz, ...common };
    case "compressor": {
      const { attackSeconds, releaseSeconds, ...others } = effects.compressor;
      // An attack of 0.01 seconds is sent as 10.
      return { kind, ...others, attackMs: attackSeconds * 1000, releaseMs: releaseSeconds * 1000, ...common };
    }
    case "chorus":
      return { kind, ...effects.chorus, sendLevel: effects.chorus.wet, busId: 1, ...common };
    case "delay":
      return { kind, ...effects.delay, sendLevel: effects.delay.wet, busId: 2, ...common };
    case "reverb":
      return { kind, ...effects.reverb, sendLevel: effects.reverb.wet, busId: 0, ...common };
    default:
      return { kind, ...effects[kind], ...common } as EffectDescriptor;
  }
}
