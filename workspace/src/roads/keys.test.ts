/*
 * Checks what the keyboard does as the focus moves about: where Tab and Escape lead, which clicks
 * keep Delete from reaching a clip, and what a screen reader is told. The tests read the focused
 * element, the live regions and the stored clips. Where a project that is still opening may take
 * the focus, the whole way is repeated until it succeeds.
 */
import { afterEach, expect, it, vi } from "vitest";
import { beginProject, keptClips, makeClip } from "./testing/musician.ts";
import { endStudios, startStudio } from "./testing/startStudio.ts";

afterEach(endStudios);

it("leads who goes by Tab back to where they opened the settings or a popup, or folded the sidebar", async () => {
  const started = await startStudio();
  const { page, studio } = started;
  await beginProject(started);
  const focusOn = (name: string | RegExp) => studio.getByRole("button", { name, exact: true }).focus({ timeout: 5000 });
  const press = async (...keys: readonly string[]) => {
    for (const key of keys) await page.keyboard.press(key);
  };
  // Gives the label of the element that has the focus inside the studio's frame.
  const focused = () => studio.evaluate(() => document.activeElement?.ariaLabel);
  const becomes = (read: () => Promise<unknown>, value: unknown) => expect.poll(read, { timeout: 5000 }).toBe(value);

  // A new project that is still being opened may take the focus. Then the way is gone once more.
  await vi.waitFor(async () => {
    // A failed attempt may have left the settings open, so each one starts by closing them.
    await press("Escape");
    await focusOn("Loop");
    // Tab and Shift+Tab lead away from Loop and back, so the focus is there by keyboard when the
    // settings open.
    await press("Tab", "Shift+Tab", "Control+,");
    await focusOn("Recording");
    await press("Enter", "Tab", "Escape");
    await becomes(focused, "Loop");
  });

  // Or at the next control, as the browser has it.
  const isNearKey = () => studio.evaluate(() => document.activeElement?.matches(".comp-key, [type=range]"));
  await vi.waitFor(async () => {
    await focusOn(/^Key/);
    await press("Enter", "Tab", "Tab");
    await becomes(isNearKey, true);
    // Going on by Tab must also have closed the popup, not only moved the focus.
    expect(await studio.getByRole("dialog").count()).toBe(0);
  });

  await vi.waitFor(async () => {
    await focusOn(/^Project sync/);
    await press("Enter");
    // Waits for the popup to be open. A Tab pressed too early would leave from the button without
    // having been in it.
    await becomes(() => studio.getByRole("dialog").count(), 1);
    await press("Tab");
    await becomes(focused, "Select project");
  });

  await focusOn("Collapse sidebar");
  // The button changes its name with each Enter but must keep the focus: first it offers to
  // expand, then to collapse.
  for (const name of ["Expand sidebar", "Collapse sidebar"]) {
    await press("Enter");
    await expect.poll(focused).toBe(name);
  }

  // A search that leaves out projects shows itself, also while its field is hidden.
  const search = studio.getByRole("button", { name: "Search", exact: true });
  await search.click();
  await press("z");
  await search.click();
  expect(await studio.getByRole("searchbox", { name: "Search agents" }).count()).toBe(0);
  // The field is gone, yet the button still counts as pressed because the "z" is still in force.
  expect(await search.getAttribute("aria-pressed")).toBe("true");
}, 600_000);

it("keeps the chosen clip when Delete follows a click beside the song, and says so", async () => {
  const started = await startStudio();
  const { page, studio, data } = started;
  await beginProject(started);
  await makeClip(started);
  await studio.getByRole("button", { name: "File Browser" }).click();
  for (const [beside, text] of [
    [studio.getByRole("region", { name: "Chat" }), "The chat"],
    [studio.getByRole("navigation", { name: "Studio" }).getByText("New Chat"), "The list of chats"],
    [studio.getByTestId("file-browser-panel"), "The file browser"],
    [studio.getByRole("slider", { name: "Master volume" }), "The master volume"],
  ] as const) {
    // The clip stays chosen while something beside the song is clicked. Delete must then leave it
    // alone and name the place that was clicked.
    await beside.click();
    await page.keyboard.press("Delete");
    await studio.getByText(`${text} was clicked last`).waitFor();
  }
  expect(keptClips(data)).toHaveLength(1);
  await studio.getByRole("button", { name: "Select Clip" }).click();
  // Folding the sidebar isn't such a click: Delete still reaches the clip that was chosen just
  // before.
  await studio.getByRole("button", { name: "Collapse sidebar" }).click();
  await page.keyboard.press("Delete");
  await expect.poll(() => keptClips(data), { timeout: 5000 }).toHaveLength(0);
}, 600_000);

it("tells a screen reader where the keys are, which begin anew in the next song", async () => {
  const started = await startStudio();
  const { page, studio } = started;
  await beginProject(started);
  const press = async (...keys: readonly string[]) => {
    for (const key of keys) await page.keyboard.press(key);
  };
  // One of the live regions must hold exactly this text, not merely contain it.
  const hears = (text: string) =>
    expect.poll(() => studio.locator("[aria-live]").allInnerTexts(), { timeout: 5000 }).toContain(text);
  // A new project that is still being opened may take the focus.
  const beginAtStart = () =>
    vi.waitFor(async () => {
      await studio.getByRole("button", { name: "Export", exact: true }).focus();
      await press("Tab", "ArrowUp");
      await hears("Track 1, bar 1, beat 1, no clip chosen");
    });
  await beginAtStart();
  // Two steps to the right lead from bar 1 to bar 3, where Enter makes a clip.
  await press("ArrowRight", "ArrowRight", "Enter");
  await hears("Track 1, bar 3, beat 1, Clip");
  await press("Control+Alt+3", "ArrowRight");
  await hears("C4, bar 1, beat 1");
  await press("Enter");
  await hears("Note C4, bar 1, beat 1");
  // As a screen reader moves it, without a key.
  await studio.getByRole("button", { name: "Track 1", exact: true }).focus();
  // The song has kept its place at bar 3 while the focus was in the notes, so one step leads to
  // bar 4.
  await press("ArrowRight");
  await hears("Track 1, bar 4, beat 1, Clip");

  await press("Control+n");
  await page.keyboard.type("Next");
  await press("Enter");
  await studio.getByRole("button", { name: "Select project" }).getByText("Next").waitFor();
  // The last song was left at bar 4 with a clip. The new one has to begin at bar 1 with none.
  await beginAtStart();
}, 600_000);
