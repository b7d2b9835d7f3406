import { join } from "node:path";
import { setTimeout } from "node:timers/promises";
import type { WebSocket } from "ws";
import {
  type BrowserEvent,
  type BrowserOptions,
  type BrowserProcess,
  isStartFailure,
  startBrowser,
} from "./browser/browserProcess.ts";
import type { SyncAnswer, SyncQuestion } from "./channel/messages.ts";
import { messageOf } from "./channel/serveChannel.ts";
import { decodeCopy, encodeCopy } from "./channel/structuredCopy.ts";
import type { Display, FirstPage, WindowOptions } from "./desktop.ts";
import { createDesktopWindow, type WindowControl, type WindowSurroundings } from "./desktopWindow.ts";
import { askDisplays, isOnDisplay, readScreenMemory, writeScreenMemory } from "./displays.ts";
import { judgeForeignTab } from "./foreignTab.ts";
import { type FrameLook, firstDocument, frameDocument } from "./page/frameDocument.ts";
import { toSchemeAddress, toWebAddress, webHost } from "./page/pageAddress.ts";
import { createPageConnection, type PageSurroundings, STOPPED_MS } from "./page/pageConnection.ts";
import { pageScript } from "./page/pageScripts.ts";
import { type PageServer, type PageServerOptions, startPageServer } from "./page/pageServer.ts";
import { createTabOpenings } from "./tabOpenings.ts";

type ShownBy = "display" | "headless" | "any browser";

interface WindowManagerOptions {
  /** Of the application. */
  name: string;
  shownBy: ShownBy;
  program: string | undefined;
  /** The browser's folder, which also holds what pages store. */
  profile: string;
  switches: Map<string, string | undefined>;
  schemes: PageServerOptions["schemes"];
  changeHeaders: PageServerOptions["changeHeaders"];
  keepFile: PageServerOptions["keepFile"];
  page: Omit<PageSurroundings, "toSchemeAddress" | "frameAddress" | "onReport" | "onFrame">;
  /** A browser has started, and knows nothing yet. */
  onBrowser(): void;
  onFrame(control: WindowControl): void;
  /** The user has called the application to the front, and it has no window. */
  onActivate(): void;
  /** Whether the next window is to stand where this one did. */
  isRemembered(control: WindowControl): boolean;
  onClosed(control: WindowControl): void;
}

interface WindowManager {
  /** What was asked for, unless there turned out to be no display. */
  shownBy(): ShownBy;
  /** Before the browser starts: it is only to show boxes, and another folder is to be its own. */
  showOnlyBoxes(profile: string): void;
  /** Has a page shown before there is a window for it, and something else done while the browser starts. */
  showAhead(page: FirstPage, meanwhile?: () => void): void;
  /** Done when the browser stands, with the page that was shown ahead. */
  start(): Promise<void>;
  create(options: WindowOptions): WindowControl;
  all(): WindowControl[];
  displays(): Display[];
  pointer(): { x: number; y: number };
  browser(): Promise<BrowserProcess> | null;
  /** Without a window, to the first that has a page. */
  pageLink(control?: WindowControl): string | null;
  stop(): Promise<void>;
}

const PROFILE_TIMEOUT_MS = 5000;
/** A page that takes longer doesn't hold up the application. */
const PAGE_AHEAD_TIMEOUT_MS = 1000;
const HEADLESS_SCREEN = { x: 0, y: 0, width: 1920, height: 1080 };
const HEADLESS_DISPLAY: Display = { bounds: HEADLESS_SCREEN, workArea: HEADLESS_SCREEN };

/** What the browser complains of when it finds none. */
const NO_DISPLAY = /\$DISPLAY|platform failed to initialize/i;
const WAY_ON = "RAVO_CHROMIUM_PATH can name another Chromium, Chrome or Edge for the studio's window.";

/** The id of the first window's page. */
const FIRST = "1";

