// Numbers as a hand, a wheel and a keyboard change them, in the real browser.
import type { Locator, Page } from "playwright-core";
import { afterAll, afterEach, beforeAll, beforeEach, expect, test } from "vitest";
import { stopClock } from "../../testing/index.ts";
import { type Gallery, openGallery } from "../../testing/openGallery.ts";

/**
 * The gallery is opened once, while each test gets a page of its own. So the logs start empty and
 * the values stand where the gallery puts them, the attack at 0.3 or 30 ms, whatever an earlier
 * test has done to them.
 */
let gallery: Gallery;
let page: Page;
beforeAll(async () => {
  gallery = await openGallery();
});
// If the gallery fails to open, the variable is still unset, and calling close on it would add a
// second error to the real one.
afterAll(() => gallery?.close());
beforeEach(async () => {
  page = await gallery.open("studio");
});
afterEach(() => page.close());

/**
 * What the listener was told, in order, as words parted by spaces. An empty log gives one empty
 * string and not an empty array. The text is read as it stands, without waiting for a change, so
 * whatever is expected must have been written before.
 */
const log = async (name: string) => (await page.getByTestId(`${name}-log`).textContent())!.split(" ");
const spinner = (name: string) => page.getByRole("spinbutton", { name, exact: true });
/**
 * A drag writes its newest value once a frame, so two moves within one frame would leave a single
 * entry in the log. A wait after each move gives it a frame of its own.
 */
const nextFrame = () => page.evaluate(() => new Promise((resolve) => requestAnimationFrame(resolve)));

/** Presses in the middle and moves, without letting go. */
async function drag(control: Locator, ...steps: readonly { x?: number; y?: number }[]) {
  // The mouse goes to a place in the window and doesn't scroll there, as a locator's own click
  // would. The box has to be measured after this scroll, or the press would miss.
  await control.scrollIntoViewIfNeeded();
  const { x, y, width, height } = (await control.boundingBox())!;
  await page.mouse.move(x + width / 2, y + height / 2);
  await page.mouse.down();
  for (const step of steps) {
    // Steps count from the place of the press, not from the step before: -20 and then -40 ends 40
    // px above it. The button stays down, so the caller has to let go.
    await page.mouse.move(x + width / 2 + (step.x ?? 0), y + height / 2 + (step.y ?? 0));
    await nextFrame();
  }
}

test("a drag of a rack value ends with its last change, and a cancelled one puts the value back", async () => {
  const attack = page.getByRole("slider", { name: "Compressor attack" });
  // The whole range is 200 px, so 20 px up is 0.1: from 0.3 to 0.4, then to 0.5. The first step
  // stays within the 3 px in which a press may still be a click, so it logs neither a start nor a
  // value.
  await drag(attack, { y: -3 }, { y: -20 }, { y: -40 });
  await page.mouse.up();
  // The second 0.5 comes from letting go: the end follows the pointer once more and flushes, so
  // that no change can arrive after it.
  expect(await log("rack")).toEqual(["start", "0.3", "0.4", "0.5", "0.5", "end", "0.5"]);
  expect(await attack.getAttribute("aria-valuetext")).toBe("50 ms");

  // 60 px lead from 0.5 to 0.8, and Escape writes the value of the press again. Letting go
  // afterwards adds nothing. The first drag has filled seven entries, which the slice leaves out.
  await drag(attack, { y: -60 });
  await page.keyboard.press("Escape");
  await page.mouse.up();
  expect((await log("rack")).slice(7)).toEqual(["start", "0.5", "0.8", "0.5", "end", "0.5"]);
});

