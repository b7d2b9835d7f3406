/*
 * Sends random commands to an engine and listens briefly after each, to see that the output stays
 * finite. The choices for one seed come from a single generator, from the command down to the last
 * parameter, so the seed in a failure message is enough to repeat the run. For the same reason one
 * more draw anywhere changes everything after it.
 */
import type { AudioEngineCommand, EffectDescriptor, SynthPatchWire } from "@corvane/agent/audioEngine";
import {
  FX_PARAM_SPECS,
  type ParamSpec,
  SYNTH_INSTRUMENT_PARAM_SPECS,
  SYNTH_LFO_WAVEFORMS,
  SYNTH_MOD_DESTINATION_IDS,
  SYNTH_MOD_SOURCE_IDS,
} from "@corvane/sound-catalog";
import { expect, test } from "vitest";
import { descriptorOf } from "../effects/testing/descriptorOf.ts";
import { patchWith } from "../synth/testing/patches.ts";
import { synthOn } from "./testing/commands.ts";
import { engineWith, listen } from "./testing/playing.ts";

// Any sound that the catalog allows, changed while it sounds. It was this that found an envelope without an end.

const SEEDS = 12;
const CHANGES = 40;

test("no sound within the catalog's ranges is no sound at all, whatever is changed while it is heard", () => {
  for (let seed = 1; seed <= SEEDS; seed++) {
    const { pick, between } = chanceOf(seed);
    const engine = engineWith(null);
    // Functions, so that values are drawn when a command is chosen. Notes stand here twice and
    // make up two of seven picks.
    const commands: (() => AudioEngineCommand)[] = [
      () => ({ type: "set_synth_patch", trackId: 1, patch: anyPatch(), rampMs: pick([0, 10]) }),
      () => ({ type: "set_effect", trackId: 1, slot: pick([0, 1, 2]), effect: pick([null, anyEffect(), anyEffect()]) }),
      () => ({ type: "set_synth_pitch_bend", trackId: 1, value: between(-1, 1) }),
      () => ({ type: "set_synth_mod_wheel", trackId: 1, value: between(0, 1) }),
      () => ({ type: "synth_note_off", trackId: 1, voiceId: pick([1, 2, 3]), voiceScope: "monitor" }),
      anyNote,
      anyNote,
    ];
    for (let change = 0; change < CHANGES; change++) {
      expect(engine.apply(pick(commands)())).toBe(true);
      const { left, right } = listen(engine, between(0.001, 0.04));
      const sum = left.reduce((total, sample, frame) => total + Math.abs(sample) + Math.abs(right[frame]), 0);
      // NaN fails this too, as it is less than nothing, and a single bad sample spoils the whole
      // sum.
      expect(sum, `seed ${seed}, change ${change}`).toBeLessThan(Number.POSITIVE_INFINITY);
    }
    expect(engine.describe().nonFiniteOutputCount, `seed ${seed}`).toBe(0);

    function anyNote(): AudioEngineCommand {
      const note = synthOn(pick([1, 2, 3]), Math.round(between(0, 127)));
      // The random patch is spread last and so replaces the layer's own sound.
      return note.type === "synth_note_on" ? { ...note, layer: { ...note.layer, ...anyPatch() } } : note;
    }

    function anyPatch(): SynthPatchWire {
      const patch = patchWith({ oscB: { enabled: true }, sub: { enabled: true }, noise: { enabled: true } });
      const lfo = () => ({ enabled: true, waveform: pick(SYNTH_LFO_WAVEFORMS), retrigger: pick([true, false]) });
      const loose = { ...patch, filter: { enabled: pick([true, false]) }, lfo1: lfo(), lfo2: lfo() };
      for (const spec of SYNTH_INSTRUMENT_PARAM_SPECS) {
        // An id like "instrument.synth.amp.envelope.sustain" becomes the path
        // "ampEnvelope.sustain"; elsewhere the "amp." is dropped.
        const path = spec.targetId.replace("instrument.synth.", "").replace("amp.envelope", "ampEnvelope");
        put(loose, path.replace("amp.", "").split("."), anyValue(spec));
      }
      const route = () => ({
        source: pick(SYNTH_MOD_SOURCE_IDS),
        target: pick(SYNTH_MOD_DESTINATION_IDS),
        depth: between(-1, 1),
      });
      return { ...(loose as unknown as SynthPatchWire), modMatrix: Array.from({ length: 8 }, route) };
    }

    function anyEffect(): EffectDescriptor {
      // The pick is among parameters, so a kind with many of them comes up more often.
      const { effectKind: kind = "filter" } = pick(FX_PARAM_SPECS);
      const specs = FX_PARAM_SPECS.filter(({ effectKind }) => effectKind === kind);
      return descriptorOf(kind, Object.fromEntries(specs.map((spec) => [spec.targetId.split(".")[2], anyValue(spec)])));
    }

    function anyValue({ min, max }: ParamSpec): number {
      // Half of the picks fall on the ends of the range, where trouble is likeliest.
      return pick([min, max, between(min, max), between(min, max)]);
    }
  }
});

/** Chance that is the same each time. */
function chanceOf(seed: number) {
  let state = seed;
  const next = () => {
    // The unsigned shift keeps the fraction from 0 to just below 1, so pick can't run past its
    // list. Seed 1 first gives about 0.236, which is index 1 of seven commands.
    state = (Math.imul(state, 1_664_525) + 1_013_904_223) >>> 0;
    return state / 2 ** 32;
  };
  return {
    pick: <Item>(items: readonly Item[]): Item => items[Math.floor(next() * items.length)],
    between: (min: number, max: number) => min + next() * (max - min),
  };
}

/**
 * Writes into the record itself and creates the objects that are missing on the way.
 */
function put(record: object, [key, ...rest]: string[], value: number): void {
  const fields = record as Record<string, unknown>;
  if (rest.length === 0) fields[key] = value;
  else {
    fields[key] ??= {};
    put(fields[key] as object, rest, value);
  }
}
