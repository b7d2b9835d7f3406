/*
 * Opens the studio's link in a real browser that the studio didn't start, and checks both ends:
 * what the tab shows and what the main process hears. The tab's own document is the frame around
 * the page, so the tests reach the page itself through `frames[0]`. They go from the link and its
 * single use over files, clipboard and menu to a browser that fails to start and a question asked
 * before the page is there.
 */
import { existsSync, mkdirSync, readdirSync, readFileSync, writeFileSync } from "node:fs";
import { basename, dirname, join } from "node:path";
import { afterAll, afterEach, beforeEach, expect, it, vi } from "vitest";
import { type BrowserProcess, startBrowser } from "./browser/browserProcess.ts";
import type { Preventable } from "./desktop.ts";
import { findBrowser } from "./findBrowser.mjs";
import { removeTemporaryFolders, startStudio, temporaryFolder } from "./testing/startStudio.ts";

afterAll(removeTemporaryFolders);

// No test inherits the display of the machine it runs on. The one that needs a display names it
// itself, and the stubs are undone after each test.
beforeEach(() => {
  vi.stubEnv("DISPLAY", "");
  vi.stubEnv("WAYLAND_DISPLAY", "");
});
afterEach(() => vi.unstubAllEnvs());

type Ask = (method: string, parameters: object) => ReturnType<BrowserProcess["ask"]>;

/** A person's own, of which the studio knows nothing. */
function startOtherBrowser() {
  // The profile is new and empty, so no cookie of an earlier run can open the page in place of the
  // link.
  const { ask, stop } = startBrowser({
    program: findBrowser()!,
    profile: temporaryFolder(),
    isHeadless: true,
    switches: new Map(),
    onEvent: () => {},
  });
  return {
    stop,
    // With `flatten`, the tab's commands travel on the browser's one connection and are told apart
    // by the session id, which the returned function adds to each.
    async open(url: string): Promise<Ask> {
      const { targetId } = await ask("Target.createTarget", { url });
      const { sessionId } = await ask("Target.attachToTarget", { targetId, flatten: true });
      return (method, parameters) => ask(method, parameters, sessionId);
    },
  };
}

/**
 * Tries again until the text is there, because pages load in their own time. An expression that
 * throws, say because the frame is still missing, yields no value and counts as another failed
 * try.
 */
const shows = (tab: Ask, expression: string, text: string) =>
  vi.waitFor(async () => expect((await tab("Runtime.evaluate", { expression })).result.value).toContain(text));

/**
 * The title turns into "hello" only after a call has gone to the main process and come back, so
 * the tests read it as the sign that page and studio are connected.
 */
const HTML = `<input type="file" id="field"><input id="text"><script>
  field.onchange = () => channel.send("picked", channel.filePath(field.files[0]));
  channel.invoke("echo", "hello").then((words) => (document.title = words[0]));
</script>`;

