import type { AutomationLaneRecord } from "@corvane/project-ops";
import {
  automationTargetDisplayName,
  EFFECT_KIND_LABELS,
  isRecord,
  lookupEffectParamSpec,
  lookupInstrumentParamSpec,
  type ParamSpecContext,
  type TrackEffectKind,
} from "@corvane/sound-catalog";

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
  ...EFFECT_KIND_LABELS,
  wet: "Mix",
  frequencyHz: "Rate",
  lfo1: "LFO 1",
  lfo2: "LFO 2",
  ampEnv: "Amp envelope",
  env2: "Envelope 2",
  env3: "Envelope 3",
  modMatrix: "Modulation",
  slopeDbOct: "Slope",
};

/**
 * A field without a name of its own is called what the code calls it, without the unit that stands behind its value:
 * `"Pre Delay"`.
 */
export function fieldLabel(key: string): string {
  if (Object.hasOwn(FIELD_LABELS, key)) return FIELD_LABELS[key]!;
  const name = key.replace(/(?<=[a-z0-9])(Db|Hz|Ms|Seconds|Beats|Cents|Semitones|Deg)$/, "");
  const words = name.replace(/([a-z0-9])([A-Z])/g, "$1 $2").replaceAll("_", " ");
  return words.slice(0, 1).toUpperCase() + words.slice(1);
}

/** What the studio calls the parameter: `"Delay Mix"`. Anything else is named with what it lies in: `"Delay · Damping"`. */
export function fieldPathLabel(path: readonly string[]): string {
  const [field = "", ...inner] = path.filter((key) => key !== "synthPatch");
  if (field === "effects") {
    const [kind, param = ""] = inner;
    return lookupEffectParamSpec(kind as TrackEffectKind, param)?.displayName ?? inner.map(fieldLabel).join(" · ");
  }
  const spec = field === "instrumentSource" ? lookupInstrumentParamSpec("synth", inner.join(".")) : undefined;
  return spec?.displayName ?? [field, ...inner].map(fieldLabel).join(" · ");
}

/** Of a lane that is gone, nobody knows any more which device it moved: most are synthesizers. */
export function automationLaneTitle(target: unknown, context: ParamSpecContext = { deviceKind: "synth" }): string {
  if (!isRecord(target)) return "Automation";
  if (target.kind === "master") return "Master volume automation";
  if (target.kind === "midi") return `CC ${target.controller} automation`;
  const name = automationTargetDisplayName(target as AutomationLaneRecord["target"], context);
  return `${name === "Automation" ? fieldLabel(String(target.param ?? "")) : name} automation`.trim();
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
