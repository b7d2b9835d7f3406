// What a person sees and does, in the real browser.
import type { Page } from "playwright-core";
import { afterAll, afterEach, beforeAll, beforeEach, expect, test } from "vitest";
import { stopClock } from "../testing/index.ts";
import { type Gallery, openGallery } from "../testing/openGallery.ts";

/**
 * One gallery serves all the tests, but each test gets its own page, so focus, choices and
 * emulated media don't reach the next one.
 */
let gallery: Gallery;
let page: Page;
beforeAll(async () => {
  gallery = await openGallery();
});
// If opening failed, `gallery` is still undefined, and closing must not add a second error to the
// first.
afterAll(() => gallery?.close());
beforeEach(async () => {
  page = await gallery.open("studio");
});
afterEach(() => page.close());

/**
 * Without `exact` a name would also match as part of a longer one, and an action on several
 * matches fails.
 */
const button = (name: string) => page.getByRole("button", { name, exact: true });
/**
 * Reads once and doesn't wait for a new value, so the page must have shown the choice by then.
 */
const chosen = () => page.getByTestId("chosen").textContent();
/** Who has the focus: its role and its name. */
const focused = () =>
  page.evaluate(() => {
    // `role` reflects only the attribute. A native button without one falls back to its tag name,
    // which gives "button Play".
    const { activeElement: element } = document;
    return `${element?.role ?? element?.localName} ${element?.ariaLabel ?? element?.textContent}`;
  });

test("a gesture ends once, gives clicks to what lies inside, and is cancelled by Escape", async () => {
  const note = page.getByTestId("note");
  await note.scrollIntoViewIfNeeded();
  // The box and the mouse both count from the viewport, so the scrolling has to come first.
  const { x, y } = (await note.boundingBox())!;
  const { mouse } = page;
  const log = () => page.getByTestId("gestures").textContent();
  // Measured from where the note first stood, not from the last gesture.
  const movedBy = async () => (await note.boundingBox())!.x - x;

  await mouse.move(x + 20, y + 10);
  await mouse.down();
  // From x + 20 to x + 60: the note has to follow by 40 px.
  await mouse.move(x + 60, y + 10, { steps: 4 });
  // Released outside the window.
  await mouse.move(x + 60, -20);
  await mouse.up();
  // One "end" despite the release outside, and no "click", since a drag isn't one.
  expect([await log(), await movedBy()]).toEqual(["begin end", 40]);

  // The note now begins at x + 40, so this grips it 20 px from its edge again.
  await mouse.move(x + 60, y + 10);
  await mouse.down();
  await mouse.move(x + 200, y + 10, { steps: 4 });
  await page.keyboard.press("Escape");
  // The button is still down after Escape. Neither this move nor the release may shift the note or
  // add an "end".
  await mouse.move(x + 220, y + 10);
  await mouse.up();
  expect([await log(), await movedBy()]).toEqual(["begin end begin cancel", 40]);

  await mouse.click(x + 60, y + 10);
  expect(await log()).toBe("begin end begin cancel begin end click");
});

test("a finger drags what a mouse drags", async () => {
  const note = page.getByTestId("note");
  await note.scrollIntoViewIfNeeded();
  const { x, y } = (await note.boundingBox())!;
  // Playwright's own touchscreen only taps, so the drag goes through the DevTools protocol, which
  // ties this test to Chromium.
  const browser = await page.context().newCDPSession(page);
  const touch = (type: "touchStart" | "touchMove" | "touchEnd", ...touchPoints: { x: number; y: number }[]) =>
    browser.send("Input.dispatchTouchEvent", { type, touchPoints });

  await touch("touchStart", { x: x + 20, y: y + 10 });
  // Each offset counts from the start, so the whole way is 40 px and not the sum of the three.
  for (const by of [10, 25, 40]) await touch("touchMove", { x: x + 20 + by, y: y + 10 });
  await touch("touchEnd");
  expect([await page.getByTestId("gestures").textContent(), (await note.boundingBox())!.x - x]).toEqual([
    "begin end",
    40,
  ]);
});

