/*
 * Tests the context menu in a real browser page. One harness serves all tests, while each gets a
 * page of its own, so that no menu, focus or selected area carries over. Most tests open the
 * tracks menu through one helper, act by pointer or keys, and then read the focus, the open menus
 * or the choice that the page has noted.
 */
import type { Page } from "playwright-core";
import { afterAll, afterEach, beforeAll, beforeEach, expect, test } from "vitest";
import { openSettingsHarness, type SettingsHarness } from "../../../settings/testing/openSettingsPage.ts";

let harness: SettingsHarness;
let page: Page;
beforeAll(async () => {
  harness = await openSettingsHarness();
});
// The harness is undefined if opening it failed, and the cleanup shouldn't hide that error with
// one of its own.
afterAll(() => harness?.close());
beforeEach(async () => {
  page = await harness.open({ hash: "#menu" });
});
afterEach(() => page.close());

const area = (id: string) => page.locator(`[data-area=${id}]`);
const menu = () => page.getByTestId("workspace-context-menu");
const submenu = () => page.locator("[data-workspace-context-submenu=true]");
const item = (name: string) => page.getByRole("menuitem", { name, exact: true });
const chosen = () => page.getByTestId("chosen").textContent();
/**
 * Swatches have no text, so their empty string falls through to the label.
 */
const focused = () => page.evaluate(() => document.activeElement?.textContent || document.activeElement?.ariaLabel);

async function openTracksMenu(position = { x: 100, y: 100 }) {
  // The left click selects the area, without which the right click would bring only the global
  // section. The wait matters for keys, as the menu takes the focus only once it is placed.
  await area("tracks").click();
  await area("tracks").click({ button: "right", position });
  await page.locator("[data-testid=workspace-context-menu][data-positioned=true]").waitFor();
}

test("an area's own items are there only while the user is in it", async () => {
  await area("tracks").click({ button: "right" });
  expect(await menu().getByRole("group").count()).toBe(1);
  expect(await item("Undo Ctrl+Z").getAttribute("aria-disabled")).toBe("true");
  await page.mouse.click(1400, 800);
  expect(await menu().count()).toBe(0);
  await openTracksMenu();
  expect(await menu().getByRole("group", { name: "Rhodes" }).getByRole("menuitem").count()).toBe(6);
});

test("an open menu keeps its items when something else is chosen meanwhile", async () => {
  await openTracksMenu();
  // The menu looked up the selected area when it was requested, so this change comes too late to
  // take Rename away.
  await page.evaluate("probe.store.getState().setSelectedContextArea('arrangement')");
  await item("Rename").click();
  expect(await chosen()).toBe("rename");
});

test("it works by keyboard alone", async () => {
  const { keyboard } = page;
  await openTracksMenu();
  // After a pointer opened the menu, the panel itself has the focus and the current index is -1.
  // ArrowUp goes from there to the last row, Workspace view.
  await keyboard.press("ArrowUp");
  for (const opening of ["ArrowRight", "Enter"]) {
    // The opening key lands on the first row and ArrowDown on the second. If the panel had kept
    // the focus, ArrowDown would reach only the first.
    for (const key of [opening, "ArrowDown"]) await keyboard.press(key);
    expect(await focused()).toBe("Hide detail panel");
    await keyboard.press("ArrowLeft");
    expect([await focused(), await submenu().count()]).toEqual(["Workspace view", 0]);
  }
  await keyboard.press("Home");
  await keyboard.press("ArrowDown");
  await keyboard.press("Enter");
  expect([await chosen(), await menu().count()]).toEqual(["rename", 0]);
  await openTracksMenu();
  await keyboard.press("Escape");
  expect(await menu().count()).toBe(0);
});

