/*
 * Drives a LiveEngine through a plan's rehearsal, with a real start and stop in between. The ring
 * shows whether any rehearsed sound got out, and the number of steps that `useRest` takes shows
 * how much was rehearsed.
 */
import { expect, test } from "vitest";
import { preparePlan } from "../../engine/plan/preparePlan.ts";
import { CONFIG, RATE } from "../../engine/testing/playing.ts";
import { songOf } from "../../engine/testing/song.ts";
import { LiveEngine } from "./liveEngine.ts";
import { framesAhead, newSoundRing, takeAll, underruns } from "./soundRing.ts";

const fence = { rendererEpoch: "page-1", audioGeneration: 1 };

test("a plan is rehearsed once, unheard, and only while nothing plays", () => {
  const { plan, samples } = songOf(7, 4);
  const prepared = preparePlan(plan, RATE);
  const ring = newSoundRing();
  const live = new LiveEngine(ring, CONFIG, {
    now: () => 0,
    onTrackFailure: (_id, error) => expect.fail(String(error)),
  });
  live.open({ leadFrames: 1024, isSilent: false });
  for (const sample of samples) live.addSample(sample);
  const start = (playing: boolean) =>
    live.applyBatch({ batch: { version: 4, sequence: 1, commands: [{ type: "set_transport", playing }] } });
  const rehearse = () => {
    let steps = 0;
    while (live.useRest()) steps++;
    return steps;
  };

  // The studio tells the mix before the plan.
  const commands = prepared.tracks.map(({ id }) => ({ type: "set_track_params" as const, trackId: id, gain: 1 }));
  live.applyBatch({ batch: { version: 4, sequence: 1, commands } });
  live.setPlan({ plan: prepared, fence });
  // One step only, so that the rehearsal is still unfinished when the plan comes again and the
  // song starts.
  expect(live.useRest()).toBe(true);
  // As after an edit.
  live.setPlan({ plan: prepared, fence });
  start(true);
  expect(live.useRest()).toBe(false);
  start(false);
  // The frames are counted before `takeAll` empties the ring. Ten seconds of sound is the limit,
  // should the engine not come to rest.
  for (let frames = 0; frames < 10 * RATE && !live.isAtRest(); frames += framesAhead(ring), takeAll(ring)) live.play();
  takeAll(ring);
  expect(rehearse()).toBeGreaterThan(100);
  expect(framesAhead(ring)).toBe(0);
  expect(underruns(ring)).toBe(0);

  // Only the ids differ. `wayOfWorking` looks at instrument and effects, so these tracks count as
  // known and hardly a step is left.
  const others = prepared.tracks.map((track) => ({ ...track, id: track.id + 100 }));
  live.setPlan({ plan: { ...prepared, tracks: others }, fence });
  expect(rehearse()).toBeLessThan(5);
});
