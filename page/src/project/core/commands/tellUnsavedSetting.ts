import { messageOf } from "../../../log/messageOf.ts";
import { pageLogger } from "../../../log/pageLogger.ts";
import { postHistoryNotice } from "../history/historyNotice.ts";
import type { FailedMutation, ProjectMutationOutcome } from "../mutations/mutationOutcome.ts";

/** For a change that nobody waits for: its control would otherwise be back without a word. */
export const UNSAVED_CHANGE_TEXTS: Readonly<Record<FailedMutation["status"], string>> = {
  rejected: "The change couldn't be saved. All is as it was before.",
  // The project is read again until that works, and shown as it is.
  unknown: "The change may not have been saved. The project will show whether it was as soon as it can be read again.",
};

export function tellUnsavedSetting({ status, error }: Pick<FailedMutation, "status" | "error">): void {
  pageLogger.error("[projectClient] project settings were not saved", error);
  tellUnsavedChange(status, error);
}

export const tellUnsavedChange = (status: FailedMutation["status"], error: unknown): void =>
  postHistoryNotice({ type: "warn", message: unsavedChangeText(status, error) });

/** The store says why it has refused a change where only the user can help, such as when the disk is full. */
export function unsavedChangeText(status: FailedMutation["status"], error?: unknown): string {
  const text = UNSAVED_CHANGE_TEXTS[status];
  return status === "rejected" ? messageOf(error, text) : text;
}

/** Answers whether there was a change and it is saved. */
export async function tellIfUnsaved(saving: Promise<ProjectMutationOutcome> | null): Promise<boolean> {
  const outcome = await saving?.catch((error: unknown) => ({ status: "unknown", error }) as const);
  if (outcome && outcome.status !== "accepted") tellUnsavedSetting(outcome);
  return outcome?.status === "accepted";
}
