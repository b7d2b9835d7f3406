import { setTimeout } from "node:timers/promises";
import type { WebSocket } from "ws";
import type { BrowserEvent, BrowserProcess } from "../browser/browserProcess.ts";
import { OWN_CHANNEL } from "../channel/messages.ts";
import type { RequestHandlers } from "../channel/requests.ts";
import { type DocumentPeer, serveChannel } from "../channel/serveChannel.ts";
import type { ConsoleLevel, DesktopPage, NativeEdit, PageEvents } from "../desktop.ts";
import { createEventEmitter } from "../eventEmitter.ts";
import { noteContext, pageTabs } from "./debugPage.ts";
import { holdFile, pressAgain } from "./fileDrag.ts";
import type { WindowReport } from "./frameMessages.ts";

export interface PageSurroundings {
  requestHandlers: RequestHandlers;
  /** Turns what a browser calls an address into what the application calls it. */
  toSchemeAddress(address: string): string;
  /** What opens the frame of this page when it is to show that address. */
  frameAddress(address: string): string;
  isPermitted(kind: "check" | "request", permission: string, page: DesktopPage): Promise<boolean>;
  /** What the frame wants to know for itself, such as the content of a folder. */
  answerFrame(channel: string, args: unknown[]): unknown;
  onReport(report: WindowReport): void;
  /** A frame has come and knows nothing yet. */
  onFrame(): void;
}

/** The browser's tab that shows a page; there is none when a browser that isn't ours does. */
export interface PageTab {
  ask(method: string, parameters?: object): ReturnType<BrowserProcess["ask"]>;
  /** Another debugging session of the same page. */
  openSession(): Promise<{ ask: PageTab["ask"]; close(): Promise<void> }>;
}

/** A page and the ways to it: its own document, the frame around that, and the browser's debugger. */
export interface PageConnection {
  readonly page: DesktopPage;
  /** The address to show; none before the application has loaded one. */
  address(): string | null;
  showIn(tab: PageTab, showsPage: boolean): void;
  takeEvent(event: BrowserEvent): void;
  acceptSocket(role: string, socket: WebSocket): void;
  hasFrame(): boolean;
  /** Once, when the next frame has come. */
  onceFramed(listener: () => void): void;
  tellFrame(channel: string, ...payload: unknown[]): void;
  /** Fails when the frame goes before it has answered. */
  askFrame(channel: string, question: unknown): Promise<unknown>;
  isRedirectPrevented(address: string): boolean;
  answerSync(channel: string, args: unknown[]): Promise<{ value: unknown; draggedFile: boolean }>;
  failLoads(reason: string): void;
  announceCrash(reason: string): void;
  announceNewWindow(address: string): void;
  destroy(): void;
}

/** After that time, a page that hasn't come is asked for once more; then after twice as long, and so on. */
export const STOPPED_MS = 1000;

