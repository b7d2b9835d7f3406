/*
 * Drives the menu bar of a started studio, then checks the making of menu lines without any
 * window. Keystrokes and mouse events go in through the page's debugger, and scripts evaluated in
 * the page read the results, reaching the bar through `top.document`. One studio and one `chosen`
 * mock serve the whole group, and some tests start from the text and focus that an earlier one has
 * left, so their order matters.
 */
import { afterAll, beforeAll, describe, expect, it, vi } from "vitest";
import type { MenuItem } from "./desktop.ts";
import { createMenu } from "./menu.ts";
import { debugPage } from "./page/debugPage.ts";
import { removeTemporaryFolders, startStudio, type TestStudio } from "./testing/startStudio.ts";

afterAll(removeTemporaryFolders);

describe("the menu in the window", () => {
  let studio: TestStudio;
  const chosen = vi.fn();
  // Each item records its label and whether a key chose it, so that a test can compare the
  // complete list of calls.
  const item = (label: string, more: Partial<MenuItem> = {}): MenuItem => ({
    label,
    click: (event) => chosen(label, event.viaAccelerator),
    ...more,
  });
  const press = async (key: string, modifiers: number) => {
    const { ask } = debugPage(studio.window.page);
    // The key code is taken from the first character, in upper case: "n" gives 78, the code of the
    // N key.
    const parameters = { key, modifiers, windowsVirtualKeyCode: key.toUpperCase().charCodeAt(0) };
    await ask("Input.dispatchKeyEvent", { type: "rawKeyDown", ...parameters });
    await ask("Input.dispatchKeyEvent", { type: "keyUp", ...parameters });
  };
  // Bits of the protocol's modifier field, to be joined with `|`: Ctrl+Shift is 10.
  const [CONTROL, SHIFT] = [2, 8];

  beforeAll(async () => {
    studio = await startStudio(`<input id="field" value="notes">
      <script>addEventListener("keydown", (event) => { if (event.key === "k") event.preventDefault(); })</script>`);
    studio.desktop.menu.set([
      {
        label: "File",
        submenu: [
          item("New Project", { accelerator: "CmdOrCtrl+N", registerAccelerator: false }),
          item("Export", { accelerator: "CmdOrCtrl+Shift+E" }),
          item("Locked", { enabled: false, accelerator: "CmdOrCtrl+L" }),
          item("Taken by the page", { accelerator: "CmdOrCtrl+K" }),
          item("Chat", { type: "checkbox", checked: true }),
        ],
      },
      { label: "Edit", submenu: [{ role: "selectAll" }, { role: "cut" }, { role: "paste" }] },
    ]);
    // The bar is drawn some time after `set` returns. Five lines under File and three under Edit
    // make eight buttons; clicking earlier could find none.
    await vi.waitFor(async () =>
      expect(await studio.evaluate(`top.document.querySelectorAll("[role=menu] button").length`)).toBe(8),
    );
  });
  afterAll(() => studio.quit());

  // The text of a button also holds its keys, so only its beginning is compared. An unknown label
  // makes the script fail, as `find` then gives undefined.
  const click = (label: string) =>
    studio.evaluate(
      `[...top.document.querySelectorAll("#menu-bar button")].find(({ textContent }) => textContent.startsWith("${label}")).click()`,
    );

  it("shows keys and marks, and runs what is clicked", async () => {
    const lines = `[...top.document.querySelectorAll("[role=menu]")][0].innerText`;
    await click("File");
    // Four of the five items have an accelerator, which stands on a line of its own: nine entries.
    expect(((await studio.evaluate(lines)) as string).split(/\s*\n\s*/)).toEqual([
      "New Project",
      "Ctrl+N",
      "Export",
      "Ctrl+Shift+E",
      "Locked",
      "Ctrl+L",
      "Taken by the page",
      "Ctrl+K",
      "Chat",
    ]);
    expect(await studio.evaluate(`top.document.querySelector("[role=menuitemcheckbox]").ariaChecked`)).toBe("true");
    const color = (state: string) =>
      studio.evaluate(`top.getComputedStyle(top.document.querySelector("[role=menu] button:${state}")).color`);
    // No particular colour is expected, only that a disabled item can be told from an enabled one.
    expect(await color("disabled")).not.toBe(await color("enabled"));
    await click("Chat");
    await vi.waitFor(() => expect(chosen.mock.calls).toEqual([["Chat", false]]));
  });

  it("leaves keystrokes to the page, and takes those that it has registered and the page has no use for", async () => {
    // The click on "Chat" from the test before is still recorded.
    chosen.mockClear();
    // Three keystrokes that must choose nothing: the first isn't registered, the second is
    // prevented by the page's own listener, the third belongs to a disabled item. Export comes
    // last, so a wrong choice before it would show up in the list.
    await press("n", CONTROL);
    await press("k", CONTROL);
    await press("l", CONTROL);
    await press("E", CONTROL | SHIFT);
    await vi.waitFor(() => expect(chosen.mock.calls).toEqual([["Export", true]]));
  });

  it("is reached with F10 and the arrow keys", async () => {
    chosen.mockClear();
    // F10 goes to File, the arrows to Edit and back, the first ArrowDown to "New Project" and the
    // second to "Export".
    for (const key of ["F10", "ArrowRight", "ArrowLeft", "ArrowDown", "ArrowDown"]) await press(key, 0);
    expect(await studio.evaluate("top.document.activeElement.innerText")).toMatch(/^Export/);
    // `press` sends no character, and a focused button is activated by the one that Enter types.
    // This counts as choosing from the menu, so `viaAccelerator` is false although a key was used.
    await debugPage(studio.window.page).ask("Input.dispatchKeyEvent", { type: "char", text: "\r", key: "Enter" });
    await vi.waitFor(() => expect(chosen.mock.calls).toEqual([["Export", false]]));
    expect(await studio.evaluate("document.hasFocus()")).toBe(true);
  });

  // "notes" is selected and cut, which leaves the field empty; pasting twice gives "notesnotes".
  // The wait after Cut keeps Paste from running before the text has gone.
  it("edits the text that the page has in hand", async () => {
    await studio.evaluate("field.focus()");
    await click("Select All");
    await click("Cut");
    await vi.waitFor(async () => expect(await studio.evaluate("field.value")).toBe(""));
    await click("Paste");
    await click("Paste");
    await vi.waitFor(async () => expect(await studio.evaluate("field.value")).toBe("notesnotes"));
    // The first Escape closes the menu, the second leaves the bar, and the field has the focus
    // again.
    for (const key of ["F10", "ArrowDown", "Escape", "Escape"]) await press(key, 0);
    expect(await studio.evaluate("document.activeElement === field")).toBe(true);
    const { ask } = debugPage(studio.window.page);
    // Shift+Tab goes backwards from the field, and must not end on an item of the bar.
    const tab = { key: "Tab", code: "Tab", windowsVirtualKeyCode: 9, modifiers: SHIFT };
    await ask("Input.dispatchKeyEvent", { type: "rawKeyDown", ...tab });
    expect(await studio.evaluate("top.document.activeElement.role")).not.toBe("menuitem");
    // On its way round, Tab may leave the page for a moment. What is pressed then is meant for the page all the same.
    await studio.evaluate("void addEventListener('keydown', ({ key }) => { window.lastKey = key; })");
    // Puts the focus on the outer document, outside the page's frame. The key still has to arrive
    // at the listener that was added inside the page.
    await studio.evaluate("top.document.activeElement.blur(), top.focus()");
    await press("r", 0);
    expect(await studio.evaluate("window.lastKey")).toBe("r");
    // The next test expects the focus to return to this field.
    await studio.evaluate("field.focus()");
  });

  it("gives the keys back to the page when a click has opened it, and another click or Escape closes it", async () => {
    const { ask } = debugPage(studio.window.page);
    // Real mouse events instead of the script's `click()`, which moves no focus: here the focus
    // has to leave the page and come back. The point lies on the first button of the bar.
    const click = async () => {
      for (const type of ["mousePressed", "mouseReleased"]) {
        await ask("Input.dispatchMouseEvent", { type, x: 20, y: 10, button: "left", clickCount: 1 });
      }
    };
    const isOpen = () => studio.evaluate("top.document.querySelector('[aria-expanded=true]') !== null");
    const escapeKey = { key: "Escape", code: "Escape", windowsVirtualKeyCode: 27 };
    // Each round opens the menu with a click and closes it in another way, first with a second
    // click, then with Escape.
    for (const close of [click, () => ask("Input.dispatchKeyEvent", { type: "rawKeyDown", ...escapeKey })]) {
      await click();
      expect(await isOpen()).toBe(true);
      await close();
      expect(await isOpen()).toBe(false);
      expect(await studio.evaluate("document.activeElement === field && document.hasFocus()")).toBe(true);
    }
    // A menu that is made anew under the pointer would open.
    await ask("Input.dispatchMouseEvent", { type: "mouseMoved", x: 400, y: 300 });
  });

  it("stays open when the page reports a new state, and closes level by level", async () => {
    const template = (enabled: boolean): MenuItem[] => [
      { label: "View", submenu: [item("Undo", { enabled }), { label: "Developer", submenu: [item("Reload")] }] },
    ];
    const open = `[...top.document.querySelectorAll("[aria-expanded=true]")].map(({ innerText }) => innerText)`;
    const focused = `top.document.activeElement.innerText`;
    studio.desktop.menu.set(template(true));
    // Until the new menu is drawn there is no "View" to click and the script throws, so the click
    // is tried again.
    await vi.waitFor(() => click("View"));
    // Down to "Undo", down to "Developer", then right into its submenu, where "Reload" gets the
    // focus.
    for (const key of ["F10", "ArrowDown", "ArrowDown", "ArrowRight"]) await press(key, 0);
    expect([await studio.evaluate(open), await studio.evaluate(focused)]).toEqual([["View", "Developer"], "Reload"]);
    studio.desktop.menu.set(template(false));
    // Once "Undo" is disabled the new template has been drawn. Without this wait the next check
    // could pass on the old bar.
    await vi.waitFor(async () =>
      expect(await studio.evaluate(`top.document.querySelector("#menu-bar :disabled")?.innerText`)).toBe("Undo"),
    );
    expect([await studio.evaluate(open), await studio.evaluate(focused)]).toEqual([["View", "Developer"], "Reload"]);
    await press("Escape", 0);
    expect([await studio.evaluate(open), await studio.evaluate(focused)]).toEqual([["View"], "Developer"]);
    // One Escape closes "View", the other gives the focus back to the page.
    await press("Escape", 0);
    await press("Escape", 0);
    expect([await studio.evaluate(open), await studio.evaluate("document.hasFocus()")]).toEqual([[], true]);
  });

  it("has the colours that the page has at the time", async () => {
    const COLORS = `(({ documentElement, body }) =>
      [getComputedStyle(documentElement).colorScheme, getComputedStyle(body).backgroundColor])(top.document)`;
    // Two rounds, since the bar has to follow a change and not just take over the colours it
    // started with.
    for (const colors of [
      ["light", "rgb(236, 236, 234)"],
      ["dark", "rgb(17, 16, 15)"],
    ]) {
      await studio.evaluate(`document.body.style.background = "${colors[1]}"`);
      await studio.evaluate(`document.documentElement.style.colorScheme = "${colors[0]}"`);
      await vi.waitFor(async () => expect(await studio.evaluate(COLORS)).toEqual(colors));
    }
  });
});

it("leaves out what can't be chosen here, and the lines that stood around it", () => {
  // Lines are made without a browser, so both callbacks can be empty.
  const menu = createMenu({ redraw: () => {}, runRole: () => {} });
  const separator: MenuItem = { type: "separator" };
  menu.set([
    {
      label: "App",
      submenu: [
        separator,
        { role: "services" },
        separator,
        { role: "quit" },
        separator,
        { role: "hide" },
        { label: "x", visible: false },
        separator,
      ],
    },
  ]);
  // Services, hide and the invisible item drop out, which leaves two separators on either side of
  // Quit. Those before it have nothing above them, the second after it follows another, and the
  // last is taken off the end. The label comes from the role.
  expect(menu.lines()[0].lines.map(({ label }) => label)).toEqual(["Quit"]);
  menu.set([{ label: "File", submenu: [{ label: "New" }, separator, separator, { label: "Exit" }] }]);
  expect(menu.lines()[0].lines.map(({ type }) => type)).toEqual(["normal", "separator", "normal"]);
});
