import type { CredentialStorage } from "@corvane/desktop";

/** The access token, as the main process's own calls to the hosted service use it. */
export const AUTH_TOKEN = "authToken";
/** With it the page gets a new session after a restart. */
export const REFRESH_TOKEN = "refreshToken";

export interface SignInSecrets {
  read(name: string): Promise<string | undefined>;
  /** Null forgets the secret. Fails when the protected storage does; what was written holds until the studio ends. */
  write(name: string, secret: string | null): Promise<void>;
}

/**
 * Secrets are kept in the system's protected storage or not at all, never in a file. They are named by the folder of the
 * studio's data: two studios that shared a refresh token would sign each other out.
 */
export function createSignInSecrets(storage: CredentialStorage, userData: string): SignInSecrets {
  const placeOf = (name: string) => `${name} of ${userData}`;
  const written = new Map<string, string | null>();
  let lastWrite: Promise<void> = Promise.resolve();
  return {
    read: async (name) => (written.has(name) ? written.get(name) : await storage.get(placeOf(name))) ?? undefined,
    write(name, secret) {
      written.set(name, secret);
      // In the order in which they were asked for: a sign-out must not be overtaken by the sign-in before it.
      const write = lastWrite.then(() =>
        secret === null ? storage.delete(placeOf(name)) : storage.set(placeOf(name), secret),
      );
      lastWrite = write.catch(() => {});
      return write;
    },
  };
}
