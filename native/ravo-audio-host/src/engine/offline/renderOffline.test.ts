/*
 * Renders small songs offline and checks sound, length and figures. Most tests build a job with
 * jobOf and pass it to rendered, which joins the written pieces into one stereo sound. That sound
 * is then compared sample by sample with a live engine or with a render on other threads, where -1
 * means that no sample differs, or it is measured for level, onset or length. The song, its job
 * and its commands are shared by several tests, which therefore copy the job to vary it.
 */
import type { AudioEngineCommand } from "@corvane/agent/audioEngine";
import { expect, test } from "vitest";
import { peakOf } from "../../dsp/testing/levels.ts";
import { descriptorOf } from "../../effects/testing/descriptorOf.ts";
import { levelAt } from "../../effects/testing/sound.ts";
import { preparePlan } from "../plan/preparePlan.ts";
import { firstDifference, onsetOf, part } from "../testing/measure.ts";
import { planOf, region, trackOf } from "../testing/plans.ts";
import { CONFIG, engineWith, listen, RATE, type Sound, start } from "../testing/playing.ts";
import { clickAt, humming } from "../testing/samples.ts";
import { songOf } from "../testing/song.ts";
import { narrowPlan } from "./narrowPlan.ts";
import type { OfflineJob } from "./offlineRun.ts";
import { type OfflineOptions, renderOffline } from "./renderOffline.ts";

const SONG_SECONDS = 6;
const song = songOf(6, SONG_SECONDS);
const limiter = descriptorOf("limiter", { mode: 1, thresholdDb: -1, ceilingDb: -0.3 });
const commands: AudioEngineCommand[] = [
  { type: "set_master", gain: 0.8 },
  { type: "set_output_effect", slot: 0, effect: limiter },
];
const songJob = jobOf(song.plan, SONG_SECONDS, { samples: song.samples, commands });

function jobOf(
  plan: Parameters<typeof preparePlan>[0],
  durationSeconds: number,
  fields: Partial<OfflineJob>,
): OfflineJob {
  // The fields come last, so they replace the empty defaults. The plan is prepared at RATE while
  // the render counts its frames with the config's rate, so the two have to agree.
  return { config: CONFIG, plan: preparePlan(plan, RATE), commands: [], samples: [], durationSeconds, ...fields };
}

async function rendered(job: OfflineJob, options?: OfflineOptions) {
  const parts: (readonly Float32Array[])[] = [];
  // The pieces can be kept without copying, as renderOffline allocates new arrays for each one.
  const result = await renderOffline(job, (channels) => void parts.push(channels), options);
  const sound: Sound = { left: new Float32Array(result.frameCount), right: new Float32Array(result.frameCount) };
  let at = 0;
  // A mono render writes one channel, which then stands for both.
  for (const [left, right = left] of parts) {
    sound.left.set(left, at);
    sound.right.set(right, at);
    at += left.length;
  }
  return { ...result, sound };
}

test("a file is what was heard, to the bit, however often it has been played before", async () => {
  const { sound } = await rendered(songJob, { tailPolicy: { mode: "hard_cut" } });
  const engine = engineWith(null);
  for (const sample of song.samples) engine.addSample(sample);
  engine.setPlan(songJob.plan);
  for (const command of commands) engine.apply(command);
  // The same engine plays the song twice, first starting 7777 frames ahead of its clock and then
  // 128, so the result must not depend on the lead or on what was played before.
  for (const wait of [7777, 128]) {
    engine.apply(start(0, { timeSeconds: (engine.clock + wait) / RATE }));
    const heard = listen(engine, SONG_SECONDS + 0.5);
    // Live sound has the lead and the effects' latency in front of it, so both are lined up at
    // their first sample that isn't 0. If that is frame 8000 live and 100 in the file, the
    // comparison starts at 7900.
    const first = heard.left.findIndex((sample) => sample !== 0) - sound.left.findIndex((sample) => sample !== 0);
    expect(firstDifference(part(heard, first, sound.left.length), sound)).toBe(-1);
    engine.apply({ type: "set_transport", playing: false });
    // Gives the effects time to fall silent, or the first pass would ring into the second.
    listen(engine, 15);
  }
});

test("the tracks sound the same to the bit when several cores render them", async () => {
  const tailPolicy = { mode: "effect_tail" } as const;
  const alone = await rendered(songJob, { threads: 0, tailPolicy });
  const together = await rendered(songJob, { threads: 3, tailPolicy });
  expect(firstDifference(together.sound, alone.sound)).toBe(-1);
  // The sound is already compared above, so it is blanked here and only the figures are left,
  // which must match exactly too.
  expect({ ...together, sound: 0 }).toEqual({ ...alone, sound: 0 });
  expect(alone).toMatchObject({ renderDurationSeconds: SONG_SECONDS, tailWasCut: false, droppedCommands: 0 });
  expect(alone.peakOutput).toBeGreaterThan(0.3);
});

