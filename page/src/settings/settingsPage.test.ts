// What a person finds, changes and finds again, in the real browser.
import { type ChildProcess, fork } from "node:child_process";
import { once } from "node:events";
import { join } from "node:path";
import type { Page } from "playwright-core";
import { afterAll, beforeAll, expect, test, vi } from "vitest";
import { type MachineStore, openSettingsHarness, type SettingsHarness } from "./testing/openSettingsPage.ts";

/**
 * One built page and one service serve all the tests. They stay apart because each opening gets a
 * new user and a new machine store unless the test passes its own.
 */
let harness: SettingsHarness;
beforeAll(async () => {
  harness = await openSettingsHarness();
});
// The harness is still undefined if opening it failed, and afterAll runs even then.
afterAll(() => harness?.close());

/**
 * The expression is source text that runs in the page, so it sees the page's globals and nothing
 * of this module. Value is a mere cast; the result is not checked against it.
 */
const inPage = <Value>(page: Page, expression: string) => page.evaluate(expression) as Promise<Value>;
const notices = (page: Page) => inPage<string[]>(page, "probe.notices");
const showSettings = (page: Page) => page.getByRole("button", { name: "Settings" }).click();
const choose = (page: Page, section: string) =>
  page.getByRole("navigation").getByText(section, { exact: true }).click();

/** Every switch, list, field and swatch of the sections, by its name. */
async function readControls(page: Page) {
  const values: Record<string, string> = {};
  for (const section of ["General", "Appearance", "Models"]) {
    await choose(page, section);
    await page.getByRole("region", { name: section }).waitFor();
    const controls = page.locator(".settings-column :is([role=switch], select, input, .swatch, [role=radio])");
    for (const control of await controls.all()) {
      const name = (await control.getAttribute("aria-label")) ?? "";
      // Switches and radios answer with aria-checked and swatches with aria-pressed. Whatever has
      // neither is a field or a list, and gives its input value.
      const state = (await control.getAttribute("aria-checked")) ?? (await control.getAttribute("aria-pressed"));
      values[name] = state ?? (await control.inputValue());
    }
  }
  return values;
}

test("every setting that was changed is there after a restart, also when the main process is slow", async () => {
  // This object plays the part of the computer's own storage. It outlives the first page and is
  // handed to the second, as the user id is for what the service keeps.
  const machine: MachineStore = { preferences: { theme: "paper" }, before: async () => {} };
  const userId = crypto.randomUUID();
  const first = await harness.open({ machine, userId });
  await showSettings(first);
  const before = await readControls(first);
  await first.getByRole("button", { name: "Select default chat models" }).click();
  await first.getByLabel("Toggle Claude Opus 5.5").press("Space");
  await first.keyboard.press("Escape");
  await first.getByRole("switch", { name: "Show advanced model options" }).click();
  await choose(first, "General");
  // Each switch is flipped once from wherever it stood, so a switch added to the section later is
  // covered without a change here.
  for (const each of await first.getByRole("region", { name: "General" }).getByRole("switch").all()) await each.click();
  await choose(first, "Appearance");
  await first.getByRole("radio", { name: "High Contrast Dark theme" }).click();
  for (const each of await first.getByRole("region", { name: "Appearance" }).getByRole("switch").all())
    await each.click();
  // Filling commits nothing by itself. The size is taken when the focus moves on to a later
  // control.
  await first.getByLabel("Text size in pixels").fill("15.6");
  await first.getByRole("combobox", { name: "Font" }).selectOption("System");
  // Custom must be chosen before a swatch is clicked, since the color rows are drawn in that mode
  // alone.
  await first.getByRole("combobox", { name: "Effect colors" }).selectOption("Custom");
  await first.getByRole("button", { name: "Delay color 3" }).click();
  const changed = await readControls(first);
  // Compares by the names seen before the changes. Picking a theme alters two radios, the one left
  // and the one taken, so the three themes named below are rightly the same as before. Any other
  // name in the list is a setting that this test forgot to change, or that did not react.
  const untouched = Object.keys(before).filter((name) => changed[name] === before[name]);
  expect(untouched).toEqual(["System theme (follows OS)", "Studio theme", "High Contrast Light theme"]);
  // The service must have the models before the page closes, or the restart could be blamed for a
  // write that never arrived.
  await vi.waitFor(async () =>
    expect(await harness.readAccount(userId)).toMatchObject({ default_models: { length: 7 } }),
  );
  await first.close();

  const late = Promise.withResolvers<void>();
  // The copy is made after the first page closed, so it carries the preferences that page wrote.
  // Its calls all wait for the promise, which lets the settings page open before the machine has
  // answered anything.
  const second = await harness.open({ machine: { ...machine, before: () => late.promise }, userId });
  await showSettings(second);
  late.resolve();
  await second.locator("[data-agent-theme-id=high-contrast-dark]").first().waitFor();
  // The bridge reports "stable" at every opening and keeps no channel, so this switch cannot
  // survive here and is left out.
  const { "Nightly builds": _, ...kept } = changed;
  // Retried as a whole, because the values from the service and from the machine arrive at their
  // own times.
  await vi.waitFor(async () => expect(await readControls(second)).toMatchObject(kept));
  await second.getByRole("button", { name: "Select default chat models" }).getByText("7 selected").waitFor();
  await second.close();
});

