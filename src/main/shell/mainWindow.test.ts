/*
 * Checks that a production build without its page files fails before any window exists.
 */
import { expect, it } from "vitest";
import { createMainWindow } from "./mainWindow.ts";
import { createStudio, type StudioProgram } from "./studio.ts";
import { BARE_SURROUNDINGS } from "./testing/bareSurroundings.ts";

it("refuses users a window without a page, while the start can still end in a dialog", () => {
  // This program has no desktop, so the error has to come before createMainWindow uses one.
  const studio = createStudio({ buildMode: "production", builtFiles: "/nowhere" } as StudioProgram, BARE_SURROUNDINGS);
  expect(() => createMainWindow(studio)).toThrow(/page files were not found in .*nowhere/);
  expect(studio.mainWindow).toBeNull();
});