test("tracks that take voices from each other stay together", async () => {
  const job = { ...songJob, config: { ...CONFIG, maxVoices: 8, maxSynthVoices: 6 }, durationSeconds: 2 };
  const [alone, together] = [await rendered(job, { threads: 0 }), await rendered(job, { threads: 3 })];
  expect(firstDifference(together.sound, alone.sound)).toBe(-1);
  // Proves that the low limits change the sound at all. Otherwise the comparison above could pass
  // without a single voice being taken.
  expect(firstDifference(alone.sound, (await rendered({ ...job, config: CONFIG })).sound)).toBeGreaterThan(0);
});

test("an analysis needs only what it is about", async () => {
  const clip = { contentOffsetBeats: 0, startBeat: 0, lengthBeats: 8 };
  const eventLanes = [
    { ...clip, clipId: "low", events: [region(1, 0, 1)] },
    { ...clip, clipId: "high", events: [region(2, 0, 1)] },
  ];
  const plan = planOf([trackOf(1, [region(1, 0, 1)], { eventLanes }), trackOf(2, [region(2, 0, 1)], { solo: true })]);
  const samples = [humming(1, 100, 1), humming(2, 1000, 1)];
  // Tells by pitch what was rendered: the first flag stands for sample 1 at 100 Hz, the second for
  // sample 2 at 1000 Hz.
  const heard = async (target: Parameters<typeof narrowPlan>[1]) => {
    const { sound } = await rendered(jobOf(narrowPlan(plan, target), 1, { samples }));
    return [100, 1000].map((hz) => levelAt(sound.left, hz, RATE, 0, RATE) > 0.1);
  };
  expect(await heard({ kind: "clip", trackId: "track-1", clipId: "low" })).toEqual([true, false]);
  expect(await heard({ kind: "track", trackId: "track-1" })).toEqual([true, true]);
  // In the mix, the solo of track 2 silences track 1 and with it the 100 Hz. The targets above
  // drop track 2, so its solo no longer counts.
  expect(await heard({ kind: "mix" })).toEqual([false, true]);
});

test("a file begins with the music, whatever the effects hold it back by", async () => {
  const effects = [descriptorOf("distortion", { wet: 0, quality: 1 })];
  const plan = planOf([trackOf(1, [region(1, 0, 1)], { effects })]);
  const { sound } = await rendered(jobOf(plan, 1, { commands, samples: [clickAt(1, 0.5, 1)] }));
  // The render starts counting at minus the latency and drops what lies before 0. With a latency
  // of 100 frames, the click leaves the engine at 0.5 * RATE + 100 and still lands at 0.5 * RATE.
  expect(onsetOf(sound.left, 0.01)).toBe(0.5 * RATE);
});

// The song lasts 1 s, so the rest of each length is tail. A hard cut reports no cut tail even
// though the reverb still sounds, because none was wanted.
test.each<[OfflineOptions["tailPolicy"], number, boolean]>([
  [{ mode: "hard_cut" }, 1, false],
  [undefined, 2.75, true],
  [{ mode: "fixed_tail", fixedTailSeconds: 0.5 }, 1.5, true],
  [{ mode: "effect_tail", maxTailSeconds: 2 }, 3, true],
])("with the tail %j it lasts %d s", async (tailPolicy, seconds, tailWasCut) => {
  // The decay of 5 s outlasts the longest tail here, so there is still sound just after each end.
  const effects = [descriptorOf("reverb", { wet: 0.5, decaySeconds: 5 })];
  const plan = planOf([trackOf(1, [region(1, 0, 1)], { effects })]);
  const result = await rendered(jobOf(plan, 1, { samples: [humming(1, 200, 2)] }), { tailPolicy });
  expect(result.frameCount).toBe(seconds * RATE);
  expect(result).toMatchObject({ tailActiveAtCutoff: true, tailWasCut });
});

test("a tail ends when it can no longer be heard", async () => {
  const effects = [descriptorOf("reverb", { wet: 0.5, decaySeconds: 1 })];
  const plan = planOf([trackOf(1, [region(1, 0, 1)], { effects })]);
  const job = jobOf(plan, 1, { samples: [humming(1, 200, 2)] });
  const result = await rendered(job, { tailPolicy: { mode: "effect_tail" }, channels: 1 });
  expect(result.tailDurationSeconds).toBeGreaterThan(1);
  // The level decides this length: quiet sound at the end is held back and, with an effect tail,
  // never written.
  expect(result.tailDurationSeconds).toBeLessThan(2);
  expect(result).toMatchObject({ tailActiveAtCutoff: false, tailWasCut: false });
});

