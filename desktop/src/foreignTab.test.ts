/*
 * Checks the verdict on a foreign tab for links and empty tabs, with and without a window. The
 * platform is passed in each row, so the outcome doesn't depend on the machine that runs the
 * tests.
 */
import { expect, it } from "vitest";
import { judgeForeignTab } from "./foreignTab.ts";

const LINK = "https://example.com/";
const EMPTY = "chrome://newtab/";

it.each([
  { platform: "linux", url: LINK, hasWindow: true, becomes: { isClosed: true, event: "new-window" } },
  { platform: "win32", url: EMPTY, hasWindow: true, becomes: { isClosed: true } },
  { platform: "darwin", url: LINK, hasWindow: true, becomes: { isClosed: false } },
  { platform: "darwin", url: EMPTY, hasWindow: true, becomes: { isClosed: true } },
  { platform: "darwin", url: EMPTY, hasWindow: false, becomes: { isClosed: true, event: "activate" } },
])("$platform, $url, a window: $hasWindow", ({ platform, url, hasWindow, becomes }) => {
  expect(judgeForeignTab(url, hasWindow, platform)).toEqual(becomes);
});
