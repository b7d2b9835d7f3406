// Real keys in the real browser: which of them the browser handles by itself is half of the rules.
import { join } from "node:path";
import type { AppCommand, CommandId } from "@corvane/agent";
import type { Browser, Page } from "playwright-core";
import { build, type Rolldown } from "vite";
import { afterAll, beforeAll, beforeEach, expect, test } from "vitest";
import { launchBrowser, openPage } from "../testing/index.ts";
import type * as keyboardModule from "./index.ts";

/**
 * The two constants exist in the page alone: keyboard is the global that the built script assigns,
 * and log is set by bindCommands. Code may touch them inside functions handed to evaluate, but not
 * in the test process itself.
 */
declare const keyboard: typeof keyboardModule;
declare const log: string[];

let browser: Browser;
let page: Page;
/**
 * Built once and added to a fresh page for each test, so that what the modules remember, such as
 * held keys and the places of the focus, starts empty.
 */
let script: string;

beforeAll(async () => {
  // One self-contained script can be injected without loading modules. Since the entry is the
  // index, the tests can call what that exports and nothing else.
  const lib = { entry: join(import.meta.dirname, "index.ts"), formats: ["iife" as const], name: "keyboard" };
  const built = await build({ configFile: false, logLevel: "warn", build: { lib, write: false, minify: false } });
  // With write off, Vite hands the output back instead of storing it. A library build gives an
  // array with one entry for a format, and here there is a single format, whose first chunk is the
  // whole script.
  script = (built as Rolldown.RolldownOutput[])[0]!.output[0].code;
  browser = await launchBrowser();
});
afterAll(() => browser?.close());

beforeEach(async () => {
  await page?.close();
  page = await openPage(await browser.newContext());
  // The order matters to the tests that use Tab: Mute, Solo, the input, then the slider. The menu
  // item has tabindex -1, so Tab passes it by and only a script focuses it. The empty-looking
  // paragraph is where tests put their own elements.
  await page.setContent(
    `<button onclick="log.push('Mute')">Mute</button> <button onclick="log.push('Solo')">Solo</button>
    <div role="menuitem" tabindex="-1" onkeydown="log.push('menu item')">Rename</div> <input> <p>Words</p>
    <div role="slider" tabindex="0">Volume</div>`,
  );
  await page.addScriptTag({ content: script });
  // The commands need the script's global, so they are bound after it was added. The clock is
  // stopped last, and the tests start at 0.
  await page.evaluate(bindCommands);
  await setTime(0);
});

/** In milliseconds. It stands still, however slow the machine is. */
const setTime = (now: number) =>
  page.evaluate((time) => {
    // Both clocks have to change together: keepFocus measures its 1500 ms with performance.now,
    // while keepDoubleClick compares the timeStamp of two events. Frames and timers still run by
    // the real clock, which is why tests poll or wait for a focus that is handed back.
    performance.now = () => time;
    Object.defineProperty(Event.prototype, "timeStamp", { configurable: true, get: () => time });
  }, now);

/** Runs in the page. Every command writes its id and its source into the log. */
function bindCommands() {
  // This array is the page's log as well. The commands write into it through this variable, so it
  // must be emptied in place and not replaced.
  const lines: string[] = [];
  // Fills in what most cases don't care about. With no keys, a command can be reached through
  // dispatchCommand alone.
  const command = (id: CommandId, rest: Partial<AppCommand>): AppCommand => ({
    id,
    label: id,
    keys: [],
    scope: "workspace",
    feature: "projects",
    run: ({ source }) => void lines.push(`${id} ${source}`),
    ...rest,
  });
  // A run that rejects shows where its error goes: the message is expected to come back through
  // notify, as a warning.
  const failing = () => Promise.reject(new Error("The disk is full"));
  // A run may return a function that ends what it began. Record uses this one, so that the log
  // shows when a key is let go.
  const hold = () => {
    lines.push("begin");
    return () => void lines.push("end");
  };
  // Several of these are built to collide or to be refused. X belongs to the settings and to the
  // mix view, "nonsense" is no chord, the mix export hangs on a flag that is off, and undo is
  // disabled as long as the log contains "undone".
  const commands = [
    command("app.about", { scope: "app", signedOut: "allowed" }),
    command("app.settings", { keys: ["Mod+,", "X", "nonsense"], scope: "app", typing: "allowed" }),
    command("audio.import", { keys: ["I"], run: failing }),
    command("edit.copy", { keys: ["Mod+C"], native: "copy", surfaces: { arrangement: "" } }),
    command("edit.delete", { keys: ["Backspace", "Delete"] }),
    command("edit.deselect", { keys: ["Escape"] }),
    command("edit.insert", { keys: ["Enter"], repeat: false }),
    command("edit.paste", { keys: ["Mod+V"], native: "paste" }),
    command("edit.select-all", { keys: ["Mod+A"], native: "selectAll", run: undefined }),
    command("edit.undo", { keys: ["Mod+Z"], native: "undo", enabled: () => !lines.includes("undone") }),
    command("export.mix", { keys: ["M"], flag: "mixing" }),
    command("notes.move-octave-up", { keys: ["Mod+ArrowUp"] }),
    command("notes.move-up", { keys: ["ArrowUp"] }),
    command("transport.play-stop", { keys: ["Space", "Shift+Space"], scope: "app", repeat: false, preempt: true }),
    command("transport.record", { keys: ["R"], preempt: true, run: hold }),
    command("view.show-mix", { keys: ["X"], scope: "editors" }),
  ];
  const scope = { workspace: true, editors: true, focusTarget: "arrangement" as const };
  // The scope lies on the page's global object and is read anew with each call of readScope. A
  // test can therefore put another one in its place without binding the commands again.
  Object.assign(globalThis, { log: lines, scope });
  keyboard.bindKeyboardCommandContext({
    bindings: Object.fromEntries(commands.map((each) => [each.id, each])),
    readScope: () => (globalThis as unknown as { scope: typeof scope }).scope,
    isFlagEnabled: () => false,
    context: {
      navigateToProject: async () => {},
      notify: (tone, message) => void lines.push(`${tone}: ${message}`),
      nativeEdit: async (action) => void lines.push(`native ${action}`),
    },
  });
}

const focusedText = () => page.evaluate(() => document.activeElement?.textContent);
const press = async (...keys: string[]) => {
  for (const key of keys) await page.keyboard.press(key);
};
/** A field that wasn't there when the last text was typed. */
async function enterName() {
  await page.evaluate(() => {
    // The field goes into the paragraph, so the first input stays in the page together with what
    // was typed in it. The undo tests need both at once.
    document.querySelector("p")!.innerHTML = "<input aria-label=Name value=Bass>";
  });
  const name = page.getByRole("textbox", { name: "Name" });
  await name.focus();
  return name;
}
/**
 * Takes the lines out of the same array and leaves it empty, so an expectation sees just what has
 * happened since the last call. It also removes "undone", which enables undo again.
 */
