import { release as kernelRelease } from "node:os";
import type { ReleaseInfo } from "@corvane/agent";
import { LOCAL_PROJECT_DB_VERSION, type ProfileStatus } from "../localProject/profileGuard.ts";
import type { Updater } from "./updater.ts";

/** The system that a release would have to run on. */
export interface RunningSystem {
  readonly platform: string;
  /** On macOS the version of its Darwin kernel. */
  readonly kernelVersion: string;
}

export const thisSystem = (): RunningSystem => ({ platform: process.platform, kernelVersion: kernelRelease() });

/** A release that couldn't open the user's database must never take the place of this build. */
export function installUpdateSupportCheck(updater: Updater, requiredDbVersion: number): void {
  const isSupported = updater.isSupported;
  updater.isSupported = (release) => {
    if (!isSupported(release)) return false;
    if (isManifestDbVersionSupported(release.dbVersion, requiredDbVersion)) return true;
    console.warn(`[updates] Refusing ${release.version}: its dbVersion is below this build's ${requiredDbVersion}`);
    return false;
  };
}

/** What a newer build has made of the profile is what the next build has to know. */
export function updateSupportDbVersion(profile: ProfileStatus): number {
  return profile.locked ? Math.max(LOCAL_PROJECT_DB_VERSION, profile.storedDbVersion) : LOCAL_PROJECT_DB_VERSION;
}

/** A release that says nothing about the database goes with any. */
export function isManifestDbVersionSupported(dbVersion: unknown, requiredDbVersion: number): boolean {
  if (dbVersion === undefined || dbVersion === null) return true;
  const version = typeof dbVersion === "string" && dbVersion.trim() ? Number(dbVersion) : dbVersion;
  return Number.isInteger(version) && (version as number) >= requiredDbVersion;
}

/** The macOS that the release needs, when that is newer than the running one. */
export function requiredMacOSForUpdate(
  { minimumSystemVersion }: ReleaseInfo,
  { platform, kernelVersion }: RunningSystem,
): string | null {
  if (platform !== "darwin" || !minimumSystemVersion) return null;
  const [required, running] = [darwinVersion(minimumSystemVersion), darwinVersion(kernelVersion)];
  if (!required || !running || !isOlder(running, required)) return null;
  return macOSVersionForDarwin(required[0])?.toString() ?? minimumSystemVersion;
}

/** Since macOS 26 the versions follow the year. */
export function macOSVersionForDarwin(major: number): number | null {
  if (major < 20) return null;
  return major < 25 ? major - 9 : major + 1;
}

type DarwinVersion = [major: number, minor: number, patch: number];

function darwinVersion(text: string): DarwinVersion | null {
  const match = /^(\d+)(?:\.(\d+))?(?:\.(\d+))?/.exec(text);
  return match && [Number(match[1]), Number(match[2] ?? 0), Number(match[3] ?? 0)];
}

function isOlder(version: DarwinVersion, than: DarwinVersion): boolean {
  const differing = version.findIndex((part, index) => part !== than[index]);
  return differing >= 0 && version[differing] < than[differing];
}
