/** The waits before the second, third and fourth try to open the database at start-up. */
export const STARTUP_SQLITE_RETRY_DELAYS_MS: readonly number[] = [100, 300, 700];

const SQLITE_CODE = /^SQLITE_[A-Z_]{1,40}$/;
const TRANSIENT_CODE = /^SQLITE_(?:CANTOPEN|IOERR)(?:_|$)/;

/** The error's result code, or null when the error isn't SQLite's. */
export function sqliteErrorCode(error: unknown): string | null {
  const code = (error as { code?: unknown } | null | undefined)?.code;
  return typeof code === "string" && SQLITE_CODE.test(code) ? code : null;
}

/** Whether trying again soon may help: a virus scanner or a waking disk holds a file for moments. */
export function isTransientSqliteError(error: unknown): boolean {
  return TRANSIENT_CODE.test(sqliteErrorCode(error) ?? "");
}

export async function retryTransientSqlite<Result>(
  open: () => Result,
  {
    delaysMs = STARTUP_SQLITE_RETRY_DELAYS_MS,
    sleep = wait,
  }: { delaysMs?: readonly number[]; sleep?: typeof wait } = {},
): Promise<Result> {
  for (const [retries, delay] of delaysMs.entries()) {
    try {
      return open();
    } catch (error) {
      if (!isTransientSqliteError(error)) throw error;
      console.warn(
        `[profile] ${sqliteErrorCode(error)} opening the local database; retry ${retries + 1} of ${delaysMs.length}`,
      );
      await sleep(delay);
    }
  }
  return open();
}

function wait(milliseconds: number): Promise<void> {
  return new Promise((resolve) => setTimeout(resolve, milliseconds));
}
