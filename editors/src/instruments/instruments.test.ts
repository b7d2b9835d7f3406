/*
 * Drives the instrument browser, the save dialog and the Device region in a real page, and
 * compares what they show with what the open project holds. Clicks and keys go through Playwright,
 * while a `probe` in the page reads the track, makes edits and undoes them. One page serves all
 * tests, so saved presets, notices and auditions pile up from test to test, and only the track's
 * preset is put back before each. Some tests replace functions of the page's `userPresets` to
 * delay or fail a call; they put them back, or leave a wrapper that lets calls through once
 * `arrive()` has run.
 */
import { testId, testProject, testTrack } from "@corvane/page/project/core/testing";
import type { EngineProjectSnapshot, TrackRecord } from "@corvane/project-ops";
import type { Page } from "playwright-core";
import { afterAll, beforeAll, beforeEach, expect, it } from "vitest";
import type * as room from "./index.ts";
import { type InstrumentsPage, openInstrumentsPage } from "./testing/openInstrumentsPage.ts";

/**
 * Lives in the page, not in the test's process. Functions given to `page.evaluate` can use it, but
 * they can't see the test's own variables, which have to be passed as the argument.
 */
interface Probe {
  readonly room: typeof room;
  readonly notices: string[];
  readonly auditions: [string, object][];
  readonly patch: object;
  undo(): Promise<unknown>;
  isWindowHeld(): boolean;
  track(): TrackRecord;
  desktopPage(): string;
  open(snapshot: EngineProjectSnapshot): Promise<void>;
}
declare const probe: Probe;

let studio: InstrumentsPage;
let page: Page;
const BASS = "ravo.synth.factory.bass.01";
beforeAll(async () => {
  studio = await openInstrumentsPage();
  page = studio.page;
  const track = testTrack(1, { presetId: BASS, instrumentId: BASS, deviceKind: "synth" });
  await page.evaluate((snapshot) => probe.open(snapshot), testProject(testId(9), [track], []));
});
afterAll(() => studio.close());
beforeEach(async () => {
  // The edit is made in the project first and drawn afterwards. Without the wait below, a test
  // could begin while the trigger still shows the sound of the test before.
  await page.evaluate((presetId) => probe.room.persistDeviceEdit(probe.track().id, { presetId }), BASS);
  await expect.poll(() => trigger().innerText()).toBe("Sub Bass");
});

/**
 * This reads the project and `trigger` gives what is shown. The two may differ while a preset is
 * on its way, so many tests check both.
 */
const trackPreset = () => page.evaluate(() => probe.track().presetId);
const trigger = () => page.getByRole("region", { name: "Track" }).getByRole("button").first();
const browser = () => page.getByRole("dialog", { name: "Instrument browser" });
const option = (name: string) => browser().getByRole("option", { name, exact: true });
const pressed = (name: string) => page.getByRole("button", { name, exact: true }).click();
/**
 * Saves through the module and not through the dialog. A refused save gives "" instead of
 * throwing, so the test would fail only later, where it looks for the preset.
 */
const savePreset = (name: string) =>
  page.evaluate(async (given) => {
    const result = await probe.room.saveUserPreset({ name: given, patch: probe.patch });
    return (result.ok && result.value?.id) || "";
  }, name);
/**
 * The browser has to be closed before this, since it is the click on the trigger that opens it.
 */
const openUserList = async () => {
  await trigger().click();
  await pressed("User");
};

it("asks before it downloads, and names no sound that the track doesn't have", async () => {
  const choose = async (name: string) => {
    await trigger().click();
    await browser().getByRole("tab", { name: "Sampler" }).click();
    await option(name).click();
  };
  await choose("Felt Piano");
  await page.getByText("Felt Piano isn't downloaded yet. Download and use it on this track?").waitFor();
  await pressed("Cancel");
  // The question alone must change nothing: after Cancel, both the shown name and the project's
  // preset are still the bass.
  await expect.poll(() => trigger().innerText()).toBe("Sub Bass");
  expect(await trackPreset()).toBe(BASS);

  await choose("Felt Piano");
  // Once this is ticked, the Harpsichord below is expected to reach the track with no question in
  // between.
  await page.getByRole("checkbox").click();
  await pressed("Download");
  await expect.poll(trackPreset).toBe("FeltPiano:default");
  await choose("Harpsichord");
  await expect.poll(trackPreset).toBe("Harpsichord:default");
  await expect.poll(() => trigger().innerText()).toBe("Harpsichord");
  await trigger().click();
  // The project's only track has moved on to the Harpsichord, so the removal is expected to go
  // through without being confirmed.
  await pressed("Remove download for Felt Piano");
  await browser().getByRole("button", { name: "Download Felt Piano" }).waitFor();
  await page.keyboard.press("Escape");
  // Undo gives the track back an instrument whose download is gone by now. Its name must be shown
  // all the same.
  await page.evaluate(() => probe.undo());
  await expect.poll(() => trigger().innerText()).toBe("Felt Piano");
});

