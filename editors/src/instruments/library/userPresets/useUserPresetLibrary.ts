/*
 * Gives views the user's presets in the forms they need: as selector options, by id and as a set
 * of owned ids. The data comes from a store outside React that all views share, and the derived
 * forms are rebuilt only when the list of envelopes is replaced.
 */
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
  // Views that mount together share one first load. Its failure is logged here, since an effect
  // has no caller to tell.
  useEffect(() => void ensureUserPresetLibraryLoaded().catch(reportUnreadableLibrary), []);
  const derived = useMemo(
    () => ({
      options: userPresetOptions(envelopes),
      byId: new Map(envelopes.map((envelope) => [envelope.id, envelope])) as ReadonlyMap<string, UserPresetEnvelope>,
      ownedIds: new Set(envelopes.map(({ id }) => id)) as ReadonlySet<string>,
    }),
    [envelopes],
  );
  return { envelopes, ...derived, error, refresh: refreshUserPresetLibrary };
}

const SAVED_AT = new Intl.DateTimeFormat("en-US", {
  month: "short",
  day: "numeric",
  hour: "numeric",
  minute: "2-digit",
  second: "2-digit",
});

/** Presets that share a name also say when they were saved. */
export function userPresetOptions(envelopes: readonly UserPresetEnvelope[]): readonly InstrumentOption[] {
  // Of two presets named "Pad" and one named "Bass", both "Pad" options get a time and "Bass" gets
  // none.
  const sameNamed = Map.groupBy(envelopes, ({ name }) => name);
  return envelopes.map((envelope) => {
    const option = userPresetOption(envelope);
    const isAlone = sameNamed.get(envelope.name)!.length === 1;
    return isAlone ? option : { ...option, savedAt: SAVED_AT.format(new Date(envelope.updatedAt)) };
  });
}

/**
 * The fields after the spread replace the built-in defaults. The preset's own category goes into
 * factoryCategory, which is the field that orderSynthOptions filters by, and is left out when
 * there is none.
 */
export const userPresetOption = ({ id, name, category }: UserPresetEnvelope): InstrumentOption => ({
  ...BUILT_IN_SOUND,
  id,
  instrumentId: id,
  label: name,
  category: "misc",
  isUserPreset: true,
  ...(category && { factoryCategory: category }),
});
