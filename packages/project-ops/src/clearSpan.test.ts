/*
 * Checks how room is made for a clip on a track, and that the engine takes the operations that do
 * it. The first tests compare the operations themselves. The later ones apply them to a snapshot
 * and look at the clips that come out, because sounds that overlap already must give way to one
 * another as well. The last one does so with random clips, spans and tempos, and compares what is
 * heard before and after.
 */
import * as fc from "fast-check";
import { expect, it } from "vitest";
import { audioWindowLengthBeats } from "./audioTime.ts";
import { buildClearSpanOps } from "./clearSpan.ts";
import { clipsOverlap } from "./clipRules.ts";
import { applyProjectOperations } from "./engine.ts";
import { withoutGuardVersion } from "./guards.ts";
import type { ClipRecord } from "./records.ts";
import { atSlowestTempo } from "./restore/slowestTempo.ts";
import { testAudioClip, testAudioState } from "./testing/audioClips.ts";
import { testClip, testSnapshot, testTrack, uuid } from "./testing/project.ts";

/**
 * At this tempo a beat lasts half a second. The one fixed id is enough only while a test makes a
 * single new piece; those that may make more bring a counter.
 */
const options = { tempo: 120, normalize: (text: string) => text.trim(), createClipId: () => uuid("c", 99) };
const span = (startBeat: number, lengthBeats: number) => ({ trackId: uuid("a", 1), startBeat, lengthBeats });
/**
 * The space at the end of the text shows whether a new piece has gone through normalize, which
 * trims it here.
 */
const clip = testClip(1, { name: "Clip", lengthBeats: 8, contentOffsetBeats: 1, ravoscript: "@1:1 C4 90 → 1 " });

it("keeps what is long enough on either side", () => {
  const expectedVersion = clip.version;
  const keep = (startBeat: number, lengthBeats: number, contentOffsetBeats: number) => ({
    type: "clip.update",
    clipId: clip.id,
    patch: { expectedVersion, startBeat, lengthBeats, contentOffsetBeats },
  });
  // The second clip is on another track, so no result may name it.
  const cleared = (startBeat: number, lengthBeats: number, more = {}) =>
    buildClearSpanOps([clip, testClip(2, { trackId: uuid("a", 2) })], span(startBeat, lengthBeats), {
      ...options,
      ...more,
    });

  expect(cleared(8, 4)).toEqual([]);
  // Half a beat is left on either side, less than the one beat that a MIDI piece needs, so nothing
  // can be kept.
  expect(cleared(0.5, 7)).toEqual([{ type: "clip.delete", clipId: clip.id, expectedVersion }]);
  expect(cleared(0.5, 7, { excludeClipId: clip.id })).toEqual([]);
  expect(cleared(6, 4)).toEqual([keep(0, 6, 1)]);
  // The half beat in front is dropped and the clip itself becomes the rest: it begins 6 beats
  // later, so its offset goes from 1 to 7.
  expect(cleared(0.5, 5.5)).toEqual([keep(6, 2, 7)]);
  const piece = { ...span(6, 2), contentOffsetBeats: 7, id: uuid("c", 99), ravoscript: "@1:1 C4 90 → 1" };
  // With both sides long enough, the clip keeps the first and a new one takes the second. The
  // reserved "clip 2" counts as taken whatever its case, hence "Clip 3".
  expect(cleared(2, 4, { reservedNames: ["clip 2"] })).toStrictEqual([
    keep(0, 2, 1),
    { type: "clip.create", clip: { ...piece, name: "Clip 3" } },
  ]);
});

it("leaves a short clip that it only touches, also where a rounding lays the two over one another", () => {
  const [startBeat, lengthBeats] = [7 * (1 / 3), 2 / 3];
  expect(1 / 3 + 2).toBeGreaterThan(startBeat);
  // At two thirds of a beat the clip is below the MIDI minimum. It is trimmed by a hair instead of
  // deleted because the minimum sinks to just under its own length.
  const [operation] = buildClearSpanOps([{ ...clip, startBeat, lengthBeats }], span(1 / 3, 2), options);
  expect(operation).toMatchObject({
    type: "clip.update",
    patch: { startBeat: expect.closeTo(startBeat), lengthBeats: expect.closeTo(lengthBeats) },
  });
});

it("cuts sound in its source, and keeps shorter pieces of it", () => {
  // A quarter of a beat, 0.125 seconds, is left at each end, which would be too short for notes.
  // The second piece begins 3.75 beats in, so its source starts at 4 + 1.875 = 5.875 seconds.
  const [first, second] = buildClearSpanOps([testAudioClip(1)], span(0.25, 3.5), options);
  expect(first).toMatchObject({ patch: { audioState: testAudioState({ sourceDurationSeconds: 0.125 }) } });
  expect(second).toMatchObject({
    clip: { startBeat: 3.75, audioState: testAudioState({ sourceStartSeconds: 5.875, sourceDurationSeconds: 0.125 }) },
  });
});

