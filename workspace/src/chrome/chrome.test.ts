/*
 * Checks the plain functions behind the chrome: tempo and key texts, the chat header's visibility,
 * the split of the panes, the place of a floating card and the user's name. They take values and
 * return values, so no component is drawn and no case depends on another.
 */
import { expect, it } from "vitest";
import { accountDisplayName } from "./account/accountDisplayName.ts";
import { draggedTempo, hasFraction, keyTexts, readTypedTempo } from "./composition/compositionTexts.ts";
import { isChatPanelHeaderVisible } from "./header/isChatPanelHeaderVisible.ts";
import { splitPercent } from "./header/splitPercent.ts";
import { placeFloatingCard } from "./status/placeFloatingCard.ts";

it("reads a typed tempo, and keeps the old one when there is none to read", () => {
  // Fractions are cut off, 350 and 5 are held at the limits 300 and 20, and text without a number
  // gives back the 97 passed in.
  const typed = { "128.9": 128, "350": 300, "5": 20, "": 97, fast: 97 };
  for (const [text, tempo] of Object.entries(typed)) expect(readTypedTempo(text, 97), text).toBe(tempo);
  // A comma counts as a decimal sign too, while 128.0 loses nothing and so has no fraction.
  expect(["128,5", "128.9", "128", "128.0", "fast"].map(hasFraction)).toEqual([true, true, false, false, false]);
  // Two pixels make one BPM: 40 up turns 120 into 140. Going 600 down would give -180 and stops at
  // 20.
  expect([draggedTempo(120, 40), draggedTempo(120, -600)]).toEqual([140, 20]);
});

it("writes the key in as few letters as there is room for", () => {
  expect(keyTexts("Any", "Any")).toEqual({ label: "—", tooltip: "Key / Scale" });
  expect(keyTexts("C", "Minor")).toEqual({ label: "C min", tooltip: "C Minor" });
  expect(keyTexts("D", "Any").label).toBe("D any");
});

it("has the chat's header wherever the chat is", () => {
  const shown = { viewMode: "workspace", rightPanelOpen: true, chatPanelVisible: true } as const;
  expect(isChatPanelHeaderVisible(shown)).toBe(true);
  expect(isChatPanelHeaderVisible({ ...shown, chatPanelVisible: false })).toBe(false);
  // With the right panel closed, the header shows even though chatPanelVisible is false.
  expect(isChatPanelHeaderVisible({ ...shown, rightPanelOpen: false, chatPanelVisible: false })).toBe(true);
  expect(isChatPanelHeaderVisible({ ...shown, viewMode: "falling-notes" })).toBe(false);
});

it("keeps both panes wide enough, and the left one where only one can be", () => {
  const share = (distance: number, width: number) => splitPercent({ distance, width, minLeft: 360, minRight: 360 });
  // At 1000 wide, the left minimum of 360 is 36 percent, and 63.2 percent leaves 368 on the right.
  // At 600 both minimums can't fit, so the left keeps its 360, which is 60 percent.
  expect([share(500, 1000), share(10, 1000), share(990, 1000), share(10, 600)]).toEqual([50, 36, 63.2, 60]);
});

it("keeps a card beside its chip and inside the window", () => {
  const card = { width: 320, height: 200 };
  const window = { width: 1000, height: 700 };
  const place = (left: number, top: number, side: "above" | "below") =>
    placeFloatingCard({ chip: { left, top, bottom: top + 20 }, card, window, side });
  // The chip ends at 70, and a gap of 8 gives 78.
  expect(place(100, 50, "below")).toEqual({ left: 100, top: 78 });
  expect(place(100, 670, "above")).toEqual({ left: 100, top: 462 });
  // Below the chip the card would end at 898 in a window of 700, so it goes above: 670 - 8 - 200 =
  // 462. Its left edge moves to 1000 - 320 - 8 = 672.
  expect(place(900, 670, "below")).toEqual({ left: 672, top: 462 });
  expect(place(0, 50, "above")).toEqual({ left: 8, top: 78 });
});

it("calls users by their names, or else by their address", () => {
  const email = "mara@example.org";
  // Names are trimmed, and one of blanks alone counts as missing, which hands over to the next
  // source.
  const names = [{ full_name: " Mara Lind ", name: "mara" }, { full_name: " ", name: "mara" }, undefined];
  expect(names.map((user_metadata) => accountDisplayName({ email, user_metadata }))).toEqual([
    ...["Mara Lind", "mara", email],
  ]);
  expect(accountDisplayName(null)).toBe("Account");
  expect(accountDisplayName({ email }, { full_name: " M. Lind " })).toBe("M. Lind");
});
