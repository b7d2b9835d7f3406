/*
 * Throws random plans, seeks, loops, live notes and stops at an engine and checks that no voice is
 * left sounding in the end. fast-check makes a first plan and up to 12 events, each with a pause
 * after it; the test applies them in turn and renders in between. Then it ends the song or lets it
 * run out, releases the live keys, and reads the voice counts twice: first those of playback, then
 * all of them.
 */
import type { AudioEngineCommand, PlaybackPlan } from "@corvane/agent/audioEngine";
import * as fc from "fast-check";
import { expect, test } from "vitest";
import { AudioEngine } from "./engine.ts";
import { preparePlan } from "./plan/preparePlan.ts";
import { planOf, region, samplerNote, synthNote, trackOf } from "./testing/plans.ts";
import { CONFIG, start } from "./testing/playing.ts";
import { humming } from "./testing/samples.ts";

/** Notes begin and end alike at any rate, and at this one they are quick to render. */
const RATE = 8000;
/**
 * The last note begins by beat 5 and lasts at most 3 beats, so the notes of a plan are over by
 * beat 8.
 */
const BEATS = 6;

const beat = fc.double({ min: 0, max: BEATS - 1, noNaN: true });
const length = fc.double({ min: 1 / 128, max: 3, noNaN: true });
/**
 * With only five pitches, notes of the same pitch often overlap or follow closely, where an end is
 * most easily given to the wrong note.
 */
const pitch = fc.integer({ min: 48, max: 52 });

/**
 * One track for each way of sounding: synthesizer, sampler and audio region. The sampler's notes
 * loop, so they don't end just because the file does.
 */
const plan: fc.Arbitrary<PlaybackPlan> = fc
  .record({
    synth: fc.array(fc.tuple(pitch, beat, length), { maxLength: 12 }),
    sampler: fc.array(fc.tuple(pitch, beat, length), { maxLength: 12 }),
    regions: fc.array(fc.tuple(beat, length), { maxLength: 4 }),
  })
  .map(({ synth, sampler, regions }) =>
    planOf([
      trackOf(
        1,
        synth.map((note) => synthNote(...note)),
      ),
      trackOf(
        2,
        sampler.map((note) => samplerNote(1, ...note, { loopStartFrame: 100, loopEndFrame: 1000 })),
      ),
      trackOf(
        3,
        regions.map(([from, seconds], index) => region(1, from / 2, seconds, { eventId: `region-${index}` })),
      ),
    ]),
  );

/**
 * Four ids are few enough that a key is often pressed again while it is held, and that a release
 * often meets a note.
 */
const id = fc.integer({ min: 0, max: 3 });
const delay = fc.option(fc.double({ min: 0, max: 0.3, noNaN: true }), { nil: undefined });

/** What may happen, each thing with how long after it the next one does. */
const event = fc.tuple(
  fc.oneof(
    fc.record({ plan: fc.option(plan) }),
    fc.record({ seek: beat, delay }),
    fc.record({ loop: fc.option(fc.tuple(beat, length)) }),
    fc.record({ noteOn: id, kind: fc.constantFrom("synth" as const, "sampler" as const), delay }),
    fc.record({ noteOff: id, kind: fc.constantFrom("synth" as const, "sampler" as const), delay }),
    fc.constantFrom<AudioEngineCommand>(
      { type: "set_transport", playing: false },
      { type: "kill_synth_voices", voiceScope: "playback" },
      { type: "kill_sampler_voices", resetTails: true },
      { type: "clear_scheduled_commands" },
      { type: "remove_track", trackId: 1 },
      { type: "reset" },
    ),
  ),
  fc.double({ min: 0, max: 0.5, noNaN: true }),
);

