// The panel in the real browser, over the real store. The engine only writes down what it is asked for.
import type { Page } from "playwright-core";
import { afterAll, beforeAll, expect, it } from "vitest";
import { openReviewPage } from "./testing/openReviewPage.ts";

/**
 * One page serves all the tests, and each begins with the song, turns and probes that the one
 * before has left. They depend on their order: the counter of asked lists, for instance, runs only
 * once holdLists has been called.
 */
let opened: Awaited<ReturnType<typeof openReviewPage>>;
let page: Page;
beforeAll(async () => {
  opened = await openReviewPage();
  page = opened.page;
  await page.setViewportSize({ width: 1440, height: 900 });
  await page.getByText("Latest turn", { exact: true }).waitFor();
});
afterAll(() => opened?.close());

const button = (name: string | RegExp) => page.getByRole("button", { name, exact: true });
const scripts = () => page.evaluate<Record<string, string>>("probe.scripts()");
/**
 * Reading empties the log, so each call returns just what was heard since the last one.
 */
const heard = () => page.evaluate<[string, ...unknown[]][]>("probe.heard.splice(0)");

it("plays one side of a change alone, and not into a recording", async () => {
  await button("Play before").click();
  await button("Stop before").waitFor();
  await button("Play after").click();
  await button("Stop after").waitFor();
  // Starting one side has to end the other, whose button then offers Play again.
  await button("Play before").waitFor();
  const calls: [string, ...unknown[]][] = [];
  // The calls are gathered over the polls, because heard() empties the log: a poll that came too
  // early would otherwise lose the calls that it had read.
  const namesOfCalls = async () => {
    calls.push(...(await heard()));
    return calls.map(([name]) => name);
  };
  // Two tracks have changed notes, so each start readies two instruments before it plays. The
  // second start first stops the side that is sounding.
  await expect
    .poll(namesOfCalls)
    .toEqual([
      ...["instrument", "prepare", "instrument", "prepare", "play"],
      ...["stop", "instrument", "prepare", "instrument", "prepare", "play"],
    ]);
  // The last call is the play of the After side; its name is skipped here.
  const [, notesByTrack, end, options] = calls.at(-1)!;
  const lanes = Object.values(notesByTrack as Record<string, { startBeats: number }[]>);
  // In each of four bars the Rhodes has a chord of four notes and one more, 4 × 5 = 20, and the
  // bass has three notes, 4 × 3 = 12.
  expect(lanes.map((notes) => notes.length)).toEqual([20, 12]);
  // In their place: elsewhere, they would sound with the automation of another part.
  expect([Math.min(...lanes.flat().map(({ startBeats }) => startBeats)), end, options]).toEqual([
    32,
    48,
    { startPosition: 32, stopAtEnd: true, playbackPlanNotesMode: "trusted-isolated-notes" },
  ]);
  // The engine reports that it came to the end by itself, and the button must go back to Play
  // without a click.
  await page.evaluate("probe.end()");
  await button("Play after").waitFor();

  // Clears the log, so that the empty list expected below speaks of the refused attempt alone.
  await heard();
  await page.evaluate("probe.record('recording')");
  await button("Play after").click();
  await page.getByRole("alert").getByText("A recording is running. Try again when it has ended.").waitFor();
  // Refused before the engine is touched: no instrument is set and no track prepared while the
  // recording runs.
  expect(await heard()).toEqual([]);
  await page.evaluate("probe.record('committing')");
});

/** In whatever order they are written. */
const notesOf = (texts: Record<string, string>) =>
  Object.entries(texts).map(([name, text]) => [name, ...text.split("\n").sort()]);

it("takes back one change alone, also after a later edit, and the rest of the turn", async () => {
  await button(/^Bass Notes/).click();
  await button("Revert Bass").click();
  await button("Reverted Bass").waitFor();
  // The scripts from before the first turn. The bass was first changed in the latest turn, so
  // taking that change back must give exactly this text.
  const original = await page.evaluate<Record<string, string>>("probe.original()");
  await expect.poll(async () => (await scripts())["Verse bass"]).toBe(original["Verse bass"]);
  const changed = await scripts();
  // The Rhodes was changed in the same turn and must keep its change.
  expect(changed["Verse chords 2"]).not.toBe(original["Verse chords 2"]);

  // An edit by the user to the chords that the turn had changed. From here on a revert would
  // overwrite it and has to ask first.
  await page.evaluate("probe.write('00000000-0000-4000-8000-000000000011', 'N: C4 @1:1 → 1')");
  await page.getByText("Later edits detected · ").waitFor();
  await button("Revert Rhodes").click();
  const dialog = page.getByRole("dialog", { name: "Force revert?" });
  await dialog.getByText("Clip Verse chords 2 on Rhodes, bar 9", { exact: true }).waitFor();
  await dialog.getByRole("button", { name: "Cancel" }).click();
  await dialog.waitFor({ state: "detached" });
  // Cancel leaves the user's edit as it was.
  expect((await scripts())["Verse chords 2"]).toBe("N: C4 @1:1 → 1");
  await button("Undo turn").first().click();
  await dialog.getByRole("button", { name: "Force revert" }).click();
  const notice = page.getByText("Reverted and overwrote later edits to affected entities.");
  await notice.waitFor();
  await dialog.waitFor({ state: "detached" });
  // Beat was filled by the first turn, so undoing the latest one must leave it at its changed text
  // while the other clips return to the original.
  await expect.poll(async () => notesOf(await scripts())).toEqual(notesOf({ ...original, Beat: changed.Beat! }));
  // The whole forced revert is one step of the history: a single undo brings the user's edit back
  // and takes the notice away, and a single redo restores both.
  await page.evaluate("probe.undo()");
  await expect.poll(async () => (await scripts())["Verse chords 2"]).toBe("N: C4 @1:1 → 1");
  await notice.waitFor({ state: "detached" });
  await page.evaluate("probe.redo()");
  await notice.waitFor();

  await button(/^Turn 1 /).click();
  const first = page.getByRole("region", { name: "Assistant turn 1" });
  await first.getByRole("button", { name: "Undo turn" }).click();
  await first.getByText("Reverted", { exact: true }).waitFor();
  // With the first turn undone too, Beat is empty again and the notes of all the clips are the
  // original ones.
  await expect.poll(async () => notesOf(await scripts())).toEqual(notesOf(original));
  expect(opened.errors).toEqual([]);
});