it("leads to the tab that has what is searched for", async () => {
  await trigger().click();
  // Nothing is clicked before typing: the search field has to have the focus as soon as the
  // browser opens.
  await page.keyboard.type("piano");
  await browser()
    .getByRole("button", { name: /^Show \d+ in Sampler$/ })
    .click();
  await option("Felt Piano").waitFor();
  // Selects the old search text, so that the next words replace "piano" instead of being added to
  // it. The focus must be in the search field again after the button's click.
  await page.keyboard.press("Control+A");
  await page.keyboard.type("no such sound");
  await browser().getByText("No presets match that search.").waitFor();
  // Without `exact`, the name matches as a part, so this counts the "Show … in …" buttons of
  // whichever tab.
  expect(await browser().getByRole("button", { name: "Show" }).count()).toBe(0);
  await browser().getByRole("tab", { name: "Synth" }).click();
  await page.keyboard.press("Escape");
});

/** A preset that is chosen comes into the project only with `arrive()`. */
async function holdPresets() {
  await page.evaluate(() => {
    const presets = globalThis.corvaneDesktop?.userPresets as unknown as Record<
      string,
      (...args: unknown[]) => unknown
    >;
    // Keeps the function that was there, which may itself be a wrapper from an earlier test. That
    // one's promise is resolved by then, so it no longer holds anything up.
    const ask = presets.materializeForProject;
    const { promise, resolve } = Promise.withResolvers<void>();
    presets.materializeForProject = async (...args) => {
      // Calls share one promise: those made before `arrive()` wait for it, and later ones pass
      // straight through. That is why the wrapper can stay in place.
      await promise;
      const answer = await ask(...args);
      // Set just before the answer is handed on, so whoever waits for this flag still has to give
      // the page time to act on the answer.
      Object.assign(globalThis, { hasArrived: true });
      return answer;
    };
    Object.assign(globalThis, { arrive: resolve });
  });
}

it("gives the track what was chosen last, although an earlier choice arrives later", async () => {
  await savePreset("Late");
  await holdPresets();
  await openUserList();
  await option("Late").click();
  await expect.poll(() => trigger().innerText()).toBe("Late");
  // The track doesn't have yet what is shown.
  expect(await page.evaluate(() => probe.isWindowHeld())).toBe(true);
  await trigger().click();
  // The exact name matters: "Lead" is also a part of "Detuned Lead".
  await pressed("Lead");
  await option("Detuned Lead").click();
  // A factory preset doesn't wait for the held call, so it is on the track while "Late" is still
  // coming.
  await expect.poll(trackPreset).toBe("ravo.synth.factory.lead.01");
  await page.evaluate("arrive()");
  await page.waitForFunction("globalThis.hasArrived");
  // An answer that is rightly ignored leaves no sign to wait for. The pause gives a wrong change
  // the time to show itself.
  await page.waitForTimeout(100);
  expect([await trigger().innerText(), await trackPreset()]).toEqual(["Detuned Lead", "ravo.synth.factory.lead.01"]);
});

it("takes back a preset that is still on its way when that is undone, and not the sound before it", async () => {
  const lead = "ravo.synth.factory.lead.01";
  await savePreset("Slow");
  // Makes the sound before the choice a different one from the bass. If undo took back this edit
  // instead of the pending choice, the track would have the bass and the check below would fail.
  await page.evaluate((presetId) => probe.room.persistDeviceEdit(probe.track().id, { presetId }), lead);
  await openUserList();
  // Click and undo run in one call inside the page, so no round trip between them gives the preset
  // time to arrive.
  await option("Slow").evaluate((row: HTMLElement) => {
    row.click();
    return probe.undo();
  });
  expect(await trackPreset()).toBe(lead);
  await expect.poll(() => trigger().innerText()).toBe("Detuned Lead");
});

