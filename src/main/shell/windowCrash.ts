import type { DesktopDialogs, MessageBox } from "@corvane/desktop";
import { PRODUCT_NAME } from "./studio.ts";

/** Asks what to do when the browser that showed the window was killed or has crashed. */
export async function asksToOpenAgain(
  dialogs: Pick<DesktopDialogs, "message">,
  reason: string,
  withdrawn: AbortSignal,
): Promise<boolean> {
  const box: MessageBox = {
    type: "error",
    title: PRODUCT_NAME,
    message: "The studio's window has stopped working",
    detail: `${reason}\n\nYour projects are saved on this computer.`,
    buttons: ["Open again", "Quit"],
    defaultButton: 0,
    cancelButton: 1,
  };
  const choice = await dialogs.message(box, null, withdrawn);
  return choice === 0;
}
