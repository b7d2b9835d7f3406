import { randomUUID } from "node:crypto";
import { setTimeout as pause } from "node:timers/promises";
import type { PreferenceStore } from "../userPreferences/preferenceStore.ts";
import { getStore } from "./installationId.ts";
import { AUTH_TOKEN, REFRESH_TOKEN, type SignInSecrets } from "./signInSecrets.ts";

/** Both stand in the "auth" preferences. */
const USER_ID = "localUserId";
const IS_SIGNED_OUT = "isSignedOutOfLocalService";

/**
 * A service that starts beside a busy machine's other work takes its time, and longer still when the one of a studio that
 * was just ended is in its way. The page waits for it: who has no session is asked to sign in.
 */
const PATIENCE_MS = 30_000;
const ASK_AGAIN_MS = 500;

interface LocalServiceOwner {
  isRunning(): boolean;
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
  /** Whether the page has made use of the session that it was given last. */
  let isInUse = false;

  async function beginSession(): Promise<string | undefined> {
    const store = await openStore();
    if (store.get(IS_SIGNED_OUT) === true) return undefined;
    const userId = localUserId(store);
    for (const giveUpAt = performance.now() + PATIENCE_MS; ; await pause(ASK_AGAIN_MS)) {
      try {
        const session = JSON.stringify(await service.askAsOwner("/local/session", { userId }));
        isInUse = false;
        return session;
      } catch (error) {
        if (performance.now() < giveUpAt) continue;
        console.warn("[auth] The studio's own service gave no session:", (error as Error).message);
        return undefined;
      }
    }
  }

  return {
    async read(name) {
      if (name === REFRESH_TOKEN) return beginSession();
      // Somebody else may listen where the service did: a page that loads meanwhile waits for a session of the next one.
      return (service.isRunning() && accessToken) || undefined;
    },
    async write(name, secret) {
      if (name === AUTH_TOKEN) accessToken = secret;
      if (secret !== null) isInUse = true;
      if (name !== REFRESH_TOKEN) return;
      const isSignedOut = secret === null;
      // Nobody signs out before they are signed in. A page that still knew the service's last address has asked a stranger.
      if (isSignedOut && !isInUse) return;
      const store = await openStore();
      if ((store.get(IS_SIGNED_OUT) === true) !== isSignedOut) store.set(IS_SIGNED_OUT, isSignedOut);
    },
  };
}

/** The projects on this computer belong to this account, also when the service's data are lost. */
function localUserId(store: PreferenceStore): string {
  const known = store.get(USER_ID);
  if (typeof known === "string") return known;
  const id = randomUUID();
  store.set(USER_ID, id);
  return id;
}

interface OwnSignIn {
  readonly localService: (LocalServiceOwner & { address(): string }) | null;
  /** What the sign-in screen is opening. */
  signInPage: string | null;
}

/**
 * The sign-in page takes a key that works once from whoever owns the service; any other address stays as it is. A link in
 * a reply may lead to a sign-in that somebody else on this machine has begun: that one gets no key.
 */
export async function withConfirmationKey(
  address: string,
  own: OwnSignIn,
  openStore: () => Promise<PreferenceStore> = getStore,
): Promise<string> {
  const { localService: service } = own;
  if (!service || address !== own.signInPage) return address;
  own.signInPage = null;
  const url = new URL(address);
  if (url.origin !== new URL(service.address()).origin || !url.pathname.startsWith("/desktop-login/")) return address;
  const userId = localUserId(await openStore());
  const { key } = (await service.askAsOwner("/local/confirmation", { userId })) as { key: string };
  url.hash = `key=${encodeURIComponent(key)}`;
  return url.href;
}