test("a tail follows the automation behind the song's end, as when it is played", async () => {
  const effects = [descriptorOf("reverb", { wet: 0.5, decaySeconds: 5 })];
  // The fall begins where the song's second ends, so only the tail can show whether the lanes go
  // on.
  const points = [
    { timeBeats: 2, value: 0 },
    { timeBeats: 4, value: -30 },
  ];
  const automationLanes = [
    { laneId: "volume", trackId: "track-1", target: { kind: "track", trackId: "track-1", param: "volume" }, points },
    { laneId: "master", trackId: null, target: { kind: "master", param: "gain" }, points },
  ] as const;
  const plan = planOf([trackOf(1, [region(1, 0, 1)], { effects })], { automationLanes: [...automationLanes] });
  const job = jobOf(plan, 1, { samples: [humming(1, 200, 2)] });
  const { sound } = await rendered(job, { tailPolicy: { mode: "fixed_tail", fixedTailSeconds: 1.5 } });
  const engine = engineWith(null);
  for (const sample of job.samples) engine.addSample(sample);
  engine.setPlan(job.plan);
  engine.apply(start());
  // The live sound isn't shifted here, so this holds only while the effects add no latency. 1 s of
  // song and 1.5 s of tail make 2.5 s.
  expect(firstDifference(listen(engine, 2.5), sound)).toBe(-1);
});

test("a song isn't longer for what has been faded out behind its end", async () => {
  const plan = planOf([trackOf(1, [region(1, 0, 0.5)])]);
  const lengthOf = async (songSeconds: number) => {
    const tailPolicy = { mode: "effect_tail", songSeconds } as const;
    return (await rendered(jobOf(plan, 2, { samples: [humming(1, 200, 2)] }), { tailPolicy })).frameCount / RATE;
  };
  // Up to songSeconds even silence is written, but never beyond the job's 2 s, so 3 gives 2.
  expect([await lengthOf(1), await lengthOf(3)]).toEqual([1, 2]);
  // The sound goes on until about 0.5 s, so it is kept as a tail behind the 0.25 s.
  expect(await lengthOf(0.25)).toBeCloseTo(0.5, 1);
});

test("taps hear a track before and after its effects and its fader, the buses and the whole", async () => {
  const effects = [
    descriptorOf("eq", { lowDb: -24, midDb: -24 }),
    descriptorOf("delay", { wet: 0.5, timeSeconds: 0.1, feedback: 0.01, route: "send" }),
  ];
  const plan = planOf([trackOf(1, [region(1, 0, 1)], { effects, gain: 0.5 }), trackOf(2, [region(1, 0, 1)])]);
  const peaks = new Map<string, number>();
  const tap = (name: string) => ({
    write(left: Float32Array, right: Float32Array, from: number, to: number) {
      peaks.set(name, Math.max(peaks.get(name) ?? 0, peakOf(left, from, to), peakOf(right, from, to)));
    },
  });
  const places = { preFx: tap("preFx"), postFx: tap("postFx"), postFader: tap("postFader") };
  // The order matters, as buses are found by their index.
  const buses = ["reverb", "chorus", "delay"].map(tap);
  const taps = { tracks: new Map([[1, places]]), buses, master: tap("master") };
  // Track 1 stays in this thread because it is tapped before its fader, while track 2 can go to
  // the other one.
  await rendered(jobOf(plan, 1, { samples: [humming(1, 60, 2)] }), { taps, threads: 1 });
  const { preFx, postFx, postFader, reverb, delay, master } = Object.fromEntries(peaks);
  // The 0 also shows that the reverb's tap was called; without a call it would be undefined.
  expect([preFx, reverb]).toEqual([expect.closeTo(0.5), 0]);
  // A cut of 24 dB leaves about 0.03 of 0.5.
  expect(postFx).toBeLessThan(0.1);
  expect([postFader / postFx, delay / postFader]).toEqual([expect.closeTo(0.5), expect.closeTo(0.5, 1)]);
  // Track 1 is far too quiet for this by itself, so track 2 must have arrived from its thread.
  expect(master).toBeGreaterThan(0.5);
});

test("a render that is given up ends at once", async () => {
  // The signal is aborted before the start, so the first check in the loop throws, and the threads
  // are still stopped.
  await expect(rendered(songJob, { signal: AbortSignal.abort(), threads: 2 })).rejects.toThrow("aborted");
});

test("a render that several threads fail at fails alone", async () => {
  const plan = planOf([1, 2, 3].map((id) => trackOf(id, [region(1, 0, 1)])));
  // A sample without channels makes rendering fail, and with three equal tracks for three threads,
  // several can fail at once.
  const broken = { ...humming(1, 60, 2), channels: [] };
  await expect(rendered(jobOf(plan, 1, { samples: [broken] }), { threads: 3 })).rejects.toThrow();
  // A later job with threads must still work after the failure.
  const { peakOutput } = await rendered(jobOf(plan, 1, { samples: [humming(1, 60, 2)] }), { threads: 3 });
  expect(peakOutput).toBeGreaterThan(0.5);
});
