// The first step of `npm start` and `npm test`. It runs before anything is installed, on whatever Node the machine
// has, so it is plain JavaScript and uses nothing but Node itself. Then it hands over to the script that it is given, on
// the Node that was just installed: a shell would go on with the one that it found first.
import { spawnSync } from "node:child_process";
import { existsSync, statSync } from "node:fs";
import { dirname, join } from "node:path";
import { fileURLToPath } from "node:url";
import { findBrowser } from "../desktop/src/findBrowser.mjs";

process.chdir(join(dirname(fileURLToPath(import.meta.url)), ".."));

if (Number(process.versions.node.split(".")[0]) < 20) {
  stop(`Corvane Studio needs Node.js 20 or later to install itself; this is ${process.version}.`);
}
if (!isInstalled()) installPackages();
if (!findBrowser()) installBrowser();

const [script, ...args] = process.argv.slice(2);
const node = join("node_modules", "node", "bin", process.platform === "win32" ? "node.exe" : "node");
process.exit(spawnSync(node, [script, ...args], { stdio: "inherit" }).status ?? 1);

function isInstalled() {
  const installed = "node_modules/.package-lock.json";
  return existsSync(installed) && statSync(installed).mtimeMs >= statSync("package-lock.json").mtimeMs;
}

function installPackages() {
  console.log("Installing the studio's packages. This takes a minute the first time.");
  const npm = run("npm", ["ci", "--no-audit", "--no-fund", "--loglevel=error"]);
  if (npm.status === 0) return;
  if (/ENOTFOUND|EAI_AGAIN|ECONNREFUSED|ECONNRESET|ENETUNREACH|ETIMEDOUT/.test(npm.output)) {
    stop("The packages could not be fetched: the npm registry can't be reached. Check the network and try again.");
  }
  stop("The packages could not be installed; npm says why above.");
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
  const install = run("apt-get", ["install", "-y", "-qq", "--no-install-recommends", "chromium"], quiet);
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
