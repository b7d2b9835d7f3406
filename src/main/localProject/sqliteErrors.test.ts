/*
 * Checks which codes count as SQLite's and which of those as transient, then how often opening is
 * tried again and after what waits. The openers only throw codes from a list and sleep is
 * replaced, so no database is opened and no time passes.
 */
import { describe, expect, it, vi } from "vitest";
import { isTransientSqliteError, retryTransientSqlite, sqliteErrorCode } from "./sqliteErrors.ts";

const failure = (code: unknown) => Object.assign(new Error("failed"), { code });

/** Fails with each code in turn, then answers. */
function openAfter(...codes: string[]) {
  return vi.fn(() => {
    const code = codes.shift();
    if (code) throw failure(code);
    return "open";
  });
}

describe("SQLite's errors", () => {
  // After IOERR must come an underscore or the end, which rules out SQLITE_IOERROR; the digit in
  // SQLITE_IOERR2 already fails the general pattern, and 14 isn't a string.
  it.each([
    ["SQLITE_CANTOPEN", true],
    ["SQLITE_IOERR_SHORT_READ", true],
    ["SQLITE_IOERROR", false],
    ["SQLITE_CONSTRAINT_UNIQUE", false],
    ["ENOENT", false],
    ["SQLITE_IOERR2", false],
    [14, false],
  ])("takes %s for transient: %s", (code, transient) => {
    expect(isTransientSqliteError(failure(code))).toBe(transient);
  });

  it("are told from others by their code", () => {
    expect(sqliteErrorCode(failure("SQLITE_BUSY"))).toBe("SQLITE_BUSY");
    // The bare string reads like a code but has no code property, which is all that is looked at.
    for (const other of [failure("EACCES"), new Error("plain"), null, "SQLITE_BUSY"]) {
      expect(sqliteErrorCode(other)).toBeNull();
    }
  });
});

describe("opening the database at start-up", () => {
  const warn = vi.spyOn(console, "warn").mockImplementation(() => {});

  it("waits out transient errors", async () => {
    warn.mockClear();
    const sleep = vi.fn(async () => {});
    const open = openAfter("SQLITE_IOERR_READ", "SQLITE_CANTOPEN");
    await expect(retryTransientSqlite(open, { sleep })).resolves.toBe("open");
    // Two failures use the first two waits; the third try succeeds, so 700 is never reached.
    expect(sleep.mock.calls).toEqual([[100], [300]]);
    expect(warn.mock.calls).toEqual([
      ["[profile] SQLITE_IOERR_READ opening the local database; retry 1 of 3"],
      ["[profile] SQLITE_CANTOPEN opening the local database; retry 2 of 3"],
    ]);
  });

  it("gives up after three retries, and at once on any other error", async () => {
    const sleep = async () => {};
    // Three waits allow four tries, and the last one's error is thrown on without another wait.
    const busyDisk = openAfter("SQLITE_IOERR", "SQLITE_IOERR", "SQLITE_IOERR", "SQLITE_IOERR");
    await expect(retryTransientSqlite(busyDisk, { sleep })).rejects.toThrow("failed");
    expect(busyDisk).toHaveBeenCalledTimes(4);
    const corrupt = openAfter("SQLITE_CORRUPT");
    await expect(retryTransientSqlite(corrupt, { sleep })).rejects.toThrow("failed");
    expect(corrupt).toHaveBeenCalledTimes(1);
  });
});
