import { createRequire } from "node:module";

interface Point {
  x: number;
  y: number;
}

type WarpCursor = (point: Point) => void;

/** What is used of the library that calls the system's own functions. */
interface Koffi {
  struct(name: string, members: Record<string, string>): object;
  load(library: string): {
    func(name: string, result: string, parameters: (string | object)[]): (...args: unknown[]) => unknown;
  };
}

/** Undefined before the first use; what couldn't be loaded then isn't tried again. */
let warpCursor: WarpCursor | null | undefined;

/**
 * Puts the system's pointer there; answers false where that can't be done. Windows speaks to a process that says nothing
 * of its resolution, as Node doesn't, in the browser's own units.
 */
export function setCursorScreenPoint(point: Point): boolean {
  if (warpCursor === undefined) warpCursor = loadWarpCursor(process.platform, createRequire(import.meta.url));
  if (!warpCursor) return false;
  try {
    warpCursor(point);
    return true;
  } catch (error) {
    console.error("[cursorWarp] Failed to warp cursor:", error);
    return false;
  }
}

/** `require` loads the library at once: the page stands still until its pointer has moved. */
export function loadWarpCursor(platform: string, require: (name: string) => unknown): WarpCursor | null {
  try {
    if (platform === "darwin") return macWarp(require("koffi") as Koffi);
    if (platform === "win32") return windowsWarp(require("koffi") as Koffi);
  } catch (error) {
    console.error("[cursorWarp] Failed to load native cursor warp:", error);
  }
  return null;
}

function macWarp(koffi: Koffi): WarpCursor {
  const library = koffi.load("/System/Library/Frameworks/CoreGraphics.framework/CoreGraphics");
  const point = koffi.struct("CGPoint", { x: "double", y: "double" });
  const warp = library.func("CGWarpMouseCursorPosition", "void", [point]);
  const associate = library.func("CGAssociateMouseAndMouseCursorPosition", "int32_t", ["int32_t"]);
  return ({ x, y }) => {
    // Parted for that moment, so that the jump isn't a movement of the mouse.
    associate(0);
    warp({ x, y });
    associate(1);
  };
}

function windowsWarp(koffi: Koffi): WarpCursor {
  const setPosition = koffi.load("user32.dll").func("SetCursorPos", "int32_t", ["int32_t", "int32_t"]);
  return ({ x, y }) => void setPosition(Math.round(x), Math.round(y));
}
