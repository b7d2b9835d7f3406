import { spawn } from "node:child_process";
import { existsSync } from "node:fs";
import { homedir, tmpdir } from "node:os";
import { join, resolve } from "node:path";
import { crashFolder } from "./browser/browserProcess.ts";
import type { AppEvents, DesktopApp, DesktopPage, DesktopPath } from "./desktop.ts";
import { createEventEmitter } from "./eventEmitter.ts";
import { type InstanceLock, type LaunchAnswer, takeInstanceLock } from "./singleInstance.ts";
import { userFolder } from "./system/places.ts";
import { claimScheme, type Launcher, ownsScheme } from "./system/schemeOwner.ts";

interface ApplicationSurroundings {
  switches: Map<string, string | undefined>;
  start(): Promise<void>;
  /** False when a window refused to be closed. */
  closeWindows(): Promise<boolean>;
  end(): Promise<void>;
  pageLink(): string | null;
  /** The application's folder can't be had, so nothing more can be done than to say so. */
  leaveFolder(): void;
}

export interface Application {
  app: DesktopApp;
  hasStarted(): boolean;
  /** What the instance that runs already has answered to this launch. */
  answerOfOther(): LaunchAnswer | null;
  windowClosed(left: number): void;
  announcePage(page: DesktopPage): void;
  activate(): void;
}

interface ApplicationIdentity {
  name: string;
  version: string;
  isPackaged: boolean;
  userData: string;
  resources?: string;
  args?: string[];
  exit?: (code: number) => void;
}

const SAME_SIGNAL_MS = 500;

export function createApplication(identity: ApplicationIdentity, around: ApplicationSurroundings): Application {
  const events = createEventEmitter<AppEvents>();
  const launcher: Launcher = { program: process.execPath, args: process.argv.slice(1, 2) };
  let ready: Promise<void> | null = null;
  let isReady = false;
  let isEnding = false;
  let isRestarting = false;
  let place: InstanceLock | LaunchAnswer | undefined;

  /** The browser needs a moment, in which the application goes on with its own start. */
  function getReady(): Promise<void> {
    if (!ready) {
      heedSignals();
      ready = around.start().then(() => {
        isReady = true;
      });
    }
    return ready;
  }

  const app: DesktopApp = {
    ...events,
    name: identity.name,
    version: identity.version,
    isPackaged: identity.isPackaged,
    path: (name) => placeOf(name, identity),
    whenReady: getReady,
    isReady: () => isReady,
    requestSingleInstanceLock() {
      try {
        place ??= takeInstanceLock(identity.userData, launchArgs(identity.args), answerLaunch);
      } catch (error) {
        around.leaveFolder();
        throw error;
      }
      if (!("release" in place)) return false;
      getReady().catch(() => {});
      return true;
    },
    setPageSwitch(name, value) {
      if (ready) throw new Error("Page switches are set before the application starts its page runtime.");
      around.switches.set(name, value);
    },
    ownsScheme: (scheme, by = launcher) => ownsScheme(scheme, identity.name, by),
    claimScheme: (scheme, by = launcher) => claimScheme(scheme, identity.name, by),
    quit: () => quit(true),
    restart() {
      isRestarting = true;
      // Held back by an answer, it would make the next quit a restart.
      quit(false);
    },
    exit(code) {
      if (place && "release" in place) place.release();
      if (isRestarting) startAgain();
      (identity.exit ?? process.exit)(code);
    },
    // The dock shows the browser's icon, which is the browser's own affair.
    hideDockIcon() {},
  };

  function answerLaunch(args: string[]): LaunchAnswer | null {
    if (isEnding || events.ask("second-instance", args)) return null;
    // There a second launch is a click on the application's icon.
    if (process.platform === "darwin") events.emit("activate");
    return { pageLink: around.pageLink() };
  }

  function quit(isAsked: boolean) {
    if (isEnding || events.ask("before-quit", isAsked)) return;
    isEnding = true;
    void end();
  }

  async function end() {
    try {
      // A window that holds on to its content holds the application, and so does a listener.
      if (!(await around.closeWindows()) || events.ask("will-quit")) {
        isEnding = false;
        isRestarting = false;
        return;
      }
      await around.end();
    } catch (error) {
      // Without its windows the application would go on where nobody sees it.
      console.error("[desktop] Something failed while the application ended:", error);
    }
    app.exit(0);
  }

  /** Ctrl+C in the terminal, or the end of the session: the same as quitting; whoever insists isn't held up. */
  function heedSignals() {
    let firstAt = 0;
    for (const signal of ["SIGINT", "SIGTERM", "SIGHUP"] as const) {
      process.on(signal, () => {
        firstAt ||= performance.now();
        // npm passes on what the terminal has sent to everybody.
        if (performance.now() - firstAt > SAME_SIGNAL_MS) app.exit(1);
        else quit(false);
      });
    }
  }

  return {
    app,
    hasStarted: () => ready !== null,
    answerOfOther: () => (place && "pageLink" in place ? place : null),
    windowClosed(left) {
      if (left === 0 && !isEnding) events.emit("window-all-closed");
    },
    announcePage: (page) => events.emit("page-created", page),
    activate: () => void events.emit("activate"),
  };
}

function startAgain(): void {
  // It would end as soon as this process, which it would take for the one that npm has started it with.
  const { npm_lifecycle_event: _, ...env } = process.env;
  spawn(process.execPath, [...process.execArgv, ...process.argv.slice(1)], {
    env,
    detached: true,
    stdio: "inherit",
  }).unref();
}

/** The running instance stands in a folder of its own, so a file is named in full. */
const launchArgs = (args = process.argv.slice(2)): string[] =>
  args.map((arg) => (!arg.startsWith("-") && existsSync(arg) ? resolve(arg) : arg));

function placeOf(name: DesktopPath, { userData, resources }: ApplicationIdentity): string {
  switch (name) {
    case "userData":
      return userData;
    case "temp":
      return tmpdir();
    case "documents":
    case "music":
      return userFolder(name);
    case "home":
      return homedir();
    case "crashDumps":
      return join(crashFolder(join(userData, "browser")), process.platform === "win32" ? "reports" : "pending");
    case "resources":
      if (resources) return resources;
  }
  throw new Error(`There is no place called "${name}".`);
}