test("what was clicked gets the focus back without a ring, also from a menu that keys have opened", async () => {
  await openTracksMenu();
  await page.keyboard.press("Escape");
  await area("tracks").evaluate((tracks) => tracks.insertAdjacentHTML("beforeend", "<button>Clip</button>"));
  await page.getByRole("button", { name: "Clip" }).click();
  await page.keyboard.press("Shift+F10");
  await page.locator("[data-testid=workspace-context-menu][data-positioned=true]").waitFor();
  await page.keyboard.press("Escape");
  // A browser may match :focus-visible when focus returns after a key press, so a ring counts only
  // where the data-clicked mark is missing.
  const hasRing = () => page.evaluate(() => document.activeElement!.matches(":focus-visible:not([data-clicked])"));
  expect([await focused(), await hasRing()]).toEqual(["Clip", false]);
});

test("submenus follow the pointer, and an item that does nothing leaves the menu open", async () => {
  await openTracksMenu();
  // The item has nothing to run, so the menu stays; the hovers that follow depend on it.
  await item("Does nothing").click();
  await item("More").hover();
  // Its row is disabled, but one may look.
  expect(await submenu().textContent()).toBe("Inner");
  await item("Color").hover();
  await page.getByRole("menuitemradio", { name: "Color 5" }).hover();
  // Longer than the 120 ms closing delay: a timer left running on the way into the submenu would
  // have closed it by now.
  await page.waitForTimeout(200);
  await page.getByRole("menuitemradio", { name: "Color 5" }).click();
  expect([await chosen(), await menu().count()]).toEqual(["color 5", 0]);
  await openTracksMenu();
  await item("Color").click();
  // After a click the panel has the focus, so ArrowRight counts as ArrowDown and goes from index
  // -1 to 0. ArrowLeft on Color 2 goes back to Color 1 instead of closing, since another swatch
  // stands before it.
  for (const [key, reached] of [
    ["ArrowRight", "Color 1"],
    ["ArrowDown", "Color 2"],
    ["ArrowLeft", "Color 1"],
  ] as const) {
    await page.keyboard.press(key);
    expect(await focused()).toBe(reached);
  }
  await item("Rename").hover();
  await expect.poll(() => submenu().count()).toBe(0);
});

test("a submenu stays open when its row moves away from under a pointer that rests", async () => {
  await openTracksMenu();
  await item("Color").hover();
  await submenu().waitFor();
  const before = (await item("Color").boundingBox())!.y;
  await page.evaluate(() => window.dispatchEvent(new Event("more-tracks")));
  // Waits until the row has really moved; otherwise the check below could pass before the menu was
  // rebuilt.
  await expect.poll(async () => (await item("Color").boundingBox())!.y).toBeGreaterThan(before);
  // Longer than a submenu waits for a pointer that has left.
  await page.waitForTimeout(400);
  expect(await submenu().count()).toBe(1);
  // A real move still closes it, so the submenu had not merely stopped following the pointer.
  await item("Rename").hover();
  await expect.poll(() => submenu().count()).toBe(0);
});

test("menus stay inside the window", async () => {
  // Starts away from the editors, so that the last step can show that choosing a panel also leads
  // back to them.
  await page.evaluate("probe.store.getState().setViewMode('falling-notes')");
  await area("workspace").click({ button: "right", position: { x: 600, y: 890 } });
  // They grow as they open.
  const corner = async () => {
    const { x, y, width, height } = (await menu().boundingBox())!;
    return [Math.round(x + width), Math.round(y + height)];
  };
  await expect.poll(corner).toEqual([1430, 890]);
  const { x } = (await menu().boundingBox())!;
  await item("Workspace view").hover();
  await page.locator("[data-workspace-context-submenu=true][data-positioned=true]").waitFor();
  // The panel's box changes while it animates, and only its final size can be compared.
  await submenu().evaluate((panel) => Promise.all(panel.getAnimations().map(({ finished }) => finished)));
  const inner = (await submenu().boundingBox())!;
  // The submenu stands to the left of its row, which lies inside the menu, so it may reach
  // slightly over the menu's edge.
  expect(inner.x + inner.width).toBeLessThanOrEqual(x + 4);
  await item("Show changes panel").click();
  expect(
    await page.evaluate(
      "(({ viewMode, rightPanelOpen, rightPanelTab }) => [viewMode, rightPanelOpen, rightPanelTab])(probe.store.getState())",
    ),
  ).toEqual(["workspace", true, "diffs"]);
});
