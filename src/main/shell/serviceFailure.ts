import type { DesktopDialogs } from "@corvane/desktop";
import { startupFailureMessage } from "../startupFailure/index.ts";
import type { LocalService } from "./localService.ts";

interface ServiceFailureOptions {
  readonly dialogs: Pick<DesktopDialogs, "error">;
  /** Until then the page could sign nobody in. */
  onFirstStart(): void;
}

/** Says why the studio's own service can't start, and what helps. */
export function tellServiceFailure(
  service: Pick<LocalService, "dataFolder" | "hasMoved" | "isRunning" | "onStanding" | "onFailure">,
  { dialogs, onFirstStart }: ServiceFailureOptions,
): void {
  let hasRun = service.isRunning();
  let hasFailed = false;
  service.onStanding((isRunning) => {
    // For one that has moved, the page was loaded anew as it did.
    if (isRunning && hasFailed && !hasRun && !service.hasMoved()) onFirstStart();
    hasRun ||= isRunning;
  });
  service.onFailure((error) => {
    hasFailed = true;
    const content = "Your sign-in and your chats are";
    const reason = startupFailureMessage({ error, userDataPath: service.dataFolder, content });
    const effect = "Without it nobody can be signed in, and the agent can’t answer. Your projects are safe.";
    void dialogs.error("The studio’s own service can’t start", `${effect}\n\n${reason}`);
  });
}