test("a turn of the wheel or a key beside a drag leaves it one drag, which can still be taken back", async () => {
  const attack = page.getByRole("slider", { name: "Compressor attack" });
  await drag(attack, { y: -20 }, { y: -10 });
  // Neither the wheel nor the key may write while the button is held, since edit returns at once.
  // Otherwise a second start and an end would stand in the middle of the drag, and Escape could no
  // longer take back the whole.
  await page.mouse.wheel(0, -100);
  await page.keyboard.press("ArrowUp");
  await nextFrame();
  await page.keyboard.press("Escape");
  await page.mouse.up();
  expect(await log("rack")).toEqual(["start", "0.3", "0.4", "0.35", "0.3", "end", "0.3"]);

  // A press without a move has logged no start, yet it keeps the wheel out as well: a drag that
  // grew from it would go on from the value it found. Letting go makes it a click, which writes no
  // value.
  await drag(attack);
  await page.mouse.wheel(0, -100);
  await nextFrame();
  await page.mouse.up();
  expect((await log("rack")).slice(7)).toEqual([]);
});

test("a field to type in leaves commands to the studio: the browser would undo what was typed last elsewhere", async () => {
  await page.getByRole("slider", { name: "Compressor attack" }).press("Enter");
  await page.getByRole("spinbutton", { name: "Set Compressor attack" }).waitFor();
  // The window hears only those keys that the field lets through. The m stays with the field,
  // while Control and z arrive as two keydowns.
  await page.evaluate(() => {
    window.addEventListener("keydown", ({ key }) => (document.title += ` ${key}`));
    document.title = "heard:";
  });
  await page.keyboard.press("m");
  await page.keyboard.press("Control+z");
  expect(await page.title()).toBe("heard: Control z");
});

test("a click opens a field to type in, a double click resets, and a disabled value does nothing", async () => {
  const attack = page.getByRole("slider", { name: "Compressor attack" });
  const entry = page.getByRole("spinbutton", { name: "Set Compressor attack" });
  await stopClock(page);
  await attack.click();
  expect(await entry.count()).toBe(0);
  // A key that isn't typing doesn't call off the field: it still opens once the 180 ms are over.
  await page.keyboard.press("Escape");
  await page.clock.runFor(200);
  await entry.waitFor();
  expect(await entry.inputValue()).toBe("30");
  // More than the range holds, so the value stops at 100 ms. The arrow below then takes off 5 ms,
  // which it can only do if the focus has gone back to the slider.
  await page.keyboard.type("150");
  await page.keyboard.press("Enter");
  expect(await attack.getAttribute("aria-valuetext")).toBe("100 ms");
  // The keyboard goes on where it was.
  await page.keyboard.press("ArrowDown");
  expect(await attack.getAttribute("aria-valuetext")).toBe("95 ms");

  // An emptied field that is confirmed and a 7 that is given up with Escape both leave the 95 ms
  // alone.
  await page.keyboard.press("Enter");
  await page.keyboard.press("Delete");
  await page.keyboard.press("Enter");
  await page.keyboard.press("Enter");
  await page.keyboard.type("7");
  await page.keyboard.press("Escape");
  expect(await attack.getAttribute("aria-valuetext")).toBe("95 ms");
  await page.keyboard.press("Enter");
  // The comma counts as a decimal point. What is typed replaces the 95 in the field: added to it,
  // the number would have ended at 100. The pattern leaves room for rounding.
  await page.keyboard.type("62,5");
  await page.keyboard.press("Enter");
  expect(await attack.getAttribute("aria-valuetext")).toMatch(/^6[23](\.5)? ms$/);

  // Quicker than the field opens.
  await attack.click();
  await page.keyboard.press("Space");
  expect(await entry.count()).toBe(0);
  // The clock hasn't moved since the click, so it is the key that opens the field and not the
  // timer. The 1 also has to land in the field that it opens, or the value would be 2 ms.
  await page.keyboard.type("12");
  await page.keyboard.press("Enter");
  expect(await attack.getAttribute("aria-valuetext")).toBe("12 ms");
  await attack.click();
  // Backspace opens the field early too and takes the whole value with it, not just its last
  // digit.
  await page.keyboard.press("Backspace");
  expect(await entry.inputValue()).toBe("");
  await page.keyboard.press("Escape");
  await attack.click();
  await page.keyboard.press("Control+v");
  expect(await entry.count()).toBe(1);
  await page.keyboard.press("Escape");
  // Letters that are kept for a chat that is being made.
  await page.evaluate("document.body.setAttribute('data-awaits-typing', '')");
  // The mark is on the body here. The slider looks for it only on itself, so the digit isn't taken
  // for its value.
  await page.keyboard.press("1");
  expect(await entry.count()).toBe(0);
  await page.evaluate("document.body.removeAttribute('data-awaits-typing')");

  // 50 ms is neither the 12 ms typed above nor the 30 ms of the start, so it can only come from
  // the reset. The second that passes would let a timer left over from the clicks open the field.
  await attack.dblclick();
  await page.clock.runFor(1000);
  expect([await attack.getAttribute("aria-valuetext"), await entry.count()]).toEqual(["50 ms", 0]);

  const damping = page.getByRole("slider", { name: "Reverb damping" });
  // Playwright waits for a control marked as disabled to become enabled, unless the click is
  // forced.
  await damping.click({ force: true });
  await page.clock.runFor(1000);
  expect([await damping.getAttribute("tabindex"), await page.getByLabel("Set Reverb damping").count()]).toEqual([
    "-1",
    0,
  ]);
});

