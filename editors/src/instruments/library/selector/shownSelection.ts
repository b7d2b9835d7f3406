import { instrumentBaseId } from "@corvane/page/appState";
import { getSynthFactoryPreset, isUserPresetId } from "@corvane/sound-catalog";
import type { InstrumentOption } from "../catalog/instrumentOptions.ts";
import { knownInstrumentName } from "../catalog/knownNames.ts";
import { readUserPresetLibrary } from "../userPresets/userPresetLibrary.ts";

/** For one that the library doesn't have, or not yet: it was deleted, or made on another computer. */
export const UNKNOWN_USER_PRESET_NAME = "User preset";

interface ShownSelection {
  readonly selectedId: string;
  readonly options: readonly InstrumentOption[];
  /** As the user's library has it. */
  readonly userPresetName?: string;
}

export function selectedInstrumentLabel({ selectedId, options, userPresetName }: ShownSelection): string {
  const option = options.find(({ id }) => id === selectedId);
  if (option) return option.label;
  if (isUserPresetId(selectedId)) return userPresetName ?? UNKNOWN_USER_PRESET_NAME;
  if (selectedId === "Sine Wave") return "Init";
  return getSynthFactoryPreset(selectedId)?.name ?? knownInstrumentName(instrumentBaseId(selectedId)) ?? selectedId;
}

/** Outside the library, by what is known of the presets so far. */
export function presetLabel(presetId: string): string {
  const userPreset = readUserPresetLibrary().envelopes.find(({ id }) => id === presetId);
  return selectedInstrumentLabel({ selectedId: presetId, options: [], userPresetName: userPreset?.name });
}

/** What decides whether a choice is still on its way. */
export interface SelectionOwner {
  readonly trackId: string;
  /** What the track has. */
  readonly ownerId: string;
  readonly selectionEpoch: number;
  readonly forcedPresetId: string | null;
}

/** The chosen sound is shown until the track has it. */
export function reconcilePendingSelection(
  pendingId: string | null,
  before: SelectionOwner,
  now: SelectionOwner,
): string | null {
  if (now.trackId !== before.trackId) return null;
  const pending = now.selectionEpoch === before.selectionEpoch ? pendingId : now.forcedPresetId;
  return pending === now.ownerId ? null : pending;
}

/** Names a row for assistive technology, which allows no spaces. */
export function instrumentOptionElementId(optionId: string): string {
  const name = optionId
    .replace(/[^A-Za-z0-9_.:-]+/g, "-")
    .replace(/-+/g, "-")
    .replace(/^-|-$/g, "");
  return `instrument-option-${name || "unknown"}`;
}
