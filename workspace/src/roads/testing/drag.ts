/*
 * Gives the tests two gestures on a Playwright page: one as plain mouse events, the other through
 * a DevTools session, since Playwright's mouse can't bring in files from outside.
 */
import type { Page } from "playwright-core";

type Point = readonly [x: number, y: number];

export async function drag(page: Page, from: Point, to: Point): Promise<void> {
  await page.mouse.move(...from);
  await page.mouse.down();
  // Travels in eight moves, so handlers see the way there and not just its end.
  await page.mouse.move(...to, { steps: 8 });
  await page.mouse.up();
}

/** Files from outside, as the browser itself brings them. */
export async function dropFiles(page: Page, files: readonly string[], [x, y]: Point): Promise<void> {
  const session = await page.context().newCDPSession(page);
  const data = { items: [], files: [...files], dragOperationsMask: 1 };
  for (const type of ["dragEnter", "dragOver", "drop"] as const) {
    await session.send("Input.dispatchDragEvent", { type, x, y, data });
  }
  await session.detach();
}
