/*
 * Lists folders worth suggesting, built from the user's home, music and documents folders. Nothing
 * here checks that they exist.
 */
import { join } from "node:path";
import type { DesktopApp } from "@corvane/desktop";

/** A folder where many people keep their sounds. It needn't be there. */
export interface FileBrowserSuggestionLocation {
  id: string;
  name: string;
  path: string;
}

interface UserFolders {
  home: string;
  music: string;
  documents: string;
}

export function fileBrowserSuggestionLocations(
  platform: NodeJS.Platform,
  { home, music, documents }: UserFolders,
): FileBrowserSuggestionLocation[] {
  const all = [{ id: "music", name: "Music", path: music }];
  // Other systems get the music folder alone.
  if (platform !== "darwin" && platform !== "win32") return all;
  const isMac = platform === "darwin";
  // With the home folder /Users/me, a Mac gives /Users/me/Splice/sounds. Windows starts from the
  // documents folder instead.
  return [
    { id: "splice", name: "Splice", path: join(isMac ? home : documents, "Splice", "sounds") },
    {
      id: "ableton-user-library",
      name: "Ableton User Library",
      path: join(isMac ? music : documents, "Ableton", "User Library"),
    },
    ...all,
  ];
}

/** None where the system can't say which folders the user has. */
export function suggestionLocationsOf(app: Pick<DesktopApp, "path">): FileBrowserSuggestionLocation[] {
  try {
    // If one lookup throws, there are no suggestions at all, not even the music folder.
    const folders = { home: app.path("home"), music: app.path("music"), documents: app.path("documents") };
    return fileBrowserSuggestionLocations(process.platform, folders);
  } catch {
    return [];
  }
}
