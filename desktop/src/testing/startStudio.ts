import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { setTimeout } from "node:timers/promises";
import { createDesktop, type DesktopOptions } from "../createDesktop.ts";
import type { Desktop, DesktopWindow } from "../desktop.ts";
import { debugPage } from "../page/debugPage.ts";

export interface TestStudio {
  desktop: Desktop;
  window: DesktopWindow;
  /** The value of an expression in the page, where the channel is called `channel`. */
  evaluate(expression: string): Promise<unknown>;
  /** Quits the application and answers its exit code. */
  quit(): Promise<number>;
}

const folders: string[] = [];

export function temporaryFolder(): string {
  const folder = mkdtempSync(join(tmpdir(), "desktop-test-"));
  folders.push(folder);
  return folder;
}

export async function removeTemporaryFolders(): Promise<void> {
  const remove = () => {
    for (const folder of folders) rmSync(folder, { recursive: true, force: true, maxRetries: 20 });
  };
  remove();
  // A browser that has ended may have helpers which still write something down.
  await setTimeout(300);
  remove();
  folders.length = 0;
}

/** An application with one page, shown by the real browser on no display. */
export async function startStudio(
  html: string,
  options: Partial<DesktopOptions> = {},
  prepare: (desktop: Desktop) => void = () => {},
): Promise<TestStudio> {
  const userData = options.userData ?? temporaryFolder();
  const ended = Promise.withResolvers<number>();
  const desktop = createDesktop({
    name: "Test Studio",
    version: "1.2.3",
    isPackaged: false,
    userData,
    isHeadless: true,
    exit: ended.resolve,
    ...options,
  });
  desktop.schemes.declare(["testapp", "otherapp"]);
  const respond = async () => new Response(`<!doctype html>${html}`, { headers: { "Content-Type": "text/html" } });
  desktop.schemes.handle("testapp", respond);
  desktop.schemes.handle("otherapp", respond);
  desktop.app.requestSingleInstanceLock();
  await desktop.app.whenReady();
  const window = desktop.createWindow({
    bounds: { x: 0, y: 0, width: 900, height: 600 },
    minimumSize: { width: 400, height: 300 },
    title: "Test Studio",
    background: "#11100f",
    frame: "system",
    bridgeScript: () => "window.channel = desktopChannel;",
  });
  prepare(desktop);
  await window.page.load("testapp://app/");
  return {
    desktop,
    window,
    evaluate: (expression) => debugPage(window.page).evaluate(expression),
    async quit() {
      desktop.app.quit();
      return ended.promise;
    },
  };
}
