import { OWN_KEY_SETTINGS } from "@corvane/agent-contracts";
import { whenAgentApiServiceReady } from "../api/agentApiServiceHolder.ts";
import { pageLogger } from "../log/pageLogger.ts";
import { modelPresetsStore } from "../models/modelPresetsSlice.ts";
import { getAuthenticatedUserId } from "../session/authenticatedUser.ts";
import type { PlatformAdapter } from "../session/platformAdapter.ts";
import { type CoalescingWriteQueue, createCoalescingWriteQueue } from "./coalescingWriteQueue.ts";
import { ACCOUNT_SETTINGS_DEFAULTS, type AccountSettings, accountSettingsFromRow } from "./userSettings.ts";
import { layOverSettings, type UserSettingsStore } from "./userSettingsState.ts";

type AccountPatch = Partial<AccountSettings>;

/** The settings that the hosted service keeps for whoever is signed in. */
interface AccountSettingsKeeper {
  /** Reads them anew at each call; null while nobody is signed in. */
  follow(userId: string | null): void;
  /** Saves what has been put over the settings already; while nobody is signed in, it is only shown. */
  save(patch: AccountPatch): void;
  stop(): void;
}

/** One user's time at the page. What it has begun counts for nothing once another follows. */
interface Account {
  readonly userId: string;
  readonly queue: CoalescingWriteQueue<AccountPatch>;
  /** As the service last had them, as far as that is known. */
  saved: AccountSettings | null;
  /** The newest reading, and what the service may not have known yet when it answered. */
  reading: { readonly changedKeys: Set<string> };
}

/** Until the settings are there, the defaults are shown in their place. */
const RETRY_MS = 5000;

/** They describe one choice, so a reading that is late for one of them is late for all. */
const MODEL_SELECTION_KEYS = ["selected_model", "agent_effort_preset", "agent_effort_level"] as const;

/** The service makes the model presets from these. */
const PRESET_SOURCE_KEYS: readonly (keyof AccountSettings)[] = ["agent_preset_overrides", ...OWN_KEY_SETTINGS];

export function createAccountSettings(
  store: UserSettingsStore,
  notify: PlatformAdapter["notify"],
): AccountSettingsKeeper {
  let account: Account | null = null;
  const isCurrent = (asked: Account) => asked === account && getAuthenticatedUserId() === asked.userId;

  function openAccount(userId: string): Account {
    const opened: Account = {
      userId,
      saved: null,
      reading: { changedKeys: new Set() },
      queue: createCoalescingWriteQueue({
        mayWrite: () => isCurrent(opened),
        write: (patch) => persistAccountSettings(opened, patch),
        onSaved(patch) {
          if (opened.saved) opened.saved = { ...opened.saved, ...patch };
        },
        onFailed(patch, error) {
          pageLogger.error("[UserSettings] Error persisting settings via API:", error);
          if (!isCurrent(opened)) return;
          layOverSettings(store, revertFailedAccountKeys(patch, opened));
          void load(opened);
          fetchModelPresets(opened);
          notify("error", "Couldn't save your settings. Showing the last saved values.");
        },
      }),
    };
    return opened;
  }

  async function persistAccountSettings(owner: Account, patch: AccountPatch): Promise<void> {
    const service = await whenAgentApiServiceReady();
    // Somebody else may have signed in meanwhile, and would get these settings.
    if (!isCurrent(owner)) return;
    await service.updateUserSettings(patch);
    if (isCurrent(owner) && PRESET_SOURCE_KEYS.some((key) => key in patch)) fetchModelPresets(owner);
  }

  async function load(asked: Account, { isRetry = false } = {}): Promise<void> {
    const reading = { changedKeys: new Set(asked.queue.pendingKeys()) };
    asked.reading = reading;
    const isNewest = () => isCurrent(asked) && asked.reading === reading;
    try {
      const service = await whenAgentApiServiceReady();
      if (!isNewest()) return;
      const loaded = accountSettingsFromRow((await service.getUserSettings()).settings);
      if (!isNewest()) return;
      asked.saved = loaded;
      layOverSettings(store, keepPendingAccountKeys(loaded, reading.changedKeys), { accountSettingsLoaded: true });
    } catch (error) {
      if (!isNewest()) return;
      // Without a network this goes on for hours: told each time, it would drive all else out of the log.
      if (!isRetry) pageLogger.error("[UserSettings] Error loading settings via API:", error);
      setTimeout(() => isNewest() && void load(asked, { isRetry: true }), RETRY_MS);
    }
  }

  function stop() {
    account?.queue.clear();
    account = null;
  }

  return {
    follow(userId) {
      if (userId !== (account?.userId ?? null)) {
        stop();
        account = userId === null ? null : openAccount(userId);
        layOverSettings(store, ACCOUNT_SETTINGS_DEFAULTS, { accountSettingsLoaded: false });
      }
      if (account) void load(account);
    },

    save(patch) {
      if (!account) return;
      const keys = Object.keys(patch);
      const isSelection = MODEL_SELECTION_KEYS.some((key) => key in patch);
      for (const key of isSelection ? [...keys, ...MODEL_SELECTION_KEYS] : keys) account.reading.changedKeys.add(key);
      account.queue.enqueue(patch);
    },

    stop,
  };
}

const fetchModelPresets = ({ userId }: Account) => void modelPresetsStore.getState().fetchModelPresets(userId);

/** What a reading brings, without what the user has changed since. */
const keepPendingAccountKeys = (loaded: AccountSettings, changedKeys: ReadonlySet<string>): AccountPatch =>
  Object.fromEntries(Object.entries(loaded).filter(([key]) => !changedKeys.has(key)));

/** The last saved values of what couldn't be saved, unless newer ones are about to be. */
function revertFailedAccountKeys(patch: AccountPatch, { saved, queue }: Account): AccountPatch {
  const waiting = queue.pendingKeys();
  return Object.fromEntries(Object.entries(saved ?? {}).filter(([key]) => key in patch && !waiting.has(key)));
}
