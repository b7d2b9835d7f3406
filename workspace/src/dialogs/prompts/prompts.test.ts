/*
 * Drives the prompts in a real browser page and compares the answers that the askers got. Each
 * test opens the page anew, asks through the page's global functions, then types and clicks as a
 * user would. The answers gather in one array in the page, which is read at the end of most tests,
 * so an answer too many or in the wrong place fails the comparison.
 */
import { join } from "node:path";
import type { Page } from "playwright-core";
import { afterAll, beforeAll, expect, test } from "vitest";
import { buildTestPage, type TestPages } from "../../signIn/testing/openTestPage.ts";

let pages: TestPages;
// The page is built once for all tests, which then open it for themselves.
beforeAll(async () => {
  pages = await buildTestPage(join(import.meta.dirname, "testing", "promptsPage"));
});
// If the build has failed, pages was never set, and the failure of the build should not be hidden
// by another one here.
afterAll(() => pages?.close());

/**
 * The text is evaluated in the page, where answers is a global variable.
 */
const answersOf = (page: Page) => page.evaluate("answers");

test("a new project's name can be given, left out, or replaced by a file, and everybody gets an answer", async () => {
  const page = await pages.open("studio");
  const field = page.getByRole("textbox", { name: "Project name" });
  // This question is never answered by hand. The next askName pushes it aside, which gives the
  // first "cancel" in the list.
  await page.evaluate("askName(false)");
  await field.fill("Half a na");
  expect(await page.getByTestId("studio-import-project").count()).toBe(0);
  await page.evaluate("askName(true)");
  // The half name must not turn up in the second question, so the field has to be empty before
  // anything is typed.
  await expect.poll(() => field.inputValue()).toBe("");
  await page.keyboard.type("  Harbour Lights ");
  await page.getByTestId("studio-new-project-create").click();
  await page.evaluate("askName(true)");
  // Blanks count as no name, so Enter gives "skip" and not "create" with an empty name.
  await page.keyboard.type("  ");
  await page.keyboard.press("Enter");
  await page.evaluate("askName(true)");
  await page.getByTestId("studio-import-project").click();
  await page.evaluate("askName(true)");
  // Escape has to meet an open dialog, and the answers are read after it has gone.
  await field.waitFor();
  await page.keyboard.press("Escape");
  await field.waitFor({ state: "detached" });
  expect(await answersOf(page)).toEqual([
    { action: "cancel" },
    { action: "create", name: "Harbour Lights" },
    { action: "skip" },
    { action: "import" },
    { action: "cancel" },
  ]);
});

test("a name that is taken or missing can't be saved", async () => {
  const page = await pages.open("studio");
  const save = page.getByRole("button", { name: "Save" });
  // The page's validation refuses "Bass", so the error is there before anything is typed.
  await page.evaluate('askRename("Bass", false)');
  await page.getByRole("alert").waitFor();
  // All of it is selected.
  await page.keyboard.type("  ");
  // The blanks are trimmed to an empty name, which this request doesn't allow. Enter gives no
  // answer and the dialog stays, so typing goes on behind the blanks: "  Sub " is saved as "Sub".
  await page.keyboard.press("Enter");
  expect(await save.isDisabled()).toBe(true);
  await page.keyboard.type("Sub ");
  await save.click();
  await page.evaluate('askRename("Lead", true)');
  await page.getByRole("dialog", { name: "Rename Lead" }).waitFor();
  // The name is selected, so one Backspace empties the field. Here that may be saved and gives "",
  // while Cancel gives null.
  await page.keyboard.press("Backspace");
  await page.keyboard.press("Enter");
  await page.evaluate('askRename("Lead", true)');
  await page.getByRole("button", { name: "Cancel" }).click();
  expect(await answersOf(page)).toEqual(["Sub", "", null]);
});

