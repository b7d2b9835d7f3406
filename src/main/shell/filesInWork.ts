import { pageMessages } from "@corvane/agent";
import type { MessageBox } from "@corvane/desktop";
import { PRODUCT_NAME, type Studio } from "./studio.ts";

export function followFilesInWork(studio: Studio): void {
  studio.desktop.requests.onMessage(pageMessages.filesInWork.name, (_, payload) => {
    studio.hasFilesInWork = (payload as { isRunning?: unknown } | undefined)?.isRunning === true;
  });
}

/** Asks the user where an import, an export or a copy would be lost. Whoever has closed the window was asked by that. */
export async function mayLeaveFiles({ desktop, mainWindow, isPageRunning, hasFilesInWork }: Studio): Promise<boolean> {
  if (!hasFilesInWork || !isPageRunning || !mainWindow || mainWindow.isDestroyed()) return true;
  const box: MessageBox = {
    type: "question",
    title: PRODUCT_NAME,
    // It may stand there for longer than the work lasts.
    message: "Quit during an import, an export or a copy of a project?",
    detail: "What is finished by then is kept. The rest would end without a result.",
    buttons: ["Keep the studio open", "Quit"],
    defaultButton: 0,
    cancelButton: 0,
  };
  // With the window, the question goes, too: there is nothing left to keep.
  const closed = new AbortController();
  const withdraw = () => closed.abort();
  mainWindow.once("closed", withdraw);
  const answer = await desktop.dialogs.message(box, mainWindow, closed.signal);
  mainWindow.off("closed", withdraw);
  return answer === 1 || closed.signal.aborted;
}
