/*
 * Drives the engine by commands and judges it by what it then renders and reports. A test
 * typically sets up an engine with a plan or with none, applies commands, lets some time pass with
 * listen, and measures level, peak or onset in the sound that comes back. Each listen moves the
 * engine's clock on, so later calls in a test continue where the earlier ones ended, and times
 * given in seconds count from the engine's first frame. The groups cover live notes, the
 * metronome, the transport and previews; single tests at the end cover batches, reset and the
 * transfer of settings to a second engine.
 */
import type { AudioEngineCommand, PlaybackPlan } from "@corvane/agent/audioEngine";
import { describe, expect, test } from "vitest";
import { descriptorOf } from "../effects/testing/descriptorOf.ts";
import { preparePlan } from "./plan/preparePlan.ts";
import { commandsOf } from "./readout/commandsOf.ts";
import { steadyTempo } from "./tempoMap.ts";
import { sampleOn, synthOn } from "./testing/commands.ts";
import { levelAt, onsetOf, peakBetween } from "./testing/measure.ts";
import { planOf, region, synthNote, trackOf } from "./testing/plans.ts";
import { engineWith, listen, RATE, start } from "./testing/playing.ts";
import { humming, sampleOf } from "./testing/samples.ts";
import { Transport } from "./transport.ts";

describe("notes that are played live", () => {
  test("sound at once while the transport stands still, until they are let go", () => {
    const engine = engineWith(null);
    engine.addSample(humming(1, 220, 10));
    expect(engine.apply(synthOn(1))).toBe(true);
    expect(engine.apply({ type: "note_on", layer: sampleOn(1) })).toBe(true);
    const { left } = listen(engine, 0.5);
    expect(levelAt(left, 220, RATE)).toBeGreaterThan(0.4);
    // Live notes belong to the monitor scope, so they count among the active voices but not among
    // those of the playback.
    expect(engine.describe()).toMatchObject({
      activeSamplerVoiceCount: 1,
      activeSynthVoiceCount: 1,
      activePlaybackSamplerVoiceCount: 0,
      activePlaybackSynthVoiceCount: 0,
    });
    engine.apply({ type: "note_off", trackId: 1, voiceId: 1, voiceScope: "monitor" });
    engine.apply({ type: "synth_note_off", trackId: 1, voiceId: 1, voiceScope: "monitor" });
    // The first 0.1 s is left out, because a note that is let go may still fade.
    expect(peakBetween(listen(engine, 0.2), 0.1, 0.2)).toBe(0);
  });

  test("can bring their sample with them, as it comes out of a line of text", () => {
    const engine = engineWith(null);
    const wave = Float32Array.from({ length: 2000 }, (_, frame) => 0.5 * Math.sin(frame / 10));
    const buffer = { id: 7, usage: "instrument", channels: [wave], sampleRate: RATE, frameCount: 2000 };
    // JSON turns a Float32Array into an object with the keys "0", "1" and so on, not into an
    // array. The engine has to rebuild the wave from that form.
    const sent = JSON.parse(JSON.stringify({ type: "register_sample_buffer", buffer }));
    expect(engine.apply(sent)).toBe(true);
    engine.apply({ type: "note_on", layer: sampleOn(1, { bufferId: 7 }) });
    // Each channel carries the wave at 1/√2 of its height: 0.5 × 0.707 is about 0.354.
    expect(peakBetween(listen(engine, 0.05), 0.01, 0.03)).toBeCloseTo(0.5 * Math.SQRT1_2, 2);
    // This has the same shape as a wave that went through JSON, but its value is no number, so the
    // command must fail and not register a broken sample.
    expect(engine.apply({ ...sent, buffer: { ...buffer, channels: [{ 0: "no sound" }] } })).toBe(false);
  });

  test("end by themselves when they say how long they last", () => {
    const engine = engineWith(null);
    engine.addSample(humming(1, 220, 10));
    // No note_off follows. The hold ends after 100 ms, and the check from 0.13 s on leaves 30 ms
    // for the fade.
    engine.apply({ type: "note_on", layer: sampleOn(1, { holdDurationMs: 100 }) });
    const sound = listen(engine, 0.3);
    expect(peakBetween(sound, 0.05, 0.1)).toBeGreaterThan(0.2);
    expect(peakBetween(sound, 0.13, 0.3)).toBe(0);
  });

  test("may be struck in any number at once: those that find no room never begin", () => {
    const engine = engineWith(null);
    engine.addSample(humming(1, 220, 10));
    // All notes are struck before a single block is rendered, so no voice can become free in
    // between. 128 synth notes and 256 sampled ones get a voice; the other 872 and 744 do not, and
    // they aren't counted as rejected either.
    for (let voiceId = 1; voiceId <= 1000; voiceId++) {
      engine.apply(synthOn(voiceId));
      engine.apply({ type: "note_on", layer: sampleOn(voiceId) });
    }
    const voices = { activeSynthVoiceCount: 128, activeSamplerVoiceCount: 256, rejectedNoteOnCount: 0 };
    expect(engine.describe()).toMatchObject(voices);
    // Rendering must not let the surplus notes in later, so the same numbers are expected once
    // more.
    listen(engine, 0.1);
    expect(engine.describe()).toMatchObject(voices);
  });

  test("survive when the project's are killed, and end with those of their own scope", () => {
    const engine = engineWith(planOf([trackOf(1, [synthNote(57, 0, 8)])]));
    engine.apply(start());
    // The project plays note 57, which is 220 Hz, and the live note 69 is 440 Hz. The two scopes
    // can therefore be told apart by pitch in one mixed signal.
    engine.apply(synthOn(1, 69));
    listen(engine, 0.1);
    // Only the playback scope is cut, so 440 Hz has to remain while 220 Hz disappears. Measuring
    // begins at frame 4800, past the fade of the voice that was cut.
    engine.apply({ type: "kill_synth_voices", voiceScope: "playback", resetTails: false });
    const { left } = listen(engine, 0.5);
    expect(levelAt(left, 440, RATE, 4800)).toBeGreaterThan(0.05);
    expect(levelAt(left, 220, RATE, 4800)).toBeLessThan(1e-4);
    engine.apply({ type: "kill_synth_voices", voiceScope: "monitor" });
    expect(peakBetween(listen(engine, 0.1), 0.02, 0.1)).toBe(0);
  });

  test("wait at most a moment, since the page may date them by another clock", () => {
    const engine = engineWith(null);
    engine.addSample(humming(1, 220, 10));
    // 4000 s is much too far ahead to be meant by this engine's clock, so the note sounds at once
    // instead of staying silent for over an hour.
    engine.apply({ type: "note_on", layer: sampleOn(1), timeSeconds: 4000 });
    expect(onsetOf(listen(engine, 0.1).left)).toBeLessThan(50);
    // A time only 0.2 s ahead of the engine's own clock is believed, and the note stays scheduled.
    engine.apply({ type: "note_on", layer: sampleOn(2), timeSeconds: engine.clock / RATE + 0.2 });
    expect(engine.describe().pendingScheduledCommandCount).toBe(1);
  });
});

