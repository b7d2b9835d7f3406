import { randomUUID } from "node:crypto";
import type { PreferenceStore } from "../userPreferences/preferenceStore.ts";
import { getStore } from "./installationId.ts";
import { AUTH_TOKEN, REFRESH_TOKEN, type SignInSecrets } from "./signInSecrets.ts";

/** Both stand in the "auth" preferences. */
const USER_ID = "localUserId";
const IS_SIGNED_OUT = "isSignedOutOfLocalService";

export interface LocalServiceOwner {
  askAsOwner(path: string, body: object): Promise<unknown>;
}

/**
 * The sign-in at the service that runs beside the studio. Whoever can read the studio's data owns the service's as well,
 * so the user is signed in from the start, and nothing secret has to be kept: a page that loads gets a session of its own.
 * Who signs out stays signed out.
 */
export function createLocalSignIn(
  service: LocalServiceOwner,
  openStore: () => Promise<PreferenceStore> = getStore,
): SignInSecrets {
  let accessToken: string | null = null;

  async function beginSession(): Promise<string | undefined> {
    const store = await openStore();
    if (store.get(IS_SIGNED_OUT) === true) return undefined;
    try {
      return JSON.stringify(await service.askAsOwner("/local/session", { userId: localUserId(store) }));
    } catch (error) {
      console.warn("[auth] The studio's own service gave no session:", (error as Error).message);
      return undefined;
    }
  }

  return {
    read: async (name) => (name === REFRESH_TOKEN ? beginSession() : (accessToken ?? undefined)),
    async write(name, secret) {
      if (name === AUTH_TOKEN) accessToken = secret;
      if (name !== REFRESH_TOKEN) return;
      const store = await openStore();
      const isSignedOut = secret === null;
      if ((store.get(IS_SIGNED_OUT) === true) !== isSignedOut) store.set(IS_SIGNED_OUT, isSignedOut);
    },
  };
}

/** The projects on this computer belong to this account, also when the service's data are lost. */
export function localUserId(store: PreferenceStore): string {
  const known = store.get(USER_ID);
  if (typeof known === "string") return known;
  const id = randomUUID();
  store.set(USER_ID, id);
  return id;
}

/** The sign-in page takes a key that works once from whoever owns the service; any other address stays as it is. */
export async function withConfirmationKey(
  address: string,
  service: LocalServiceOwner & { address(): string },
  openStore: () => Promise<PreferenceStore> = getStore,
): Promise<string> {
  const url = new URL(address);
  if (url.origin !== new URL(service.address()).origin || !url.pathname.startsWith("/desktop-login/")) return address;
  const userId = localUserId(await openStore());
  const { key } = (await service.askAsOwner("/local/confirmation", { userId })) as { key: string };
  url.hash = `key=${encodeURIComponent(key)}`;
  return url.href;
}
