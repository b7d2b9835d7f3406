// Track headers are used in the real browser, over the real project store.
import type { AppView, selectionStore, shellStore } from "@corvane/page/appState";
import type { transportStore } from "@corvane/playback/host";
import type { Page } from "playwright-core";
import { afterAll, beforeAll, beforeEach, describe, expect, test } from "vitest";
import type { automationRecordingStore } from "../../automation/index.ts";
import { midiFile } from "../../fileBrowser/testing/files.ts";
import { songProject } from "../../pianoRoll/testing/song.ts";
import type { arrangementLayoutStore } from "../index.ts";
import type { ArrangementPages } from "../testing/openArrangementPage.ts";
import { fileUrlOf } from "./midiDrag.ts";
import { openHeaderPages } from "./testing/openHeadersPage.ts";

/**
 * Pads the number to twelve digits, so id(9) ends in 000000000009 and each id has the 36
 * characters of a UUID.
 */
const id = (number: number) => `00000000-0000-4000-8000-${String(number).padStart(12, "0")}`;
const PROJECT = id(1);
/**
 * The index that map also passes is ignored, as id takes one parameter. DRUMS is therefore the
 * same string as PROJECT.
 */
const [DRUMS, BASS, VOCALS, RHODES] = [1, 2, 3, 4].map(id) as [string, string, string, string];

declare global {
  // Has to be var: let and const in a global declaration don't become properties of globalThis.
  var dragStarted: Promise<unknown>;
}

/**
 * Lives in the page, not in the test's process, so it can be used only inside functions that are
 * handed to evaluate.
 */
declare const probe: {
  readonly notices: string[];
  readonly dragged: string[];
  answerRename(name: string): void;
  view(): AppView;
  readonly selection: typeof selectionStore;
  readonly shell: typeof shellStore;
  readonly transport: typeof transportStore;
  readonly layouts: typeof arrangementLayoutStore;
  readonly writing: typeof automationRecordingStore;
  undo(): Promise<void>;
  tabbedTrackId(): string | null;
};

/**
 * One page serves nearly all tests here, and they build on each other: lanes, names and selections
 * that one test leaves are what the next one finds.
 */
let pages: ArrangementPages;
let page: Page;
beforeAll(async () => {
  pages = await openHeaderPages();
  page = await pages.open(songProject(PROJECT), { size: { width: 900, height: 620 } });
  await header(RHODES).waitFor();
});
// The question mark covers a beforeAll that failed before there were any pages to close.
afterAll(() => pages?.close());
// Empties the array in place, since the page goes on pushing to the same one. Without this, the
// counts of notices would include those of earlier tests.
beforeEach(() => page.evaluate(() => void probe.notices.splice(0)));

/**
 * A locator is looked up anew at each use, so it stays valid when a header is rendered again.
 */
const header = (trackId: string) => page.locator(`.track-header[data-track-id="${trackId}"]`);
const notices = () => page.evaluate(() => [...probe.notices]);
const selected = () => page.evaluate(() => probe.selection.getState().selectedTrackIds);
/**
 * Key and field travel as an argument because a function run in the page can't see the variables
 * around it here. Undefined means that the track is gone or the field was never set.
 */
const trackField = (trackId: string, field: "name" | "colorIndex" | "automationMode" | "muted") =>
  page.evaluate(([key, name]) => probe.view().entities.tracks.get(key)?.[name], [trackId, field] as const);

// Shift extends the selection from Drums to Vocals and so takes in Bass between them. The click on
// Mute has to leave that selection as it is.
test("a click selects, also on the name, and one on a control doesn't", async () => {
  await header(DRUMS).getByRole("button", { name: "Drums", exact: true }).click();
  await header(VOCALS)
    .getByText("Audio")
    .click({ modifiers: ["Shift"] });
  expect(await selected()).toEqual([DRUMS, BASS, VOCALS]);
  await header(BASS).getByTitle("Mute").click();
  expect(await selected()).toEqual([DRUMS, BASS, VOCALS]);
  // Only the button of Bass was clicked, yet Drums is muted as well because it is selected too.
  // Rhodes is outside the selection and keeps no value at all.
  await expect
    .poll(() => Promise.all([DRUMS, BASS, RHODES].map((each) => trackField(each, "muted"))))
    .toEqual([true, true, undefined]);
  // Takes the mute back for the tests that follow on the same page.
  await header(BASS).getByTitle("Mute").click();
});

