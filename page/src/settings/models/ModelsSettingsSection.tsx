/*
 * Lays out the settings page's part on models: the chat's choices, the presets and the user's own
 * provider keys. The first two read and write user settings themselves, while everything about
 * keys comes in as one state object from the caller. That object is passed on to each provider's
 * row, so the rows share one error message and one loading flag.
 */
import { PROVIDER_KEY_PROVIDERS } from "@corvane/api-contracts";
import { Button } from "../../ui/Button.tsx";
import { Spinner } from "../../ui/Icon.tsx";
import { SettingsGroup, SettingsRow, SettingsSection } from "../frame/SettingsRows.tsx";
import { SettingToggleRow } from "../sections/SettingToggleRow.tsx";
import { CustomizePresetsGroup } from "./CustomizePresetsGroup.tsx";
import { DefaultModelsRow } from "./DefaultModelsRow.tsx";
import { ProviderKeyRow } from "./ProviderKeyRow.tsx";
import type { ProviderKeysState } from "./useProviderKeys.ts";

export function ModelsSettingsSection({ providerKeys }: { readonly providerKeys: ProviderKeysState }) {
  // Whether the list is open is part of the passed state, as are the typed keys, so folding the
  // rows away and opening them again loses no draft. The error stands outside the folded part and
  // is seen even when the rows are closed.
  const { providerKeysExpanded, setProviderKeysExpanded, providerKeyLoading, providerKeyError } = providerKeys;
  return (
    <SettingsSection
      title="Models"
      description="Which models appear in chat, and where requests are billed."
      refreshable
    >
      <SettingsGroup label="Chat">
        <DefaultModelsRow />
        <SettingToggleRow
          setting="show_advanced_model_options"
          title="Show advanced model options"
          description="Pick any model and its reasoning effort from the model menu in chat"
        />
      </SettingsGroup>
      <CustomizePresetsGroup />
      <SettingsGroup label="Provider keys">
        <SettingsRow
          title="Bring your own keys"
          description="Use your own API keys for model providers. Keys are encrypted on your Corvane account, never shown again, and kept across app updates."
          control={
            <>
              {providerKeyLoading && <Spinner />}
              <Button
                aria-expanded={providerKeysExpanded}
                onClick={() => setProviderKeysExpanded(!providerKeysExpanded)}
              >
                Manage
              </Button>
            </>
          }
        />
        {providerKeyError && (
          <p role="alert" className="provider-key-error">
            {providerKeyError}
          </p>
        )}
        {providerKeysExpanded &&
          PROVIDER_KEY_PROVIDERS.map((provider) => (
            <ProviderKeyRow key={provider} provider={provider} providerKeys={providerKeys} />
          ))}
      </SettingsGroup>
    </SettingsSection>
  );
}
