// The settings as the workspace shows them, over a studio that has nothing else. "#menu" shows the context menu and an
// inspector instead.
import "./settingsPage.css";
import { useState } from "react";
import { shellStore } from "../../../appState/shellSlice.ts";
import { desktopBridge } from "../../../desktop/desktopBridge.ts";
import { holdWindow } from "../../../desktop/windowHold.ts";
import { useAuth } from "../../../session/AuthProvider.tsx";
import { mountTestPage } from "../../../testing/mount/index.ts";
import { Button, HoverTooltipLayer, useEscapeKey } from "../../../ui/index.ts";
import {
  buildSettingsSections,
  prepareForRestart,
  RestartToUpdateButton,
  SETTINGS_SECTION_GROUPS,
  SettingsLayout,
  SettingsRefreshContext,
  SettingsSection,
  SettingsSidebar,
  SettingsSidebarSlot,
  SettingsThemeProvider,
  useAccountSettingsLoaded,
  useModelPresetsRefresh,
  useProviderKeys,
  useSettingsSectionRouting,
  useUpdateControls,
  useUserSetting,
} from "../../index.ts";
import { MenuPage } from "./MenuPage.tsx";

/**
 * Collects messages, opened addresses and the two account callbacks in the order they happen. Code
 * here only pushes to it and never replaces the array, so the reference given to the probe stays
 * valid.
 */
const notices: string[] = [];
/**
 * Reassigned, unlike the array above, so the probe gets a function that reads it; passing the
 * number itself would hand out 0 for good.
 */
let redraws = 0;
/**
 * Written by `Workspace` as it renders, so it stays false under "#menu", where that component
 * isn't mounted.
 */
let isAccountLoaded = false;

/** Shows one setting, and counts how often it is drawn. */
function Tooltips() {
  // Counted in the body rather than in an effect, so a render that leaves the DOM as it was counts
  // too.
  redraws += 1;
  return <HoverTooltipLayer isEnabled={useUserSetting("show_hover_tooltips")} />;
}

function Workspace() {
  // The setter serves as the ref callback, which makes React render again once the element exists.
  // A plain ref object would not, and the settings would keep waiting for their slot.
  const [slot, setSlot] = useState<HTMLElement | null>(null);
  // With the sidebar shown, opening the settings also needs the slot element, so the first render
  // still draws the footer. With it collapsed there is no slot to wait for.
  const isOpen = shellStore.use.activeDesktopPage() === "settings";
  const hasSidebar = !shellStore.use.sidebarCollapsed();
  useModelPresetsRefresh();
  // Copies the hook's value out of React, where the probe can read it at any time.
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

/**
 * Takes a title and returns a render function, so a section's element is made when it is drawn and
 * not when this table is built.
 */
const later = (title: string) => () => <SettingsSection title={title} />;
const workspaceSections = {
  audio: later("Audio"),
  recording: later("Recording"),
  editor: later("Editor"),
  layout: later("Layout"),
};

/**
 * Joins keys, updates and account into one list of sections, lets the routing filter it and pick
 * the active one, and draws that one beside the sidebar.
 */
function SettingsPage() {
  const { authUser, logout } = useAuth();
  const providerKeys = useProviderKeys();
  // Read without subscribing, since an action is needed here and not a value that changes.
  const { setActiveDesktopPage } = shellStore.getState();
  const close = () => setActiveDesktopPage("workspace");
  // Escape and the sidebar's back button share one way out, which returns to the "workspace" page.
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
  // Undefined when no section has the active id, and then nothing is drawn. The id is also the key
  // of the wrapper below, so changing sections remounts the content and drops its local state.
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

// Both the bridge and its method are optional, so this line does nothing in a plain browser.
desktopBridge()?.onFlushPendingSync?.(() => {});
// The hash is read once, while the view element is built, so switching to or from "#menu" takes a
// reload.
mountTestPage({
  adapter: {
    // Stored with the level in front: a "warn" with the text "Already restarting." becomes "warn:
    // Already restarting.".
    notify: (level, message) => void notices.push(`${level}: ${message}`),
    // Records the bare address instead of opening it.
    openExternal: (address) => void notices.push(address),
  },
  startProjectClient: () => {},
  probe: {
    notices,
    prepareForRestart,
    holdWindow,
    // Reads the counter when called, so two calls around an action tell how many draws it caused.
    redraws: () => redraws,
    isAccountLoaded: () => isAccountLoaded,
    store: shellStore,
  },
  view: (
    <SettingsThemeProvider>
      <Tooltips />
      {location.hash === "#menu" ? <MenuPage /> : <Workspace />}
    </SettingsThemeProvider>
  ),
});