describe("the metronome", () => {
  const group = "utility-tone:transport-metronome";
  function click(seconds: number): AudioEngineCommand[] {
    const tone = { type: "set_synthetic_source", trackId: 225, waveform: "sine", scheduleGroupId: group } as const;
    // A click is a pair of commands: the tone goes on, and 0.07 s later off. Both carry the
    // group's id, so that they can be taken back together.
    return [
      { ...tone, enabled: true, frequencyHz: 1046.5, gain: 0.18, timeSeconds: seconds },
      { ...tone, enabled: false, gain: 0, timeSeconds: seconds + 0.07 },
    ];
  }

  test("clicks on time, whatever else has the solo", () => {
    const engine = engineWith(null);
    // The solo on track 1 would silence other tracks, but the one that clicks must be exempt.
    engine.apply({ type: "upsert_track", track: { id: 1, gain: 1, pan: 0, mute: false, solo: true } });
    for (const command of click(0.25)) expect(engine.apply(command)).toBe(true);
    const sound = listen(engine, 0.5);
    expect(onsetOf(sound.left) / RATE).toBeCloseTo(0.25, 3);
    expect(peakBetween(sound, 0.26, 0.31)).toBeCloseTo(0.18, 3);
    // The click begins at 0.25 s and ends at 0.32 s, so 5 ms are left for it to fade.
    expect(peakBetween(sound, 0.325, 0.5)).toBe(0);
  });

  test("falls silent when its clicks are taken back, even in the middle of one", () => {
    const engine = engineWith(null);
    for (const command of [...click(0.1), ...click(0.3)]) engine.apply(command);
    listen(engine, 0.12);
    // Four commands were scheduled, for 0.1, 0.17, 0.3 and 0.37 s. After 0.12 s only the first has
    // been carried out, and the tone is on.
    expect(engine.describe().scheduledCommandGroups).toEqual([{ scheduleGroupId: group, pendingCount: 3 }]);
    engine.apply({ type: "clear_scheduled_commands", scheduleGroupId: "utility-tone:transport-count-in" });
    expect(engine.describe().pendingScheduledCommandCount).toBe(3);
    // This also removes the command that would have ended the sounding click at 0.17 s. Clearing
    // must therefore silence the tone itself, or it would go on without end.
    engine.apply({ type: "clear_scheduled_commands", scheduleGroupId: group });
    expect(peakBetween(listen(engine, 0.5), 0.01, 0.5)).toBe(0);
  });
});

