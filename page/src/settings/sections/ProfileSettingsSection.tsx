/*
 * Shows who is signed in, with a button that leads to account management and another that signs
 * out; all actions and data come in as props.
 */
import { Button } from "../../ui/Button.tsx";
import { Icon } from "../../ui/Icon.tsx";
import { SettingsActionRow, SettingsGroup, SettingsSection } from "../frame/SettingsRows.tsx";
import type { SettingsSectionDeps } from "../frame/settingsSections.tsx";

type ProfileSettingsSectionProps = Pick<SettingsSectionDeps, "account" | "userEmail" | "onSignOut">;

export function ProfileSettingsSection({ account, userEmail, onSignOut }: ProfileSettingsSectionProps) {
  const address = userEmail?.trim() ?? "";
  return (
    <SettingsSection title="Profile" description="Your Corvane account and this device's session.">
      <SettingsGroup label="Account">
        <div className="setting settings-person">
          <span className="settings-face" aria-hidden="true">
            {([...address][0] ?? "?").toUpperCase()}
          </span>
          <div className="grow">
            <div className="cut" title={address}>
              {address || "Email unavailable"}
            </div>
            <p>Your name and plan are managed in your browser.</p>
          </div>
          <div className="do">
            <Button onClick={account.handleManageAccount}>
              Manage
              <Icon name="arrow-up-right" size={14} className="after" />
            </Button>
          </div>
        </div>
      </SettingsGroup>
      <SettingsGroup label="Session">
        <SettingsActionRow
          title="Sign out"
          description="End your session on this device."
          action={
            <Button icon="log-out" onClick={onSignOut}>
              Sign out
            </Button>
          }
        />
      </SettingsGroup>
    </SettingsSection>
  );
}