it("says why a preset can't be had, and shows the track's own again", async () => {
  const id = await savePreset("Gone");
  await openUserList();
  await option("Gone").waitFor();
  // Deletes behind the back of the open list, by calling the page's `userPresets` directly, so the
  // row is still there to be clicked.
  await page.evaluate((gone) => globalThis.corvaneDesktop?.userPresets.delete(gone), id);
  await option("Gone").click();
  // Compares the whole list of notices, so a notice left by an earlier test would make this fail
  // too.
  await expect.poll(() => page.evaluate(() => probe.notices)).toEqual([`Unknown user preset: ${id}`]);
  await expect.poll(() => trigger().innerText()).toBe("Sub Bass");
  expect(await trackPreset()).toBe(BASS);
  await openUserList();
  await expect.poll(() => option("Gone").count()).toBe(0);
  await page.keyboard.press("Escape");
});

it("doesn't call a library empty that can't be read", async () => {
  const message = "User preset request failed.";
  await page.evaluate((given) => {
    const presets = globalThis.corvaneDesktop?.userPresets as unknown as Record<string, () => unknown>;
    const { list } = presets;
    // The call answers with a refusal instead of throwing. The browser has to show its message and
    // must not take the lack of presets for an empty library.
    presets.list = async () => ({ ok: false, code: "UNSUPPORTED_SCHEMA", message: given });
    Object.assign(globalThis, { repair: () => Object.assign(presets, { list }) });
  }, message);
  await openUserList();
  await browser().getByRole("alert").getByText(message).waitFor();
  // One look is enough, since the alert has been waited for and the list has been answered by
  // then.
  expect(await browser().getByText("No user presets yet.").count()).toBe(0);
  await page.evaluate("repair()");
  await page.keyboard.press("Escape");
});

it("says when a preset's call fails on its way, in the browser and in the save dialog", async () => {
  await savePreset("Lost Tines");
  await page.evaluate(() => {
    const presets = globalThis.corvaneDesktop?.userPresets as unknown as Record<string, () => unknown>;
    const { save, duplicate, materializeForProject } = presets;
    const fail = (what: string) => async () => {
      throw new Error(`${what} never arrived`);
    };
    // At first only saving and duplicating fail. `repairSaving` mends these two and breaks
    // `materializeForProject` in the same step, so that the next save succeeds but its preset
    // can't come into the project.
    Object.assign(presets, { save: fail("The sound"), duplicate: fail("The copy") });
    Object.assign(globalThis, {
      repairSaving: () => Object.assign(presets, { save, duplicate, materializeForProject: fail("The preset") }),
      repair: () => Object.assign(presets, { materializeForProject }),
    });
  });
  await openUserList();
  await option("Lost Tines").hover();
  await pressed("More actions for Lost Tines");
  await page.getByRole("menuitem", { name: "Duplicate" }).click();
  await browser().getByRole("alert").getByText("The copy never arrived").waitFor();
  await page.keyboard.press("Escape");

  const device = page.getByRole("region", { name: "Device" });
  await device.getByRole("button", { name: "Save user preset" }).click();
  const dialog = page.getByRole("dialog", { name: "Save preset" });
  await page.keyboard.press("Enter");
  await dialog.getByRole("alert").getByText("The sound never arrived").waitFor();
  await page.evaluate("repairSaving()");
  // The dialog has stayed open after the failure, so a second Enter tries the same save again.
  await page.keyboard.press("Enter");
  await dialog.waitFor({ state: "detached" });
  // The dialog is closed by now because the save itself went well, so this later failure has to be
  // told in the Device region.
  await device.getByRole("alert").getByText("The preset never arrived").waitFor();
  expect(await trackPreset()).toBe(BASS);
  await page.evaluate("repair()");
});

