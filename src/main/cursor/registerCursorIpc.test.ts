/*
 * Tests the cursor channel through its registration, with a fake desktop whose content begins at
 * (200, 100) and whose pointer is at (700, 400). The center helper registers anew on each call,
 * keeps the handler given to handleSync and runs it at once. The mocks for zoom and pointer
 * movement are shared, so a case changes them for a single call.
 */
import type { Desktop } from "@corvane/desktop";
import { beforeEach, expect, it, vi } from "vitest";
import { registerCursorIpc } from "./registerCursorIpc.ts";

const zoom = vi.fn(() => 1);
const page = { zoom };
const window = { page, isDestroyed: () => false, contentBounds: () => ({ x: 200, y: 100, width: 900, height: 600 }) };
const movePointer = vi.fn(() => true);
const element = { left: 100, top: 50, width: 40, height: 20 };

function center(input: unknown, sender: unknown = page) {
  let handler: (...args: unknown[]) => unknown = () => {};
  const desktop = {
    requests: { handleSync: (_channel: string, given: typeof handler) => (handler = given) },
    windows: () => [window],
    displays: { pointer: () => ({ x: 700, y: 400 }), movePointer },
  };
  registerCursorIpc(desktop as unknown as Desktop, { assertTrustedSender() {} });
  return handler({ sender }, input);
}

beforeEach(() => {
  // Forgets earlier calls, which could otherwise satisfy a later check of the target.
  vi.clearAllMocks();
  vi.spyOn(console, "error").mockReturnValue();
});

// The element's centre is (120, 60). By the pointer: 700 + (120 - 90) × 2 = 760 and 400 + (60 -
// 55) × 2 = 410. By the window: 200 + 120 = 320 and 100 + 60 = 160. A zoom of 0 counts as 1, and
// the width "40" is read as a number.
it.each([
  ["by the pointer", 2, { ...element, pointerX: 90, pointerY: 55 }, { x: 760, y: 410 }],
  ["by the window", 1, element, { x: 320, y: 160 }],
  ["with half a pointer", 1, { ...element, pointerX: 90 }, { x: 320, y: 160 }],
  ["without a zoom", 0, { ...element, width: "40" }, { x: 320, y: 160 }],
])("finds the element %s", (_case, factor, input, target) => {
  zoom.mockReturnValueOnce(factor);
  expect(center(input)).toEqual({ success: true });
  expect(movePointer).toHaveBeenCalledWith(target);
});

it("answers whatever happens, since the page waits", () => {
  expect(center(element, {})).toEqual({ success: false, error: "Window not found" });
  expect(center({ ...element, width: undefined })).toMatchObject({ error: "Invalid element bounds" });
  expect(center(undefined)).toMatchObject({ error: "Invalid element bounds" });
  movePointer.mockReturnValueOnce(false);
  expect(center(element)).toEqual({ success: false, error: "Cursor warp unavailable on this platform" });
  // This error is thrown inside the handler, so its answer comes from answerFailure.
  zoom.mockImplementationOnce(() => {
    throw new Error("gone");
  });
  expect(center(element)).toEqual({ success: false, error: "gone" });
});
