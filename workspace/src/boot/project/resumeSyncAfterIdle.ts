const IDLE_MS = 60_000;

/** Since when nobody has looked at the page, and whether it is catching up. Both outlast the opening of a project. */
export interface IdleState {
  since: number | null;
  resuming: Promise<void> | null;
}

/** After a longer absence the project is brought up to date anew: its connection may have died without a word. */
export function resumeSyncAfterIdle(
  idle: IdleState,
  resume: () => Promise<void>,
  onFailure: (error: unknown) => void,
  now = Date.now(),
): void {
  if (idle.since === null || now - idle.since < IDLE_MS) return;
  idle.since = null;
  if (idle.resuming) return;
  const resuming = resume()
    .catch(onFailure)
    .finally(() => {
      if (idle.resuming === resuming) idle.resuming = null;
    });
  idle.resuming = resuming;
}
