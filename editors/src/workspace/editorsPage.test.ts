/*
 * Drives the editors page in a browser and checks how layout, focus, keys, clipboard and undo work
 * together across the arrangement and the detail panel. Most tests share one page and one song,
 * opened before them, so they undo their edits or switch back to a view where later ones rely on
 * it, and their order matters. Input goes through Playwright's mouse and keyboard, while state is
 * read, and at times set, through a global probe in the page. Edits arrive after a delay, so many
 * expectations poll until the value is there.
 */
import { writeFileSync } from "node:fs";
import { join } from "node:path";
import type { Page } from "playwright-core";
import { afterAll, beforeAll, expect, it, vi } from "vitest";
import { midiFile, tone } from "../fileBrowser/testing/files.ts";
import { SHOWN_CLIP, scriptOf, songProject } from "../pianoRoll/testing/song.ts";
import { type EditorsPages, openEditorsPages } from "./testing/openEditorsPage.ts";

/**
 * Pads the number to the twelve digits of a UUID's last group: id(404) ends in 000000000404. The
 * numbers used here have to match those of the song's tracks and clips.
 */
const id = (number: number) => `00000000-0000-4000-8000-${String(number).padStart(12, "0")}`;
const [DRUMS, BASS, VOCALS, RHODES] = [id(1), id(2), id(3), id(4)];

let pages: EditorsPages;
let page: Page;

/**
 * The expression runs in the page and knows nothing of this module, so ids are written into the
 * string. The prefix is put before its start alone: a callback inside it has to say "probe."
 * itself.
 */
const probe = <Value>(expression: string) => page.evaluate<Value>(`probe.${expression}`);
/**
 * Takes a function, because the value must be read anew at each try. Arrays and objects are
 * compared by content.
 */
const becomes = (read: () => Promise<unknown>, value: unknown) =>
  vi.waitFor(async () => expect(await read()).toEqual(value));
/**
 * Playwright refuses to act on a locator that matches several elements, hence the first one.
 */
const clip = (clipId: string) => page.locator(`[data-clip-id="${clipId}"]`).first();
const detail = () => page.getByRole("region", { name: "Detail Panel" });
const arrangement = () => page.getByRole("region", { name: "Arrangement" });
/**
 * Rounded, since a layout may give fractions of a pixel. A part that has no box counts as 0 high.
 */
const heightOf = async (part: ReturnType<typeof detail>) => Math.round((await part.boundingBox())?.height ?? 0);
/**
 * Works while the switch is whole. Collapsed to a menu, its choices have another role and aren't
 * found here.
 */
const choose = (view: string) => page.getByRole("radio", { name: view, exact: true }).click();
const separator = () => page.getByRole("separator", { name: "Resize arrangement" });
const storedHeight = () => probe("shell().panelSizes.workspaceTopHeight ?? null");

/**
 * Drags from the middle of the separator; a negative distance goes up. The moves in between let
 * the page see a drag and not a single jump. The separator has to be there, which it isn't while
 * the devices stand alone.
 */
async function dragSplit(distance: number) {
  const { x, y, width, height } = (await separator().boundingBox())!;
  await page.mouse.move(x + width / 2, y + height / 2);
  await page.mouse.down();
  await page.mouse.move(x + width / 2, y + height / 2 + distance, { steps: 4 });
  await page.mouse.up();
}

beforeAll(async () => {
  pages = await openEditorsPages();
  page = await pages.open();
  await probe(`open(${JSON.stringify(songProject(id(1000)))})`);
  // Chosen here, so the first tests find a clip in the panel without choosing one.
  await clip(SHOWN_CLIP).click();
});
// If the pages couldn't be opened there is nothing to close, and a second error here would only
// distract from the first.
afterAll(() => pages?.close());

it("offers a project, and no tracks, while none is open", async () => {
  // A page of its own, so the song in the shared one stays open.
  const blank = await pages.open();
  await blank.getByText("No project open").waitFor();
  expect(await blank.getByRole("button", { name: "New track" }).isDisabled()).toBe(true);
  await blank.close();
});

it("shares the height between the arrangement and what the panel shows", async () => {
  const { height } = (await page.locator(".editors-split").boundingBox())!;
  // Before anything was dragged, the arrangement has 43 percent of the height.
  await becomes(() => heightOf(arrangement()), Math.round(height * 0.43));
  await choose("Stacked");
  expect(await heightOf(arrangement())).toBeGreaterThan(200);
  await choose("Clip");

  await dragSplit(100);
  const dragged = Math.round((await storedHeight()) as number);
  expect(dragged).toBeGreaterThan(410);
  await becomes(() => heightOf(arrangement()), dragged);

  await choose("Stacked");
  // The devices' 340 pixels are taken from the arrangement while both views are stacked. The
  // stored height doesn't change, so a dragged height of 450 shows as 110 here and comes back as
  // 450 afterwards.
  await becomes(() => heightOf(arrangement()), dragged - 340);
  expect(Math.round((await storedHeight()) as number)).toBe(dragged);
  await choose("Device");
  // 340 for the devices and 36 for the header. This height is fixed, so there is no separator to
  // drag.
  await becomes(() => heightOf(detail()), 376);
  expect(await separator().count()).toBe(0);
  await choose("Mix");
  await becomes(() => heightOf(arrangement()), dragged);

  // Further than there is room: above the mixer the arrangement may shrink to nothing, and its
  // height ends at 0. The separator must still be within reach there, as the next drag pulls it
  // down again.
  await dragSplit(-800);
  await becomes(() => heightOf(arrangement()), 0);
  await dragSplit(300);
  await expect.poll(() => heightOf(arrangement())).toBeGreaterThan(280);
  await choose("Clip");
});

it("says to a screen reader where keys edit notes and clips, and that they are for that", async () => {
  await page.getByRole("application", { name: "Notes" }).focus();
  // The role and name alone don't prove that the element found is the piano roll itself, so its
  // test id is compared as well.
  expect(await page.evaluate("document.activeElement.dataset.testid")).toBe("studio-piano-roll");
  await page.getByRole("application", { name: "Clips" }).locator("[data-clip-id]").first().waitFor();
});

it("keeps the arrangement's tools in a window that is too small for all of the devices", async () => {
  const size = page.viewportSize()!;
  // The devices want 376 pixels and the arrangement at least 188, together 564, which is more than
  // the 480 of this window. The arrangement keeps its 188, and the panel has to scroll.
  await page.setViewportSize({ width: size.width, height: 480 });
  await choose("Device");
  await becomes(() => heightOf(arrangement()), 188);
  // As the focus does with what is out of sight.
  await page.evaluate(`document.querySelector(".rack").lastElementChild.scrollIntoView({ block: "end" })`);
  // The scrolling has to happen in the panel's body. If the split around it moved, the
  // arrangement's tools would go out of sight.
  expect(await page.locator(".editors-split").evaluate(({ scrollTop }) => scrollTop)).toBe(0);
  expect(await page.locator(".detail-body").evaluate(({ scrollTop }) => scrollTop)).toBeGreaterThan(0);
  await page.setViewportSize(size);
  await choose("Clip");
});