test("a view draws itself again for the setting that it shows, and for no other", async () => {
  const page = await harness.open();
  await showSettings(page);
  await choose(page, "Appearance");
  const redraws = () => inPage<number>(page, "probe.redraws()");
  const before = await redraws();
  // Neither of these two settings is shown by the view that is counted, so the number of redraws
  // has to stand still.
  await page.getByRole("switch", { name: "Show effect spectrum backgrounds" }).click();
  await page.getByRole("combobox", { name: "Effect colors" }).selectOption("Rainbow");
  expect(await redraws()).toBe(before);
  await page.getByRole("switch", { name: "Show hover tooltips" }).click();
  // Exactly one more: a second redraw for the same change would fail as well.
  await expect.poll(redraws).toBe(before + 1);
  await page.close();
});

test("the search keeps sections by title and keyword, in its own order, and loses nothing", async () => {
  const page = await harness.open();
  await showSettings(page);
  const search = page.getByRole("searchbox", { name: "Search settings" });
  // Gives two texts, the sections listed and the one marked as current, so a single comparison
  // covers both the filter and the selection.
  const found = async (query: string) => {
    await search.fill(query);
    const rows = await page.getByRole("navigation").getByRole("button").allTextContents();
    const active = await page.locator("[aria-current=page]").allTextContents();
    return [rows.join(" "), active.join(" ")];
  };
  expect(await found("chat")).toEqual(["Appearance Models", "Appearance"]);
  // Outer spaces and letter case do not matter to the search.
  expect(await found("  Piano ROLL ")).toEqual(["Editor Layout", "Editor"]);
  expect(await found("api key")).toEqual(["Models", "Models"]);
  // The words must stand in the order of the keyword: "api key" finds Models, the reverse finds
  // nothing.
  expect(await found("key api")).toEqual(["", ""]);
  await page.getByRole("status").getByRole("button", { name: "Clear search" }).click();
  // The last match, Models, is still current after a search without results, and all eight
  // sections are back in their usual order.
  expect(await found("")).toEqual(["General Audio Recording Editor Layout Profile Appearance Models", "Models"]);

  // Opens a section through the store, with no click in the sidebar.
  await inPage(page, `probe.store.getState().openSettingsPage("audio")`);
  await page.getByRole("region", { name: "Audio" }).waitFor();
  await page.close();
});

test("the sections stay one below the other in the sidebar of a window that is zoomed in", async () => {
  const page = await harness.open({ machine: { preferences: {}, before: async () => {} } });
  await showSettings(page);
  await page.setViewportSize({ width: 667, height: 467 });
  const rows = page.getByRole("navigation").getByRole("button");
  const lefts = await rows.evaluateAll((buttons) => buttons.map((button) => button.getBoundingClientRect().left));
  // Guards the next check, since a single row would trivially share one left edge with itself.
  expect(lefts.length).toBeGreaterThan(5);
  // One distinct left edge for all rows means one column; rows that wrapped side by side would
  // give more.
  expect(new Set(lefts).size).toBe(1);
});

