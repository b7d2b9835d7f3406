/*
 * Drives the sidebar's test page through pointer and keys, and checks order, folding, renaming and
 * what is saved. The built pages are shared by all tests, but each test opens its own page with
 * `prepare`, then settles the pending read of the preferences before it works the headers. Drawing
 * and saving follow later, so most results are polled for instead of read once.
 */
import { join } from "node:path";
import type { Page } from "playwright-core";
import { afterAll, beforeAll, expect, test } from "vitest";
import { buildTestPage, type TestPages } from "../../signIn/testing/openTestPage.ts";

let pages: TestPages;
beforeAll(async () => {
  pages = await buildTestPage(join(import.meta.dirname, "testing", "sidebarPage"));
});
// `pages` is still undefined if the build failed, and the cleanup then has nothing to close.
afterAll(() => pages?.close());

/** A main process that answers when the test lets it, and notes what it is to keep. */
function prepare() {
  // The read of the preferences stays pending until a test resolves or rejects this promise, which
  // makes the time before the answer testable.
  const answer = Promise.withResolvers<object>();
  const written: object[] = [];
  // These are put on the global object because the tests reach `answer` and `written` by name, in
  // strings evaluated inside the page.
  Object.assign(globalThis, {
    answer,
    written,
    corvaneDesktop: {
      userPreferences: { get: () => answer.promise, set: async (patch: object) => written.push(patch) },
    },
  });
}

const headers = (page: Page) => page.locator("[data-project-id]").allTextContents();
const header = (page: Page, name: string) => page.getByRole("button", { name, exact: true });
const written = (page: Page) => page.evaluate("written");
/**
 * Each letter is one project id: "dbc" becomes ["d", "b", "c"]. The entry for `you` belongs to
 * another user and has to come through each write unchanged.
 */
const savedOrder = (ids: string) => ({ sidebar_project_order: { you: ["x"], me: [...ids] } });
const answerWith = (page: Page, preferences: object) => page.evaluate(`answer.resolve(${JSON.stringify(preferences)})`);

test("projects are dragged by their headers, over open groups too, and keep their order", async () => {
  const page = await pages.open("studio", prepare);
  // Before the answer, no project is drawn and nothing is written.
  expect([await headers(page), await written(page)]).toEqual([[], []]);
  await answerWith(page, { ...savedOrder("dbc"), sidebar_collapsed_project_ids: ["a", "b"] });
  // The new one comes on top, and the open one is unfolded.
  await expect.poll(() => headers(page)).toEqual([..."adbc"]);
  // Two writes are expected: the order now includes `a`, and `a` has left the folded ones because
  // it is the open project.
  await expect.poll(() => written(page)).toEqual([savedOrder("adbc"), { sidebar_collapsed_project_ids: ["b"] }]);

  // Leaves the button pressed, so the caller can look at the line before dropping or cancelling.
  // `share` is how far down the target group the pointer stops: 0.4 is above its middle, 0.6
  // below.
  const drag = async (from: string, over: string, share: number) => {
    const start = (await header(page, from).boundingBox())!;
    const group = (await page.locator(".project-group", { has: header(page, over) }).boundingBox())!;
    await page.mouse.move(start.x + 20, start.y + 10);
    await page.mouse.down();
    await page.mouse.move(start.x + 30, group.y + group.height * share, { steps: 5 });
    return group;
  };
  const line = page.getByTestId("studio-project-drop-line");
  // In a, d, b, c the target `c` has index 3. Below its middle means gap 4, the end of the list,
  // so dropping gives d, b, c, a.
  const { y, height } = await drag("a", "c", 0.6);
  // Where the line is, there it is dropped.
  await expect.poll(async () => (await line.boundingBox())!.y).toBeGreaterThan(y + height / 2);
  await page.mouse.up();
  await expect.poll(() => headers(page)).toEqual([..."dbca"]);
  await page.getByText("Dropped a.").waitFor();

  // In d, b, c, a the project `b` has index 1, and above the middle of `c` is gap 2. That is the
  // gap right after `b`, so no line is drawn although the position is announced.
  await drag("b", "c", 0.4);
  await page.getByText("b will move before c.").waitFor();
  expect(await line.count()).toBe(0);
  await page.keyboard.press("Escape");
  await page.mouse.up();
  await page.getByText("Cancelled moving b.").waitFor();
  expect(await headers(page)).toEqual([..."dbca"]);
  // `b` was folded from the start; had the drag counted as a click, it would be unfolded now.
  expect(await header(page, "b").getAttribute("aria-expanded")).toBe("false");

  await header(page, "a").press("ArrowUp");
  await page.getByText("Moved a up. Position 3 of 4.").waitFor();
  await header(page, "d").press("ArrowUp");
  await page.getByText("d is already first.").waitFor();
  // The refused move of `d` changes nothing, so the last write is still the one that moved `a` up.
  await expect.poll(async () => ((await written(page)) as object[]).at(-1)).toEqual(savedOrder("dbac"));
});