it("follows the focus from one of two stacked views to the other, also by key", async () => {
  await choose("Stacked");
  const focused = () => page.locator("[data-detail-section-focused=true]").getAttribute("data-detail-section");
  // First by a press, and further down by a mere focus: a section listens to both.
  await page.locator("[data-detail-section=clip]").click({ position: { x: 300, y: 60 } });
  expect(await focused()).toBe("clip");
  // There, the keys for a clip would take the one that is chosen.
  await page.locator("[data-detail-section=device] button:enabled").first().focus();
  expect(await focused()).toBe("device");
  await choose("Clip");
});

it("keeps the piano roll as it was drawn while no clip is chosen", async () => {
  const roll = page.getByTestId("studio-piano-roll");
  const tools = page.getByRole("toolbar", { name: "Piano roll" });
  await clip(SHOWN_CLIP).click();
  await tools.waitFor();
  // Taken while the clip is chosen, to be compared with the height after it no longer is.
  const height = await heightOf(roll);
  // Counts the calls that clear a canvas, and passes them on so that drawing still works. The
  // count starts at 0 just before the choice is dropped.
  await page.evaluate(`{
    const { clearRect } = CanvasRenderingContext2D.prototype;
    globalThis.drawn = 0;
    CanvasRenderingContext2D.prototype.clearRect = function (...area) {
      globalThis.drawn += 1;
      clearRect.apply(this, area);
    };
  }`);
  await page.keyboard.press("Escape");
  await page.getByText("No clip selected").waitFor();
  expect(await tools.count()).toBe(0);
  // Two frames, so that a drawing put off to the next frame would have been counted by now.
  await page.evaluate("new Promise((done) => requestAnimationFrame(() => requestAnimationFrame(done)))");
  expect([await heightOf(roll), await page.evaluate("drawn")]).toEqual([height, 0]);
  // Who clicks there and goes on with a key has still gone nowhere by keyboard.
  await page.getByText("No clip selected").click();
  await page.keyboard.press("ArrowDown");
  const ring = await roll.evaluate(() => getComputedStyle(document.activeElement!, "::after").outlineStyle);
  // The notes do have the focus, but no outline is drawn: it was a click that brought the focus
  // there.
  expect([await page.evaluate("document.activeElement.ariaLabel"), ring]).toEqual(["Notes", "none"]);
  await clip(SHOWN_CLIP).click();
  await tools.waitFor();
});

it("can hide both, and brings them back by a right-click", async () => {
  await page.evaluate("probe.shell().toggleArrangementView()");
  await choose("Device");
  // The devices keep their fixed height even with the arrangement hidden, while the clip view
  // below takes all that is free.
  await becomes(() => heightOf(detail()), 376);
  await choose("Clip");
  await becomes(() => heightOf(detail()), 826);
  // Now both are hidden, and the menu on the empty workspace is what brings the arrangement back.
  // The panel returns by the same toggle.
  await page.evaluate("probe.shell().toggleDetailPanel()");
  await page.getByText("Workspace panels are hidden").click({ button: "right" });
  await page.getByRole("menuitem", { name: "Workspace view" }).click();
  await page.getByRole("menuitem", { name: "Show arrangement view" }).click();
  await arrangement().waitFor();
  await page.evaluate("probe.shell().toggleDetailPanel()");
  await detail().waitFor();
});

it("has a clip's own menu again after that has opened its view", async () => {
  const item = (name: string) => page.getByRole("menuitem", { name, exact: true });
  await clip(SHOWN_CLIP).click({ button: "right" });
  await item("Open clip view").click();
  await clip(SHOWN_CLIP).click({ button: "right" });
  // Waits for an entry of the new menu first, because a count doesn't wait and would find 0 in a
  // menu that isn't open yet.
  await item("Undo Ctrl+Z").waitFor();
  expect(await item("Open clip view").count()).toBe(1);
  await page.keyboard.press("Escape");
});

it("chooses the view from a menu where there is no room for all four", async () => {
  // Too narrow for the labels and the names beside them, so the switch becomes a button that has
  // the current view in its name.
  await page.setViewportSize({ width: 210, height: 826 });
  await page.getByRole("button", { name: "Layout: Clip" }).click();
  await page.getByRole("menuitemradio", { name: "Mix" }).click();
  await page.getByTestId("mix-section").waitFor();
  const button = page.getByRole("button", { name: "Layout: Mix" });
  // The button has another name by now but is still the same element, and the closing menu gives
  // the focus back to it.
  expect(await button.evaluate((element) => element === document.activeElement)).toBe(true);
  // Wide enough for the whole switch again, without which the view couldn't be chosen by its radio
  // button.
  await page.setViewportSize({ width: 812, height: 826 });
  await choose("Clip");
});

it("undoes only what was done to the shown notes", async () => {
  // The script of a clip holds its notes as text, so comparing two strings tells whether any note
  // has changed.
  const script = (clipId: string) => probe<string>(`view().entities.clips.get("${clipId}").ravoscript`);
  const undo = detail().getByRole("button", { name: "Undo" });
  const before = await script(SHOWN_CLIP);
  await page.getByRole("button", { name: "Quantize all" }).click();
  await vi.waitFor(async () => expect(await script(SHOWN_CLIP)).not.toBe(before));
  await clip(id(402)).click();
  // The last edit was made to the notes of the other clip. For this one there is nothing to take
  // back, though the project has a step that could be undone.
  await becomes(() => undo.isDisabled(), true);
  await clip(SHOWN_CLIP).click();
  const quantized = await script(SHOWN_CLIP);
  // Nothing could bring back what is undone while something is recorded.
  await probe('recording().setRecordingStatus("recording")');
  // The button can be pressed although the undo has to wait: a notice with the reason comes in
  // place of the step.
  await undo.click();
  await becomes(() => probe("notices.at(-1)"), "info: Stop the recording first. Then Undo takes it back.");
  await probe('recording().setRecordingStatus("idle")');
  await probe("recordAutomation()");
  await undo.click();
  // Compares the text up to the first comma, so the rest of the sentence may change without
  // breaking this.
  await becomes(async () => (await probe<string>("notices.at(-1)")).split(",")[0], "info: Stop the song first");
  await probe("endAutomation()");
  // Neither of the two refused presses may have touched the notes. The one after them, with
  // nothing going on any more, does.
  expect(await script(SHOWN_CLIP)).toBe(quantized);
  await undo.click();
  await becomes(() => script(SHOWN_CLIP), before);
});

