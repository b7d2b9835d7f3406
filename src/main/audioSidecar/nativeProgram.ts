import { join, resolve } from "node:path";
import type { DesktopApp } from "@corvane/desktop";
import { isPathContainedInRoot } from "../paths/isPathContainedInRoot.ts";

// The studio's own programs. They are started by launchers, which a checkout holds where a compiler would put a program,
// and a build for users in its resources.

interface NativeProgram {
  name: string;
  /** The environment variable that names another place. */
  overrideVariable: string;
}

export interface LocateContext {
  /** A build for users. */
  isPackaged: boolean;
  appPath: string;
  resourcesPath: string;
  platform?: NodeJS.Platform;
  env?: NodeJS.ProcessEnv;
}

export function locateContextOf(app: Pick<DesktopApp, "isPackaged" | "path">): LocateContext {
  const appPath = join(import.meta.dirname, "..", "..", "..");
  return { isPackaged: app.isPackaged, appPath, resourcesPath: app.isPackaged ? app.path("resources") : appPath };
}

/** A build for users starts nothing from outside its resources, whatever its environment says. */
export function resolveNativeProgram(
  { name, overrideVariable }: NativeProgram,
  { isPackaged, appPath, resourcesPath, platform = process.platform, env = process.env }: LocateContext,
): string {
  const override = env[overrideVariable]?.trim();
  if (override && (!isPackaged || isPathContainedInRoot(resourcesPath, override))) return resolve(override);
  const file = nativeProgramFile(name, platform);
  return isPackaged ? join(resourcesPath, name, file) : join(appPath, "native", name, "target", "release", file);
}

function nativeProgramFile(name: string, platform: NodeJS.Platform = process.platform): string {
  return platform === "win32" ? `${name}.cmd` : name;
}

export interface Command {
  command: string;
  args: string[];
}

/** Windows starts a batch file only through its shell, so there the launcher's work is done here. */
export function nativeProgramCommand(launcher: string): Command {
  if (!launcher.toLowerCase().endsWith(".cmd")) return { command: launcher, args: [] };
  return { command: process.execPath, args: [resolve(launcher, "..", "..", "..", "src", "main.ts")] };
}
