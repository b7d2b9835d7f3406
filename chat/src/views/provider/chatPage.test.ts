// The provider as React runs it, in the real browser.
import type { Page } from "playwright-core";
import { afterAll, beforeAll, expect, it } from "vitest";
import { openChatPage } from "./testing/openChatPage.ts";

/**
 * The tests share this one page and run in order. The fourth, for instance, finds "Hi again |
 * Hello!" in the transcript because the second has sent it.
 */
let opened: Awaited<ReturnType<typeof openChatPage>>;
let page: Page;
beforeAll(async () => {
  // A reply after 60 seconds never comes by itself within a test, so that turn has to be stopped.
  // Three seconds leave time to open the dialog and still see the turn end beneath it.
  opened = await openChatPage([
    { when: "^user.*slow", text: "Late.", delayMs: 60_000 },
    { when: "^user.*soon", text: "Ready.", delayMs: 3000 },
    { text: "Hello!" },
  ]);
  page = opened.page;
  await page.getByRole("button", { name: "New Chat" }).waitFor();
});
// When opening the page has failed, there is nothing to close.
afterAll(() => opened?.close());

const press = (name: string) => page.getByRole("button", { name, exact: true }).click();
/**
 * The text becomes part of a regular expression that must match the whole output, which is why
 * callers write the bar between two messages as \\|.
 */
const shows = (text: string) => page.locator("output", { hasText: new RegExp(`^${text}$`) }).waitFor();
const says = (text: string) => page.getByRole("status").filter({ hasText: text }).waitFor();
async function write(text: string) {
  await page.getByLabel("Message").fill(text);
  await press("Send");
}
const focused = () => page.evaluate("document.activeElement?.textContent");

it("sends, names the chat, and keeps each chat's messages apart", async () => {
  await write("Hi");
  await shows("Hi \\| Hello!");
  await page.getByRole("button", { name: "Hi" }).waitFor();
  await press("Other");
  await shows("Old");
  await press("Hi");
  await shows("Hi \\| Hello!");
  expect(opened.errors).toEqual([]);
});

it("asks what is to become of later changes before it goes on from an earlier message", async () => {
  await press("Edit");
  await press("Submit");
  const dialog = page.getByRole("dialog", { name: "Submit from a previous message?" });
  await dialog.waitFor();
  await expect.poll(focused).toBe("Cancel");
  await page.keyboard.press("Escape");
  await dialog.waitFor({ state: "detached" });
  await press("Submit");
  await page.getByText("Don't Ask Again").click();
  await page.keyboard.press("Shift+Enter");
  await shows("Hi again \\| Hello!");
  expect(await page.evaluate("localStorage.getItem('ravo.historical-message-edit.action')")).toBe("keep");
  expect(opened.errors).toEqual([]);
});

it("asks before a revert overwrites later edits", async () => {
  await press("Force");
  const dialog = page.getByRole("dialog", { name: "Force revert?" });
  await dialog.waitFor();
  expect(await dialog.getByRole("listitem").allTextContents()).toEqual([
    "Automation that was deleted",
    "Clip that was deleted",
    "Clip that was deleted",
    "Track Lead",
  ]);
  await dialog.getByText("What you recorded in these clips is deleted:").waitFor();
  await dialog.getByText("are deleted with them:").waitFor();
  await dialog.getByText("come back:").waitFor();
  const stops = [];
  // The focus is noted before the key is pressed, so the list starts with where the dialog has put
  // it. The third entry shows that Tab goes from the last button back to the first.
  for (const key of ["Tab", "Tab", "Tab", "Shift+Tab"]) {
    stops.push(await focused());
    await page.keyboard.press(key);
  }
  // What was recorded is asked about every time.
  expect(stops).toEqual(["Cancel", "Force revert", "Cancel", "Force revert"]);
  await page.keyboard.press("Escape");
  await dialog.waitFor({ state: "detached" });
});

it("asks before a project is left at work, and says what was stopped", async () => {
  await write("slow");
  await says("busy");
  await press("Leave");
  const dialog = page.getByRole("dialog", { name: "Agent generation in progress" });
  await dialog
    .getByText("1 generation still running in this project. Switching to Elsewhere will cancel it.", { exact: true })
    .waitFor();
  await expect.poll(focused).toBe("Stay");
  // Enter presses the focused Stay, so the turn is still running afterwards and has to be ended
  // with Stop.
  await page.keyboard.press("Enter");
  await dialog.waitFor({ state: "detached" });
  await press("Stop");
  await shows("Hi again \\| Hello! \\| slow \\| User cancelled request");
  await says("idle");
  expect(opened.errors).toEqual([]);
});

it("says so when the agent finishes before the user has decided", async () => {
  await press("Other");
  await write("soon");
  await says("busy");
  await press("Leave");
  const dialog = page.getByRole("dialog", { name: "Agent generation in progress" });
  await dialog.getByText("The agent has finished meanwhile. Switching to Elsewhere cancels nothing.").waitFor();
  await page.keyboard.press("Escape");
  await dialog.waitFor({ state: "detached" });
});

it("ends a turn that the studio's own end has cut off, also while no chat is open", async () => {
  // The probe resolves to a function, which can't be handed out of the browser. It is therefore
  // kept as a global there, and the poll below calls it by name until no turn is left.
  await page.evaluate("probe.openWithLeftTurn().then((count) => { globalThis.countTurns = count; })");
  await expect.poll(() => page.evaluate("countTurns()")).toBe(0);
});