describe("automation", () => {
  // Gives one pair of parameter and enabled state per lane of Rhodes, read from the project and
  // not from what is drawn.
  const lanes = () =>
    page.evaluate(
      (trackId) =>
        [...probe.view().entities.automationLanes.values()]
          .filter((lane) => lane.trackId === trackId)
          .map(({ target, enabled }) => ["param" in target ? target.param : "", enabled]),
      RHODES,
    );
  // The trigger is searched in the header of Rhodes, but the item in the whole page, as an open
  // menu need not be inside the header.
  const choose = async (trigger: string, name: string) => {
    await header(RHODES).getByTestId(trigger).first().click();
    await page.getByRole("menuitemradio", { name }).click();
  };
  // Gives only the length of the focused control's id, as the id of a new lane can't be known
  // beforehand. It is undefined while the focus is elsewhere.
  const focusedControl = () =>
    page.evaluate(() => document.activeElement?.closest("[id^=automation-lane-control]")?.id.length);

  test("a target that has a lane already shows that one", async () => {
    await header(RHODES).hover();
    await header(RHODES).getByTitle("Show automation lanes").click();
    await choose("automation-add-target", "Track Volume");
    await header(RHODES).getByTestId("automation-lane-target").waitFor();
    await choose("automation-add-target", "Track Volume");
    // Any lane id is as long as id(1): 24 characters of prefix and 36 of id make 60. Reaching that
    // length shows that the focus went to the control of the existing lane.
    await expect.poll(focusedControl).toBe(`automation-lane-control-${id(1)}`.length);
    expect(await lanes()).toEqual([["volume", true]]);
    // Another target changes the lane in place, so the list keeps a single entry through both
    // choices.
    await choose("automation-lane-target", "Track Pan");
    await expect.poll(lanes).toEqual([["pan", true]]);
    await choose("automation-lane-target", "Track Volume");
    await expect.poll(lanes).toEqual([["volume", true]]);
  });

  // Starts from the open volume lane of Rhodes that the previous test left behind.
  test("can be recorded by hand, until nobody sees it any more", async () => {
    // Has an entry for each lane that was armed at some time. Disarming turns the entry to false
    // and doesn't remove it.
    const isWriting = () => page.evaluate(() => [...probe.writing.getState().automationWriteEnabled.values()]);
    // Matches the Write button of each lane of Rhodes. It can be clicked directly only while there
    // is one lane; with two, nth has to pick.
    const write = header(RHODES).getByTestId("automation-lane-write");
    const isLit = () => write.getAttribute("aria-pressed");
    // A track that only reads, or a lane that is off, would record nothing.
    await header(RHODES).getByTestId("automation-lane-enabled").click();
    // This one click does three things: it arms the lane, sets the track from reading to touch,
    // and turns the lane on again.
    await write.click();
    expect(await isWriting()).toEqual([true]);
    await expect.poll(() => trackField(RHODES, "automationMode")).toBe("touch");
    expect(await lanes()).toEqual([["volume", true]]);
    await expect.poll(isLit).toBe("true");
    // A single undo must take back both the mode and the enabled lane, so the two belong to one
    // step of the history.
    await page.evaluate(() => probe.undo());
    expect(await lanes()).toEqual([["volume", false]]);
    expect(await trackField(RHODES, "automationMode")).toBe("read");
    await write.click();
    await expect.poll(isLit).toBe("true");
    // Going back to Read puts out the light of the Write button, since a track that only reads
    // records nothing.
    await header(RHODES).getByRole("button", { name: "Rhodes automation mode" }).click();
    await page.getByRole("option", { name: "Read" }).click();
    await expect.poll(isLit).toBe("false");

    await choose("automation-add-target", "Track Pan");
    // The second lane is the new one for pan. Once it is armed, both lanes count as writing.
    await write.nth(1).click();
    await expect.poll(isWriting).toEqual([true, true]);
    // Hiding the lanes disarms both of them; otherwise a lane could go on recording with no button
    // in sight to stop it.
    await header(RHODES).getByTitle("Hide automation lanes").click();
    expect(await isWriting()).toEqual([false, false]);
    await header(RHODES).getByTestId("automation-lane-write").first().waitFor({ state: "detached" });
  });

  // Goes through three situations: no lane, a lane that isn't armed, and an armed one. The first
  // two each bring a hint of their own, the third brings none.
  test("a mode that records says what is missing for it", async () => {
    const chooseMode = async (name: string) => {
      await header(BASS).getByRole("button", { name: "Bass automation mode" }).click();
      await page.getByRole("option", { name }).click();
    };
    await header(BASS).hover();
    await header(BASS).getByTitle("Show automation lanes").click();
    await chooseMode("Touch");
    await expect.poll(notices).toEqual([expect.stringContaining("Choose “Add automation”")]);
    await header(BASS).getByTestId("automation-add-target").click();
    await page.getByRole("menuitemradio", { name: "Track Volume" }).click();
    const write = header(BASS).getByTestId("automation-lane-write");
    await write.waitFor();
    await chooseMode("Latch");
    // The hint from before is still in the list, so the first entry may be anything and only the
    // second is checked.
    await expect.poll(notices).toEqual([expect.anything(), expect.stringContaining("Press “Write”")]);
    await write.click();
    // Passing through Read makes Touch a real change of mode again, now with an armed lane.
    await chooseMode("Read");
    await chooseMode("Touch");
    // Waits for the mode to arrive before counting; otherwise a third hint might only be on its
    // way.
    await expect.poll(() => trackField(BASS, "automationMode")).toBe("touch");
    expect(await notices()).toHaveLength(2);
    await header(BASS).getByTitle("Hide automation lanes").click();
  });
});

