/*
 * Shows one provider's key: a field to type it, buttons to save and remove it, and a switch for
 * having requests made with it. Drafts, busy flags and key status live in the shared provider key
 * state, while the switch reads and writes a user setting. Saving or removing reloads the statuses
 * there, which updates the description and what is enabled here.
 */
import type { ProviderKeyProvider } from "@corvane/agent-contracts";
import { Button } from "../../ui/Button.tsx";
import { Switch } from "../../ui/Toggles.tsx";
import { SettingsRow } from "../frame/SettingsRows.tsx";
import { useUserSetting, useUserSettingsActions } from "../UserSettingsProvider.tsx";
import { BYOK_SETTING_KEYS, type ProviderKeyStatus, type ProviderKeysState } from "./useProviderKeys.ts";

interface ProviderKeyRowProps {
  readonly provider: ProviderKeyProvider;
  readonly providerKeys: ProviderKeysState;
}

export function ProviderKeyRow({ provider, providerKeys }: ProviderKeyRowProps) {
  const { updateUserSettings } = useUserSettingsActions();
  const isEnabled = useUserSetting(BYOK_SETTING_KEYS[provider]);
  const label = providerKeys.providerLabel[provider];
  const status = providerKeys.providerKeyMap.get(provider);
  // A missing status, as before the first load, counts as not configured.
  const isConfigured = status?.configured === true;
  const draft = providerKeys.providerKeyInputs[provider];
  const isBusy = providerKeys.providerKeyBusy[provider];
  // Also guards the Enter key, which doesn't pass through the Save button. A draft of blanks only
  // can't be saved.
  const canSave = draft.trim() !== "" && !isBusy;

  // Turning it on needs a stored key, otherwise the shared error is set and the setting stays as
  // it was. Turning it off has no such condition.
  function setEnabled(enabled: boolean) {
    if (enabled && !isConfigured) {
      return providerKeys.setProviderKeyError(`Save a ${label} key before enabling BYOK.`);
    }
    // An earlier message, perhaps from another provider's row, goes away once a switch succeeds in
    // passing the check.
    providerKeys.setProviderKeyError(null);
    updateUserSettings({ [BYOK_SETTING_KEYS[provider]]: enabled });
  }

  return (
    <SettingsRow
      title={label}
      description={describeProviderKey(status)}
      control={
        <>
          <span className="field provider-key">
            <input
              type="password"
              placeholder="API key"
              aria-label={`${label} API key`}
              autoComplete="off"
              value={draft}
              disabled={isBusy}
              onChange={(event) => providerKeys.handleProviderKeyInput(provider, event.target.value)}
              onKeyDown={(event) => event.key === "Enter" && canSave && providerKeys.handleSaveProviderKey(provider)}
            />
          </span>
          <Button disabled={!canSave} onClick={() => providerKeys.handleSaveProviderKey(provider)}>
            Save
          </Button>
          <Button
            variant="ghost"
            disabled={!isConfigured || isBusy}
            onClick={() => providerKeys.handleDeleteProviderKey(provider)}
          >
            Remove
          </Button>
          <Switch label={`${label} BYOK`} checked={isEnabled} disabled={!isConfigured} onChange={setEnabled} />
        </>
      }
    />
  );
}

/**
 * With last4 "1234" the text is "Connected ••••1234"; a configured key without an ending is just
 * "Connected".
 */
function describeProviderKey(status: Pick<ProviderKeyStatus, "configured" | "last4"> | undefined): string {
  if (!status?.configured) return "Not connected";
  return status.last4 ? `Connected ••••${status.last4}` : "Connected";
}
