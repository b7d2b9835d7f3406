/*
 * Pins what sanitizeProjectLayout returns: a whole layout for input that holds nothing usable, and
 * bounded values for single fields. The table stores one field at a time and looks at that field
 * alone.
 */
import { describe, expect, it } from "vitest";
import { PIANO_ROLL_LAYOUT_DEFAULTS, sanitizeProjectLayout } from "./projectLayout.ts";

it("makes a whole layout of nothing", () => {
  for (const stored of [undefined, null, [], "layout", {}]) {
    expect(sanitizeProjectLayout(stored)).toEqual({
      version: 1,
      arrangementTrackHeights: {},
      automationVisibilityByTrack: {},
      arrangementZoomBars: 16,
      arrangementVerticalZoom: 1,
      arrangementScrollX: 0,
      arrangementScrollY: 0,
      selectedTrackId: null,
      ...PIANO_ROLL_LAYOUT_DEFAULTS,
    });
  }
  // Spelled out because the test above spreads this same constant and so wouldn't notice a changed
  // default.
  expect(PIANO_ROLL_LAYOUT_DEFAULTS).toEqual({
    pianoRollInspectorVisible: false,
    pianoRollVelocityLaneHeight: 80,
    pianoRollVelocityLanePreviousHeight: 80,
    pianoRollVelocityLaneStyle: "stems",
    pianoRollScaleHighlightingEnabled: false,
    pianoRollGhostNotesEnabled: false,
    pianoRollFoldEnabled: false,
    audioClipInspectorVisible: false,
    pianoRollDisplayedBars: 4,
    pianoRollNoteZoom: 1,
    pianoRollViewportByClip: {},
    pianoRollViewportByTrack: {},
  });
});

describe("keeps what is within its bounds, and brings the rest there", () => {
  // Numbers out of range move to the nearest bound: a track height of 20 becomes 48, and one of
  // 200 becomes 180. Entries of the wrong type are dropped from track heights and visibility, but
  // a viewport of 7 becomes { scrollXBeats: 0 }. The velocity lane differs, as 47.9 collapses to 0
  // instead of rising to a minimum. The brackets around "__proto__" make it an ordinary own key;
  // without them the literal would set the prototype.
  it.each([
    ["version", 99, 1],
    [
      "arrangementTrackHeights",
      { low: 20, high: 200, between: 63.6, none: "64", ["__proto__"]: 100 },
      { low: 48, high: 180, between: 64, ["__proto__"]: 100 },
    ],
    ["automationVisibilityByTrack", { shown: true, hidden: false, odd: 1 }, { shown: true, hidden: false }],
    ["arrangementZoomBars", 0.5, 1],
    ["arrangementZoomBars", 500, 128],
    ["arrangementVerticalZoom", 0.9, 0.9],
    ["arrangementVerticalZoom", 9, 4],
    ["arrangementScrollX", -4, 0],
    ["arrangementScrollY", 2 ** 21, 1048576],
    ["selectedTrackId", " track ", "track"],
    ["selectedTrackId", "t".repeat(257), null],
    ["pianoRollVelocityLaneHeight", 47.9, 0],
    ["pianoRollVelocityLaneHeight", 120.4, 120],
    ["pianoRollVelocityLaneHeight", 999, 240],
    ["pianoRollVelocityLaneHeight", Number.NaN, 80],
    ["pianoRollVelocityLanePreviousHeight", 0, 80],
    ["pianoRollVelocityLaneStyle", "curve", "curve"],
    ["pianoRollVelocityLaneStyle", "bars", "stems"],
    ["pianoRollDisplayedBars", 200, 128],
    ["pianoRollNoteZoom", 0.1, 0.5],
    [
      "pianoRollViewportByClip",
      { clip: { scrollXBeats: -3, centerPitch: 140, centerRow: Number.NaN }, odd: 7 },
      { clip: { scrollXBeats: 0, centerPitch: 127 }, odd: { scrollXBeats: 0 } },
    ],
  ])("%s %j", (field, stored, kept) => {
    // Compares nested records in depth, so the keys that should have been dropped are checked as
    // well.
    expect(sanitizeProjectLayout({ [field]: stored })).toHaveProperty(field, kept);
  });
});
