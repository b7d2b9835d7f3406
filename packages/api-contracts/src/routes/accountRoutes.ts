/*
 * Describes the routes for a user's profile, settings, provider keys, model presets and feature
 * flags, with the schema that each answer has to pass. Lists whose entries carry a choice, such as
 * a preset id or a provider, go through `listOfKnown`: an unknown choice is first read as
 * undefined by `knownOrAbsent`, and the entry is then left out. One newer entry from the service
 * therefore doesn't make the rest of the answer unreadable. Routes that change something answer
 * only an acknowledgement.
 */
import { forOwnKeySettings, OWN_KEYS, type ProviderKeyProvider } from "@corvane/agent-contracts";
import { knownOrAbsent } from "@corvane/project-ops";
import { z } from "zod";
import { apiContract } from "./apiContract.ts";
import { acknowledgementSchema, listOfKnown } from "./commonSchemas.ts";
import { knownFeatureFlags } from "./featureFlags.ts";

/**
 * The one list behind the type, the preset schema and the default preset. `agent_preset_overrides`
 * spells the same names out by hand, so a new id has to be added there as well, or zod strips its
 * override from the settings.
 */
export const AGENT_PRESET_IDS = Object.freeze(["quick", "balanced", "deep"] as const);
export type AgentPresetId = (typeof AGENT_PRESET_IDS)[number];

/**
 * Follows the keys of `OWN_KEYS`, so a provider added there is known here too. The cast is needed
 * because `Object.keys` gives plain strings.
 */
export const PROVIDER_KEY_PROVIDERS = Object.freeze(Object.keys(OWN_KEYS) as ProviderKeyProvider[]);

const presetOverride = z.object({ model: z.string(), effort: z.string().optional() });

/** What the service stores of a user's settings; the machine's own are kept on the machine. */
export const userSettingsRowSchema = z.object({
  user_id: z.string(),
  selected_model: z.string().nullable(),
  // Whether the user's own key is used for that provider.
  ...forOwnKeySettings(() => z.boolean().nullable()),
  agent_can_download_instruments: z.boolean().nullable(),
  default_models: z.array(z.string()).nullish(),
  agent_effort_preset: z.string().nullish(),
  agent_effort_level: z.string().nullish(),
  agent_preset_overrides: z
    .object({
      quick: presetOverride.optional(),
      balanced: presetOverride.optional(),
      deep: presetOverride.optional(),
    })
    .nullish(),
  updated_at: z.string(),
});

/**
 * An unknown `id` costs the preset its place in the list, while an unknown `override` only reads
 * as undefined and the preset stays.
 */
export const modelPresetSchema = z.object({
  id: knownOrAbsent(AGENT_PRESET_IDS),
  label: z.string(),
  model: z.string(),
  modelLabel: z.string(),
  effort: z.string().optional(),
  /** Whether the user has put a model of their own in its place. */
  override: knownOrAbsent(["none", "active"]),
  defaultModel: z.string().optional(),
  defaultModelLabel: z.string().optional(),
  defaultEffort: z.string().optional(),
  /** Only a service that knows of presets which this user can't choose says so. */
  available: z.boolean().default(true),
});

/** Never the key itself. */
export const providerKeyStatusSchema = z.object({
  provider: knownOrAbsent(PROVIDER_KEY_PROVIDERS),
  configured: z.boolean(),
  last4: z.string().nullish(),
  updatedAt: z.string().nullish(),
});

/** How a user shows themselves to others. */
const profileRowSchema = z.object({
  full_name: z.string().nullable(),
  avatar_url: z.string().nullable(),
});
export type ProfileRow = z.infer<typeof profileRowSchema>;

/**
 * The second argument of `listOfKnown` has to name the field read with `knownOrAbsent`, since
 * entries are dropped by that field being undefined. A profile may be null but must be present,
 * whereas `settings` may also be missing. The flags are accepted as a record of anything and then
 * reduced to the known ones, so a flag with an odd value turns off instead of failing the answer.
 */
export const accountContracts = {
  profile: apiContract({
    id: "account.profile",
    method: "GET",
    route: "/agent/profile",
    response: z.object({ profile: profileRowSchema.nullable() }),
  }),
  userSettings: apiContract({
    id: "account.userSettings",
    method: "GET",
    route: "/agent/user-settings",
    response: z.object({ settings: userSettingsRowSchema.nullish() }),
  }),
  updateUserSettings: apiContract({
    id: "account.updateUserSettings",
    method: "PATCH",
    route: "/agent/user-settings",
    response: acknowledgementSchema,
  }),
  providerKeys: apiContract({
    id: "account.providerKeys",
    method: "GET",
    route: "/agent/provider-keys",
    response: z.object({ keys: listOfKnown(providerKeyStatusSchema, "provider") }),
  }),
  updateProviderKey: apiContract({
    id: "account.updateProviderKey",
    method: "PUT",
    route: "/agent/provider-keys/:provider",
    response: acknowledgementSchema,
  }),
  deleteProviderKey: apiContract({
    id: "account.deleteProviderKey",
    method: "DELETE",
    route: "/agent/provider-keys/:provider",
    response: acknowledgementSchema,
  }),
  modelPresets: apiContract({
    id: "account.modelPresets",
    method: "GET",
    route: "/agent/model-presets",
    response: z.object({
      defaultPreset: knownOrAbsent(AGENT_PRESET_IDS),
      presets: listOfKnown(modelPresetSchema, "id"),
    }),
  }),
  featureFlags: apiContract({
    id: "account.featureFlags",
    method: "GET",
    route: "/agent/feature-flags",
    response: z.object({ flags: z.record(z.string(), z.unknown()).transform(knownFeatureFlags) }),
  }),
};