/** Keeps the windows, the browser that shows them and the server that they load from. */
export function createWindowManager(options: WindowManagerOptions): WindowManager {
  let { shownBy, profile } = options;
  /** Of a window that nothing is known of yet. */
  const plain: FrameLook = { title: options.name, background: "#11100f" };
  const memoryFile = join(profile, "screen.json");
  const memory = readScreenMemory(memoryFile);
  const controls = new Map<string, WindowControl>();
  const openings = createTabOpenings();
  /** Of pages whose window doesn't know its tab yet, by their ids. */
  const earlySockets = new Map<string, { role: string; socket: WebSocket }[]>();
  const pageStands = Promise.withResolvers<void>();
  let pageAhead: FirstPage | null = null;
  let whileStarting = () => {};
  let createdBefore = 0;
  let pointer = { x: 0, y: 0 };
  let server: PageServer;
  let serverStart: Promise<PageServer> | null = null;
  let browserStart: Promise<BrowserProcess> | null = null;
  let isStopping = false;

  const controlOfTarget = (targetId: string) =>
    [...controls.values()].find((control) => control.tab()?.targetId === targetId);
  const aheadOf = (pageId: string) => (pageId === FIRST ? pageAhead : null);

  const startServer = () =>
    (serverStart ??= startPageServer({
      ...options,
      profile,
      isRedirectPrevented: (address) =>
        [...controls.values()].some(({ connection }) => connection.isRedirectPrevented(address)),
      hasOwnBrowser: () => shownBy !== "any browser",
      frameDocument: (pageId, nonce) => frameDocument(controls.get(pageId)?.options ?? aheadOf(pageId) ?? plain, nonce),
      async whenWanted(pageId) {
        // By then our browser has the secret.
        await browserStart?.catch(() => {});
        await openings.whenFilled(pageId);
      },
      frameStart(pageId) {
        const address = controls.get(pageId)?.connection.address() ?? aheadOf(pageId)?.address;
        if (address !== undefined) return { id: pageId, address: shownAddress(address) };
        const [first] = controls;
        if (!first) return undefined;
        // The window of a box shows no page, also after a reload.
        const [id, { connection }] = first;
        return connection.address() === "" ? { id, address: "" } : { id };
      },
      pageScript: scriptForPages,
      acceptSocket(socket, role, pageId) {
        const control = controls.get(pageId);
        if (control && (control.tab() || shownBy === "any browser")) control.connection.acceptSocket(role, socket);
        else if (control || aheadOf(pageId)) {
          socket.pause();
          earlySockets.set(pageId, [...(earlySockets.get(pageId) ?? []), { role, socket }]);
          if (role === "page") pageStands.resolve();
        } else socket.close();
      },
      async answerSync(pageId, question) {
        const [channel, args, at] = decodeCopy(question) as SyncQuestion;
        pointer = at ?? pointer;
        let answer: SyncAnswer;
        try {
          const control = controls.get(pageId);
          if (!control) throw new Error("The window was closed.");
          const { value, draggedFile } = await control.connection.answerSync(channel, args);
          answer = ["answer", value, draggedFile];
        } catch (error) {
          answer = ["failure", messageOf(error)];
        }
        return encodeCopy(answer);
      },
    }).then((started) => (server = started)));

  /** At the start it comes with the first window: opened later, that would take as long again. */
  async function launchBrowser(isStart: boolean): Promise<BrowserProcess> {
    const opening = isStart ? openings.expect(FIRST) : null;
    if (pageAhead) opening?.fill();
    const { port, cookie } = await startServer();
    const hosts = [...options.schemes.keys()].map((scheme) => webHost(scheme));
    const rules = hosts.map((host) => `MAP ${host}:80 127.0.0.1:${port}`);
    const switches = new Map([...options.switches, ["host-resolver-rules", rules.join(", ")] as const]);
    if (shownBy === "headless") switches.set("screen-info", `{${HEADLESS_SCREEN.width}x${HEADLESS_SCREEN.height}}`);
    if (shownBy === "display") for (const [name, value] of placeSwitches()) switches.set(name, value);
    const cookies = hosts.map((host) => ({ ...cookie, url: `http://${host}/`, httpOnly: true, sameSite: "Strict" }));
    const browserOptions = {
      program: programToStart(),
      profile,
      isHeadless: shownBy === "headless",
      switches,
      firstPage: isStart ? firstAddress() : undefined,
      onEvent,
    };
    const starting = startFreeBrowser(browserOptions, (browser) => browser.ask("Storage.setCookies", { cookies }));
    prepareAnswers();
    if (isStart) whileStarting();
    const browser = await starting;
    if (isStart) void openFirstPageAgain(browser).catch(() => {});
    browser.ended.then((reason) => {
      browserStart = null;
      openings.clear();
      if (isStopping) return;
      for (const control of controls.values()) {
        if (reason) control.connection.announceCrash(reason);
        control.end();
      }
    });
    return browser;
  }

  /** Escape stops the browser's first page on its way, where nothing of ours could keep the key from it. */
  async function openFirstPageAgain(current: BrowserProcess): Promise<void> {
    for (let waitMs = STOPPED_MS; ; waitMs *= 2) {
      await setTimeout(waitMs, null, { ref: false });
      if (!openings.get(FIRST) || openings.get(FIRST)!.isMet() || isStopping) return;
      const { targetInfos } = await current.ask("Target.getTargets");
      const stopped = targetInfos.find(({ type }: { type: string }) => type === "page");
      if (!stopped) continue;
      const { sessionId } = await current.ask("Target.attachToTarget", { targetId: stopped.targetId, flatten: true });
      await current.ask("Page.navigate", { url: frameAddress(FIRST, pageAhead?.address) }, sessionId);
      await current.ask("Target.detachFromTarget", { sessionId });
    }
  }

  /** None where no window can be opened after all. */
  async function startOnDisplay(): Promise<BrowserProcess | null> {
    try {
      return await browser(true);
    } catch (error) {
      if (shownBy === "any browser") return null;
      throw error;
    }
  }

  async function startFirstWindow(): Promise<void> {
    const current = await startOnDisplay();
    if (!current) return;
    const opening = openings.get(FIRST);
    if (shownBy === "headless") memory.displays = [HEADLESS_DISPLAY];
    else if (opening) memory.displays = await askDisplays(current, await opening.tabIn(current));
    if (pageAhead) {
      await Promise.race([pageStands.promise, current.ended, setTimeout(PAGE_AHEAD_TIMEOUT_MS, null, { ref: false })]);
    }
  }

  /**
   * Without a display, which can also go away later, a person opens the next window's page with a link. So it is when this
   * browser can't start at all: one that is shut off from hidden folders, say, can't keep its profile in ours.
   */
  function goOnWithoutWindow(error: unknown) {
    if (shownBy !== "display" || !isStartFailure(error)) return;
    if (!NO_DISPLAY.test(messageOf(error))) console.error(`${messageOf(error)}\n\n${WAY_ON}\n`);
    shownBy = "any browser";
    browserStart = null;
    pageAhead = null;
    openings.clear();
  }

  /** Loads what the first answers need, for which there is time while the browser starts. */
  function prepareAnswers() {
    frameDocument(plain, "");
    scriptForPages();
    new Response();
  }

  function scriptForPages(): string {
    const scripts = new Map(pageAhead && [[FIRST, pageAhead.bridgeScript()]]);
    for (const [id, control] of controls) scripts.set(id, control.options.bridgeScript());
    return pageScript(scripts);
  }

  function programToStart(): string {
    if (options.program) return options.program;
    throw new Error("No browser was found to show the window with. Install Chromium, Chrome or Edge and start again.");
  }

  /** The browser opens every window in the place that it was started with, so that is where the last one was. */
  function* placeSwitches(): Iterable<[string, string | undefined]> {
    const { bounds, isMaximized } = memory.window ?? { bounds: null, isMaximized: true };
    if (isMaximized) yield ["start-maximized", undefined];
    if (!bounds || !isOnDisplay(memory.displays, bounds)) return;
    yield ["window-position", `${bounds.x},${bounds.y}`];
    yield ["window-size", `${bounds.width},${bounds.height}`];
  }

  const browser = (isStart = false) => {
    if (shownBy === "any browser") return null;
    if (!browserStart) {
      const start = launchBrowser(isStart);
      start.catch(goOnWithoutWindow);
      start.then(options.onBrowser).catch(() => {});
      browserStart = start;
    }
    return browserStart;
  };

  function onEvent(event: BrowserEvent) {
    const { method, params, sessionId } = event;
    if (sessionId) {
      [...controls.values()].find((control) => control.tab()?.session === sessionId)?.connection.takeEvent(event);
    } else if (method === "Target.targetDestroyed") {
      // Who closes it before its window can take it gets another.
      openings.forget(params.targetId);
      controlOfTarget(params.targetId)?.end();
    } else if (method === "Target.targetCrashed") {
      controlOfTarget(params.targetId)?.connection.announceCrash(`The page's process has ended (${params.status}).`);
    } else if (method === "Target.targetCreated" || method === "Target.targetInfoChanged")
      meetTarget(params.targetInfo);
  }

  /** A tab that is none of ours was opened by the browser's own commands; its address goes where new windows go. */
  function meetTarget({ type, url, targetId }: { type: string; url: string; targetId: string }) {
    if (type !== "page" || controlOfTarget(targetId) || !url || /^(about:blank$|data:|devtools:)/.test(url)) return;
    const pageId = /\/\.desktop\/start\?page=(\d+)$/.exec(url)?.[1];
    if (pageId) return openings.meet(pageId, targetId);
    if (toSchemeAddress(url) !== url) return;
    const control = [...controls.values()].find((one) => one.hasFocus()) ?? [...controls.values()][0];
    const { isClosed, event } = judgeForeignTab(url, control !== undefined);
    if (event === "new-window") control.connection.announceNewWindow(url);
    if (event === "activate") options.onActivate();
    if (!isClosed) return;
    void browser()
      ?.then((current) => current.ask("Target.closeTarget", { targetId }))
      .catch(() => {});
  }

  const openTab: WindowSurroundings["openTab"] = async (current, connection, isHidden) => {
    const pageId = String(connection.page.id);
    const address = connection.page.address();
    let opening = openings.get(pageId);
    if (!opening && (shownBy === "headless" || isHidden)) {
      const { width, height } = controls.get(pageId)!.window.normalBounds();
      const place = isHidden ? { background: true, windowState: "minimized" } : { width, height };
      const url = frameAddress(pageId, address);
      const { targetId } = await current.ask("Target.createTarget", { url, newWindow: true, ...place });
      return { targetId, showsPage: true };
    }
    if (!opening) {
      opening = openings.expect(pageId);
      current.openWindow(frameAddress(pageId, address));
    }
    opening.fill();
    const targetId = await opening.tabIn(current);
    openings.forget(targetId);
    const shown = aheadOf(pageId)?.address ?? address;
    pageAhead = null;
    return { targetId, showsPage: shown === address };
  };

  /** The page's window knows its tab from now on; what the page has said before counts if it is the right page. */
  function settleSockets(control: WindowControl, isRightPage: boolean) {
    const pageId = String(control.window.page.id);
    for (const { role, socket } of earlySockets.get(pageId) ?? []) {
      if (isRightPage) control.connection.acceptSocket(role, socket);
      else socket.close();
      socket.resume();
    }
    earlySockets.delete(pageId);
  }

  async function learnDisplays(control: WindowControl) {
    const [current, tab] = [await browser(), control.tab()];
    if (current && tab) memory.displays = await askDisplays(current, tab.targetId);
  }

  function remember(control: WindowControl) {
    if (shownBy !== "display" || !options.isRemembered(control)) return;
    memory.window = { bounds: control.window.normalBounds(), isMaximized: control.opensMaximized() };
    writeScreenMemory(memoryFile, memory);
  }

  return {
    shownBy: () => shownBy,
    showOnlyBoxes(folder) {
      profile = folder;
      pageAhead = null;
    },
    showAhead(page, meanwhile = whileStarting) {
      if (shownBy !== "any browser") pageAhead = page;
      whileStarting = meanwhile;
    },
    async start() {
      if (shownBy === "any browser") return void (await startServer());
      programToStart();
      try {
        await startFirstWindow();
      } catch (error) {
        if (shownBy !== "display" || browserStart) throw error;
        // The browser has ended on the way, maybe together with the display: another one finds out.
        await startFirstWindow();
      }
    },
    create(windowOptions) {
      createdBefore += 1;
      const pageId = createdBefore;
      const control: WindowControl = createDesktopWindow(
        windowOptions,
        {
          browser: browser(),
          isHeadless: shownBy === "headless",
          openTab,
          onTab: (showsPage) => settleSockets(control, showsPage),
          isOnDisplay: (bounds) => isOnDisplay(memory.displays, bounds),
          onClosed() {
            remember(control);
            controls.delete(String(pageId));
            options.onClosed(control);
          },
        },
        (open) =>
          createPageConnection(
            pageId,
            {
              ...options.page,
              toSchemeAddress,
              frameAddress: (address) => frameAddress(String(pageId), address),
              onReport: (report) => control.takeReport(report),
              onFrame() {
                control.connection.tellFrame("title", control.title());
                options.onFrame(control);
                void learnDisplays(control).catch(() => {});
              },
            },
            open,
          ),
      );
      controls.set(String(pageId), control);
      return control;
    },
    all: () => [...controls.values()],
    displays: () => (shownBy === "any browser" ? [] : memory.displays),
    pointer: () => pointer,
    browser,
    pageLink(control = [...controls.values()].find(({ connection }) => connection.address() !== null)) {
      return shownBy === "any browser" && control
        ? frameAddress(String(control.window.page.id), control.connection.address()!)
        : null;
    },
    async stop() {
      isStopping = true;
      const current = await browserStart?.catch(() => null);
      await current?.stop();
      server?.close();
    },
  };

  /** Our own browser is told where the page's host is; any other needs the port in the address. */
  function webPort(): number | undefined {
    return shownBy === "any browser" ? server.port : undefined;
  }

  function shownAddress(address: string): string {
    return toWebAddress(address, options.schemes.keys(), webPort()) ?? address;
  }

  /**
   * What the browser starts with. It fills its window white and names it by its address until the first document comes,
   * so that is one which needs nobody to answer: the window looks as it will, and goes on from there.
   */
  function firstAddress(): string {
    const target = frameAddress(FIRST, pageAhead?.address);
    return shownBy === "display" ? firstDocument(pageAhead ?? plain, target) : target;
  }

  /** Where a browser finds the page in its frame. Both have to be on the same host to reach each other. */
  function frameAddress(pageId: string, address = ""): string {
    const [firstScheme] = options.schemes.keys();
    const shown = toWebAddress(address, options.schemes.keys(), webPort());
    const host = shown ? new URL(shown).host : webHost(firstScheme, webPort());
    return shownBy === "any browser" ? server.link(pageId, host) : server.address(pageId, host);
  }
}

/** The browser of a launch that has just ended may take a moment to go. */
async function startFreeBrowser(
  options: BrowserOptions,
  prepare: (browser: BrowserProcess) => Promise<unknown>,
): Promise<BrowserProcess> {
  for (const giveUpAt = Date.now() + PROFILE_TIMEOUT_MS; ; ) {
    const browser = startBrowser(options);
    try {
      await Promise.all([browser.ask("Target.setDiscoverTargets", { discover: true }), prepare(browser)]);
      return browser;
    } catch (error) {
      if (!browser.gaveWay() || Date.now() > giveUpAt) throw error;
      await setTimeout(100);
    }
  }
}