test("the field that a click opens is there the moment its time has come, before the next key", async () => {
  await stopClock(page);
  await page.evaluate(() => {
    // Taken after the clock was stopped, so that the timers made through the wrapper still obey
    // runFor. The title is set in the same task, right after the callback: it names the field only
    // if that was drawn and focused before the callback returned. A render left for later would
    // come too late.
    const later = window.setTimeout;
    const timed = (act: () => void, ms?: number) =>
      later(() => {
        act();
        document.title = String(document.activeElement?.ariaLabel);
      }, ms);
    Object.assign(window, { setTimeout: timed });
  });
  await page.getByRole("slider", { name: "Compressor attack" }).click();
  await page.clock.runFor(180);
  expect(await page.title()).toBe("Set Compressor attack");
});

test("what is shown in percent can be typed in percent, or as its share", async () => {
  const mix = page.getByRole("slider", { name: "Reverb mix" });
  // Keys that are whole numbers come first in an object, in rising order, so the run is 1, 40,
  // 150, 0.5, 1%. That way no result equals the one before it. A bare 1 is read as the share and
  // gives 100%, 40 is read as percent, and 150 is held at the upper limit.
  for (const [typed, shown] of Object.entries({ "40": "40%", "0.5": "50%", "1": "100%", "150": "100%", "1%": "1%" })) {
    await mix.press("Enter");
    await page.keyboard.type(typed);
    await page.keyboard.press("Enter");
    expect(await mix.getAttribute("aria-valuetext")).toBe(shown);
  }
});

test("the wheel turns a value and leaves the page where it is", async () => {
  const attack = page.getByRole("slider", { name: "Compressor attack" });
  // In a low window the page has something to scroll, which it would do if the wheel were left to
  // the browser.
  await page.setViewportSize({ width: 1440, height: 500 });
  await attack.hover();
  const scrolled = () => page.evaluate(() => document.scrollingElement!.scrollTop + document.body.scrollTop);
  const before = await scrolled();
  // 100 / 1000 is a tenth of the range, and a turn downwards lowers the value: from 0.3 to 0.2.
  await page.mouse.wheel(0, 100);
  await expect.poll(() => attack.getAttribute("aria-valuetext")).toBe("20 ms");
  expect(await scrolled()).toBe(before);
  // On the way to another card.
  await page.mouse.wheel(-40, 10);
  // With Shift the turn is read from deltaX and counts a fifth: 50 / 5000 is 0.01, from 0.2 to
  // 0.19. The turn before, 40 across and 10 down, is a sideways one without Shift and has no entry
  // in the log below.
  await page.keyboard.down("Shift");
  await page.mouse.wheel(50, 0);
  await page.keyboard.up("Shift");
  await expect.poll(() => attack.getAttribute("aria-valuetext")).toBe("19 ms");
  expect(await log("rack")).toEqual(["start", "0.3", "0.2", "end", "0.2", "start", "0.2", "0.19", "end", "0.19"]);
  await page.setViewportSize({ width: 1440, height: 900 });
});