test("an agent goes into the project that was chosen, or into a new one", async () => {
  const page = await pages.open("studio");
  const search = page.getByRole("combobox", { name: "Search projects" });
  const name = page.getByRole("textbox", { name: "New project name" });
  await page.evaluate("askProject()");
  // One step down reaches Harbour Lights, as the first answer shows.
  await search.press("ArrowDown");
  await search.press("Enter");
  await page.evaluate("askProject()");
  await search.fill("nothing");
  await page.getByText("No matching projects").waitFor();
  // With no match, Enter leads to the name of a new project and does not answer yet.
  await search.press("Enter");
  await name.waitFor();
  // Escape goes back one step, to the search, and gives no answer. The focus must return too, or a
  // user at the keyboard would be stuck.
  await page.keyboard.press("Escape");
  await name.waitFor({ state: "detached" });
  expect(await search.evaluate((field) => field === document.activeElement)).toBe(true);
  await search.press("Enter");
  await name.press("Enter");
  await page.evaluate("askProject()");
  await page.getByRole("option", { name: "New project" }).click();
  // Nothing is clicked before this, so the name field must have taken the focus by itself.
  await page.keyboard.type(" Kitchen ");
  await page.keyboard.press("Enter");
  await page.evaluate("askProject()");
  await page.getByRole("option", { name: "Harbour Lights" }).dblclick();
  expect(await answersOf(page)).toEqual([
    { action: "select", projectId: "Harbour Lights" },
    { action: "create" },
    { action: "create", name: "Kitchen" },
    { action: "select", projectId: "Harbour Lights" },
  ]);
});

test("a key reaches nothing below a prompt, however soon after it is shown it is pressed", async () => {
  const page = await pages.open("studio");
  await page.evaluate(() => {
    const root = document.documentElement;
    // A mutation observer is called right after the script that changed the page, before the
    // browser handles another key. That is the earliest moment at which a key could follow the
    // dialog.
    const pressEscape = new MutationObserver(() => {
      if (!document.querySelector("[role=dialog]")) return;
      // Stops first, so that a further change while the dialog is still there doesn't press the
      // key again.
      pressEscape.disconnect();
      // The key goes to the root element and not into the dialog, as if the focus had not moved
      // there yet.
      root.dispatchEvent(new KeyboardEvent("keydown", { key: "Escape", bubbles: true }));
      root.dataset.pressed = "";
    });
    pressEscape.observe(root, { childList: true, subtree: true });
  });
  // This request isn't rendered at once, unlike those of the other functions, so the dialog
  // appears in React's own time.
  await page.evaluate("askNameLater()");
  await page.locator("[data-pressed]").waitFor();
  await expect.poll(() => page.getByRole("dialog").count()).toBe(0);
});

test("nothing is lost by Enter, Escape or a press beside the question", async () => {
  const page = await pages.open("studio");
  const dialog = page.getByRole("alertdialog", { name: "Delete?" });
  await page.evaluate('askToDelete("Harbour Lights")');
  await dialog.getByText("Harbour Lights goes.").waitFor();
  // What a screen reader says besides the name.
  const described = await dialog.evaluate((element) => element.ariaDescribedByElements?.[0]?.textContent);
  expect(described).toContain("Harbour Lights goes.");
  // The point is in the corner of the window, beside the dialog. The question must stay open and
  // unanswered.
  await page.mouse.click(5, 5);
  expect(await dialog.count()).toBe(1);
  // Enter and Escape both answer false, which keeps the thing. Just the press on "Delete" gives
  // true.
  await page.keyboard.press("Enter");
  await page.evaluate('askToDelete("Harbour Lights")');
  await page.keyboard.press("Escape");
  await page.evaluate('askToDelete("Harbour Lights")');
  await page.getByRole("button", { name: "Delete" }).click();
  expect(await answersOf(page)).toEqual([false, false, true]);
});

test("a question that names very much shows what it asks, and its buttons", async () => {
  const page = await pages.open("studio");
  // "Harbour Lights, " has 16 characters, so the subject is 8,000 characters long.
  await page.evaluate(`askToDelete("Harbour Lights, ".repeat(500))`);
  const dialog = page.getByRole("alertdialog", { name: "Delete?" });
  const parts = [dialog.getByRole("heading"), dialog.getByRole("button", { name: "Delete" })];
  // Asks what lies at the middle of the part. Outside the window that is null, and under something
  // else it is the other element; both give false.
  const isInView = (part: Element) => {
    const { left, top, width, height } = part.getBoundingClientRect();
    return part.contains(document.elementFromPoint(left + width / 2, top + height / 2));
  };
  expect(await Promise.all(parts.map((part) => part.evaluate(isInView)))).toEqual([true, true]);
});
