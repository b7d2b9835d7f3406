/*
 * Binds four switches straight to the shell store: the visibility flags give their states, and the
 * store's own toggle actions are the change handlers. The section keeps no copy and saves nothing
 * itself.
 */
import { shellStore } from "@corvane/page/appState";
import { SettingsGroup, SettingsSection, SettingsToggleRow } from "@corvane/page/settings";

export function LayoutSettingsSection() {
  // Called without a selector, so flags and actions come from one read, and the section renders
  // again on other shell changes too. That costs little for four rows.
  const shell = shellStore();
  return (
    <SettingsSection title="Layout" description="Workspace panel visibility.">
      <SettingsGroup label="Panels">
        <SettingsToggleRow
          title="Show arrangement view"
          description="Display the arrangement editor in the workspace."
          enabled={shell.arrangementViewVisible}
          onChange={shell.toggleArrangementView}
        />
        <SettingsToggleRow
          title="Show detail panel"
          description="Display the clip and device editors below the arrangement."
          enabled={shell.detailPanelVisible}
          onChange={shell.toggleDetailPanel}
        />
        <SettingsToggleRow
          title="Show tracks panel"
          description="Display the tracks list in the workspace."
          enabled={shell.tracksPanelVisible}
          onChange={shell.toggleTracksPanel}
        />
        <SettingsToggleRow
          title="Show side panel"
          description="Display the changes and workspace panel on the right."
          enabled={shell.rightPanelOpen}
          onChange={shell.toggleRightPanel}
        />
      </SettingsGroup>
    </SettingsSection>
  );
}