const takeLog = () => page.evaluate(() => log.splice(0));
/**
 * Without a source, the log shows "ui". The answer says whether the command was carried out.
 */
const dispatch = (id: CommandId, source?: "menu" | "menu-accelerator") =>
  page.evaluate(([each, from]) => keyboard.dispatchCommand(each!, from), [id, source] as const);

test("a key runs the command that fits best, and none that may not run", async () => {
  await press("x", "m", "Control+z", "i");
  expect(await takeLog()).toEqual(["view.show-mix key", "edit.undo key", "warning: The disk is full"]);
  // With the editors out of scope, X falls back to the settings. Undo is disabled by the line
  // "undone", and Control+Shift+Z is bound to nothing: Shift that is held too much is no match for
  // Mod+Z.
  await page.evaluate(() => void Object.assign(globalThis, { scope: { workspace: true, editors: false } }));
  await page.evaluate(() => void log.push("undone"));
  await press("x", "Control+z", "Control+Shift+z");
  expect(await takeLog()).toEqual(["undone", "app.settings key"]);

  // A scope of null leaves only what is allowed while signed out. X and Space do nothing then, and
  // the settings are refused from the menu, too.
  await page.evaluate(() => void Object.assign(globalThis, { scope: null }));
  await press("x", "Space");
  expect([await dispatch("app.about", "menu"), await dispatch("app.settings", "menu")]).toEqual([true, false]);
  expect(await takeLog()).toEqual(["app.about menu"]);
});

test("the focused editor comes first, and may pass", async () => {
  const remove = await page.evaluateHandle(() => {
    let answers = 0;
    // The first call logs and returns nothing, which counts as done. The second returns "pass",
    // and so the general command gets its turn.
    const copy = () => (answers++ ? "pass" : void log.push("clip copied"));
    return keyboard.registerFocusSurface("arrangement", { current: { "edit.copy": copy } });
  });
  await press("Control+c", "Control+c");
  // The handle keeps the function that registerFocusSurface returned inside the page. After it is
  // called, the copy goes to the general command at once.
  await remove.evaluate((each) => each());
  expect([await dispatch("edit.copy"), await takeLog()]).toEqual([
    true,
    ["clip copied", "edit.copy key", "edit.copy ui"],
  ]);
});

test("text is edited by the browser", async () => {
  const input = page.getByRole("textbox");
  await input.focus();
  // I, Space and R are shortcuts elsewhere, but here they are written into the field. Control+C
  // stays with the browser and logs nothing. The settings still open, since that command allows
  // typing.
  await press("i", "Space", "r", "Control+c", "Control+,");
  expect([await input.inputValue(), await takeLog()]).toEqual(["i r", ["app.settings key"]]);
  // The press on the menu has taken the focus from the field.
  await page.evaluate(() => (document.activeElement as HTMLElement).blur());
  expect(await dispatch("edit.copy", "menu")).toBe(true);
  // A button that has the focus ends the claim of the field that was edited before: the same menu
  // entry now means the command.
  await page.getByRole("button", { name: "Mute" }).focus();
  await dispatch("edit.copy", "menu");
  // For selected text of the page, the menu has to ask for a native copy, while the key is left to
  // the browser. That is why the two copies add a single line to the log.
  await page.getByText("Words").selectText();
  await dispatch("edit.copy", "menu");
  await press("Control+c");
  expect(await takeLog()).toEqual(["native copy", "edit.copy menu", "native copy"]);

  // What is selected in a field stays so when the field is left.
  await input.selectText();
  await page.getByRole("button", { name: "Mute" }).focus();
  await press("Control+c");
  expect(await takeLog()).toEqual(["edit.copy key"]);
  // Back in the field, undo belongs to the browser again. It takes back the typed "i r", and no
  // command is logged.
  await input.focus();
  await press("Control+z");
  expect([await input.inputValue(), await takeLog()]).toEqual(["", []]);
});

test("Select All means a text that is edited, or what an editor makes of it, but never the page", async () => {
  const selected = () => page.evaluate(() => window.getSelection()?.toString());
  // The command has no run here and no editor is registered, so nothing may happen. The browser's
  // own default would mark the whole page.
  await page.keyboard.press("Control+A");
  expect(await selected()).toBe("");
  await page.locator("input").fill("Verse");
  await page.keyboard.press("Control+A");
  // An empty field afterwards proves two things: Control+A had selected the text, and Delete went
  // to the field and not to the command.
  await page.keyboard.press("Delete");
  expect(await page.locator("input").inputValue()).toBe("");
});

test("an undo with nothing to take back leaves the field alone that was edited last", async () => {
  const input = page.getByRole("textbox");
  await input.focus();
  await press("5");
  await page.getByRole("button", { name: "Mute" }).focus();
  // Disables undo, so that the key finds nothing to run. The browser must not step in with its own
  // undo, which could take back the 5 and move the focus into the field.
  await page.evaluate(() => void log.push("undone"));
  await press("Control+z");
  const focused = await page.evaluate(() => document.activeElement?.tagName);
  expect([await input.inputValue(), focused]).toEqual(["5", "BUTTON"]);
});

test("Enter and Space press a button that was reached by keyboard, and play after a click", async () => {
  // After Tab, Enter and Space press Mute. Shift+Space isn't a press of a button, and plays
  // although the focus is still there.
  await press("Tab", "Enter", "Space", "Shift+Space");
  expect(await takeLog()).toEqual(["Mute", "Mute", "transport.play-stop key"]);
  await page.getByRole("button", { name: "Mute" }).click();
  // What the arrows move isn't the focus.
  await press("ArrowDown", "Space", "Enter");
  expect(await takeLog()).toEqual(["Mute", "transport.play-stop key", "edit.insert key"]);
  // Tab goes on from the button that was clicked, and makes the keys the button's again.
  await press("Tab", "Space");
  expect(await takeLog()).toEqual(["Solo"]);
  // A button that has greyed out under the focus has nothing to press.
  const solo = page.getByRole("button", { name: "Solo" });
  // Unlike disabled, aria-disabled leaves the focus where it is. Space would be lost on the
  // button, so it plays instead.
  await solo.evaluate((button) => button.setAttribute("aria-disabled", "true"));
  await press("Space");
  expect(await takeLog()).toEqual(["transport.play-stop key"]);
  await solo.evaluate((button) => button.removeAttribute("aria-disabled"));
  // The menu moves the focus by itself.
  await press("ArrowDown");
  await page.getByRole("menuitem").focus();
  await press("Space");
  expect(await takeLog()).toEqual(["menu item"]);
  await page.getByRole("button", { name: "Solo" }).click();
  // A script has moved the focus right after a click, where keys would normally go to the studio.
  // focusOnPurpose is what makes Space press the button all the same.
  await page.evaluate(() => keyboard.focusOnPurpose(document.querySelector("button")!));
  await press("Space");
  expect(await takeLog()).toEqual(["Solo", "Mute"]);
  await page.getByRole("textbox").focus();
  // Tab leads from the field to the slider. Arrow and Enter are kept for it and log nothing, but a
  // slider has no use for Space, which plays.
  await press("Tab", "ArrowUp", "Enter", "Space");
  expect(await takeLog()).toEqual(["transport.play-stop key"]);
});

