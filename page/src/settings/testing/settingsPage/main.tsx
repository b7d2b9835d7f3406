// The settings as the workspace shows them, over a studio that has nothing else. "#menu" shows the context menu and an
// inspector instead.
import "./settingsPage.css";
import { useEffect, useState } from "react";
import { createRoot } from "react-dom/client";
import { ApiBootstrap } from "../../../api/ApiBootstrap.tsx";
import { compositionSlice } from "../../../appState/compositionSlice.ts";
import { transportPort } from "../../../appState/ports.ts";
import { shellSlice, shellStore } from "../../../appState/shellSlice.ts";
import { pageBuildSettings } from "../../../desktop/buildSettings.ts";
import { desktopBridge } from "../../../desktop/desktopBridge.ts";
import { modelPresetsSlice } from "../../../models/modelPresetsSlice.ts";
import { AuthProvider, useAuth } from "../../../session/AuthProvider.tsx";
import type { AuthClient } from "../../../session/authClient.ts";
import { connectAuthClient } from "../../../session/connectAuthClient.ts";
import { initializationSlice } from "../../../session/initializationSlice.ts";
import type { PlatformAdapter } from "../../../session/platformAdapter.ts";
import { sessionSlice } from "../../../session/sessionSlice.ts";
import { composeStoreSlices } from "../../../store/composeStoreSlices.ts";
import { applyStoredTheme } from "../../../theme/applyTheme.ts";
import { Button, HoverTooltipLayer, PlatformAdapterContext, useEscapeKey } from "../../../ui/index.ts";
import {
  buildSettingsSections,
  prepareForRestart,
  RestartToUpdateButton,
  recordingPort,
  SETTINGS_SECTION_GROUPS,
  SettingsLayout,
  SettingsRefreshContext,
  SettingsSection,
  SettingsSidebar,
  SettingsSidebarSlot,
  SettingsThemeProvider,
  UserSettingsProvider,
  useAccountSettingsLoaded,
  useModelPresetsRefresh,
  useProviderKeys,
  useSettingsSectionRouting,
  useUpdateControls,
  useUserSetting,
} from "../../index.ts";
import { MenuPage } from "./MenuPage.tsx";

const root = composeStoreSlices(sessionSlice, initializationSlice, shellSlice, compositionSlice, modelPresetsSlice);
root.bind();
const live: Record<string, unknown> = {};
const port = { read: () => live as never, apply: (change: object) => void Object.assign(live, change) };
transportPort.bind(port);
recordingPort.bind(port);

const bridge = desktopBridge();
bridge?.onFlushPendingSync?.(() => {});
const notices: string[] = [];
let redraws = 0;
let isAccountLoaded = false;
Object.assign(globalThis, {
  probe: {
    notices,
    prepareForRestart,
    redraws: () => redraws,
    isAccountLoaded: () => isAccountLoaded,
    store: root.api,
  },
});

const adapter: PlatformAdapter = {
  getAuthToken: async () => bridge?.getAuthToken(),
  setAuthToken: async (token) => void (await bridge?.setAuthToken(token)),
  getInstallationId: async () => "installation",
  getClientVersion: async () => "1.4.0",
  notify: (level, message) => notices.push(`${level}: ${message}`),
  flushPendingSync: async () => {},
  onFlushPendingSync: () => () => {},
  openExternal: (address) => notices.push(address),
};
const nothing = () => {};

function Studio() {
  const [client, setClient] = useState<AuthClient | null>();
  useEffect(() => {
    connectAuthClient(adapter).then(setClient);
  }, []);
  return (
    <PlatformAdapterContext value={adapter}>
      <AuthProvider adapter={adapter} client={client}>
        <ApiBootstrap
          adapter={adapter}
          baseUrl={pageBuildSettings.serviceBaseUrl}
          onReadyChange={nothing}
          startProjectClient={nothing}
        />
        <UserSettingsProvider>
          <SettingsThemeProvider>
            <Tooltips />
            {location.hash === "#menu" ? <MenuPage /> : <Workspace />}
          </SettingsThemeProvider>
        </UserSettingsProvider>
      </AuthProvider>
    </PlatformAdapterContext>
  );
}

/** Shows one setting, and counts how often it is drawn. */
function Tooltips() {
  redraws += 1;
  return <HoverTooltipLayer isEnabled={useUserSetting("show_hover_tooltips")} />;
}

function Workspace() {
  const [slot, setSlot] = useState<HTMLElement | null>(null);
  const isOpen = shellStore.use.activeDesktopPage() === "settings";
  const hasSidebar = !shellStore.use.sidebarCollapsed();
  useModelPresetsRefresh();
  isAccountLoaded = useAccountSettingsLoaded();
  return (
    <div className="studio">
      {hasSidebar && (
        <div className="studio-side">
          <header>corvane</header>
          <div ref={setSlot} className="studio-slot" />
        </div>
      )}
      <SettingsSidebarSlot value={hasSidebar ? slot : null}>
        {isOpen && (slot || !hasSidebar) ? (
          <SettingsPage />
        ) : (
          <footer>
            <Button onClick={() => shellStore.getState().openSettingsPage()}>Settings</Button>
            <RestartToUpdateButton />
          </footer>
        )}
      </SettingsSidebarSlot>
    </div>
  );
}

const later = (title: string) => () => <SettingsSection title={title} />;
const workspaceSections = {
  audio: later("Audio"),
  recording: later("Recording"),
  editor: later("Editor"),
  layout: later("Layout"),
};

function SettingsPage() {
  const { authUser, logout } = useAuth();
  const providerKeys = useProviderKeys();
  const { setActiveDesktopPage } = shellStore.getState();
  const close = () => setActiveDesktopPage("workspace");
  useEscapeKey(close);
  const sections = buildSettingsSections({
    providerKeys,
    updates: useUpdateControls(),
    userEmail: authUser?.email ?? null,
    onSignOut: () => void logout(),
    onManageInstruments: () => notices.push("instruments"),
    account: { handleManageAccount: () => notices.push("account") },
    workspaceSections,
  });
  const routing = useSettingsSectionRouting(sections, shellStore.use.pendingSettingsSectionId());
  const active = sections.find(({ id }) => id === routing.activeSectionId);
  const clear = () => routing.setSearchQuery("");
  return (
    <SettingsRefreshContext
      value={{ refresh: providerKeys.loadProviderKeys, isRefreshing: providerKeys.providerKeyLoading }}
    >
      <SettingsLayout
        sidebar={
          <SettingsSidebar
            groups={SETTINGS_SECTION_GROUPS}
            sections={routing.filteredSections}
            activeSectionId={routing.activeSectionId}
            searchQuery={routing.searchQuery}
            onSearchQueryChange={routing.setSearchQuery}
            onSectionSelect={routing.setActiveSectionId}
            onBack={close}
          />
        }
      >
        {routing.hasSearchResults ? (
          <div key={active?.id}>{active?.render()}</div>
        ) : (
          <div role="status" className="empty">
            <h2>No settings match your search</h2>
            <p>Try a different keyword, or clear the search to see every section.</p>
            <Button onClick={clear}>Clear search</Button>
          </div>
        )}
      </SettingsLayout>
    </SettingsRefreshContext>
  );
}

applyStoredTheme();
createRoot(document.getElementById("root")!).render(<Studio />);