test("on a Mac, a click with Ctrl is one with the other button", async () => {
  // Replaced after the page has loaded, so it reaches only code that reads the user agent from
  // here on.
  await page.evaluate(() => Object.defineProperty(navigator, "userAgent", { value: "Macintosh; Intel Mac OS X" }));
  await page.getByTestId("note").click({ modifiers: ["Control"] });
  // No "begin": such a press starts no gesture, though the click still arrives.
  expect(await page.getByTestId("gestures").textContent()).toBe("click");
});

test("a key after a click shows no ring on the button: the key is for the studio", async () => {
  const ring = () => button("Play").evaluate((element) => getComputedStyle(element).outlineStyle);
  await button("Play").click();
  await page.keyboard.press("m");
  expect(await ring()).toBe("none");
  // Away and back again, so that this time the focus comes by keyboard and the ring has to show.
  for (const key of ["Tab", "Shift+Tab"]) await page.keyboard.press(key);
  expect(await ring()).toBe("solid");
});

test("a name that is written from right to left is cut at its end", async () => {
  const isStartSeen = await page.evaluate(() => {
    const name = document.createElement("p");
    name.className = "cut";
    name.style.width = "60px";
    name.textContent = "גיטרה חשמלית עם הדהוד ארוך";
    document.body.append(name);
    // A range around the first letter alone. Were the line laid out from left to right, that
    // letter would overflow past the right edge of the 60 px box.
    const first = document.createRange();
    first.setStart(name.firstChild!, 0);
    first.setEnd(name.firstChild!, 1);
    return first.getBoundingClientRect().right <= name.getBoundingClientRect().right;
  });
  expect(isStartSeen).toBe(true);
});

test("the frame loop runs only while something moves", async () => {
  const frames = async () => Number(await page.getByTestId("playhead").getAttribute("data-frames"));
  await button("Play").click();
  await expect.poll(frames).toBeGreaterThan(3);
  await button("Play").click();
  // The same button has stopped the playback. A loop that went on without moving anything would
  // still raise this count within the 100 ms.
  const stopped = await frames();
  await page.waitForTimeout(100);
  expect(await frames()).toBe(stopped);
});

test("a context menu works by keyboard alone and hands the focus back", async () => {
  const { keyboard } = page;
  const menu = page.getByRole("menu", { name: "Track" });
  await button("Context menu").focus();
  await keyboard.press("Enter");
  expect(await focused()).toBe("menu Track");
  // From the menu itself, before any row has the focus, up leads to the last row.
  await keyboard.press("ArrowUp");
  expect(await focused()).toBe("menuitem Delete");
  // Past the disabled row, and round.
  await keyboard.press("ArrowUp");
  expect(await focused()).toBe("menuitem Rename");
  await keyboard.press("Space");
  expect([await chosen(), await menu.isVisible(), await focused()]).toEqual(["Rename", false, "button Context menu"]);

  // Enter opens the menu again only because the focus is back on its button.
  await keyboard.press("Enter");
  await keyboard.press("Escape");
  expect([await menu.isVisible(), await focused()]).toEqual([false, "button Context menu"]);

  await page.mouse.click(1430, 400, { button: "right" });
  await button("Context menu").click({ button: "right" });
  await page.mouse.click(5, 5);
  // `isVisible` looks once without waiting, so the click outside must have closed the menu
  // already.
  expect(await menu.isVisible()).toBe(false);
});

test("a submenu opens beside its row, and waits for the pointer to come back", async () => {
  const row = page.getByRole("menuitem", { name: "Change color" });
  const submenu = page.getByRole("menu", { name: "Change color" });
  await row.focus();
  // Both keys open the submenu. ArrowLeft closes it and returns to the row, from where the second
  // round starts.
  for (const key of ["ArrowRight", "Enter"]) {
    await page.keyboard.press(key);
    await page.keyboard.press("ArrowDown");
    expect(await focused()).toBe("menuitem Red");
    await page.keyboard.press("ArrowLeft");
    expect([await submenu.count(), await focused()]).toEqual([0, "menuitem Change color"]);
  }

  await row.hover();
  const [rowBox, submenuBox] = [(await row.boundingBox())!, (await submenu.boundingBox())!];
  // The submenu begins at or beyond the right edge of its row and doesn't cover it.
  expect(submenuBox.x).toBeGreaterThanOrEqual(rowBox.x + rowBox.width);
  await stopClock(page);
  await page.mouse.move(5, 5);
  // After 150 ms away the submenu must still be there to hover. The next 1000 ms show that its
  // closing was called off, not just late, and below 200 ms away are enough to close it. The delay
  // has to fit between these.
  await page.clock.runFor(150);
  await submenu.hover();
  await page.clock.runFor(1000);
  expect(await submenu.count()).toBe(1);
  await page.mouse.move(5, 5);
  await page.clock.runFor(200);
  await expect.poll(() => submenu.count()).toBe(0);
});

