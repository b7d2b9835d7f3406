/*
 * Shows the application's windows in a browser process whose pages come from a local server. The
 * first need for a browser starts the server, then the browser with rules that lead the pages'
 * hosts to the server's port. Each window asks for a tab; browser events find their way back to
 * the window by session or target id, while sockets and synchronous questions find it by page id.
 * When the browser ends, its windows end too, and the next request starts another. With "any
 * browser" none is started, and a person opens a window's page through a link.
 */
import { join } from "node:path";
import { setTimeout } from "node:timers/promises";
import { type BrowserEvent, type BrowserOptions, type BrowserProcess, startBrowser } from "./browser/browserProcess.ts";
import type { SyncAnswer, SyncQuestion } from "./channel/messages.ts";
import { messageOf } from "./channel/serveChannel.ts";
import { decodeCopy, encodeCopy } from "./channel/structuredCopy.ts";
import type { Display, WindowOptions } from "./desktop.ts";
import { createDesktopWindow, type WindowControl, type WindowSurroundings } from "./desktopWindow.ts";
import { askDisplays, askDisplaysWithoutWindow, isOnDisplay, readScreenMemory, writeScreenMemory } from "./displays.ts";
import { classicScript } from "./page/classicScript.ts";
import { blankDocument, type FrameLook, frameDocument } from "./page/frameDocument.ts";
import { toSchemeAddress, toWebAddress, webHost } from "./page/pageAddress.ts";
import { createPageSeat, type PageSurroundings } from "./page/pageSeat.ts";
import { type PageServer, type PageServerOptions, startPageServer } from "./page/pageServer.ts";

/**
 * "display" and "headless" run a browser of our own; "any browser" runs only the server.
 */
export type ShownBy = "display" | "headless" | "any browser";

export interface WindowKeeperOptions {
  shownBy: ShownBy;
  /**
   * May be undefined; that is an error only once a browser of our own has to start.
   */
  program: string | undefined;
  /** The browser's folder, which also holds what pages store. */
  profile: string;
  /**
   * A value of undefined makes a switch that is only a name, such as `start-maximized`.
   */
  switches: Map<string, string | undefined>;
  schemes: PageServerOptions["schemes"];
  changeHeaders: PageServerOptions["changeHeaders"];
  keepFile: PageServerOptions["keepFile"];
  page: Omit<PageSurroundings, "toSchemeAddress" | "linkTo" | "onReport" | "onFrame">;
  /** A browser has started, and knows nothing yet. */
  onBrowser(): void;
  onFrame(control: WindowControl): void;
  /**
   * By now the window is gone from `all()`.
   */
  onClosed(control: WindowControl): void;
}

export interface WindowKeeper {
  /** Starts what takes long; windows can be created before it is done. */
  start(): Promise<void>;
  create(options: WindowOptions): WindowControl;
  all(): WindowControl[];
  displays(): Display[];
  /**
   * Where the pointer was at the last synchronous question that told it; 0, 0 before the first.
   */
  pointer(): { x: number; y: number };
  /**
   * Starts a browser if none is running; null if none of our own is wanted.
   */
  browser(): Promise<BrowserProcess> | null;
  /**
   * Null unless shown by "any browser" and some window has an address.
   */
  pageLink(): string | null;
  stop(): Promise<void>;
}

const FRAME_SCRIPT = [
  "channel/structuredCopy.ts",
  "channel/openChannel.browser.ts",
  "page/menuBar.browser.ts",
  "page/messageBox.browser.ts",
  "page/fileChooser.browser.ts",
  "page/frame.browser.ts",
];
const PAGE_SCRIPT = [
  "channel/structuredCopy.ts",
  "channel/openChannel.browser.ts",
  "page/pageGuards.browser.ts",
  "page/filePaths.browser.ts",
  "page/fileDrag.browser.ts",
  "page/pageOrders.browser.ts",
  "page/page.browser.ts",
];

/**
 * How long a window waits for its tab before it fails.
 */
const OPEN_TIMEOUT_MS = 20_000;
/**
 * How long a start is repeated while the browser gives way to another.
 */
const PROFILE_TIMEOUT_MS = 5000;
const HEADLESS_SCREEN = { x: 0, y: 0, width: 1920, height: 1080 };
/**
 * Without a real display this one is made up; the browser is given the same size.
 */
const HEADLESS_DISPLAY: Display = { bounds: HEADLESS_SCREEN, workArea: HEADLESS_SCREEN };

/**
 * The look for a page id that no window has.
 */
const PLAIN: FrameLook = { title: "", background: "#11100f" };

