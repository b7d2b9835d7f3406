/**
 * Writes the dump of a crashed process to disk, where support reports find it. The browser does so by itself. Nothing does
 * for this process, so there are no dumps of it until a shell comes along that brings a recorder.
 */
export interface CrashDumpRecorder {
  start(options: { upload: boolean; parameters: Record<string, string> }): void;
  setParameter(name: string, value: string): void;
}

let running: CrashDumpRecorder | null = null;

/** Answers whether dumps are being recorded. */
export function startLocalCrashReporter(
  recorder: CrashDumpRecorder | null,
  { appVersion, installationId }: { appVersion?: string; installationId?: string },
): boolean {
  running = recorder;
  recorder?.start({
    upload: false,
    parameters: { ...(appVersion && { appVersion }), ...(installationId && { installationId }) },
  });
  return recorder !== null;
}

export function setLocalCrashReporterInstallationId(installationId: string): void {
  running?.setParameter("installationId", installationId);
}
