/*
 * Opens dialogs in a running studio and acts on them as a person would, then compares what the
 * call resolves to with the button, path or null expected. The tests of the first group share one
 * window and one temporary folder, so an open dialog or a new file left by one test is there for
 * the next. Their usual path is to call a dialog without awaiting it, wait until its text is
 * drawn, press keys or click, and await the answer last. The three tests after that group cover
 * the other ways to an answer: the system's dialogs, a test's own answerer, and standard error.
 */
import { mkdirSync, readdirSync, symlinkSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { afterAll, beforeAll, describe, expect, it, onTestFinished, vi } from "vitest";
import { createDialogs, FOLDER_REQUESTS } from "./dialogs.ts";
import { debugPage } from "./page/debugPage.ts";
import { removeTemporaryFolders, startStudio, type TestStudio, temporaryFolder } from "./testing/startStudio.ts";

// Stands outside the group, so it runs after the group's own afterAll: the studio has quit before
// its folders go.
afterAll(removeTemporaryFolders);

describe("dialogs drawn in the window", () => {
  let studio: TestStudio;
  const folder = temporaryFolder();
  beforeAll(async () => {
    // The files are empty because the dialogs look at names and kinds, not contents. notes.txt
    // falls outside the audio filter. The capitals in kick.WAV make the tests that expect it
    // depend on a match that ignores case.
    writeFileSync(join(folder, "take.wav"), "");
    writeFileSync(join(folder, "notes.txt"), "");
    mkdirSync(join(folder, "drums"));
    writeFileSync(join(folder, "drums", "kick.WAV"), "");
    studio = await startStudio(`<h1>Studio</h1><button id="pad">Kick</button>`);
  });
  afterAll(() => studio.quit());

  // The page runs in a frame and the dialogs are drawn in the document around it, hence `top`.
  // With last-of-type, a question drawn after the file dialog is the one that is found. The script
  // becomes a function body, so it needs a `return` to give a value back.
  const inDialog = (script: string) =>
    studio.evaluate(`(() => { const dialog = top.document.querySelector("dialog:last-of-type"); ${script} })()`);
  // The whole text must match, so “Open” doesn't hit a longer label. Without a match, find gives
  // undefined and the click throws, which fails the test at once instead of waiting. The label is
  // put between double quotes as it is, so it can't contain one.
  const click = (label: string) =>
    inDialog(
      `[...dialog.querySelectorAll("button, li > span")].find(({ textContent }) => textContent === "${label}").click()`,
    );
  // Before the dialog is drawn the text is undefined, which fails the expectation and makes
  // waitFor try again.
  const shows = (text: string) =>
    vi.waitFor(async () => expect(await inDialog("return dialog?.innerText")).toContain(text));
  // Waits for the folder that the path bar marks as current. A name in the list isn't enough for
  // that, as “drums” is also shown while its parent is open.
  const isAt = (folderName: string) =>
    vi.waitFor(async () =>
      expect(await inDialog(`return dialog.querySelector(".way [aria-current]").textContent`)).toBe(folderName),
    );
  // The order counts: a saved name without one of these extensions gets the first, so “mix”
  // becomes “mix.wav”, while “New.flac” stays as it is.
  const filters = [{ name: "Audio", extensions: ["wav", "flac"] }];

  it("answers the chosen button, and the cancel button for Escape", async () => {
    const box = {
      type: "question",
      title: "The studio",
      message: "Restart now?",
      detail: "It takes a moment.",
      buttons: ["Restart", "Later"],
    } as const;
    // `as const` makes the buttons a readonly tuple; the spread hands over a new mutable array at
    // each call.
    const ask = () => studio.desktop.dialogs.message({ ...box, buttons: [...box.buttons] }, studio.window);
    // Not awaited here: the promise settles once a button is chosen, and that happens further
    // down.
    const first = ask();
    await shows("It takes a moment.");
    // What a screen reader says of it.
    expect(await inDialog("return [dialog.ariaLabel, dialog.ariaDescribedByElements[0].textContent]")).toEqual([
      "Restart now?",
      "It takes a moment.",
    ]);
    await click("Restart");
    expect(await first).toBe(0);
    const second = ask();
    await shows("Restart now?");
    // Sent through the browser's debugging protocol, since a KeyboardEvent made by a script
    // doesn't set off what the browser itself does for a key.
    await debugPage(studio.window.page).ask("Input.dispatchKeyEvent", {
      type: "rawKeyDown",
      key: "Escape",
      code: "Escape",
      windowsVirtualKeyCode: 27,
    });
    // The box names no cancelButton, so Escape counts as the last button, “Later”, at index 1.
    expect(await second).toBe(1);
  });

  it("keeps the browser's own commands away as the page does", async () => {
    const answer = studio.desktop.dialogs.message(
      { type: "question", message: "Save?", buttons: ["Yes"] },
      studio.window,
    );
    await shows("Save?");
    const isTaken = (key: string) => {
      const keys = JSON.stringify({ key, ctrlKey: true, metaKey: false, bubbles: true, cancelable: true });
      // dispatchEvent gives false when a listener called preventDefault, so the negation is true
      // for a key that the dialog has taken. That works only because the event is cancelable.
      return inDialog(`return !dialog.dispatchEvent(new top.KeyboardEvent("keydown", ${keys}))`);
    };
    expect([await isTaken("p"), await isTaken("c")]).toEqual([true, false]);
    await click("Yes");
    // The window is shared, so the dialog has to be over before the next test looks for its own.
    await answer;
  });

  it("keeps all keys from the page below, also when the clicked button has gone or the page asks for the focus", async () => {
    // The listener stays in the shared page, and lastKey stays unset as long as no key gets
    // through to it.
    await studio.evaluate("void addEventListener('keydown', ({ key }) => { window.lastKey = key; })");
    // mix.wav doesn't exist, so startPlace climbs to the nearest folder, drums, and passes
    // “mix.wav” on as the name.
    const chosen = studio.desktop.dialogs.saveFile({ title: "Export", startPath: join(folder, "drums", "mix.wav") });
    await isAt("drums");
    // The last button of the path bar is drums itself, the second to last its parent. Going there
    // draws the bar anew, and the button that had the focus is gone when the first Delete arrives.
    await inDialog(
      `const above = dialog.querySelector(".way button:nth-last-of-type(2)"); above.focus(); above.click()`,
    );
    await shows("take.wav");
    const key = { type: "rawKeyDown", key: "Delete", code: "Delete", windowsVirtualKeyCode: 46 };
    await debugPage(studio.window.page).ask("Input.dispatchKeyEvent", key);
    // The second way to lose the keys: a script in the page takes the focus while the dialog is
    // open.
    await studio.evaluate(`document.getElementById("pad").focus()`);
    await debugPage(studio.window.page).ask("Input.dispatchKeyEvent", key);
    expect(await studio.evaluate("window.lastKey ?? null")).toBeNull();
    await click("Cancel");
    expect(await chosen).toBeNull();
  });

  it("gives the focus back to what had it in the page", async () => {
    const focused = () => studio.evaluate("document.activeElement.id");
    await studio.evaluate(`document.getElementById("pad").focus()`);
    const message = studio.desktop.dialogs.message(
      { type: "question", message: "Go on?", buttons: ["Yes", "No"] },
      studio.window,
    );
    await shows("Go on?");
    await click("No");
    await message;
    // Polled, because the answer can arrive before the focus has moved back.
    await vi.waitFor(async () => expect(await focused()).toBe("pad"));
    const files = studio.desktop.dialogs.openFiles({ title: "Import", startPath: folder, filters, kind: "file" });
    await shows("take.wav");
    await click("Cancel");
    await files;
    await vi.waitFor(async () => expect(await focused()).toBe("pad"));
  });

  it("opens files of the wanted kind, also from another folder", async () => {
    // “gone” doesn't exist, so the dialog opens in the folder above it.
    const chosen = studio.desktop.dialogs.openFiles({
      title: "Import",
      startPath: join(folder, "gone"),
      filters,
      kind: "file",
    });
    await shows("take.wav");
    expect(await inDialog("return dialog.innerText")).not.toContain("notes.txt");
    // Setting selectedIndex from a script fires no event, so the change has to be announced by
    // hand.
    const showType = (index: number) =>
      inDialog(`
        const types = dialog.querySelector("select");
        types.selectedIndex = ${index};
        types.dispatchEvent(new Event("change"))`);
    await showType(1);
    await shows("notes.txt");
    await showType(0);
    await click("drums");
    // With a folder marked, Open goes into it and the question stays open. The second Open, with a
    // file marked, gives the answer.
    await click("Open");
    await shows("kick.WAV");
    await click("kick.WAV");
    await click("Open");
    expect(await chosen).toEqual([join(folder, "drums", "kick.WAV")]);
  });

  it("says so when a folder has only files of other kinds", async () => {
    const bundles = [{ name: "Bundle", extensions: ["corbundle"] }];
    const startPath = join(folder, "drums");
    const chosen = studio.desktop.dialogs.openFiles({ title: "Import", startPath, filters: bundles, kind: "file" });
    await shows("No file of this kind");
    await click("Cancel");
    // A cancelled openFiles gives an empty list; saveFile turns the same empty list into null.
    expect(await chosen).toEqual([]);
  });

  it("takes Select All for the files that are shown, and never for the dialog's own text", async () => {
    const selectAll = async () => {
      // Modifier 2 is Ctrl. `commands` names the editing command that goes with the key, so text
      // would really be marked if the dialog let it through.
      const keys = { key: "a", code: "KeyA", modifiers: 2, windowsVirtualKeyCode: 65, commands: ["selectAll"] };
      await debugPage(studio.window.page).ask("Input.dispatchKeyEvent", { type: "rawKeyDown", ...keys });
      return inDialog("return top.getSelection().toString()");
    };
    const chosen = studio.desktop.dialogs.openFiles({ title: "Import", startPath: folder, filters, kind: "files" });
    await shows("take.wav");
    expect(await selectAll()).toBe("");
    await click("Open");
    // Nothing was clicked: Select All marked the one file that passes the filter, and neither the
    // drums folder nor notes.txt.
    expect(await chosen).toEqual([join(folder, "take.wav")]);
    const one = studio.desktop.dialogs.openFiles({ title: "Import", startPath: folder, filters, kind: "file" });
    await shows("take.wav");
    expect(await selectAll()).toBe("");
    // With Shift, a click marks the names up to it, as if all of these files were chosen.
    const markNames = "const marked = top.getSelection(); marked.selectAllChildren(dialog.querySelector('ul'))";
    expect(await inDialog(`${markNames}; return marked.toString()`)).toBe("");
    await click("Cancel");
    expect(await one).toEqual([]);
  });

  it("takes the file that has the focus with Enter", async () => {
    const startPath = join(folder, "drums");
    const chosen = studio.desktop.dialogs.openFiles({ title: "Import", startPath, filters, kind: "file" });
    await shows("kick.WAV");
    const key = { type: "rawKeyDown", key: "Enter", code: "Enter", windowsVirtualKeyCode: 13 };
    // No click comes first, so this also shows that the file has the focus as soon as the folder
    // is listed.
    await debugPage(studio.window.page).ask("Input.dispatchKeyEvent", key);
    expect(await chosen).toEqual([join(startPath, "kick.WAV")]);
  });

  it("saves in a folder that is reached and opened by keyboard alone", async () => {
    const press = (key: string, windowsVirtualKeyCode: number, modifiers = 0) => {
      // The key's name also serves as its code, which holds for Tab and Enter but wouldn't for
      // letters.
      const event = { type: "rawKeyDown", key, code: key, windowsVirtualKeyCode, modifiers };
      return debugPage(studio.window.page).ask("Input.dispatchKeyEvent", event);
    };
    const saved = studio.desktop.dialogs.saveFile({ title: "Export", startPath: join(folder, "song.wav"), filters });
    await shows("drums");
    // Modifier 8 is Shift: the focus goes backwards from the name field to the list.
    await press("Tab", 9, 8);
    await press("Enter", 13);
    await isAt("drums");
    // Once the folder is open, the focus returns to the name field. An Enter sent before that
    // would not reach it and so would not save.
    await vi.waitFor(async () => expect(await inDialog("return top.document.activeElement.name")).toBe("name"));
    await press("Enter", 13);
    expect(await saved).toBe(join(folder, "drums", "song.wav"));
  });

  /** As somebody does who doesn't wait for the folder. */
  const OPEN_DRUMS_AND_TYPE = `
    dialog.querySelector("li[data-folder]").dispatchEvent(new MouseEvent("dblclick"));
    dialog.dispatchEvent(new KeyboardEvent("keydown", { key: "l", ctrlKey: true }));`;

  it("takes the typed path of a file, also when a folder was still being read", async () => {
    const chosen = studio.desktop.dialogs.openFiles({ title: "Import", startPath: folder, filters, kind: "file" });
    await shows("take.wav");
    // All of this runs as one script, so the path is typed before the listing of drums can arrive.
    await inDialog(`${OPEN_DRUMS_AND_TYPE}
      const field = dialog.querySelector("nav input");
      field.value = ${JSON.stringify(join(folder, "drums", "kick.WAV"))};
      field.dispatchEvent(new Event("input"))`);
    // Given a file's path, list-folder lists the folder around it and returns the file as chosen.
    await shows("kick.WAV");
    await click("Open");
    expect(await chosen).toEqual([join(folder, "drums", "kick.WAV")]);
  });

  it("chooses the folder that was opened last, also when another one comes late or no path was typed after all", async () => {
    const choose = async (begin: () => Promise<unknown>) => {
      const question = {
        title: "Choose export folder",
        button: "Export Here",
        startPath: folder,
        kind: "folder",
      } as const;
      const chosen = studio.desktop.dialogs.openFiles(question);
      await shows("drums");
      await begin();
      await click("Export Here");
      return chosen;
    };
    // Taken before the spy replaces the property; otherwise the delayed call would end up in the
    // mock again.
    const { "list-folder": listFolder } = FOLDER_REQUESTS;
    const late = Promise.withResolvers<void>();
    const listing = vi.spyOn(FOLDER_REQUESTS, "list-folder");
    onTestFinished(() => listing.mockRestore());
    const openLate = async () => {
      // mockClear forgets the listing made on opening, so result 0 is drums and result 1 the start
      // folder. Only the first call is held back; the second goes straight to the real function.
      listing.mockClear().mockImplementationOnce((...asked) => late.promise.then(() => listFolder(...asked)));
      await inDialog(`
        dialog.querySelector("li[data-folder]").dispatchEvent(new MouseEvent("dblclick"));
        dialog.querySelector(".way [aria-current]").click()`);
      await vi.waitFor(() => expect(listing).toHaveBeenCalledTimes(2));
      // The order is the point: the later request is answered first, then the held one is
      // released. Its late listing of drums must not replace the start folder.
      await listing.mock.results[1]!.value;
      late.resolve();
      await listing.mock.results[0]!.value;
    };
    expect(await choose(openLate)).toEqual([folder]);
    const typeNothing = async () => {
      await inDialog(OPEN_DRUMS_AND_TYPE);
      // The start folder has a row for drums, whereas drums holds just a file, which a folder
      // question doesn't list. No rows means that the old ones have gone.
      await vi.waitFor(async () => expect(await inDialog("return dialog.querySelectorAll('li').length")).toBe(0));
    };
    expect(await choose(typeNothing)).toEqual([join(folder, "drums")]);
  });

  it("chooses a new folder", async () => {
    const options = {
      title: "Choose export folder",
      button: "Export Here",
      startPath: join(folder, "My Song"),
      canCreateFolder: true,
    } as const;
    const chosen = studio.desktop.dialogs.openFiles({ ...options, kind: "folder" });
    await shows("drums");
    await click("New folder");
    const pressEnter = `
      const enter = new KeyboardEvent("keydown", { key: "Enter", bubbles: true, cancelable: true });
      dialog.querySelector(".new-folder").dispatchEvent(enter)`;
    // basename makes “ 1” of “Song / 1”. As that differs from the typed name, refuseSlashes throws
    // rather than silently dropping the first part.
    await inDialog(`dialog.querySelector(".new-folder").value = "Song / 1";${pressEnter}`);
    await shows("A name can’t have a “/” in it.");
    // mkdir is called without `recursive`, so an existing folder gives EEXIST instead of passing
    // for a new one.
    await inDialog(`dialog.querySelector(".new-folder").value = "drums";${pressEnter}`);
    await shows("There is already a file or folder with this name.");
    await inDialog(`dialog.querySelector(".new-folder").value = "My Song";${pressEnter}`);
    await vi.waitFor(() => expect(readdirSync(folder)).toContain("My Song"));
    // The dialog moves into the folder it made, and Export Here answers with the folder that is
    // open. Clicking sooner could answer with the parent.
    await isAt("My Song");
    await click("Export Here");
    expect(await chosen).toEqual([join(folder, "My Song")]);
  });

  it("takes the whole name of a new file: typed over the one that stands there, or with its path", async () => {
    const save = () =>
      studio.desktop.dialogs.saveFile({ title: "Export", startPath: join(folder, "song.wav"), filters });
    const type = (text: string) => debugPage(studio.window.page).ask("Input.insertText", { text });
    const named = save();
    await shows("take.wav");
    // Replaces the whole “song.wav”. If the extension were left unmarked, the result would be
    // “Name.wav.wav”.
    await type("Na");
    // It takes over a word of an input method.
    await inDialog(`dialog.querySelector("[name=name]").dispatchEvent(
      new KeyboardEvent("keydown", { key: "Enter", keyCode: 229, bubbles: true }))`);
    // If the Enter above had saved, the answer would already be “Na.wav”.
    await type("me.wav");
    await click("Save");
    expect(await named).toBe(join(folder, "Name.wav"));
    const placed = save();
    await shows("take.wav");
    await inDialog(`dialog.dispatchEvent(new KeyboardEvent("keydown", { key: "l", ctrlKey: true }))`);
    await inDialog(`dialog.querySelector("nav input").focus()`);
    // New.flac isn't there yet. list-folder takes it for a file because of its extension, and so
    // opens drums instead of reporting a missing folder.
    await type(join(folder, "drums", "New.flac"));
    await click("Save");
    expect(await placed).toBe(join(folder, "drums", "New.flac"));
  });

  it("saves under a name with its extension, and asks before it replaces a file", async () => {
    const saved = studio.desktop.dialogs.saveFile({ title: "Export", startPath: join(folder, "take"), filters });
    await shows("take.wav");
    // “take” becomes “take.wav”, which exists, so a question follows.
    await click("Save");
    await shows("Replace “take.wav”?");
    await click("Keep file");
    expect(await inDialog("return dialog.contains(top.document.activeElement)")).toBe(true);
    mkdirSync(join(folder, "stems.wav"));
    // The link leads nowhere. saveTarget uses lstat, which sees the link itself; stat would fail
    // here and the name would seem free.
    symlinkSync(join(folder, "nowhere"), join(folder, "link.wav"));
    for (const name of ["stems", "link"]) {
      await inDialog(`dialog.querySelector("[name=name]").value = "${name}"`);
      await click("Save");
      await shows(`“${name}.wav” is a folder or a link`);
    }
    await inDialog(`dialog.querySelector("[name=name]").value = "mix"`);
    const typeFolder = (name: string) =>
      inDialog(`
        dialog.dispatchEvent(new KeyboardEvent("keydown", { key: "l", ctrlKey: true }));
        dialog.querySelector("nav input").value = ${JSON.stringify(join(folder, name))}`);
    await typeFolder("gone");
    await click("Save");
    await shows("There is no such file or folder.");
    // U+FFFD stands for letters that couldn't be decoded. A missing folder with it in its path
    // gets advice to rename, not the plain message that there is no such folder.
    await typeFolder("Ch\uFFFDre");
    await click("Save");
    await shows("Rename the folder");
    await inDialog(`dialog.querySelector(".places button").click()`);
    // wayTo stops at the home folder and calls it “Home”, whatever its real name is.
    await isAt("Home");
    expect(await inDialog("return dialog.innerText")).not.toContain("There is no such");
    await typeFolder("drums");
    // basename gives “2”, not “1/2”, so the name is refused and its field is marked as the invalid
    // one, not the path field.
    await inDialog(`dialog.querySelector("[name=name]").value = "1/2"`);
    await click("Save");
    await shows("A name can’t have a “/” in it.");
    expect(await inDialog(`return dialog.querySelector("[aria-invalid]").name`)).toBe("name");
    await inDialog(`dialog.querySelector("[name=name]").value = "mix"`);
    await click("Save");
    expect(await saved).toBe(join(folder, "drums", "mix.wav"));
    // Without a startPath the dialog begins in the home folder.
    const cancelled = studio.desktop.dialogs.saveFile({ title: "Export" });
    await shows("Export");
    await click("Cancel");
    expect(await cancelled).toBeNull();
  });
});

it("saves under a name with its extension also from a system's dialog, and asks before that replaces a file", async () => {
  const folder = temporaryFolder();
  writeFileSync(join(folder, "take.wav"), "");
  mkdirSync(join(folder, "stems.wav"));
  // One name for each time the system's dialog is asked. “take” leads to the question about
  // take.wav, “stems” to a refusal, and “mix v1.2” gets “.wav” because its “2” is not a known
  // extension.
  const typed = ["take", "stems", "mix v1.2"];
  const asked: string[] = [];
  const dialogs = createDialogs({
    system: () => ({
      files: async () => [join(folder, typed.shift()!)],
      async message({ message, buttons }) {
        asked.push(message);
        // Gives 1 for the replace question, and anything but 0 means asking for a file again. The
        // refusal has just an OK button, so this gives -1, which is a number too and also leads
        // back to the file dialog.
        return buttons.indexOf("Keep file");
      },
    }),
    home: folder,
    // With no page and no window of its own to ask in, each message falls through to the system's.
    connectionFor: () => undefined,
    askInOwnWindow: async () => undefined,
  });
  const saved = dialogs.saveFile({ title: "Export", filters: [{ name: "Audio", extensions: ["wav", "flac"] }] });
  expect(await saved).toBe(join(folder, "mix v1.2.wav"));
  expect(asked).toEqual(["Replace “take.wav”?", expect.stringContaining("“stems.wav” is a folder or a link")]);
});

it("lets a test answer in a person's place", async () => {
  const questions: unknown[] = [];
  const studio = await startStudio("", {
    answerDialog(question) {
      questions.push(question);
      // The kind of value decides: a message takes a number as its answer and a file question an
      // array. Other values leave the dialog to a person.
      return "message" in question ? 1 : ["/music/song.mid"];
    },
  });
  const { dialogs } = studio.desktop;
  expect(await dialogs.message({ type: "info", message: "Ready", buttons: ["OK", "Later"] })).toBe(1);
  expect(await dialogs.saveFile({ title: "Export" })).toBe("/music/song.mid");
  await dialogs.error("Could not start", "Disk full");
  expect(questions).toMatchObject([
    { message: { message: "Ready" } },
    { files: { kind: "save" } },
    { message: { type: "error" } },
  ]);
  await studio.quit();
});

it("says on standard error what no window can show", async () => {
  const printed = vi.spyOn(console, "error").mockImplementation(() => {});
  let shown: Promise<unknown> | undefined;
  const studio = await startStudio("", {}, ({ dialogs }) => {
    const asked = dialogs.message({ type: "warning", message: "Damaged", buttons: ["Open the copy", "Quit"] });
    // Kept for later rather than awaited, so the callback returns while both dialogs are pending.
    shown = Promise.all([dialogs.error("Could not start", "Disk full"), asked]);
  });
  // error drops the index it gets. The warning has no cancelButton, so the last button, “Quit” at
  // 1, is the answer when nobody can choose.
  expect(await shown).toEqual([undefined, 1]);
  // error passes its title as the message too, and the repeated text is printed once. With a
  // single button there is nothing to choose, so the sentence about choosing is left out.
  expect(printed).toHaveBeenCalledWith("Could not start\n\nDisk full");
  expect(printed).toHaveBeenCalledWith(
    "Damaged\n\nNo window can be opened here to choose (“Open the copy”, “Quit”). Start again where one can.",
  );
  printed.mockRestore();
  await studio.quit();
});
