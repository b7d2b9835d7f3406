import type { PageTab } from "./pageConnection.ts";

/** Puts the file into a field of the frame, from which the page may take it along. */
export async function holdFile({ ask }: PageTab, path: string): Promise<void> {
  const { result } = await ask("Runtime.evaluate", { expression: "desktopFrame.dragField" });
  await ask("DOM.setFileInputFiles", { files: [path], objectId: result.objectId });
}

/**
 * Lets the page see the pointer's button go up and down again, so that its next move begins a drag. A debugging session
 * keeps a drag to itself when it has pressed the button, so this one has to end before the page hears of a move.
 */
export async function pressAgain(tab: PageTab, x: number, y: number): Promise<void> {
  const { ask, close } = await tab.openSession();
  const button = { x, y, button: "left", clickCount: 1 };
  const released = ask("Input.dispatchMouseEvent", { type: "mouseReleased", ...button });
  const pressed = ask("Input.dispatchMouseEvent", { type: "mousePressed", ...button });
  // Counts for what comes after the press.
  const ignored = tab.ask("Input.setIgnoreInputEvents", { ignore: true });
  try {
    await Promise.all([released, pressed, ignored]);
  } finally {
    await close().catch(() => {});
    await tab.ask("Input.setIgnoreInputEvents", { ignore: false });
  }
}
