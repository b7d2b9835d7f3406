/*
 * Drives a `LiveEngine` without a thread or a sound card. The tests call `play` to fill the ring
 * and take frames out themselves, and reading more than the ring holds makes a dropout. The clock
 * is a function that they supply, so a heavy load is simulated by moving it on with each look.
 * What they check is how far ahead the engine renders, what outlives a new configuration, and when
 * it rests and clears memory.
 */
import { setTimeout } from "node:timers/promises";
import type { AudioEngineCommand, SetTransportCommand } from "@corvane/agent/audioEngine";
import { expect, test } from "vitest";
import { preparePlan } from "../../engine/plan/preparePlan.ts";
import { synthOn } from "../../engine/testing/commands.ts";
import { onsetOf } from "../../engine/testing/measure.ts";
import { planOf, synthNote, trackOf } from "../../engine/testing/plans.ts";
import { CONFIG, RATE } from "../../engine/testing/playing.ts";
import { collectGarbage } from "../device/collectGarbage.ts";
import { LiveEngine } from "./liveEngine.ts";
import { framesAhead, newSoundRing, readSound, skipSound, takeAll, writtenFrames } from "./soundRing.ts";

/**
 * By default the clock stands still, so rendering seems to take no time. A track that fails ends
 * the test.
 */
function openEngine(now = () => 0) {
  const ring = newSoundRing();
  const live = new LiveEngine(ring, CONFIG, { now, onTrackFailure: (_, error) => expect.fail(String(error)) });
  live.open({ leadFrames: 512, isSilent: false });
  return {
    live,
    ring,
    // `fields` is spread last, so `{ playing: false }` turns the start into a stop.
    start(fields: Partial<SetTransportCommand>) {
      const commands = [{ type: "set_transport" as const, playing: true, ...fields }];
      live.applyBatch({ batch: { version: 4, sequence: 1, commands } });
    },
    setTempo(bpm: number) {
      const plan = preparePlan(planOf([trackOf(1, [synthNote(60, 0, 60)])], { bpm }), RATE);
      live.setPlan({ plan, fence: { rendererEpoch: "page-1", audioGeneration: 1 } });
    },
    /** For half a second at the usual rate. */
    play() {
      // Takes whatever the ring holds after each call, so the steps vary and the last one may go a
      // little past the half second.
      for (let taken = 0; taken < RATE / 2; ) {
        live.play();
        const frames = framesAhead(ring);
        skipSound(ring, frames);
        taken += frames;
      }
    },
  };
}

test("a take stays at the beat where it began when the tempo changes meanwhile", () => {
  const { live, ring, start, setTempo, play } = openEngine();
  setTempo(120);
  start({ positionBeats: 8 });
  play();
  const { transportBeats } = live.describe();
  // `play` has just emptied the ring, so the newest written frame is also the one that is heard,
  // and the take should begin at the beat described above.
  live.beginTake({ ringFrame: writtenFrames(ring), delaySeconds: 0 });
  play();
  setTempo(60);
  play();
  const { takeStart } = live.describe();
  // The change to 60 bpm came after the take began, so neither its beat nor its tempo may follow.
  expect(takeStart?.beat).toBeCloseTo(transportBeats!, 3);
  expect(takeStart?.tempoBpm).toBe(120);
  expect(live.endTake()).toEqual(takeStart);
});

test("the song stays in step with a take when there was too little sound for a moment", () => {
  const { live, ring, start, play } = openEngine();
  start({ positionBeats: 0 });
  play();
  live.beginTake({ ringFrame: writtenFrames(ring), delaySeconds: 0 });
  // Where the listener is in the song: the engine's position less the sound that still waits in
  // the ring.
  const heardSeconds = () => live.describe().transportSeconds! - framesAhead(ring) / RATE;
  const before = heardSeconds();
  // The engine is held up, and the card goes on taking sound.
  const missed = framesAhead(ring) + 1000;
  readSound(ring, new Float32Array(missed), new Float32Array(missed));
  let taken = missed;
  // These rounds take another 25,600 frames. In the end the song must have moved on by all that
  // the card asked for, the 1000 frames that were missing included.
  for (let count = 0; count < 100; count++) {
    // `play` returns false while there is more to render, so the empty loop goes on until the ring
    // holds enough.
    while (!live.play());
    readSound(ring, new Float32Array(256), new Float32Array(256));
    taken += 256;
  }
  expect(heardSeconds() - before).toBeCloseTo(taken / RATE, 6);
});