describe("the transport", () => {
  const plan = planOf([trackOf(1, [region(1, 0, 8)])]);

  function humEngine(withPlan: PlaybackPlan | null = plan) {
    const engine = engineWith(withPlan);
    engine.addSample(humming(1, 220, 8));
    return engine;
  }

  test("starts at the frame and the beat that it is told", () => {
    const engine = humEngine();
    listen(engine, 0.1);
    // The time is counted from the engine's first frame. As 0.1 s has already been rendered, the
    // start falls 0.4 s into the next stretch.
    engine.apply(start(2, { timeSeconds: 0.5, tempoBpm: 90 }));
    const { left } = listen(engine, 1);
    const recorded = humming(1, 220, 8).channels[0];
    expect(left.subarray(0, 0.4 * RATE).every((sample) => sample === 0)).toBe(true);
    // Beat 2 at 120 bpm is 1 s into the recording, so what sounds at 0.41 s was recorded at 1.01
    // s. The first 10 ms after the start are not compared.
    expect(left.subarray(0.41 * RATE)).toEqual(recorded.subarray(1.01 * RATE, 1.6 * RATE));
    // 0.6 s have been played. At the plan's 120 bpm that makes 2 + 1.2 = 3.2 beats; the 90 bpm of
    // the command would give 2.9, so the plan's tempo prevails.
    expect(engine.describe().transportBeats).toBeCloseTo(3.2, 2);
  });

  test("waits for the plan that a start belongs to, and gives up when it never comes", () => {
    const fence = { rendererEpoch: "page", audioGeneration: 2 };
    const engine = humEngine(null);
    engine.expectPlan(fence);
    // The start names a plan that was announced but isn't there yet. It is put off and counted as
    // a deferral, not dropped.
    engine.apply(start(0, { planFence: fence }));
    expect(peakBetween(listen(engine, 0.2), 0, 0.2)).toBe(0);
    expect(engine.describe()).toMatchObject({
      playing: false,
      fencedPlayDeferrals: 1,
      playbackPlanPreparedGeneration: 2,
    });
    // The plan arrives with the same fence, which sets off the waiting start without another
    // command.
    engine.setPlan(preparePlan(plan, RATE), fence);
    expect(peakBetween(listen(engine, 0.2), 0, 0.2)).toBeCloseTo(0.5);
    expect(engine.describe()).toMatchObject({ playing: true, playIntentsDropped: 0, playbackPlanAppliedGeneration: 2 });

    // Generation 3 is never delivered. Within 3 s the start is given up and counted as dropped,
    // and the earlier playback doesn't go on in its place.
    engine.apply(start(0, { planFence: { ...fence, audioGeneration: 3 } }));
    listen(engine, 3);
    expect(engine.describe()).toMatchObject({ playing: false, playIntentsDropped: 1 });
  });

  test("forgets a start that is stopped before its time", () => {
    const engine = humEngine();
    engine.apply(start(0, { timeSeconds: 0.5 }));
    engine.apply({ type: "set_transport", playing: false });
    expect(peakBetween(listen(engine, 1), 0, 1)).toBe(0);
  });

  test("stands where it was stopped, unless the stop says otherwise", () => {
    const engine = humEngine();
    engine.apply(start(2));
    listen(engine, 0.5);
    engine.apply({ type: "set_transport", playing: false });
    // 0.5 s at 120 bpm is one beat, so the transport has moved from beat 2 to 3.
    expect(engine.describe().transportBeats).toBeCloseTo(3);
    engine.apply({ type: "set_transport", playing: false, positionSeconds: 2 });
    expect(engine.describe()).toMatchObject({ playing: false, transportSeconds: 2 });
  });

  test("loops to the frame", () => {
    const engine = humEngine();
    // At 120 bpm these beats lie at 0.5 s and 1 s. Over 3 s the loop jumps back several times, so
    // an error of a single frame at the jump would show in the comparison below.
    engine.apply({ type: "set_loop_region", enabled: true, startBeats: 1, endBeats: 2 });
    engine.apply(start());
    const { left } = listen(engine, 3);
    // 0.5 s hold 110 cycles, so that the tone goes on without a seam.
    const recorded = humming(1, 220, 8).channels[0];
    const farthest = left.reduce((most, sample, frame) => Math.max(most, Math.abs(sample - recorded[frame])), 0);
    expect(farthest).toBeLessThan(1e-5);
    expect(engine.describe().transportBeats).toBeLessThan(2);
  });

  test("stays at its beat when the tempo changes", () => {
    const engine = humEngine();
    engine.apply(start(2));
    listen(engine, 0.512);
    const { transportBeats } = engine.describe();
    // 0.512 s after beat 2 the transport is at about beat 3.02. At 60 bpm that beat lies at twice
    // as many seconds, so the position has to be converted by beats; keeping the seconds would
    // move the music back.
    engine.setPlan(preparePlan(planOf([trackOf(1, [region(1, 0, 8)])], { bpm: 60 }), RATE));
    expect(engine.describe().transportBeats).toBeCloseTo(transportBeats!, 3);
  });

  test("stays in its loop when the tempo changes, up to the last frame", () => {
    const transport = new Transport(RATE);
    transport.setLoop({ start: 0, end: 4 });
    // The last frame of a loop of 4 beats at 120 bpm. At 240 bpm the loop has only RATE frames,
    // and half of this position is RATE − 0.5. Rounded up, it would land on the loop's end and
    // never meet the jump, so it must stay at RATE − 1, one frame before it.
    transport.frame = 2 * RATE - 1;
    transport.setTempo(steadyTempo(240));
    expect(transport.framesToJump).toBe(1);
  });

  test("finds the beat in a recording when the tempo changes", () => {
    const planAt = (bpm: number) => preparePlan(planOf([trackOf(1, [region(1, 0, 16)])], { bpm }), RATE);
    const engine = engineWith(null);
    // The recording is a ramp whose value is its own time divided by 16. Multiplied by 16, a
    // rendered sample tells which second of the recording is being heard.
    engine.addSample(sampleOf(1, 16, (seconds) => seconds / 16));
    engine.setPlan(planAt(120));
    engine.apply(start(4));
    listen(engine, 1);
    engine.setPlan(planAt(60));
    // Beat 6, and half a second.
    expect(16 * listen(engine, 0.501).left[0.5 * RATE]).toBeCloseTo(6.5, 2);
  });
});