describe("the menus of a track", () => {
  const openOptions = async (trackId: string) => {
    await header(trackId).hover();
    await header(trackId).getByTitle("Track options").click();
  };
  // Needs exact, because a name otherwise matches as a part: "Reset track height" would also find
  // "Reset track heights".
  const menuItem = (name: string) => page.getByRole("menuitem", { name, exact: true });
  const openContextMenu = async (trackId: string) => {
    // An area has items of its own once the user is in it.
    await header(trackId).locator(".track-name").click();
    await header(trackId).locator(".track-name").click({ button: "right" });
  };

  test("rename a track in its header; a name that is taken keeps the field open", async () => {
    // Selects another track first, so that the selection of Bass at the end can only come from
    // what is done to Bass.
    await header(DRUMS).getByRole("button", { name: "Drums", exact: true }).click();
    await openOptions(BASS);
    await menuItem("Rename track").click();
    const field = header(BASS).getByRole("textbox");
    await field.fill("Drums");
    await field.press("Enter");
    // The refusal brings one notice and the field stays open with the rejected name in it.
    await expect.poll(notices).toHaveLength(1);
    // Whoever leaves it is told once more, and may ask for it again.
    await openOptions(BASS);
    await expect.poll(notices).toHaveLength(2);
    await menuItem("Rename track").click();
    // Typing goes to whatever has the focus, so the field must have it back before the first key.
    // The new name then replaces "Drums" instead of being added to it.
    await expect.poll(() => field.evaluate((input) => input === document.activeElement)).toBe(true);
    await page.keyboard.type("Deep bass");
    await page.keyboard.press("Enter");
    await field.waitFor({ state: "detached" });
    await expect.poll(() => trackField(BASS, "name")).toBe("Deep bass");
    expect(await notices()).toHaveLength(2);
    // The next key is meant for this track.
    expect(await selected()).toEqual([BASS]);
  });

  // The rename to "Keys" exists only to be undone while the field is open again.
  test("leave a track the name that it gets while the field for it is open and untouched", async () => {
    await openOptions(RHODES);
    await menuItem("Rename track").click();
    const field = header(RHODES).getByRole("textbox");
    await field.fill("Keys");
    await field.press("Enter");
    await expect.poll(() => trackField(RHODES, "name")).toBe("Keys");
    await openOptions(RHODES);
    await menuItem("Rename track").click();
    await field.waitFor();
    // The name changes back to "Rhodes" underneath the field, which was opened when the track was
    // called "Keys".
    await page.evaluate(() => probe.undo());
    await expect.poll(() => trackField(RHODES, "name")).toBe("Rhodes");
    // Enter in an untouched field must not write "Keys" back over the name that the undo has
    // restored.
    await field.press("Enter");
    await field.waitFor({ state: "detached" });
    expect(await trackField(RHODES, "name")).toBe("Rhodes");
  });

  test("colour a track", async () => {
    await openOptions(BASS);
    await menuItem("Change color").click();
    await page.getByRole("menuitemradio", { name: "Color 6" }).click();
    // The menu counts colors from 1 and the project from 0, so "Color 6" is stored as 5.
    await expect.poll(() => trackField(BASS, "colorIndex")).toBe(5);
    expect(await page.getByRole("menu").count()).toBe(0);
  });

  test("offer no notes of an audio track", async () => {
    await openOptions(VOCALS);
    // Finding this item proves that the menu is open; only then does the count of 0 for the next
    // one mean anything.
    expect(await menuItem("Bounce track…").count()).toBe(1);
    expect(await menuItem("Download MIDI").count()).toBe(0);
    await page.keyboard.press("Escape");
  });

  test("refuse another track's name in any case, and reset the heights of all selected tracks", async () => {
    // Rename in this menu asks a question instead of opening the field, and the answer is laid out
    // beforehand. It differs from "Drums" in case only.
    await page.evaluate(() => probe.answerRename("drums"));
    await openContextMenu(RHODES);
    // Rhodes still has the default height, so there is nothing to reset.
    expect(await menuItem("Reset track height").getAttribute("aria-disabled")).toBe("true");
    await menuItem("Rename track").click();
    expect(await notices()).toEqual(['A track named "drums" already exists.']);

    // Sets the height directly in the store, which spares the test dragging the edge of a row.
    await page.evaluate(
      ([project, track]) => probe.layouts.getState().setArrangementTrackRowHeight(project, track, 90),
      [PROJECT, DRUMS] as const,
    );
    await header(DRUMS)
      .locator(".track-name")
      .click({ modifiers: ["Control"] });
    // A right click on a track that is already selected keeps the whole selection, so the item
    // speaks of heights in the plural.
    await header(RHODES).locator(".track-name").click({ button: "right" });
    await menuItem("Reset track heights").click();
    // Drums goes from 90 back to the default of 64, although the menu was opened on Rhodes.
    await expect.poll(async () => (await header(DRUMS).boundingBox())?.height).toBe(64);
  });

  test("stay closed when something in another menu of the track is clicked with the right button", async () => {
    await openOptions(RHODES);
    await menuItem("Rename track").click({ button: "right" });
    // Gives a context menu one frame to appear; without the wait, the count could be 0 just
    // because it was taken too early.
    await page.evaluate(() => new Promise((resolve) => requestAnimationFrame(resolve)));
    expect(await menuItem("Reset track heights").count()).toBe(0);
    await page.keyboard.press("Escape");
  });
});

