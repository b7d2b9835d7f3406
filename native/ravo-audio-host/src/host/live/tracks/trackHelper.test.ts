/*
 * Plays the same song on two engines, one alone and one with two worker threads as helpers, and
 * expects the same sound and the same reports. Both go through one script of plans, commands and
 * listening, one engine after the other. Each stretch of sound is kept as a part, and the parts
 * are compared at the end.
 */
import { once } from "node:events";
import { MessageChannel, Worker } from "node:worker_threads";
import type { AudioEngineCommand } from "@corvane/agent/audioEngine";
import { expect, onTestFinished, test } from "vitest";
import { descriptorOf } from "../../../effects/testing/descriptorOf.ts";
import { preparePlan } from "../../../engine/plan/preparePlan.ts";
import { synthOn } from "../../../engine/testing/commands.ts";
import { firstDifference } from "../../../engine/testing/measure.ts";
import { CONFIG, RATE, type Sound } from "../../../engine/testing/playing.ts";
import { songOf } from "../../../engine/testing/song.ts";
import { joined } from "../../../files/soundSource.ts";
import { LiveEngine } from "../liveEngine.ts";
import { framesAhead, newSoundRing, takeAll } from "../soundRing.ts";
import { newCounters } from "./trackShare.ts";
import type { TrackThreadData } from "./trackThread.ts";

const fence = { rendererEpoch: "page-1", audioGeneration: 1 };
const { plan, samples } = songOf(6, 4);

/** An engine whose output is taken as soon as it is there. */
function player() {
  const ring = newSoundRing();
  const onTrackFailure = (_id: number, error: unknown) => expect.fail(String(error));
  const live = new LiveEngine(ring, CONFIG, { now: () => 0, onTrackFailure });
  live.open({ leadFrames: 1024, isSilent: false });
  for (const sample of samples) live.addSample(sample);
  // Counted per player, so both engines get the same numbers for the same batches.
  let sequence = 0;
  return {
    live,
    send: (...commands: AudioEngineCommand[]) =>
      live.applyBatch({ batch: { version: 4, sequence: ++sequence, commands } }),
    listen(seconds: number): Sound {
      const parts: Float32Array[][] = [];
      for (let frames = 0; frames < seconds * RATE; ) {
        // Repeated until `play` returns true; only then is the ring measured and emptied.
        while (!live.play());
        frames += framesAhead(ring);
        parts.push(takeAll(ring));
      }
      return { left: joined(parts.map(([left]) => left)), right: joined(parts.map(([, right]) => right)) };
    },
  };
}

async function addHelpers(live: LiveEngine, count: number) {
  for (let index = 0; index < count; index++) {
    const { port1, port2 } = new MessageChannel();
    const counters = newCounters();
    const workerData: TrackThreadData = { line: { port: port2, counters }, config: CONFIG };
    // A MessagePort can't be cloned, so it has to be in the transfer list as well as in the data.
    const worker = new Worker(new URL("./trackThread.ts", import.meta.url), { workerData, transferList: [port2] });
    onTestFinished(async () => void (await worker.terminate()));
    // The worker has to be running before the engine relies on it: a TrackHelper blocks this
    // thread while it waits, and ends the process after five waits of a second without news.
    await once(worker, "message");
    live.addHelper({ port: port1, counters });
  }
}

test("it makes no difference to the sound which thread plays a track, whatever is changed live", async () => {
  const [alone, together] = [player(), player()];
  await addHelpers(together.live, 2);
  // One list of track ids for each helper.
  const groups = [
    [1, 4],
    [2, 3],
  ];
  expect(together.live.share(groups)).toBe(true);

  const prepared = preparePlan(plan, RATE);
  const heard = [alone, together].map(({ live, send, listen }) => {
    live.prepareTracks(prepared.tracks);
    const first = live.setPlan({ plan: prepared, fence });
    send({ type: "set_transport", playing: true, positionBeats: 0, planFence: fence });
    const parts = [listen(0.5)];
    send({ type: "set_effect", trackId: 1, slot: 3, effect: descriptorOf("delay", { wet: 0.4, route: "send" }) });
    // This touches tracks of both groups: 4 and 1 are in the first, 2 in the second.
    send({ type: "set_track_params", trackId: 4, gain: 0.2, pan: 1 }, synthOn(1), { type: "remove_track", trackId: 2 });
    parts.push(listen(0.5));
    const { tracks = [], activeSynthVoiceCount, ...rest } = live.describe();
    // The same plan once more, while the song plays and after its tracks were changed by commands.
    const next = live.setPlan({ plan: prepared, fence });
    parts.push(listen(0.3));
    // Nobody hears when the tracks go back, either.
    expect(live.share([])).toBe(false);
    send({ type: "set_transport", playing: false, resetTails: true });
    parts.push(listen(0.5));
    send({ type: "set_transport", playing: true, positionBeats: 1 });
    parts.push(listen(0.5));
    // Releases the note that `synthOn(1)` began above, before the engine is expected to be idle.
    const keyUp = { type: "synth_note_off", trackId: 1, voiceId: 1, voiceScope: "monitor" } as const;
    send({ type: "set_transport", playing: false, resetTails: true }, keyUp);
    // Long enough for releases and effect tails to die away, which `isIdle` depends on.
    parts.push(listen(6));
    expect(live.isIdle).toBe(true);
    // On a track that a helper plays, by a clock that has gone on.
    const timeSeconds = live.describe().scheduleClockSeconds! + 0.9;
    // Due 0.9 seconds from now, so the 1.2 seconds that follow hold both the wait and the start of
    // the note.
    send({ ...synthOn(2), timeSeconds } as AudioEngineCommand);
    parts.push(listen(1.2));
    const levels = tracks.map(({ trackId, peak, active }) => ({ trackId, peak, active }));
    return { parts, said: { first, next, levels, activeSynthVoiceCount, dropped: rest.droppedCommandTotal } };
  });
  expect(heard[1].said).toEqual(heard[0].said);
  // The index in the message tells the step: 0 is the first start, 1 follows the live changes, 2
  // the repeated plan, 3 the stop, 4 the start from beat 1, 5 the long fade and 6 the timed note.
  for (const [index, part] of heard[0].parts.entries()) {
    expect(firstDifference(part, heard[1].parts[index]), `part ${index}`).toBe(-1);
  }
});
