import type { DocumentChannel } from "../channel/openChannel.browser.ts";
import type { FrameDoor } from "./frameDoor.browser.ts";
import { listenLast } from "./pageGuards.browser.ts";

/**
 * A page can drag out only a file that the browser has handed to it, and that takes longer than the start of a drag may
 * last. So a drag for which the application names a file is given up, and begins anew once the file is there: the
 * pointer's button is still down.
 */
export function dragFilesOut(channel: DocumentChannel, frame: FrameDoor) {
  let isWanted = false;
  let file: File | null = null;
  let isReleased = false;
  let isPressedAgain = false;
  channel.onFileDrag(() => {
    isWanted = true;
  });

  async function beginAnew({ clientX, clientY }: DragEvent) {
    isReleased = false;
    isPressedAgain = false;
    await channel.invoke("desktop:hold-file");
    if (isReleased) return;
    file = frame.dragField.files?.[0] ?? null;
    const { x, y } = frameElement!.getBoundingClientRect();
    const zoom = Number((frameElement as HTMLElement).style.zoom) || 1;
    await channel.invoke("desktop:press-again", x + clientX * zoom, y + clientY * zoom);
    isPressedAgain = true;
  }

  listenLast("dragstart", (event) => {
    if (!isWanted) return;
    event.preventDefault();
    beginAnew(event).catch(reportError);
    isWanted = false;
  });
  addEventListener(
    "dragstart",
    (event) => {
      if (!file || !event.dataTransfer) return;
      event.stopImmediatePropagation();
      event.dataTransfer.clearData();
      event.dataTransfer.items.add(file);
      event.dataTransfer.effectAllowed = "copy";
      file = null;
    },
    { capture: true },
  );

  // The page has seen this press already. Who then moves without a button let go before there was anything to drag.
  for (const type of ["pointerdown", "pointerup", "mousedown", "mouseup", "click"]) {
    addEventListener(type, (event) => file && event.stopImmediatePropagation(), { capture: true });
  }
  addEventListener("pointerup", () => (isReleased = true), { capture: true });
  addEventListener(
    "pointermove",
    ({ buttons }) => {
      if (isPressedAgain && buttons === 0) file = null;
    },
    { capture: true },
  );
}
