/*
 * Starts a headless desktop with the real channel registrations, loads a small page into it and
 * checks the bridge by evaluating expressions in that page. Requests go from the page through the
 * bridge to the handlers registered in beforeAll; links and menu commands come the other way and
 * are gathered in two arrays on the page's window. The tests share one desktop, one window and one
 * temporary data folder, so what a test leaves in the page is there for the next.
 */
import { existsSync, mkdtempSync, readFileSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { createDesktop, type Desktop, type DesktopWindow, debugPage } from "@corvane/desktop";
import { afterAll, beforeAll, describe, expect, it, vi } from "vitest";
import { installApplicationMenu, registerAppMenuIpc, sendMenuCommand, targetMenuWindow } from "../appMenu/index.ts";
import { registerCursorIpc } from "../cursor/index.ts";
import { setUserDataDirectory } from "../localProject/userDataDirectory.ts";
import { registerMidiFileIpc } from "../midiDrag/index.ts";
import { studioAddresses } from "../shell/addresses.ts";
import { bridgeScript } from "../shell/bridgeScript.ts";
import { assertTrustedRendererSender, isTrustedRendererWebContents } from "../shell/trustedSender.ts";
import { registerUserPreferencesIpc } from "../userPreferences/index.ts";
import { createSignInSecrets, followLaunches, registerAuthIpc } from "./index.ts";

// The page's side and the main process's, with the real browser between them.

const userData = mkdtempSync(join(tmpdir(), "bridge-test-"));
/**
 * Resolved by the desktop's exit callback, so that the clean-up can wait for the end instead of
 * ending the test process.
 */
const ended = Promise.withResolvers<number>();
const args = ["zuruvoravevuru://project/first"];
let desktop: Desktop;
let window: DesktopWindow;

/**
 * The listeners are set up while the page loads, and the arrays keep what arrives until a test
 * asks for it.
 */
const PAGE = `<!doctype html><input id="text" value="words"><script>
  window.links = [];
  window.commands = [];
  corvaneDesktop.onDeepLink((url) => links.push(url));
  corvaneDesktop.appMenu.on("appmenu/command", (command) => commands.push(command));
</script>`;

/**
 * Looks up the window at each call, since it is assigned only in beforeAll. A promise that the
 * expression yields is awaited, so a test gets its result.
 */
const inPage = (expression: string): Promise<unknown> => debugPage(window.page).evaluate(expression);

beforeAll(async () => {
  vi.spyOn(console, "info").mockReturnValue();
  desktop = createDesktop({
    name: "Corvane Studio",
    version: "1.2.3",
    isPackaged: false,
    userData,
    isHeadless: true,
    exit: ended.resolve,
  });
  setUserDataDirectory(userData);
  desktop.schemes.declare(["corvaneapp"]);
  desktop.schemes.handle("corvaneapp", async () => new Response(PAGE, { headers: { "Content-Type": "text/html" } }));
  // The handlers are registered before there is a window; until then this gives null.
  const getMainWindow = () => window ?? null;
  const trust = { assertTrustedSender: assertTrustedRendererSender, isTrustedSender: isTrustedRendererWebContents };
  registerUserPreferencesIpc({ requests: desktop.requests, ...trust });
  registerAppMenuIpc({ requests: desktop.requests, ...trust });
  const secrets = createSignInSecrets(desktop.credentials, userData);
  // Nobody listens for tokens or sign-in pages here: the tests look at the answers and at what was
  // kept.
  registerAuthIpc({ requests: desktop.requests, secrets, onAuthToken() {}, onSignInPage() {}, ...trust });
  registerCursorIpc(desktop, trust);
  const dragFolder = { directory: join(userData, "drags"), noteTemporaryFile() {} };
  registerMidiFileIpc({ desktop, getMainWindow, dragFolder, ...trust });
  followLaunches({ app: desktop.app, args, getMainWindow, comeForward() {}, isClosing: () => false });
  desktop.app.requestSingleInstanceLock();
  await desktop.app.whenReady();
  window = desktop.createWindow({
    bounds: { x: 0, y: 0, width: 900, height: 600 },
    minimumSize: { width: 400, height: 300 },
    title: "Corvane Studio",
    background: "#11100f",
    frame: "system",
    // The first test reads the platform and the flags back from the page, so they must match what
    // it expects.
    bridgeScript: () =>
      bridgeScript({
        platform: "linux",
        featureFlagsOverride: "a,b",
        addresses: studioAddresses(false, {}, null),
        debugMidiPermissions: false,
      }),
  });
  installApplicationMenu(
    desktop,
    {
      // Finds the target at the time of the command, with the test's window to fall back on.
      sendCommand: (command) => sendMenuCommand(targetMenuWindow(desktop, window), command),
      checkForUpdates() {},
      showWhatsNew() {},
      openUrl() {},
    },
    { siteUrl: () => "https://site.example", platform: "linux" },
  );
  // Comes last, as the page's script already needs the bridge and its requests need their
  // handlers.
  await window.page.load("corvaneapp://app/");
});

afterAll(async () => {
  desktop.app.quit();
  await ended.promise;
  // Deleting throws while a file is still held, so it is tried again until it succeeds.
  await vi.waitFor(() => rmSync(userData, { recursive: true, force: true }));
  vi.restoreAllMocks();
});

describe("the page bridge in the browser", () => {
  it("is there before the page's first script, and stays as it is", async () => {
    // In strict mode an assignment to a read-only property throws a TypeError; without it the
    // write would be ignored silently and count as "changed".
    expect(
      await inPage(`"use strict";
        const change = (work) => { try { work(); return "changed"; } catch (error) { return error.name; } };
        [corvaneDesktop.isDesktop, corvaneDesktop.platform, corvaneDesktop.featureFlagsOverride, typeof desktopChannel,
          change(() => { corvaneDesktop.platform = "other"; }),
          change(() => { corvaneDesktop.launch.getRequest = null; }),
          change(() => { corvaneDesktop = null; })]`),
    ).toEqual([true, "linux", "a,b", "undefined", "TypeError", "TypeError", "TypeError"]);
    // The catch turns the rejection into a plain message, which can be compared here.
    expect(await inPage(`navigator.mediaDevices.getUserMedia({ audio: true }).catch((error) => error.message)`)).toBe(
      "Media access is disabled in Corvane",
    );
  });

  it("carries requests, failures and synchronous calls", async () => {
    // The answer holds the theme as it was stored, not as it was sent: "dark" comes back as
    // "studio", and the file says the same.
    expect(await inPage(`corvaneDesktop.userPreferences.set({ theme: "dark" }).then(({ theme }) => theme)`)).toBe(
      "studio",
    );
    expect(JSON.parse(readFileSync(join(userData, "user-preferences.json"), "utf8")).preferences.theme).toBe("studio");
    expect(await inPage(`corvaneDesktop.getInstallationId()`)).toMatch(/^[0-9a-f-]{36}$/);
    // No handler for updates was registered above, so this shows that a failure in the main
    // process rejects the page's promise.
    expect(await inPage(`corvaneDesktop.updates.getState().catch((error) => error.message)`)).toMatch(/No handler/);
    const bounds = "{ left: 1, top: 1, width: 2, height: 2 }";
    // Whether the cursor can be moved depends on the machine, so just the shape of the answer is
    // checked.
    expect(await inPage(`corvaneDesktop.centerCursorOnElement(${bounds})`)).toHaveProperty("success");
    const filePath = join(userData, "drags", "Bass.mid");
    // A view of four bytes within a buffer of six: 77, 84, 104, 100 spell "MThd". If the whole
    // buffer were sent, the nines at both ends would land in the file.
    const bytes = "new Uint8Array([9, 77, 84, 104, 100, 9]).subarray(1, 5)";
    expect(await inPage(`corvaneDesktop.dragMidiFileSync("Bass.mid", ${bytes})`)).toEqual({ success: true, filePath });
    expect(readFileSync(filePath, "utf8")).toBe("MThd");
  });

  it("brings the links that the studio was opened with", async () => {
    // Links are delivered on their own time, not as an answer to a request, hence the polling.
    await vi.waitFor(async () => expect(await inPage("links")).toEqual(args));
  });

  it("never writes a secret into a file, and says when it can't be kept", async () => {
    const answer = (await inPage(`corvaneDesktop.setRefreshToken("a-secret")`)) as { success: boolean; error?: string };
    // Both outcomes are allowed, as not every machine has protected storage. The token can be read
    // either way, since what was written is held in memory too.
    if (!answer.success) expect(answer.error).toMatch(/protected storage/);
    expect(await inPage(`corvaneDesktop.getRefreshToken()`)).toBe("a-secret");
    // Takes the token out of the system's storage again, which outlives the temporary folder.
    await inPage(`corvaneDesktop.setRefreshToken(null)`);
    if (existsSync(join(userData, "auth.json"))) {
      expect(readFileSync(join(userData, "auth.json"), "utf8")).not.toContain("a-secret");
    }
  });
});

describe("the application's menu in the browser", () => {
  // The menu bar stands in the document around the page, so it is reached through the parent.
  const arrangement = `parent.document.querySelector("#menu-bar [role=menuitemcheckbox]")`;

  it("sends only the command that was chosen, and leaves check marks and keystrokes to the page", async () => {
    await inPage(`corvaneDesktop.appMenu.invoke("appmenu/state", { "view.toggle-arrangement": { checked: true } })`);
    // The item is disabled until the page's state has reached the menu, and a click before that
    // would do nothing.
    await vi.waitFor(async () => expect(await inPage(`${arrangement}?.disabled`)).toBe(false));
    // Dispatched before the click, so a command wrongly sent for a keystroke would show up in the
    // list as well.
    await inPage(`for (const key of ["n", ",", "f"])
      document.body.dispatchEvent(new KeyboardEvent("keydown", { key, ctrlKey: true, bubbles: true, cancelable: true }))`);
    await inPage(`${arrangement}.click()`);
    await vi.waitFor(async () => expect(await inPage("commands.length")).toBeGreaterThan(0));
    expect(await inPage("commands")).toEqual([{ id: "view.toggle-arrangement", viaAccelerator: false }]);
    // The click leaves the mark as it was: it changes when the page reports a new state.
    expect(await inPage(`${arrangement}.getAttribute("aria-checked")`)).toBe("true");
  });

  it("edits the text that the page has selected", async () => {
    await inPage(`text.focus()`);
    await inPage(`corvaneDesktop.appMenu.invoke("appmenu/native-edit", "selectAll")`);
    // The field holds "words", so a full selection runs from 0 to 5.
    await vi.waitFor(async () => expect(await inPage(`text.selectionEnd - text.selectionStart`)).toBe(5));
  });
});
