import { plainChannel, plainEvent } from "./plainEdge.ts";

/** Whether a secret was kept in the system's protected storage; if not, the user is told why. */
export type SecretAnswer = { success: true } | { success: false; error?: string };

/** Whether the profile was written by a newer build, which this one would damage. */
export type ProfileStatus =
  | { readonly locked: false }
  | { readonly locked: true; readonly storedDbVersion: number; readonly lastAppVersion: string | null };

export const identityEdge = {
  getAppVersion: plainChannel<() => string | undefined>("app/getVersion"),
  getProfileStatus: plainChannel<() => ProfileStatus>("app/profile-status"),
};

export const authEdge = {
  /** Nothing when none is stored, null for a stranger. */
  getAuthToken: plainChannel<() => string | null | undefined>("get-auth-token"),
  /** Null forgets it. */
  setAuthToken: plainChannel<(token: string | null) => SecretAnswer>("set-auth-token", 1),
  getRefreshToken: plainChannel<() => string | null | undefined>("get-refresh-token"),
  setRefreshToken: plainChannel<(token: string | null) => SecretAnswer>("set-refresh-token", 1),
  /** The sign-in screen is about to open this page in the browser. */
  announceSignInPage: plainChannel<(address: string) => void>("announce-sign-in-page", 1),
  getInstallationId: plainChannel<() => string>("get-installation-id"),
};

export const serviceEvents = {
  /** Whether the studio's own service listens where it did. */
  standing: plainEvent<{ isRunning: boolean }>("service/standing"),
};

/** What the page says without an answer. */
export const pageMessages = {
  /** A `DiagnosticEvent`, which is checked on both sides. */
  diagnostic: plainEvent<object>("diagnostics/event"),
  pendingSyncFlushed: plainEvent("app/flush-pending-sync-done"),
  /** One of the edits is stored that the studio waits for before it ends. */
  editStored: plainEvent("app/edit-stored"),
  /** Whether an import, an export or a copy of a project runs, which would be lost with the page. */
  filesInWork: plainEvent<{ isRunning: boolean }>("app/files-in-work"),
};

export const lifecycleEvents = { flushPendingSync: plainEvent("app/flush-pending-sync") };

/** Shows the decisions on MIDI permissions on the page's console, where a developer asks for that. */
export const debugEvents = { midiPermission: plainEvent<object>("debug/midi-permission") };