test.each([
  ["Space", "transport.play-stop key"],
  ["Enter", "edit.insert key"],
])("%s that is held runs its command, and doesn't press what was clicked last", async (key, command) => {
  await page.getByRole("button", { name: "Mute" }).click();
  // Going down three times without coming up is one press with two repeats. Both commands have
  // repeat off, so they run once. The key's release counts too: a browser presses a focused button
  // when Space comes up.
  for (let time = 0; time < 3; time++) await page.keyboard.down(key);
  await page.keyboard.up(key);
  expect(await takeLog()).toEqual(["Mute", command]);
});

test("arrows, Delete and Enter stay with what was reached by keyboard, unless that is an editor", async () => {
  await page.evaluate(() => {
    document.body.insertAdjacentHTML(
      "beforeend",
      `<div tabindex="0">Edge</div><div tabindex="0" data-editor-keys>Notes</div>`,
    );
  });
  const edit = async () => {
    // One key of each kind: an arrow, an arrow with Control, a removal key and Enter. The answers
    // below are either the whole set of commands, what the focused element did, or nothing.
    await press("ArrowUp", "Control+ArrowUp", "Backspace", "Enter");
    return takeLog();
  };
  const commands = ["notes.move-up key", "notes.move-octave-up key", "edit.delete key", "edit.insert key"];
  await press("Tab");
  expect(await edit()).toEqual(["Mute"]);
  // Focus-visible alone isn't enough. An element that was clicked may match it as well, and is
  // told apart by its data-clicked attribute.
  const hasRing = () => page.evaluate(() => document.activeElement!.matches(":focus-visible:not([data-clicked])"));
  expect(await hasRing()).toBe(true);
  await page.evaluate(() => keyboard.giveKeysToEditor());
  expect(await edit()).toEqual(commands);
  expect(await hasRing()).toBe(false);
  // From the slider, Tab goes to "Edge" and then to "Notes". The first two keep the keys and do
  // nothing with them. The last has data-editor-keys, so there they become commands although Tab
  // has led to it.
  await page.getByRole("slider").focus();
  expect(await edit()).toEqual([]);
  await press("Tab");
  expect(await edit()).toEqual([]);
  await press("Tab");
  expect(await edit()).toEqual(commands);
  const mute = page.getByRole("button", { name: "Mute" });
  await mute.click();
  expect(await edit()).toEqual(["Mute", ...commands]);
  // As from a menu that the click has opened.
  await page.getByRole("menuitem").focus();
  await press("ArrowDown");
  // Mute was clicked before the menu had the focus. Getting it back by script, after an arrow key
  // in the menu, must not make it look as if it had been reached by keyboard.
  await mute.focus();
  await takeLog();
  expect(await edit()).toEqual(commands);
  // As from a dialog that a click has opened, and in which Tab was used.
  await press("Tab");
  // The focus comes back without a ring. That alone takes back what Tab has set before, as
  // isGoingByTab confirms below.
  await mute.evaluate((button) => button.focus({ focusVisible: false } as FocusOptions));
  expect(await edit()).toEqual(commands);
  expect(await page.evaluate(() => keyboard.isGoingByTab())).toBe(false);
});

test("a focus that is lost goes back, and Enter and Backspace don't become commands meanwhile", async () => {
  const enterAndBackspace = async () => {
    await press("Enter", "Backspace");
    return takeLog();
  };
  // Mute becomes the place before the field, and so the one to which the focus returns. The clock
  // stands at 0 until it is set to 2000, which is past the 1500 ms for which both keys are held.
  await page.getByRole("button", { name: "Mute" }).click();
  await page.locator("input").click();
  await takeLog();
  // As a name's field does when it is done.
  await page.evaluate(() => document.querySelector("input")!.blur());
  await expect.poll(focusedText).toBe("Mute");
  expect(await enterAndBackspace()).toEqual([]);
  await setTime(2000);
  expect(await enterAndBackspace()).toEqual(["edit.insert key", "edit.delete key"]);
  // Nobody corrects a name with that.
  await press("Delete", "Enter");
  expect(await takeLog()).toEqual(["edit.delete key", "edit.insert key"]);

  await page.evaluate(() => {
    document.querySelector("p")!.innerHTML = "<span><button>Drums</button></span><span><button>Bass</button></span>";
  });
  await page.getByRole("button", { name: "Drums" }).click();
  // The row with "Drums" was the first in its paragraph. What is first there now is the row with
  // "Bass", so its button gets the focus.
  await page.evaluate(() => document.querySelector("p span")!.remove());
  await expect.poll(focusedText).toBe("Bass");
  expect(await enterAndBackspace()).toEqual([]);
  // The clock hasn't moved since the focus was handed on, so time can't have ended the hold. The
  // press on an empty spot does.
  await page.mouse.click(600, 500);
  expect(await enterAndBackspace()).toEqual(["edit.insert key", "edit.delete key"]);

  // Who had clicked it goes on in the studio, and not at its neighbour.
  await page.evaluate(() => {
    document.querySelector("p")!.innerHTML = "<span><button>Drums</button></span><span><button>Bass</button></span>";
  });
  await page.getByRole("button", { name: "Drums" }).click();
  await press("ArrowUp");
  await page.evaluate(() => document.querySelector("p span")!.remove());
  await expect.poll(focusedText).toBe("Bass");
  await press("ArrowUp");
  expect(await takeLog()).toEqual(["notes.move-up key", "notes.move-up key"]);

  // Of a long list only some rows are there, and others by the time when one has gone.
  await page.evaluate(() => {
    const rows = ["Drums", "Bass", "Keys", "Lead"];
    document.querySelector("p")!.innerHTML = rows
      .map((name, index) => `<span style="reading-order: ${index + 5}"><button>${name}</button></span>`)
      .join("");
  });
  // The row of "Bass" has the reading order 6 and the second place. When two rows have gone,
  // "Keys" has the order 6 and comes first. No remaining row has an order below 6, so the first
  // one is taken; counting by the old place would have led to "Lead".
  await page.getByRole("button", { name: "Bass" }).click();
  await page.evaluate(() => {
    const [drums, bass, keys, lead] = document.querySelectorAll<HTMLElement>("p span");
    drums!.remove();
    bass!.remove();
    keys!.style.setProperty("reading-order", "6");
    lead!.style.setProperty("reading-order", "7");
  });
  await expect.poll(focusedText).toBe("Keys");
});