test("a dropdown tells only of a new choice", async () => {
  // Matched by its beginning, since the name goes on with the current value.
  const grid = page.getByRole("button", { name: /^Grid: / });
  await grid.click();
  expect(await focused()).toBe("listbox Grid");
  await page.keyboard.press("Home");
  await page.keyboard.press("Enter");
  expect([await grid.textContent(), await focused()]).toEqual(["1/4", "button Grid: 1/4"]);
  await grid.click();
  await page.getByRole("option", { name: "Triplets" }).click();
  // "Triplets" is reported as chosen, yet the button keeps showing 1/4.
  expect([await grid.textContent(), await chosen()]).toEqual(["1/4", "Triplets"]);
  await grid.click();
  // Tab closes the list and moves on from the button, so one Shift+Tab leads back to it.
  await page.keyboard.press("Tab");
  expect(await page.getByRole("listbox").count()).toBe(0);
  await page.keyboard.press("Shift+Tab");
  expect(await focused()).toBe("button Grid: 1/4");
});

test("a dialog keeps the focus inside, and Escape closes it", async () => {
  await button("Open dialog").click();
  const dialog = page.getByRole("dialog", { name: "Remove effect?" });
  expect(await focused()).toBe("button Keep effect");
  // A `<summary>` takes the focus without a `tabindex`, and as the first stop it lies where the
  // focus has to wrap.
  await dialog.evaluate((each) => each.insertAdjacentHTML("afterbegin", "<details><summary>Why</summary></details>"));
  const seen = new Set<string>();
  // With five stops, five Tabs go round once and the other two presses go backwards. If the focus
  // escaped, the set would gain a sixth entry.
  for (let press = 0; press < 7; press += 1) {
    await page.keyboard.press(press < 5 ? "Tab" : "Shift+Tab");
    seen.add(await focused());
  }
  expect([...seen].sort()).toEqual([
    "button Close",
    "button Keep effect",
    "button Remove effect",
    "checkbox Don’t show again",
    "summary Why",
  ]);
  await page.keyboard.press("Escape");
  expect([await dialog.count(), await focused()]).toEqual([0, "button Open dialog"]);
});

test("a dialog shows a long name whole", async () => {
  const text = page.locator(".dialog p").first();
  await text.evaluate((element) => {
    // 17 characters nine times make 153 without a space, so the line can break only inside the
    // word.
    element.textContent = "Song_final_FINAL_".repeat(9);
  });
  expect(await text.evaluate(({ scrollWidth, clientWidth }) => scrollWidth - clientWidth)).toBe(0);
});

test("arrow keys choose in a segmented control, past what is disabled", async () => {
  await page.getByRole("radio", { name: "Changes" }).click();
  await page.keyboard.press("ArrowRight");
  expect(await focused()).toBe("radio Clip");
  // Down moves along the same row as Right does.
  await page.keyboard.press("ArrowDown");
  expect(await focused()).toBe("radio Arrange");
  expect(await page.getByRole("radio", { name: "Arrange" }).getAttribute("aria-checked")).toBe("true");
  // The group is a single tab stop, so Tab leaves it instead of going to the next segment.
  await page.keyboard.press("Tab");
  expect(await focused()).toBe("radio LP");
});