test("the wheel goes on scrolling when that brings a value under the pointer", async () => {
  const attack = page.getByRole("slider", { name: "Compressor attack" });
  await page.setViewportSize({ width: 1440, height: 500 });
  await attack.scrollIntoViewIfNeeded();
  const { x, y, width, height } = (await attack.boundingBox())!;
  const [pointerX, pointerY] = [x + width / 2, y + height / 2];
  const top = async () => (await attack.boundingBox())!.y;
  // 60 px above the middle of the slider, so that scrolling by 60 brings that middle under the
  // resting pointer.
  await page.mouse.move(pointerX, pointerY - 60);
  await page.mouse.wheel(0, 60);
  await expect.poll(top).toBe(y - 60);
  await expect.poll(() => attack.evaluate((element) => element.matches(":hover"))).toBe(true);
  // 1 px is within the 3 px that still pass for a resting hand. The slider hasn't begun to listen
  // for the wheel, and the page scrolls by another 10 px.
  await page.mouse.move(pointerX + 1, pointerY - 60);
  await page.mouse.wheel(0, 10);
  await expect.poll(top).toBe(y - 70);
  expect(await log("rack")).toEqual([""]);

  // 9 px from where the slider came under the pointer is a move by hand, and from here on the
  // wheel belongs to the value.
  await page.mouse.move(pointerX + 9, pointerY - 60);
  await page.mouse.wheel(0, 100);
  await expect.poll(() => attack.getAttribute("aria-valuetext")).toBe("20 ms");
});

test("every change of an instrument's value is one gesture of its track", async () => {
  await drag(spinner("Fine"), { y: -13 }, { y: -23 });
  await page.mouse.up();
  expect(await log("instrument")).toEqual(["begin", "fine", "14", "fine", "24", "fine", "24", "commit"]);

  // A key makes a whole gesture, from begin to commit. A cancelled drag ends with cancel alone:
  // unlike the rack, the instrument isn't told the old value again. The first gesture has filled
  // the eight entries that are cut off.
  await spinner("Oct").press("ArrowUp");
  await drag(spinner("Sub level"), { y: -23 });
  await page.keyboard.press("Escape");
  await page.mouse.up();
  expect((await log("instrument")).slice(8)).toEqual([
    "begin",
    "octave",
    "1",
    "commit",
    "begin",
    "sub",
    "0.45",
    "cancel",
  ]);
});

const cursorOf = (control: Locator) => control.evaluate((element) => getComputedStyle(element).cursor);

test("the morph slider snaps to plain waves, unless Shift is held", async () => {
  const slider = page.getByRole("slider", { name: "Waveform morph position" });
  // Four segments, with a wave at the middle of each, put the middle of the slider at 1.5. A move
  // of 0.55 segments leads to 2.05, which snaps to 2.
  const segment = (await slider.boundingBox())!.width / 4;
  // Pressed between triangle and saw.
  await drag(slider, { x: 0.55 * segment });
  expect(await cursorOf(slider)).toBe("none");
  await page.mouse.up();
  expect([await slider.getAttribute("aria-valuenow"), await slider.getAttribute("aria-valuetext")]).toEqual([
    "2",
    "Saw",
  ]);
  expect((await log("instrument")).slice(-3)).toEqual(["shape", "2", "commit"]);
  expect(await cursorOf(slider)).not.toBe("none");

  await page.keyboard.down("Shift");
  await drag(slider, { x: 0.55 * segment });
  // Shift is let go before the button, and the value still stays beside the wave. The position
  // comes from where the pointer is: counted from the former value of 2, it would be 2.55.
  await page.keyboard.up("Shift");
  await page.mouse.up();
  expect(Number(await slider.getAttribute("aria-valuenow"))).toBeCloseTo(2.05, 1);
});

