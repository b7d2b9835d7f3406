import { readFileSync, writeFileSync } from "node:fs";
import type { BrowserProcess } from "./browser/browserProcess.ts";
import type { Display, Rectangle } from "./desktop.ts";

/** What the browser said of the screen the last time, so that a window can be placed before the browser is asked. */
export interface ScreenMemory {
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

export const writeScreenMemory = (file: string, memory: ScreenMemory): void =>
  writeFileSync(file, JSON.stringify(memory));

const isRectangle = ({ x, y, width, height }: Rectangle): boolean => [x, y, width, height].every(Number.isFinite);

/** The primary display comes first. */
export async function askDisplays(browser: BrowserProcess, session: string): Promise<Display[]> {
  const { screenInfos } = await browser.ask("Emulation.getScreenInfos", {}, session);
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

/** Only a page can be asked, so a minimized one is opened for a moment. */
export async function askDisplaysWithoutWindow(browser: BrowserProcess): Promise<Display[]> {
  const { targetId } = await browser.ask("Target.createTarget", {
    url: "about:blank",
    newWindow: true,
    background: true,
    windowState: "minimized",
  });
  const { sessionId } = await browser.ask("Target.attachToTarget", { targetId, flatten: true });
  const displays = await askDisplays(browser, sessionId);
  await browser.ask("Target.closeTarget", { targetId });
  return displays;
}

/** Enough of the rectangle to be seen and taken hold of. */
export const isOnDisplay = (displays: Display[], { x, y, width, height }: Rectangle): boolean =>
  displays.some(({ bounds }) => {
    const across = Math.min(x + width, bounds.x + bounds.width) - Math.max(x, bounds.x);
    const down = Math.min(y + height, bounds.y + bounds.height) - Math.max(y, bounds.y);
    return across >= 48 && down >= 48;
  });
