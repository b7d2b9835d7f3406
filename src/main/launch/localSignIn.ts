import { randomUUID } from "node:crypto";
import { setTimeout as pause } from "node:timers/promises";
import { getLocalProjectRepository } from "../localProject/index.ts";
import type { PreferenceStore } from "../userPreferences/preferenceStore.ts";
import { getOrCreateInstallationId, getStore } from "./installationId.ts";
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
  listOwners: ListOwners = listProjectOwners,
): SignInSecrets {
  let accessToken: string | null = null;
  /** Whether the page has made use of the session that it was given last. */
  let isInUse = false;

  async function beginSession(): Promise<string | undefined> {
    const store = await openStore();
    if (store.get(IS_SIGNED_OUT) === true) return undefined;
    const studioId = getOrCreateInstallationId(store, randomUUID);
    for (const giveUpAt = performance.now() + PATIENCE_MS; ; await pause(ASK_AGAIN_MS)) {
      try {
        const account = await ownAccount(store, listOwners);
        const session = await service.askAsOwner("/local/session", { ...account, studioId });
        const { user } = session as { user: { id: string } };
        if (store.get(USER_ID) !== user.id) store.set(USER_ID, user.id);
        isInUse = false;
        return JSON.stringify(session);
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

type ListOwners = () => Promise<string[]>;

/**
 * The projects on this computer belong to one account, also when the service's data are lost. While it isn't known, or no
 * more since the preferences were damaged, the service finds it among the projects' owners: with a new account they would
 * all be gone from the list.
 */
async function ownAccount(store: PreferenceStore, listOwners: ListOwners): Promise<object> {
  const userId = store.get(USER_ID);
  return typeof userId === "string" ? { userId } : { owners: await listOwners() };
}

/** Whose project was opened last comes first. */
async function listProjectOwners(): Promise<string[]> {
  const projects = await getLocalProjectRepository().listCatalogProjects({ includeArchived: true });
  return [...new Set(projects.flatMap(({ ownerUserId }) => ownerUserId ?? []))];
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
  listOwners: ListOwners = listProjectOwners,
): Promise<string> {
  const { localService: service } = own;
  if (!service || address !== own.signInPage) return address;
  own.signInPage = null;
  const url = new URL(address);
  if (url.origin !== new URL(service.address()).origin || !url.pathname.startsWith("/desktop-login/")) return address;
  const account = await ownAccount(await openStore(), listOwners);
  const { key } = (await service.askAsOwner("/local/confirmation", account)) as { key: string };
  url.hash = `key=${encodeURIComponent(key)}`;
  return url.href;
}