test("a cell of the matrix is dragged, stepped and cleared", async () => {
  const cell = (name: string) => page.getByRole("gridcell", { name });
  await drag(cell("LFO 1 to"), { y: -4 });
  await page.mouse.up();
  expect(await cell("LFO 1 to").getAttribute("aria-label")).toBe("LFO 1 to Filter Cutoff, +4%");
  // The drag ends 4 px below its press, which takes the 4% back to 0. Ending there clears the
  // cell, so its label no longer tells an amount.
  await drag(cell("LFO 1 to"), { y: -20 }, { y: 4 });
  await page.mouse.up();
  expect(await cell("LFO 1 to").getAttribute("aria-label")).toBe("LFO 1 to Filter Cutoff");
  expect((await log("matrix")).slice(-2)).toEqual(["0", "clear"]);

  await cell("LFO 2 to").press("Shift+ArrowDown");
  await cell("LFO 2 to").dblclick();
  // The button lies inside the cell, yet a click on it logs only resolve and no change of the
  // amount.
  await cell("LFO 3 to").getByRole("button", { name: "Filter is bypassed. Switch on" }).click();
  await cell("LFO 3 to").click({ modifiers: ["Alt"], position: { x: 5, y: 5 } });
  expect((await log("matrix")).slice(-4)).toEqual(["0.34", "clear", "resolve", "clear"]);
});

test("a choice of the rack works by keyboard and tells only of a new one", async () => {
  const mode = page.getByRole("button", { name: "Delay mode" });
  const list = page.getByRole("listbox", { name: "Delay mode" });
  await mode.press("ArrowDown");
  // As wide as the rack's narrow cells allow, not as other menus.
  expect((await list.boundingBox())!.width).toBeLessThan(150);
  for (const key of ["ArrowDown", "ArrowDown", "Enter"]) await page.keyboard.press(key);
  expect([await log("rack"), await list.count()]).toEqual([["mode", "1"], 0]);
  expect(await mode.evaluate((element) => element === document.activeElement)).toBe(true);

  await page.keyboard.press("Enter");
  // A locator looks up its element anew at each use, so both still work after the list has been
  // closed and opened again.
  const [first, second] = [0, 1].map((index) => list.getByRole("option").nth(index)) as [Locator, Locator];
  const { x, y } = (await first.boundingBox())!;
  await page.keyboard.press("Escape");
  // The pointer already rests where the first row will appear. When a key opens the list, that row
  // is hovered at once, but the active one must stay the second, or Enter would choose what merely
  // lies under the hand.
  await page.mouse.move(x + 5, y + 5);
  await page.keyboard.press("Enter");
  await expect.poll(() => first.evaluate((row) => row.matches(":hover"))).toBe(true);
  expect(await second.getAttribute("class")).toContain("active");
  await page.getByRole("option", { name: "Ping-Pong" }).click();
  // A ring would say that Enter means the button, which it doesn't after a click.
  await mode.click();
  for (const key of ["ArrowDown", "Enter"]) await page.keyboard.press(key);
  expect(await mode.evaluate((element) => element.matches(":focus-visible"))).toBe(false);
  // The rack lies at the window's lower edge.
  await mode.evaluate((element) => element.scrollIntoView({ block: "end" }));
  await mode.click();
  const [button, choices] = [(await mode.boundingBox())!, (await list.boundingBox())!];
  expect(choices.y + choices.height).toBeLessThan(button.y);
  await page.keyboard.press("Escape");
  // Still the one entry of the first choice: the later ones picked what was already set, and
  // Escape picks nothing.
  expect([await log("rack"), await list.count()]).toEqual([["mode", "1"], 0]);
  expect(await page.getByRole("button", { name: "Route" }).isDisabled()).toBe(true);
});

test("a popup stays at its button, and an inspector's list gives numbers", async () => {
  const button = page.getByRole("button", { name: "Choose instrument" });
  await button.click();
  const popup = page.getByTestId("anchored");
  await page.mouse.wheel(0, -60);
  const gap = async () => {
    // The popup may stand above or below its button, so the two are put in order before the space
    // between them is measured.
    const [above, below] = [await popup.boundingBox(), await button.boundingBox()].sort((a, b) => a!.y - b!.y);
    return below!.y - above!.y - above!.height;
  };
  await expect.poll(gap).toBeCloseTo(4, 0);

  await page.getByRole("combobox", { name: "Grid size" }).selectOption("1/4");
  expect(await page.getByTestId("grid").textContent()).toBe("1");
});