test("a text size counts when the field is left, and Escape takes it back before it closes the page", async () => {
  const page = await harness.open();
  await showSettings(page);
  await choose(page, "Appearance");
  const size = page.getByLabel("Text size in pixels");
  // The cases build on each other. 25 is held to 20, and 9.6 becomes 10, which is then stored; the
  // empty text and "1/4" are no sizes, so both fall back to that 10.
  for (const [typed, shown] of [
    ["25", "20"],
    ["9.6", "10"],
    ["", "10"],
    // The browser's own field takes it for 14.
    ["1/4", "10"],
  ] as const) {
    // The field is emptied first and then typed into key by key, so that the characters pass
    // through the same key handling as a person's.
    await size.fill("");
    await size.pressSequentially(typed);
    await size.press("Enter");
    expect(await size.inputValue()).toBe(shown);
  }
  // 17 is a draft that was never committed. The first Escape restores the stored 10 with the page
  // still open, and the second closes the page, which brings the Settings button back.
  await size.fill("17");
  await size.press("Escape");
  expect(await size.inputValue()).toBe("10");
  await size.press("Escape");
  await page.getByRole("button", { name: "Settings" }).waitFor();
  await page.close();
});

test("a key is kept by the service, opens the presets, and takes its switch along when it goes", async () => {
  const page = await harness.open();
  const { keyboard } = page;
  await showSettings(page);
  await choose(page, "Models");
  await page.getByRole("button", { name: "Manage" }).click();
  // The spaces around the key are part of the test: the ending shown afterwards must be that of
  // the key without them.
  await page.getByLabel("Anthropic API key").fill("  sk-a-long-secret-k7Qd ");
  await page.getByRole("button", { name: "Save" }).nth(1).click();
  await page.getByText("Connected ••••k7Qd").waitFor();
  const byok = page.getByRole("switch", { name: "Anthropic BYOK" });
  // This service has no model of its own.
  await expect.poll(() => byok.getAttribute("aria-checked")).toBe("true");

  await page.getByRole("button", { name: "Back" }).click();
  // Makes the request for the keys fail on the next visit. The page has to say so, and after the
  // route is lifted a refresh has to bring the stored key back without typing it again.
  await page.route("**/provider-keys", (route) => route.abort());
  await showSettings(page);
  await choose(page, "Models");
  await page.getByRole("alert").waitFor();
  await page.unroute("**/provider-keys");
  await page.getByRole("button", { name: "Refresh account data" }).click();
  await page.getByRole("button", { name: "Manage" }).click();
  await page.getByText("Connected ••••k7Qd").waitFor();

  const picker = page.getByRole("button", { name: "Quick model" });
  // From here the picker is worked by keyboard. Escape must drop the choice and return the focus
  // to the button, because the next Enter relies on it to open the list again.
  await picker.focus();
  await keyboard.press("Enter");
  await keyboard.press("Home");
  await keyboard.press("Escape");
  expect(await picker.evaluate((element) => element === document.activeElement)).toBe(true);
  await keyboard.press("Enter");
  // Home goes to the first model, and this time Enter takes it.
  await keyboard.press("Home");
  await keyboard.press("Enter");
  expect(await picker.textContent()).toBe("Claude Opus 5.5");
  await page.getByRole("combobox", { name: "Quick effort" }).selectOption("Low");
  await page.getByRole("button", { name: "Reset Quick to default" }).click();
  expect(await picker.textContent()).toBe("Claude Haiku 5.5");

  await page.getByRole("button", { name: "Remove" }).nth(1).click();
  // Removing the key must also switch off its use, which the user did not do by hand.
  await expect.poll(() => byok.getAttribute("aria-checked")).toBe("false");
  await expect.poll(() => notices(page)).toEqual(["info: Anthropic key saved.", "info: Anthropic key removed."]);

  // The second key is sent with Enter instead of the Save button, so both ways are covered.
  await page.getByLabel("Anthropic API key").fill("sk-a-long-secret-9xYz");
  await keyboard.press("Enter");
  await page.getByText("Connected ••••9xYz").waitFor();
  await page.close();
});

test("an update that is ready is installed at a press, unless a recording or a file is still being saved", async () => {
  const page = await harness.open();
  const button = page.getByTestId("restart-to-update");
  await page.getByRole("button", { name: "Settings" }).waitFor();
  // Before any update event has come, the button must not be seen.
  expect(await button.isVisible()).toBe(false);
  // Kept as source text, because it is spliced into an expression that runs in the page.
  const event = `{ status: "READY", info: { version: "2.1.0" } }`;
  await inPage(page, `void updateListeners.forEach((listen) => listen(${event}))`);
  // Answers false for the preparation, which the page has to treat as a recording still being
  // saved: it warns and does not restart.
  await inPage(page, "void probe.prepareForRestart.bind(async () => false)");
  await page.getByRole("button", { name: "Restart to update to 2.1.0" }).click();
  await expect
    .poll(() => notices(page))
    .toEqual(["warn: The recording is still saving. Restart again when it has finished."]);
  await inPage(page, "void probe.prepareForRestart.bind(async () => true)");
  // Without void the expression would yield the release function, and Playwright calls a function
  // that an evaluated string results in. The hold would then be gone before the press.
  await inPage(page, `void (globalThis.release = probe.holdWindow("file"))`);
  await button.click();
  // The earlier warning is still in the list, so the last entry alone is compared.
  await expect
    .poll(async () => (await notices(page)).at(-1))
    .toMatch(/^warn: An import, an export or a copy .* is still/);
  await inPage(page, "release()");
  // With both obstacles gone the same press goes through. The bridge's restart does nothing, so
  // the page stays and its button can be read.
  await button.click();
  await expect.poll(() => button.textContent()).toBe("Restarting…");
  await page.close();
});

