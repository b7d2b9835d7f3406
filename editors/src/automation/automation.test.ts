/*
 * Works the lane editor, its menu and the dot on a control in a page, by mouse and keys, and reads
 * the outcome back from the circles that are drawn. One page serves all the tests, and before each
 * of them a new project with the same three points is opened in it. Calls on the page's probe
 * stand for what comes from elsewhere: opening a project, operations submitted by others, undo and
 * the list of notices.
 */
import { testLane } from "@corvane/project-ops/testing/lane.ts";
import { testSnapshot, testTrack, uuid } from "@corvane/project-ops/testing/project.ts";
import { afterAll, beforeAll, beforeEach, expect, test, vi } from "vitest";
import { type AutomationPage, openAutomationPage } from "./testing/openAutomationPage.ts";

/**
 * The cutoff of 500 Hz comes back in the menu test, as the value with which a new lane begins.
 */
const track = testTrack(1, { effects: { insertOrder: ["filter"], filter: { cutoffHz: 500 } }, deviceKind: "synth" });
const PAN = uuid("d", 1);

let studio: AutomationPage;
/**
 * Counts up so that every test opens a project with an id of its own.
 */
let projects = 0;
beforeAll(async () => {
  studio = await openAutomationPage();
});
afterAll(() => studio?.close());

/** Over four bars: at the left, in the middle, at the right. */
beforeEach(async () => {
  projects += 1;
  const id = uuid("b", projects);
  const pan = testLane(PAN, { kind: "track", trackId: track.id, param: "pan" });
  // Gives the values 0, 0.5 and 1 at the beats 0, 4 and 8, which are drawn at the heights 28, 17
  // and 6.
  const points = [0, 4, 8].map((timeBeats) => ({ timeBeats, value: timeBeats / 8 }));
  const snapshot = testSnapshot({ tracks: [track], automationLanes: [{ ...pan, points }] }, { id });
  await probe(`open(${JSON.stringify({ ...snapshot, projectId: id })})`);
  await lane().waitFor();
});

const probe = (call: string) => studio.page.evaluate(`probe.${call}`);
const lane = () => studio.page.locator(`#automation-lane-${PAN}`);
/**
 * Each pair is a beat and a height in pixels. A beat is 40 pixels wide, so a circle at cx 160 and
 * cy 17 reads as [4, 17]. Heights grow downwards: 6 is the value 1, 28 is 0 and 50 is -1.
 */
const points = async (locator = lane()) =>
  (await locator.getByTestId("automation-breakpoint-hit").all()).length === 0
    ? []
    : locator
        .getByTestId("automation-breakpoint-hit")
        .evaluateAll((hits) =>
          hits.map((hit) => [Number(hit.getAttribute("cx")) / 40, Number(hit.getAttribute("cy"))]),
        );
/**
 * Tries again until the points match, since a change may be drawn a little later than the call
 * that made it.
 */
const shows = (...expected: number[][]) => vi.waitFor(async () => expect(await points()).toEqual(expected));

/**
 * Presses on the point at beat 4, which is at 160 pixels, and moves to a place measured from the
 * lane's corner. The button is still down when this returns, so the test must let go itself and
 * can do something in between.
 */
async function dragMiddlePoint(toX: number, toY: number) {
  const { mouse } = studio.page;
  const box = (await lane().boundingBox())!;
  await mouse.move(box.x + 160, box.y + 17);
  await mouse.down();
  await mouse.move(box.x + toX, box.y + toY, { steps: 4 });
  return mouse;
}

test("a point that is dragged lands on the grid, as one step to undo", async () => {
  // 245 pixels are 6.125 beats, which snap to 6. The height of -20 is above the lane, and the
  // value stops at 1.
  const mouse = await dragMiddlePoint(245, -20);
  await lane().getByText("6.00 beats · 1.00").waitFor();
  await lane().locator('[data-breakpoint-state="selected"]').waitFor();
  await mouse.up();
  await shows([0, 28], [6, 6], [8, 6]);
  await probe("undo()");
  // One undo brings back the beat and the value together.
  await shows([0, 28], [4, 17], [8, 6]);
});

test("Escape takes a drag back, and a click changes nothing", async () => {
  const mouse = await dragMiddlePoint(250, 50);
  await studio.page.keyboard.press("Escape");
  await mouse.up();
  await shows([0, 28], [4, 17], [8, 6]);
  // One pixel each way is a distance of about 1.4, below the 3 from which a press counts as a
  // drag.
  await (await dragMiddlePoint(161, 18)).up();
  await shows([0, 28], [4, 17], [8, 6]);
  // Had the cancelled drag or the click been saved, this undo would have something to take back.
  await probe("undo()");
  await shows([0, 28], [4, 17], [8, 6]);
});

test("what others change during a drag stays, and their word on the same point holds", async () => {
  const move = (from: number, timeBeats: number) =>
    probe(
      `submit({ type: "automation.point.move", laneId: "${PAN}", timeBeats: ${from}, patch: { timeBeats: ${timeBeats} } })`,
    );
  const first = await dragMiddlePoint(200, 28);
  // Moves another point while the first is still held. The drag is applied to the points as they
  // are on release, so both changes last.
  await move(8, 12);
  await first.up();
  await shows([0, 28], [5, 28], [12, 6]);

  const { mouse } = studio.page;
  const box = (await lane().boundingBox())!;
  await mouse.move(box.x + 200, box.y + 28);
  await mouse.down();
  await mouse.move(box.x + 240, box.y + 28, { steps: 4 });
  // Now the dragged point itself is moved away from beat 5, so on release there is no point left
  // to which the drag applies.
  await move(5, 1);
  await mouse.up();
  await shows([0, 28], [1, 28], [12, 6]);
  // Taking the notices out also empties the list; the next test waits for a count of exactly one.
  expect(await probe("notices.splice(0)")).toEqual(["This point was changed meanwhile. Drag it again."]);
});

