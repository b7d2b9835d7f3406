import type { NoticeAction } from "@corvane/agent";
import { createEventChannel } from "../../../store/eventChannel.ts";

/** What the user is to know of an undo, or of other work that has no view of its own. */
export interface HistoryNotice {
  readonly type: "info" | "warn" | "error";
  readonly message: string;
  readonly action?: NoticeAction;
  /** For what is true only for a while: the notice stays until then, and goes. */
  readonly until?: Promise<unknown>;
}

const notices = createEventChannel<HistoryNotice>("historyNotice");
export const postHistoryNotice = notices.emit;
export const onHistoryNotice = notices.on;
