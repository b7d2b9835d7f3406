import type { BrowserProcess } from "./browser/browserProcess.ts";
import type { DesktopWindow, Rectangle, WindowEvents, WindowOptions } from "./desktop.ts";
import { createEventEmitter } from "./eventEmitter.ts";
import type { WindowReport } from "./page/frameMessages.ts";
import type { PageConnection, PageTab } from "./page/pageConnection.ts";

type WindowState = "normal" | "minimized" | "maximized" | "fullscreen";

export interface WindowSurroundings {
  /** None where the page is shown by a browser that isn't ours. */
  browser: Promise<BrowserProcess> | null;
  isHeadless: boolean;
  /** Opens a tab in a window of its own. What it shows may be another page yet. */
  openTab(
    browser: BrowserProcess,
    connection: PageConnection,
    isHidden: boolean,
  ): Promise<{ targetId: string; showsPage: boolean }>;
  /** From now on the window can reach its page. */
  onTab(showsPage: boolean): void;
  isOnDisplay(bounds: Rectangle): boolean;
  onClosed(): void;
}

/** A window, and what the layer itself does with it. */
export interface WindowControl {
  readonly window: DesktopWindow;
  readonly connection: PageConnection;
  readonly options: WindowOptions;
  takeReport(report: WindowReport): void;
  tab(): { targetId: string; session: string } | null;
  hasFocus(): boolean;
  title(): string;
  toggleFullScreen(): void;
  /** Whether the next one is to be, also when this one is full screen. */
  opensMaximized(): boolean;
  openDevTools(): void;
  /** False when the window is held open. */
  close(): Promise<boolean>;
  /** The tab has gone, whoever closed it. */
  end(): void;
}

/** Window managers take their time; what the browser says of its window before that is old. */
const SETTLE_MS = 400;
/** A page that hangs doesn't hold its window. */
const CLOSE_TIMEOUT_MS = 3000;

