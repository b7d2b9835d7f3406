import { readFileSync, writeFileSync } from "node:fs";
import type { BrowserProcess } from "./browser/browserProcess.ts";
import type { Display, Rectangle } from "./desktop.ts";

/** What the browser said of the screen the last time, so that a window can be placed before the browser is asked. */
interface ScreenMemory {
  displays: Display[];
  window: { bounds: Rectangle; isMaximized: boolean } | null;
}

export function readScreenMemory(file: string): ScreenMemory {
  try {
    const { displays, window } = JSON.parse(readFileSync(file, "utf8")) as ScreenMemory;
    if (displays.length > 0 && displays.every(({ bounds, workArea }) => isRectangle(bounds) && isRectangle(workArea))) {
      return { displays, window: window && isRectangle(window.bounds) ? window : null };
    }
  } catch {
    // The first start, or a file that was cut: the browser is asked.
  }
  return { displays: [], window: null };
}

export function writeScreenMemory(file: string, memory: ScreenMemory): void {
  try {
    writeFileSync(file, JSON.stringify(memory));
  } catch {
    // A disk that is full or gone is no reason to keep a window from closing.
  }
}

const isRectangle = ({ x, y, width, height }: Rectangle): boolean => [x, y, width, height].every(Number.isFinite);

/** Only a page can be asked. The primary display comes first. */
export async function askDisplays(browser: BrowserProcess, targetId: string): Promise<Display[]> {
  const { sessionId } = await browser.ask("Target.attachToTarget", { targetId, flatten: true });
  const { screenInfos } = await browser.ask("Emulation.getScreenInfos", {}, sessionId);
  void browser.ask("Target.detachFromTarget", { sessionId }).catch(() => {});
  return (screenInfos as ScreenInfo[])
    .sort((one, other) => Number(other.isPrimary) - Number(one.isPrimary))
    .map((screen) => ({
      bounds: { x: screen.left, y: screen.top, width: screen.width, height: screen.height },
      workArea: { x: screen.availLeft, y: screen.availTop, width: screen.availWidth, height: screen.availHeight },
    }));
}

type ScreenInfo = { isPrimary: boolean } & Record<
  "left" | "top" | "width" | "height" | "availLeft" | "availTop" | "availWidth" | "availHeight",
  number
>;

/** Enough of the rectangle to be seen and taken hold of. */
export const isOnDisplay = (displays: Display[], { x, y, width, height }: Rectangle): boolean =>
  displays.some(({ bounds }) => {
    const across = Math.min(x + width, bounds.x + bounds.width) - Math.max(x, bounds.x);
    const down = Math.min(y + height, bounds.y + bounds.height) - Math.max(y, bounds.y);
    return across >= 48 && down >= 48;
  });
