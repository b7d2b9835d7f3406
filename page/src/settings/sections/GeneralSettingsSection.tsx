/*
 * Draws the General page: updates, instruments, agent behavior, the empty chat and the reset of
 * dismissed warnings. Its data comes by two ways. Whatever concerns updates arrives ready made in
 * one object, with texts, flags and handlers, while the agent and empty chat rows just name a
 * stored setting and leave reading and writing to SettingToggleRow. The section keeps no state of
 * its own.
 */
import { Button } from "../../ui/Button.tsx";
import { SettingsActionRow, SettingsGroup, SettingsSection, SettingsToggleRow } from "../frame/SettingsRows.tsx";
import type { SettingsSectionDeps } from "../frame/settingsSections.tsx";
import { useUserSettingsActions } from "../UserSettingsProvider.tsx";
import { SettingToggleRow } from "./SettingToggleRow.tsx";

/**
 * Picked from the shared section props, so the types here follow that declaration and the section
 * asks for no more than it uses.
 */
type GeneralSettingsSectionProps = Pick<SettingsSectionDeps, "updates" | "onManageInstruments">;

/**
 * Three rows depend on what is passed in. Without a channel there is no nightly switch; with
 * "stable" it is drawn and off, with "nightly" it is on. Release notes need their address, and the
 * instruments row needs its handler.
 */
export function GeneralSettingsSection({ updates, onManageInstruments }: GeneralSettingsSectionProps) {
  const { resetWarnings } = useUserSettingsActions();
  // The update button is disabled while a check is running, so a press cannot start a second one.
  // Its label comes along with the handler, because one button serves whatever update step is due.
  // Titles of the switches also serve as their accessible names unless a label is given, and the
  // tests look up "Let agent download instruments" and "Show welcome header" by exactly those
  // words.
  return (
    <SettingsSection title="General" description="Updates, instruments, the empty chat, and dismissed warnings.">
      <SettingsGroup label="Application">
        <SettingsActionRow
          title="Updates"
          description={updates.versionText}
          action={
            <Button disabled={updates.isCheckingUpdates} onClick={updates.handleUpdateAction}>
              {updates.updateButtonLabel}
            </Button>
          }
        />
        {updates.channel && (
          <SettingsToggleRow
            title="Nightly builds"
            description={updates.channelDescription}
            enabled={updates.channel === "nightly"}
            onChange={updates.setNightlyBuilds}
          />
        )}
        {updates.releaseNotesUrl && (
          <SettingsActionRow
            title="Release notes"
            description={`What changed in ${updates.appVersionLabel}.`}
            action={<Button onClick={updates.openReleaseNotes}>Release notes</Button>}
          />
        )}
        {onManageInstruments && (
          <SettingsActionRow
            title="Instruments"
            description="Download, remove, and manage locally installed instruments."
            action={<Button onClick={onManageInstruments}>Manage instruments</Button>}
          />
        )}
      </SettingsGroup>
      <SettingsGroup label="Agent">
        <SettingToggleRow
          setting="agent_can_download_instruments"
          title="Let agent download instruments"
          description="When enabled, the agent can see the full instrument catalog and download instruments automatically when assigning them to tracks."
        />
        <SettingToggleRow
          setting="always_create_agent_in_active_project"
          title="Always create agents in my active project"
          description="Skip the project picker and start the new agent in the open project. With no project open, the picker still appears."
        />
      </SettingsGroup>
      <SettingsGroup label="Empty chat">
        <SettingToggleRow
          setting="show_prompt_suggestions_on_start"
          title="Show prompt suggestions on load"
          description="Display rolling prompt picker buttons in the empty chat composer."
        />
        <SettingToggleRow
          setting="show_recent_projects_on_start"
          title="Show recent projects on load"
          label="Show recent projects on start"
          description="Display your recent projects in the empty chat composer."
        />
        <SettingToggleRow
          setting="show_welcome_header_on_start"
          title="Show welcome header"
          description="Display the welcome message in the empty chat composer."
        />
      </SettingsGroup>
      <SettingsGroup label="Reset">
        <SettingsActionRow
          title="Warnings"
          description="Show confirmation prompts that were previously dismissed."
          action={<Button onClick={resetWarnings}>Reset warnings</Button>}
        />
      </SettingsGroup>
    </SettingsSection>
  );
}
