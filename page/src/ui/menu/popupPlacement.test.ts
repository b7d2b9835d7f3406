/*
 * Checks the placement arithmetic on plain numbers, with no page or element involved.
 */
import { expect, test } from "vitest";
import { chooseVerticalPlacement, clampPopupPosition, placePopoverPanel } from "./popupPlacement.ts";

test("a popup stays inside the window, and its top left part does when it is too large", () => {
  // Pairs read left, then top: the order in which the result's properties are written.
  const place = (x: number, y: number, width = 200) =>
    Object.values(clampPopupPosition({ x, y, width, height: 100, viewportWidth: 1000, viewportHeight: 800 }));
  expect(place(900, 750)).toEqual([790, 690]);
  expect(place(-40, 5)).toEqual([10, 10]);
  expect(place(300, 20.5)).toEqual([300, 20.5]);
  // The right limit is 1000 - 10 - 1200 = -210, and the left margin of 10 wins over it.
  expect(place(300, 20, 1200)).toEqual([10, 20]);
});

test("a panel opens up where it fits, else down, else where there is more room", () => {
  const choose = (above: number, below: number, preferredHeight?: number) =>
    chooseVerticalPlacement({
      triggerTop: above,
      triggerBottom: above + 20,
      boundTop: 0,
      boundBottom: above + 20 + below,
      preferredHeight,
      gap: 0,
    });
  expect(choose(100, 300, 80)).toEqual({ openUp: true, maxHeight: 100 });
  expect(choose(100, 300, 150)).toEqual({ openUp: false, maxHeight: 300 });
  expect(choose(100, 300, 400)).toEqual({ openUp: false, maxHeight: 300 });
  // Neither side has 400, and a tie goes up.
  expect(choose(200, 200, 400).openUp).toBe(true);
  expect(choose(200, 200).openUp).toBe(true);
  // NaN counts as no preferred height, so neither side fits and half a pixel decides.
  expect(choose(199.5, 200, Number.NaN)).toEqual({ openUp: false, maxHeight: 200 });

  const trigger = { triggerTop: 500.5, triggerBottom: 520.5, triggerLeft: -3, viewportHeight: 800, gap: 4 };
  // Above is 500.5 - 4 = 496.5 and bottom 800 - 500.5 + 4 = 303.5, both rounded down; left is
  // raised to 0.
  expect(placePopoverPanel(trigger)).toEqual({ openUp: true, maxHeight: 496, left: 0, bottom: 303 });
  // Only 96.5 is left above, against 275.5 below.
  expect(placePopoverPanel({ ...trigger, viewportTop: 400 })).toEqual({
    openUp: false,
    maxHeight: 275,
    left: 0,
    top: 524,
  });
});
