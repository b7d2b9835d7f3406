import { extractProtocolUrls } from "../shell/desktopProtocol.ts";

export const MAX_LAUNCH_URLS = 8;

/** What the studio was called for from outside, until its page takes it. */
interface LaunchIntent {
  /** Each link once, the latest last. */
  projectUrls: string[];
  /** Of the latest project bundle. */
  projectFilePath: string | undefined;
}

const intent: LaunchIntent = { projectUrls: [], projectFilePath: undefined };

/** Answers whether a project bundle was among the arguments. */
export function noteLaunchArguments(args: unknown): boolean {
  let hasProjectFile = false;
  for (const arg of Array.isArray(args) ? args : []) {
    if (typeof arg !== "string" || arg.startsWith("-")) continue;
    if (arg.includes("://")) noteProtocolUrl(arg);
    else if (noteProjectFile(arg)) hasProjectFile = true;
  }
  return hasProjectFile;
}

export function noteProtocolUrl(url: string): void {
  if (extractProtocolUrls([url]).length === 0 || intent.projectUrls.includes(url)) return;
  intent.projectUrls = [...intent.projectUrls, url].slice(-MAX_LAUNCH_URLS);
}

/** Answers whether the file is a project bundle; if so, it takes the place of one that is still waiting. */
export function noteProjectFile(path: string): boolean {
  if (!isProjectBundleLaunchPath(path)) return false;
  intent.projectFilePath = path;
  return true;
}

export const isProjectBundleLaunchPath = (path: string): boolean =>
  !path.startsWith("-") && /\.(corbundle|ravobundle)$/i.test(path);

/** Hands every link out once. */
export function takeProjectUrls(): string[] {
  const urls = intent.projectUrls;
  intent.projectUrls = [];
  return urls;
}

export const hasProjectFile = (): boolean => intent.projectFilePath !== undefined;

export function takeProjectFile(): string | undefined {
  const path = intent.projectFilePath;
  intent.projectFilePath = undefined;
  return path;
}
