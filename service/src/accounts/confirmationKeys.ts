import { hashOf, newSecret } from "./secrets.ts";

const KEY_MS = 10 * 60 * 1000;

/** Keys that each confirm one sign-in. They are kept in memory: after a restart the user begins again. */
interface ConfirmationKeys {
  issue(userId: string): string;
  /** The user for whom the key was issued, once. */
  use(key: string): string | undefined;
}

export function createConfirmationKeys(): ConfirmationKeys {
  const issued = new Map<string, { userId: string; expiresAt: number }>();
  return {
    issue(userId) {
      for (const [hash, { expiresAt }] of issued) if (expiresAt < Date.now()) issued.delete(hash);
      const key = newSecret();
      issued.set(hashOf(key), { userId, expiresAt: Date.now() + KEY_MS });
      return key;
    },
    use(key) {
      const hash = hashOf(key);
      const found = issued.get(hash);
      issued.delete(hash);
      return found && found.expiresAt > Date.now() ? found.userId : undefined;
    },
  };
}