// `lookMs` is how far the clock moves each time the engine reads it, which makes rendering look
// that slow. A block has 128 frames: four make 512, eight make 1024.
test.each([
  { song: "a small song is rendered as it is taken", lookMs: 0, frames: 128 },
  { song: "one that takes much of a core, four blocks at a time", lookMs: 0.5, frames: 512 },
  { song: "one that takes most of a core, eight", lookMs: 2, frames: 1024 },
])("$song", ({ lookMs, frames }) => {
  let ms = 0;
  const { live, ring, start } = openEngine(() => (ms += lookMs));
  start({ positionBeats: 0 });
  const rendered = new Set<number>();
  for (let count = 0; count < 400; count++) {
    const before = writtenFrames(ring);
    while (!live.play());
    // It takes a moment to know how much there is to do.
    if (count > 200) rendered.add(writtenFrames(ring) - before);
    // Half a block is taken in each round, so in some rounds nothing has to be rendered. That is
    // why the set holds 0 beside the one step size.
    skipSound(ring, 64);
  }
  // The default sort compares text, which still puts 0 first.
  expect([...rendered].sort()).toEqual([0, frames]);
});

test("the engine renders further ahead after a dropout, until the song has played without one for long and rests", () => {
  const { live, ring, start, setTempo } = openEngine();
  const leads: number[] = [];
  // Plays for so long without a dropout, then notes the lead in frames.
  const playSeconds = (seconds: number) => {
    for (let taken = 0; taken < seconds * RATE; taken += 256) {
      while (!live.play());
      skipSound(ring, 256);
    }
    leads.push(Math.round(live.describe().leadSeconds * RATE));
  };
  // Asks for 1000 frames more than there are, as a card would while the engine is held up.
  const dropOut = () => {
    const missed = framesAhead(ring) + 1000;
    readSound(ring, new Float32Array(missed), new Float32Array(missed));
  };
  setTempo(120);
  start({ positionBeats: 0 });
  playSeconds(1);
  for (let count = 0; count < 3; count++) {
    dropOut();
    playSeconds(0.1);
  }
  // Each dropout makes the lead half as long again: 512, 768, 1152, 1728. `splice(0)` also empties
  // the list for the next check.
  expect(leads.splice(0)).toEqual([512, 768, 1152, 1728]);
  playSeconds(60);
  start({ playing: false });
  playSeconds(10);
  start({ positionBeats: 100 });
  playSeconds(61);
  // A minute of play and a rest were not enough, and after 61 more seconds the lead still stays
  // while the song plays. It falls only at the rest that follows.
  expect(leads.splice(0)).toEqual([1728, 1728, 1728]);
  start({ playing: false });
  playSeconds(10);
  expect(leads.splice(0)).toEqual([512]);

  // That was too early: it takes longer now.
  start({ playing: true, positionBeats: 0 });
  playSeconds(1);
  dropOut();
  playSeconds(125);
  start({ playing: false });
  playSeconds(10);
  // Before, some 121 seconds of play and a rest brought the lead down. Now 125 seconds and a rest
  // leave it at 768.
  expect(leads).toEqual([512, 768, 768]);
});

test("already the first dropout of a large song lets it be rendered further ahead, but no small one", () => {
  const { live, ring, start } = openEngine();
  // Sets a plan with so many tracks and tells the lead in frames that the engine uses for it.
  const leadOf = (trackCount: number) => {
    const tracks = Array.from({ length: trackCount }, (_, index) => trackOf(index + 1, [synthNote(60, 0, 60)]));
    live.setPlan({ plan: preparePlan(planOf(tracks), RATE), fence: { rendererEpoch: "page-1", audioGeneration: 1 } });
    while (!live.play());
    return Math.round(live.describe().leadSeconds * RATE);
  };
  const before = leadOf(64);
  start({ positionBeats: 0 });
  // What was rendered before the start is silent, and nobody hears a gap in it.
  skipSound(ring, framesAhead(ring));
  while (!live.play());
  const missed = framesAhead(ring) + 1000;
  readSound(ring, new Float32Array(missed), new Float32Array(missed));
  while (!live.play());
  start({ playing: false });
  // The large plan begins with 2048 frames, and one dropout makes that 3072. A single track gets
  // 512 all the same, and the large plan finds its 3072 again when it comes back.
  expect([before, leadOf(64), leadOf(1), leadOf(64)]).toEqual([2048, 3072, 512, 3072]);
});

