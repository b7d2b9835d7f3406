/*
 * Tests how a project layout splits into its arrangement and piano roll halves, and the helpers
 * that look up and compare viewports or decide whether automation lanes show. The halves are
 * checked against sanitizeProjectLayout, so both must agree on the fields.
 */
import { expect, it } from "vitest";
import {
  hasArrangementLayoutFields,
  hasPianoRollLayoutFields,
  pianoRollViewportFor,
  pianoRollViewportsEqual,
  readArrangementLayout,
  readPianoRollLayout,
  resolveAutomationLaneVisibility,
} from "./layoutParts.ts";
import { sanitizeProjectLayout } from "./projectLayout.ts";

it("divides a layout between its two editors, without rest", () => {
  const stored = { arrangementZoomBars: 8, pianoRollNoteZoom: 2 };
  const [arrangement, pianoRoll] = [readArrangementLayout(stored), readPianoRollLayout(stored)];
  expect({ version: 1, ...arrangement, ...pianoRoll }).toEqual(sanitizeProjectLayout(stored));
  // With the comparison above, these counts show that no field sits in both halves.
  expect([Object.keys(arrangement).length, Object.keys(pianoRoll).length]).toEqual([7, 12]);
  // selectedTrackId belongs to the arrangement, so it doesn't count as a piano roll field.
  expect([hasArrangementLayoutFields(stored), hasPianoRollLayoutFields({ selectedTrackId: null })]).toEqual([
    true,
    false,
  ]);
  expect(hasArrangementLayoutFields(null)).toBe(false);
});

it("finds a clip's or a track's viewport, and tells when it has moved", () => {
  const layout = readPianoRollLayout({ pianoRollViewportByClip: { one: { scrollXBeats: 4, centerPitch: 60 } } });
  const viewport = pianoRollViewportFor(layout, { kind: "clip", id: "one" });
  expect(viewport).toEqual({ scrollXBeats: 4, centerPitch: 60 });
  expect(pianoRollViewportFor(layout, { kind: "track", id: "one" })).toBeUndefined();
  // Every plain object inherits "constructor", so a bare index lookup would return a function
  // here.
  expect(pianoRollViewportFor(layout, { kind: "clip", id: "constructor" })).toBeUndefined();
  expect(pianoRollViewportFor(null, { kind: "clip", id: "one" })).toBeUndefined();

  const isSame = (other: object) => pianoRollViewportsEqual(viewport, { scrollXBeats: 4, ...other });
  // In turn: a shift within the tolerance, a whole pitch away, a pitch missing on one side, and a
  // row present on one side only.
  expect([{ centerPitch: 60.0005 }, { centerPitch: 61 }, {}, { centerPitch: 60, centerRow: 1 }].map(isSame)).toEqual([
    true,
    false,
    false,
    false,
  ]);
  expect(pianoRollViewportsEqual(undefined, { scrollXBeats: 4 })).toBe(false);
});

it("shows automation lanes where there are any, unless the user hid them", () => {
  expect([resolveAutomationLaneVisibility(undefined, 1), resolveAutomationLaneVisibility(undefined, 0)]).toEqual([
    true,
    false,
  ]);
  expect(resolveAutomationLaneVisibility(false, 2)).toBe(false);
});
