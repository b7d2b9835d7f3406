/*
 * Follows preview commands from plain notes to a request line. It covers which notes survive, how
 * they are clamped, sorted, capped and rounded, and which start commands the type check lets
 * through. The cases lay changed fields over a shared valid note or timing, so a failure points to
 * those fields.
 */
import { expect, it } from "vitest";
import { buildSidecarRequestLine } from "../host/lines.ts";
import {
  buildLoadedPreviewStart,
  buildNotesPreviewStart,
  buildSetPreviewGain,
  isPreviewStartCommand,
  type PreviewTiming,
  toPreviewNoteWire,
} from "./previewCommands.ts";

const timing: PreviewTiming = {
  tempo: 120,
  timeSignature: { numerator: 4, denominator: 4 },
  quantize: "now",
  loop: false,
};
const note = { pitch: 60, velocity: 100, startBeats: 0, durationBeats: 1 };

// Pitch 128.4 rounds to 128 and is then held at 127. Velocity 0.4 is above zero, so it is raised
// to 1 instead of dropping the note as 0 does.
it.each([
  [{ pitch: 128.4, startBeats: -2, durationBeats: 5000 }, [127, 100, 0, 4096]],
  [{ velocity: 0.4 }, [60, 1, 0, 1]],
  [{ velocity: 0 }, undefined],
  [{ durationBeats: 0 }, undefined],
  [{ startBeats: 4096.5 }, undefined],
  [{ pitch: Number.NaN }, undefined],
])("turns a note with %j into %j", (fields, wire) => {
  expect(toPreviewNoteWire({ ...note, ...fields })).toEqual(wire);
});

it("plays notes in the order of their start", () => {
  // The note with velocity 0 drops out, and the two at beat 2 keep their given order because the
  // sort is stable.
  const notes = [{ ...note, startBeats: 2 }, { ...note, velocity: 0 }, note, { ...note, pitch: 64, startBeats: 2 }];
  const expected = {
    type: "preview_start",
    notes: [
      [60, 100, 0, 1],
      [60, 100, 2, 1],
      [64, 100, 2, 1],
    ],
    ...timing,
  };
  // A length of 0 is left out of the command, while 5000 below is cut to 4096.
  expect(buildNotesPreviewStart(notes, timing, 0)).toEqual(expected);
  expect(buildNotesPreviewStart(notes, timing, 5000)).toEqual({ ...expected, lengthBeats: 4096 });
});

it("fits the longest list into one request", () => {
  const notes = Array.from({ length: 3000 }, (_, index) => ({
    pitch: 100 + (index % 20),
    velocity: 127,
    startBeats: 1000 + index / 3,
    durationBeats: 1000 + 1 / 3,
  }));
  const command = buildNotesPreviewStart(notes, { ...timing, startId: 4294967295 }, 4096);
  expect(command.notes).toHaveLength(2048);
  expect(command.notes?.[1]).toEqual([101, 127, 1000.3333, 1000.3333]);
  const batch = { version: 4, sequence: 1e9, commands: [command] };
  expect(() => buildSidecarRequestLine(`req-${crypto.randomUUID()}`, "command_batch", { batch })).not.toThrow();
  // A duration of 1e-6 would round to 0, which is no length at all, so the floor of 1e-4 takes
  // over.
  expect(buildNotesPreviewStart([{ ...note, durationBeats: 1e-6 }], timing).notes).toEqual([[60, 100, 0, 1e-4]]);
});

it("holds the gain between 0 and 2", () => {
  expect([3, -1, Number.NaN].map((gain) => buildSetPreviewGain(gain).gain)).toEqual([2, 0, 0]);
});

it.each<[object, boolean]>([
  [{ previewId: "fb-1" }, true],
  [{ notes: [] }, true],
  [{ notes: [[60, 100, 0, 1]], lengthBeats: 4 }, true],
  [{}, false],
  [{ previewId: "fb-1", notes: [] }, false],
  [{ previewId: "fb-1", notes: null }, false],
  [{ notes: [[60, 100, 0]] }, false],
  [{ notes: [], lengthBeats: null }, false],
  [{ notes: [], startId: 4294967295 }, true],
  [{ notes: [], startId: 4294967296 }, false],
  [{ notes: [], startId: -1 }, false],
  [{ notes: [], startId: 1.5 }, false],
  [{ notes: [], quantize: "soon" }, false],
])("judges a start with %j", (fields, valid) => {
  // The builder supplies the type and valid timing. Its previewId is cleared before the row's
  // fields go on top, so a row without previewId or notes has nothing to play and is refused.
  expect(isPreviewStartCommand({ ...buildLoadedPreviewStart("", timing), previewId: undefined, ...fields })).toBe(
    valid,
  );
});
