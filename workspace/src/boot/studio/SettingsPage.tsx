/*
 * Builds the settings from sections that are described as data. Hooks gather the provider keys,
 * the update controls and the account, buildSettingsSections makes a list of them, and the routing
 * narrows it by the search and says which one is active. The sidebar and the content read the same
 * routing result, so they can't disagree. Other code asks for a section by leaving its id in the
 * shell store.
 */
import { shellStore } from "@corvane/page/appState";
import { pageBuildSettings } from "@corvane/page/desktop";
import { useAuth } from "@corvane/page/session";
import {
  buildSettingsSections,
  SETTINGS_SECTION_GROUPS,
  SettingsLayout,
  SettingsRefreshContext,
  SettingsSidebar,
  useProviderKeys,
  useSettingsSectionRouting,
  useUpdateControls,
} from "@corvane/page/settings";
import { Button, usePlatformAdapter } from "@corvane/page/ui";
import { useEffect } from "react";
import { workspaceSections } from "../../pages/settings/workspaceSections.tsx";
import { useSignOut } from "./useSignOut.ts";

interface SettingsPageProps {
  readonly onClose: () => void;
  /** Without it there is no page for instruments to go to. */
  readonly onManageInstruments?: () => void;
}

export function SettingsPage({ onClose, onManageInstruments }: SettingsPageProps) {
  const { authUser } = useAuth();
  const { notify, openExternal } = usePlatformAdapter();
  // Called only after the logout has succeeded; a failed one gets the warning from useSignOut
  // instead.
  const signOut = useSignOut(() => notify("info", "Signed out successfully."));
  const providerKeys = useProviderKeys();
  const sections = buildSettingsSections({
    providerKeys,
    updates: useUpdateControls(),
    userEmail: authUser?.email ?? null,
    // Closing doesn't wait for the answer to any question the sign-out asks: a user who then
    // decides to stay is in the workspace, still signed in.
    onSignOut() {
      // The next sign-in begins in the workspace.
      onClose();
      signOut();
    },
    account: { handleManageAccount: () => openExternal(accountAddress(authUser)) },
    workspaceSections,
    onManageInstruments,
  });
  const pendingSectionId = shellStore.use.pendingSettingsSectionId();
  // Gets the pending id in the render that reads it; the effect below clears it only after that
  // render is committed.
  const routing = useSettingsSectionRouting(sections, pendingSectionId);
  // Seen, so that the same section can be asked for again.
  useEffect(() => {
    // The check for null keeps the effect from writing to the store again when its own reset makes
    // it run a second time.
    if (pendingSectionId !== null) shellStore.setState({ pendingSettingsSectionId: null });
  }, [pendingSectionId]);
  // Looked up in the full list, not the filtered one. It is undefined if no section has that id,
  // which is why the content below is rendered with optional calls.
  const active = sections.find(({ id }) => id === routing.activeSectionId);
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
            onBack={onClose}
          />
        }
      >
        {routing.hasSearchResults ? (
          <div key={active?.id}>{active?.render()}</div>
        ) : (
          <div role="status" className="empty">
            <h2>No settings match your search</h2>
            <p>Try a different keyword, or clear the search to see every section.</p>
            <Button onClick={() => routing.setSearchQuery("")}>Clear search</Button>
          </div>
        )}
      </SettingsLayout>
    </SettingsRefreshContext>
  );
}

/** The page is told whose account it is about: it has no session of its own. */
function accountAddress(user: ReturnType<typeof useAuth>["authUser"]): string {
  // Missing metadata and a missing full_name both give an empty name, so the address can be built
  // without a user too.
  const { full_name: name = "" } = user?.user_metadata ?? {};
  const told = new URLSearchParams({ name, email: user?.email ?? "" });
  // What follows the # stays in the browser and isn't part of the request to the server.
  // URLSearchParams escapes the values: the name "A & B" becomes "name=A+%26+B".
  return `${pageBuildSettings.siteUrl}/account#${told}`;
}
