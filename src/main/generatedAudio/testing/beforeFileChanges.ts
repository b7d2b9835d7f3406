/*
 * Lets a test look at things just before any of the listed file functions runs, by spying on them
 * during the work and restoring them afterwards.
 */
import fs from "node:fs";
import fsPromises from "node:fs/promises";
import { syncBuiltinESMExports } from "node:module";
import { vi } from "vitest";

type Functions = Record<string, (...args: unknown[]) => unknown>;

const CHANGES = [
  [fsPromises as unknown as Functions, ["mkdir", "writeFile", "copyFile", "rename", "rm", "unlink"]],
  [fs as unknown as Functions, ["rmSync", "rmdirSync"]],
] as const;

/** Calls `look` before anything changes a file, while `work` runs. */
export async function beforeFileChanges(look: () => void, work: () => Promise<void>): Promise<void> {
  const spies = CHANGES.flatMap(([module, names]) =>
    names.map((name) => {
      // Taken before the spy replaces it; looked up later, it would be the spy calling itself.
      const change = module[name]!;
      return vi.spyOn(module, name).mockImplementation((...args) => {
        look();
        return change(...args);
      });
    }),
  );
  // Named imports of these modules see the spies only after this.
  syncBuiltinESMExports();
  try {
    await work();
  } finally {
    for (const spy of spies) spy.mockRestore();
    syncBuiltinESMExports();
  }
}
