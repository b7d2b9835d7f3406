/*
 * Runs the notices through the real notice channel and compares whole texts, so that wording,
 * order and the merging of names are checked together. The first case covers lists told at once,
 * the second the losses that are gathered over time.
 */
import { expect, it, onTestFinished, vi } from "vitest";
import { onHistoryNotice } from "../../core/history/historyNotice.ts";
import { reportRebasedWork, showDroppedOperationsNotice } from "./rebasedWork.ts";

it("tells in one notice what has become of many clips or tracks", async () => {
  const told: string[] = [];
  const stop = onHistoryNotice(({ message }) => told.push(message));
  const named = (...names: string[]) => names.map((name, index) => ({ id: `${index}`, name }));
  showDroppedOperationsNotice([
    { clientOpId: "a", entityKinds: ["clip"], parts: [{ name: "Intro", trackName: "Bass" }] },
    { clientOpId: "b", entityKinds: ["clip"], parts: [] },
  ]);
  // Bass 2 opens its notice, which leaves seven names: five are listed and the other two become "2
  // more".
  await reportRebasedWork("song", {
    returnedClips: named("Verse"),
    ownTracks: named("Bass 2", "Keys 2", "Lead 2", "Pad 2", "Strings 2", "Choir 2", "Drums 2", "Horns 2"),
  });
  stop();
  expect(told).toEqual([
    "2 changes couldn't be applied because the clip was deleted on another device: “Intro” on “Bass”",
    "The clip “Verse” was deleted on another device, and is back because of your work on it",
    "What you added is on the new track “Bass 2”: another device has used its place. The same goes for “Keys 2”, “Lead 2”, “Pad 2”, “Strings 2”, “Choir 2”, and 2 more",
  ]);
});

it("tells in one notice what has gone with several edits of another device", async () => {
  vi.useFakeTimers();
  // Runs after a failed assertion too, so the faked clock doesn't reach other tests.
  onTestFinished(() => void vi.useRealTimers());
  const told: string[] = [];
  onTestFinished(onHistoryNotice(({ message }) => void told.push(message)));
  for (const name of ["Verse", "Chorus", "Verse"]) {
    await reportRebasedWork("song", { lostWork: [{ kind: "notes", id: name, name }] });
  }
  // Nothing has been told up to here: the three calls share one timer. The second "Verse" is
  // dropped because its text equals the first.
  await vi.runAllTimersAsync();
  expect(told).toEqual([
    "Another device has changed or deleted notes in “Verse” that you had changed. Only an undo there brings yours back. The same goes for “Chorus”",
  ]);
});
