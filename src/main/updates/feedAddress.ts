import { readFileSync } from "node:fs";
import { join } from "node:path";
import type { UpdateChannel } from "@corvane/agent";
import type { DesktopApp } from "@corvane/desktop";

type Build = Pick<DesktopApp, "isPackaged" | "path">;

/** Null where no feed is set, or no safe one for an installed studio: it never looks for updates. */
export function resolveUpdateUrl(app: Build, environment: NodeJS.ProcessEnv = process.env): string | null {
  if (app.isPackaged) {
    if (environment.UPDATE_URL) console.warn("[updates] Ignoring UPDATE_URL in packaged app; using bundled feed");
    return safeFeed(readPackagedUpdateConfig(app)?.url);
  }
  return environment.UPDATE_URL || readDevelopmentFeed() || null;
}

/** On any other road, whoever sits on it could hand the studio a release of their own. */
function safeFeed(url: string | undefined): string | null {
  if (!url) return null;
  if (URL.parse(url)?.protocol === "https:") return url;
  console.error("[updates] The update feed is not used: its address does not begin with https:");
  return null;
}

interface PackagedUpdateConfig {
  url?: string;
  channel?: string;
}

/** What the package was built with. */
export function readPackagedUpdateConfig(app: Build): PackagedUpdateConfig | null {
  const path = join(resourcesDirectory(app), "app-update.yml");
  let text: string;
  try {
    text = readFileSync(path, "utf8");
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === "ENOENT")
      console.warn("[updates] app-update.yml not found at:", path);
    else console.error("[updates] Failed to read app-update.yml:", error);
    return null;
  }
  const config = { url: readSetting(text, "url"), channel: readSetting(text, "channel") };
  if (!config.url) console.warn("[updates] app-update.yml found but missing url field");
  return config;
}

export function resolvePackagedUpdateChannel(app: Build): UpdateChannel {
  return app.isPackaged && readPackagedUpdateConfig(app)?.channel === "nightly" ? "nightly" : "stable";
}

function resourcesDirectory(app: Build): string {
  try {
    return app.path("resources");
  } catch {
    return join(process.execPath, "..", "..", "Resources");
  }
}

/** Of a file that is a plain list of settings, each on its line. */
function readSetting(text: string, name: string): string | undefined {
  const line = text.split(/\r?\n/).find((line) => line.startsWith(`${name}:`));
  const value = line
    ?.slice(name.length + 1)
    .replace(/\s#.*$/, "")
    .trim();
  return value?.replace(/^(["'])(.*)\1$/, "$2") || undefined;
}

/** The one that the package manifest names for publishing. */
function readDevelopmentFeed(): string | undefined {
  try {
    const { build } = JSON.parse(readFileSync("package.json", "utf8"));
    const url = build?.publish?.url;
    return typeof url === "string" ? url : undefined;
  } catch {
    return undefined;
  }
}
