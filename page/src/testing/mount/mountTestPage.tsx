import { resolveTheme } from "@corvane/agent";
import { type ReactNode, useEffect, useState } from "react";
import { flushSync } from "react-dom";
import { createRoot } from "react-dom/client";
import { ApiBootstrap } from "../../api/ApiBootstrap.tsx";
import { pageBuildSettings } from "../../desktop/buildSettings.ts";
import { desktopBridge } from "../../desktop/desktopBridge.ts";
import { modelPresetsSlice } from "../../models/modelPresetsSlice.ts";
import { bindPageState, type StateAbove } from "../../project/core/testing/pageState.ts";
import { parameterInteractionSlice } from "../../project/read/parameters/parameterInteractionSlice.ts";
import { AuthProvider } from "../../session/AuthProvider.tsx";
import type { AuthClient } from "../../session/authClient.ts";
import { connectAuthClient } from "../../session/connectAuthClient.ts";
import type { PlatformAdapter } from "../../session/platformAdapter.ts";
import { recordingPort } from "../../settings/liveSettings.ts";
import { UserSettingsProvider } from "../../settings/UserSettingsProvider.tsx";
import { AgentThemeProvider } from "../../theme/AgentThemeProvider.tsx";
import { WorkspaceContextMenuProvider } from "../../ui/menu/contextMenu/WorkspaceContextMenuProvider.tsx";
import { PlatformAdapterContext } from "../../ui/platformAdapter.ts";
import { openSong } from "./openSong.ts";

declare global {
  var probe: object;
}

export interface TestPage extends StateAbove {
  readonly recording?: Parameters<typeof recordingPort.bind>[0];
  /** What the view asks of the main process, besides what the test has given the page. */
  readonly bridge?: object;
  /** What the page does itself of what a view asks of its surroundings. */
  readonly adapter?: Partial<PlatformAdapter>;
  /** Signs in at the test's service, and is called as in the studio. Without it, the studio has no service. */
  readonly startProjectClient?: () => void;
  /** What has to be there before the view, and needs the state. */
  readonly prepare?: () => unknown;
  readonly view: ReactNode;
  /** What the test may ask and do: its `probe`, which can also `open` a song, and has the `notices` that the user got. */
  readonly probe?: object;
}

/**
 * Shows a view with all that the studio has around it, for tests in the real browser. The theme is the address's hash.
 *
 *     mountTestPage({ probe: { undo: undoLastChange }, view: <MixSection /> });
 */
export async function mountTestPage(page: TestPage): Promise<void> {
  const { recording = { read: () => ({}) as never, apply: () => {} }, slices = [], startProjectClient } = page;
  // In the real studio, the page has the real one.
  if (!desktopBridge()?.isDesktop)
    globalThis.corvaneDesktop = { userPreferences, ...desktopBridge(), ...page.bridge } as never;
  bindPageState({ ...page, slices: [parameterInteractionSlice, modelPresetsSlice, ...slices] });
  recordingPort.bind(recording);
  await page.prepare?.();

  const notices: string[] = [];
  Object.assign(globalThis, { probe: { notices, open: openSong, ...page.probe } });
  const adapter: PlatformAdapter = {
    getAuthToken: async () => startProjectClient && desktopBridge()?.getAuthToken(),
    setAuthToken: async (token) => void (await desktopBridge()?.setAuthToken?.(token)),
    getInstallationId: async () => "installation",
    getClientVersion: async () => "1.4.0",
    notify: (_, message) => void notices.push(message),
    flushPendingSync: async () => {},
    onFlushPendingSync: () => () => {},
    openExternal: () => {},
    ...page.adapter,
  };
  const view = <WorkspaceContextMenuProvider>{page.view}</WorkspaceContextMenuProvider>;
  const root = createRoot(document.getElementById("root")!);
  // Once the page is loaded, the view is there.
  flushSync(() =>
    root.render(
      <AddressedTheme>
        <PlatformAdapterContext value={adapter}>
          {startProjectClient ? (
            <SignedIn adapter={adapter} startProjectClient={startProjectClient}>
              {view}
            </SignedIn>
          ) : (
            <AuthProvider adapter={adapter} client={null}>
              <UserSettingsProvider>{view}</UserSettingsProvider>
            </AuthProvider>
          )}
        </PlatformAdapterContext>
      </AddressedTheme>,
    ),
  );
}

/** Of a computer on which nobody has changed a setting. */
const userPreferences = { get: async () => ({}), set: async (patch: object) => patch };

function AddressedTheme({ children }: { readonly children: ReactNode }) {
  const [theme, setTheme] = useState(() => resolveTheme(location.hash.slice(1) || "studio"));
  return (
    <AgentThemeProvider themeId={theme} fontFamily="helvetica" chatFontSizePx={13} onThemeChange={setTheme}>
      {children}
    </AgentThemeProvider>
  );
}

const doNothing = () => {};

interface SignedInProps {
  readonly adapter: PlatformAdapter;
  readonly startProjectClient: () => void;
  readonly children: ReactNode;
}

function SignedIn({ adapter, startProjectClient, children }: SignedInProps) {
  const [client, setClient] = useState<AuthClient | null>();
  useEffect(() => {
    connectAuthClient(adapter).then(setClient);
  }, [adapter]);
  return (
    <AuthProvider adapter={adapter} client={client}>
      <ApiBootstrap
        adapter={adapter}
        baseUrl={pageBuildSettings.serviceBaseUrl}
        onReadyChange={doNothing}
        startProjectClient={startProjectClient}
      />
      <UserSettingsProvider>{children}</UserSettingsProvider>
    </AuthProvider>
  );
}
