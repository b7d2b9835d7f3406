import { expect, it, vi } from "vitest";
import { loadWarpCursor, setCursorScreenPoint } from "./warpCursor.ts";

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
  // Windows takes whole pixels: 100.5 is rounded up to 101 and 200.4 down to 200. macOS gets its
  // fractions unchanged.
  loadWarpCursor("win32", () => koffi)!({ x: 100.5, y: 200.4 });
  loadWarpCursor("darwin", () => koffi)!({ x: 1.5, y: 2 });
  expect(calls).toEqual([
    ["user32.dll", "SetCursorPos", 101, 200],
    ["CoreGraphics", "CGAssociateMouseAndMouseCursorPosition", 0],
    ["CoreGraphics", "CGWarpMouseCursorPosition", { x: 1.5, y: 2 }],
    ["CoreGraphics", "CGAssociateMouseAndMouseCursorPosition", 1],
  ]);
  // Silences the expected error message and lets it be counted.
  const printed = vi.spyOn(console, "error").mockReturnValue();
  const missing = () => {
    throw new Error("no such library");
  };
  expect(loadWarpCursor("win32", missing)).toBeNull();
  expect(printed).toHaveBeenCalledOnce();
  printed.mockRestore();
});

// Skipped on macOS and Windows, where the real pointer would jump.
it.skipIf(["darwin", "win32"].includes(process.platform))("moves no pointer where it knows no way to", () => {
  expect(setCursorScreenPoint({ x: 1, y: 1 })).toBe(false);
});
