import {
  type AgentToolFeatures,
  chatAttachmentsOfMessage,
  TOOL_DEFINITIONS,
  type ToolDefinition,
} from "@corvane/agent-contracts";
import { isRecord } from "@corvane/sound-catalog";
import { jsonSchema, type ToolSet, tool, type UIMessage } from "ai";
import { z } from "zod";
import { describeForms, mergeForms, type ObjectSchema } from "./mergeForms.ts";

/** This service makes sounds itself, and takes attachments. */
const ALL_FEATURES: AgentToolFeatures = {
  soundGenerationEnabled: true,
  audioTrackSoundGenerationEnabled: true,
  chatAttachments: true,
  audioAttachments: true,
};

const definitionsFor = (features: AgentToolFeatures) =>
  Object.values<ToolDefinition>(TOOL_DEFINITIONS).filter(({ available }) => available?.(features) ?? true);

/** They have no body: the studio's page runs them, and checks their input strictly. */
const toolsFor = (features: AgentToolFeatures): ToolSet =>
  Object.fromEntries(
    definitionsFor(features).map((definition) => {
      const { description, inputSchema } = modelFormOf(definition, features);
      // Otherwise a provider may demand every field that can be left out.
      return [definition.name, tool({ description, strict: false, inputSchema: jsonSchema<unknown>(inputSchema) })];
    }),
  );

/** Some servers write a grammar from the tools' schemas, and refuse every question when it repeats anything more often. */
const MAX_TOLD_LENGTH = 1000;

/** Every tool that a chat may have used. */
export const ALL_TOOLS = toolsFor(ALL_FEATURES);
const WITHOUT_AUDIO_FILES = toolsFor({ ...ALL_FEATURES, audioAttachments: false });
const WITHOUT_FILES = toolsFor({ ...ALL_FEATURES, audioAttachments: false, chatAttachments: false });

/** The agent's tools for a model. What is for attached files alone is offered once the chat has some. */
export function offeredTools(messages: readonly UIMessage[]): ToolSet {
  const files = messages.flatMap(chatAttachmentsOfMessage);
  if (files.length === 0) return WITHOUT_FILES;
  return files.some(({ kind }) => kind === "audio") ? ALL_TOOLS : WITHOUT_AUDIO_FILES;
}

function modelFormOf(
  definition: ToolDefinition,
  features: AgentToolFeatures,
): { description: string; inputSchema: ObjectSchema } {
  const { description, modelInputSchema, inputSchema, provider } = definition;
  const text = typeof description === "string" ? description : description(features);
  const { $schema: _, ...schema } = z.toJSONSchema(modelInputSchema?.(features) ?? inputSchema, {
    io: "input",
    target: "draft-7",
    unrepresentable: "any",
    // The page checks them, and takes a track's name for its id.
    override: ({ jsonSchema }) => {
      delete jsonSchema.pattern;
      if (Number(jsonSchema.maxLength) > MAX_TOLD_LENGTH) delete jsonSchema.maxLength;
    },
  }) as ObjectSchema;
  const forms = schema.anyOf ?? schema.oneOf;
  if (forms) return { description: `${text}\n${describeForms("The input", forms)}`, inputSchema: mergeForms(forms) };

  const { operations } = schema.properties ?? {};
  const itemForms = provider?.flattenOperationsItems && (operations.items?.anyOf ?? operations.items?.oneOf);
  if (!itemForms) return { description: text, inputSchema: schema };
  const properties = { ...schema.properties, operations: { ...operations, items: mergeForms(itemForms) } };
  return {
    description: `${text}\n${describeForms("Each of the operations", itemForms)}`,
    inputSchema: { ...schema, properties },
  };
}

/** Some models send an object or a list as text in fields where they shouldn't, or the whole input. */
export const TOOL_INPUT_REPAIRS = Object.fromEntries(
  definitionsFor(ALL_FEATURES).map(({ name, provider }) => [
    name,
    (input: unknown) => repairFields(parsedObject(input) ?? input, provider?.repairStringifiedFields ?? []),
  ]),
);

function repairFields(input: unknown, fields: readonly string[]): unknown {
  if (!isRecord(input)) return input;
  const repaired = fields.flatMap((field) => {
    const value = parsedObject(input[field]);
    return value ? [[field, value]] : [];
  });
  return { ...input, ...Object.fromEntries(repaired) };
}

function parsedObject(value: unknown): object | undefined {
  if (typeof value !== "string") return undefined;
  try {
    const parsed: unknown = JSON.parse(value);
    return typeof parsed === "object" && parsed !== null ? parsed : undefined;
  } catch {
    return undefined;
  }
}