test("the real studio keeps the settings in its own files", async () => {
  const studioProgram = join(
    import.meta.dirname,
    "..",
    "..",
    "..",
    "src",
    "main",
    "shell",
    "testing",
    "drivenStudio.ts",
  );
  const serviceProgram = join(import.meta.dirname, "..", "..", "..", "service", "src", "main.ts");
  // The child gets the environment without the display and session bus variables, so it cannot
  // attach to the desktop of whoever runs the test.
  const { DISPLAY: _, WAYLAND_DISPLAY: __, DBUS_SESSION_BUS_ADDRESS: ___, ...environment } = process.env;
  const env = { ...environment, RAVO_LOCAL_SERVICE: serviceProgram };
  let count = 0;

  // Sends an expression to the studio and waits for its answer. The channel is shared, so the
  // number pairs the two, and an answer to another question is passed over. An error from the
  // other side is thrown here, which lets a caller wrapped in waitFor try again.
  async function run(studio: ChildProcess, expression: string): Promise<unknown> {
    count += 1;
    const id = count;
    studio.send({ id, expression });
    for (;;) {
      const [answer] = await once(studio, "message");
      if (answer.id !== id) continue;
      if (answer.error) throw new Error(answer.error);
      return answer.value;
    }
  }

  async function start(): Promise<(expression: string) => Promise<unknown>> {
    // The folder is the same at every start. That is what lets the second studio find what the
    // first one wrote.
    const dataFolder = join(harness.built, "data");
    studio = fork(studioProgram, ["headless browser", dataFolder, harness.built], { env, execArgv: [], silent: true });
    const ask = (expression: string) => run(studio!, expression);
    // Until the button exists, the click on null throws, and waitFor repeats it.
    await vi.waitFor(() => ask(`document.querySelector(".studio button").click()`));
    // Before the account is loaded, the switches could still show defaults in place of stored
    // values.
    await vi.waitFor(async () => expect(await ask("probe.isAccountLoaded()")).toBe(true));
    return ask;
  }

  // Waits for the process to exit, so that two studios do not use the data folder at once.
  // Clearing the variable makes a further call harmless.
  async function stop() {
    studio?.kill("SIGTERM");
    if (studio) await once(studio, "exit");
    studio = null;
  }

  let studio: ChildProcess | null = null;
  // Source text again, for an expression that finds the two switches by their accessible names.
  // The pieces below append what to do with them.
  const states = `["Let agent download instruments", "Show welcome header"]
    .map((name) => document.querySelector('[aria-label="' + name + '"]'))`;
  try {
    const first = await start();
    expect(await first(`${states}.map((each) => each.ariaChecked)`)).toEqual(["false", "true"]);
    // Counts the page's requests for the user's settings so far. Growth of this number after the
    // clicks shows that an exchange with the service took place.
    const exchanges = `performance.getEntriesByType("resource").filter(({ name }) => name.endsWith("/user-settings")).length`;
    const before = await first(exchanges);
    await first(`${states}.forEach((each) => each.click())`);
    // One is kept by the service, the other by this machine. Nobody is so quick as to quit before.
    await vi.waitFor(async () => expect(await first(exchanges)).toBeGreaterThan(Number(before)));
    await vi.waitFor(async () =>
      expect(await first("corvaneDesktop.userPreferences.get()")).toMatchObject({
        show_welcome_header_on_start: false,
      }),
    );
    await stop();
    const second = await start();
    // Both are the reverse of what the first start showed, so each store kept its half.
    expect(await second(`${states}.map((each) => each.ariaChecked)`)).toEqual(["true", "false"]);
  } finally {
    // Runs after a failed expectation too, so no studio process is left behind.
    await stop();
  }
});
