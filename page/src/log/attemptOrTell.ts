import type { NoticeAction } from "@corvane/agent";
import { isLostRequest, messageOf } from "./messageOf.ts";
import { pageLogger } from "./pageLogger.ts";

const UNREACHABLE = "Corvane can’t be reached right now. Check your connection.";

/** Never fails: the user is told what went wrong, such as "The chat couldn’t be renamed.", and can try it once more. */
export async function attemptOrTell(
  notify: (level: "error", message: string, action: NoticeAction) => void,
  failure: string,
  work: () => Promise<unknown>,
): Promise<void> {
  try {
    await work();
  } catch (error) {
    pageLogger.error(failure, error);
    const reason = error instanceof Error && isLostRequest(error) ? UNREACHABLE : messageOf(error, "");
    const message = [failure, reason].filter(Boolean).join(" ");
    notify("error", message, { label: "Try again", run: () => void attemptOrTell(notify, failure, work) });
  }
}
