/*
 * Runs the clean-up three times on a real temporary folder: with entries that must stay or can't
 * go, with the folder empty, and with it gone.
 */
import { existsSync, mkdirSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, it, vi } from "vitest";
import { noteTemporaryDragFile, removeTemporaryDragFiles } from "./temporaryDragFiles.ts";

it("deletes what this run has dragged out, and the folder once nothing else is in it", () => {
  const folder = mkdtempSync(join(tmpdir(), "drag-files-"));
  const warn = vi.spyOn(console, "warn").mockReturnValue();
  const [mine, other, stuck] = ["mine.mid", "other.mid", "stuck.mid"].map((name) => join(folder, name));
  for (const path of [mine, other]) writeFileSync(path, "");
  // A directory can't be deleted by rmSync without its recursive option, so this entry provokes
  // the warning.
  mkdirSync(stuck);
  // The last path never existed, and the force option passes over it silently.
  for (const path of [stuck, mine, join(folder, "gone.mid")]) noteTemporaryDragFile(path);
  removeTemporaryDragFiles(folder);
  expect([mine, other].map(existsSync)).toEqual([false, true]);
  expect(warn.mock.calls).toEqual([[`[cleanup] Failed to delete temp file ${stuck}:`, expect.any(Error)]]);

  rmSync(stuck, { recursive: true });
  rmSync(other);
  removeTemporaryDragFiles(folder);
  expect(existsSync(folder)).toBe(false);
  // A missing folder is no failure, so the count stays at one.
  removeTemporaryDragFiles(folder);
  expect(warn).toHaveBeenCalledTimes(1);
});
