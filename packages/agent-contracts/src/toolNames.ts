import { TOOL_NAMES } from "./tools/names.generated.ts";

export { TOOL_NAMES };

export type ToolName = (typeof TOOL_NAMES)[number];

/** Every tool's name under itself, for texts that mention tools. */
export const TOOL = Object.freeze(Object.fromEntries(TOOL_NAMES.map((name) => [name, name]))) as {
  readonly [Name in ToolName]: Name;
};

export const TOOL_NAME_SET: ReadonlySet<string> = new Set(TOOL_NAMES);

export function isToolName(value: unknown): value is ToolName {
  return typeof value === "string" && TOOL_NAME_SET.has(value);
}

/** Tools that no longer exist; stored conversations still hold calls of them. */
export const RETIRED_TOOL_NAMES = Object.freeze(["read_arrangement", "read_clip", "read_track"] as const);

export type RetiredToolName = (typeof RETIRED_TOOL_NAMES)[number];

export function isRetiredToolName(name: unknown): name is RetiredToolName {
  return (RETIRED_TOOL_NAMES as readonly unknown[]).includes(name);
}
