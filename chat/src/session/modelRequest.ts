import { type EffortLevel, getModelEffortSpec } from "@corvane/agent-contracts";

/** Which model the user wants, and which one that is, as far as the page knows. */
export interface ModelRequest {
  readonly model?: string;
  readonly reasoningEffort?: EffortLevel;
  readonly effortPreset?: string;
  readonly resolvedModel?: string;
}

export type ModelRequestFields = Pick<ModelRequest, "model" | "reasoningEffort" | "effortPreset">;

/** As a request's body takes it: a model, else a preset, else neither, and the service chooses. */
export function toModelRequestFields({ model, reasoningEffort, effortPreset }: ModelRequest): ModelRequestFields {
  const name = model?.trim();
  if (name) return { model: name, ...(reasoningEffort && { reasoningEffort }) };
  return effortPreset ? { effortPreset } : {};
}

export const withResolvedModel = <Fields extends object>(
  fields: Fields,
  resolvedModel: string | null | undefined,
): Fields & { readonly resolvedModel?: string } => (resolvedModel ? { ...fields, resolvedModel } : fields);

/** Undefined when the model doesn't think at that level. */
export const supportedReasoningLevel = (model: string, level: EffortLevel | undefined): EffortLevel | undefined =>
  level && getModelEffortSpec(model)?.levels.includes(level) ? level : undefined;