it("leaves the focus where it is when the last undo greys out its button", async () => {
  const script = () => probe<string>(`view().entities.clips.get("${SHOWN_CLIP}").ravoscript`);
  const undo = detail().getByRole("button", { name: "Undo" });
  const focused = () => page.evaluate("document.activeElement.ariaLabel");
  const before = await script();
  await page.getByRole("button", { name: "Quantize all" }).click();
  await vi.waitFor(async () => expect(await script()).not.toBe(before));
  await undo.click();
  await becomes(() => undo.isDisabled(), true);
  // The greyed button still has the focus, and pressing it by key must do nothing: the notes stay
  // as they were.
  await page.keyboard.press("Enter");
  expect([await focused(), await script()]).toEqual(["Undo", before]);
  // A file dialog above the page takes the focus away, and gives it back.
  await undo.evaluate((button) => button.blur());
  // A frame and a little longer, so that whatever the page does after a lost focus is done before
  // the focus is given back.
  await page.evaluate(() => new Promise((resolve) => requestAnimationFrame(() => setTimeout(resolve, 50))));
  await undo.focus();
  expect(await focused()).toBe("Undo");
  await page.keyboard.press("Tab");
  expect(await focused()).toBe("Redo");
  // Once the focus has moved on, the button carries the attribute itself. An empty string means
  // that it is set; null would mean that it is missing.
  expect(await undo.getAttribute("disabled")).toBe("");
});

it("gives the keys to the notes of the chosen clip when that is shown by its command", async () => {
  const script = () => probe<string>(`view().entities.clips.get("${SHOWN_CLIP}").ravoscript`);
  await clip(SHOWN_CLIP).click();
  const before = await script();
  // The command shows the clip view and gives it the keys, then all notes are chosen and moved up.
  // Nothing in the piano roll is clicked, so a change of the script proves that the command moved
  // the keys there.
  for (const keys of ["Control+Alt+3", "Control+a", "ArrowUp"]) await page.keyboard.press(keys);
  await vi.waitFor(async () => expect(await script()).not.toBe(before));
  await detail().getByRole("button", { name: "Undo" }).click();
  await becomes(script, before);
  // A fader takes the arrow keys for itself.
  await arrangement()
    .getByRole("slider", { name: /volume$/ })
    .first()
    .focus();
  await page.keyboard.press("Control+Alt+3");
  // The command takes the focus away from the fader, which would otherwise go on using the arrow
  // keys.
  await becomes(() => page.evaluate("document.activeElement.dataset.testid"), "studio-piano-roll");
});

it("goes on in the view that a command shows, at the chosen track, for who uses only keys", async () => {
  await clip(SHOWN_CLIP).click();
  const trackId = await probe("selection().trackId");
  // Returns a function for the polling helper, so reading it once takes a second pair of
  // parentheses.
  const focusedIn = (place: string) => () => page.evaluate(`document.activeElement.closest("${place}") !== null`);
  // The clip is still meant by who has clicked it, whatever keys came since.
  for (const keys of ["ArrowRight", "Control+Alt+5"]) await page.keyboard.press(keys);
  await page.getByTestId("mix-section").waitFor();
  // That the focus stays can't be polled for, as it is true from the start. So the page gets a
  // frame and a task in which it could have moved it.
  await page.evaluate(() => new Promise((resolve) => requestAnimationFrame(() => setTimeout(resolve))));
  expect(await focusedIn(".arrangement-lanes")()).toBe(true);
  // The Tab makes the difference: from here on the user counts as one who goes by keyboard, and
  // the same kind of command now takes the focus along into its view.
  for (const keys of ["Tab", "Control+Alt+4"]) await page.keyboard.press(keys);
  await becomes(focusedIn("[data-detail-section=device]"), true);
  // A menu hands the focus back.
  await page.keyboard.press("Shift+F10");
  await becomes(focusedIn("[role=menu]"), true);
  await page.keyboard.press("Escape");
  await becomes(focusedIn("[data-detail-section=device]"), true);
  await page.keyboard.press("Control+Alt+5");
  // In the mixer the focus lands within the strip of the chosen track, not merely somewhere in the
  // section.
  await becomes(focusedIn(`[data-detail-section=mix] [data-track-id='${trackId}']`), true);
  await choose("Clip");
});

it("keeps the focus in the panel when a strip of the mixer opens its track's devices", async () => {
  await choose("Mix");
  await page
    .getByTestId("track-channel-strip")
    .getByRole("button", { name: /^Select/ })
    .first()
    .dblclick();
  // The double click replaces the mixer, and with it the button that had the focus. The section as
  // a whole gets it then, so the active element carries the attribute itself.
  await becomes(() => page.evaluate("document.activeElement.dataset.detailSection"), "device");
  await choose("Clip");
});

it("lets the arrow keys go on through the panel's views, also of a sound", async () => {
  const focused = () => page.evaluate("document.activeElement.textContent");
  // Once for a clip with notes and once for one with a recording, as the panel shows a different
  // editor for each.
  for (const shown of [SHOWN_CLIP, id(303)]) {
    await clip(shown).click();
    await choose("Clip");
    // So the focus is there by keyboard.
    for (const keys of ["Tab", "Shift+Tab"]) await page.keyboard.press(keys);
    // Starting at Clip, the arrow goes through the other three in the order of the switch. The
    // focus has to arrive at each before the next key is pressed.
    for (const view of ["Device", "Stacked", "Mix"]) {
      await page.keyboard.press("ArrowRight");
      await becomes(focused, view);
    }
  }
  await choose("Clip");
});

it("gives the focus back to the notes when they stop falling", async () => {
  const focused = () => page.evaluate("document.activeElement.dataset.testid ?? null");
  await clip(SHOWN_CLIP).click();
  await page.keyboard.press("Control+Alt+3");
  await becomes(focused, "studio-piano-roll");
  await page.keyboard.press("Control+Shift+v");
  // Waits until the notes have lost the focus. Without this, the check after the second press
  // could pass before anything has happened.
  await becomes(focused, null);
  await page.keyboard.press("Control+Shift+v");
  await becomes(focused, "studio-piano-roll");
});

it("moves the notes with the arrow keys after their view was chosen with the pointer", async () => {
  const script = () => probe<string>(`view().entities.clips.get("${SHOWN_CLIP}").ravoscript`);
  await clip(SHOWN_CLIP).click();
  const before = await script();
  // This leaves the focus on the switch. The keys that follow must still reach the notes and not
  // move on to the next view.
  await choose("Clip");
  for (const keys of ["Control+a", "ArrowUp"]) await page.keyboard.press(keys);
  await vi.waitFor(async () => expect(await script()).not.toBe(before));
  await detail().getByRole("button", { name: "Undo" }).click();
  await becomes(script, before);
});

