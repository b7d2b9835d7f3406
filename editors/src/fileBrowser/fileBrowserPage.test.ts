/*
 * Drives the file browser in a real page, with files on disk and the audio engine running. The
 * setup writes the samples, opens a project with one audio track and adds the Samples folder
 * through the browser's own button. The tests share this page, so what one leaves behind is met by
 * the next, and several tidy up at their end. Playback, imports and folder reads finish in their
 * own time, so most outcomes are polled rather than read once.
 */
import { mkdirSync, renameSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { entityVersion, type TrackRecord } from "@corvane/project-ops";
import { afterAll, beforeAll, beforeEach, expect, it, vi } from "vitest";
import { midiFile, tone } from "./testing/files.ts";
import { type BrowserPage, openBrowserPage } from "./testing/openBrowserPage.ts";

let studio: BrowserPage;
const SONG = "00000000-0000-4000-8000-000000000001";
const VOICE = "00000000-0000-4000-8000-000000000002";

/**
 * The expression is evaluated inside the page, so values from the test must be written into its
 * text, as the setup does with JSON.
 */
const probe = <Value>(expression: string) => studio.page.evaluate<Value>(`probe.${expression}`);
const row = (name: string) => studio.page.getByRole("treeitem", { name, exact: true });
/**
 * The child selector takes the row's own line, not that of a row nested in it.
 */
const line = (name: string) => row(name).locator("> .file-browser-line");
const button = (name: string) => line(name).getByTestId("file-browser-preview-button");
const previewState = (name: string) => row(name).getAttribute("data-preview-state");
const field = () => studio.page.getByTestId("file-browser-search");
const becomes = (read: () => Promise<unknown>, value: unknown) =>
  vi.waitFor(async () => expect(await read()).toEqual(value));
/**
 * Without an engine reading the loudness counts as zero.
 */
const loudness = async () => (await probe<{ rmsOutput: number } | null>("engine()"))?.rmsOutput ?? 0;

beforeAll(async () => {
  studio = await openBrowserPage();
  const { page, folder } = studio;
  // Drums lies inside Samples. Disk lies beside it and isn't added until the test that moves it
  // away.
  for (const name of ["Samples/Drums", "Disk"]) mkdirSync(join(folder, name), { recursive: true });
  for (const name of ["long", "other", "short"]) {
    // Each is still heard when a busy machine comes to look.
    writeFileSync(join(folder, "Samples", `${name}.wav`), tone(name === "short" ? 5 : 60));
  }
  // Sixty rounds of four pitches, 240 in all, so that the tune doesn't end while a test listens.
  writeFileSync(join(folder, "Samples", "tune.mid"), midiFile(...Array(60).fill([60, 64, 67, 72]).flat()));
  // A second file with "short" in its name, one folder deeper: a search for "short" has to give
  // two results.
  writeFileSync(join(folder, "Samples", "Drums", "short kick.wav"), tone(0.2));
  const version = entityVersion(1);
  const track: TrackRecord = {
    id: VOICE,
    name: "Voice",
    ravoscript: "",
    version,
    orderIndex: 0,
    trackKind: "audio",
    recordArmed: false,
    monitorEnabled: false,
  };
  const project = { id: SONG, name: "Song", revision: 1, tempo: 120, timeSignature: "4/4" };
  await probe(`open(${JSON.stringify({ projectId: SONG, revision: 1, project, tracks: [track], clips: [] })})`);
  // On a busy machine the audio host may take longer to start than the studio waits for it.
  await vi.waitFor(async () => expect(await probe("startEngine()")).toBe(true));
  // The browser is closed: the search field takes the focus once it is there.
  await probe("search()");
  await page.locator("[data-testid=file-browser-search]:focus").waitFor();
  await studio.pick("Samples");
  await page.getByTestId("file-browser-empty-add").click();
  await row("tune.mid").waitFor();
  // The folder that was added takes the focus, ready for the keyboard.
  expect(await row("Samples").evaluate((item) => item === document.activeElement)).toBe(true);
});
// If the page failed to open there is nothing to close, and the first error stays the one that is
// reported.
afterAll(() => studio?.close());
beforeEach(async () => {
  // Gives each test the same focus and selection to start from. Selecting a folder also ends a
  // preview that a selection before it began.
  await row("Samples").focus();
  await line("Samples").click();
});

it("is heard when a file is selected, until the file ends or something else is", async () => {
  await line("short.wav").click();
  await vi.waitFor(async () => expect(await loudness()).toBeGreaterThan(0.1));
  await becomes(() => previewState("short.wav"), "playing");
  // Nothing is pressed here: the preview goes idle because the short file comes to its end.
  await becomes(() => previewState("short.wav"), "idle");
  await vi.waitFor(async () => expect(await loudness()).toBeLessThan(0.001));

  await line("tune.mid").click();
  await vi.waitFor(async () => expect(await loudness()).toBeGreaterThan(0.005));
  // A folder has nothing to play, so selecting it just ends the preview of the tune.
  await line("Drums").click();
  await becomes(() => previewState("tune.mid"), "idle");
  await vi.waitFor(async () => expect(await loudness()).toBeLessThan(0.001));
});

it("plays and stops the file whose button is pressed, whatever is selected", async () => {
  await line("long.wav").click();
  await becomes(() => previewState("long.wav"), "playing");
  await line("other.wav").hover();
  await button("other.wav").click();
  await becomes(() => previewState("other.wav"), "playing");
  await becomes(() => previewState("long.wav"), "idle");
  // And so it stays.
  await studio.page.waitForTimeout(300);
  // Read once after a pause. Polling would be content with a state that held for a moment, and
  // would miss the selected file starting up again.
  expect([await previewState("other.wav"), await previewState("long.wav")]).toEqual(["playing", "idle"]);
  // The button plays a file without selecting it.
  expect(await row("long.wav").getAttribute("aria-selected")).toBe("true");
  await button("other.wav").click();
  await becomes(() => previewState("other.wav"), "idle");
  await studio.page.waitForTimeout(300);
  expect(await previewState("other.wav")).toBe("idle");
});

it("takes back one thing after another with Escape", async () => {
  const { page } = studio;
  // A button outside the file browser, so that the focus has a place to go back to at the end.
  await page.evaluate(() => {
    const clip = document.createElement("button");
    clip.textContent = "Clip";
    document.body.append(clip);
  });
  await page.getByRole("button", { name: "Clip" }).click();
  await line("long.wav").click();
  await becomes(() => previewState("long.wav"), "playing");
  await field().fill("short");
  await becomes(() => page.getByTestId("file-browser-result").count(), 2);
  // The long file is still playing, so the first press isn't spent on the text. The next ones
  // clear the text, then the selection, and the last gives the focus back to the Clip button.
  await field().press("Escape");
  expect(await field().inputValue()).toBe("short");
  await field().press("Escape");
  expect(await field().inputValue()).toBe("");
  expect(await row("long.wav").getAttribute("aria-selected")).toBe("true");
  await field().press("Escape");
  expect(await row("long.wav").getAttribute("aria-selected")).toBe("false");
  await field().press("Escape");
  expect(await page.evaluate(() => document.activeElement?.textContent)).toBe("Clip");
  // The Clip button has the focus at this point, so this takes it off the page again for the tests
  // that follow.
  await page.evaluate(() => document.activeElement?.remove());
});

it("is used with the keyboard alone", async () => {
  const { page } = studio;
  const focused = () => page.evaluate(() => document.activeElement?.getAttribute("data-name"));
  await field().press("ArrowDown");
  expect(await focused()).toBe("Samples");
  // Down leads from Samples to Drums. The first press of Right opens it, and the second, once its
  // file is listed, moves into it.
  await page.keyboard.press("ArrowDown");
  await page.keyboard.press("ArrowRight");
  await row("short kick.wav").waitFor();
  await page.keyboard.press("ArrowRight");
  await becomes(focused, "short kick.wav");
  // The first press of Left goes back up to Drums, the second closes it, which takes the file's
  // row away.
  await page.keyboard.press("ArrowLeft");
  await page.keyboard.press("ArrowLeft");
  expect([await focused(), await row("short kick.wav").count()]).toEqual(["Drums", 0]);

  await field().fill("short");
  await becomes(() => page.getByTestId("file-browser-result").count(), 2);
  await field().press("ArrowDown");
  await page.keyboard.press("ArrowDown");
  const [first, second] = await page.getByTestId("file-browser-result").all();
  expect(await second!.getAttribute("aria-selected")).toBe("true");
  expect(await first!.getAttribute("aria-selected")).toBe("false");
  // From the second result up to the first, and from there back into the search field.
  for (const _ of [1, 2]) await page.keyboard.press("ArrowUp");
  expect(await field().evaluate((input) => input === document.activeElement)).toBe(true);
  // With the search cleared the tree is shown again, whose rows the next tests need.
  await page.getByTestId("file-browser-search-clear").click();
});

it("brings the selected files into the song by a drag, and one by a double click", async () => {
  const { page } = studio;
  // Sorted, because the order of the clips on the page doesn't matter. With no clips this gives
  // one empty text, not an empty list.
  const clips = async () => (await page.locator("article").allTextContents()).join().split(",").sort();
  await line("short.wav").click();
  // Control adds to the selection, so dragging either of the two files brings both.
  await line("other.wav").click({ modifiers: ["Control"] });
  await line("short.wav").dragTo(page.getByTestId("song"), { targetPosition: { x: 2, y: 32 } });
  await becomes(clips, ["other", "short"]);
  await line("long.wav").dblclick();
  // It may lie over the other long one: both belong to the start of the song.
  await becomes(async () => (await clips()).filter((name) => name !== "other"), ["long", "short"]);
  // On a busy machine, an import may take long enough to be told of.
  const notices = (await probe("notices")) as string[];
  // Progress notices are let through. Anything else, such as a failed import, breaks the test and
  // shows its text.
  expect(notices.filter((text) => !text.includes("Importing"))).toEqual([]);
});

it("shows a folder that can't be reached, and finds it again", async () => {
  const { page, folder } = studio;
  await studio.pick("Disk");
  await page.getByTestId("file-browser-add-folder").click();
  await page.getByRole("menuitem", { name: "Choose folder…" }).click();
  await row("Disk").waitFor();
  // Renaming makes the folder unreachable while its content is kept, so it can be brought back
  // below.
  renameSync(join(folder, "Disk"), join(folder, "Away"));
  // Closing and opening leaves the browser shown as before, but with the folder's status looked up
  // again.
  for (const _ of [1, 2]) await probe("toggle()");
  await row("Disk, unavailable").waitFor();
  renameSync(join(folder, "Away"), join(folder, "Disk"));
  // The row still has its unavailable name here. The double click tries the folder again and opens
  // it in one go.
  await line("Disk, unavailable").dblclick();
  await becomes(() => row("Disk").getAttribute("aria-expanded"), "true");
  await line("Disk").click({ button: "right" });
  // Takes the folder out again, so that later tests find Samples as the only root.
  await page.getByRole("menuitem", { name: "Remove" }).click();
  await row("Disk").waitFor({ state: "detached" });
});

it("shows what was open in it also beside the next project", async () => {
  // Drums was left closed by the keyboard test, so this double click opens it. The one at the end
  // closes it again.
  await line("Drums").dblclick();
  await row("short kick.wav").waitFor();
  await probe("openEditorsAnew()");
  await row("short kick.wav").waitFor({ timeout: 3000 });
  await field().fill("kick");
  await probe("openEditorsAnew()");
  // The search text outlasts the new editors just as the open folder did.
  expect(await field().inputValue()).toBe("kick");
  await field().fill("");
  await line("Drums").dblclick();
});

it("keeps its width within bounds", async () => {
  const { page } = studio;
  // The client width leaves out borders, so one pixel is added for the dock's edge.
  const width = () => page.getByTestId("file-browser-dock").evaluate((dock) => dock.clientWidth + 1);
  const separator = page.getByRole("separator", { name: "Resize browser" });
  expect(await width()).toBe(240);
  const { x, y } = (await separator.boundingBox())!;
  // The pointer takes hold 4 pixels into the separator and ends 46 before it. That is 50 to the
  // left, which widens the dock from 240 to 290.
  await page.mouse.move(x + 4, y + 300);
  await page.mouse.down();
  await page.mouse.move(x - 46, y + 300, { steps: 3 });
  await page.mouse.up();
  await becomes(width, 290);
  // Right narrows the dock by a step of 16, from 290 to 274.
  await separator.press("ArrowRight");
  await becomes(width, 274);
  await separator.press("End");
  // Left widens the dock, so that it still measures 480 after this press shows the upper bound.
  await separator.press("ArrowLeft");
  await becomes(width, 480);
});
