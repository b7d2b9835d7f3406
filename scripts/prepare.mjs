// The first step of `npm start` and `npm test`. It runs before anything is installed, on whatever Node the machine
// has, so it is plain JavaScript and uses nothing but Node itself. Then it goes on with the script that it is given.
import { spawn, spawnSync } from "node:child_process";
import { existsSync, readFileSync, realpathSync, statSync } from "node:fs";
import module from "node:module";
import { dirname, join, resolve } from "node:path";
import { fileURLToPath, pathToFileURL } from "node:url";
import { findBrowser } from "../desktop/src/findBrowser.mjs";

process.chdir(join(dirname(fileURLToPath(import.meta.url)), ".."));

if (Number(process.versions.node.split(".")[0]) < 20) {
  stop(`Corvane Studio needs Node.js 20 or later to install itself; this is ${process.version}.`);
}
const node = join("node_modules", "node", "bin", process.platform === "win32" ? "node.exe" : "node");
const runsOnOwnNode = existsSync(node) && realpathSync(node) === realpathSync(process.execPath);
if (!isInstalled()) installPackages();
if (!findBrowser()) installBrowser();

const [script, ...args] = process.argv.slice(2);
// Halves the time that the studio's own code takes to load, from the second start on.
const compiled = join("node_modules", ".cache", "compiled");
if (!existsSync(node)) stop('The studio\'s own Node.js is missing. Delete the folder "node_modules" and try again.');
if (runsOnOwnNode) await goOn();
else goOnWith(node);

async function goOn() {
  process.argv = [process.execPath, resolve(script), ...args];
  module.enableCompileCache(compiled);
  await import(pathToFileURL(script).href);
}

/**
 * The shell that began with another Node would stay with it, also when the project's own has been installed meanwhile.
 * @param {string} program
 */
function goOnWith(program) {
  const env = { ...process.env, NODE_COMPILE_CACHE: resolve(compiled) };
  const child = spawn(program, [script, ...args], { stdio: "inherit", env });
  // The terminal sends these to both, and the script may have something to end first.
  for (const signal of ["SIGINT", "SIGHUP"]) process.on(signal, () => {});
  process.on("SIGTERM", () => child.kill());
  child.on("exit", (code) => process.exit(code ?? 1));
}

function isInstalled() {
  const installed = "node_modules/.package-lock.json";
  return existsSync(installed) && statSync(installed).mtimeMs >= statSync("package-lock.json").mtimeMs;
}

function installPackages() {
  console.log("Installing the studio's packages. This takes a minute the first time.");
  const npm = run("npm", [...installCommand(), "--no-audit", "--no-fund", "--loglevel=error"]);
  if (npm.status === 0) return;
  if (/ENOTFOUND|EAI_AGAIN|ECONNREFUSED|ECONNRESET|ENETUNREACH|ETIMEDOUT/.test(npm.output)) {
    stop("The packages could not be fetched: the npm registry can't be reached. Check the network and try again.");
  }
  stop("The packages could not be installed; npm says why above.");
}

/** On Windows nothing can delete a program that runs, and `npm ci` deletes all packages, this Node.js among them. */
function installCommand() {
  if (process.platform !== "win32" || !runsOnOwnNode) return ["ci"];
  const wanted = JSON.parse(readFileSync("package.json", "utf8")).devDependencies.node;
  if (process.version !== `v${wanted}`) {
    stop(`This version needs Node.js ${wanted} of its own. Delete the folder "node_modules" and start again.`);
  }
  return ["install", "--no-save"];
}

function installBrowser() {
  if (process.env.RAVO_CHROMIUM_PATH) {
    stop(`RAVO_CHROMIUM_PATH names "${process.env.RAVO_CHROMIUM_PATH}", which is no program that can be started.`);
  }
  const missing = "Corvane Studio shows its window with Chromium, Chrome or Edge, and none was found.";
  if (process.platform !== "linux") stop(`${missing} Install one of them and try again.`);
  if (!existsSync("/usr/bin/apt-get") || process.getuid?.() !== 0) {
    stop(`${missing} Install the package "chromium" (on Debian: sudo apt-get install chromium) and try again.`);
  }
  console.log("Installing Chromium for the studio's window. This takes a minute or two.");
  const quiet = { env: { ...process.env, DEBIAN_FRONTEND: "noninteractive" } };
  const update = run("apt-get", ["update", "-qq"], quiet);
  // Another installation, such as the system's own updates, may hold the lock for a while.
  const patient = ["-o", "DPkg::Lock::Timeout=300"];
  const install = run("apt-get", [...patient, "install", "-y", "-qq", "--no-install-recommends", "chromium"], quiet);
  if (install.status === 0 && findBrowser()) return;
  stop(
    update.status === 0
      ? "Chromium could not be installed; apt-get says why above."
      : "Chromium could not be installed: Debian's packages can't be reached. Check the network and try again.",
  );
}

/**
 * Runs a command, shows what it says on standard error, and keeps that for finding out what went wrong.
 * @param {string} command
 * @param {string[]} args
 * @param {{ env?: NodeJS.ProcessEnv }} [options]
 */
function run(command, args, options = {}) {
  const { status, stderr, error } = spawnSync(command, args, {
    stdio: ["ignore", "ignore", "pipe"],
    encoding: "utf8",
    shell: process.platform === "win32",
    ...options,
  });
  const output = error ? `${error.message}\n` : stderr;
  if (status !== 0) process.stderr.write(output);
  return { status, output };
}

/** @param {string} message @returns {never} */
function stop(message) {
  console.error(message);
  process.exit(1);
}
