import { readFileSync } from "node:fs";
import { stripTypeScriptTypes } from "node:module";

/**
 * Joins modules of this folder into one classic script, which runs before everything else in a document; a module would
 * run too late. Each file stands after those it imports, and no two declare the same name.
 */
export function classicScript(files: string[]): string {
  const warn = process.emitWarning;
  // Node calls the type stripper experimental, on every start, to whoever runs the studio in a terminal.
  process.emitWarning = () => {};
  try {
    const sources = files.map((file) =>
      stripTypeScriptTypes(readFileSync(new URL(`../${file}`, import.meta.url), "utf8")),
    );
    return sources
      .join("\n")
      .replaceAll(/^import\b[^;]*;$/gm, "")
      .replaceAll(/^export /gm, "");
  } finally {
    process.emitWarning = warn;
  }
}
