/*
 * Puts the outcome of a check that a person asked for into words and shows it in a message box. An
 * update event goes through manualCheckResult and a thrown error through manualCheckFailure. Both
 * give the same small record, to which showCheckResult adds the title and the buttons. What comes
 * back to the caller is whether to check again.
 */
import type { UpdateEvent } from "@corvane/agent";
import type { Desktop, MessageBox } from "@corvane/desktop";

export type CheckResult = Pick<MessageBox, "type" | "message" | "detail">;

const FAILED = "Couldn't check for updates";

/** What a person who asked for updates reads. */
export function manualCheckResult(event: UpdateEvent, runningVersion: string): CheckResult {
  switch (event.status) {
    case "ERROR":
      // An error event that carries a release tells of an update that was found, so its text is
      // shown as information, which also means without "Try again".
      return event.info
        ? { type: "info", message: event.error }
        : { type: "error", message: FAILED, detail: event.error };
    case "READY": {
      const update = event.info.version ? `An update to ${event.info.version}` : "An update";
      return { type: "info", message: `${update} is ready. Restart to update will install it.` };
    }
    case "UNSUPPORTED_OS": {
      const update = event.info.version ? `Corvane Studio ${event.info.version}` : "The next update";
      return {
        type: "info",
        message: `${update} needs macOS ${event.minimumMacOS} or later.`,
        detail: "Update macOS to install it.",
      };
    }
    case "AVAILABLE":
    case "DOWNLOADING":
    case "CHECKING":
      return {
        type: "info",
        message: "An update is downloading. Restart to update will appear when it is ready.",
      };
    default:
      return { type: "info", message: `Corvane Studio is up to date (${runningVersion}).` };
  }
}

export const manualCheckFailure = (error: unknown): CheckResult => ({
  type: "error",
  message: FAILED,
  detail: shortUpdateError(error),
});

export function shortUpdateError(error: unknown): string {
  const message = error instanceof Error ? error.message : String(error ?? "");
  const [firstLine] = message.split("\n");
  // Also reached when the first line is blank: null, undefined and a message that begins with a
  // line break all end here.
  return firstLine.trim().slice(0, 300) || "Something went wrong while checking for updates.";
}

/** Answers whether the person wants to try again. */
export async function showCheckResult(
  { dialogs, focusedWindow }: Pick<Desktop, "dialogs" | "focusedWindow">,
  result: CheckResult,
): Promise<boolean> {
  const buttons = result.type === "error" ? ["Try again", "Close"] : ["Close"];
  try {
    const answer = await dialogs.message({ title: "Corvane Studio", buttons, ...result }, focusedWindow());
    // The answer is the index of the pressed button; an index outside the list counts as no.
    return buttons[answer] === "Try again";
  } catch (error) {
    console.error("[updates] Failed to show the result of the update check:", error);
    return false;
  }
}
