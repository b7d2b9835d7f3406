/*
 * Plays the plans that the agent package exports as examples and measures what is heard: when
 * sound sets in, which pitches it holds and how levels or modulation move. Each test builds an
 * engine from one plan, starts it at a beat and renders by listening, which moves the engine's
 * time on, so the order of the calls matters.
 */
import {
  playbackPlanAutomationInstrumentMidiLanes,
  playbackPlanAutomationMixLanes,
  playbackPlanContentOffsetClip,
  playbackPlanRestartRegression,
  playbackPlanSimpleSynthClip,
} from "@corvane/agent/audioEngine";
import { expect, test } from "vitest";
import { decibels } from "../dsp/testing/levels.ts";
import { synthOn } from "./testing/commands.ts";
import { levelAt, onsetOf, peakBetween } from "./testing/measure.ts";
import { engineWith, listen, RATE, start } from "./testing/playing.ts";
import { humming } from "./testing/samples.ts";

// The worked examples of the plan format. In all of them a beat lasts half a second.

test("a note that lasts as long as its clip", () => {
  const engine = engineWith(playbackPlanSimpleSynthClip);
  engine.apply(start());
  const sound = listen(engine, 5);
  expect(onsetOf(sound.left) / RATE).toBeLessThan(0.01);
  expect(levelAt(sound.left, 261.6256, RATE, RATE, 3 * RATE)).toBeGreaterThan(0.01);
  expect(peakBetween(sound, 3.9, 4)).toBeGreaterThan(0.01);
  // The note still sounds just before 4 s, which is beat 8, and has 0.3 s to fade before complete
  // silence is expected.
  expect(peakBetween(sound, 4.3, 5)).toBe(0);
});

test("a clip that begins in the middle of its content", () => {
  const engine = engineWith(playbackPlanContentOffsetClip);
  engine.apply(start(11));
  const sound = listen(engine, 1.5);
  // Playing starts at beat 11 and the sound sets in half a second later, so at beat 12.
  expect(onsetOf(sound.left) / RATE).toBeCloseTo(0.5, 2);
  expect(levelAt(sound.left, 329.63, RATE, 0.6 * RATE, 0.95 * RATE)).toBeGreaterThan(0.01);
});

test("two samplers whose later notes sound when playing starts again after the first", () => {
  const engine = engineWith(playbackPlanRestartRegression);
  for (const [id, hz] of [
    [201, 262],
    [202, 392],
    [301, 330],
  ])
    engine.addSample(humming(id, hz, 3));
  engine.apply(start());
  const first = listen(engine, 1).left;
  engine.apply({ type: "set_transport", playing: false });
  listen(engine, 1);
  engine.apply(start(12));
  const later = listen(engine, 1).left;
  const heard = (sound: Float32Array) =>
    [262, 392, 330, 330 * 1.587401052].filter((hz) => levelAt(sound, hz, RATE, 4800) > 0.01);
  expect(heard(first)).toEqual([262, 330]);
  expect(heard(later)).toEqual([392, 330 * 1.587401052]);
});

test("a track that is only automated: a note that is played along moves with it", () => {
  const engine = engineWith(playbackPlanAutomationMixLanes);
  engine.apply(start());
  engine.apply(synthOn(1));
  const { left, right } = listen(engine, 4);
  const levels = (beat: number) => {
    // Two beats make a second, so beat 5 is read from 2.5 s on, over 2400 frames.
    const frame = Math.round((beat / 2) * RATE);
    return [left, right].map((side) => decibels(levelAt(side, 220, RATE, frame, frame + 2400)));
  };
  expect(levels(0.1)[0] - levels(0.1)[1]).toBeGreaterThan(20);
  // Beyond beat 4 it stands on the right; from there to beat 6 the track and the master fall, then the track alone.
  expect(levels(5)[1] - levels(4.1)[1]).toBeCloseTo(-0.9 * (0.75 + 2.25), 0);
  expect(levels(7.5)[1] - levels(6.5)[1]).toBeCloseTo(-0.75, 0);
});

test("a cutoff and a modulation wheel that rise under a held note", () => {
  const engine = engineWith(playbackPlanAutomationInstrumentMidiLanes);
  engine.apply({ type: "set_diagnostics_focus", trackId: 1 });
  engine.apply(start());
  // The times add up: the readings are taken 0.02, 2.02 and 4.02 s after the start, so just past
  // beats 0, 4 and 8.
  const cutoffs = [0.02, 2, 2].map((seconds) => {
    listen(engine, seconds);
    return engine.describe().synthModulation!;
  });
  expect(cutoffs[0].destinations.filterCutoffHz).toBeLessThan(250);
  expect(cutoffs[1].sources.modWheel).toBeCloseTo(0.5, 1);
  expect(cutoffs[1].destinations.filterCutoffHz).toBeGreaterThan(2000);
  expect(cutoffs[2].destinations.filterCutoffHz).toBeGreaterThan(11_000);
});
