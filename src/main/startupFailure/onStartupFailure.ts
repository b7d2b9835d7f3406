/*
 * Connects the general failure handling to the real desktop: its dialogs, data folder and exit,
 * the crash report and the update search. The handler decides which of these steps run and in what
 * order. The report and the update search run side by side and share one probe for paths, so that
 * neither waits anew for a slow drive the other has asked about.
 */
import { access } from "node:fs/promises";
import { homedir } from "node:os";
import { join } from "node:path";
import type { Desktop, DesktopApp, DesktopDialogs } from "@corvane/desktop";
import { startupFailureTags } from "./failureTags.ts";
import { handleStartupFailure } from "./handleStartupFailure.ts";
import { type PathProbe, pathRoot } from "./pathShape.ts";

interface StartupFailureOptions {
  desktop: Pick<Desktop, "app" | "dialogs">;
  windowOpened: boolean;
  /** The makers' web site; empty where none is set. */
  siteUrl: string;
}

/**
 * What happens when the studio can't start. The modules that its start needs are loaded one by one where they are used:
 * the broken one may be among them.
 */
export function onStartupFailure(
  error: unknown,
  { desktop, windowOpened, siteUrl }: StartupFailureOptions,
): Promise<void> {
  const { app, dialogs } = desktop;
  // Made once per failure: a probe for each step would ask the same drive twice.
  const exists = sharedExists();
  return handleStartupFailure(error, {
    windowOpened,
    siteUrl,
    // Passed as a function because the lookup itself can throw, which the handler catches.
    userDataPath: () => app.path("userData"),
    async report() {
      const { reportStartupFailure } = await import("../diagnostics/desktopObservability.ts");
      await reportStartupFailure(error, await describeStartupFailure(error, app, exists));
    },
    async findUpdate() {
      const { findStartupRecoveryUpdate } = await import("../updates/startupRecovery.ts");
      return findStartupRecoveryUpdate({ app, userDataReachable: () => userDataReachable(app, exists) });
    },
    askToInstallUpdate: (title, text) => askToInstallStartupUpdate(dialogs, title, text),
    showErrorBox: dialogs.error,
    quit: () => app.exit(1),
  });
}

/** A drive that is gone takes its time to say so: it is asked once for each path. */
export function sharedExists(): PathProbe {
  const answers = new Map<string, Promise<boolean>>();
  return (path) => {
    const answer =
      answers.get(path) ??
      access(path).then(
        () => true,
        () => false,
      );
    // The promise is stored, not its result, so a second caller joins an access that is still
    // going on.
    answers.set(path, answer);
    return answer;
  };
}

export async function describeStartupFailure(
  error: unknown,
  app: Pick<DesktopApp, "path">,
  exists: PathProbe,
): Promise<Record<string, string>> {
  // A report without tags is worth more than none, so any failure here, even of the folder lookup,
  // gives an empty record.
  try {
    const userData = app.path("userData");
    const places = { userData, database: join(userData, "ravo-local.db") };
    return await startupFailureTags(error, places, { platform: process.platform, homeDirectory: homedir(), exists });
  } catch (failure) {
    console.error("[ravo-desktop] Failed to describe the startup failure:", failure);
    return {};
  }
}

export async function userDataReachable(app: Pick<DesktopApp, "path">, exists: PathProbe): Promise<boolean> {
  const root = pathRoot(app.path("userData"), process.platform);
  // Only the root counts: for D:\Music it is D:\, whether Music exists or not. A path without a
  // known root passes as reachable.
  return root === null || exists(root);
}

export async function askToInstallStartupUpdate(
  dialogs: Pick<DesktopDialogs, "message">,
  title: string,
  text: string,
): Promise<boolean> {
  // The answer is an index into this list, so its order must fit the 0 below and both button
  // numbers in the box.
  const buttons = ["Install Update and Restart", "Quit"];
  const box = {
    type: "error",
    title,
    message: title,
    detail: text,
    buttons,
    defaultButton: 0,
    cancelButton: 1,
  } as const;
  return (await dialogs.message(box)) === 0;
}
