/*
 * Puts the application together from its parts and returns them as one Desktop. The window
 * manager, the application's life cycle, the menu, the dialogs and the permissions reach each
 * other through callbacks, because each needs others that are created later. Windows come from the
 * manager in two sorts: those of the application, and those that hold a single dialog, which a
 * shared set keeps apart. Page schemes have to be declared before the start, and their handlers
 * can follow. Files given to the page are copied into a folder of this run, which is removed at
 * the end.
 */
import { randomUUID } from "node:crypto";
import { createWriteStream, mkdtempSync, rmSync } from "node:fs";
import { mkdir, rm } from "node:fs/promises";
import { homedir, tmpdir } from "node:os";
import { basename, join, resolve } from "node:path";
import { pipeline } from "node:stream/promises";
import { setTimeout as pause } from "node:timers/promises";
import { createApplication } from "./application.ts";
import type { BrowserProcess } from "./browser/browserProcess.ts";
import { openPage } from "./browser/openPage.ts";
import { createRequestHandlers } from "./channel/requests.ts";
import { createClipboard } from "./clipboard.ts";
import type { Desktop, DesktopWindow, MenuRole, MessageBox } from "./desktop.ts";
import type { WindowControl } from "./desktopWindow.ts";
import { createDialogs, type DialogAnswerer, FOLDER_REQUESTS } from "./dialogs.ts";
import { findBrowser } from "./findBrowser.mjs";
import { createMenu } from "./menu.ts";
import { webHost } from "./page/pageAddress.ts";
import { createPermissionHandlers } from "./permissions.ts";
import { createCredentialStorage } from "./system/credentials.ts";
import { openWithSystem } from "./system/opener.ts";
import { findSystemDialogs, NO_SYSTEM_DIALOGS } from "./system/systemDialogs.ts";
import { setCursorScreenPoint } from "./system/warpCursor.ts";
import { createWindowManager } from "./windowManager.ts";

/** On some systems it stays without a window. */
const BROWSER_END_MS = 3000;

export interface DesktopOptions {
  name: string;
  version: string;
  isPackaged: boolean;
  /** The folder that holds everything of this installation; it has one running instance. */
  userData: string;
  /** The folder that the application's own files lie in. */
  resources?: string;
  /** What a later launch hands to the running instance. */
  args?: string[];
  /** The page runs, and no display shows it. */
  isHeadless?: boolean;
  /** Ends the process; a test goes on after it. */
  exit?: (code: number) => void;
  /** Answers dialogs in a person's place. */
  answerDialog?: DialogAnswerer;
}

/**
 * The desktop as Chromium, Chrome or Edge provide it: this process is the application, and the browser of the machine
 * shows its window.
 */