describe("a header that is dragged", () => {
  // Drags from a part of a header and returns what became of it: the download data, "cancelled"
  // when the page prevented the drag, or "no drag" when none began within a second.
  const drag = async (trackId: string, from: string, answer: object) => {
    await page.evaluate((reply) => {
      globalThis.midiDragAnswer = reply as never;
    }, answer);
    // The promise is put on the global and not returned, because evaluate would wait for it and
    // the mouse could never start moving.
    await page.evaluate(() => {
      globalThis.dragStarted = new Promise((resolve) => {
        const onStart = (event: DragEvent) => {
          resolve(event.defaultPrevented ? "cancelled" : event.dataTransfer?.getData("DownloadURL"));
          // The test's browser has nowhere to drop it.
          event.preventDefault();
        };
        // Listens on the window while the event bubbles, so the handlers of the header have
        // already set their data or prevented the drag.
        window.addEventListener("dragstart", onStart, { once: true });
      });
    });
    const box = (await header(trackId).locator(from).first().boundingBox())!;
    await page.mouse.move(box.x + 8, box.y + 8);
    await page.mouse.down();
    // Moves in several steps, as the browser starts a drag only after the pressed mouse has
    // travelled some way.
    await page.mouse.move(box.x + 60, box.y + 30, { steps: 4 });
    // The third argument of setTimeout is passed on to resolve, so "no drag" becomes the result
    // when the time runs out first.
    const result = await page.evaluate(() =>
      Promise.race([globalThis.dragStarted, new Promise((resolve) => setTimeout(resolve, 1000, "no drag"))]),
    );
    await page.mouse.up();
    return result;
  };
  // The folder has a space in its name, so the drag also shows that the path is encoded.
  const STORED = { success: true, filePath: "/tmp/a song/Drums.mid" };

  test("becomes a file with its notes, and nothing when that fails or a control is moved", async () => {
    // The data is made of type, file name and address, separated by colons, which is how Chromium
    // expects a DownloadURL.
    expect(await drag(DRUMS, ".track-name", STORED)).toBe("audio/midi:Drums.mid:file:///tmp/a%20song/Drums.mid");
    expect(await page.evaluate(() => probe.dragged)).toEqual(["Drums.mid true"]);
    expect(await drag(DRUMS, ".track-name", { success: false, error: "no room" })).toBe("cancelled");
    expect(await drag(DRUMS, "[role=slider]", STORED)).not.toContain("audio/midi");
    // Two drags by the name asked for a file, also the one that failed. The slider between them
    // didn't.
    expect(await page.evaluate(() => probe.dragged)).toHaveLength(2);
    expect(await drag(VOCALS, ".track-name", STORED)).toBe("no drag");
  });

  // The percent sign itself has to be encoded, or "50% #1" would be read as an escape. Drive
  // letters get a third slash, while a network share puts its server in the place of the host.
  test.each([
    ["/tmp/50% #1/a.mid", "file:///tmp/50%25%20%231/a.mid"],
    ["C:\\Users\\Jo Doe\\a.mid", "file:///C:/Users/Jo%20Doe/a.mid"],
    ["\\\\server\\share\\a.mid", "file://server/share/a.mid"],
  ])("%s is %s", (path, url) => expect(fileUrlOf(path)).toBe(url));
});

