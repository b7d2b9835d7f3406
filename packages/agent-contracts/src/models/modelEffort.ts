import type { EffortLevel, ModelEffortSpec } from "./effortLevels.ts";
import { ALL_MODELS } from "./modelTable.ts";

export const MODEL_EFFORT: Readonly<Record<string, ModelEffortSpec>> = Object.freeze(
  Object.fromEntries(Object.entries(ALL_MODELS).flatMap(([id, { effort }]) => (effort ? [[id, effort]] : []))),
);

/** Model ids of stored choices, and what each is read as now. */
export const LEGACY_MODEL_ALIASES: Readonly<Record<string, string>> = Object.freeze({
  "openai/gpt-5.2": "openai/gpt-5.4",
});

export const AUDIO_INPUT_MODELS: ReadonlySet<string> = new Set(
  Object.keys(ALL_MODELS).filter((id) => ALL_MODELS[id]?.hearsAudio),
);

export function canonicalModelId(id: string): string {
  return Object.hasOwn(LEGACY_MODEL_ALIASES, id) ? LEGACY_MODEL_ALIASES[id] : id;
}

export function getModelEffortSpec(id: string): ModelEffortSpec | undefined {
  const canonical = canonicalModelId(id);
  return Object.hasOwn(MODEL_EFFORT, canonical) ? MODEL_EFFORT[canonical] : undefined;
}

/** The level that a request runs at: the requested one when the model accepts it, else the model's default. */
export function resolveModelEffort(id: string, requested?: EffortLevel): EffortLevel | undefined {
  const spec = getModelEffortSpec(id);
  return requested && spec?.levels.includes(requested) ? requested : spec?.default;
}

export function modelAcceptsAudioInput(id: string): boolean {
  return AUDIO_INPUT_MODELS.has(canonicalModelId(id));
}
