import { createEventChannel } from "../store/eventChannel.ts";

let userId: string | null = null;
const changed = createEventChannel<string | null>("authenticatedUserChanged");

/** Whose projects, settings and chats the page shows; null while nobody is signed in. */
export const getAuthenticatedUserId = (): string | null => userId;

export const onAuthenticatedUserChanged = changed.on;

export function setAuthenticatedUserId(id: string | null | undefined): void {
  const next = id ?? null;
  if (next === userId) return;
  userId = next;
  changed.emit(next);
}

export function requireAuthenticatedUserId(): string {
  if (userId === null) throw new Error("Sign in is required before creating a local project.");
  return userId;
}
