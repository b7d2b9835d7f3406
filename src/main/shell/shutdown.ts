import { mayLeaveFiles } from "./filesInWork.ts";
import { SHUTDOWN_STEPS, type Studio } from "./studio.ts";
import { removeTemporaryDragFiles } from "./temporaryDragFiles.ts";
import { flushTrackedWindowStates } from "./trackWindowBounds.ts";

export const SHUTDOWN_STEP_TIMEOUT_MS = 10_000;
/** On a slow disk, hundreds of edits may still have to be stored. A page that stores none is given up long before. */
const LONGEST_FLUSH_MS = 600_000;

/** Every way out leads through here: a quit is held until the studio has been taken down. */
export function installQuitHandling(studio: Studio): void {
  const { app } = studio.desktop;
  let isAsking = false;
  let isQuitting = false;

  app.on("window-all-closed", () => {
    studio.mainWindow = null;
    if (process.platform !== "darwin" && !studio.isRecovering) app.quit();
  });
  async function askAndQuit() {
    if (isAsking) return;
    isAsking = true;
    let mayLeave = false;
    try {
      mayLeave = await mayLeaveFiles(studio);
    } catch (error) {
      // What is still being written counts for more than this press. The next one asks again.
      console.error("[shutdown] Failed to ask whether the studio may end:", error);
    }
    isAsking = false;
    if (mayLeave) await quit();
  }
  /** Also while the user is still being asked: the end of a session doesn't wait for an answer. */
  async function quit() {
    if (isQuitting) return;
    isQuitting = true;
    await prepareShutdown(studio);
    app.quit();
  }

  app.on("before-quit", (event, isAsked) => {
    flushTrackedWindowStates();
    if (studio.isShutdownPrepared) return;
    event.preventDefault();
    if (isQuitting) return;
    void (isAsked ? askAndQuit() : quit());
  });
  app.on("will-quit", () => {
    closeRepositories(studio);
    removeTemporaryDragFiles();
  });
}

/** Takes the studio down once, whoever asks and how often. */
export function prepareShutdown(studio: Studio): Promise<void> {
  studio.shutdownInFlight ??= takeDown(studio);
  return studio.shutdownInFlight;
}

async function takeDown(studio: Studio): Promise<void> {
  for (const step of SHUTDOWN_STEPS) {
    const work = studio.shutdownWork.get(step);
    const timeoutMs = step === "flush pending sync" ? LONGEST_FLUSH_MS : SHUTDOWN_STEP_TIMEOUT_MS;
    if (work) await runShutdownStep(step, work, { timeoutMs, onTimeout: reportTimeout });
  }
  closeRepositories(studio);
  await studio.localService?.stop();
  studio.isShutdownPrepared = true;
}

/** Never fails. Work that takes too long goes on while the next step begins. */
export async function runShutdownStep(
  step: string,
  work: () => unknown,
  { timeoutMs, onTimeout }: { timeoutMs: number; onTimeout(step: string): void },
): Promise<"done" | "timed-out" | "failed"> {
  const { promise: timeout, resolve } = Promise.withResolvers<"timed-out">();
  const timer = setTimeout(resolve, timeoutMs, "timed-out");
  const done = (async () => {
    await work();
    return "done" as const;
  })();
  try {
    const outcome = await Promise.race([done, timeout]);
    if (outcome === "timed-out") {
      console.error(`[shutdown] ${step} did not finish within ${timeoutMs} ms; continuing`);
      onTimeout(step);
    }
    return outcome;
  } catch (error) {
    console.error(`[shutdown] Failed to ${step} cleanly:`, error);
    return "failed";
  } finally {
    clearTimeout(timer);
  }
}

async function reportTimeout(step: string): Promise<void> {
  const { emitStudioDiagnostic, reportShutdownStepTimeout } = await import("../diagnostics/index.ts");
  emitStudioDiagnostic({
    event: "runtime.exception",
    service: "ravo-desktop",
    attributes: { source: "main", name: "ShutdownStepTimeout" },
    error: { code: "SHUTDOWN_STEP_TIMEOUT" },
  });
  reportShutdownStepTimeout(step);
}

/**
 * Closing twice does nothing, and a database that can't be closed must not keep the studio from ending. The projects' comes
 * after those that share its file: the last one ends its log.
 */
function closeRepositories({ openRepositories }: Studio): void {
  for (const close of [...openRepositories].reverse()) {
    try {
      close();
    } catch (error) {
      console.error("[shutdown] Failed to close a database:", error);
    }
  }
}