test.each(["the row goes", "the button is greyed out"])(
  "Tab goes on from where the focus was lost: %s",
  async (how) => {
    await page.evaluate(() => {
      const row = "<span><button>Gone</button></span>";
      // Between "Before" and the row lie a question's button and a slider, and neither may get the
      // focus by itself. The row is the last in its parent, so it has no next one, and the slider
      // isn't a row of its kind.
      document.querySelector("p")!.innerHTML =
        `<button>Far</button><i><button>Before</button><button data-answer>Approve</button><b class=pan role=slider tabindex=0></b>${row}</i>`;
    });
    const [far, gone] = [page.getByRole("button", { name: "Far" }), page.getByRole("button", { name: "Gone" })];
    await press("Tab");
    // "Far" had the focus just before. Without the rule for Tab, it would get the focus back, and
    // whoever goes on with Tab would have to walk the way again.
    await far.focus();
    await gone.focus();
    await gone.evaluate((button: HTMLButtonElement, how) => {
      if (how === "the row goes") return button.parentElement!.remove();
      // As when a dialog gives the focus back to what has opened it.
      button.disabled = true;
      button.blur();
    }, how);
    await expect.poll(focusedText).toBe("Before");
    // The focus isn't put on "Approve" by script, but Tab still reaches it as the browser's next
    // control.
    await press("Tab");
    expect(await focusedText()).toBe("Approve");
  },
);

test("the keys are the studio's again after Enter in a field that was reached with Tab", async () => {
  await page.evaluate(() => {
    const field = document.querySelector("input")!;
    field.onkeydown = ({ key }) => key === "Enter" && field.blur();
  });
  // Three times Tab leads to the field, past Mute and Solo. Enter makes the field let go while it
  // is still in the page: its user is done with it, and so Solo gets the focus without the keys.
  await press("Tab", "Tab", "Tab", "9", "Enter");
  await expect.poll(() => page.evaluate(() => document.activeElement?.textContent)).toBe("Solo");
  // Enter is still held back, and neither Enter nor Space may press Solo. The other two keys run
  // their commands.
  await press("Enter", "Space", "ArrowUp");
  expect(await takeLog()).toEqual(["transport.play-stop key", "notes.move-up key"]);
});

test("Enter pressed twice in a field is no command, however late the next frame comes", async () => {
  await page.evaluate(() => {
    // No frame comes at all, so the step that hands the focus back doesn't run. The second Enter
    // can be caught only if the hold has begun with the focusout itself.
    window.requestAnimationFrame = () => 0;
    const field = document.querySelector("input")!;
    field.onkeydown = ({ key }) => key === "Enter" && field.blur();
  });
  await page.locator("input").click();
  // The arrow key isn't held, and it ends the hold for the others. The last Enter is a command
  // again although no time has passed.
  await press("9", "Enter", "Enter", "ArrowUp", "Enter");
  expect(await takeLog()).toEqual(["notes.move-up key", "edit.insert key"]);
});

test("the keys are the studio's again after a choice from a list that a click has opened", async () => {
  await page.evaluate(() => {
    document.querySelector("p")!.innerHTML =
      "<select><option>4/4</option><option>3/4</option><option>6/8</option></select>";
  });
  const list = page.getByRole("combobox");
  await list.click();
  // The choice fires a change, on which keepFocus takes the focus from the list. Otherwise the
  // ArrowUp below would go back to 4/4.
  await press("ArrowDown", "Enter");
  await expect.poll(() => list.inputValue()).toBe("3/4");
  await takeLog();
  await press("Control+z", "ArrowUp", "Space");
  expect(await takeLog()).toEqual(["edit.undo key", "notes.move-up key", "transport.play-stop key"]);
  expect(await list.inputValue()).toBe("3/4");
  // Also when nothing was chosen.
  await list.click();
  // No change comes here. The list is left on the keyup of Escape, once it is seen to be closed.
  await press("Escape");
  await takeLog();
  await press("ArrowUp", "Space");
  expect(await takeLog()).toEqual(["notes.move-up key", "transport.play-stop key"]);
  expect(await list.inputValue()).toBe("3/4");
  // With Tab it stays, as long as somebody is choosing.
  await page.locator("input").focus();
  await press("Tab", "ArrowDown");
  expect([await list.inputValue(), await takeLog()]).toEqual(["6/8", []]);
  // It has no text that the browser could take back.
  await press("Control+z");
  expect(await takeLog()).toEqual(["edit.undo key"]);
});

test("a field that is greyed out while its value is taken over has the keys again behind it", async () => {
  await page.evaluate(() => {
    document.querySelector("p")!.innerHTML = "<select><option>Low</option><option>Safe</option></select>";
    const list = document.querySelector("select")!;
    // Disabling the list in its own change takes the focus from it at once, before the arrow key
    // is over.
    list.onchange = () => {
      list.disabled = true;
    };
  });
  const list = page.getByRole("combobox");
  const hasFocus = () => list.evaluate((element) => document.activeElement === element);
  await page.locator("input").focus();
  await press("Tab", "ArrowDown");
  // The field before the list is passed over, since who leaves a field by key is done with typing.
  // Solo is the nearest control in front of the list that can be focused.
  await expect.poll(() => page.evaluate(() => document.activeElement?.textContent)).toBe("Solo");
  // Removing the attribute wakes the observer in goBackOnceUsable. It moves the focus back because
  // Solo still has it; somebody who had gone elsewhere would be left alone.
  await list.evaluate((element) => element.removeAttribute("disabled"));
  await expect.poll(hasFocus).toBe(true);
});

test("a list that lies in the page leaves undo to the studio, and an open menu's doesn't", async () => {
  for (const [kind, commands] of [
    ["found", ["edit.undo key"]],
    ["popup", []],
  ] as const) {
    await page.evaluate((name) => {
      // Both rows have the same role and the same tabindex, so the class alone makes the
      // difference.
      document.querySelector("p")!.innerHTML = `<div role=listbox tabindex=0 class=${name}></div>`;
    }, kind);
    await page.getByRole("listbox").focus();
    await press("Control+z");
    expect(await takeLog(), kind).toEqual(commands);
  }
});