test("a song that is crowded only while it plays starts as far ahead as its dropouts have led to", () => {
  let ms = 0;
  // Changed as the test goes on: 2 makes the engine look crowded, 0 makes it look free.
  let lookMs = 2;
  const { live, ring, start } = openEngine(() => (ms += lookMs));
  const leadAfter = (seconds: number) => {
    for (let taken = 0; taken < seconds * RATE; taken += 256) {
      while (!live.play());
      skipSound(ring, 256);
    }
    return Math.round(live.describe().leadSeconds * RATE);
  };
  start({ positionBeats: 0 });
  // No plan is set in this test, so a steady tone gives the dropout something to interrupt.
  live.applyBatch({
    batch: {
      version: 4,
      sequence: 2,
      commands: [
        { type: "set_synthetic_source", trackId: 1, enabled: true, waveform: "sine", frequencyHz: 440, gain: 1 },
      ],
    },
  });
  expect(leadAfter(1)).toBe(2048);
  const missed = framesAhead(ring) + 1000;
  readSound(ring, new Float32Array(missed), new Float32Array(missed));
  expect(leadAfter(1)).toBe(3072);
  start({ playing: false });
  lookMs = 0;
  expect(leadAfter(5)).toBe(3072);
  lookMs = 2;
  start({ positionBeats: 0 });
  // The lead is there a hundredth of a second after the start, before the load could have been
  // measured anew for long.
  expect([leadAfter(0.01), leadAfter(1)]).toEqual([3072, 3072]);
});

test("a start that is still to come outlives a change of the sample rate", () => {
  const { live, start, play } = openEngine();
  // Nothing has been played yet, so the start at 0.3 seconds is still awaited when the
  // configuration changes. With the clock at 0.5 seconds, the song should be at beat 8 + 2 × 0.2 =
  // 8.4.
  start({ positionBeats: 8, timeSeconds: 0.3 });
  live.configure({ config: { ...CONFIG, sampleRate: 44_100 }, plan: null });
  expect(live.describe().playing).toBe(false);
  play();
  // Two beats a second.
  expect(live.describe().transportBeats).toBeCloseTo(8 + 2 * (live.describe().scheduleClockSeconds! - 0.3), 3);
});

test("what a hand holds outlives a change of the sample rate", () => {
  const { live, start, setTempo, play } = openEngine();
  const tell = (...commands: AudioEngineCommand[]) => live.applyBatch({ batch: { version: 4, sequence: 2, commands } });
  setTempo(120);
  tell(synthOn(1));
  start({ positionBeats: 0 });
  // The first half second lets a change take effect. The reset then drops the peak so far, so only
  // the second half second is measured.
  const level = () => {
    play();
    tell({ type: "reset_diagnostics" });
    play();
    return live.describe().peakOutput;
  };
  expect(level()).toBeGreaterThan(0.01);
  tell({ type: "hold_automation", trackId: 1, target: { kind: "track", trackId: "1", param: "volume" }, value: -70 });
  expect(level()).toBeLessThan(0.001);
  const plan = preparePlan(planOf([trackOf(1, [synthNote(60, 0, 60)])]), 44_100);
  live.configure({ config: { ...CONFIG, sampleRate: 44_100 }, plan });
  expect(level()).toBeLessThan(0.001);
  // Shows that the quiet comes from the hold and not from a voice that was lost with the old
  // engine.
  expect(live.describe().activeSynthVoiceCount).toBeGreaterThan(0);
});

test("at rest nothing is computed, and a key is heard as soon as ever", () => {
  const { live, ring } = openEngine();
  const playSeconds = (seconds: number) => {
    for (let taken = 0; taken < seconds * RATE; taken += 256) {
      while (!live.play());
      skipSound(ring, 256);
    }
  };
  const send = (command: AudioEngineCommand) =>
    live.applyBatch({ batch: { version: 4, sequence: 1, commands: [command] } });
  // The second round shows that the engine comes to rest again after it has been woken, and wakes
  // just as fast.
  for (let time = 0; time < 2; time++) {
    playSeconds(3);
    expect(live.isIdle).toBe(true);
    send(synthOn(1));
    // With the ring empty, what is taken below was all rendered after the key went down.
    skipSound(ring, framesAhead(ring));
    while (!live.play());
    expect(onsetOf(takeAll(ring)[0], 0)).toBeLessThan(3);
    playSeconds(3);
    // The same three seconds that led to rest before don't do so while the key is held.
    expect(live.isIdle).toBe(false);
    send({ type: "synth_note_off", trackId: 1, voiceId: 1, voiceScope: "monitor" });
  }
});

