/*
 * Hands forbiddenImports made-up sources as strings, so the files named need not exist. The rooms
 * and their package.json files are the real ones, read relative to the working folder.
 */
import { describe, expect, it } from "vitest";
import { forbiddenImports } from "./check-imports.ts";

describe("import directions", () => {
  it.each([
    ["packages/midi-shared/src/a.ts", 'import { x } from "@corvane/project-ops";', "never down"],
    ["packages/midi-shared/src/a.ts", 'export * from "@corvane/project-ops";', "never down"],
    ["packages/midi-shared/src/a.ts", 'import {\n  x,\n  y,\n} from "../../project-ops/src/a.ts";', "reaches out of"],
    ["packages/midi-shared/src/a.ts", 'const x = await import("left-pad");', "not among the dependencies"],
    ["packages/sound-catalog/src/a.ts", 'import "@corvane/agent-contracts";', "may import no other room"],
  ])("%s refuses %s", (file, source, reason) => {
    // Exactly one fault for each source: an import that breaks the order is not reported a second
    // time as undeclared.
    expect(forbiddenImports(file, source)).toEqual([expect.stringContaining(reason)]);
  });

  it("allows what stands above, the room itself and Node", () => {
    const source = `import a from "node:fs"; \nimport { b } from "@corvane/sound-catalog";\nimport { c } from "./c.ts";`;
    expect(forbiddenImports("packages/agent-contracts/src/a.ts", source)).toEqual([]);
  });
});