it("leaves the keys to what is chosen while a menu is looked at or the start of playback is set", async () => {
  const script = () => probe<string>(`view().entities.clips.get("${SHOWN_CLIP}")?.ravoscript ?? null`);
  // Opens a menu and closes it again without choosing anything.
  const lookAt = async (name: string | RegExp) => {
    await page.getByRole("button", { name }).click();
    await page.keyboard.press("Escape");
  };
  await clip(SHOWN_CLIP).click();
  const before = await script();
  await choose("Clip");
  await page.keyboard.press("Control+a");
  await lookAt("Export");
  await page.getByTestId("arrangement-timeline").click({ position: { x: 300, y: 30 } });
  await page.keyboard.press("Delete");
  // An empty script means that the notes are gone and the clip is still there. Null would mean
  // that the clip itself was deleted, which is what the tools further down expect.
  await becomes(script, "");
  await probe("undo()");
  await becomes(script, before);

  // Grabs the handle slightly inside its box and pulls it 20 pixels to the right.
  const widenTrackList = async () => {
    const { x, y } = (await page.getByRole("separator", { name: "Resize track list" }).last().boundingBox())!;
    await page.mouse.move(x + 4, y + 20);
    await page.mouse.down();
    await page.mouse.move(x + 24, y + 20, { steps: 2 });
    await page.mouse.up();
  };
  // Gives back a function, so the button is looked up when its turn comes: some of them appear
  // only after the one before was pressed.
  const press = (name: string) => () => detail().getByRole("button", { name, exact: true }).click();
  const tools = [
    () => lookAt(/^Grid/),
    widenTrackList,
    ...["Show note inspector", "Hide note inspector", "Fold", "Hide velocity lane", "Show velocity lane"].map(press),
    ...["Device", "Stacked", "Mix"].map((view) => () => choose(view)),
    // On its own track, no press chooses another.
    () => detail().getByRole("slider", { name: "Rhodes volume" }).click(),
    () => arrangement().getByRole("slider", { name: "Rhodes volume" }).click(),
    () => lookAt("Rhodes options"),
  ];
  // The clip is chosen anew before each tool, and Delete must then still remove it. The undo gives
  // the next round the same start.
  for (const useTool of tools) {
    await clip(SHOWN_CLIP).click();
    await useTool();
    await page.keyboard.press("Delete");
    await becomes(script, null);
    await probe("undo()");
    await becomes(script, before);
  }
  // Nobody means the clip who has pressed something of a device.
  await clip(SHOWN_CLIP).click();
  await choose("Device");
  await detail().getByRole("tab", { name: "Modulation" }).click();
  for (const keys of ["Delete", "Control+x", "ArrowUp"]) await page.keyboard.press(keys);
  // The script is the same, so neither deleting, cutting nor moving has reached the notes or the
  // clip.
  expect(await script()).toBe(before);
  // Nor who has pressed the master, or what is beside the strips.
  for (const beside of [
    detail().getByRole("slider", { name: "Master strip volume" }),
    detail().locator(".mix-strips"),
  ]) {
    await clip(SHOWN_CLIP).click();
    await choose("Mix");
    const { width, height } = (await beside.boundingBox())!;
    // Close to the right edge and at half the height, so that the click on the area of the strips
    // lands beside them.
    await beside.click({ position: { x: width - 3, y: height / 2 } });
    await page.keyboard.press("Delete");
    expect(await script()).toBe(before);
  }
  await choose("Clip");
});

it("changes no notes by key while something is dragged", async () => {
  const script = () => probe<string>(`view().entities.clips.get("${SHOWN_CLIP}").ravoscript`);
  await clip(SHOWN_CLIP).click();
  await choose("Clip");
  await page.keyboard.press("Control+a");
  const before = await script();
  await separator().hover();
  // The button stays down while the keys are pressed, so the separator counts as being dragged all
  // that time.
  await page.mouse.down();
  for (const keys of ["ArrowUp", "Control+d", "Control+x", "Delete"]) await page.keyboard.press(keys);
  await page.mouse.up();
  expect(await script()).toBe(before);
  // The same key works once the pointer is released. So the notes were still chosen, and it was
  // the drag that held the keys back.
  await page.keyboard.press("Delete");
  await becomes(script, "");
  await probe("undo()");
  await becomes(script, before);
});

it("pastes what was copied last: notes into the chosen clip, and a clip where it was clicked", async () => {
  const [chosen, bass] = [id(404), id(203)];
  // Trimmed, so that blank space left at the ends after pasting and deleting doesn't count as a
  // difference.
  const script = () => probe<string | null>(`view().entities.clips.get("${chosen}")?.ravoscript.trim() ?? null`);
  const before = await script();
  await clip(SHOWN_CLIP).click();
  await page.keyboard.press("Control+c");
  // The notes are copied after the clip, so the paste has to bring the notes.
  await clip(bass).click();
  await choose("Clip");
  for (const keys of ["Control+a", "Control+c"]) await page.keyboard.press(keys);
  await clip(chosen).click();
  await page.keyboard.press("Control+v");
  // A note of the bass clip in the notation of its script. Finding it in the chosen clip shows
  // that notes came and no clip.
  await vi.waitFor(async () => expect(await script()).toContain("N: F2 @1:1 → 1.4"));
  // The keys go on to mean the notes that have just come.
  await page.keyboard.press("Delete");
  await becomes(script, before);

  // They outlive the piano roll, which comes back for them.
  await clip(bass).click();
  // The device view takes the piano roll off the page, so what was copied can't be kept in it.
  await choose("Device");
  await clip(chosen).click();
  await page.keyboard.press("Control+v");
  await vi.waitFor(async () => expect(await script()).toContain("N: F2 @1:1 → 1.4"));
  await page.keyboard.press("Delete");
  await becomes(script, before);

  const clipCount = () => probe<number>("view().entities.clips.size");
  const count = await clipCount();
  await clip(SHOWN_CLIP).click();
  await page.keyboard.press("Control+c");
  // Among notes, it could take the place of their own clip.
  await page.keyboard.press("Control+Alt+3");
  // Copy and cut are tried in turn while no note is chosen. The first paste finds the clip and is
  // refused, the key finds no notes to take, and the second paste then has nothing at all.
  for (const keys of ["Control+c", "Control+x"]) {
    await page.keyboard.press("Control+v");
    // Each notice is awaited before the next key, as the three differ in text and show which step
    // was reached.
    await page.getByText("A clip was copied last").waitFor();
    await page.keyboard.press(keys);
    await page.getByText("Nothing was copied: no notes").waitFor();
    // The next paste is meant for what wasn't copied.
    await page.keyboard.press("Control+v");
    await page.getByText("Nothing was copied last").waitFor();
  }
  await clip(chosen).click();
  // The clip that was copied before is gone from the clipboard by now, unless it was copied again
  // in the loop's last step.
  await page.keyboard.press("Control+v");
  await becomes(clipCount, count + 1);
  await probe("undo()");
  await becomes(clipCount, count);
});

