import type { UpdateService } from "./updateService.ts";

/** How long the installer has to end the studio by itself. */
export const RESTART_QUIT_FALLBACK_MS = 10_000;

/** Whoever asks while it runs waits for the same restart. Completes when the studio has been taken down. */
export async function restartIntoUpdate(service: UpdateService): Promise<void> {
  if (service.event.status !== "READY" || service.isPretending) return;
  service.restarting ??= restart(service);
  try {
    await service.restarting;
  } catch (error) {
    // It may be tried again.
    service.restarting = null;
    throw error;
  }
}

async function restart({ prepareShutdown, desktop, updater }: UpdateService): Promise<void> {
  await prepareShutdown();
  // Also when the installer fails: the studio has been taken down, and can't go on.
  setTimeout(() => desktop.app.quit(), RESTART_QUIT_FALLBACK_MS);
  updater.quitAndInstall();
}