test("a double click adds a point; one too many is refused with a warning", async () => {
  await lane().dblclick({ position: { x: 85, y: 50 } });
  await shows([0, 28], [2, 50], [4, 17], [8, 6]);
  // 512 points, 1/64 beat apart, end just before beat 8.
  const full = Array.from({ length: 512 }, (_, index) => ({ timeBeats: index / 64, value: 0 }));
  await probe(`submit({ type: "automation.points.replace", laneId: "${PAN}", points: ${JSON.stringify(full)} })`);
  await vi.waitFor(async () => expect(await points()).toHaveLength(512));
  // 600 pixels are beat 15, well to the right of the points; a double click on a point adds
  // nothing.
  await lane().dblclick({ position: { x: 600, y: 50 } });
  await vi.waitFor(async () => expect(await probe("notices.length")).toBe(1));
  expect(await probe("notices.splice(0)")).toEqual(["This lane is full: it holds 512 points."]);
  await vi.waitFor(async () => expect(await points()).toHaveLength(512));
});

test("points are shown before the store has them, and undone in their order", async () => {
  const { page } = studio;
  await page.evaluate(() => {
    const store = globalThis as unknown as { invokeStore(...call: unknown[]): Promise<unknown>; answer?: () => void };
    const { invokeStore } = store;
    const answered = new Promise<void>((resolve) => Object.assign(store, { answer: resolve }));
    // Holds calls to the store back until answer() is called, then puts the original function
    // back, so that later calls go straight through.
    store.invokeStore = async (...call) => {
      await answered;
      store.invokeStore = invokeStore;
      return invokeStore(...call);
    };
  });
  await lane().dblclick({ position: { x: 85, y: 50 } });
  await (await dragMiddlePoint(200, 28)).up();
  await shows([0, 28], [2, 50], [5, 28], [8, 6]);
  // Not awaited yet: the store answers only after the next line, and undo is asked for while both
  // edits are still waiting.
  const undone = probe("undo()");
  await page.evaluate("answer()");
  await undone;
  // Just the drag, the later of the two edits, is taken back; the added point stays.
  await shows([0, 28], [2, 50], [4, 17], [8, 6]);
});

test("a point lands under the pointer also while the lane is only stretched", async () => {
  const stretch = (scale: string) =>
    studio.page.evaluate(
      (value) => Object.assign(document.body.style, { scale: value, transformOrigin: "0 0" }),
      scale,
    );
  await stretch("0.5 1");
  // At half the width, 42 pixels on the screen are 84 in the drawing, or 2.1 beats, which snap to
  // 2.
  await lane().dblclick({ position: { x: 42, y: 50 } });
  await stretch("none");
  await shows([0, 28], [2, 50], [4, 17], [8, 6]);
});

test("the menu adds a lane at the track's own value, and lets a lane move something else", async () => {
  const { page } = studio;
  await page.getByRole("button", { name: "Add automation" }).click();
  await page.getByRole("menuitem", { name: "Filter" }).hover();
  await page.getByRole("menuitemradio", { name: "Filter Cutoff" }).click();
  const cutoff = page.getByRole("region", { name: "Filter Cutoff" });
  await cutoff.getByTestId("automation-breakpoint-hit").hover();
  await cutoff.getByText("2.00 beats · 500 Hz").waitFor();

  const target = page.getByTestId("automation-lane-target").first();
  await target.click();
  await page.getByRole("menuitem", { name: "Filter" }).hover();
  expect(await page.getByRole("menuitemradio", { name: "Filter Cutoff" }).textContent()).toContain("In use");
  await page.keyboard.press("Escape");
  await page.getByRole("menu").first().waitFor({ state: "detached" });
  // The focus has to be back on the button, because the Enter below opens the menu again from
  // there.
  expect(await target.evaluate((button) => button === document.activeElement)).toBe(true);
  // Takes the pointer out of the way, so that the focus moves by the keys alone.
  await page.mouse.move(880, 600);
  await page.keyboard.press("Enter");
  // By keys alone: into the group, back to it, and in again.
  const focusedRole = () => page.evaluate(() => document.activeElement?.role);
  await page.keyboard.press("Home");
  for (const [key, role] of [
    ["ArrowRight", "menuitemradio"],
    ["ArrowLeft", "menuitem"],
    ["Enter", "menuitemradio"],
  ] as const) {
    await page.keyboard.press(key);
    expect(await focusedRole()).toBe(role);
  }
  await page.keyboard.press("Home");
  expect(await page.evaluate(() => document.activeElement?.textContent)).toBe("Track Volume");
  await page.keyboard.press("Enter");
  await page.getByRole("region", { name: "Track Volume" }).waitFor();
  // The lane is found by its id, so this is the same lane with a new target, and its points are
  // drawn where they were.
  await shows([0, 28], [4, 17], [8, 6]);
});

test("a dot on the control tells whether it follows, and switches its lane on again", async () => {
  const pip = studio.page.getByTestId("automation-presence-pip");
  // While the control follows its lane there is nothing to switch on, so the dot can't be pressed.
  expect(await pip.isDisabled()).toBe(true);
  await probe(`submit({ type: "automation.lane.setEnabled", laneId: "${PAN}", enabled: false })`);
  await studio.page.getByRole("button", { name: "Re-enable Track Pan automation" }).click();
  await studio.page.getByRole("button", { name: "Track Pan following automation" }).waitFor();
});
