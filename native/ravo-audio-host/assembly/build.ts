// Makes core.wasm of the sources beside this file. The compiler is fetched for it and is no part of the project.
import { spawnSync } from "node:child_process";
import { fileURLToPath } from "node:url";

const COMPILER = "assemblyscript@0.28.20";
const OPTIONS = [
  ..."--optimizeLevel 3 --shrinkLevel 0 --noAssert --runtime stub".split(" "),
  ..."--enable simd --enable threads --importMemory --sharedMemory --initialMemory 1 --maximumMemory 65536".split(" "),
];

const folder = fileURLToPath(new URL(".", import.meta.url));
const compile = ["--yes", "-p", COMPILER, "asc", "index.ts", "--baseDir", folder, "--outFile", "core.wasm", ...OPTIONS];
const { status } = spawnSync("npx", compile, { stdio: "inherit", shell: process.platform === "win32" });
process.exit(status ?? 1);
