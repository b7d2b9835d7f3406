import type { GeneratorTypes } from "spessasynth_core";

type Value = (name: keyof typeof GeneratorTypes) => number;

/** Within so short a time a filter's way can't be heard, only where it arrives. */
const SUDDEN_SECONDS = 0.02;
/** Few notes are held for longer. */
const NOTE_SECONDS = 4;
const AUDIBLE_CENTS = 200;
/** Above 18 kHz a filter takes nothing away that anybody hears. */
export const OPEN_CENTS = 1200 * Math.log2(18_000 / 8.176);

/**
 * How the bank moves a sample's pitch and filter, by the manifest's names, and the filter's cutoff in cents, from which
 * it is moved. Many banks open a filter by its envelope for good: that one stands still, which costs the studio less.
 */
export function sampleMotion(value: Value, key: number) {
  const followKey = (time: number, perKey: number) => time + (60 - key) * perKey;
  const hold = followKey(value("holdModEnv"), value("keyNumToModEnvHold"));
  const decay = followKey(value("decayModEnv"), value("keyNumToModEnvDecay"));
  const sustain = Math.min(1000, Math.max(0, value("sustainModEnv")));
  const [toFilter, toPitch] = [Math.round(value("modEnvToFilterFc")), Math.round(value("modEnvToPitch"))];
  const own = value("initialFilterFc");

  const isSudden = seconds(value("delayModEnv")) + seconds(value("attackModEnv")) < SUDDEN_SECONDS;
  const fallen = Math.min(sustain / 1000, Math.max(0, NOTE_SECONDS - seconds(hold)) / seconds(decay));
  const isOpen = Math.min(own, own + toFilter) > OPEN_CENTS;
  const staysAtTop = isOpen || (isSudden && Math.abs(toFilter) * fallen < AUDIBLE_CENTS);
  const [lfoToFilter, lfoToPitch, vibrato] = [
    value("modLfoToFilterFc"),
    value("modLfoToPitch"),
    value("vibLfoToPitch"),
  ];
  return {
    cutoff: staysAtTop ? own + toFilter : own,
    generators: {
      ...((!staysAtTop || toPitch !== 0) && {
        modEnvDelay: value("delayModEnv"),
        modEnvAttack: value("attackModEnv"),
        modEnvHold: hold,
        modEnvDecay: decay,
        modEnvSustain: sustain,
        modEnvRelease: value("releaseModEnv"),
        modEnvToPitch: toPitch,
        modEnvToFilter: staysAtTop ? 0 : toFilter,
      }),
      ...((lfoToFilter !== 0 || lfoToPitch !== 0) && {
        modLfoDelay: value("delayModLFO"),
        modLfoFrequency: value("freqModLFO"),
        modLfoToPitch: lfoToPitch,
        modLfoToFilter: lfoToFilter,
      }),
      ...(vibrato !== 0 && {
        vibLfoDelay: value("delayVibLFO"),
        vibLfoFrequency: value("freqVibLFO"),
        vibLfoToPitch: vibrato,
      }),
    },
  };
}

const seconds = (timecents: number): number => 2 ** (timecents / 1200);
