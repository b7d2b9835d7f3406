// Writes the list of tool names from the definitions. Descriptions take tool names from that list, so the list can't be
// made from the definitions while the package loads.
import { writeFileSync } from "node:fs";
import { TOOL_DEFINITIONS } from "./src/toolDefinitions.ts";
import type { ToolDefinition } from "./src/toolKit.ts";

const definitions: ToolDefinition[] = Object.values(TOOL_DEFINITIONS);
const names = definitions.sort((a, b) => a.order - b.order).map(({ name }) => `  "${name}",\n`);
writeFileSync(
  new URL("./src/tools/names.generated.ts", import.meta.url),
  `// Generated from the definitions by \`node packages/agent-contracts/generateNames.ts\`; not edited by hand.
export const TOOL_NAMES = [
${names.join("")}] as const;
`,
);