test("headers that have been scrolled away show the next tracks, and the Tab key goes through them from the top", async () => {
  const project = songProject(id(9));
  // Forty copies of one track, far more than fit into 400 pixels, with ids from 1000 on that stay
  // clear of the song's own.
  const tracks = Array.from({ length: 40 }, (_, index) => ({
    ...project.tracks[1]!,
    id: id(1000 + index),
    orderIndex: index,
    name: `Part ${index + 1}`,
  }));
  const long = await pages.open({ ...project, tracks, clips: [] }, { size: { width: 900, height: 400 } });
  const names = long.locator(".track-header .track-name");
  // Lists the names whose top lies in the visible part, sorted by position, as the order in the
  // document may differ from the one on screen.
  const shown = () =>
    names.evaluateAll((buttons) =>
      buttons
        .map((button) => ({ name: button.textContent, top: button.getBoundingClientRect().top }))
        .filter(({ top }) => top > 36 && top < 400)
        .sort((one, other) => one.top - other.top)
        .map(({ name }) => name),
    );
  await names.first().waitFor();
  await long.mouse.move(100, 200);
  // Scrolls 24 times 64 pixels, which is 24 rows of the default height, so "Part 25" becomes the
  // first in view.
  for (let step = 0; step < 24; step += 1) await long.mouse.wheel(0, 64);
  await expect.poll(shown).toEqual(["Part 25", "Part 26", "Part 27", "Part 28", "Part 29", "Part 30"]);
  await long.getByTitle("Part 26", { exact: true }).focus();
  const focused = () => long.evaluate(() => document.activeElement?.closest(".track-header")?.textContent);
  // Tabs on until the focus leaves "Part 26". The limit of 12 ends the loop should it never do so.
  for (let control = 0; control < 12 && (await focused())?.startsWith("Part 26"); control += 1) {
    await long.keyboard.press("Tab");
  }
  expect(await focused()).toMatch(/^Part 27/);

  const cut = (await shown()).at(-1)!;
  await long.getByLabel(`${cut} options`).press("Enter");
  // Tab in an open menu goes on to the control after the button that opened it, and not to the
  // start of the page.
  await long.getByRole("menuitem", { name: "Rename track" }).press("Tab");
  expect(await long.evaluate(() => document.activeElement?.ariaLabel)).toBe(`Show automation lanes for ${cut}`);

  const inView = await shown();
  const newTrack = long.getByRole("button", { name: "New track" });
  await newTrack.focus();
  // Coming from above, the focus enters at the first header in view, "Part 25", and nothing
  // scrolls back to "Part 1".
  for (const key of ["Tab", "Tab"]) await long.keyboard.press(key);
  expect(await focused()).toMatch(/^Part 25/);
  expect(await shown()).toEqual(inView);
  await newTrack.focus();
  // The first Enter opens the menu and the second takes its first item, which adds a track at the
  // end and scrolls to it.
  for (const key of ["Enter", "Enter"]) await long.keyboard.press(key);
  await expect.poll(focused).toMatch(/^Track 1/);
  expect((await shown()).at(-1)).toBe("Track 1");

  // What is brought back is selected again: the arrow keys go on from there.
  await long.getByLabel("Track 1 options").press("Enter");
  await long.getByRole("menuitem", { name: "Delete track" }).press("Enter");
  await expect.poll(shown).not.toContain("Track 1");
  // Takes the topmost track in view, so that the focus has to move visibly when the undo brings
  // "Track 1" back.
  const [neighbour] = await shown();
  await long.getByTitle(neighbour!, { exact: true }).focus();
  await long.evaluate(() => probe.undo());
  await expect.poll(focused).toMatch(/^Track 1/);

  // The track beside one that an undo takes away is none that anybody has gone to.
  await long.getByTitle(neighbour!, { exact: true }).press("Enter");
  await newTrack.focus();
  for (const key of ["Enter", "Enter"]) await long.keyboard.press(key);
  await expect.poll(focused).toMatch(/^Track 2/);
  // Keeps a handle, so the list stays in the page and can be read again later, after more names
  // have been added.
  const goneTo = await long.evaluateHandle(() => {
    const names: (string | undefined)[] = [];
    const note = () => names.push(probe.view().entities.tracks.get(probe.tabbedTrackId() ?? "")?.name);
    // Notes the name in a timeout, once the handling of the focus event is over and the page has
    // had time to update.
    addEventListener("focusin", () => setTimeout(note));
    return names;
  });
  await long.evaluate(() => probe.undo());
  await expect.poll(focused).toMatch(new RegExp(`^${neighbour}`));
  // Undefined entries are dropped, and one name must remain. "Track 1", next to the removed "Track
  // 2", would show up here had it been gone to even briefly.
  await expect.poll(() => goneTo.evaluate((names) => names.filter((name) => name))).toEqual([neighbour]);
});