test("a title becomes a tooltip with key caps, and is back on its element afterwards", async () => {
  const tooltip = page.getByTestId("hover-tooltip");
  // Found by its label, because the title is taken off while the tooltip shows. Otherwise the
  // browser would add a tooltip of its own.
  const undo = page.getByLabel("Undo (⌘Z)").first();
  await undo.hover();
  await tooltip.waitFor();
  expect(await tooltip.locator("kbd").allTextContents()).toEqual(["⌘", "Z"]);
  expect(await undo.getAttribute("title")).toBeNull();

  // A disabled button can say why. The next tooltip comes at once.
  await stopClock(page);
  await page.getByRole("button", { name: "Undo turn" }).last().hover();
  // No `runFor` comes before this: a tooltip that waited for a timer wouldn't appear.
  await expect.poll(() => tooltip.textContent()).toBe("Select notes first");
  expect(await undo.getAttribute("title")).toBe("Undo (⌘Z)");

  const spilled = await tooltip.evaluate((tip) => {
    tip.textContent = "Song_final_FINAL_".repeat(9);
    return tip.scrollWidth - tip.clientWidth;
  });
  expect(spilled).toBe(0);

  // A press takes the tooltip away at once; `count` doesn't wait for it.
  await page.mouse.down();
  expect(await tooltip.count()).toBe(0);
  await page.mouse.up();

  // An undo takes away what the pointer is on.
  const ground = await page.evaluateHandle(() => {
    // It covers the whole page, so once the button is gone the pointer rests on plain ground and
    // not on another element with a title.
    const made = document.createElement("div");
    made.style.cssText = "position: fixed; inset: 0; z-index: 9";
    made.innerHTML = `<button title="Resize clip">Clip</button>`;
    return document.body.appendChild(made);
  });
  await page.getByRole("button", { name: "Clip", exact: true }).hover();
  await expect.poll(() => tooltip.allTextContents()).toEqual(["Resize clip"]);
  // The pointer doesn't move here, so the tooltip has to go because its element did.
  await ground.evaluate((made) => made.replaceChildren());
  await expect.poll(() => tooltip.count()).toBe(0);
  await ground.evaluate((made) => made.remove());
});

test("the theme follows the system while that is chosen, and its picture shows the stored one first", async () => {
  // The theme's id together with the colour really painted, so that neither can change alone
  // unnoticed.
  const shown = () =>
    page.evaluate(() => [
      document.documentElement.dataset.agentThemeId,
      getComputedStyle(document.body).backgroundColor,
    ]);
  await page.getByRole("radio", { name: "System theme (follows OS)" }).click();
  await page.emulateMedia({ colorScheme: "dark" });
  await expect.poll(shown).toEqual(["studio", "rgb(17, 16, 15)"]);
  await page.emulateMedia({ colorScheme: "light" });
  await expect.poll(shown).toEqual(["paper", "rgb(236, 236, 234)"]);
  // The arrow chooses the neighbouring theme, a fixed one, which the system's switch to dark must
  // then leave as it is.
  await page.keyboard.press("ArrowLeft");
  expect(await shown()).toEqual(["high-contrast-light", "rgb(255, 255, 255)"]);
  await page.emulateMedia({ colorScheme: "dark" });
  expect(await shown()).toEqual(["high-contrast-light", "rgb(255, 255, 255)"]);
});

test("where the system forces its colours, the themes with high contrast stand for them and every state is seen", async () => {
  await page.getByRole("radio", { name: "System theme (follows OS)" }).click();
  await page.emulateMedia({ colorScheme: "dark", forcedColors: "active" });
  await expect
    .poll(() => page.evaluate(() => document.documentElement.dataset.agentThemeId))
    .toBe("high-contrast-dark");
  const fillOf = (state: string) =>
    page
      .locator(`.switch[aria-checked="${state}"]`)
      .first()
      .evaluate((element) => getComputedStyle(element).backgroundColor);
  // Forced colours can paint different backgrounds alike, and then on and off would look the same.
  expect(await fillOf("true")).not.toBe(await fillOf("false"));
  // The dark scheme set above stays in force, as only the option given here changes; so "studio"
  // returns and not "paper".
  await page.emulateMedia({ forcedColors: "none" });
  await expect.poll(() => page.evaluate(() => document.documentElement.dataset.agentThemeId)).toBe("studio");
});