test("what is typed on in a field that others have taken away is no command", async () => {
  // The 9 has to be the last key before the field goes: it marks the focus as lost in the middle
  // of a word, and then all plain keys are held, not just Enter and Backspace.
  await press("Tab", "Tab", "Tab", "9");
  await page.locator("input").evaluate((field) => field.remove());
  await expect.poll(() => page.evaluate(() => document.activeElement?.textContent)).toBe("Solo");
  await takeLog();
  // Every held key starts the 1500 ms anew. Those at 1000 reach to 2500 and so cover the ones at
  // 2000, which reach to 3500. Space at 4000 is free again.
  for (const time of [1000, 2000]) {
    await setTime(time);
    await press("r", "x", "Space");
  }
  expect(await takeLog()).toEqual([]);
  await setTime(4000);
  await press("Space");
  expect(await takeLog()).toEqual(["transport.play-stop key"]);
});

test("an undo in a number takes back what was typed there, or else what was done before", async () => {
  await page.evaluate(() => {
    document.querySelector("p")!.innerHTML = "<input type=number value=4>";
  });
  const number = page.getByRole("spinbutton");
  await number.focus();
  await takeLog();
  // The number was focused but not changed, so the browser has nothing of it to take back and the
  // command runs. After the 5, the same key stays with the field.
  await press("Control+z");
  expect(await takeLog()).toEqual(["edit.undo key"]);
  await press("5", "Control+z");
  expect([await number.inputValue(), await takeLog()]).toEqual(["4", []]);
});

test("an undo in a name in which nothing was typed yet takes back what was done before", async () => {
  await page.getByRole("textbox").focus();
  // Leaves a history in the first field. The browser's own undo in the new one could reach back
  // into it, and that is what the next lines rule out.
  await press("5", "Backspace");
  const name = await enterName();
  await takeLog();
  await press("Control+z");
  expect(await takeLog()).toEqual(["edit.undo key"]);
  await press("5", "Control+z");
  expect([await name.inputValue(), await takeLog()]).toEqual(["Bass", []]);
});

test("an undo in a text of which all is taken back leaves other texts alone, and the song", async () => {
  const message = page.getByRole("textbox");
  await message.focus();
  await press("5", "Backspace");
  const name = await enterName();
  // What was typed again after it was deleted leaves an earlier text to go back to.
  await press("a", "b", "Control+a", "Backspace", "c");
  // The name has gone from "Bass" to "abBass", to nothing and to "c". The first undo ends at
  // "abBass" and the second at "Bass". The last two find nothing more of this field and must
  // change neither the other one nor the song.
  const seen: string[] = [];
  for (let times = 0; times < 4; times++) {
    await press("Control+z");
    seen.push(await name.inputValue());
  }
  expect(seen).toEqual(["abBass", "Bass", "Bass", "Bass"]);
  // While a longer name is typed over the old one, it is just as long for a moment.
  await press("Control+a", "a", "b", "c", "d", "e", "Control+z", "Control+z");
  expect(await name.inputValue()).toBe("Bass");
  // The first field is still empty, so its deleted 5 wasn't brought back, and no command ran for
  // the surplus undo.
  expect([await page.getByRole("textbox").first().inputValue(), await takeLog()]).toEqual(["", []]);
  await press("Control+Shift+z");
  expect(await name.inputValue()).toBe("abcde");
  await press("Control+z");
  // What lies behind a dialog is left alone from the menu, too.
  await page.evaluate(async () => {
    // The layer is modal while undo comes from the menu, and is closed right after. Neither the
    // command nor a native undo may show in the log.
    const close = keyboard.pushEscapeHandler(() => {}, { modal: true });
    await keyboard.dispatchCommand("edit.undo", "menu");
    close();
  });
  expect(await takeLog()).toEqual([]);
  // A click in the menu isn't meant for a text any more.
  await dispatch("edit.undo", "menu");
  expect([await name.inputValue(), await takeLog()]).toEqual(["Bass", ["edit.undo menu"]]);
  // Nor is the key, for who comes back there.
  await message.first().focus();
  // The focus was in another field meanwhile. The history of the name still exists in the browser,
  // but undo now means the song.
  await name.focus();
  await press("Control+z");
  expect([await name.inputValue(), await takeLog()]).toEqual(["Bass", ["edit.undo key"]]);
  // It may have changed by itself before it is typed in, as an open number does when the song's is undone.
  await name.evaluate((field: HTMLInputElement) => {
    field.value = "Lead";
  });
  await press("a", "Control+z", "Control+z");
  expect([await name.inputValue(), await message.first().inputValue(), await takeLog()]).toEqual(["Lead", "", []]);
});

test("an undo in a field that was emptied by itself takes back what was done before", async () => {
  const message = page.getByRole("textbox");
  await message.focus();
  // Here the field was emptied by key, so undo brings the 5 back. The difference to the next step
  // lies in who has emptied it, not in what it contains.
  await press("5", "Backspace", "Control+z");
  expect([await message.inputValue(), await takeLog()]).toEqual(["5", []]);
  // As sending does.
  await message.evaluate((field: HTMLInputElement) => {
    field.value = "";
  });
  // After a script has set the value, the key and the menu both run the command, and the old text
  // stays away.
  await press("Control+z");
  await dispatch("edit.undo", "menu");
  expect([await message.inputValue(), await takeLog()]).toEqual(["", ["edit.undo key", "edit.undo menu"]]);
});

test("the keys are the studio's again after a slider was pulled or pressed, and the slider's after Tab", async () => {
  await page.evaluate(() => {
    document.querySelector("p")!.innerHTML = "<input type=range aria-label=Level max=10 style='width: 200px'>";
    // As what lies over an editor does.
    document.querySelector("p")!.onclick = (event) => event.stopPropagation();
  });
  const slider = page.getByRole("slider", { name: "Level" });
  // The second click on the same spot changes nothing, so no change event comes. The click itself
  // must give the focus away, and it has to be heard in the capture phase because the paragraph
  // stops it from bubbling.
  for (const x of [40, 40]) {
    await slider.click({ position: { x, y: 8 } });
    await takeLog();
    // The focus is handed back a little later.
    await page.evaluate(() => new Promise((done) => requestAnimationFrame(() => setTimeout(done, 20))));
    await press("Backspace", "Control+z", "ArrowUp", "Space");
    expect(await takeLog()).toEqual([
      "edit.delete key",
      "edit.undo key",
      "notes.move-up key",
      "transport.play-stop key",
    ]);
    // 40 of 200 pixels on a scale up to 10 gives 2. The value would be 3 if ArrowUp had reached
    // the slider.
    expect(await slider.inputValue()).toBe("2");
  }
  await page.locator("input:not([type=range])").first().focus();
  // After Tab, the same key belongs to the slider: it goes from 2 to 3, and no command runs.
  await press("Tab", "ArrowUp");
  expect([await slider.inputValue(), await takeLog()]).toEqual(["3", []]);
  await press("Control+z");
  expect([await slider.inputValue(), await takeLog()]).toEqual(["3", ["edit.undo key"]]);
  // Who sets a level by keyboard hears it meanwhile.
  await press("Space", "Enter");
  expect([await slider.inputValue(), await takeLog()]).toEqual(["3", ["transport.play-stop key"]]);
});

