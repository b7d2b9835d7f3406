// Everything that the main process wants of a desktop. Code outside this room knows only these interfaces, never what
// stands behind them, so another shell can take the place of this one.

/** Listeners by event name. A listener's first argument is a `Preventable` where the event can be prevented. */
export interface Emitter<Events extends Record<string, unknown[]>> {
  on<Name extends keyof Events>(event: Name, listener: (...args: Events[Name]) => void): void;
  once<Name extends keyof Events>(event: Name, listener: (...args: Events[Name]) => void): void;
  off<Name extends keyof Events>(event: Name, listener: (...args: Events[Name]) => void): void;
}

export interface Preventable {
  preventDefault(): void;
}

export interface Desktop {
  readonly app: DesktopApp;
  readonly requests: PageRequests;
  readonly profile: PageProfile;
  readonly schemes: PageSchemes;
  readonly dialogs: DesktopDialogs;
  readonly menu: DesktopMenu;
  readonly clipboard: { writeText(text: string): Promise<void>; readText(): Promise<string> };
  readonly displays: DesktopDisplays;
  /** The operating system's protected storage; it fails where there is none, and never keeps a secret in the clear. */
  readonly credentials: CredentialStorage;
  readonly system: {
    openUrl(url: string): Promise<void>;
    /** Answers the reason when the file couldn't be opened, else an empty text. */
    openFile(path: string): Promise<string>;
  };
  /**
   * Shows a page while the application still starts; only before the single-instance lock is asked for. It belongs to the
   * first window, if that loads the same address, and what it asks waits until then. The browser needs a moment before it
   * asks for the page: `meanwhile` is called as soon as it is on its way.
   */
  showAhead(page: FirstPage, meanwhile?: () => void): void;
  /** The window is not shown before `show`, except for the first: the browser starts with it. */
  createWindow(options: WindowOptions): DesktopWindow;
  windows(): DesktopWindow[];
  focusedWindow(): DesktopWindow | null;
  /**
   * Where there is no display to open a window on: a link that opens the window's page, once, in any browser on this
   * machine. Null where windows are shown. A launch without the single-instance lock has the running instance's.
   */
  pageLink(): string | null;
  /** Name and version of what shows the windows, such as "Chrome/143.0.7499.4"; null where that is any browser. */
  engineVersion(): Promise<string | null>;
}

export type DesktopPath = "userData" | "temp" | "documents" | "music" | "home" | "resources" | "crashDumps";

export type AppEvents = {
  /** A later launch that hands over to this one. Prevented, it waits until this one has ended, and then starts. */
  "second-instance": [event: Preventable, args: string[]];
  "open-url": [event: Preventable, url: string];
  "open-file": [event: Preventable, path: string];
  "window-all-closed": [];
  activate: [];
  /** "isAsked": by the user, who may be asked in turn, and not by the system, a terminal or a restart. */
  "before-quit": [event: Preventable, isAsked: boolean];
  "will-quit": [event: Preventable];
  "page-created": [page: DesktopPage];
};

export interface DesktopApp extends Emitter<AppEvents> {
  readonly version: string;
  readonly isPackaged: boolean;
  readonly name: string;
  /** Fails for a place that the platform can't name. */
  path(name: DesktopPath): string;
  whenReady(): Promise<void>;
  isReady(): boolean;
  /** False when another instance has the lock; the arguments of this launch have then been handed to it. */
  requestSingleInstanceLock(): boolean;
  /** Only before the single-instance lock is asked for: with it, the page runtime starts. */
  setPageSwitch(name: string, value?: string): void;
  /** Whether the operating system already opens this scheme's addresses with `launcher`. */
  ownsScheme(scheme: string, launcher?: { program: string; args: string[] }): boolean;
  claimScheme(scheme: string, launcher?: { program: string; args: string[] }): boolean;
  quit(): void;
  /** Quits, and starts anew. */
  restart(): void;
  /** Ends the process at once, without any quit event. */
  exit(code: number): void;
  hideDockIcon(): void;
}

export interface Rectangle {
  x: number;
  y: number;
  width: number;
  height: number;
}

export interface WindowOptions {
  bounds: Rectangle;
  minimumSize: { width: number; height: number };
  title: string;
  background: string;
  frame: "system" | "hidden-title-bar" | "none";
  /** Where the macOS window buttons stand in a hidden title bar. */
  windowButtons?: { x: number; y: number };
  /**
   * Answers the text of a classic script that runs before the page's own, on every load. It finds the road to the main
   * process in the variable `desktopChannel` (see `PageChannel`); values that it needs from here are written into it.
   */
  bridgeScript(): string;
}

export interface FirstPage extends Pick<WindowOptions, "title" | "background" | "bridgeScript"> {
  address: string;
}

export type WindowEvents = {
  "ready-to-show": [];
  resize: [];
  move: [];
  maximize: [];
  unmaximize: [];
  "enter-full-screen": [];
  "leave-full-screen": [];
  /** Can hold a window that the application closes; one that a person closes may be gone already. */
  close: [event: Preventable];
  closed: [];
};

export interface DesktopWindow extends Emitter<WindowEvents> {
  readonly page: DesktopPage;
  show(): void;
  focus(): void;
  minimize(): void;
  restore(): void;
  maximize(): void;
  unmaximize(): void;
  close(): void;
  /** As its own button does: the page may ask the user first, and the window stay. */
  requestClose(): void;
  setTitle(title: string): void;
  isDestroyed(): boolean;
  isMinimized(): boolean;
  isMaximized(): boolean;
  isFullScreen(): boolean;
  /** The frame as it stands on the screen. */
  bounds(): Rectangle;
  /** The frame that the window returns to when it is neither maximized nor in full screen. */
  normalBounds(): Rectangle;
  contentBounds(): Rectangle;
}

