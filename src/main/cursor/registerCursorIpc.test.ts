import type { Desktop } from "@corvane/desktop";
import { beforeEach, expect, it, vi } from "vitest";
import { registerCursorIpc } from "./registerCursorIpc.ts";
import { loadWarpCursor } from "./warpCursor.ts";

const zoom = vi.fn(() => 1);
const page = { zoom };
const window = { page, isDestroyed: () => false, contentBounds: () => ({ x: 200, y: 100, width: 900, height: 600 }) };
const movePointer = vi.fn(() => true);
const element = { left: 100, top: 50, width: 40, height: 20 };

function center(input: unknown, move?: typeof movePointer, sender: unknown = page) {
  let handler: (...args: unknown[]) => unknown = () => {};
  const desktop = {
    requests: { handleSync: (_channel: string, given: typeof handler) => (handler = given) },
    windows: () => [window],
    displays: { pointer: () => ({ x: 700, y: 400 }), toPhysical: (point: object) => point },
  };
  registerCursorIpc(desktop as unknown as Desktop, move);
  return handler({ sender }, input);
}

beforeEach(() => {
  vi.clearAllMocks();
  vi.spyOn(console, "error").mockReturnValue();
});

it.each([
  ["by the pointer", 2, { ...element, pointerX: 90, pointerY: 55 }, { x: 760, y: 410 }],
  ["by the window", 1, element, { x: 320, y: 160 }],
  ["with half a pointer", 1, { ...element, pointerX: 90 }, { x: 320, y: 160 }],
  ["without a zoom", 0, { ...element, width: "40" }, { x: 320, y: 160 }],
])("finds the element %s", (_case, factor, input, target) => {
  zoom.mockReturnValueOnce(factor);
  expect(center(input, movePointer)).toEqual({ success: true });
  expect(movePointer).toHaveBeenCalledWith(target);
});

it("answers whatever happens, since the page waits", () => {
  expect(center(element, movePointer, {})).toEqual({ success: false, error: "Window not found" });
  expect(center({ ...element, width: undefined }, movePointer)).toMatchObject({ error: "Invalid element bounds" });
  expect(center(undefined, movePointer)).toMatchObject({ error: "Invalid element bounds" });
  zoom.mockImplementationOnce(() => {
    throw new Error("gone");
  });
  expect(center(element, movePointer)).toEqual({ success: false, error: "gone" });
});

it.skipIf(["darwin", "win32"].includes(process.platform))("moves no pointer where it knows no way to", () => {
  expect(center(element)).toEqual({ success: false, error: "Cursor warp unavailable on this platform" });
});

it("calls the system's own functions in order", () => {
  const calls: unknown[] = [];
  const koffi = {
    struct: (_name: string, members: object) => members,
    load: (library: string) => ({
      func:
        (name: string) =>
        (...args: unknown[]) =>
          calls.push([library.split("/").at(-1), name, ...args]),
    }),
  };
  loadWarpCursor("win32", () => koffi)!({ x: 100.5, y: 200.4 });
  loadWarpCursor("darwin", () => koffi)!({ x: 1.5, y: 2 });
  expect(calls).toEqual([
    ["user32.dll", "SetCursorPos", 101, 200],
    ["CoreGraphics", "CGAssociateMouseAndMouseCursorPosition", 0],
    ["CoreGraphics", "CGWarpMouseCursorPosition", { x: 1.5, y: 2 }],
    ["CoreGraphics", "CGAssociateMouseAndMouseCursorPosition", 1],
  ]);
  const missing = () => {
    throw new Error("no such library");
  };
  expect(loadWarpCursor("win32", missing)).toBeNull();
});