export function createDesktop(options: DesktopOptions): Desktop {
  // Each declared scheme with what answers its requests. The manager and the permissions work from
  // this same map.
  const schemes = new Map<string, (request: Request) => Promise<Response>>();
  const switches = new Map<string, string | undefined>();
  const requestHandlers = createRequestHandlers();
  const givenFiles = join(options.userData, "given-files");
  // A folder of this run's own, so that the end removes no more than its own copies.
  const keptFiles = join(givenFiles, randomUUID());
  let leftovers = Promise.resolve();
  let changeHeaders = (headers: Record<string, string>) => headers;
  /** Windows that only hold a dialog are none of the application's. */
  const dialogWindows = new Set<WindowControl>();

  // Both functions read consts that may not exist yet: calling the first before `manager` is
  // assigned would throw.
  const permissions = createPermissionHandlers(
    () => manager.browser(),
    () => [...schemes.keys()].map((scheme) => `http://${webHost(scheme)}`),
  );
  const manager = createWindowManager({
    name: options.name,
    shownBy: options.isHeadless ? "headless" : hasDisplay() ? "display" : "any browser",
    program: findBrowser(),
    profile: join(options.userData, "browser"),
    switches,
    schemes,
    // Wrapped, so that a function set later through onResponseHeaders takes effect; passing the
    // variable itself would hand over the first one for good.
    changeHeaders: (headers) => changeHeaders(headers),
    async keepFile(name, content) {
      // The start deletes the whole parent folder in the background. A copy made before that is
      // done could be deleted with it.
      await leftovers;
      // A folder for each file lets two files of the same name lie side by side, both under their
      // own name: "songs/a.mid" becomes "a.mid" in a new folder.
      const folder = join(keptFiles, randomUUID());
      await mkdir(folder, { recursive: true, mode: 0o700 });
      const path = join(folder, basename(name) || "file");
      try {
        await pipeline(content, createWriteStream(path));
      } catch (error) {
        // On a full disk, the part that fitted would take the room that the next edit needs.
        await rm(folder, { recursive: true, force: true });
        throw error;
      }
      return path;
    },
    page: { requestHandlers, isPermitted: permissions.isPermitted, answerFrame },
    onBrowser: () => void permissions.tellBrowser().catch(() => {}),
    onFrame(control) {
      if (!dialogWindows.has(control)) control.connection.tellFrame("menu", menu.lines());
    },
    onActivate: () => application.activate(),
    isRemembered: (control) => !dialogWindows.has(control),
    onClosed(control) {
      // `delete` answers whether it was a dialog's window and forgets it in the same step. Only
      // other windows count for the application.
      if (!dialogWindows.delete(control)) application.windowClosed(windows().length);
    },
  });
  const controls = () => manager.all().filter((control) => !dialogWindows.has(control));
  const windows = () => controls().map(({ window }) => window);
  const focusedWindow = () => controls().find((control) => control.hasFocus())?.window ?? null;
  // Prefers the given window, then the focused one, but only if its page is connected. Otherwise
  // the first connected window steps in, so the result can belong to another window than the one
  // asked for. Undefined when none is connected.
  const controlFor = (window?: DesktopWindow | null) => {
    const withFrame = controls().filter(({ connection }) => connection.hasFrame());
    const wanted = window ?? focusedWindow();
    return withFrame.find((control) => control.window === wanted) ?? withFrame[0];
  };

  const application = createApplication(options, {
    switches,
    start() {
      // A run that was killed has left its copies behind, which may fill the disk.
      leftovers = rm(givenFiles, { recursive: true, force: true }).catch(() => {});
      return manager.start();
    },
    pageLink: () => manager.pageLink(),
    leaveFolder() {
      const profile = mkdtempSync(join(tmpdir(), "corvane-studio-"));
      // Node waits for nothing asynchronous in an "exit" listener, hence the synchronous removal.
      process.once("exit", () => rmSync(profile, { recursive: true, force: true }));
      manager.showOnlyBoxes(profile);
    },
    // All windows are asked at once, and one that stays open makes the result false. Without any
    // windows it is true.
    closeWindows: async () => (await Promise.all(controls().map((control) => control.close()))).every(Boolean),
    async end() {
      await manager.stop();
      rmSync(keptFiles, { recursive: true, force: true });
    },
  });
  const menu = createMenu({
    redraw() {
      for (const { connection } of controls()) connection.tellFrame("menu", menu.lines());
    },
    runRole,
  });
  const dialogs = createDialogs({
    answer: options.answerDialog,
    system: () => (manager.shownBy() === "display" ? findSystemDialogs() : NO_SYSTEM_DIALOGS),
    home: homedir(),
    connectionFor: (window) => controlFor(window)?.connection,
    askInOwnWindow,
  });

  function answerFrame(channel: string, args: unknown[]): unknown {
    if (channel === "choose") return menu.choose(args[0] as number, args[1] as boolean);
    const request = FOLDER_REQUESTS[channel as keyof typeof FOLDER_REQUESTS] as (...args: unknown[]) => unknown;
    return request(...args);
  }

  /** A browser that is just ending with its last window takes a new one along, so there is a second attempt. */
  async function askInOwnWindow(box: MessageBox, withdrawn?: AbortSignal): Promise<number | undefined> {
    // What only has to be read stands on standard error.
    if (manager.shownBy() === "any browser" && box.buttons.length > 1) return askInNewWindow(box, withdrawn);
    // An undefined result means that no answer came, so asking again is right. When headless, or
    // for a box with one button in any browser, the loop doesn't run at all and the caller gets
    // undefined.
    for (let attempt = 0; attempt < 2 && manager.shownBy() === "display"; attempt += 1) {
      const chosen = await askInNewWindow(box, withdrawn);
      if (chosen !== undefined) return chosen;
    }
    return undefined;
  }

  /** Undefined when the box was never seen. */
  async function askInNewWindow(box: MessageBox, withdrawn?: AbortSignal): Promise<number | undefined> {
    // Without a cancelButton the last button counts as cancelling: of three buttons, the one with
    // index 2.
    const cancelled = box.cancelButton ?? box.buttons.length - 1;
    if (withdrawn?.aborted) return cancelled;
    const size = { width: 520, height: 420 };
    // Centred on the first display. With the fallback of 1280 by 800, the box lands at x = (1280 -
    // 520) / 2 = 380 and y = (800 - 420) / 2 = 190.
    const { workArea } = manager.displays()[0] ?? { workArea: { x: 0, y: 0, width: 1280, height: 800 } };
    const control = manager.create({
      bounds: {
        ...size,
        x: workArea.x + (workArea.width - size.width) / 2,
        y: workArea.y + (workArea.height - size.height) / 2,
      },
      minimumSize: size,
      title: box.title ?? options.name,
      background: "#11100f",
      frame: "system",
      bridgeScript: () => "",
    });
    // From here on controls() leaves this window out: it gets no menu and is never taken for the
    // focused window.
    dialogWindows.add(control);
    return new Promise((resolve) => {
      let browser: BrowserProcess | null = null;
      let isSeen = false;
      let isAnswered = false;
      withdrawn?.addEventListener("abort", () => {
        // Resolved before the window closes: the first call settles the promise, and the "closed"
        // listener would otherwise report undefined for a box not yet seen.
        resolve(cancelled);
        control.window.close();
      });
      // A crash ends here even when the box was already on screen, and askInOwnWindow may then
      // show it in a new window.
      const fail = () => {
        if (!isAnswered) resolve(undefined);
      };
      const finish = async (answer: number) => {
        if (isAnswered) return;
        // Set before closing, because the "closed" event calls finish again with the cancelling
        // answer. It also keeps `fail` from resolving with undefined during the wait below.
        isAnswered = true;
        control.window.close();
        // With its last window the browser ends, and would take the application's next one along.
        if (windows().length === 0) await Promise.race([browser?.ended, pause(BROWSER_END_MS)]);
        resolve(answer);
      };
      // Closing a box that was seen counts as cancelling; closing one that never appeared leaves
      // the question open.
      control.window.on("closed", () => (isSeen ? void finish(cancelled) : fail()));
      control.window.page.on("crashed", fail);
      const ask = async () => {
        isSeen = true;
        browser = await manager.browser();
        // Who reloads the window hasn't answered, and is asked again.
        const ended = () => (control.connection.hasFrame() ? ask() : control.connection.onceFramed(ask));
        // As the second argument of `then`, `ended` handles only a failed request, not an error
        // from finish. A page that is already back is asked at once, otherwise the next one to
        // connect.
        await control.connection.askFrame("ask-message", box).then((answer) => finish(answer as number), ended);
      };
      // Registered before loading, so that the page can't connect unnoticed.
      control.connection.onceFramed(ask);
      control.window.page.load("").catch(fail);
      control.window.show();
      const link = manager.pageLink(control);
      if (link)
        console.info(`${box.message}\n\nThis link asks how to go on, in a browser on this machine, once:\n\n  ${link}`);
    });
  }

  function runRole(role: MenuRole) {
    // The roles act on the focused window, or on the first connected one. With none, those that
    // need a window do nothing, while "about" and "quit" still work.
    const control = controlFor();
    const { window } = control ?? {};
    switch (role) {
      case "about": {
        const { name, version, build } = menu.aboutPanel();
        // The build appears only when it adds something: version "1.2" with build "57" gives
        // "Version 1.2 (57)", with build "1.2" just "Version 1.2".
        const detail = build && build !== version ? `Version ${version} (${build})` : `Version ${version}`;
        return void dialogs.message({ type: "info", message: name, detail, buttons: ["OK"] }, window);
      }
      case "quit":
        return application.app.quit();
      case "close":
        // A page in another browser can't hold its window; without that one, the application ends anyway.
        return manager.shownBy() === "any browser" ? application.app.quit() : window?.requestClose();
      case "minimize":
        return window?.minimize();
      case "zoom":
        return window?.isMaximized() ? window.unmaximize() : window?.maximize();
      case "togglefullscreen":
        return control?.toggleFullScreen();
      case "resetZoom":
      case "zoomIn":
      case "zoomOut":
        return control?.connection.tellFrame("zoom", role);
      case "reload":
      case "forceReload":
        return window?.page.reload();
      case "toggleDevTools":
        return control?.openDevTools();
      case "undo":
      case "redo":
      case "cut":
      case "copy":
      case "paste":
      case "selectAll":
        return window?.page.edit(role);
    }
  }

  return {
    app: application.app,
    requests: requestHandlers,
    profile: {
      onPermissionCheck: permissions.onPermissionCheck,
      onPermissionRequest: permissions.onPermissionRequest,
      onResponseHeaders(change) {
        changeHeaders = change;
      },
    },
    schemes: {
      declare(names) {
        if (application.hasStarted()) throw new Error("Page schemes are declared before the application starts.");
        // Until `handle` supplies the real answer, requests to the scheme get a 404. Declaring a
        // name again would put that back.
        for (const name of names) schemes.set(name, async () => new Response("Not found", { status: 404 }));
      },
      handle(scheme, respond) {
        if (!schemes.has(scheme)) throw new Error(`"${scheme}" was not declared as a page scheme.`);
        schemes.set(scheme, respond);
      },
    },
    dialogs,
    menu: { set: menu.set, setAboutPanel: menu.setAboutPanel },
    clipboard: createClipboard(() => controlFor()?.connection, permissions),
    displays: {
      primary: () => manager.displays()[0],
      all: manager.displays,
      pointer: manager.pointer,
      movePointer: setCursorScreenPoint,
    },
    credentials: createCredentialStorage(options.name),
    system: {
      // A page shown in any browser opens the address itself. Otherwise the system is asked, and a
      // non-empty result is the reason why it failed. Then the browser found on this machine opens
      // web addresses with a profile of its own, apart from the window's; for anything else, such
      // as "mailto:", the system's reason is thrown.
      async openUrl(url) {
        const connection = controlFor()?.connection;
        if (manager.shownBy() === "any browser" && connection) return connection.tellFrame("open-window", url);
        const fault = await openWithSystem(url);
        if (!fault) return;
        const program = findBrowser();
        if (!program || !/^https?:/.test(url)) throw new Error(fault);
        await openPage(program, join(options.userData, "web"), url);
      },
      // A relative path is taken from the working directory of this process.
      openFile: (path) => openWithSystem(resolve(path)),
    },
    showAhead(page, meanwhile) {
      if (application.hasStarted()) throw new Error("A page is shown ahead before the application starts.");
      manager.showAhead(page, meanwhile);
    },
    createWindow(windowOptions) {
      const control = manager.create(windowOptions);
      // Only windows made here are announced to the application; those of dialogs come straight
      // from the manager.
      application.announcePage(control.window.page);
      return control.window;
    },
    windows,
    focusedWindow,
    pageLink: () => application.answerOfOther()?.pageLink ?? manager.pageLink(),
    // Asks over the DevTools protocol, so it waits for the browser. Null when there is none.
    engineVersion: async () => (await (await manager.browser())?.ask("Browser.getVersion"))?.product ?? null,
  };
}

/** Where nothing can be shown here, the page is opened by whichever browser a person opens it with. */
const hasDisplay = (): boolean =>
  process.platform === "darwin" ||
  process.platform === "win32" ||
  Boolean(process.env.DISPLAY || process.env.WAYLAND_DISPLAY);