export type ConsoleLevel = "verbose" | "info" | "warning" | "error";
export type NativeEdit = "undo" | "redo" | "cut" | "copy" | "paste" | "selectAll";

export type PageEvents = {
  "load-finished": [];
  /** The document has been closed or left, and hears nothing any more. */
  gone: [];
  "new-window": [url: string];
  navigate: [event: Preventable, url: string];
  redirect: [event: Preventable, url: string, isMainFrame: boolean];
  console: [message: { level: ConsoleLevel; text: string; source: string; line: number }];
  /** The page's process ended without being asked to. */
  crashed: [reason: string];
};

export interface DesktopPage extends Emitter<PageEvents> {
  readonly id: number;
  /** The address as the rest of the system knows it, in one of the page schemes. */
  address(): string;
  isDestroyed(): boolean;
  load(address: string): Promise<void>;
  reload(): void;
  /** One-way, to the page's bridge. */
  send(channel: string, ...payload: unknown[]): void;
  edit(action: NativeEdit): void;
  setMuted(muted: boolean): void;
  zoom(): number;
  /** Lets the user drag a file out of the window; only while a synchronous message is being answered. */
  startFileDrag(path: string): void;
}

export interface PageRequest {
  /** The calling page, or null when it is gone. */
  readonly sender: DesktopPage | null;
}

/** What pages ask of the main process. Records cross by structured copy, bytes included. */
export interface PageRequests {
  /** One handler for each channel; what it throws rejects the page's call with its message. */
  handle(channel: string, handler: (request: PageRequest, ...args: unknown[]) => unknown): void;
  removeHandler(channel: string): void;
  onMessage(channel: string, listener: (request: PageRequest, ...args: unknown[]) => void): void;
  offMessage(channel: string, listener: (request: PageRequest, ...args: unknown[]) => void): void;
  /** The page stands still until the handler has returned, and gets an error when it throws. */
  handleSync(channel: string, handler: (request: PageRequest, ...args: unknown[]) => unknown): void;
}

export interface PermissionQuestion {
  permission: string;
  page: DesktopPage | null;
  /** Whoever asks: an origin when a permission is checked, a whole address when it is requested. */
  from: string;
}

/** What holds for every page that the application shows. */
export interface PageProfile {
  onPermissionCheck(decide: (question: PermissionQuestion) => boolean): void;
  onPermissionRequest(decide: (question: PermissionQuestion) => boolean): void;
  /** Changes the headers of every response that a page receives from the application. */
  onResponseHeaders(change: (headers: Record<string, string>) => Record<string, string>): void;
}

export interface PageSchemes {
  /** Only before the single-instance lock is asked for: standard addresses, secure, open to fetch, streamable. */
  declare(schemes: string[]): void;
  handle(scheme: string, respond: (request: Request) => Promise<Response>): void;
}

export interface FileFilter {
  name: string;
  extensions: string[];
}

export interface MessageBox {
  type: "none" | "info" | "warning" | "error" | "question";
  title?: string;
  message: string;
  detail?: string;
  buttons: string[];
  defaultButton?: number;
  cancelButton?: number;
}

export interface DesktopDialogs {
  /** Answers the index of the chosen button. A question that is withdrawn is answered by its cancel button. */
  message(box: MessageBox, window?: DesktopWindow | null, withdrawn?: AbortSignal): Promise<number>;
  /** For a failure at a moment when there may be no window and no page; returns when it has been read. */
  error(title: string, message: string): Promise<void>;
  /** Answers no path when the user cancelled. */
  openFiles(
    options: {
      title: string;
      button?: string;
      startPath?: string;
      filters?: FileFilter[];
      kind: "file" | "files" | "folder";
      canCreateFolder?: boolean;
    },
    window?: DesktopWindow | null,
  ): Promise<string[]>;
  saveFile(
    options: { title: string; button?: string; startPath?: string; filters?: FileFilter[] },
    window?: DesktopWindow | null,
  ): Promise<string | null>;
}

export type MenuRole =
  | "about"
  | "services"
  | "hide"
  | "hideOthers"
  | "unhide"
  | "quit"
  | "close"
  | "minimize"
  | "zoom"
  | "front"
  | "togglefullscreen"
  | "resetZoom"
  | "zoomIn"
  | "zoomOut"
  | "reload"
  | "forceReload"
  | "toggleDevTools"
  | "windowMenu"
  | "help"
  | NativeEdit
  | "pasteAndMatchStyle"
  | "delete";

export interface MenuItem {
  id?: string;
  label?: string;
  type?: "normal" | "separator" | "submenu" | "checkbox";
  role?: MenuRole;
  /** Shown beside the label. The keystroke itself goes to the page when `registerAccelerator` is false. */
  accelerator?: string;
  registerAccelerator?: boolean;
  enabled?: boolean;
  checked?: boolean;
  visible?: boolean;
  submenu?: MenuItem[];
  click?: (event: { viaAccelerator: boolean }) => void;
}

export interface DesktopMenu {
  set(template: MenuItem[]): void;
  setAboutPanel(about: { name: string; version: string; build: string }): void;
}

export interface Display {
  bounds: Rectangle;
  workArea: Rectangle;
}

interface DesktopDisplays {
  primary(): Display;
  all(): Display[];
  pointer(): { x: number; y: number };
  /** False where the system lets nobody move it. */
  movePointer(point: { x: number; y: number }): boolean;
}

export interface CredentialStorage {
  get(name: string): Promise<string | null>;
  set(name: string, value: string): Promise<void>;
  delete(name: string): Promise<void>;
}
