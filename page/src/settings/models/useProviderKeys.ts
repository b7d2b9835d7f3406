import { OWN_KEYS, type ProviderKeyProvider } from "@corvane/agent-contracts";
import { PROVIDER_KEY_PROVIDERS } from "@corvane/api-contracts";
import { useEffect, useState } from "react";
import type { AgentApiService } from "../../api/agentApiService.ts";
import { getAgentApiService, whenAgentApiServiceReady } from "../../api/agentApiServiceHolder.ts";
import { serviceMessageOf } from "../../log/messageOf.ts";
import { readModelPresetsState } from "../../models/modelPresetsSlice.ts";
import { useAuth } from "../../session/AuthProvider.tsx";
import { usePlatformAdapter } from "../../ui/platformAdapter.ts";
import { useLatest } from "../../ui/values/useLatest.ts";
import { useUserSettingsActions } from "../UserSettingsProvider.tsx";

/** Whether there is a key, and how it ends. The key itself never comes back. */
export type ProviderKeyStatus = Awaited<ReturnType<AgentApiService["getProviderKeys"]>>["keys"][number];
type ForProviders<Value> = Readonly<Record<ProviderKeyProvider, Value>>;

const forProviders = <Value>(valueFor: (provider: ProviderKeyProvider) => Value) =>
  Object.fromEntries(PROVIDER_KEY_PROVIDERS.map((provider) => [provider, valueFor(provider)])) as ForProviders<Value>;

export const PROVIDER_KEY_LABELS = forProviders((provider) => OWN_KEYS[provider].label);

/** The setting that has requests to the provider made with the user's own key. */
export const BYOK_SETTING_KEYS = forProviders((provider) => OWN_KEYS[provider].setting);

const START = {
  providerKeys: [] as readonly ProviderKeyStatus[],
  /** What was typed and not saved yet. */
  providerKeyInputs: forProviders(() => ""),
  providerKeyBusy: forProviders(() => false),
  providerKeyLoading: false,
  /** Of whatever went wrong last. */
  providerKeyError: null as string | null,
  providerKeysExpanded: false,
};

/** The user's own keys for the providers of models, for as long as the settings page is there. */
export type ProviderKeysState = ReturnType<typeof useProviderKeys>;

export function useProviderKeys() {
  const { notify } = usePlatformAdapter();
  const { updateUserSettings } = useUserSettingsActions();
  const { authUser, isAuthenticated } = useAuth();
  const [state, setState] = useState(START);
  const change = (values: Partial<typeof START>) => setState((before) => ({ ...before, ...values }));
  const setFor = <Key extends "providerKeyInputs" | "providerKeyBusy">(
    key: Key,
    provider: ProviderKeyProvider,
    value: (typeof START)[Key][ProviderKeyProvider],
  ) => setState((before) => ({ ...before, [key]: { ...before[key], [provider]: value } }));

  const userId = isAuthenticated ? (authUser?.id ?? "") : null;
  // An answer that comes after the user has changed is about somebody else's keys.
  const latestUserId = useLatest(userId);

  async function loadProviderKeys(): Promise<void> {
    const asked = latestUserId.current;
    if (asked === null) return change({ providerKeys: [], providerKeyError: null, providerKeyLoading: false });
    const changeUnlessLate = (values: Partial<typeof START>) => asked === latestUserId.current && change(values);
    change({ providerKeyLoading: true, providerKeyError: null });
    try {
      const service = await whenAgentApiServiceReady();
      changeUnlessLate({ providerKeys: (await service.getProviderKeys()).keys });
    } catch (error) {
      changeUnlessLate({ providerKeyError: serviceMessageOf(error, "Unable to load provider keys.") });
    } finally {
      changeUnlessLate({ providerKeyLoading: false });
    }
  }

  // Again for another user only, not at every render.
  useEffect(() => void loadProviderKeys(), [userId]);

  /** Answers are told as notices too, since the page may be left meanwhile. */
  async function run(provider: ProviderKeyProvider, done: string, failed: string, work: () => Promise<void>) {
    setFor("providerKeyBusy", provider, true);
    change({ providerKeyError: null });
    try {
      await work();
      await loadProviderKeys();
      notify("info", `${PROVIDER_KEY_LABELS[provider]} key ${done}.`);
    } catch (error) {
      const message = serviceMessageOf(error, failed);
      change({ providerKeyError: message });
      notify("error", message);
    } finally {
      setFor("providerKeyBusy", provider, false);
    }
  }

  return {
    ...state,
    providerKeyMap: new Map(state.providerKeys.map((status) => [status.provider, status])),
    hasStoredProviderKeys: state.providerKeys.some(({ configured }) => configured),
    providerLabel: PROVIDER_KEY_LABELS,
    setProviderKeysExpanded: (providerKeysExpanded: boolean) => change({ providerKeysExpanded }),
    setProviderKeyError: (providerKeyError: string | null) => change({ providerKeyError }),
    loadProviderKeys,
    handleProviderKeyInput: (provider: ProviderKeyProvider, text: string) =>
      setFor("providerKeyInputs", provider, text),

    async handleSaveProviderKey(provider: ProviderKeyProvider): Promise<void> {
      const key = state.providerKeyInputs[provider].trim();
      if (!key) return;
      await run(provider, "saved", "Unable to save provider key.", async () => {
        await getAgentApiService().updateProviderKey(provider, key);
        setFor("providerKeyInputs", provider, "");
        // Where the service has no model of its own, the key is there to be used.
        if (readModelPresetsState().presetsUnavailable) updateUserSettings({ [BYOK_SETTING_KEYS[provider]]: true });
      });
    },

    handleDeleteProviderKey: (provider: ProviderKeyProvider): Promise<void> =>
      run(provider, "removed", "Unable to remove provider key.", async () => {
        await getAgentApiService().deleteProviderKey(provider);
        updateUserSettings({ [BYOK_SETTING_KEYS[provider]]: false });
      }),
  };
}
