import { isTakeRunning, recordingStore } from "@corvane/editors/recording";
import { attemptOrTell } from "@corvane/page/log";
import { type HistoryNotice, postHistoryNotice } from "@corvane/page/project/core";

/** For a project whose file was read, maybe for minutes: its opening would cut off a take that was begun meanwhile. */
export async function openOrOffer(name: string, open: () => Promise<unknown>): Promise<void> {
  if (!isTakeRunning(recordingStore.getState().recordingStatus)) {
    await open();
    return;
  }
  const notify = (type: HistoryNotice["type"], message: string, action: HistoryNotice["action"]) =>
    postHistoryNotice({ type, message, action });
  notify("info", `“${name}” is ready.`, {
    label: "Open",
    run: () => void attemptOrTell(notify, "The project couldn’t be opened.", open),
  });
}
