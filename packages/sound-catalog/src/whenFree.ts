const MOST_TRIES = 10;
const TRY_AGAIN_MS = 50;

/**
 * Renames or removes a new file. On Windows a virus scanner reads each one, and refuses that meanwhile: of a long song, this
 * takes a while.
 */
export async function whenFree<Result>(work: () => Promise<Result>): Promise<Result> {
  for (let tries = 1; ; tries += 1) {
    try {
      return await work();
    } catch (error) {
      if (tries === MOST_TRIES || !isInUse(error)) throw error;
      await new Promise<void>((resolve) => setTimeout(resolve, TRY_AGAIN_MS * tries));
    }
  }
}

/** Whether a file probably couldn't be renamed because another program reads it. */
export const isInUse = (error: unknown): boolean =>
  ["EPERM", "EACCES", "EBUSY"].includes((error as { code?: string }).code ?? "");