describe("a preview", () => {
  const timing = { tempo: 120, timeSignature: { numerator: 4, denominator: 4 }, loop: false, startId: 7 } as const;

  test("of a file plays it as it is, tells when it is over, and loops when it is asked to", () => {
    const engine = engineWith(null);
    const file = humming(0, 220, 0.5);
    // A preview of a file can't start unless the file comes along with the command.
    expect(engine.apply({ type: "preview_start", previewId: "fb-1", quantize: "now", ...timing })).toBe(false);
    engine.apply({ type: "preview_start", previewId: "fb-1", quantize: "now", ...timing }, file);
    const { left } = listen(engine, 0.4);
    expect(levelAt(left, 220, RATE)).toBeCloseTo(0.5, 2);
    expect(engine.describe().preview).toEqual({ startId: 7, state: "playing" });
    // The file lasts 0.5 s and 0.6 s have now been rendered, so the preview is over. Its state
    // still carries the id of the start that it belongs to.
    listen(engine, 0.2);
    expect(engine.describe().preview).toEqual({ startId: 7, state: "idle" });

    engine.apply(
      { type: "preview_start", previewId: "fb-1", quantize: "now", ...timing, loop: true, startId: 8 },
      file,
    );
    engine.apply({ type: "set_preview_gain", gain: 2 });
    // 2 s is four times the length of the file, so a full level over all of it proves the loop.
    // The gain of 2 raises 0.5 to 1.
    expect(levelAt(listen(engine, 2).left, 220, RATE)).toBeCloseTo(1, 2);
    engine.apply({ type: "preview_stop" });
    expect(peakBetween(listen(engine, 0.1), 0.01, 0.1)).toBe(0);
  });

  test("of notes waits for the next bar of the music", () => {
    const engine = engineWith(planOf([trackOf(1, [])]));
    engine.apply(start(3.5));
    const notes: [number, number, number, number][] = [
      [57, 127, 0, 1],
      [69, 127, 1, 1],
    ];
    // From beat 3.5, 0.128 s at 120 bpm lead to about beat 3.756. The next bar begins at beat 4,
    // which is 0.122 s away.
    listen(engine, 0.128);
    engine.apply({ type: "preview_start", notes, quantize: "next_bar", ...timing });
    expect(engine.describe().preview?.state).toBe("waiting");
    const sound = listen(engine, 1.5).left;
    expect(onsetOf(sound, 1e-3) / RATE).toBeCloseTo(0.122, 2);
    // The first note lasts one beat, from 0.122 s to 0.622 s, and the second follows until 1.122
    // s. Both windows lie well inside their note.
    expect(levelAt(sound, 220, RATE, 0.2 * RATE, 0.6 * RATE)).toBeGreaterThan(0.03);
    expect(levelAt(sound, 440, RATE, 0.7 * RATE, 1.1 * RATE)).toBeGreaterThan(0.03);
  });
});