test.each(["slider", "spinbutton"])(
  "Enter and Backspace behind a number typed on a pressed %s do nothing",
  async (role) => {
    await page.getByRole("slider").evaluate((control, role) => control.setAttribute("role", role), role);
    await page.getByText("Volume").click();
    // Digits typed on the control begin a number, to which this Backspace and this Enter still
    // belong. The next pair comes after that Enter and is for the studio again.
    await press("1", "2", "Backspace", "Enter");
    expect(await takeLog()).toEqual([]);
    await press("Enter", "Backspace");
    expect(await takeLog()).toEqual(["edit.insert key", "edit.delete key"]);
  },
);

test.each([
  ["a clicked value", "[role=slider]"],
  ["a page", "body"],
])("what is typed on %s before the field for it is there is no command", async (_, awaiting) => {
  // The mark is put on the slider itself or on the body around it, while the focus is on the
  // slider in both cases. R, paste and Delete are swallowed; Space plays all the same.
  await page.locator(awaiting).evaluate((element) => element.setAttribute("data-awaits-typing", ""));
  await page.getByRole("slider").focus();
  await press("r", "Control+v", "Delete", "Space");
  expect(await takeLog()).toEqual(["transport.play-stop key"]);
});

test("arrow keys pass by what was pressed among the tools, unless that lets one choose with them", async () => {
  await page.evaluate(() => {
    document.querySelector("p")!.innerHTML =
      "<section data-tools><i role=slider tabindex=0>Knob</i> <button data-own-arrows>Pad</button></section><b data-handle tabindex=0>Edge</b>";
    document.querySelector("p")!.onkeydown = (event) => {
      // Shows which element got the key. A name in the log means that the key has reached the
      // paragraph, a command's line that it was taken before.
      log.push(document.activeElement!.textContent!);
      event.preventDefault();
    };
  });
  await page.getByText("Edge").click();
  await press("ArrowUp");
  expect(await takeLog()).toEqual(["notes.move-up key"]);
  const knob = page.getByText("Knob");
  // A ring would say that the arrow keys are the knob's.
  const hasRing = () => knob.evaluate((element) => element.matches(":focus-visible:not([data-clicked])"));
  await knob.click();
  await press("ArrowUp");
  expect(await hasRing()).toBe(false);
  // The pad keeps the arrow keys after a click because of data-own-arrows. The knob beside it,
  // which has no such mark, gets them only after Tab.
  await page.getByText("Pad").click();
  await press("ArrowUp");
  await page.getByRole("textbox").focus();
  await press("Tab", "ArrowUp");
  expect([await hasRing(), await takeLog()]).toEqual([true, ["notes.move-up key", "Pad", "Knob"]]);
});

test("keys that take or make clips leave them alone after a press beside them, until other keys go on with the song", async () => {
  await page.evaluate(() => {
    document.querySelector("p")!.innerHTML =
      "<section data-beside-clips='A device'><b>Picture</b></section><u class=popup>Preset</u><i data-editor-keys tabindex=0>Notes</i>";
  });
  const warning = "warning: A device";
  // In the second round, a popup is pressed after the picture. That press must not count as going
  // back to the clips, so both rounds expect the same.
  for (const names of [["Picture"], ["Picture", "Preset"]]) {
    for (const name of names) await page.getByText(name).click();
    // Playing and undo go through and don't end the refusal. Delete and Enter are both refused,
    // with one warning for the two.
    await press("Space", "Control+z", "Delete", "Enter");
    expect(await takeLog()).toEqual(["transport.play-stop key", "edit.undo key", warning]);
  }
  await press("ArrowUp", "Delete");
  expect(await takeLog()).toEqual(["notes.move-up key", "edit.delete key"]);
  // Nor does the window's menu take them.
  await page.getByText("Picture").click();
  // The menu and its accelerator are refused like the key. A call without a source comes from a
  // control that means the command itself, and runs.
  for (const source of ["menu", "menu-accelerator", undefined] as const) await dispatch("edit.delete", source);
  expect(await takeLog()).toEqual([warning, warning, "edit.delete ui"]);
  await page.getByText("Picture").click();
  // As when a lane is deleted there, and the focus handed on.
  await page.getByText("Notes").focus();
  // The focus has come to the notes by script, which is no sign that somebody meant them. X is
  // another command of the studio, and after it Delete works again.
  await press("Delete", "x", "Delete");
  expect(await takeLog()).toEqual(["warning: A device", "view.show-mix key", "edit.delete key"]);

  await page.getByText("Preset").click();
  // While the popup is there, these keys do nothing and warn of nothing. As soon as it is removed,
  // Delete goes to the clips, since no press beside them came before.
  await press("Delete", "Enter", "Control+d", "Control+v");
  await page.getByText("Preset").evaluate((popup) => popup.remove());
  await press("Delete");
  expect(await takeLog()).toEqual(["edit.delete key"]);
});

