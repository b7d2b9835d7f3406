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
  const login = useDesktopLoginHandshake({ authClient, sites: LOGIN_SITES, openExternal });
  const retry = () => {
    login.reset();
    void login.startHandshake();
  };
  return (
    <DesktopSignInView
      state={login.state}
      onStart={() => void login.startHandshake()}
      onRetry={retry}
      onCancel={() => void login.cancelHandshake()}
      adapter={adapter}
    />
  );
}