/** Keeps the windows, the browser that shows them and the server that they load from. */
export function createWindowKeeper(options: WindowKeeperOptions): WindowKeeper {
  const memoryFile = join(options.profile, "screen.json");
  // Read once and then changed in place: `displays` as they are learned, `window` when one closes.
  const memory = readScreenMemory(memoryFile);
  const controls = new Map<string, WindowControl>();
  // By page id, what to call with the tab's id once the browser reports the tab.
  const openings = new Map<string, (targetId: string) => void>();
  let pointer = { x: 0, y: 0 };
  // Set only when the server stands. Links are built from it, so none can be made before that.
  let server: PageServer;
  let serverStart: Promise<PageServer> | null = null;
  let browserStart: Promise<BrowserProcess> | null = null;
  // Tells a browser that was asked to stop from one that ended by itself.
  let isStopping = false;

  const controlOfTarget = (targetId: string) =>
    [...controls.values()].find((control) => control.tab()?.targetId === targetId);
  const lookOf = (pageId = ""): FrameLook => {
    const control = controls.get(pageId);
    return control ? { title: control.title(), background: control.options.background } : PLAIN;
  };

  const startServer = () =>
    (serverStart ??= startPageServer({
      ...options,
      isRedirectPrevented: (address) => [...controls.values()].some(({ seat }) => seat.isRedirectPrevented(address)),
      frameDocument: (pageId, address) => frameDocument(lookOf(pageId), pageId ?? "", address),
      // Everybody on the machine may ask for this one, so it says nothing of what the window has become since.
      blankDocument: (pageId = "") => blankDocument(controls.get(pageId)?.options ?? PLAIN),
      script: (role) => (role === "frame" ? frameScript() : pageScript([...controls.values()])),
      acceptSocket(socket, role, pageId) {
        const control = controls.get(pageId);
        if (control) control.seat.acceptSocket(role, socket);
        else socket.close();
      },
      async answerSync(pageId, question) {
        const [channel, args, at] = decodeCopy(question) as SyncQuestion;
        // A question without a position leaves the last known one in place.
        pointer = at ?? pointer;
        let answer: SyncAnswer;
        try {
          const control = controls.get(pageId);
          if (!control) throw new Error("The window was closed.");
          const { value, draggedFile } = await control.seat.answerSync(channel, args);
          answer = ["answer", value, draggedFile];
        } catch (error) {
          // A failure is sent as an answer, so that the page, which waits for one, can raise the
          // error itself.
          answer = ["failure", messageOf(error)];
        }
        return encodeCopy(answer);
      },
    }).then((started) => (server = started)));

  async function launchBrowser(): Promise<BrowserProcess> {
    // The server comes first, since the browser's rules need its port.
    const { port } = await startServer();
    // With port 5000 each scheme's host, at port 80, leads to port 5000 of this machine. That is
    // why links for our own browser carry no port.
    const hosts = [...options.schemes.keys()].map((scheme) => `MAP ${webHost(scheme)}:80 127.0.0.1:${port}`);
    // The later entry wins, so rules given in the options are replaced, not extended.
    const switches = new Map([...options.switches, ["host-resolver-rules", hosts.join(", ")] as const]);
    if (options.shownBy === "headless")
      switches.set("screen-info", `{${HEADLESS_SCREEN.width}x${HEADLESS_SCREEN.height}}`);
    if (options.shownBy === "display") for (const [name, value] of placeSwitches()) switches.set(name, value);
    const starting = startFreeBrowser({
      program: programToStart(),
      profile: options.profile,
      isHeadless: options.shownBy === "headless",
      switches,
      onEvent,
    });
    // The call above has already run up to its first await, so the browser is on its way while
    // this holds up the thread.
    joinScripts();
    const browser = await starting;
    browser.ended.then((reason) => {
      // Cleared before the windows end, so that whoever asks from then on gets a new browser and
      // not the dead one.
      browserStart = null;
      if (isStopping) return;
      for (const control of controls.values()) {
        // The crash is announced while the window still stands; an end without a reason is no
        // crash.
        if (reason) control.seat.announceCrash(reason);
        control.end();
      }
    });
    return browser;
  }

  function programToStart(): string {
    if (options.program) return options.program;
    throw new Error("No browser was found to show the window with. Install Chromium, Chrome or Edge and start again.");
  }

  /** The browser opens every window in the place that it was started with, so that is where the last one was. */
  function* placeSwitches(): Iterable<[string, string | undefined]> {
    // With nothing remembered, the first window is maximized and gets no place.
    const { bounds, isMaximized } = memory.window ?? { bounds: null, isMaximized: true };
    if (isMaximized) yield ["start-maximized", undefined];
    // A place on a display that is no longer there is dropped, or the window might open out of
    // sight.
    if (!bounds || !isOnDisplay(memory.displays, bounds)) return;
    yield ["window-position", `${bounds.x},${bounds.y}`];
    yield ["window-size", `${bounds.width},${bounds.height}`];
  }

  const browser = () => {
    if (options.shownBy === "any browser") return null;
    if (!browserStart) {
      const start = launchBrowser();
      // Registered before anyone else can wait for the start, so `onBrowser` runs ahead of them.
      // The catch quiets only this branch; the callers still see a failed start.
      start.then(options.onBrowser).catch(() => {});
      browserStart = start;
    }
    return browserStart;
  };

  function onEvent(event: BrowserEvent) {
    const { method, params, sessionId } = event;
    // With a session the event comes from inside a window's tab; without one it is about tabs as a
    // whole.
    if (sessionId) {
      [...controls.values()].find((control) => control.tab()?.session === sessionId)?.seat.takeEvent(event);
    } else if (method === "Target.targetDestroyed") controlOfTarget(params.targetId)?.end();
    else if (method === "Target.targetCrashed") {
      controlOfTarget(params.targetId)?.seat.announceCrash(`The page's process has ended (${params.status}).`);
    } else if (method === "Target.targetCreated" || method === "Target.targetInfoChanged")
      meetTarget(params.targetInfo);
  }

  /** A tab that is none of ours was opened by the browser's own commands; its address goes where new windows go. */
  function meetTarget({ type, url, targetId }: { type: string; url: string; targetId: string }) {
    // A new tab may have no address yet. It is passed over here and comes again when its address
    // changes.
    if (type !== "page" || controlOfTarget(targetId) || !url || url === "about:blank" || url.startsWith("devtools:"))
      return;
    // An address that ends in `/.desktop/start?page=3` gives "3": this is the tab that window 3 is
    // waiting for.
    const pageId = /\/\.desktop\/start\?page=(\d+)$/.exec(url)?.[1];
    if (pageId) {
      openings.get(pageId)?.(targetId);
      // The same tab is reported again when it changes, and must not be handed over twice.
      openings.delete(pageId);
      return;
    }
    // An address that would be translated belongs to one of our pages, so its tab stays open.
    if (toSchemeAddress(url) !== url) return;
    // Failure is ignored, since the tab may already be gone.
    void browser()
      ?.then((current) => current.ask("Target.closeTarget", { targetId }))
      .catch(() => {});
    // The window in use gets the address, or else the oldest one. Without any window the tab is
    // just closed.
    const control = [...controls.values()].find((one) => one.hasFocus()) ?? [...controls.values()][0];
    // Addresses of other kinds, such as the browser's settings, are closed without a word to the
    // application.
    if (/^https?:/.test(url)) control?.seat.announceNewWindow(url);
  }

  // Opens a tab in one of two ways. `showsPage` tells the caller whether the tab already has the
  // page's link or still stands on the start page.
  const openTab: WindowSurroundings["openTab"] = async (current, seat, isHidden) => {
    const pageId = String(seat.page.id);
    if (options.shownBy === "headless" || isHidden) {
      // The window must be in `controls` by now, which `create` sees to.
      const { width, height } = controls.get(pageId)!.window.normalBounds();
      // A hidden window gets no size, only its minimized state.
      const place = isHidden ? { background: true, windowState: "minimized" } : { width, height };
      const url = linkTo(pageId, seat.page.address());
      const { targetId } = await current.ask("Target.createTarget", { url, newWindow: true, ...place });
      return { targetId, showsPage: true };
    }
    // Settled by whichever comes first: the tab is met, the browser ends, or the time is up. What
    // comes later has no effect.
    const opened = Promise.withResolvers<string>();
    openings.set(pageId, opened.resolve);
    void current.ended.then((reason) => opened.reject(new Error(reason ?? "The browser has ended.")));
    // Without a hold on the process, so that a waiting timer doesn't keep the application from
    // quitting.
    void setTimeout(OPEN_TIMEOUT_MS, null, { ref: false }).then(() =>
      opened.reject(new Error("The browser opens no window.")),
    );
    // Everybody on the machine can read a program's arguments, so the link goes to the tab once it is there.
    const [firstScheme] = options.schemes.keys();
    current.openWindow(`http://${webHost(firstScheme)}/.desktop/start?page=${pageId}`);
    return { targetId: await opened.promise, showsPage: false };
  };

  async function learnDisplays(control: WindowControl) {
    // The tab is read after the wait, because the window may have lost it in the meantime.
    const [current, tab] = [await browser(), control.tab()];
    if (current && tab) memory.displays = await askDisplays(current, tab.session);
  }

  function remember(control: WindowControl) {
    if (options.shownBy !== "display") return;
    // The bounds are those outside the maximized state, so that both can be restored separately.
    memory.window = { bounds: control.window.normalBounds(), isMaximized: control.window.isMaximized() };
    writeScreenMemory(memoryFile, memory);
  }

  return {
    async start() {
      if (options.shownBy === "any browser") return void (await startServer());
      // Called for its error alone: a missing browser is reported before anything is started.
      programToStart();
      const started = browser()!;
      if (options.shownBy === "headless") memory.displays = [HEADLESS_DISPLAY];
      // Displays known from the last run will do for now, and then nobody waits for the browser
      // here. Each window asks for them again when its frame reports.
      if (memory.displays.length === 0) memory.displays = await askDisplaysWithoutWindow(await started);
    },
    create(windowOptions) {
      // The functions passed in refer to `control`, so none of them that does may run before this
      // call has returned.
      const control: WindowControl = createDesktopWindow(
        windowOptions,
        {
          browser: browser(),
          isHeadless: options.shownBy === "headless",
          openTab,
          isOnDisplay: (bounds) => isOnDisplay(memory.displays, bounds),
          onClosed() {
            remember(control);
            // Removed first, so that `onClosed` can tell from `all()` whether this was the last
            // window.
            controls.delete(String(control.window.page.id));
            options.onClosed(control);
          },
        },
        (open) =>
          createPageSeat(
            {
              ...options.page,
              toSchemeAddress,
              linkTo: (pageId, address) => linkTo(pageId, address),
              onReport: (report) => control.takeReport(report),
              onFrame() {
                control.seat.tellFrame("title", control.title());
                options.onFrame(control);
                void learnDisplays(control).catch(() => {});
              },
            },
            open,
          ),
      );
      controls.set(String(control.window.page.id), control);
      return control;
    },
    all: () => [...controls.values()],
    displays: () => memory.displays,
    pointer: () => pointer,
    browser,
    pageLink() {
      const control = [...controls.values()].find(({ seat }) => seat.address() !== null);
      return options.shownBy === "any browser" && control
        ? linkTo(String(control.window.page.id), control.seat.address()!)
        : null;
    },
    async stop() {
      // Set before the first wait, or the end of the browser would end every window as well.
      isStopping = true;
      // A browser that failed to start counts as none.
      const current = await browserStart?.catch(() => null);
      await current?.stop();
      // Closed last, so that pages can still reach it while the browser goes. It is unset if
      // nothing was ever started.
      server?.close();
    },
  };

  /** Our own browser is told where the page's host is; any other needs the port in the address. */
  function webPort(): number | undefined {
    return options.shownBy === "any browser" ? server.port : undefined;
  }

  function linkTo(pageId: string, address: string): string {
    // Nothing comes back for an address outside our schemes. The link then uses the first scheme's
    // host and carries the whole address; otherwise it carries only what follows the origin, such
    // as `/list?sort=name`.
    const shown = toWebAddress(address, options.schemes.keys(), webPort());
    const [firstScheme] = options.schemes.keys();
    const host = shown ? new URL(shown).host : webHost(firstScheme, webPort());
    return server.link(pageId, host, shown ? shown.slice(new URL(shown).origin.length) : address);
  }
}

