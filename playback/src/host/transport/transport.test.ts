/*
 * Checks the transport's rules for positions, partly through the pure functions and partly through
 * the store, which is bound before a test and unbound after it. Most cases use a loop from 8 to
 * 16, because its two ends are where the rules differ.
 */
import { composeStoreSlices } from "@corvane/page/store";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { isPlaybackStartIgnored } from "./loopStart.ts";
import { bindPlayheadClock, readPlayheadBeats, resetPlayheadClock } from "./playheadClock.ts";
import { resolvePlayStartPosition } from "./playheadRules.ts";
import { ownStartOf, type TransportFields, transportSlice, transportStore } from "./transportSlice.ts";
import { buildTransportSnapshot } from "./transportSnapshot.ts";

let unbind: () => void;
beforeEach(() => {
  unbind = composeStoreSlices(transportSlice).bind();
});
afterEach(() => unbind());

/**
 * Asks the store again on every call, so that an assertion after an action sees its result.
 */
const state = () => transportStore.getState();
const loop = { isLooping: true, loopStart: 8, loopEnd: 16 };

test("the playhead goes where playback would begin again", () => {
  // The playhead stands at 13 before each stop. Markers 2 and 16 are outside the loop, whose end
  // doesn't count, and give its start, 8. The last case inherits isLooping false from the one
  // before it and stays at 13, as the return is off.
  const cases: [Partial<TransportFields>, number][] = [
    [{ ...loop, playbackStartPosition: 2 }, 8],
    [{ ...loop, playbackStartPosition: 10 }, 10],
    [{ ...loop, playbackStartPosition: 16 }, 8],
    [{ isLooping: false, playbackStartPosition: null }, 0],
    [{ returnPlayheadOnStop: false }, 13],
  ];
  for (const [fields, expected] of cases) {
    transportStore.setState({ isPlaying: true, playheadPosition: 13, ...fields });
    state().stop();
    expect(state()).toMatchObject({ isPlaying: false, playheadPosition: expected });
  }
  expect(isPlaybackStartIgnored(16, true, 8, 16)).toBe(true);
  // Null names no position, so there is none to ignore.
  expect(isPlaybackStartIgnored(null, true, 8, 16)).toBe(false);
});

test("a loop decides where playing begins, else the command does", () => {
  const place = { ...loop, returnPlayheadOnStop: false, playheadPosition: 12, playbackStartPosition: 9 };
  // The command asks for 3 each time. Playhead 12 is in the loop and stays, 20 is not and gives
  // way to marker 9, marker 2 gives way to the loop's start, and without a loop the 3 counts.
  const starts = [
    place,
    { ...place, playheadPosition: 20 },
    { ...place, playheadPosition: 20, playbackStartPosition: 2 },
    { ...place, isLooping: false },
  ].map((each) => resolvePlayStartPosition({ ...each, commandStartPositionBeats: 3 }));
  expect(starts).toEqual([12, 9, 8, 3]);
  expect(resolvePlayStartPosition({ ...place, isLooping: false, returnPlayheadOnStop: true })).toBe(9);
});

test("publishes only what has changed, the tempo last", () => {
  const seen = vi.fn();
  const unsubscribe = transportStore.subscribe(({ tempo, playheadPosition }) => seen(tempo, playheadPosition));
  // Both values equal the initial ones, so no subscriber is called.
  state().setTransportState({ isPlaying: false, currentTime: 0 });
  expect(seen).not.toHaveBeenCalled();
  state().setPlaybackStartPosition(4);
  state().setTransportState({ currentTime: 5, tempo: 90 });
  // The first call came from setting the marker and is cut off. The second publication makes two
  // calls: the new position with the old tempo, then the new tempo.
  expect(seen.mock.calls.slice(1)).toEqual([
    [120, 5],
    [90, 5],
  ]);
  expect(state().playbackStartPosition).toBe(4);
  // A null that is named removes the marker, while the publication above left it out and so kept
  // 4.
  state().setTransportState({ playbackStartPosition: null });
  expect(state().playbackStartPosition).toBeNull();
  unsubscribe();
});

test("the start marker follows the selected clip, and comes back", () => {
  state().setPlaybackStartPosition(4);
  state().followSelectedClipStart(12);
  state().followSelectedClipStart(20);
  expect(state()).toMatchObject({ playbackStartPosition: 20, playheadPosition: 20 });
  // The marker to restore is 4 and the current one 20, so the current one is the clip's and not
  // the user's.
  expect(ownStartOf(state())).toBeNull();
  state().followSelectedClipStart(null);
  expect(state()).toMatchObject({ playbackStartPosition: 4, playheadPosition: 4, playbackStartRestore: null });
  expect(ownStartOf(state())).toBe(4);
  state().applyTransportLoop({ start: 6, end: 6.5, enabled: true });
  // While looping, a selected clip changes nothing, so the marker stays at 4.
  state().followSelectedClipStart(12);
  expect(state()).toMatchObject({ loopStart: 6, loopEnd: 7, isLooping: true, playbackStartPosition: 4 });
});

test("a damaged state still makes a whole snapshot", () => {
  const damaged = { tempo: 0, playheadPosition: Number.NaN, loopEnd: undefined };
  // Tempo 0 is finite but not above zero, so the composition's 90 is taken, and 120 where there is
  // none.
  expect(buildTransportSnapshot(damaged, { activeCompositionSettings: { tempo: 90 } })).toMatchObject({
    tempo: 90,
    playheadPosition: 0,
    loopEnd: 16,
    playbackReadiness: "idle",
    returnPlayheadOnStop: true,
  });
  expect(buildTransportSnapshot(damaged, {}).tempo).toBe(120);
});

test("a bound clock knows the playhead better than the state", () => {
  state().seek(12);
  bindPlayheadClock({ getCurrentTime: () => 12.5 });
  expect(readPlayheadBeats()).toBe(12.5);
  // Without the clock, the reading falls back to the 12 that seek left in the state.
  resetPlayheadClock();
  expect(readPlayheadBeats()).toBe(12);
});
