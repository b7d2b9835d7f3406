import { isTakeRunning, recordingStore } from "@corvane/editors/recording";
import { postHistoryNotice } from "@corvane/page/project/core";

/** For a project whose file was read, maybe for minutes: its opening would cut off a take that was begun meanwhile. */
export async function openOrOffer(name: string, open: () => Promise<unknown>): Promise<void> {
  if (!isTakeRunning(recordingStore.getState().recordingStatus)) {
    await open();
    return;
  }
  postHistoryNotice({
    type: "info",
    message: `“${name}” is ready.`,
    action: { label: "Open", run: () => void open() },
  });
}