test("keys that scroll or leap pass by a pressed control, and scroll the song or the notes", async () => {
  await page.evaluate(() => {
    document.querySelector("p")!.innerHTML =
      `<section data-tools><i role=slider tabindex=0>Knob</i></section><b tabindex=0>Loop</b><u data-editor-keys tabindex=0>Notes</u>
      <div data-page-keys style="height: 100px; overflow: auto"><br style="line-height: 900px">Clips</div>`;
    document.querySelector("i")!.onkeydown = ({ key }) => key !== "Shift" && log.push(key);
  });
  const scrolled = () => page.locator("p div").evaluate((editor) => editor.scrollTop);
  // The knob logs what reaches it, so an empty log shows that it was passed by. Shift is left out
  // there, because pressing a combination sends a keydown for it as well. End comes last and
  // leaves the song scrolled down for the check.
  for (const key of ["Home", "Shift+ArrowUp", "End"]) {
    await page.getByText("Knob").click();
    await press(key);
  }
  expect([(await scrolled()) > 0, await takeLog()]).toEqual([true, []]);
  await page.getByText("Loop").click();
  await press("Home");
  expect(await scrolled()).toBe(0);
  await page.evaluate(() => (document.activeElement as HTMLElement).blur());
  await press("End");
  expect(await scrolled()).toBeGreaterThan(0);
  // The notes scroll by themselves.
  await page.evaluate(() => {
    const scroll = (key: string) => void log.push(`notes ${key}`);
    // This surface scrolls by a function of its own and not by the browser. The focus target in
    // the new scope is what selects it.
    keyboard.registerFocusSurface("piano-roll", { current: { scroll } });
    Object.assign(globalThis, { scope: { workspace: true, editors: true, focusTarget: "piano-roll" } });
  });
  await page.getByText("Notes").click();
  await press("Home");
  // The song keeps the position that End gave it before. Home has gone to the notes alone.
  expect([(await scrolled()) > 0, await takeLog()]).toEqual([true, ["notes Home"]]);
  await page.getByRole("textbox").focus();
  // After Tab, the knob keeps PageDown and also hears the Tab that leaves it. "Loop" keeps its
  // PageDown without logging it. The notes are an editor, so there the key scrolls them.
  await press("Tab", "PageDown", "Tab", "PageDown", "Tab", "PageDown");
  expect(await takeLog()).toEqual(["PageDown", "Tab", "notes PageDown"]);
  // Settings cover both.
  await page.evaluate(() => {
    // The view that is covered comes first in the page but is inert. It must be skipped, so that
    // End scrolls the one in the settings.
    document.querySelector("p")!.innerHTML =
      `<section inert><div data-page-keys></div></section><section tabindex=-1>Settings
      <div data-page-keys style="height: 100px; overflow: auto"><br style="line-height: 900px">Theme</div></section>`;
    Object.assign(globalThis, { scope: { workspace: false, editors: false, focusTarget: "piano-roll" } });
  });
  await page.getByText("Settings").click({ position: { x: 1, y: 1 } });
  await press("End");
  expect(
    await page
      .locator("p div")
      .last()
      .evaluate((view) => view.scrollTop),
  ).toBeGreaterThan(0);
});

test("Escape that closes the field in which it is pressed does no more", async () => {
  await page.evaluate(() => {
    const field = document.querySelector("input")!;
    // The field is gone before the event has finished its way. Judged by the focus at that time,
    // the key would seem to be pressed in the studio and would deselect as well.
    field.onkeydown = ({ key }) => key === "Escape" && field.remove();
  });
  await page.getByRole("textbox").click();
  await press("Escape");
  expect(await takeLog()).toEqual([]);
  await press("Escape");
  expect(await takeLog()).toEqual(["edit.deselect key"]);
});

test("an editor's button that goes leaves the focus beside it, and a view that goes leaves it to the next one", async () => {
  await page.evaluate(() => {
    document.querySelector("p")!.innerHTML =
      "<section data-own-focus><div class='view'><button>View</button><button>8 notes</button></div></section>";
  });
  const focused = () => page.evaluate(() => document.activeElement?.textContent);
  await page.locator("input").focus();
  await press("Tab", "Tab");
  expect(await focused()).toBe("8 notes");
  // The view is still there, so the focus goes to a place that shares it.
  await page.getByRole("button", { name: "8 notes" }).evaluate((button) => button.remove());
  await expect.poll(focused).toBe("View");
  await page.locator("section div").evaluate((view) => {
    view.outerHTML = `<div class="view"><button>Master</button></div>`;
  });
  // Here the focus is expected to stay lost, and polling could succeed before anything had the
  // time to move it. A fixed wait lets a late change show.
  await page.waitForTimeout(100);
  expect(await page.evaluate(() => document.activeElement === document.body)).toBe(true);
  await takeLog();
  // A view has replaced the other one, and nothing was typed. Neither key is held back, although
  // the clock stands still.
  await press("Backspace", "Enter");
  expect(await takeLog()).toEqual(["edit.delete key", "edit.insert key"]);

  // The same view of something else keeps the focus where it was.
  await page.locator("input").focus();
  await press("Tab");
  expect(await focused()).toBe("Master");
  await page.locator("section div").evaluate((view) => {
    // The new view has the class of the old one and a button of the same name, now in second
    // place. The name decides, not the place.
    view.outerHTML = `<div class="view"><button>View</button><button>Master</button></div>`;
  });
  await expect.poll(focused).toBe("Master");
  // A command may have given the keys away before, as when a take begins that brings its track's view.
  await page.evaluate(() => keyboard.giveKeysToEditor());
  await page.locator("section div").evaluate((view) => {
    view.outerHTML = `<div class="view"><button>Master</button></div>`;
  });
  await expect.poll(focused).toBe("Master");
  await takeLog();
  // Master has the focus again, but the keys were given away before. Space has to play, and not to
  // press the button.
  await press("Space");
  expect(await takeLog()).toEqual(["transport.play-stop key"]);

  await page.locator("section").evaluate((section) => {
    section.innerHTML =
      "<div data-editor-keys><button data-editor-keys>Verse</button><button data-editor-keys>Clip</button><button>Edge</button></div>";
  });
  await page.getByRole("button", { name: "Verse" }).click();
  // "Clip" is marked as an editor's own and "Edge" just lies inside the editor. Both were clicked,
  // so when they go the next Enter is a command at once.
  for (const name of ["Clip", "Edge"]) {
    const clicked = page.getByRole("button", { name });
    await clicked.click();
    await clicked.evaluate((button) => button.remove());
    await page.waitForTimeout(100);
    await takeLog();
    await press("Enter");
    expect(await takeLog()).toEqual(["edit.insert key"]);
  }
});

test("Enter makes the next clip at once where a clip's own menu has deleted one", async () => {
  await page.evaluate(() => {
    document.querySelector("p")!.innerHTML =
      "<div data-own-focus data-editor-keys tabindex=-1><i><button data-editor-keys>Verse</button></i><i><button>Clip</button></i></div>";
  });
  await page.getByRole("button", { name: "Verse" }).click();
  await page.getByRole("menuitem").focus();
  await page.evaluate(() => {
    // The menu item had the focus and goes together with the clip. The place before it was that
    // clip, whose surrounding editor is still there: it gets the focus itself, ahead of the
    // neighbouring "Clip", and Enter isn't held.
    document.querySelector("[role=menuitem]")!.outerHTML = "";
    document.querySelector("p i")!.remove();
  });
  await expect.poll(() => page.evaluate(() => document.activeElement?.matches("[data-own-focus]"))).toBe(true);
  await takeLog();
  await press("Enter");
  expect(await takeLog()).toEqual(["edit.insert key"]);
});