test("the lanes of the last track in view come into view when they are opened", async () => {
  const height = 240;
  // Makes the window so low that opened lanes of Vocals would end up below its edge unless the
  // view scrolls.
  await page.setViewportSize({ width: 900, height });
  await header(VOCALS).hover();
  await header(VOCALS).getByTitle("Show automation lanes").click();
  const lanes = header(VOCALS).getByTestId("automation-add-target");
  await expect.poll(async () => (await lanes.boundingBox())?.y).toBeLessThan(height - 15);
  await header(VOCALS).getByTitle("Hide automation lanes").click();
  // Gives the shared page its height back for the tests that follow.
  await page.setViewportSize({ width: 900, height: 620 });
});

test("what is said of a failed import makes room for the next one's", async () => {
  // Each message would go by itself after some seconds.
  await page.evaluate(() => {
    // Timers of five seconds or more are swallowed from here on and shorter ones still run, so a
    // message can disappear only because another takes its place.
    const later = window.setTimeout;
    Object.assign(window, { setTimeout: (run: () => void, ms = 0) => (ms >= 5000 ? 0 : later(run, ms)) });
  });
  const choose = async (name: string) => {
    await page.getByRole("button", { name: "New track" }).click();
    await page.getByRole("menuitem", { name }).click();
  };
  const said = page.locator(".arrangement-message");
  await choose("Import audio");
  await said.waitFor();
  // Waiting for the file chooser has to begin before the click that opens it, or the event could
  // be missed.
  const picking = page.waitForEvent("filechooser");
  await choose("Import MIDI");
  await (await picking).setFiles({ name: "Words.mid", mimeType: "audio/midi", buffer: Buffer.from("words") });
  // Reading the text works only while there is exactly one message, so this also fails if the old
  // one stays beside the new.
  await expect.poll(() => said.innerText()).toMatch(/MIDI/);
});

