import type { DesktopApp } from "@corvane/desktop";

/** How an automation driver runs the studio; both are off for everybody else. */
export interface DriverMode {
  /** The driver may drop files into the page. */
  readonly enabled: boolean;
  /** Nothing is seen or heard. */
  readonly hidden: boolean;
}

/** Also settles what the processes started from here find in their environment. */
export function configureDriverMode(isPackaged: boolean, environment: NodeJS.ProcessEnv): DriverMode {
  const enabled = !isPackaged && environment.RAVO_DRIVER_MODE === "1";
  const hidden = !isPackaged && environment.RAVO_DRIVER_HIDDEN === "1";
  delete environment.RAVO_DRIVER_MODE;
  if (hidden) environment.RAVO_AUDIO_HOST_OUTPUT_MUTED = "1";
  else {
    delete environment.RAVO_DRIVER_HIDDEN;
    delete environment.RAVO_AUDIO_HOST_OUTPUT_MUTED;
  }
  return { enabled, hidden };
}

/** Answers the override for the page, which is empty in a packaged build. */
export function configureFeatureFlagOverride(isPackaged: boolean, environment: NodeJS.ProcessEnv): string {
  if (isPackaged) delete environment.RAVO_FEATURE_FLAGS;
  return environment.RAVO_FEATURE_FLAGS?.trim() ?? "";
}

export function muteDriverWebContents(app: Pick<DesktopApp, "on">, { hidden }: DriverMode): void {
  if (hidden) app.on("page-created", (page) => page.setMuted(true));
}
