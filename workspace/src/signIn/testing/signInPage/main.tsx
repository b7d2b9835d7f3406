// The sign-in screen alone, with the real client of the hosted service.
import "../../../boot/strictPage.ts";
import { resolveTheme } from "@corvane/agent";
import { desktopBridge } from "@corvane/page/desktop";
import { type AuthClient, AuthProvider, connectAuthClient, type PlatformAdapter, useAuth } from "@corvane/page/session";
import { AgentThemeProvider } from "@corvane/page/theme";
import { PlatformAdapterContext } from "@corvane/page/ui";
import { useEffect, useState } from "react";
import { createRoot } from "react-dom/client";
import { AuthScreen } from "../../index.ts";

const opened: string[] = [];
Object.assign(globalThis, { opened });

const bridge = desktopBridge()!;
const adapter: PlatformAdapter = {
  getAuthToken: bridge.getAuthToken,
  setAuthToken: async () => {},
  getInstallationId: async () => undefined,
  getClientVersion: async () => undefined,
  notify: () => {},
  flushPendingSync: async () => {},
  onFlushPendingSync: () => () => {},
  openExternal: (address) => void opened.push(address),
};

function Studio() {
  const { isLoading, authUser } = useAuth();
  if (isLoading) return null;
  return authUser ? <main>Signed in as {authUser.email}</main> : <AuthScreen />;
}

function SignInPage() {
  const [client, setClient] = useState<AuthClient | null>();
  useEffect(() => {
    connectAuthClient(adapter).then(setClient);
  }, []);
  const theme = resolveTheme(location.hash.slice(1));
  return (
    <AgentThemeProvider themeId={theme} fontFamily="helvetica" chatFontSizePx={13} onThemeChange={() => {}}>
      <PlatformAdapterContext value={adapter}>
        <AuthProvider adapter={adapter} client={client}>
          <Studio />
        </AuthProvider>
      </PlatformAdapterContext>
    </AgentThemeProvider>
  );
}

createRoot(document.getElementById("root")!).render(<SignInPage />);
