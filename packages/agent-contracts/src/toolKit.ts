import type { z } from "zod";
import type { ToolName } from "./toolNames.ts";

/**
 * How a call runs: at once, as a whole inside the project's mutation queue, with only its commit inside that queue,
 * or waiting for the user first. Only the last three may commit project changes.
 */
export type ToolStrategy = "unqueued" | "queued" | "prepare-then-queue" | "user-mediated";

type ToolWriteScope = "project" | "library" | "ephemeral" | "none";

export type ToolCard =
  | { kind: "hidden" }
  | { kind: "inspect"; label: string; progress: string }
  | {
      kind: "mutation";
      label: string;
      progress: string;
      /** What the finished card leads with, when not the tracks or clips that changed. */
      summary?: "musical" | "lanes";
      notePreview?: true;
    }
  | {
      kind: "custom";
      label: string;
      progress: string;
      layout?: "singleton";
    };

/** The switches that shape what the model is offered. */
export interface AgentToolFeatures {
  soundGenerationEnabled: boolean;
  audioTrackSoundGenerationEnabled: boolean;
  chatAttachments: boolean;
  audioAttachments: boolean;
}

export interface ToolCallVariant {
  kind: string;
  input: unknown;
}

interface ToolProviderHints {
  flattenOperationsItems?: boolean;
  /** Top-level fields whose object or list a model may send as JSON text. */
  repairStringifiedFields?: readonly string[];
}

export interface ToolDefinition {
  name: ToolName;
  order: number;
  strategy: ToolStrategy | Readonly<Record<string, ToolStrategy>>;
  variant?: (input: unknown) => ToolCallVariant;
  writes: ToolWriteScope;
  endsTurn?: true;
  card: ToolCard;
  provider?: ToolProviderHints;
  /** Accepts every form of the input, also those that the model is not offered. */
  inputSchema: z.ZodType;
  modelInputSchema?: (features: AgentToolFeatures) => z.ZodType;
  available?: (features: AgentToolFeatures) => boolean;
  description: string | ((features: AgentToolFeatures) => string);
}

export function defineTool<const Definition extends ToolDefinition>(definition: Definition): Definition {
  return definition;
}

export function resolveToolStrategy(definition: ToolDefinition, variant?: ToolCallVariant): ToolStrategy {
  const { strategy } = definition;
  if (typeof strategy === "string") return strategy;
  const kind = variant?.kind;
  if (kind !== undefined && Object.hasOwn(strategy, kind)) return strategy[kind];
  throw new Error(`${definition.name} has no strategy for variant ${kind}`);
}

export function toolWritesDurableState(definition: ToolDefinition): boolean {
  return definition.writes === "project" || definition.writes === "library";
}