test("a double click or Enter opens a project and unfolds it, a click or Space only folds", async () => {
  const page = await pages.open("studio", prepare);
  await answerWith(page, { ...savedOrder("abcd"), sidebar_collapsed_project_ids: ["b", "c"] });
  // A pair: whether the project is unfolded, and whether it is the open one.
  const standing = (name: string) =>
    header(page, name).evaluate((row) => [row.ariaExpanded === "true", row.getAttribute("aria-current") === "true"]);
  await expect.poll(() => standing("a")).toEqual([true, true]);
  await header(page, "b").dblclick();
  await expect.poll(() => standing("b")).toEqual([true, true]);
  expect(await standing("a")).toEqual([true, false]);
  // Repeated on the project that is already open, the double click must not leave it folded.
  await header(page, "b").dblclick();
  await expect.poll(() => standing("b")).toEqual([true, true]);
  await header(page, "d").click();
  await expect.poll(() => standing("d")).toEqual([false, false]);
  await header(page, "d").press("Space");
  await expect.poll(() => standing("d")).toEqual([true, false]);
  await header(page, "c").press("Enter");
  await expect.poll(() => standing("c")).toEqual([true, true]);
});

test("a project's name is typed in its menu, which takes no key from it, and leaves commands to the studio", async () => {
  const page = await pages.open("studio", prepare);
  await answerWith(page, savedOrder("abcd"));
  await page.getByRole("button", { name: "Actions for a" }).click();
  await page.getByRole("menuitem", { name: "Rename" }).click();
  const name = page.getByRole("textbox", { name: "Rename a" });
  // The listener on the window hears only the keys that the menu lets through. The arrow and Home
  // stay inside, while Control and z arrive as two separate key presses.
  await page.evaluate(() => {
    window.addEventListener("keydown", ({ key }) => (document.title += ` ${key}`));
    document.title = "heard:";
  });
  for (const key of ["ArrowDown", "Home", "Control+z"]) await name.press(key);
  // The browser would undo what was typed last elsewhere.
  expect(await page.title()).toBe("heard: Control z");
  expect(await name.evaluate((field) => field === document.activeElement)).toBe(true);
});

test("an order that couldn't be read isn't written over", async () => {
  const page = await pages.open("studio", prepare);
  await page.evaluate("answer.reject(new Error('The file is locked'))");
  await expect.poll(() => headers(page)).toEqual([..."abcd"]);
  // If moves were allowed after the failed read, this would give b, a, c, d and a write.
  await header(page, "b").press("ArrowUp");
  // By then it would have been written.
  await page.waitForTimeout(300);
  expect([await headers(page), await written(page)]).toEqual([[..."abcd"], []]);
});

test("a double click opens the project also where the list ends, and slides when that folds", async () => {
  const page = await pages.open("studio", prepare);
  await answerWith(page, savedOrder("abcd"));
  await page.setViewportSize({ width: 300, height: 240 });
  await header(page, "d").scrollIntoViewIfNeeded();
  // The message is the last thing on the page, so this scrolls to the very end. There, folding `d`
  // shortens the content and could pull the header from under the pointer between the two clicks.
  await page.getByTestId("message").scrollIntoViewIfNeeded();
  await header(page, "d").dblclick();
  await expect.poll(() => header(page, "d").getAttribute("aria-current")).toBe("true");
  expect(await header(page, "d").getAttribute("aria-expanded")).toBe("true");
  // The room that was kept goes with the pointer.
  await page.mouse.move(5, 5);
  expect(await page.locator(".scroll").getAttribute("style")).not.toContain("padding");
});