async function importMidi(name: string) {
  // Nothing is asked about a file that can't go to the selected track.
  await header(VOCALS).getByText("Audio").click();
  const picking = page.waitForEvent("filechooser");
  await page.getByRole("button", { name: "New track" }).click();
  await page.getByRole("menuitem", { name: "Import MIDI" }).click();
  const file = { name: `${name}.mid`, mimeType: "audio/midi", buffer: Buffer.from(midiFile(60)) };
  await (await picking).setFiles(file);
  // The header with the file's name appears before the store has answered, so this can return
  // while the import is still running.
  await page.getByTitle(name, { exact: true }).waitFor();
}

test("who has set another place to play from while MIDI was imported stays there", async () => {
  await page.evaluate(() => {
    const { invokeStore } = globalThis;
    // Wraps the page's call to the store: as soon as a request mentions "Slow", the start position
    // moves to 40, just as if the user had set it during the import.
    globalThis.invokeStore = async (channel, ...request) => {
      if (JSON.stringify(request).includes("Slow")) probe.transport.getState().setPlaybackStartPosition(40);
      return invokeStore(channel, ...request);
    };
  });
  await importMidi("Slow");
  await expect.poll(() => page.getByRole("button", { name: "New track" }).getAttribute("aria-busy")).not.toBe("true");
  // The imported track would take the selection otherwise; here Vocals keeps it.
  expect(await selected()).toEqual([VOCALS]);
  await page.evaluate(() => probe.undo());
});

test("a MIDI import that fails is told also when the arrangement has gone meanwhile", async () => {
  await page.evaluate(() => {
    const { invokeStore } = globalThis;
    // Resolves as soon as the arrangement is hidden, which the test brings about itself further
    // down.
    const gone = new Promise<void>((resolve) => {
      const look = () => !probe.shell.getState().arrangementViewVisible && resolve();
      probe.shell.subscribe(look);
    });
    globalThis.invokeStore = async (channel, ...request) => {
      // Requests that don't mention "Late" pass straight through. The others hang until the
      // arrangement is gone and then fail.
      if (!JSON.stringify(request).includes("Late")) return invokeStore(channel, ...request);
      await gone;
      throw new Error("Your disk is full.");
    };
  });
  await importMidi("Late");
  // Still busy, so the failure can't have happened before the view is hidden.
  expect(await page.getByRole("button", { name: "New track" }).getAttribute("aria-busy")).toBe("true");
  // Nothing shows the arrangement again afterwards, so tests that need it on this page have to
  // stand before this one.
  await page.evaluate(() => probe.shell.getState().toggleArrangementView());
  await expect.poll(notices).toEqual(["Your disk is full."]);
});
