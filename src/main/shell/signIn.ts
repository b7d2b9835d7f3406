/*
 * Connects sign-in to the asset API client. One secrets store, the local service's or the one kept
 * for the user data folder, serves both the auth channels and the client's reads of a stored
 * token. A token that arrives through those channels is kept here and handed to the client.
 */
import { getAssetApiClient, setUpAssetApi } from "../assets/index.ts";
import { AUTH_TOKEN, createLocalSignIn, createSignInSecrets, registerAuthIpc } from "../launch/index.ts";
import type { Studio } from "./studio.ts";
import { assertTrustedRendererSender } from "./trustedSender.ts";

/** The page signs the user in. The main process calls the hosted service with the same token. */
export function registerSignIn(studio: Studio): void {
  const { desktop, localService, addresses } = studio;
  const secrets = localService
    ? createLocalSignIn(localService)
    : createSignInSecrets(desktop.credentials, desktop.app.path("userData"));
  setUpAssetApi({
    isPackaged: desktop.app.isPackaged,
    environment: { RAVO_API_BASE_URL: addresses().serviceBaseUrl },
    readStoredToken: async () => (await secrets.read(AUTH_TOKEN)) ?? null,
  });
  let token: string | null = null;
  // Only an explicit false withholds the token: without a local service the comparison sees
  // undefined, and the token goes through.
  const giveToken = () => getAssetApiClient().setAuthToken(localService?.isRunning() === false ? null : token);
  localService?.onStanding(giveToken);
  registerAuthIpc({
    requests: desktop.requests,
    secrets,
    assertTrustedSender: assertTrustedRendererSender,
    onAuthToken(given) {
      token = given;
      giveToken();
    },
    onSignInPage(address) {
      // An address that can't be parsed gives null, which also clears the page noted before.
      studio.signInPage = URL.parse(address)?.href ?? null;
    },
  });
}
