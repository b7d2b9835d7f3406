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
import { isSectionBuilt, UNBUILT_SECTIONS } from "../placeholders.ts";
import { useSignOut } from "./useSignOut.ts";

export function SettingsPage({ onClose }: { onClose: () => void }) {
  const { authUser } = useAuth();
  const { openExternal } = usePlatformAdapter();
  const providerKeys = useProviderKeys();
  const sections = buildSettingsSections({
    providerKeys,
    updates: useUpdateControls(),
    userEmail: authUser?.email ?? null,
    onSignOut: useSignOut(),
    account: { handleManageAccount: () => openExternal(`${pageBuildSettings.siteUrl}/account`) },
    workspaceSections: UNBUILT_SECTIONS,
  }).filter(isSectionBuilt);
  const routing = useSettingsSectionRouting(sections, shellStore.use.pendingSettingsSectionId());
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
