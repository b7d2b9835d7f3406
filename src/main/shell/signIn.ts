import { getAssetApiClient, setUpAssetApi } from "../assets/index.ts";
import { AUTH_TOKEN, registerAuthIpc } from "../launch/index.ts";
import type { Studio } from "./studio.ts";
import { isTrustedRendererWebContents } from "./trustedSender.ts";

/** The page signs the user in. The main process calls the hosted service with the same token. */
export function registerSignIn({ desktop }: Studio): void {
  setUpAssetApi({
    isPackaged: desktop.app.isPackaged,
    readStoredToken: () => desktop.credentials.get(AUTH_TOKEN),
  });
  registerAuthIpc({
    desktop,
    isTrustedSender: isTrustedRendererWebContents,
    onAuthToken: (token) => getAssetApiClient().setAuthToken(token),
  });
}
