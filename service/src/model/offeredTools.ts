import { type AgentToolFeatures, TOOL_DEFINITIONS, type ToolDefinition } from "@corvane/agent-contracts";
import { isRecord } from "@corvane/sound-catalog";
import { jsonSchema, type ToolSet, tool } from "ai";
import { z } from "zod";
import { describeForms, mergeForms, type ObjectSchema } from "./mergeForms.ts";

/** This service makes sounds itself, and takes attachments. */
const FEATURES: AgentToolFeatures = {
  soundGenerationEnabled: true,
  audioTrackSoundGenerationEnabled: true,
  chatAttachments: true,
  audioAttachments: true,
};

const offered = Object.values<ToolDefinition>(TOOL_DEFINITIONS).filter(
  ({ available }) => available?.(FEATURES) ?? true,
);

/** The agent's tools for a model. They have no body: the studio's page runs them, and checks their input strictly. */
export const OFFERED_TOOLS: ToolSet = Object.fromEntries(
  offered.map((definition) => {
    const { description, inputSchema } = modelFormOf(definition);
    // Otherwise a provider may demand every field that can be left out.
    return [definition.name, tool({ description, strict: false, inputSchema: jsonSchema<unknown>(inputSchema) })];
  }),
);

function modelFormOf(definition: ToolDefinition): { description: string; inputSchema: ObjectSchema } {
  const { description, modelInputSchema, inputSchema, provider } = definition;
  const text = typeof description === "string" ? description : description(FEATURES);
  const { $schema: _, ...schema } = z.toJSONSchema(modelInputSchema?.(FEATURES) ?? inputSchema, {
    io: "input",
    target: "draft-7",
    unrepresentable: "any",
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

/** Some models send an object or a list as text in fields where they shouldn't. */
export const TOOL_INPUT_REPAIRS = Object.fromEntries(
  offered.flatMap(({ name, provider }) => {
    const fields = provider?.repairStringifiedFields;
    return fields ? [[name, (input: unknown) => repairFields(input, fields)]] : [];
  }),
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