it("makes no copy of the chosen clip for who has clicked on a device, but for who has turned its knob", async () => {
  // A copy may take the place of another clip.
  const clipIds = () => probe<string[]>("view().entities.clips.keys().toArray()");
  const before = await clipIds();
  await clip(SHOWN_CLIP).click();
  await page.keyboard.press("Control+c");
  await choose("Device");
  await detail().getByRole("tab", { name: "Modulation" }).click();
  for (const keys of ["Control+d", "Control+c"]) await page.keyboard.press(keys);
  // The device isn't in the clipboard, and the clip that was copied before isn't meant.
  await clip(id(404)).click();
  await page.keyboard.press("Control+v");
  // Ids and not their number: a copy that replaced another clip would leave the count as it was.
  expect(await clipIds()).toEqual(before);

  await clip(SHOWN_CLIP).click();
  await detail().getByRole("slider").first().click();
  await page.keyboard.press("Control+d");
  // The copy becomes the active clip, so an id that wasn't there before shows that it was made.
  await vi.waitFor(async () => expect(before).not.toContain(await probe("selection().activeClipId")));
  await probe("undo()");
  await choose("Clip");
});

it("pastes notes on a new track, where they make its first clip", async () => {
  const trackIds = () => probe<string[]>("view().entities.tracks.keys().toArray()");
  const before = await trackIds();
  await clip(id(203)).click();
  await choose("Clip");
  for (const keys of ["Control+a", "Control+c"]) await page.keyboard.press(keys);
  await page.getByRole("button", { name: "New track" }).click();
  await page.getByRole("menuitem", { name: "MIDI track" }).click();
  await page.getByText("Draw to make a clip").waitFor();
  // The track whose id wasn't there before is the new one.
  const [added] = (await trackIds()).filter((trackId) => !before.includes(trackId));
  await page.keyboard.press("Control+v");
  // Kept as text and looked up at each try, because the clip doesn't exist until the notes are
  // pasted.
  const first = `view().entities.clips.values().find((clip) => clip.trackId === "${added}")`;
  await vi.waitFor(async () => expect(await probe(`${first}?.ravoscript`)).toContain("N: F2 @1:1 → 1.4"));
  // One step for the pasted notes and one for the track.
  for (let step = 0; step < 2; step++) await probe("undo()");
  await becomes(trackIds, before);
});

it("deletes what is shown as chosen: the clip, or notes of it", async () => {
  const script = () => probe<string>(`view().entities.clips.get("${SHOWN_CLIP}")?.ravoscript ?? null`);
  const before = await script();
  // Starts at the devices, so that the clip view is opened after the clip was clicked. Opening it
  // must not turn the choice of the clip into one of notes.
  await choose("Device");
  await clip(SHOWN_CLIP).click();
  await choose("Clip");
  await page.keyboard.press("Delete");
  await becomes(script, null);
  await probe("undo()");
  await becomes(script, before);

  await clip(SHOWN_CLIP).click();
  await page.keyboard.press("Control+a");
  // The chosen notes outlast the change to another view and back: Delete empties the script and
  // leaves the clip.
  for (const view of ["Device", "Clip"]) await choose(view);
  await page.keyboard.press("Delete");
  await becomes(script, "");
  await probe("undo()");
  await becomes(script, before);

  await page.keyboard.press("Control+a");
  await clip(SHOWN_CLIP).click();
  // The click on the clip ends the choice of notes, which this button's name shows by speaking of
  // all.
  await detail().getByRole("button", { name: "Quantize all" }).waitFor();
});

it("deletes the clip whose menu was opened last, and copies the track of whose head anything was pressed", async () => {
  const count = (kind: "clips" | "tracks") => probe<number>(`view().entities.${kind}.size`);
  const selected = () => probe("selection().selectedTrackIds");
  const clips = await count("clips");
  await clip(SHOWN_CLIP).click();
  await choose("Clip");
  await clip(id(303)).click({ button: "right" });
  // The right click has chosen the other clip. Escape closes its menu alone, and Delete then
  // removes that clip and not the one clicked before.
  for (const keys of ["Escape", "Delete"]) await page.keyboard.press(keys);
  await becomes(() => probe(`view().entities.clips.has("${id(303)}")`), false);
  await probe("undo()");
  await becomes(() => count("clips"), clips);

  const header = (trackId: string) => arrangement().locator(`.track-header[data-track-id="${trackId}"]`);
  // A fader and a button of the track's head: pressing either also chooses the track.
  for (const press of [
    () =>
      header(BASS)
        .getByRole("slider", { name: /volume/ })
        .click(),
    () => header(BASS).getByTitle("Arm for recording").click(),
  ]) {
    await clip(SHOWN_CLIP).click();
    await press();
    await becomes(selected, [BASS]);
  }
  const level = () =>
    header(BASS)
      .getByRole("slider", { name: /volume/ })
      .getAttribute("aria-valuenow");
  const before = await level();
  await header(BASS)
    .getByRole("slider", { name: /volume/ })
    .click();
  await page.keyboard.press("ArrowUp");
  // After a click on the fader, the arrow goes to the track above and leaves the level alone.
  await becomes(selected, [DRUMS]);
  expect(await level()).toBe(before);

  await header(BASS).getByTitle("Arm for recording").click();
  const tracks = await count("tracks");
  await page.keyboard.press("Control+d");
  await becomes(() => count("tracks"), tracks + 1);
  // The copy is chosen at once, and its name begins like that of the track it came from.
  expect(await probe("view().entities.tracks.get(probe.selection().trackId).name")).toMatch(/^Bass/);
  await probe("undo()");
  await becomes(() => count("tracks"), tracks);
});

it("copies no track from the list of sounds that floats over it", async () => {
  const trackCount = () => probe<number>("view().entities.tracks.size");
  const before = await trackCount();
  const head = arrangement().locator(`.track-header[data-track-id="${RHODES}"]`);
  await head.getByText("Rhodes", { exact: true }).click();
  await head.locator(".instrument-selector button").click();
  // The first Control+d comes while the list is open and must copy nothing. The second comes after
  // Escape and copies the track, so exactly one more is expected.
  for (const key of ["ArrowDown", "Control+d", "Escape", "Control+d"]) await page.keyboard.press(key);
  await becomes(trackCount, before + 1);
  await probe("undo()");
  await becomes(trackCount, before);
});

it("keeps a sound's waveform off the effects that are stacked below it in a small window", async () => {
  const { width, height } = page.viewportSize()!;
  await page.setViewportSize({ width, height: 520 });
  await clip(id(303)).click();
  await choose("Stacked");
  const section = await page.locator("[data-detail-section=clip]").boundingBox();
  const waveform = await page.locator(".source-detail").boundingBox();
  // Compares the lower edges: top plus height of the waveform may not go beyond that of its
  // section.
  expect(waveform!.y + waveform!.height).toBeLessThanOrEqual(section!.y + section!.height);
  await choose("Clip");
  await page.setViewportSize({ width, height });
});