it("leaves all of a long sound that a faster tempo has laid over a short one, but for what both of them cover", () => {
  const sound = (number: number, startBeat: number, lengthBeats: number) =>
    testAudioClip(
      number,
      { sourceStartSeconds: 0, sourceDurationSeconds: lengthBeats / 2 },
      { startBeat, lengthBeats, asset: { ...testAudioClip(1).asset!, durationSeconds: 100 } },
    );
  // Gives start, length and source start of each clip after the engine has applied the operations,
  // so a wrong cut in the source shows as well as a wrong place.
  const cleared = (clips: ClipRecord[], place: ReturnType<typeof span>, isSlow = false) => {
    let number = 50;
    const cutting = buildClearSpanOps(clips, place, { ...options, isSlow, createClipId: () => uuid("c", number++) });
    const operations = isSlow ? atSlowestTempo(cutting.map(withoutGuardVersion), options.tempo) : cutting;
    const snapshot = testSnapshot({ tracks: [testTrack(1, { trackKind: "audio" })], clips });
    return applyProjectOperations(snapshot, operations)
      .snapshot.clips.toSorted((one, other) => one.startBeat - other.startBeat)
      .map(({ startBeat, lengthBeats, audioState }) => [startBeat, lengthBeats, audioState?.sourceStartSeconds]);
  };
  // The long sound gives way to the span and also to the short one at 8 to 12, which stays whole.
  // Its piece at beat 12 plays from second 6.
  expect(cleared([sound(1, 0, 20), sound(2, 8, 4)], span(14, 2))).toEqual([
    [0, 8, 0],
    [8, 4, 0],
    [12, 2, 6],
    [16, 4, 8],
  ]);
  // Of two that begin together the longer one gives way; otherwise nothing of the short one would
  // be left.
  expect(cleared([sound(1, 0, 20), sound(2, 0, 4)], span(14, 2))).toEqual([
    [0, 4, 0],
    [4, 10, 2],
    [16, 4, 8],
  ]);
  // Here the overlaps in front of the span stay. Behind it only one sound can begin at 16: the
  // second does, and the first goes on at 18, where the second ends.
  expect(cleared([sound(1, 0, 20), sound(2, 8, 10), sound(3, 12, 2)], span(14, 2), true)).toEqual([
    [0, 14, 0],
    [8, 6, 0],
    [12, 2, 0],
    [16, 2, 4],
    [18, 2, 9],
  ]);
});

it("makes room for any clip, and the engine agrees, also where a faster tempo has laid sounds over one another", async () => {
  const beats = fc.double({ min: 0.01, max: 40, noNaN: true });
  const lengths = fc.array(fc.double({ min: 0.25, max: 12, noNaN: true }), { minLength: 1, maxLength: 6 });
  await fc.assert(
    fc.property(
      lengths,
      beats,
      beats,
      fc.integer({ min: 30, max: 300 }),
      fc.boolean(),
      fc.constantFrom(1, 1.02, 1.5, 3),
      (list, start, length, recordedTempo, sounds, faster) => {
        const tempo = recordedTempo * faster;
        let end = 0;
        const clips = list.map((lengthBeats, index) => {
          const startBeat = end;
          const fields = { startBeat, lengthBeats };
          const made = sounds
            ? testAudioClip(
                index + 1,
                { sourceStartSeconds: 0, sourceDurationSeconds: (lengthBeats * 60) / recordedTempo },
                fields,
              )
            : testClip(index + 1, fields);
          // The next clip begins where this one ended at the recorded tempo. At 1.5 times that
          // tempo a sound of 4 beats becomes 6 long and reaches 2 beats into its neighbour.
          end = startBeat + lengthBeats;
          if (!sounds) return made;
          const asset = { ...made.asset!, durationSeconds: 100 };
          return faster === 1
            ? { ...made, asset }
            : { ...made, asset, lengthBeats: audioWindowLengthBeats(made.audioState!, tempo) };
        });
        const track = testTrack(1, { trackKind: sounds ? "audio" : "midi" });
        const snapshot = testSnapshot({ tracks: [track], clips }, { tempo });
        let number = 50;
        const operations = buildClearSpanOps(clips, span(start, length), {
          ...options,
          tempo,
          createClipId: () => uuid("c", number++),
        });
        if (operations.length === 0) return;
        const { snapshot: after } = applyProjectOperations(snapshot, operations);
        expect(after.clips.some((other) => clipsOverlap(start, length, other.startBeat, other.lengthBeats))).toBe(
          false,
        );

        // What sounded outside of it still does, wherever it lasts long enough for a piece.
        const heardAt = (beat: number, list: readonly ClipRecord[]) =>
          list
            .filter((one) => clipsOverlap(beat, 0, one.startBeat, one.lengthBeats))
            .map(({ startBeat, contentOffsetBeats, audioState }) => {
              const beatsIn = beat - startBeat + contentOffsetBeats;
              return (audioState?.sourceStartSeconds ?? 0) + (beatsIn * 60) / tempo;
            });
        const edges = [...clips, span(start, length)]
          .flatMap(({ startBeat, lengthBeats }) => [startBeat, startBeat + lengthBeats])
          .sort((one, other) => one - other);
        // Between two neighbouring edges no clip began or ended before the change, so one beat in
        // the middle stands for the whole stretch.
        for (const [index, edge] of edges.slice(1).entries()) {
          const middle = (edges[index]! + edge) / 2;
          if (edge - edges[index]! < (sounds ? 0.01 : 1) || clipsOverlap(middle, 0, start, length)) continue;
          const [earlier, now] = [heardAt(middle, clips), heardAt(middle, after.clips)];
          expect(now.length > 0).toBe(earlier.length > 0);
          // Where sounds lay over one another fewer may be left, but each that is left has to play
          // the same place of its source as before.
          for (const place of now) expect(earlier.some((one) => Math.abs(one - place) < 1e-6)).toBe(true);
        }
      },
    ),
  );
});
