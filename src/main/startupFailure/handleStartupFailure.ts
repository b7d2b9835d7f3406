import {
  FAILURE_TITLE,
  startupFailureMessage,
  startupUpdateFailedMessage,
  startupUpdateMessage,
} from "./failureMessages.ts";
import { withinTimeout } from "./withinTimeout.ts";

export const STARTUP_UPDATE_CHECK_TIMEOUT_MS = 8000;

interface StartupUpdate {
  version: string;
  install(): Promise<void>;
}

export interface StartupFailureSteps {
  windowOpened: boolean;
  userDataPath: () => string;
  /** The makers' web site; empty where none is set. */
  siteUrl: string;
  report: () => Promise<void>;
  findUpdate: () => Promise<StartupUpdate | null>;
  /** Answers whether the update is wanted. */
  askToInstallUpdate: (title: string, text: string) => Promise<boolean>;
  showErrorBox: (title: string, text: string) => Promise<void>;
  /** Ends the process at once: nothing has been opened that would have to be closed. */
  quit: () => void;
  updateCheckTimeoutMs?: number;
}

/** Ends the studio, unless it has a window and can go on, or an update takes its place. */
export async function handleStartupFailure(error: unknown, steps: StartupFailureSteps): Promise<void> {
  const report = () => steps.report().catch(() => {});
  if (steps.windowOpened) {
    console.error("[ravo-desktop] Startup step failed after the window opened:", error);
    return report();
  }
  const failure = { error, userDataPath: findUserDataPath(steps) };
  console.error("[ravo-desktop] Startup failed:", error);
  const [update] = await Promise.all([findUpdateWithin(steps.findUpdate, steps.updateCheckTimeoutMs), report()]);

  if (!update) return endWith(startupFailureMessage(failure), steps);
  const text = startupUpdateMessage(failure, update.version);
  if (!(await steps.askToInstallUpdate(FAILURE_TITLE, text).catch(() => false))) return steps.quit();
  try {
    await update.install();
  } catch (installError) {
    console.error("[ravo-desktop] Installing the update after a startup failure failed:", installError);
    const { version } = update;
    const { siteUrl } = steps;
    await endWith(startupUpdateFailedMessage(failure, { version, installError, siteUrl }), steps);
  }
}

function findUserDataPath({ userDataPath }: StartupFailureSteps): string {
  try {
    return userDataPath();
  } catch (error) {
    console.error("[ravo-desktop] Failed to resolve the data folder:", error);
    return "unknown";
  }
}

/** Who waits for the studio to start doesn't wait long for a feed that may not answer. */
export function findUpdateWithin(
  findUpdate: StartupFailureSteps["findUpdate"],
  milliseconds: number = STARTUP_UPDATE_CHECK_TIMEOUT_MS,
): Promise<StartupUpdate | null> {
  const lookup = findUpdate().catch((error) => {
    console.warn("[ravo-desktop] Update check after a startup failure failed:", error);
    return null;
  });
  return withinTimeout(lookup, milliseconds);
}

async function endWith(text: string, { showErrorBox, quit }: StartupFailureSteps): Promise<void> {
  try {
    await showErrorBox(FAILURE_TITLE, text);
  } finally {
    quit();
  }
}
