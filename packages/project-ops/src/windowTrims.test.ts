/*
 * Checks where a dragged edge ends up and what the clip then shows, for MIDI clips, audio clips
 * and reversed audio clips. The two beat-based trims limit and snap the edge; for audio they pass
 * a duration in seconds on to the window trims, which some tests call directly. Examples use tempo
 * 120, so a second is two beats, and the last test varies tempo and lengths to catch rounding.
 */
import * as fc from "fast-check";
import { describe, expect, it } from "vitest";
import { crossfadeTo, testAudioClip, testAudioState } from "./testing/audioClips.ts";
import { testClip } from "./testing/project.ts";
import { trimAudioWindowEnd, trimAudioWindowStart, trimClipEndToBeat, trimClipStartToBeat } from "./windowTrims.ts";

const oneBeat = { minimumLengthBeats: 1 };
const toWholeBeats = { ...oneBeat, snapBeat: Math.round };

describe("a MIDI clip's edge", () => {
  const clip = testClip(1, { startBeat: 4, contentOffsetBeats: 1 });
  const window = (startBeat: number, lengthBeats: number, contentOffsetBeats: number) => ({
    startBeat,
    lengthBeats,
    contentOffsetBeats,
    audioState: null,
  });

  it("goes where it is dragged, as far as there is content before the start", () => {
    expect(trimClipStartToBeat(clip, 5.6, 120, toWholeBeats)).toEqual(window(6, 2, 3));
    // One beat of content is hidden before the start, so the edge stops at 4 - 1 = 3 and the
    // offset drops to 0.
    expect(trimClipStartToBeat(clip, 0, 120, toWholeBeats)).toEqual(window(3, 5, 0));
    // The end at 8 less the minimum of 1 holds the start at 7.
    expect(trimClipStartToBeat(clip, 9, 120, toWholeBeats)).toEqual(window(7, 1, 4));
    expect(trimClipEndToBeat(clip, 99.7, 120, toWholeBeats)).toEqual(window(4, 96, 1));
    expect(trimClipEndToBeat(clip, 0, 120, oneBeat)).toEqual(window(4, 1, 1));
  });

  it("stays on the timeline, and the notes in their places", () => {
    // Three beats are hidden, but beat 0 stops the start after one of them, which leaves an offset
    // of 2.
    expect(trimClipStartToBeat({ ...clip, startBeat: 1, contentOffsetBeats: 3 }, -2, 120, oneBeat)).toEqual(
      window(0, 5, 2),
    );
    const short = testClip(1, { startBeat: 4, lengthBeats: 0.5 });
    // The minimum would put the start at 3.5, but nothing is hidden before beat 4, so the clip
    // keeps its 0.5 beats.
    expect(trimClipStartToBeat(short, 4.2, 120, oneBeat)).toEqual(window(4, 0.5, 0));
  });
});

describe("an audio clip's edge", () => {
  const clip = testAudioClip(1, { fadeInSeconds: 1.5, ...crossfadeTo(2) }, { startBeat: 20 });
  const reversed = testAudioClip(1, { reversed: true }, { startBeat: 20 });
  const window = (startBeat: number, lengthBeats: number, state: Parameters<typeof testAudioState>[0]) => ({
    startBeat,
    lengthBeats,
    contentOffsetBeats: 0,
    audioState: testAudioState(state),
  });

  it("shows the source up to its ends, and takes the fades and the crossfade with it", () => {
    // The strict comparison also fails on a crossfade key that is present but undefined, so the
    // trim has to leave the key out.
    expect(trimClipStartToBeat(clip, 22, 120, oneBeat)).toStrictEqual(
      window(22, 2, { sourceStartSeconds: 5, sourceDurationSeconds: 1, fadeInSeconds: 1 }),
    );
    // The source hides 4 s before the clip, which is 8 beats, so the start stops at 12 rather than
    // 0.
    expect(trimClipStartToBeat(clip, 0, 120, oneBeat)).toStrictEqual(
      window(12, 12, { sourceStartSeconds: 0, sourceDurationSeconds: 6, fadeInSeconds: 1.5 }),
    );
    expect(trimClipEndToBeat(clip, 99, 120, oneBeat)).toStrictEqual(
      window(20, 12, { sourceDurationSeconds: 6, fadeInSeconds: 1.5 }),
    );
  });

  it("uncovers the other end of the source when the clip is reversed", () => {
    // A reversed clip grows at its start by uncovering later source, so the source start stays at
    // 4 while the duration goes from 2 s to 6 s.
    expect(trimAudioWindowStart(reversed, 9, 120)).toEqual(
      window(12, 12, { sourceDurationSeconds: 6, reversed: true }),
    );
    // Here the source window keeps its end at 6, so 3 s of duration move its start to 3.
    expect(trimAudioWindowEnd(reversed, 3, 120)).toEqual(
      window(20, 6, { sourceStartSeconds: 3, sourceDurationSeconds: 3, reversed: true }),
    );
  });

  it("is never snapped to where nothing would be left of the clip", () => {
    const shortest = { minimumLengthBeats: 0.01 };
    const offGrid = { ...clip, startBeat: 20.5 };
    // Rounding up gives 25, past the end at 24.5, so the limit has to apply again after snapping.
    // The other edge snaps to 20, before the start at 20.5.
    const fromStart = trimClipStartToBeat(offGrid, 24.4, 120, { ...shortest, snapBeat: Math.ceil });
    const fromEnd = trimClipEndToBeat(offGrid, 20.6, 120, { ...shortest, snapBeat: Math.floor });
    for (const { lengthBeats } of [fromStart, fromEnd]) expect(lengthBeats).toBeCloseTo(0.01, 9);
  });

  it("doesn't go before beat 0, nor follow a number that is none", () => {
    const first = testAudioClip(1);
    // At beat 0 there is no room to grow, whatever the source hides, so the duration stays at 2 s.
    expect(trimAudioWindowStart(first, 5, 120)).toEqual(window(0, 4, {}));
    expect(trimAudioWindowEnd(first, Number.NaN, 120)).toEqual(window(0, 4, {}));
    expect(() => trimAudioWindowEnd(testClip(1), 1, 120)).toThrow("An audio window edit requires an audio clip");
  });

  it("never pushes the end into the next clip when the start moves", async () => {
    const beats = fc.double({ min: 0, max: 500, noNaN: true });
    const seconds = fc.double({ min: 0.001, max: 6, noNaN: true });
    await fc.assert(
      fc.property(beats, seconds, seconds, fc.integer({ min: 30, max: 300 }), (startBeat, before, after, tempo) => {
        const lengthBeats = (before * tempo) / 60;
        const audio = testAudioClip(1, { sourceDurationSeconds: before }, { startBeat, lengthBeats });
        const trimmed = trimAudioWindowStart(audio, after, tempo);
        expect(trimmed.startBeat).toBeGreaterThanOrEqual(0);
        // Compared without a tolerance, because even an overlap in the last digit counts.
        expect(trimmed.startBeat + trimmed.lengthBeats).toBeLessThanOrEqual(startBeat + lengthBeats);
      }),
    );
  });
});