test("every note that begins also ends, whatever happens in between", async () => {
  const patch = trackOf(1, []).instrument;
  // Only the stated rate is replaced, so the samples are taken as they are at the engine's rate.
  // Their pitch doesn't matter here.
  const sample = { ...humming(1, 100, 1), sampleRate: RATE };

  await fc.assert(
    fc.property(plan, fc.array(event, { maxLength: 12 }), fc.boolean(), (first, events, playsOn) => {
      // Leaves room for all notes, as the last check also expects that none was rejected.
      const engine = new AudioEngine({ ...CONFIG, sampleRate: RATE, maxVoices: 64, maxSynthVoices: 64 });
      const listen = (seconds: number) => {
        // The clock moves by whole blocks, so this may run past the end by part of one. A pause of
        // 0 renders nothing, and two events then meet at the same moment.
        for (const end = engine.clock + seconds * RATE; engine.clock < end; ) engine.renderBlock();
      };
      // Without a delay the command carries no time; with one, it gets an absolute time on the
      // engine's clock.
      const at = (delay: number | undefined) =>
        delay === undefined ? {} : { timeSeconds: engine.clock / RATE + delay };
      // Live notes use track 9, which no plan contains, and the monitor's scope, which sets them
      // apart from playback.
      const live = (voiceId: number) => ({ trackId: 9, voiceId, voiceScope: "monitor" as const });

      engine.addSample(sample);
      engine.setPlan(preparePlan(first, RATE));
      engine.apply(start());
      listen(0.1);
      for (const [event, pause] of events) {
        if ("type" in event) engine.apply(event);
        else if ("plan" in event) engine.setPlan(event.plan && preparePlan(event.plan, RATE));
        else if ("seek" in event) engine.apply(start(event.seek, at(event.delay)));
        else if ("loop" in event) {
          const [startBeats, beats] = event.loop ?? [0, 0];
          engine.apply({
            type: "set_loop_region",
            enabled: event.loop !== null,
            startBeats,
            endBeats: startBeats + beats,
          });
        } else if ("noteOn" in event) {
          // One layer serves both kinds of note: it has the fields of the synthesizer's patch and
          // the sampler's buffer. That fits neither command's type exactly, hence the cast.
          const layer = {
            ...(patch.kind === "synth" && patch.patch),
            ...live(event.noteOn),
            bufferId: 1,
            pitchMidi: 60,
          };
          const type = event.kind === "synth" ? "synth_note_on" : "note_on";
          engine.apply({ type, layer, ...at(event.delay) } as unknown as AudioEngineCommand);
        } else {
          const type = event.kind === "synth" ? "synth_note_off" : "note_off";
          engine.apply({ type, ...live(event.noteOff), ...at(event.delay) });
        }
        listen(pause);
      }

      // The song comes to its end, or is stopped before; who plays along lets go of all keys.
      engine.apply({ type: "set_loop_region", enabled: false, startBeats: 0, endBeats: 0 });
      if (!playsOn) engine.apply({ type: "set_transport", playing: false });
      // These are all the ids that `id` can yield. Both kinds are released, whether or not such a
      // note is held.
      for (const voiceId of [0, 1, 2, 3]) {
        engine.apply({ type: "note_off", ...live(voiceId) });
        engine.apply({ type: "synth_note_off", ...live(voiceId) });
      }
      // Left to play, a region may begin at 2.5 s and last 3 s, and a delayed seek adds up to 0.3
      // s: 5.8 s in all, within the 7 s waited here. After a stop, 0.35 s outlasts the longest
      // delay.
      listen(playsOn ? BEATS / 2 + 4 : 0.35);
      const stopped = engine.describe();
      expect([stopped.activePlaybackSamplerVoiceCount, stopped.activePlaybackSynthVoiceCount]).toEqual([0, 0]);
      // Live notes may take longer to fade, so the counts that include them are read only after
      // this.
      listen(1.5);
      const { activeSamplerVoiceCount, activeSynthVoiceCount, rejectedNoteOnCount } = engine.describe();
      expect([activeSamplerVoiceCount, activeSynthVoiceCount, rejectedNoteOnCount]).toEqual([0, 0, 0]);
    }),
    { numRuns: 100 },
  );
});
