/*
 * Feeds lists of operations to describeChangedParts and compares the exact sentence, down to
 * quotation marks and commas. The cases share one small project, so the ids inside the operations
 * have to match the keys of its maps.
 */
import type { ProjectOperation } from "@corvane/project-ops";
import { expect, it } from "vitest";
import { describeChangedParts, withoutMomentaryTempo } from "./conflictedWork.ts";

/**
 * Each clip has its name as its id and lies on "Rhodes", while "Bass" is reached through the lane.
 */
const known = {
  tracks: new Map([
    ["bass", { name: "Bass" }],
    ["rhodes", { name: "Rhodes" }],
  ]),
  clips: new Map(["Intro", "Verse", "Lift", "End", "Coda"].map((name) => [name, { name, trackId: "rhodes" }])),
  automationLanes: new Map([["lane", { trackId: "bass" }]]),
};
const move = (clipId: string): ProjectOperation => ({ type: "clip.move", clipId, startBeat: 4 });

// Each row holds the expected text, then the operations. Five moved clips give three names and "2
// more"; in the row after it, the created "Coda" comes last in the list yet is named first.
it.each<[string | null, ...ProjectOperation[]]>([
  [
    "the clip “Lift” on “Rhodes”",
    { type: "clip.split", clipId: "Lift", splitBeat: 2, createdClipId: "End" },
    move("Lift"),
  ],
  ["the clip “End” on “Rhodes”", { type: "clip.create", clip: { id: "End", trackId: "rhodes" } }],
  [
    "the track “Bass” and the project’s settings",
    { type: "effect.remove", trackId: "bass", effectInstanceId: "delay" },
    { type: "automation.point.delete", laneId: "lane", timeBeats: 4 },
    { type: "project.update", updates: { tempo: 90 } },
  ],
  [
    "the clip “Intro” on “Rhodes”, the clip “Verse” on “Rhodes”, the clip “Lift” on “Rhodes”, and 2 more",
    ...[...known.clips.keys()].map(move),
  ],
  [
    "the clip “Coda” on “Rhodes”, the clip “Intro” on “Rhodes”, the clip “Verse” on “Rhodes”, and 2 more",
    ...["Intro", "Verse", "Lift", "End"].map(move),
    { type: "clip.create", clip: { id: "Coda", trackId: "rhodes" } },
  ],
  [null, move("gone")],
])("names what was changed: %s", (text, ...ops) => {
  expect(describeChangedParts(ops, known)).toBe(text);
});

it("names no setting for an undo that is at another tempo only for a moment", () => {
  const setTempo = (tempo: number): ProjectOperation => ({ type: "project.update", updates: { tempo } });
  // Two operations that set just the tempo count as there and back, so both go and the move
  // remains. A single one is a real change and stays.
  const undo = withoutMomentaryTempo([setTempo(90), move("Lift"), setTempo(120)]);
  expect(describeChangedParts(undo, known)).toBe("the clip “Lift” on “Rhodes”");
  expect(withoutMomentaryTempo([setTempo(90)])).toHaveLength(1);
});