/** `open` is called when nothing shows the page yet. It answers false when that waits for a person with a link. */
export function createPageConnection(id: number, around: PageSurroundings, open: () => boolean): PageConnection {
  const events = createEventEmitter<PageEvents>();
  const questions = new Map<number, { channel: string; resolve(answer: unknown): void; reject(error: Error): void }>();
  const framedListeners: (() => void)[] = [];
  const loads: { resolve(): void; reject(error: Error): void }[] = [];
  let askedBefore = 0;
  let tab: PageTab | null = null;
  let frame: DocumentPeer | null = null;
  let content: DocumentPeer | null = null;
  let address: string | null = null;
  let zoom = 1;
  let isMuted = false;
  let isDestroyed = false;
  let isOutdated = false;
  /** The tab still shows what it was opened with, which isn't this window's page. */
  let showsOther = false;
  let drag: { path: string | null } | null = null;
  /** What the application wants to be dragged out, until the page has it. A page can ask for no other file. */
  let fileToHold: string | null = null;
  let isFileHeld = false;

  const page: DesktopPage = {
    ...events,
    id,
    address: () => address ?? "",
    isDestroyed: () => isDestroyed,
    load(target) {
      address = target;
      if (tab || frame) void show();
      else if (!open()) return Promise.resolve();
      const loaded = new Promise<void>((resolve, reject) => loads.push({ resolve, reject }));
      // Whoever doesn't wait for the page isn't troubled by its end.
      loaded.catch(() => {});
      return loaded;
    },
    reload() {
      // The page may be there before its window knows the tab: what it has been told by then is out of date all the same.
      if (tab || frame) void show();
      else isOutdated = true;
    },
    send: (channel, ...payload) => content?.send(channel, ...payload),
    edit: (action) => runEdit(action),
    setMuted(muted) {
      isMuted = muted;
      content?.send(`${OWN_CHANNEL}mute`, muted);
    },
    zoom: () => zoom,
    startFileDrag(path) {
      if (!drag) throw new Error("A file can be dragged out only while the page waits for an answer.");
      drag.path = path;
    },
  };

  async function show() {
    if (address === null) return;
    const url = around.frameAddress(address);
    if (tab) await tab.ask("Page.navigate", { url }).catch(() => {});
    else frame?.send("move", url);
  }

  /** Escape stops a document that is on its way. Ours connect with their first script. */
  async function showUntilConnected(shownIn: PageTab) {
    for (let waitMs = STOPPED_MS; ; waitMs *= 2) {
      await setTimeout(waitMs, null, { ref: false });
      // A box has no page in its frame, and a page that isn't ours only says that it has loaded.
      const isThere = frame && (content || !address || loads.length === 0);
      if (isThere || tab !== shownIn) return;
      await show();
    }
  }

  function runEdit(action: NativeEdit) {
    // Only the browser itself may paste; it takes an edit as the effect of a key.
    const key = { type: "rawKeyDown", commands: [action] };
    if (tab) void tab.ask("Input.dispatchKeyEvent", key).catch(() => {});
    else content?.send(`${OWN_CHANNEL}edit`, action);
  }

  function finishLoads() {
    for (const { resolve } of loads.splice(0)) resolve();
    events.emit("load-finished");
  }

  const contentChannels: Record<string, (...args: never[]) => unknown> = {
    address(target: string) {
      address = around.toSchemeAddress(target);
    },
    loaded: finishLoads,
    console: announceConsole,
    "new-window": (target: string) => events.emit("new-window", around.toSchemeAddress(target)),
    navigate(target: string) {
      const wanted = around.toSchemeAddress(target);
      if (!events.ask("navigate", wanted)) void page.load(wanted);
    },
    "check-permission": (permission: string) => around.isPermitted("check", permission, page),
    "request-permission": (permission: string) => around.isPermitted("request", permission, page),
    async "hold-file"() {
      const path = fileToHold;
      fileToHold = null;
      if (!tab || path === null) return;
      await holdFile(tab, path);
      isFileHeld = true;
    },
    async "press-again"(x: number, y: number) {
      if (!tab || !isFileHeld) return;
      isFileHeld = false;
      await pressAgain(tab, x, y);
    },
    "file-paths": (request: number, count: number) => tab && filePaths(tab, request, count),
  };
  const frameChannels: Record<string, (...args: never[]) => unknown> = {
    loaded: finishLoads,
    report(report: WindowReport) {
      zoom = report.zoom;
      around.onReport(report);
    },
    answer(question: number, value: unknown) {
      questions.get(question)?.resolve(value);
      questions.delete(question);
    },
  };

  function failQuestions() {
    for (const { reject } of questions.values()) reject(new Error("The window was closed."));
    questions.clear();
  }

  function acceptFrame(socket: WebSocket) {
    frame?.close();
    // Another tab has taken over, and can't answer them.
    failQuestions();
    const peer = serveChannel(socket, {
      answer(channel, args) {
        // Folders are shown to who chooses a file in them, and to nobody else.
        const isChoosing = [...questions.values()].some((question) => question.channel === "ask-files");
        if (!isChoosing) throw new Error("No file is being chosen.");
        return around.answerFrame(channel.slice(OWN_CHANNEL.length), args);
      },
      receive(channel, payload) {
        const name = channel.slice(OWN_CHANNEL.length);
        if (Object.hasOwn(frameChannels, name)) frameChannels[name](...(payload as never[]));
        else if (name === "choose") around.answerFrame(name, payload);
      },
    });
    frame = peer;
    around.onFrame();
    for (const listener of framedListeners.splice(0)) listener();
    socket.on("close", () => {
      if (frame !== peer) return;
      frame = null;
      failQuestions();
    });
  }

  function acceptContent(socket: WebSocket) {
    if (content) {
      content.close();
      // Its end comes later than the next document, which isn't the one that goes.
      events.emit("gone");
    }
    const peer = serveChannel(socket, {
      answer: (channel, args) =>
        channel.startsWith(OWN_CHANNEL)
          ? contentChannels[channel.slice(OWN_CHANNEL.length)](...(args as never[]))
          : around.requestHandlers.answer(page, channel, args),
      receive: (channel, payload) =>
        channel.startsWith(OWN_CHANNEL)
          ? contentChannels[channel.slice(OWN_CHANNEL.length)](...(payload as never[]))
          : around.requestHandlers.receive(page, channel, payload),
    });
    content = peer;
    if (isMuted) peer.send(`${OWN_CHANNEL}mute`, true);
    if (!tab) peer.send(`${OWN_CHANNEL}tell-console`);
    socket.on("close", () => {
      if (content !== peer) return;
      content = null;
      events.emit("gone");
    });
  }

  return {
    page,
    address: () => address,
    showIn(next, showsPage) {
      tab = next;
      pageTabs.set(page, tab);
      for (const domain of ["Console", "Log", "Runtime"]) void tab.ask(`${domain}.enable`).catch(() => {});
      showsOther = !showsPage;
      if (!showsPage || isOutdated) void show().then(() => (showsOther = false));
      isOutdated = false;
      void showUntilConnected(next);
    },
    takeEvent({ method, params }) {
      noteContext(page, method, params);
      if (method === "Console.messageAdded") announceConsole(params.message);
      if (method === "Log.entryAdded") announceConsole({ ...params.entry, line: params.entry.lineNumber });
      if (method === "Runtime.exceptionThrown") {
        const { text, exception, url, lineNumber } = params.exceptionDetails;
        announceConsole({ level: "error", text: `${text} ${exception?.description ?? ""}`, url, line: lineNumber + 1 });
      }
    },
    acceptSocket(role, socket) {
      if (showsOther) socket.close();
      else if (role === "frame") acceptFrame(socket);
      else acceptContent(socket);
    },
    hasFrame: () => frame !== null,
    onceFramed: (listener) => void framedListeners.push(listener),
    tellFrame: (channel, ...payload) => frame?.send(channel, ...payload),
    askFrame: (channel, question) =>
      new Promise((resolve, reject) => {
        if (!frame) return reject(new Error("The window shows no page."));
        questions.set(++askedBefore, { channel, resolve, reject });
        frame.send(channel, askedBefore, question);
      }),
    isRedirectPrevented: (target) => events.ask("redirect", target, true),
    async answerSync(channel, args) {
      const own = { path: null };
      drag = own;
      try {
        const value = await around.requestHandlers.answerSync(page, channel, args);
        fileToHold = own.path;
        return { value, draggedFile: own.path !== null };
      } finally {
        drag = null;
      }
    },
    failLoads,
    announceCrash(reason) {
      failLoads(reason);
      events.emit("crashed", reason);
    },
    announceNewWindow: (target) => events.emit("new-window", target),
    destroy() {
      isDestroyed = true;
      failLoads("The window was closed.");
      frame?.close();
      content?.close();
      tab = null;
    },
  };

  function announceConsole({ level, text, url, line }: { level: string; text: string; url?: string; line?: number }) {
    const levels: Record<string, ConsoleLevel> = {
      verbose: "verbose",
      debug: "verbose",
      warning: "warning",
      error: "error",
    };
    const source = around.toSchemeAddress(url ?? "");
    events.emit("console", { level: levels[level] ?? "info", text: text.trim(), source, line: line ?? 0 });
  }

  function failLoads(reason: string) {
    for (const { reject } of loads.splice(0)) reject(new Error(reason));
  }
}

/** The files wait in the frame, where the browser's debugger finds them. */
async function filePaths(tab: PageTab, request: number, count: number): Promise<string[]> {
  const paths: string[] = [];
  for (let index = 0; index < count; index += 1) {
    const expression = `desktopFrame.heldFiles.get(${Number(request)})[${index}]`;
    const { result } = await tab.ask("Runtime.evaluate", { expression });
    paths.push((await tab.ask("DOM.getFileInfo", { objectId: result.objectId })).path);
  }
  return paths;
}