it("takes one question back with each Escape", async () => {
  await savePreset("Felt Tines");
  await openUserList();
  const openMenu = async () => {
    await option("Felt Tines").hover();
    await pressed("More actions for Felt Tines");
  };
  const menuItem = async (name: string) => {
    await openMenu();
    await page.getByRole("menuitem", { name }).click();
  };
  await openMenu();
  await page.keyboard.press("Escape");
  // Only the menu may go with this Escape. The next step uses a row of the browser without opening
  // it again.
  await page.getByRole("menu").waitFor({ state: "detached" });
  await menuItem("Rename");
  // A name of nothing but spaces counts as no name, so Save stays disabled.
  await page.getByRole("textbox", { name: "Rename Felt Tines" }).fill("  ");
  expect(await browser().getByRole("button", { name: "Save", exact: true }).isDisabled()).toBe(true);
  await page.keyboard.press("Escape");
  await menuItem("Delete");
  await page.keyboard.press("Escape");
  await menuItem("Rename");
  await page.getByRole("textbox", { name: "Rename Felt Tines" }).fill(" Soft Tines ");
  await page.keyboard.press("Enter");
  await option("Soft Tines").waitFor();
  // No menu, renaming or question is open any more, so this Escape closes the browser itself and
  // the focus goes back to the trigger.
  await page.keyboard.press("Escape");
  await browser().waitFor({ state: "detached" });
  expect(await trigger().evaluate((button) => button === document.activeElement)).toBe(true);
});

it("is played by keyboard: search, move, listen, choose", async () => {
  await trigger().press("ArrowDown");
  await page.getByRole("textbox", { name: "Search sounds" }).fill("pad");
  await page.keyboard.press("ArrowDown");
  // The first hit's name is read from the focused row, so the test doesn't depend on which pad
  // comes first.
  const name = await page.evaluate(() => document.activeElement?.textContent);
  const auditionCount = () => page.evaluate(() => probe.auditions.length);
  // Earlier auditions stay in the list, so the test looks for one more than before and not for a
  // fixed number.
  const before = await auditionCount();
  await page.getByRole("button", { name: `Audition ${name}` }).press("Enter");
  await expect.poll(auditionCount).toBe(before + 1);
  const [preset, note] = (await page.evaluate(() => probe.auditions)).at(-1)!;
  expect(note).toMatchObject({ pitch: expect.any(Number), durationMs: expect.any(Number) });
  expect(await trackPreset()).toBe(BASS);
  await option(name!).press("Enter");
  // Listening left the track alone; choosing gives it the same preset id that was auditioned.
  await expect.poll(trackPreset).toBe(preset);
  await trigger().click();
  const drums = page.getByRole("tab", { name: "Drums" });
  await drums.click();
  await page.keyboard.press("ArrowDown");
  expect(await drums.getAttribute("aria-selected")).toBe("true");
  await browser().getByRole("tab", { name: "Synth" }).click();
  await browser().getByRole("navigation").getByRole("button").last().click();
  await page.keyboard.press("ArrowDown");
  expect(await page.evaluate(() => document.activeElement?.role)).toBe("option");
  const manage = page.getByRole("button", { name: "Manage instruments…" });
  // Tab from this button leaves the browser, which has to close. Shift+Tab then leads back to the
  // trigger.
  await manage.press("Tab");
  expect(await browser().count()).toBe(0);
  await page.keyboard.press("Shift+Tab");
  expect(await trigger().evaluate((element) => element === document.activeElement)).toBe(true);
  await trigger().press("Enter");
  await pressed("Manage instruments…");
  expect(await page.evaluate(() => probe.desktopPage())).toBe("instruments");
});

it("chooses the preset that has the focus, and not its new copy", async () => {
  const id = await savePreset("Glass Tines");
  await trigger().press("ArrowDown");
  await page.getByRole("textbox", { name: "Search sounds" }).fill("Glass Tines");
  await option("Glass Tines").focus();
  await page.getByRole("button", { name: "More actions for Glass Tines" }).press("Enter");
  await page.getByRole("menuitem", { name: "Duplicate" }).press("Enter");
  await option("Glass Tines copy").waitFor();
  // The menu gives the focus back to its button, if the copy doesn't come first.
  await option("Glass Tines").focus();
  await page.keyboard.press("Enter");
  await browser().waitFor({ state: "detached" });
  // Waits for any change first and compares afterwards, so that a wrongly chosen copy shows up as
  // a wrong id and not as a timeout.
  await expect.poll(trackPreset).not.toBe(BASS);
  expect(await trackPreset()).toBe(id);
});