it("leaves the arrangement in sight above clip and devices in a small window", async () => {
  const { width, height } = page.viewportSize()!;
  await choose("Clip");
  await dragSplit(-60);
  await page.setViewportSize({ width: 960, height: 480 });
  await clip(SHOWN_CLIP).click();
  await page.evaluate('probe.shell().setDetailPanelViewMode("stacked")');
  // Stacked, the panel asks for at least 160 + 376 = 536 pixels, more than the window's 480. The
  // arrangement is still left 120.
  await becomes(() => heightOf(arrangement()), 120);
  await dragSplit(-200);
  await becomes(() => heightOf(arrangement()), 0);
  await dragSplit(300);
  // It can be closed by dragging, but not opened beyond those 120, though the drag goes 300 down.
  await becomes(() => heightOf(arrangement()), 120);
  await page.evaluate('probe.shell().setDetailPanelViewMode("clip")');
  await page.setViewportSize({ width, height });
});

it("keeps the arrow keys on a mixer's button that Tab has reached from choosing a clip", async () => {
  // Picks the three fields that an arrow key would change if it reached the arrangement, so other
  // changes of the selection don't matter.
  const place = async () => {
    const { trackId, activeClipId, arrangementCursor } = await probe<Record<string, unknown>>("selection()");
    return { trackId, activeClipId, arrangementCursor };
  };
  await clip(SHOWN_CLIP).click();
  await choose("Mix");
  const before = await place();
  await page.keyboard.press("Tab");
  await detail().getByRole("button", { name: "mute" }).first().focus();
  // As it is while no clip is open.
  await page.evaluate('probe.shell().setWorkspaceFocusTarget("arrangement")');
  for (const key of ["ArrowDown", "ArrowRight"]) await page.keyboard.press(key);
  // Neither arrow has moved the choice, although the shell was told that the keys are for the
  // arrangement.
  expect(await place()).toEqual(before);
  await choose("Clip");
});

it("copies the track whose strip Tab has reached in the mixer, and not the clip or track that was chosen before", async () => {
  // Read from the project's list of tracks, which gives the names in its order. The callback
  // stands inside the expression, so it has to name the probe again.
  const names = () =>
    probe<string[]>(
      "view().lists.tracksByProject.get(probe.view().projectId).map((id) => probe.view().entities.tracks.get(id).name)",
    );
  const before = await names();
  await clip(SHOWN_CLIP).click();
  await choose("Mix");
  await page.keyboard.press("Tab");
  await detail().getByRole("slider", { name: "Rhodes volume" }).focus();
  await page.keyboard.press("Control+d");
  // What is left after taking out the old names is the copy alone, named after the strip with the
  // focus and not after the chosen clip's track.
  await becomes(async () => (await names()).filter((name) => !before.includes(name)), ["Rhodes 2"]);
  await probe("undo()");
  await becomes(names, before);
  await choose("Clip");
});

it("hands the focus of a copied track that is undone back to the one that was chosen before", async () => {
  const names = () => arrangement().locator(".track-name");
  const shown = await names().allTextContents();
  await names().first().click();
  await page.keyboard.press("Control+d");
  await becomes(() => names().count(), shown.length + 1);
  // The focus is put on the copy, which the undo then removes from the page.
  await names().last().focus();
  await probe("undo()");
  await becomes(() => names().count(), shown.length);
  // Without a new place the focus would fall to the body. It goes to the track that was chosen
  // when the copy was made.
  await becomes(() => page.evaluate("document.activeElement.textContent"), shown[0]);
});

it("goes on by Tab at the copy of a track, and at the track again when the copy is undone", async () => {
  const focusedId = () =>
    page.evaluate(() => document.activeElement?.closest<HTMLElement>(".track-header")?.dataset.trackId);
  // Tab alone selects none.
  const [track] = await arrangement().locator(".track-header:not([data-selected])").all();
  const trackId = await track!.getAttribute("data-track-id");
  await track!.locator(".track-name").focus();
  // Away and back by Tab, so the focus is there by keyboard, while the track is still not chosen.
  for (const key of ["Tab", "Shift+Tab", "Control+d"]) await page.keyboard.press(key);
  const selectedId = () => probe("selection().trackId");
  // Both are checked in one try, since the selection may change before the focus follows.
  await vi.waitFor(async () => {
    expect(await selectedId()).not.toBe(trackId);
    expect(await focusedId()).toBe(await selectedId());
  });
  await probe("undo()");
  await becomes(focusedId, trackId);
});

it("gives the keys to the clips when the copy of a recording is undone whose edge had them", async () => {
  const chosen = () => probe<string>("selection().activeClipId");
  await clip(SHOWN_CLIP).locator(".clip-title-button").click();
  // Without the focus, as the arrow keys choose it.
  await page.evaluate(`probe.selection().switchClip("${id(302)}")`);
  await page.keyboard.press("Control+d");
  await vi.waitFor(async () => expect(await chosen()).not.toBe(id(302)));
  const copy = clip(await chosen());
  await page.keyboard.press("Tab");
  // This handle belongs to the copy and goes with it when the copy is undone.
  await copy.locator("[data-edge=start]").focus();
  await probe("undo()");
  await becomes(chosen, id(302));
  // An arrow key would trim the other one.
  await becomes(() => page.evaluate("document.activeElement.ariaLabel"), "Clips");
});

