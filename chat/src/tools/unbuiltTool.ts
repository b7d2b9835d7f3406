import { TOOL_DEFINITIONS, type ToolName } from "@corvane/agent-contracts";
import { type ClientToolEntry, defineClientTool, type ToolResults } from "./clientTool.ts";

/** Holds the place of a tool that has no body yet: it says so, and changes nothing. */
export function defineUnbuiltTool(tool: ToolName, results: ToolResults<never>): ClientToolEntry {
  const refuse = () => {
    throw new Error(`${tool} is not available in this version of the studio.`);
  };
  const { strategy } = TOOL_DEFINITIONS[tool];
  const run =
    typeof strategy === "string" ? refuse : Object.fromEntries(Object.keys(strategy).map((kind) => [kind, refuse]));
  return defineClientTool({ tool, run, results } as ClientToolEntry<never>);
}
