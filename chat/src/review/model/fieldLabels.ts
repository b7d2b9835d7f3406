import { isRecord } from "@corvane/sound-catalog";

const FIELD_LABELS: Readonly<Record<string, string>> = {
  instrumentId: "Instrument",
  presetId: "Instrument",
  deviceKind: "Device",
  trackKind: "Track type",
  startBeat: "Start",
  lengthBeats: "Length",
  contentOffsetBeats: "Content offset",
  muted: "Mute",
  solo: "Solo",
  recordArmed: "Record armed",
  monitorEnabled: "Monitoring",
  insertOrder: "Effect order",
  orderIndex: "Position",
  colorIndex: "Color",
  bpm: "Tempo",
  tempo: "Tempo",
  timeSignature: "Time signature",
  audioState: "Audio",
  instrumentSource: "Sound",
  automationMode: "Automation mode",
  gainDb: "Gain",
  fadeInSeconds: "Fade in",
  fadeOutSeconds: "Fade out",
  trackId: "Track",
};

/** A field without a name of its own is called what the code calls it: `"Loop Enabled"`. */
export function fieldLabel(key: string): string {
  if (Object.hasOwn(FIELD_LABELS, key)) return FIELD_LABELS[key]!;
  const words = key.replace(/([a-z0-9])([A-Z])/g, "$1 $2").replaceAll("_", " ");
  return words.slice(0, 1).toUpperCase() + words.slice(1);
}

export function automationLaneTitle(target: unknown): string {
  if (!isRecord(target)) return "Automation";
  if (target.kind === "master") return "Master volume automation";
  if (target.kind === "midi") return `CC ${target.controller} automation`;
  return `${fieldLabel(String(target.param ?? ""))} automation`.trim();
}

/** In the order of the chain, without those that are switched off. */
export function enabledEffectLabels(chain: unknown): readonly string[] {
  if (!isRecord(chain) || !Array.isArray(chain.insertOrder)) return [];
  return chain.insertOrder
    .filter((key): key is string => typeof key === "string")
    .filter((key) => {
      const effect = chain[key];
      return !(isRecord(effect) && effect.enabled === false);
    })
    .map(fieldLabel);
}
