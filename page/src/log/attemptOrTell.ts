import type { NoticeAction } from "@corvane/agent";
import { serviceMessageOf } from "./messageOf.ts";
import { pageLogger } from "./pageLogger.ts";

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
    const message = [failure, serviceMessageOf(error, "")].filter(Boolean).join(" ");
    notify("error", message, { label: "Try again", run: () => void attemptOrTell(notify, failure, work) });
  }
}