export function createDesktopWindow(
  options: WindowOptions,
  around: WindowSurroundings,
  createConnection: (open: () => boolean) => PageConnection,
): WindowControl {
  const events = createEventEmitter<WindowEvents>();
  let stage: "unopened" | "hidden" | "shown" | "closed" = "unopened";
  let isWanted = around.isHeadless;
  let isClosing = false;
  let tab: { browser: BrowserProcess; targetId: string; session: string; windowId: number } | null = null;
  let state: WindowState = "normal";
  let stateBefore: WindowState = "normal";
  let stateBeforeFullScreen: WindowState = "normal";
  let announcedState: WindowState = "normal";
  let bounds = options.bounds;
  let normalBounds = options.bounds;
  let contentBounds = options.bounds;
  let lastFrame = "";
  let hasFocus = false;
  let hasBeenNormal = false;
  let settledAt = 0;
  let title = options.title;
  let opening = Promise.resolve();
  const closed = Promise.withResolvers<void>();

  const connection = createConnection(() => {
    void getReady();
    return around.browser !== null;
  });

  /** The browser's window is made when it is to be seen, so that it is first seen in its place. */
  async function getReady() {
    await around.browser?.catch(() => {});
    if (stage !== "unopened") return;
    events.emit("ready-to-show");
    if (around.browser && stage === "unopened") open(!isWanted);
  }

  function open(isHidden: boolean) {
    stage = isHidden ? "hidden" : "shown";
    opening = openTab(isHidden);
  }

  async function openTab(isHidden: boolean) {
    try {
      const browser = await around.browser!;
      const { targetId, showsPage } = await around.openTab(browser, connection, isHidden);
      if (stage === "closed") return void browser.ask("Target.closeTarget", { targetId });
      const { sessionId: session } = await browser.ask("Target.attachToTarget", { targetId, flatten: true });
      const { windowId, bounds: opened } = await browser.ask("Browser.getWindowForTarget", { targetId });
      tab = { browser, targetId, session, windowId };
      connection.showIn(tabOf(browser, targetId, session), showsPage);
      around.onTab(showsPage);
      if (!isHidden) await place(rectangleOf(opened), opened.windowState);
    } catch (error) {
      // The browser ended meanwhile, which closes the window by itself.
      connection.failLoads(error instanceof Error ? error.message : String(error));
    }
  }

  async function place(opened: Rectangle, openedState: WindowState) {
    announcedState = openedState;
    hasBeenNormal = openedState === "normal";
    // Where it stands until then isn't where it was put.
    settledAt = Number.POSITIVE_INFINITY;
    if (openedState === "normal" && !isSame(opened, normalBounds) && around.isOnDisplay(normalBounds)) {
      await setBounds(boundsFor(normalBounds));
    }
    if (openedState !== state) return setState(state);
    settledAt = performance.now() + SETTLE_MS;
    setTimeout(refresh, SETTLE_MS + 10);
  }

  /** A minimized window is still what it was before. */
  const stateUnderneath = () => (state === "minimized" ? stateBefore : state);

  function noteState(next: WindowState) {
    const before = stateUnderneath();
    if (next === "minimized") stateBefore = before;
    if (next === "fullscreen" && before !== "fullscreen") stateBeforeFullScreen = before;
    state = next;
  }

  const setBounds = async (next: object) => {
    if (tab) await tab.browser.ask("Browser.setWindowBounds", { windowId: tab.windowId, bounds: next }).catch(() => {});
  };

  async function setState(next: WindowState) {
    // The windows of other browsers are their users' own.
    if (!around.browser) return;
    const previous = state;
    noteState(next);
    if (!tab) return;
    settledAt = performance.now() + SETTLE_MS;
    // The browser goes from one special state to another only by way of the normal one, but for a maximized window. That
    // one then comes back as large as it was, also when the user brings it back without us.
    const isDirect = previous === "normal" || (previous === "maximized" && next !== "normal");
    if (!isDirect) await setBounds({ windowState: "normal" });
    await setBounds(next === "normal" ? boundsFor(normalBounds) : { windowState: next });
    setTimeout(refresh, SETTLE_MS + 10);
  }

  async function refresh() {
    if (!tab || stage !== "shown" || performance.now() < settledAt) return;
    const { targetId, browser } = tab;
    const answer = await browser.ask("Browser.getWindowForTarget", { targetId }).catch(() => null);
    if (answer && performance.now() >= settledAt) takeBounds(rectangleOf(answer.bounds), answer.bounds.windowState);
  }

  function takeBounds(next: Rectangle, nextState: WindowState) {
    const before = bounds;
    bounds = next;
    noteState(nextState);
    if (state === "normal" && !hasBeenNormal) {
      hasBeenNormal = true;
      // It was opened maximized, and the browser doesn't know yet how large it is otherwise.
      if (!isSame(next, normalBounds) && around.isOnDisplay(normalBounds)) {
        void setBounds(boundsFor(normalBounds)).then(() => setTimeout(refresh, SETTLE_MS));
      }
    } else if (state === "normal") normalBounds = next;
    if (announcedState !== state) {
      const left = { maximized: "unmaximize", fullscreen: "leave-full-screen" } as const;
      const entered = { maximized: "maximize", fullscreen: "enter-full-screen" } as const;
      const previous = announcedState;
      announcedState = state;
      // A minimized window is still what it was before.
      if (previous in left && state !== "minimized") events.emit(left[previous as keyof typeof left]);
      if (state in entered && previous !== "minimized") events.emit(entered[state as keyof typeof entered]);
    }
    if (before.width !== next.width || before.height !== next.height) events.emit("resize");
    if (before.x !== next.x || before.y !== next.y) events.emit("move");
    const { width, height } = options.minimumSize;
    if (state === "normal" && (next.width < width || next.height < height)) {
      const enough = { ...next, width: Math.max(next.width, width), height: Math.max(next.height, height) };
      void setBounds(boundsFor(enough)).then(refresh);
    }
  }

  function end() {
    if (stage === "closed") return;
    if (!isClosing) events.ask("close");
    stage = "closed";
    tab = null;
    connection.destroy();
    events.emit("closed");
    around.onClosed();
    closed.resolve();
  }

  async function close(): Promise<boolean> {
    if (stage !== "closed" && !isClosing) {
      if (events.ask("close")) return false;
      isClosing = true;
      if (tab) void tab.browser.ask("Target.closeTarget", { targetId: tab.targetId }).catch(() => {});
      else end();
    }
    const timer = setTimeout(end, CLOSE_TIMEOUT_MS);
    await closed.promise;
    clearTimeout(timer);
    return true;
  }

  const window: DesktopWindow = {
    ...events,
    page: connection.page,
    show() {
      isWanted = true;
      if (stage === "unopened" && around.browser && connection.address() !== null) open(false);
      if (stage === "hidden") void opening.then(reopen);
    },
    focus() {
      if (state === "minimized") window.restore();
      if (tab) void tab.browser.ask("Page.bringToFront", {}, tab.session).catch(() => {});
    },
    minimize: () => void setState("minimized"),
    restore: () => void (state === "minimized" && setState(stateBefore)),
    maximize: () => void setState("maximized"),
    unmaximize: () => void (state === "maximized" && setState("normal")),
    close: () => void close(),
    requestClose() {
      if (tab) void tab.browser.ask("Page.close", {}, tab.session).catch(() => {});
      else void close();
    },
    setTitle(next) {
      title = next;
      connection.tellFrame("title", title);
    },
    isDestroyed: () => stage === "closed",
    isMinimized: () => state === "minimized",
    isMaximized: () => stateUnderneath() === "maximized",
    isFullScreen: () => state === "fullscreen",
    bounds: () => bounds,
    normalBounds: () => normalBounds,
    contentBounds: () => contentBounds,
  };

  /** A hidden page stands in a window with tabs and address field; to be seen it moves into one of its own. */
  async function reopen() {
    if (stage !== "hidden") return;
    const old = tab;
    tab = null;
    open(false);
    await opening;
    if (old) await old.browser.ask("Target.closeTarget", { targetId: old.targetId }).catch(() => {});
  }

  return {
    window,
    connection,
    options,
    takeReport(report) {
      contentBounds = report.content;
      hasFocus = report.hasFocus;
      const frame = JSON.stringify(report.frame);
      // Its frame is the same when it comes back from the taskbar.
      if (frame === lastFrame && state !== "minimized") return;
      lastFrame = frame;
      if (around.browser) void refresh();
      else takeBounds(report.frame, "normal");
    },
    tab: () => tab,
    hasFocus: () => hasFocus && stage !== "closed",
    title: () => title,
    toggleFullScreen() {
      void setState(stateUnderneath() === "fullscreen" ? stateBeforeFullScreen : "fullscreen");
    },
    opensMaximized: () =>
      (stateUnderneath() === "fullscreen" ? stateBeforeFullScreen : stateUnderneath()) === "maximized",
    openDevTools() {
      if (tab) void tab.browser.ask("Target.openDevTools", { targetId: tab.targetId }).catch(() => {});
    },
    close,
    end,
  };
}

function tabOf(browser: BrowserProcess, targetId: string, session: string): PageTab {
  const askIn = (one: string) => (method: string, parameters?: object) => browser.ask(method, parameters, one);
  return {
    ask: askIn(session),
    async openSession() {
      const { sessionId } = await browser.ask("Target.attachToTarget", { targetId, flatten: true });
      return { ask: askIn(sessionId), close: () => browser.ask("Target.detachFromTarget", { sessionId }) };
    },
  };
}

const rectangleOf = ({ left, top, width, height }: Record<"left" | "top" | "width" | "height", number>): Rectangle => ({
  x: left,
  y: top,
  width,
  height,
});

const boundsFor = ({ x, y, width, height }: Rectangle) => ({
  left: Math.round(x),
  top: Math.round(y),
  width: Math.round(width),
  height: Math.round(height),
});

const isSame = (one: Rectangle, other: Rectangle): boolean =>
  one.x === other.x && one.y === other.y && one.width === other.width && one.height === other.height;
