import { spawn } from "node:child_process";
import { asRoot } from "./browserProcess.ts";

/**
 * Shows a page of the web where the system can't open it, as for root, whose browser needs a switch that the system
 * doesn't know. It has a profile of its own, so that it shares nothing with the application's window.
 */
export function openPage(program: string, profile: string, url: string): Promise<void> {
  return new Promise((resolve, reject) => {
    const child = spawn(program, [`--user-data-dir=${profile}`, "--no-first-run", "--test-type", ...asRoot(), url], {
      stdio: "ignore",
      detached: true,
    });
    child.on("error", reject);
    child.on("spawn", () => {
      child.unref();
      resolve();
    });
  });
}