test("while a file is listened to, nothing interrupts it for tidying up", () => {
  const { live, play } = openEngine();
  const timing = { tempo: 120, timeSignature: { numerator: 4, denominator: 4 }, quantize: "now", loop: false } as const;
  // One second of silence: that the file is playing must keep the engine from its rest, whether or
  // not anything can be heard.
  const file = { id: 1, channels: [new Float32Array(RATE)], sampleRate: RATE, frameCount: RATE };
  const start = { type: "preview_start" as const, previewId: "fb-1", ...timing };
  live.applyBatch({ batch: { version: 4, sequence: 1, commands: [start] }, previewFile: file });
  play();
  expect(live.isAtRest()).toBe(false);
  // With these, two seconds have been played, well past the end of the file.
  for (let halfSeconds = 0; halfSeconds < 3; halfSeconds++) play();
  expect(live.isAtRest()).toBe(true);
});

test("the memory of a long sound that was taken away is cleared as soon as nothing is heard", async () => {
  const { live, start, play } = openEngine();
  const frameCount = 20_000_000;
  // The channel is created in here, so that no variable of the test keeps it alive. The caller
  // gets only a weak reference.
  const addSound = () => {
    // Four bytes for each of 20 million samples, 80 MB in all.
    const channel = new Float32Array(new SharedArrayBuffer(4 * frameCount));
    live.addSample({ id: 1, channels: [channel], sampleRate: RATE, frameCount });
    return new WeakRef(channel);
  };
  const sound = addSound();
  start({ positionBeats: 0 });
  live.removeSample(1);
  // Whoever looks at what a weak reference leads to keeps it until the turn is over.
  await setTimeout();
  // The song is still playing, so clearing has to wait although the sound has been removed.
  expect(live.useRest()).toBe(false);
  live.applyBatch({ batch: { version: 4, sequence: 2, commands: [{ type: "set_transport", playing: false }] } });
  play();
  expect(live.useRest()).toBe(true);
  expect(sound.deref()).toBeUndefined();
  // Nothing is left to clear, so the engine may go to sleep.
  expect(live.useRest()).toBe(false);
});

test("the memory of long files that are listened to without a rest is cleared between them", async () => {
  const { live, play } = openEngine();
  const timing = { tempo: 120, timeSignature: { numerator: 4, denominator: 4 }, quantize: "now", loop: false } as const;
  const frameCount = 20_000_000;
  // Plays only half a second of a much longer file, so the next one starts before the engine can
  // come to rest.
  const listen = () => {
    const channel = new Float32Array(new SharedArrayBuffer(4 * frameCount));
    const start = { type: "preview_start" as const, previewId: "fb-1", ...timing };
    const previewFile = { id: 1, channels: [channel], sampleRate: RATE, frameCount };
    live.applyBatch({ batch: { version: 4, sequence: 1, commands: [start] }, previewFile });
    play();
    return new WeakRef(channel);
  };
  const first = listen();
  for (let files = 0; files < 3; files++) {
    listen();
    // Whoever looks at what a weak reference leads to keeps it until the turn is over.
    await setTimeout();
  }
  // Undefined only when the array is gone. Asking for its length keeps 20 million samples out of
  // the message of a failed test.
  expect(first.deref()?.length).toBeUndefined();
});

test("memory is cleared when a new plan comes, not in the middle of its notes", async () => {
  const { live, setTempo } = openEngine();
  let leftBehind: object | null = { notes: 1 };
  const isKept = new WeakRef(leftBehind);
  // Now it is among the things that are looked through only now and then, which takes longer than the ring lasts.
  collectGarbage();
  // From here on only the weak reference leads to the object.
  leftBehind = null;
  await setTimeout();
  // Between this and the last check nothing is played, so the memory must be cleared without any
  // call of `play`.
  setTempo(120);
  expect(live.isAtRest()).toBe(true);
  expect(isKept.deref()).toBeUndefined();
});