it("normalizes a clip by what its recording really holds", async () => {
  const quiet = tone(1);
  // Past the 44 bytes of the header, each 16-bit sample is shifted by 7 bits, that is divided by
  // 128, or about 42 dB quieter. A peak near -6 dBFS thus comes to about -48.
  for (let at = 44; at < quiet.length; at += 2) quiet.writeInt16LE(quiet.readInt16LE(at) >> 7, at);
  for (const [name, file] of [
    ["tone.wav", tone(1)],
    ["silence.wav", tone(1).fill(0, 44)],
    ["quiet.wav", quiet],
  ] as const) {
    writeFileSync(join(pages.folder, name), file);
  }
  const normalize = async (name: string, place: number) => {
    await pages.studio.invoke("pick", [name]);
    await probe(`importAudio("${VOCALS}", ${place})`);
    // The new clip is found by the beat at which it starts, so each call needs a place on the
    // track that is still free.
    const clipId = await probe<string>(
      `view().lists.clipsByTrack.get("${VOCALS}").find((id) => probe.view().entities.clips.get(id).startBeat === ${place})`,
    );
    await clip(clipId).click();
    await page.getByRole("button", { name: /normalize/i }).click();
    return clipId;
  };
  await clip(id(303)).click();
  await page.getByRole("button", { name: "Show audio clip inspector" }).click();
  const sound = await normalize("tone.wav", 0);
  // An arrow key would go back to the other mode, or choose another clip.
  await page.getByLabel("Slip audio source").click();
  await page.keyboard.press("ArrowLeft");
  expect(await page.getByRole("radio", { name: "Slip" }).getAttribute("aria-checked")).toBe("true");
  expect(await page.evaluate("document.activeElement.ariaLabel")).toBe("Slip selected audio source");
  await page.getByText("Peak normalized to -1 dBFS (+5.0 dB).").waitFor();
  const gain = () => probe<number>(`view().entities.clips.get("${sound}").audioState.gainDb`);
  // The tone peaks at about -6.02 dBFS, and -1 - (-6.02) = 5.02. The text shows this with one
  // decimal, as +5.0.
  await expect.poll(gain).toBeCloseTo(5.02, 1);
  // Once the gain is another one, nothing says any more that it is normalized.
  await page.getByLabel("Gain (dB)").fill("0");
  await page.keyboard.press("Enter");
  await page.getByText(/^Peak normalized/).waitFor({ state: "detached" });
  // An undo that is pressed while it is measured means this, and not the gain that was set before.
  await page.evaluate("document.querySelector(\"[aria-label^='Peak Normalize']\").click(), probe.undo()");
  // The click and the undo ran in a single script, so the undo came before the measuring was over.
  // It took back the normalizing and left the 0 that was typed in.
  expect(await gain()).toBe(0);
  // Who writes elsewhere goes on there when another clip is opened meanwhile.
  await page.evaluate("document.body.appendChild(document.createElement('textarea')).focus()");
  await probe(`selection().switchClip("${id(303)}")`);
  // Opening another clip resets the edit mode, which was Slip until now.
  await expect.poll(() => page.getByRole("radio", { name: "Trim" }).getAttribute("aria-checked")).toBe("true");
  expect(await page.evaluate("document.activeElement.localName")).toBe("textarea");
  await page.evaluate("document.activeElement.remove()");
  const silence = await normalize("silence.wav", 8);
  await page.getByText("No change — the selected source range is silent.").waitFor();
  // Another clip is opened before the answer is there.
  await clip(sound).click();
  const button = page.getByRole("button", { name: /normalize/i });
  // A click from within the page returns at once, so the other clip can be opened while the
  // measuring goes on.
  await button.evaluate((element: HTMLElement) => element.click());
  await probe(`selection().switchClip("${silence}")`);
  await expect.poll(() => button.isEnabled()).toBe(true);
  // Counted after the button is enabled again, when the answer has come. Before that, there would
  // be no text to find in any case.
  expect(await page.getByText(/^Peak normalized/).count()).toBe(0);
  await normalize("quiet.wav", 4);
  // About -48 with the gain of +24.0 gives about -24, far from -1, so the text names what was
  // reached.
  await page.getByText(/^A clip's gain ends at \+24\.0 dB: the peak reaches -24\.\d dBFS\.$/).waitFor();
});

it("lets the notes fall as they are now", async () => {
  const litKeys = () =>
    page.locator(".falling-notes-keyboard > i").evaluateAll((keys) =>
      keys.flatMap((key, place) => {
        // A key is lit when it has a colour of its own. The place among the keys and the colour
        // together tell which note it is and whose.
        const color = (key as HTMLElement).style.backgroundColor;
        return color ? [`${place} ${color}`] : [];
      }),
    );
  // Writes a script with a single note, so that one lit key is all there should be at the position
  // sought.
  const write = (pitch: number) =>
    probe(`updateClip("${id(401)}", { ravoscript: ${JSON.stringify(scriptOf([[pitch, 0, 4, 100]]))} })`);
  await write(60);
  for (const track of [DRUMS, BASS]) await probe(`updateTrack("${track}", { colorIndex: 4 })`);
  await probe(`updateClip("${id(101)}", { ravoscript: "" })`);
  // One beat into a note that starts at 0 and lasts for 4, so it sounds there.
  await probe("transportCommand({ action: 'seek', beats: 1 })");
  await page.evaluate("probe.shell().setViewMode('falling-notes')");
  await vi.waitFor(async () => expect(await litKeys()).toHaveLength(1));
  const [middleC] = await litKeys();

  // The note's id stays: it is the same line of the same clip.
  await write(62);
  // The part before the space is the key's place. It has to differ, as the pitch has changed from
  // 60 to 62.
  await vi.waitFor(async () => expect(await litKeys()).toEqual([expect.not.stringContaining(middleC!.split(" ")[0]!)]));
  const [inOldColor] = await litKeys();
  await probe(`updateTrack("${RHODES}", { colorIndex: 6 })`);
  // Now the colour changes and the pitch doesn't, and the key has to follow that as well.
  await vi.waitFor(async () => expect(await litKeys()).not.toEqual([inOldColor]));

  await probe("transportCommand({ action: 'play' })");
  await becomes(litKeys, []);
  await probe("transportCommand({ action: 'stop' })");
  await page.getByTestId("falling-notes").click({ button: "right" });
  await page.getByRole("menuitem", { name: "Return to Workspace" }).click();
  await arrangement().waitFor();
});

it("leaves a short track name whole beside a clip whose name is long", async () => {
  await clip(SHOWN_CLIP).click();
  const name = "Verse chords with a name that goes on and on, longer than any panel could ever show ".repeat(3).trim();
  await page.evaluate(`probe.updateClip("${SHOWN_CLIP}", { name: "${name}" })`);
  // Text that is wider than its box is cut off. Both names are found by their title, which holds
  // them in full.
  const isCut = (title: string) =>
    page.locator(`.detail-title [title="${title}"]`).evaluate((each) => each.scrollWidth > each.clientWidth);
  await becomes(() => isCut(name), true);
  expect(await isCut("Rhodes")).toBe(false);
  await probe("undo()");
});

it("makes a track by a few keys from a clip, past the handles of all the sounds in view", async () => {
  await clip(SHOWN_CLIP).click();
  const trackCount = () => probe("view().entities.tracks.size");
  const before = (await trackCount()) as number;
  // Back by one stop and then the menu key: the track's menu must be one step away, whatever
  // number of clips has handles to tab through.
  for (const key of ["Shift+Tab", "Shift+F10"]) await page.keyboard.press(key);
  // Waits for the focus before the next key, which would otherwise go to the entry before.
  const isFocused = (name: string) =>
    vi.waitFor(async () => expect(await page.evaluate(() => document.activeElement?.textContent)).toBe(name));
  await isFocused("New");
  await page.keyboard.press("ArrowRight");
  await isFocused("New MIDI track");
  await page.keyboard.press("Enter");
  await becomes(trackCount, before + 1);
  await probe("undo()");
});

it("moves the ring between notes, clips and tracks when an undo or a menu gives them the keys", async () => {
  // Matches where the browser shows the focus as a keyboard user needs it, so a focus left by a
  // click on a button doesn't count.
  const ring = () => page.evaluate(() => document.querySelector(":focus-visible")?.ariaLabel);
  const goToNotes = async () => {
    await page.keyboard.press("Control+Alt+3");
    await becomes(ring, "Notes");
  };
  await clip(SHOWN_CLIP).click();
  await page.keyboard.press("Control+d");
  await vi.waitFor(async () => expect(await probe("selection().activeClipId")).not.toBe(SHOWN_CLIP));
  await goToNotes();
  await probe("undo()");
  // The copy is gone, and with it the notes that had the keys. They go back to the arrangement,
  // where the original is.
  await becomes(ring, "Clips");
  // Also when the clip's menu opens them.
  for (const keys of ["Shift+F10", "ArrowDown", "Enter"]) await page.keyboard.press(keys);
  await becomes(ring, "Notes");

  await arrangement().getByText("Rhodes", { exact: true }).click();
  await page.keyboard.press("Control+d");
  await vi.waitFor(async () => expect(await probe("selection().trackId")).not.toBe(RHODES));
  await page.keyboard.press("Tab");
  await goToNotes();
  await probe("undo()");
  // Here a track was copied and not a clip, so the ring returns to the name of the track.
  await becomes(() => page.locator(".track-name:focus-visible").textContent(), "Rhodes");
});

it("leaves the keys to the song when an undo takes who has clicked to another track or clip", async () => {
  // The label where there is one, else the text: the piano roll and the clips have the first, a
  // track's name the second.
  const focused = () => page.evaluate(() => document.activeElement?.ariaLabel ?? document.activeElement?.textContent);
  const hasRing = () => page.evaluate(() => document.querySelector(":focus-visible") !== null);
  const rhodes = arrangement().getByText("Rhodes", { exact: true });
  await rhodes.click();
  await page.keyboard.press("Control+d");
  await becomes(focused, "Rhodes 2");
  await page.keyboard.press("Control+Alt+3");
  await becomes(focused, "Notes");
  await page.keyboard.press("ArrowRight");
  await probe("undo()");
  await becomes(focused, "Rhodes");
  // The track has the focus but shows no ring, since the user got here with clicks, even if some
  // keys were pressed in between.
  expect(await hasRing()).toBe(false);

  await clip(SHOWN_CLIP).click();
  await page.keyboard.press("Delete");
  await becomes(() => clip(SHOWN_CLIP).count(), 0);
  await rhodes.click({ button: "right" });
  await page.getByRole("menu").waitFor();
  await page.keyboard.press("Escape");
  await becomes(focused, "Rhodes");
  await probe("undo()");
  // The undo brings back the deleted clip, and the keys leave the track for the clips.
  await becomes(focused, "Clips");
});

it("goes on by Tab at a copied track, also after a click, and at the clips that an import has brought", async () => {
  const focusedName = () => page.locator(".track-name:focus").textContent();
  await arrangement().getByRole("button", { name: "Rhodes options" }).click();
  await page.getByRole("menuitem", { name: "Duplicate track" }).click();
  await becomes(focusedName, "Rhodes 2");
  await probe("undo()");

  // An empty track takes the file.
  await page.getByRole("button", { name: "New track" }).click();
  await page.getByRole("menuitem", { name: "MIDI track" }).click();
  // The new track's name must have the focus before it is moved on, or the two would compete for
  // it.
  await vi.waitFor(async () => expect(await focusedName()).toMatch(/^Track/));
  await page.getByRole("button", { name: "New track" }).focus();
  // Before the keys: a chooser that opens at once would go unnoticed.
  const picking = page.waitForEvent("filechooser");
  for (const key of ["Shift+Tab", "Tab", "Enter"]) await page.keyboard.press(key);
  // The menu takes the focus a moment later.
  await page.locator("[role=menuitem]:focus").waitFor();
  // End jumps to the last entry of the menu, which is the one that opens the file chooser.
  await page.keyboard.press("End");
  await page.keyboard.press("Enter");
  await (await picking).setFiles({ name: "Tune.mid", mimeType: "audio/midi", buffer: Buffer.from(midiFile(60)) });
  await becomes(() => page.evaluate(() => document.querySelector(":focus-visible")?.ariaLabel), "Clips");
  // Two steps to take back: the import, and then the track that was made for it.
  for (const _ of ["import", "track"]) await probe("undo()");
});

it("shows by the ring that an undone note has the keys, though a clip was clicked since", async () => {
  const script = () => probe<string>(`view().entities.clips.get("${SHOWN_CLIP}").ravoscript`);
  const before = await script();
  await clip(SHOWN_CLIP).click();
  for (const keys of ["Control+Alt+3", "ArrowUp", "ArrowUp", "Enter"]) await page.keyboard.press(keys);
  // Waits for the first change to arrive before another clip is clicked.
  await vi.waitFor(async () => expect(await script()).not.toBe(before));
  await clip(id(303)).click();
  // What a click has left on a button is no place of the keys.
  await arrangement().getByRole("button", { name: "Mute" }).first().click();
  await probe("undo()");
  await probe("undo()");
  // The notes were changed by key and have the ring again, though the click since then was on
  // another clip and on a button.
  await becomes(() => page.evaluate(() => document.querySelector(":focus-visible")?.ariaLabel), "Notes");
});

it("leaves nothing behind in the browser when views come and go all day", async () => {
  const devTools = await page.context().newCDPSession(page);
  const countNodes = async () => {
    // Even rounds show the mixer and odd ones the clip, so twelve of them end at the clip view,
    // where they started.
    for (let view = 0; view < 12; view++) await choose(view % 2 ? "Clip" : "Mix");
    // Nodes that are merely waiting to be collected would count as well, so the collection is
    // forced first.
    await devTools.send("HeapProfiler.collectGarbage");
    return (await devTools.send("Memory.getDOMCounters")).nodes;
  };
  // The first round isn't measured: it builds what stays for good once it has been used.
  await countNodes();
  const before = await countNodes();
  // Twelve changes of view may leave fewer than 30 nodes. Three left behind by each would make 36
  // and fail.
  expect((await countNodes()) - before).toBeLessThan(30);
});

// The last one: the engine plays the project that was opened last, whichever page did so.
it("goes on by Tab at the first track of a song", async () => {
  const blank = await pages.open();
  // The same song without its tracks and clips, and under another id, so it doesn't stand for the
  // one in the shared page.
  await blank.evaluate(`probe.open(${JSON.stringify({ ...songProject(id(1001)), tracks: [], clips: [] })})`);
  const start = blank.getByTestId("arrangement-empty-state").getByRole("button", { name: "New track" });
  await start.waitFor();
  await blank.keyboard.press("Tab");
  await start.press("Enter");
  // The button goes away with the empty state, so the focus has to move on to the name of the new
  // track.
  await becomes(() => blank.evaluate("document.activeElement.className"), "track-name cut");
  await blank.close();
});
