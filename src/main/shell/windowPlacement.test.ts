/*
 * Checks where a window opens for a given saved record and set of displays, how small it may
 * become, and which records are accepted from disk. The first display of each row serves as the
 * primary one.
 */
import { describe, expect, it } from "vitest";
import { resolveWindowPlacement, windowSizeConstraints } from "./windowPlacement.ts";
import { parseWindowStateDocument } from "./windowStateFile.ts";

const display = (x: number, y: number, width: number, height: number) => {
  const bounds = { x, y, width, height };
  // The work area is 40 pixels lower than the display, so the desk offers 1920 by 1040 and the
  // small one 800 by 600.
  return { bounds, workArea: { ...bounds, height: height - 40 } };
};
const desk = display(0, 0, 1920, 1080);
const besideIt = display(1920, 0, 1280, 1024);
const small = display(0, 0, 800, 640);
const saved = (x: number, y: number, width: number, height: number, maximized = false) => ({
  x,
  y,
  width,
  height,
  maximized,
});

describe("the place of the window", () => {
  // The default of 1280 by 800 is centred on the desk at (1920 - 1280) / 2 = 320 and (1040 - 800)
  // / 2 = 120. In the last two rows the desk ends at 1920, so a window at 1873 shows 47 pixels and
  // one at 1872 just the 48 it needs.
  it.each([
    ["the first start", null, [desk], saved(320, 120, 1280, 800, true)],
    ["a small display", null, [small], saved(0, 0, 800, 600, true)],
    ["a window that is too small", saved(10.4, 20.6, 500, 400), [desk], saved(10, 21, 960, 640)],
    [
      "a window on the second display",
      saved(2000, 100, 1000, 700, true),
      [desk, besideIt],
      saved(2000, 100, 1000, 700, true),
    ],
    ["a display that has gone", saved(2000, 100, 1000, 700), [desk], saved(320, 120, 1280, 800, true)],
    ["47 pixels left to see", saved(1873, 100, 1000, 700), [desk], saved(320, 120, 1280, 800, true)],
    ["48 pixels left to see", saved(1872, 100, 1000, 700), [desk], saved(1872, 100, 1000, 700)],
  ])("%s", (_case, state, displays, { maximized, ...bounds }) => {
    expect(resolveWindowPlacement(state, displays, displays[0])).toEqual({ bounds, maximized });
  });

  it("may be as small as its display, and no smaller than the studio otherwise", () => {
    expect(windowSizeConstraints({ x: 0, y: 0, width: 800, height: 600 })).toEqual({ width: 800, height: 600 });
    expect(windowSizeConstraints({ x: 0, y: 0, width: 1280, height: 800 })).toEqual({ width: 960, height: 640 });
  });

  it("is read only from records that make sense", () => {
    const good = saved(1, 2, 3, 4, true);
    const windows = {
      main: { ...good, extra: 1 },
      "": good,
      wide: { ...good, width: 0 },
      said: { ...good, maximized: "true" },
    };
    // Only the sound record is kept, without its extra field. An empty key, a width of zero and a
    // maximized that is text each cost the whole record.
    expect(parseWindowStateDocument({ windows, version: 3 })).toEqual({ windows: { main: good } });
    // A list of windows is refused even though its entry is good, since records are found by key.
    for (const content of [null, [], "windows", { windows: [good] }]) {
      expect(parseWindowStateDocument(content)).toEqual({ windows: {} });
    }
  });
});