it("keeps what is turned at a sound while it is being saved", async () => {
  await page.evaluate(() => {
    const presets = globalThis.corvaneDesktop?.userPresets as unknown as Record<string, (id: string) => unknown>;
    const { materializeForProject: ask } = presets;
    const { promise, resolve } = Promise.withResolvers<void>();
    presets.materializeForProject = (...args) => {
      // Puts the original back at the first call, so only the call made by this save is held.
      // `isSaved` tells the test that this point has been reached.
      Object.assign(presets, { materializeForProject: ask });
      Object.assign(globalThis, { isSaved: true, arrive: resolve });
      return promise.then(() => ask(...args));
    };
  });
  const device = page.getByRole("region", { name: "Device" });
  const save = device.getByRole("button", { name: "Save user preset" });
  await save.click();
  await page.getByRole("textbox", { name: "Name" }).fill("Turned Bass");
  await page.keyboard.press("Enter");
  await page.waitForFunction("globalThis.isSaved");
  // The level is turned while the saved preset is still on its way. When it arrives it must name
  // the track's sound without undoing the 0.3, which then counts as an unsaved change.
  await page.evaluate(() =>
    probe.room.persistDeviceEdit(probe.track().id, { instrumentSource: { synthPatch: { masterLevel: 0.3 } } }),
  );
  await page.evaluate("arrive()");
  await expect.poll(() => device.getByRole("button").first().innerText()).toBe("Turned Bass");
  expect(await page.evaluate(() => probe.track().instrumentSource?.synthPatch?.masterLevel)).toBe(0.3);
  await expect.poll(() => save.getAttribute("title")).toBe("Overwrite “Turned Bass”");
});

it("saves a sound as the user's own, saves its changes, and resets it", async () => {
  const device = page.getByRole("region", { name: "Device" });
  const save = device.getByRole("button", { name: "Save user preset" });
  await save.click();
  await page.getByRole("textbox", { name: "Name" }).fill("My Bass");
  await page.keyboard.press("Enter");
  await expect.poll(() => device.getByRole("button").first().innerText()).toBe("My Bass");
  await expect.poll(() => save.getAttribute("title")).toBe("No changes to save");

  const turnDown = () =>
    page.evaluate(() =>
      probe.room.persistDeviceEdit(probe.track().id, { instrumentSource: { synthPatch: { masterLevel: 0.3 } } }),
    );
  await turnDown();
  await expect.poll(() => save.getAttribute("title")).toBe("Overwrite “My Bass”");
  // The track's preset is the user's own by now, so this click overwrites it without asking for a
  // name.
  await save.click();
  await expect.poll(() => save.getAttribute("title")).toBe("No changes to save");

  // Deletes the preset while the track still refers to it. The sound stays, but it has no name
  // left to show and can only be saved as a new one.
  await page.evaluate(() => probe.room.deleteUserPreset(probe.track().presetId!));
  await expect.poll(() => save.getAttribute("title")).toBe("Save as a new user preset");
  expect(await device.getByRole("button").first().innerText()).toBe("User preset");
  await device.getByRole("button", { name: "Reset Synth preset" }).click();
  await page.getByText("This will load the Init preset. Your current sound will be discarded.").waitFor();
  await pressed("Reset");
  // "Sine Wave" is the id of the option that is labelled "Init".
  await expect.poll(trackPreset).toBe("Sine Wave");
  expect(await device.getByRole("button").first().innerText()).toBe("Init");
});

it("leaves the focus on the button that has saved a sound, and not on the reset that Tab came by", async () => {
  const device = page.getByRole("region", { name: "Device" });
  await device.getByRole("button", { name: "Reset Synth preset" }).focus();
  // Shift+Tab goes from the reset button back to the save button, and Enter opens the dialog from
  // there.
  for (const keys of ["Shift+Tab", "Enter"]) await page.keyboard.press(keys);
  await page.getByRole("textbox", { name: "Name" }).fill("Kept Bass");
  await page.keyboard.press("Enter");
  const save = device.getByRole("button", { name: "Save user preset" });
  await expect.poll(() => save.getAttribute("title")).toBe("No changes to save");
  expect(await page.evaluate("document.activeElement.ariaLabel")).toBe("Save user preset");
});

it("says that a track hasn't got a preset whose project was left before it had come", async () => {
  await savePreset("Left");
  await holdPresets();
  await openUserList();
  await option("Left").click();
  await expect.poll(() => trigger().innerText()).toBe("Left");
  // Opens another project while the preset is held, so that `arrive()` lets it come when its track
  // is no longer there.
  await page.evaluate((snapshot) => probe.open(snapshot), testProject(testId(10), [testTrack(2)], []));
  await page.evaluate("arrive()");
  await expect
    .poll(() => page.evaluate(() => probe.notices.at(-1)))
    .toBe("“Left” wasn't given to its track: the project was left before that was done.");
});