it.skipIf(process.platform !== "linux")("opens in any browser with a link that works once", async () => {
  const userData = temporaryFolder();
  // Laid down before the start, as an earlier run would have left it; the studio has to clear it
  // away.
  const leftover = join(userData, "given-files", "of a run that was killed");
  mkdirSync(leftover, { recursive: true });
  const studio = await startStudio(HTML, { isHeadless: false, userData });
  const picked = vi.fn();
  studio.desktop.requests.handle("echo", (_, ...words) => words);
  studio.desktop.requests.onMessage("picked", (_, path) => picked(path));
  const link = studio.desktop.pageLink()!;
  const gone = vi.fn();
  studio.window.page.on("gone", gone);

  const { open, stop } = startOtherBrowser();
  const tab = await open(link);
  await shows(tab, "frames[0].document.title", "hello");
  await vi.waitFor(() => expect(existsSync(leftover)).toBe(false));
  // The application sees the page under its own scheme, although the browser loaded it over HTTP.
  expect(studio.window.page.address()).toBe("testapp://app/");
  // That browser shows nobody its console, so the page itself does.
  const said = vi.fn();
  studio.window.page.on("console", ({ level, text }) => said(level, text));
  // The error is thrown from a timer so that nobody catches it; thrown directly, it would come
  // back as the result of the evaluation. The warning's two arguments are expected as one text,
  // joined by a space.
  const expression = `frames[0].eval("console.warn('low', new Error('disk')); setTimeout(() => { throw new Error('lost') })")`;
  await tab("Runtime.evaluate", { expression });
  await vi.waitFor(() => expect(said).toHaveBeenCalledWith("error", expect.stringContaining("lost")));
  expect(said).toHaveBeenCalledWith("warning", "low Error: disk");
  // The same browser already has the cookie by now, and still the used link is refused. The
  // refused tab must not push out the first one either, hence the check that follows.
  await shows(await open(link), "document.body.textContent", "This link has been used");
  expect(gone).not.toHaveBeenCalled();

  // Another tab takes over, and a reload of it stays; a page of another port gets neither the studio nor its place.
  const address = new URL("/", link).href;
  // Leaves the page and thereby frees its place. The new tab then opens the bare address, for
  // which the cookie is enough.
  await tab("Page.navigate", { url: "about:blank" });
  await vi.waitFor(() => expect(gone).toHaveBeenCalled());
  const other = await open(address);
  await shows(other, "frames[0].document.title", "hello");
  await other("Page.reload", {});
  await shows(other, "frames[0].document.title", "hello");
  // The first tab comes back and takes the place from `other`, which has to say so instead of
  // staying connected.
  await tab("Page.navigate", { url: address });
  await shows(tab, "frames[0].document.title", "hello");
  await shows(other, "document.body.textContent", "opened in another tab");

  // That browser keeps a file's path to itself, so the application gets a copy.
  const file = join(temporaryFolder(), "tåke.wav");
  writeFileSync(file, "RIFF");
  // The id belongs to the element in the page as it is loaded now. It is used again for the second
  // file, so the tab must not be reloaded in between.
  const { result } = await tab("Runtime.evaluate", { expression: "frames[0].document.querySelector('#field')" });
  await tab("DOM.setFileInputFiles", { files: [file], objectId: result.objectId });
  await vi.waitFor(() => expect(picked).toHaveBeenCalled());
  const [copy] = picked.mock.calls[0];
  // Same name and same content, but another path than the original's.
  expect([basename(copy), readFileSync(copy, "utf8"), copy === file]).toEqual(["tåke.wav", "RIFF", false]);
  // What can't be written, as on a full disk, would only take room.
  const nameThatNoDiskTakes = `frames[0].eval("Object.defineProperty(File.prototype, 'name', { value: 'a'.repeat(300) })")`;
  await tab("Runtime.evaluate", { expression: nameThatNoDiskTakes });
  const second = join(temporaryFolder(), "second.wav");
  writeFileSync(second, "RIFF");
  await tab("DOM.setFileInputFiles", { files: [second], objectId: result.objectId });
  await vi.waitFor(() => expect(picked).toHaveBeenLastCalledWith(""));
  // Each copy lies in a folder of its own, so the folder above holds just that of the first copy
  // if the failed one left nothing behind.
  expect(readdirSync(dirname(dirname(copy)))).toEqual([basename(dirname(copy))]);

  await tab("Browser.grantPermissions", { permissions: ["clipboardReadWrite", "clipboardSanitizedWrite"] });
  await tab("Page.bringToFront", {});
  // Writing to the clipboard needs a focused document, so it happens in the outer one first. Only
  // then does the focus move to the text field, where the paste is to arrive.
  const copyWords = `navigator.clipboard.writeText("a few words").then(() => frames[0].document.querySelector("#text").focus())`;
  await tab("Runtime.evaluate", { expression: copyWords, awaitPromise: true });
  studio.window.page.edit("paste");
  await shows(tab, "frames[0].document.querySelector('#text').value", "a few words");

  const hold = vi.fn((event: Preventable) => event.preventDefault());
  // Holds back the quit that closing the window sets off, so that the studio is still there to be
  // looked at. It listens only once, so `studio.quit()` below isn't held.
  studio.desktop.app.once("before-quit", hold);
  studio.desktop.menu.set([{ label: "File", submenu: [{ role: "close" }] }]);
  // The menu bar belongs to the frame and not to the page, so it is looked up without `frames[0]`.
  await shows(tab, "document.querySelector('#menu-bar').textContent", "Close Window");
  const closeItem = `[...document.querySelectorAll("#menu-bar button")].find(({ textContent }) => textContent.startsWith("Close"))`;
  await tab("Runtime.evaluate", { expression: `${closeItem}.click()` });
  await vi.waitFor(() => expect(hold).toHaveBeenCalled());
  expect(studio.window.isDestroyed()).toBe(false);
  await studio.quit();
  // The copies last as long as the studio runs and go when it quits.
  expect(existsSync(copy)).toBe(false);
  await stop();
});

// The first program starts, complains and exits with 1. The second doesn't even start: its
// interpreter lies below "/dev/null", which is no folder, so the system answers ENOTDIR.
it.skipIf(process.platform !== "linux").each([
  [
    "ends at once",
    "#!/bin/sh\necho 'Failed to create the profile: Permission denied' >&2\nexit 1\n",
    "Permission denied",
  ],
  ["is none that the system starts", "#!/dev/null/sh\n", "The browser could not be started: spawn ENOTDIR"],
])("gives a link also when the machine's browser %s", async (_how, script, reason) => {
  const program = join(temporaryFolder(), "browser");
  writeFileSync(program, script, { mode: 0o755 });
  // Only has to be set, as neither of the two programs ever connects to it.
  vi.stubEnv("DISPLAY", ":4711");
  vi.stubEnv("RAVO_CHROMIUM_PATH", program);
  const said = vi.spyOn(console, "error").mockReturnValue();
  const studio = await startStudio(HTML, { isHeadless: false });
  expect(studio.desktop.pageLink()).toMatch(/^http:/);
  // The reason has to stand right before the hint at the variable, with an empty line between
  // them.
  expect(said.mock.calls.join()).toContain(`${reason}\n\nRAVO_CHROMIUM_PATH can name another`);
  said.mockRestore();
  await studio.quit();
});

it.skipIf(process.platform !== "linux")("asks how to go on in any browser, too", async () => {
  const printed = vi.spyOn(console, "info").mockReturnValue();
  let chosen: Promise<number> | undefined;
  const studio = await startStudio(HTML, { isHeadless: false }, ({ dialogs, requests }) => {
    requests.handle("echo", (_, ...words) => words);
    // Kept for later, as the promise settles only with the click further down.
    chosen = dialogs.message({ type: "warning", message: "Damaged", buttons: ["Open the copy", "Quit"] });
  });
  await vi.waitFor(() => expect(printed).toHaveBeenCalled());
  // The link is taken from the printed text, the way a person would find it in a terminal.
  const link = /http:\S+/.exec(printed.mock.calls[0][0])![0];
  const { open, stop } = startOtherBrowser();
  const tab = await open(link);
  await shows(tab, "document.body.innerText", "Damaged");
  await tab("Runtime.evaluate", { expression: "document.querySelector('button.primary').click()" });
  // The primary button is the first of the two, "Open the copy", and the answer is its index.
  expect(await chosen).toBe(0);
  await shows(tab, "document.body.innerText", "question is closed");
  // Loaded anew, that tab is as good as any other.
  await tab("Page.reload", {});
  await shows(tab, "frames[0].document.title", "hello");
  await stop();
  await studio.quit();
});
