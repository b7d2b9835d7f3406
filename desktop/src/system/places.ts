import { execFileSync } from "node:child_process";
import { readFileSync } from "node:fs";
import { homedir } from "node:os";
import { join } from "node:path";

/** How each system calls them where it writes down their places. */
const USER_FOLDERS = {
  desktop: { linux: "XDG_DESKTOP_DIR", windows: "Desktop", atFirst: "Desktop" },
  downloads: { linux: "XDG_DOWNLOAD_DIR", windows: "{374DE290-123F-4565-9164-39C4925E467B}", atFirst: "Downloads" },
  documents: { linux: "XDG_DOCUMENTS_DIR", windows: "Personal", atFirst: "Documents" },
  music: { linux: "XDG_MUSIC_DIR", windows: "My Music", atFirst: "Music" },
};

/** One of the user's folders, which people move: each system writes down where to. */
export function userFolder(name: keyof typeof USER_FOLDERS): string {
  const { linux, windows, atFirst } = USER_FOLDERS[name];
  const home = homedir();
  try {
    if (process.platform === "linux") {
      const config = readFileSync(join(process.env.XDG_CONFIG_HOME || join(home, ".config"), "user-dirs.dirs"), "utf8");
      const folder = new RegExp(`^${linux}="(.*)"$`, "m").exec(config)?.[1].replace("$HOME", home);
      if (folder?.startsWith("/")) return folder;
    }
    if (process.platform === "win32") {
      const key = "HKCU\\Software\\Microsoft\\Windows\\CurrentVersion\\Explorer\\User Shell Folders";
      const answer = execFileSync("reg.exe", ["query", key, "/v", windows], { encoding: "utf8", windowsHide: true });
      const folder = /REG_\w+\s+(.*?)\s*$/m.exec(answer)?.[1];
      if (folder) return folder.replaceAll(/%([^%]+)%/g, (whole, name) => process.env[name] ?? whole);
    }
  } catch {
    // Nothing is written down: the folder is where it was at first.
  }
  return join(home, atFirst);
}