test("a batch says how many of its commands were impossible", () => {
  const commands: AudioEngineCommand[] = [
    { type: "set_track_params", trackId: 99, gain: 0.5 },
    { type: "note_off", trackId: 98, voiceId: 5 },
    { type: "kill_sampler_voices" },
    { type: "remove_track", trackId: 97 },
    { type: "note_on", layer: sampleOn(1, { bufferId: 12345 }) },
    { type: "set_effect", trackId: 1, slot: 40, effect: null },
    { type: "set_effect", trackId: 1, slot: 0, effect: { kind: "vocoder" } as never },
    { type: "negotiate_version", version: 3 },
  ];
  const engine = engineWith(null);
  const result = engine.applyBatch({ version: 4, sequence: 12, commands });
  // All eight commands count as accepted, even those that couldn't be carried out. An impossible
  // one doesn't stop those that follow it.
  expect(result).toEqual({ sequence: 12, acceptedCommands: 8, executedCommands: 5, droppedCommands: 3 });
  expect(engine.describe()).toMatchObject({
    lastCommandBatchSequence: 12,
    droppedCommandTotal: 3,
    rejectedNoteOnCount: 0,
  });
});

test("a reset leaves no track and no plan, but the samples", () => {
  const engine = engineWith(planOf([trackOf(1, [region(1, 0, 8)])]));
  engine.addSample(humming(1, 220, 8));
  engine.apply(start());
  listen(engine, 0.2);
  engine.apply({ type: "reset" });
  listen(engine, 0.1);
  // The reset also clears the counts, but a command is counted after it has been carried out. The
  // total of 1 is the reset itself.
  expect(engine.describe()).toMatchObject({
    playing: false,
    tracks: [],
    sampleBufferCount: 1,
    acceptedCommandTotal: 1,
  });
  // Without a plan a new start finds nothing to play, although the sample is still there.
  engine.apply(start());
  expect(peakBetween(listen(engine, 0.2), 0, 0.2)).toBe(0);
});

test("another engine can be told everything that was set", () => {
  const effects = [descriptorOf("eq", { lowDb: 6 }), null, descriptorOf("delay", { wet: 0.3, timeSeconds: 0.1 })];
  const plan = preparePlan(planOf([trackOf(1, [synthNote(57, 0, 8)], { effects })]), RATE);
  const engine = engineWith(null);
  engine.setPlan(plan);
  // These differ from what the plan says or add to it, so an engine that only got the plan would
  // sound different.
  const changes: AudioEngineCommand[] = [
    { type: "set_track_params", trackId: 1, gain: 0.3, pan: -0.5 },
    { type: "set_effect", trackId: 1, slot: 0, effect: descriptorOf("eq", { lowDb: -12 }) },
    { type: "set_master", gain: 0.7 },
    { type: "set_output_effect", slot: 0, effect: descriptorOf("limiter", { mode: 1, thresholdDb: -1 }) },
    { type: "set_synth_mod_wheel", trackId: 1, value: 0.5 },
  ];
  for (const change of changes) engine.apply(change);
  const other = engineWith(null);
  other.setPlan(plan);
  // The second engine has the same plan already, since the commands address its tracks and their
  // slots. Every command has to be possible there.
  for (const command of commandsOf(engine)) expect(other.apply(command)).toBe(true);
  for (const each of [engine, other]) each.apply(start());
  // Nothing was rendered before, so both engines start at frame 0. Equal settings must then give
  // equal samples, without any tolerance.
  expect(listen(other, 1)).toEqual(listen(engine, 1));
});
