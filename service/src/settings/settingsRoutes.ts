/*
 * Ties the account's contracts for settings, provider keys and feature flags to the functions that
 * answer them. Each handler goes through forUsers, which hands it the user's id, so settings and
 * keys are looked up by that id and not by one from the body. What comes in is checked against a
 * schema before it's stored, and a change answers OK once it's done.
 */
import { apiContracts, FEATURE_FLAGS_OFF, PROVIDER_KEY_PROVIDERS } from "@corvane/api-contracts";
import { z } from "zod";
import type { ForUsers } from "../accounts/signedIn.ts";
import { checked, readJson } from "../http/requestBody.ts";
import { contractRoute, type Route } from "../http/router.ts";
import type { ServiceDatabase } from "../store/openDatabase.ts";
import type { ProviderKeys } from "./providerKeys.ts";
import { changeUserSettings, readUserSettings, settingsChangeSchema } from "./userSettings.ts";

const OK = { ok: true };
const providerSchema = z.enum(PROVIDER_KEY_PROVIDERS);
/**
 * Trimmed before it's measured: blanks alone count as empty, and a line break copied along with a
 * key doesn't make the store refuse it.
 */
const keySchema = z.object({ apiKey: z.string().trim().min(1).max(1024) });

export function settingsRoutes(db: ServiceDatabase, keys: ProviderKeys, forUsers: ForUsers): Route[] {
  const { userSettings, updateUserSettings, providerKeys, updateProviderKey, deleteProviderKey, featureFlags } =
    apiContracts.account;
  return [
    contractRoute(
      userSettings,
      forUsers(({ userId }) => ({ settings: readUserSettings(db, userId) })),
    ),
    contractRoute(
      updateUserSettings,
      forUsers(async ({ request, userId }) => {
        changeUserSettings(db, userId, await readJson(request, settingsChangeSchema));
        return OK;
      }),
    ),
    contractRoute(
      providerKeys,
      forUsers(({ userId }) => ({ keys: keys.list(userId) })),
    ),
    contractRoute(
      updateProviderKey,
      forUsers(async ({ request, userId, params }) => {
        // An unknown provider is turned down before the body is read.
        const provider = checked(providerSchema, params.provider);
        await keys.write(userId, provider, (await readJson(request, keySchema)).apiKey);
        return OK;
      }),
    ),
    contractRoute(
      deleteProviderKey,
      forUsers(async ({ userId, params }) => {
        await keys.remove(userId, checked(providerSchema, params.provider));
        return OK;
      }),
    ),
    contractRoute(
      featureFlags,
      forUsers(() => ({ flags: FEATURE_FLAGS_OFF })),
    ),
  ];
}
