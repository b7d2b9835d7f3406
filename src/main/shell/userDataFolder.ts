import { homedir } from "node:os";
import { join } from "node:path";

/** Where each system keeps what a program stores for its user. */
export function userDataFolder(
  environment: NodeJS.ProcessEnv = process.env,
  platform: NodeJS.Platform = process.platform,
): string {
  if (platform === "win32") return join(environment.APPDATA || join(homedir(), "AppData", "Roaming"), "Corvane Studio");
  if (platform === "darwin") return join(homedir(), "Library", "Application Support", "Corvane Studio");
  return join(environment.XDG_DATA_HOME || join(homedir(), ".local", "share"), "corvane-studio");
}
