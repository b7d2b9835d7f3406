import { desktopBridge } from "@corvane/page/desktop";
import { useAuth } from "@corvane/page/session";
import { usePlatformAdapter } from "@corvane/page/ui";
import { DesktopSignInView } from "./DesktopSignInView.tsx";
import { LOGIN_SITES } from "./outsideAddresses.ts";
import { useDesktopLoginHandshake } from "./useDesktopLoginHandshake.ts";

/** What a user sees who isn't signed in. With the new session the studio takes its place. */
export function AuthScreen() {
  const { authClient } = useAuth();
  const adapter = usePlatformAdapter();
  const { openExternal } = adapter;
  /** The main process gives the owner's key to this page only, however the same address was come by elsewhere. */
  const openSignInPage = async (address: string) => {
    await desktopBridge()?.announceSignInPage(address);
    openExternal(address);
  };
  const login = useDesktopLoginHandshake({ authClient, sites: LOGIN_SITES, openExternal: openSignInPage });
  const openAgain = () =>
    void openSignInPage(login.state.confirmUrl!).catch((error) =>
      console.warn("[desktop-handshake] Failed to reopen confirmation URL:", error),
    );
  const retry = () => {
    login.reset();
    void login.startHandshake();
  };
  return (
    <DesktopSignInView
      state={login.state}
      onStart={() => void login.startHandshake()}
      onOpenAgain={openAgain}
      onRetry={retry}
      onCancel={() => void login.cancelHandshake()}
      adapter={adapter}
    />
  );
}
