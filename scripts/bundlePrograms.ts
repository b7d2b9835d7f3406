// Puts the studio's main process and its service into a file each, in the folder that it is given.
import { renameSync } from "node:fs";
import { dirname, join, relative } from "node:path";
import { build, type Plugin } from "vite";

/** These bring compiled code along, which they look for beside themselves. */
const LEFT_OUT = ["better-sqlite3", "koffi", "@napi-rs/keyring"];

const [folder] = process.argv.slice(2);

await Promise.all([bundle("src/main/main.ts", "studio.new.js"), bundle("service/src/main.ts", "service.new.js")]);
// Whoever finds the studio's file finds the service's as well.
for (const name of ["service", "studio"]) renameSync(join(folder, `${name}.new.js`), join(folder, `${name}.js`));

async function bundle(entry: string, file: string): Promise<void> {
  await build({
    configFile: false,
    logLevel: "error",
    plugins: [keepPlaces()],
    ssr: { noExternal: true, external: LEFT_OUT },
    build: {
      ssr: entry,
      target: "node24",
      outDir: folder,
      emptyOutDir: false,
      // What is loaded later is in there too: the next build may come while the program runs.
      rolldownOptions: { output: { entryFileNames: file, codeSplitting: false } },
    },
  });
}

/** Modules look for files beside themselves, not beside the bundle. The whole checkout may be moved. */
function keepPlaces(): Plugin {
  const urlOf = (path: string) =>
    `new URL(${JSON.stringify(relative(folder, path).replaceAll("\\", "/"))}, import.meta.url)`;
  const pathOf = (path: string) => `process.getBuiltinModule("node:url").fileURLToPath(${urlOf(path)})`;
  return {
    name: "keep-places",
    enforce: "pre",
    transform(code, id) {
      if (!id.endsWith(".ts") || id.includes("node_modules") || !code.includes("import.meta.")) return;
      const placed = code
        .replaceAll("import.meta.url", `${urlOf(id)}.href`)
        .replaceAll("import.meta.dirname", pathOf(dirname(id)))
        .replaceAll("import.meta.filename", pathOf(id));
      return { code: placed, map: null };
    },
  };
}