it("keeps the list in sight while a new one is on its way, and asks for one at a time", async () => {
  // From here the store counts the requests for the list and holds back each answer until the test
  // lets it come.
  await page.evaluate("probe.holdLists()");
  const asked = () => page.evaluate<number>("probe.lists.asked");
  const edit = (beat: number) =>
    page.evaluate(`probe.write('00000000-0000-4000-8000-000000000011', 'N: C4 @1:${beat} → 1')`);
  await edit(1);
  await expect.poll(asked).toBe(1);
  // The first answer is still held, so these two edits must not lead to requests of their own.
  for (const beat of [2, 3]) {
    await edit(beat);
    // Longer than the pause after which it is asked for.
    await page.waitForTimeout(400);
  }
  expect(await page.getByText("Latest turn", { exact: true }).isVisible()).toBe(true);
  // The old list stays in place of a loading sign, and one request is open after three edits.
  expect([await page.getByRole("status", { name: "Loading changes" }).count(), await asked()]).toEqual([0, 1]);
  await page.evaluate("probe.lists.mayCome.resolve()");
  // Once the answer has come, the edits made meanwhile are covered by one further request, not by
  // one each.
  await expect.poll(asked).toBe(2);
});

it("still says that a turn wasn't undone when the song is edited on", async () => {
  // The next two revert calls fail without reaching the store, and asking the store whether it has
  // the change fails as well.
  await page.evaluate("probe.loseRevert()");
  await button(/^Turn 2 /).click();
  const second = page.getByRole("region", { name: "Assistant turn 2" });
  await second.getByRole("button", { name: "Undo turn" }).click();
  const alert = page.getByRole("alert").getByText("Could not confirm the undo was saved.");
  await alert.waitFor();
  const asked = () => page.evaluate<number>("probe.lists.asked");
  // The second list is asked for once the first one is shown.
  for (const beat of [1, 2]) {
    // Read before the edit, so that the poll below waits for a request that this edit has caused.
    const before = await asked();
    await page.evaluate(`probe.write('00000000-0000-4000-8000-000000000011', 'N: D4 @1:${beat} → 1')`);
    await expect.poll(asked).toBeGreaterThan(before);
  }
  expect(await alert.isVisible()).toBe(true);
  // This time it is saved, and only the answer is lost.
  await page.evaluate("probe.loseRevert(true)");
  await second.getByRole("button", { name: "Undo turn" }).click();
  // The call failed again, yet the revert is in the store, so the turn must show as reverted and
  // the alert must go.
  await second.getByText("Reverted", { exact: true }).waitFor();
  await expect.poll(() => alert.count()).toBe(0);
});

it("doesn't say of a deleted track that it was reverted", async () => {
  // The fourth turn changes the bass and the drums, and then the user deletes the drum track.
  await page.evaluate("probe.reviseAndDelete()");
  const latest = page.getByRole("region", { name: "Latest turn changes" });
  await latest.getByText(/Deleted since · /).waitFor();
  // An edit to the bass clip, which the turn had changed too, so that the undo has to be forced.
  await page.evaluate("probe.write('00000000-0000-4000-8000-000000000012', 'N: A1 @1:1 → 1')");
  await latest.getByText(/Later edits detected · /).waitFor();
  await button("Undo turn").first().click();
  const dialog = page.getByRole("dialog", { name: "Force revert?" });
  await dialog.getByText("These were deleted since, and stay deleted:").waitFor();
  await dialog.getByText("Track Drums", { exact: true }).waitFor();
  await dialog.getByRole("button", { name: "Force revert" }).click();
  // Each track tells its own outcome: the deleted one stays deleted, and only the bass counts as
  // reverted.
  await latest.getByRole("button", { name: "Deleted Drums" }).waitFor();
  await latest.getByRole("button", { name: "Reverted Bass" }).waitFor();

  const notice = page.getByText("Reverted and overwrote later edits to affected entities.");
  await notice.waitFor();
  // A fifth turn becomes the latest. The notice belonged to the fourth and must not pass over to
  // it.
  await page.evaluate("probe.goOn()");
  await latest.getByText("Project settings", { exact: true }).waitFor();
  // Nobody has reverted this one.
  expect(await notice.count()).toBe(0);
});

it("takes back no turn while the agent is at work on the next one, also when the clock was set back", async () => {
  // A locator is looked up anew at each use, so this stands for whichever button is first at that
  // moment.
  const undo = button("Undo turn").first();
  expect(await undo.isEnabled()).toBe(true);
  await page.evaluate("probe.begin()");
  // begin() writes the run to the store without refreshing the session. This edit does refresh it.
  await page.evaluate("probe.write('00000000-0000-4000-8000-000000000011', 'N: E4 @1:1 → 1')");
  await expect.poll(() => undo.isEnabled()).toBe(false);
});
