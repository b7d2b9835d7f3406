/*
 * Checks what clips would be without one edit, across long histories, deletions and undone cuts.
 * Each test feeds edits in order through one closure that holds the song and its history together,
 * then asks for the clips without a named edit. Nothing is stored, so the tests are independent.
 */
import { findClip, type ProjectOperation } from "@corvane/project-ops";
import { expect, it } from "vitest";
import { testClip, testId, testSnapshot } from "../../testing/projects.ts";
import { afterOps } from "./carriedCuts.ts";
import { emptyHistory, turnEdits, withEdit } from "./clipHistory.ts";

const [verse, other, end] = [testId(11), testId(12), testId(20)];

function songWithHistory() {
  const clips = [testClip({ id: verse, lengthBeats: 16 }), testClip({ id: other, startBeat: 100 })];
  let song = testSnapshot({ clips });
  let history = emptyHistory(song);
  return {
    edit(id: string, isOwn: boolean, ...ops: ProjectOperation[]) {
      const after = afterOps(song, ops);
      // With `takesBack` empty, an undo by others has to be recognised from the clips it leads to.
      history = withEdit(history, [song, after], ops, { id, isOwn, takesBack: [] });
      // `turnEdits` gives undefined where the live clips differ from what the history leads to, so
      // both advance together.
      song = after;
    },
    now: () => song,
    without: (id: string) => turnEdits(history, song, [id]),
  };
}

it("knows the latest edits also after thousands, on what the oldest have left", () => {
  const { edit, now, without } = songWithHistory();
  edit("cut", false, { type: "clip.split", clipId: verse, splitBeat: 6, createdClipId: end });
  // With the cut that makes 1000 edits; "mine" is the 1001st, so recording "theirs" first folds
  // the oldest 100 into the starting parts.
  for (let place = 0; place < 999; place++) {
    edit(`${place}`, true, { type: "clip.move", clipId: other, startBeat: 200 + place });
  }
  edit("mine", true, { type: "clip.move", clipId: end, startBeat: 40 });
  edit("theirs", false, { type: "clip.resize", clipId: end, lengthBeats: 4 });
  const left = { ...findClip(now(), end), startBeat: 6, lengthBeats: 4 };
  expect(without("mine")).toMatchObject({ to: { [end]: left }, leftCount: 0 });
  // The cut was among those folded, so no deeds are left to turn over.
  expect(without("cut")).toBeUndefined();
});

it("brings a deleted clip back with the name that it was given last", () => {
  const { edit, without } = songWithHistory();
  edit("theirs", false, { type: "clip.resize", clipId: verse, lengthBeats: 12 });
  // A name alone adds no edit; it returns through the record kept when the clip goes.
  edit("named", true, { type: "clip.update", clipId: verse, patch: { name: "My chorus" } });
  edit("mine", true, { type: "clip.delete", clipId: verse });
  expect(without("mine")).toMatchObject({ to: { [verse]: { name: "My chorus", lengthBeats: 12 } } });
});

it("gives a clip back whole that was drawn out again over a cut that others had made and undone", () => {
  const { edit, without } = songWithHistory();
  edit("cut", false, { type: "clip.split", clipId: verse, splitBeat: 6, createdClipId: end });
  const whole = { type: "clip.resize", clipId: verse, lengthBeats: 16 } as const;
  edit("undo", false, { type: "clip.delete", clipId: end }, whole);
  edit("short", true, { type: "clip.resize", clipId: verse, lengthBeats: 4 });
  // The cut-off part was emptied by "short" and stays so, while the first part now reaches over
  // its place.
  edit("long", true, whole);
  edit("mine", true, { type: "clip.resize", clipId: verse, lengthBeats: 14 });
  expect(without("mine")).toMatchObject({ to: { [verse]: { lengthBeats: 16 } }, leftCount: 0 });
});