/** The browser of a launch that has just ended may take a moment to go. */
async function startFreeBrowser(options: BrowserOptions): Promise<BrowserProcess> {
  // The time limit is set once for all attempts: with pauses of 100 ms, 5 seconds allow about 50
  // of them at most.
  for (const giveUpAt = Date.now() + PROFILE_TIMEOUT_MS; ; ) {
    const browser = startBrowser(options);
    try {
      // Serves two ends: it turns on the events about tabs that windows are matched by, and its
      // answer proves that this browser is here to stay.
      await browser.ask("Target.setDiscoverTargets", { discover: true });
      return browser;
    } catch (error) {
      // Only a browser that gave way is worth another try; any other error would just repeat
      // itself.
      if (!browser.gaveWay() || Date.now() > giveUpAt) throw error;
      await setTimeout(100);
    }
  }
}

/**
 * Shared by all keepers and kept for the life of the process, so a browser that starts again costs
 * no second joining.
 */
let scripts: { frame: string; page: string } | undefined;

/** Takes a moment, which is there while the browser starts. */
const joinScripts = () => (scripts ??= { frame: classicScript(FRAME_SCRIPT), page: classicScript(PAGE_SCRIPT) });

/**
 * The function around it keeps the scripts' names from becoming globals of the document.
 */
const frameScript = (): string => `(() => {\n${joinScripts().frame}\nstartFrame();\n})()`;

/**
 * Built anew for each request, because it holds the bridge of every window that is open at that
 * moment.
 */
function pageScript(controls: WindowControl[]): string {
  // Page 2 becomes the entry `2: (desktopChannel) => {...}`. The line breaks inside the braces
  // matter: a bridge script that ends in a line comment would otherwise swallow the closing one.
  const bridges = controls.map(
    ({ window, options }) => `${window.page.id}: (desktopChannel) => {\n${options.bridgeScript}\n}`,
  );
  return `(() => {\n${joinScripts().page}\nstartPage({\n${bridges.join(",\n")}\n});\n})()`;
}
