import { fileURLToPath } from "node:url";

/**
 * How the service starts a program of the studio's own. Windows starts a launcher only through its shell, which would
 * take the paths apart at their spaces, so there the launcher's work is done here.
 */
export function ownProgram(
  name: "ravo-audio-host" | "ravo-encode",
  args: string[],
  platform: NodeJS.Platform = process.platform,
): [command: string, args: string[]] {
  const fileOf = (path: string) => fileURLToPath(new URL(`../../../native/${name}/${path}`, import.meta.url));
  if (platform === "win32") return [process.execPath, [fileOf("src/main.ts"), ...args]];
  return [fileOf(`target/release/${name}`), args];
}
