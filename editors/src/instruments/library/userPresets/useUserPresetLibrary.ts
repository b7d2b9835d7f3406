import type { UserPresetEnvelope } from "@corvane/sound-catalog";
import { useEffect, useMemo, useSyncExternalStore } from "react";
import { BUILT_IN_SOUND, type InstrumentOption } from "../catalog/instrumentOptions.ts";
import {
  ensureUserPresetLibraryLoaded,
  readUserPresetLibrary,
  refreshUserPresetLibrary,
  reportUnreadableLibrary,
  subscribeUserPresetLibrary,
} from "./userPresetLibrary.ts";

export function useUserPresetLibrary() {
  const { envelopes, error } = useSyncExternalStore(subscribeUserPresetLibrary, readUserPresetLibrary);
  useEffect(() => void ensureUserPresetLibraryLoaded().catch(reportUnreadableLibrary), []);
  const derived = useMemo(
    () => ({
      options: envelopes.map(userPresetOption),
      byId: new Map(envelopes.map((envelope) => [envelope.id, envelope])) as ReadonlyMap<string, UserPresetEnvelope>,
      ownedIds: new Set(envelopes.map(({ id }) => id)) as ReadonlySet<string>,
    }),
    [envelopes],
  );
  return { envelopes, ...derived, error, refresh: refreshUserPresetLibrary };
}

export const userPresetOption = ({ id, name, category }: UserPresetEnvelope): InstrumentOption => ({
  ...BUILT_IN_SOUND,
  id,
  instrumentId: id,
  label: name,
  category: "misc",
  isUserPreset: true,
  ...(category && { factoryCategory: category }),
});
