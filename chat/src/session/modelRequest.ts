import { type EffortLevel, getModelEffortSpec } from "@corvane/agent-contracts";

export const withResolvedModel = <Fields extends object>(
  fields: Fields,
  resolvedModel: string | null | undefined,
): Fields & { readonly resolvedModel?: string } => (resolvedModel ? { ...fields, resolvedModel } : fields);

/** Undefined when the model doesn't think at that level. */
export const supportedReasoningLevel = (model: string, level: EffortLevel | undefined): EffortLevel | undefined =>
  level && getModelEffortSpec(model)?.levels.includes(level) ? level : undefined;
