import { readFileSync } from "node:fs";
import { createRequire, stripTypeScriptTypes } from "node:module";
import { resolve } from "node:path";

const joined = new Map<string, string>();

/**
 * A module, with everything that it imports, as one expression whose value is what it exports. A document's first script
 * can't be a module: those wait until the document has been read.
 */
export function joinModules(entry: string): string {
  const text = joined.get(entry) ?? join(entry);
  joined.set(entry, text);
  return text;
}

function join(entry: string): string {
  const names = new Map<string, string>();
  const modules: string[] = [];

  function nameOf(file: string): string {
    const known = names.get(file);
    if (known) return known;
    const text = withoutModuleSyntax(file, nameOf);
    const name = `module${names.size}`;
    names.set(file, name);
    modules.push(`const ${name} = (() => {\n${text}\n})();`);
    return name;
  }

  const main = nameOf(entry);
  return `(() => {\n${modules.join("\n")}\nreturn ${main};\n})()`;
}

const IMPORT = /^import\s*\{([^}]*)\}\s*from "([^"]+)";$/gm;
const REEXPORT = /^export\s*(?:\*|\{([^}]*)\})\s*from "([^"]+)";$/gm;
const EXPORT = /^export (?=(?:async )?(?:function|const|let|class) (\w+))/gm;

/** Knows the forms that this system's modules are written in. */
function withoutModuleSyntax(file: string, nameOf: (file: string) => string): string {
  const require = createRequire(file);
  const moduleOf = (from: string) => nameOf(from.startsWith(".") ? resolve(file, "..", from) : require.resolve(from));
  const exported: string[] = [];
  const text = withoutTypes(readFileSync(file, "utf8"))
    .replaceAll(IMPORT, (_, names: string, from: string) => {
      return `const {${names.replaceAll(" as ", ": ")}} = ${moduleOf(from)};`;
    })
    .replaceAll(REEXPORT, (_, names: string | undefined, from: string) => {
      const source = moduleOf(from);
      if (names === undefined) exported.push(`...${source}`);
      else for (const [name] of names.matchAll(/\w+/g)) exported.push(`${name}: ${source}.${name}`);
      return "";
    })
    .replaceAll(EXPORT, (_, name: string) => {
      exported.push(name);
      return "";
    });
  return `${text}\nreturn { ${exported.join(", ")} };`;
}

function withoutTypes(source: string): string {
  const warn = process.emitWarning;
  // Node calls the type stripper experimental, on every start, to whoever runs the studio in a terminal.
  process.emitWarning = () => {};
  try {
    return stripTypeScriptTypes(source);
  } finally {
    process.emitWarning = warn;
  }
}
