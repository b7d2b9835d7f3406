/*
 * Reads the time signature that applies to a view, as normalized text or as a parsed meter, and
 * keeps one parsed meter per signature for as long as the module lives.
 */
import { type MeterInfo, normalizeTimeSignature, parseMeterInfo } from "@corvane/midi-shared";
import type { AppView } from "../../../appState/appView.ts";

type MeterView = Pick<AppView, "activeCompositionSettings">;

export const getActiveTimeSignature = ({ activeCompositionSettings }: MeterView): string =>
  normalizeTimeSignature(activeCompositionSettings.timeSignature);

/** Also for a project that is listed and not open. */
export function getProjectTimeSignature(view: MeterView & Pick<AppView, "projects">, projectId: string): string {
  const listed = view.projects.find(({ id }) => id === projectId);
  // Trimming comes first, so a setting of nothing but spaces also falls back to the listed
  // project's signature.
  return normalizeTimeSignature(view.activeCompositionSettings.timeSignature?.trim() || listed?.timeSignature);
}

/**
 * knownScript in projectScript.ts compares meters with ===, so a newly parsed object for an equal
 * signature would not count as the same meter.
 */
const meters = new Map<string, MeterInfo>();

/** The same object for the same time signature. */
export function getActiveMeter(view: MeterView): MeterInfo {
  const timeSignature = getActiveTimeSignature(view);
  const known = meters.get(timeSignature);
  if (known) return known;
  const meter = parseMeterInfo(timeSignature);
  meters.set(timeSignature, meter);
  return meter;
}
