/*
 * Checks what the transport tool takes in and what it reports back. Valid commands must come out
 * of the input schema unchanged, and wrong ones must name the field at fault, since the model has
 * to mend its call from that. The last test feeds the result schema one good state and changes a
 * single part of it at a time.
 */
import { describe, expect, it } from "vitest";
import { isClipAuditionInput, setTransportInputSchema } from "./transportInput.ts";
import { setTransportResultDataSchema } from "./transportResult.ts";

/**
 * Turns the issues into pairs of dotted path and message. An issue on the whole object, such as an
 * unknown key, has an empty path and so gives "".
 */
function faults(input: unknown) {
  const { error } = setTransportInputSchema.safeParse(input);
  return (error?.issues ?? []).map(({ path, message }) => [path.join("."), message]);
}

describe("a transport command", () => {
  // These rows sit on the edges: enabled may be false, a lone endBeats of 0 has nothing to be
  // compared with, and " Take " keeps its spaces.
  it.each([
    { action: "play" },
    { action: "loop", enabled: false },
    { action: "loop", endBeats: 0 },
    { action: "audition", trackName: "0b8ff7a2-1c1d-4e1f-a211-0b8ff7a20000", clipName: " Take " },
    { action: "audition", startBeats: 0, endBeats: 4, trackName: "Keys" },
    { action: "count_in", enabled: true },
  ])("passes on %o as it came", (input) => {
    const parsed = setTransportInputSchema.parse(input);
    expect(parsed).toEqual(input);
    // The guard has to agree with the raw input, as clipName is what sets the two kinds of
    // audition apart.
    expect(isClipAuditionInput(parsed)).toBe("clipName" in input);
  });

  const anyText = expect.any(String);
  // A name of 257 characters is one over the limit.
  it.each([
    [{}, ["action"]],
    [{ action: "countIn" }, ["action"]],
    [{ action: "stop", tempo: 90 }, [""]],
    [{ action: "audition", startBeats: 0, endBeats: 4, cancel: true }, [""]],
    [{ action: "seek" }, ["positionBeats"]],
    [{ action: "play", startPositionBeats: -1 }, ["startPositionBeats"]],
    [{ action: "metronome" }, ["enabled"]],
    [{ action: "audition", trackName: "Keys" }, ["startBeats", "endBeats"]],
    [{ action: "audition", clipName: "Take" }, ["trackName"]],
    [{ action: "audition", trackName: "x".repeat(257), clipName: "Take" }, ["trackName"]],
  ])("reports the field of %o that is wrong", (input, paths) => {
    // The whole list is compared, so an extra issue from the union behind the preprocessing would
    // fail the test.
    expect(faults(input)).toEqual(paths.map((path) => [path, anyText]));
  });

  it.each([
    [{ action: "loop" }, ["enabled", "loop requires enabled and/or startBeats/endBeats"]],
    [{ action: "loop", startBeats: 8, endBeats: 8 }, ["endBeats", "loop endBeats must be greater than startBeats"]],
    [
      { action: "audition", startBeats: 4, endBeats: 4 },
      ["endBeats", "audition endBeats must be greater than startBeats"],
    ],
    [
      { action: "audition", trackName: " ", clipName: "Take" },
      ["trackName", "display name must be non-empty after trim"],
    ],
    [
      { action: "audition", trackName: "Keys", clipName: "Take", startBeats: 4 },
      ["clipName", "audition clip selectors (trackName+clipName) cannot be combined with startBeats/endBeats"],
    ],
  ])("says what is wrong with %o", (input, fault) => {
    // Looks for one fault among several: a clip audition with startBeats also gets an unknown key
    // issue from the strict clip shape.
    expect(faults(input)).toContainEqual(fault);
  });
});

it("reports the transport's state, with null for what there is none of", () => {
  const transport = {
    isPlaying: true,
    playheadPosition: 4,
    playbackStartPosition: null,
    isLooping: false,
    loopStart: 0,
    loopEnd: 8,
    tempo: 120,
    countInActive: false,
    audition: null,
    enginePlaying: null,
    error: null,
    lastRequestedAction: "count_in",
    heardAudio: false,
  };
  // Changes go into the inner transport, while the outer heardAudio stays false.
  const passes = (changes: object) =>
    setTransportResultDataSchema.safeParse({
      tool: "set_transport",
      requestedAction: "play",
      heardAudio: false,
      transport: { ...transport, ...changes },
    }).success;
  expect(passes({})).toBe(true);
  expect(passes({ engineHealth: null, recordingStatus: "count-in" })).toBe(true);
  expect(passes({ audition: { kind: "range", startBeats: 0, endBeats: 4 } })).toBe(true);
  // undefined replaces the null of audition and fails, because the field may be null but not
  // missing. "cancel" is no public action, and armed is an unknown key.
  for (const wrong of [
    { heardAudio: true },
    { audition: undefined },
    { lastRequestedAction: "cancel" },
    { armed: [] },
  ]) {
    expect(passes(wrong)).toBe(false);
  }
});