test("Escape closes the newest layer, and below a dialog only the application's own commands work", async () => {
  await page.evaluate(() => {
    keyboard.pushEscapeHandler(() => void log.push("below"));
    // The handler has to remove its own layer. Until that happens, the one below doesn't get
    // Escape.
    const close = () => {
      log.push("dialog");
      remove();
    };
    const remove = keyboard.pushEscapeHandler(close, { modal: true });
  });
  // The main menu lies above every dialog.
  expect([await dispatch("edit.undo", "menu"), await dispatch("app.settings", "menu")]).toEqual([false, true]);
  // The first undo is refused because of the dialog, while Space belongs to the whole application
  // and plays. One Escape for each layer follows, and then undo works again.
  await press("Control+z", "Space", "Escape", "Escape", "Control+z");
  expect(await takeLog()).toEqual(["app.settings menu", "transport.play-stop key", "dialog", "below", "edit.undo key"]);
});

test("an open menu and a dialog keep their keys, also when the mouse opened them", async () => {
  const menu = `<div role="menu" tabindex="-1"></div><button id="keep" onclick="log.push('Keep')">Keep</button>`;
  await page.evaluate((html) => document.body.insertAdjacentHTML("beforeend", html), menu);
  // A click on an empty spot makes sure that nothing counts as reached by Tab. The menu must keep
  // its keys by what it is.
  await page.mouse.click(5, 300);
  await page.getByRole("menu").focus();
  await press("Enter", "Space", "Control+z", "Control+,");
  expect(await takeLog()).toEqual(["app.settings key"]);
  await page.evaluate(() => void keyboard.pushEscapeHandler(() => {}, { modal: true }));
  // Focused by script after a click, a button in the studio would lose Space to playing. With a
  // modal layer open, it is pressed.
  await page.locator("#keep").focus();
  await press("Space");
  expect(await takeLog()).toEqual(["Keep"]);
});

test("what a key begins ends with it, also when the window goes away meanwhile", async () => {
  await page.keyboard.down("r");
  expect(await takeLog()).toEqual(["begin"]);
  await page.keyboard.up("r");
  await page.keyboard.down("r");
  // The blur ends the take while R is still down. The keyup that follows must not end it a second
  // time, so the log has a single "end" after the second "begin".
  await page.evaluate(() => void dispatchEvent(new Event("blur")));
  await page.keyboard.up("r");
  expect(await takeLog()).toEqual(["end", "begin", "end"]);
  // Without a key there is no release to wait for, so the end follows at once.
  expect([await dispatch("transport.record"), await takeLog()]).toEqual([true, ["begin", "end"]]);
  // A held key reports itself again.
  await page.keyboard.down("Space");
  await page.keyboard.down("Space");
  expect(await takeLog()).toEqual(["transport.play-stop key"]);
});

test("an instrument takes keys before they are shortcuts", async () => {
  await page.evaluate(() => {
    // Pushing returns the new length, which is above 0, so the handler answers true for X and
    // takes it. For other keys the answer is false, and they go on to the shortcuts.
    const onKeyDown = ({ key }: KeyboardEvent) => key === "x" && log.push("note") > 0;
    const current = { onKeyDown, onKeyUp: () => void log.push("up"), onReleaseAll: () => void log.push("silence") };
    keyboard.registerKeyHandler({ current });
    dispatchEvent(new Event("blur"));
  });
  await press("x", "Control+z");
  // The handler hears of releases even for keys it didn't take: the last two are Z and Control.
  // The "silence" in front comes from the blur.
  expect(await takeLog()).toEqual(["silence", "note", "up", "edit.undo key", "up", "up"]);
  await page.keyboard.down("x");
  // The newer handler would take every key, but the note was begun by the older one. The release
  // has to reach that one, or its note would go on sounding.
  await page.evaluate(() => void keyboard.registerKeyHandler({ current: { onKeyDown: () => true } }));
  await page.keyboard.up("x");
  expect(await takeLog()).toEqual(["note", "up"]);
});

test("the Enter that ends a word of an input method doesn't end the name in which it is written", async () => {
  const heard = await page.evaluate(() => {
    const field = document.querySelector("input")!;
    const keys: string[] = [];
    field.addEventListener("keydown", ({ key }) => keys.push(key));
    // The two presses differ in the key code alone. The one with 229 belongs to the input method
    // and is kept from the field; the plain Enter arrives there.
    for (const keyCode of [229, 13]) {
      field.dispatchEvent(new KeyboardEvent("keydown", { key: "Enter", keyCode, bubbles: true }));
    }
    return keys;
  });
  expect(heard).toEqual(["Enter"]);
});

test("no shortcut runs while a character is put together", async () => {
  await page.evaluate(() => {
    // Either mark is enough to keep the shortcut from running, as browsers don't set both in every
    // case. The last press has neither and runs.
    for (const composing of [{ isComposing: true }, { keyCode: 229 }, {}]) {
      document.body.dispatchEvent(new KeyboardEvent("keydown", { key: "x", bubbles: true, ...composing }));
    }
  });
  expect(await takeLog()).toEqual(["view.show-mix key"]);
});

test("a double click does to one thing what a click does, and nothing to what comes in its place", async () => {
  await page.evaluate(() => {
    const rows = ["A", "B", "C", "D"].map((name) => {
      const row = Object.assign(document.createElement("button"), { textContent: name });
      row.onclick = () => {
        log.push(`${name} deleted`);
        row.remove();
        // In a large song that takes long, and the next press waits for it.
        performance.now = () => 1000;
      };
      return row;
    });
    document.body.prepend(...rows);
  });
  // When A has gone, B lies under the pointer. The second press comes at the same time by the
  // events' clock, so it is swallowed although performance.now has moved on.
  await page.getByRole("button", { name: "A" }).dblclick();
  expect(await takeLog()).toEqual(["A deleted"]);
  await page.getByRole("button", { name: "D" }).focus();
  // Clicks are still being swallowed at this point, until the next press of the pointer. The one
  // that Enter makes has a detail of 0 and passes.
  for (const key of ["Shift+Tab", "Tab", "Enter"]) await page.keyboard.press(key);
  expect(await takeLog()).toEqual(["D deleted"]);
  await page.getByRole("button", { name: "B" }).click();
  // C has moved to where B was. The presses are now 1000 ms apart, more than the 500 that make a
  // double click, so C is deleted as well.
  await setTime(1000);
  await page.getByRole("button", { name: "C" }).click();
  // Mute stays where it is after the first click, so both count.
  await page.getByRole("button", { name: "Mute" }).dblclick();
  expect(await takeLog()).toEqual(["B deleted", "C deleted", "Mute", "Mute"]);
});
