/*
 * Registers a launcher as what opens a scheme's addresses for the current user, and tells whether
 * that registration is still the launcher's own. Windows keeps it in the registry, Linux in a
 * desktop entry that `xdg-mime` makes the default; on other systems both functions answer false.
 * Claiming and checking build their text with the same helpers, so a change to that text makes
 * earlier claims count as foreign until they are made again. The programs run synchronously and
 * block the caller.
 */
import { spawnSync } from "node:child_process";
import { mkdirSync, readFileSync, writeFileSync } from "node:fs";
import { homedir } from "node:os";
import { join } from "node:path";

export interface Launcher {
  program: string;
  args: string[];
}

const run = (program: string, args: string[]) => spawnSync(program, args, { encoding: "utf8", windowsHide: true });

/** Whether the system opens the scheme's addresses with this launcher. */
export function ownsScheme(scheme: string, appName: string, launcher: Launcher): boolean {
  if (process.platform === "win32") {
    // The output of `reg.exe` names the key and the value's type too, so the command is searched
    // for within it.
    return run("reg.exe", ["query", `${classKey(scheme)}\\shell\\open\\command`, "/ve"]).stdout?.includes(
      windowsCommand(launcher),
    );
  }
  if (process.platform !== "linux") return false;
  const file = desktopFile(scheme);
  // Being the default isn't enough: the file's name depends on the scheme alone, so its content is
  // compared too, which tells another program or other arguments.
  if (run("xdg-mime", ["query", "default", `x-scheme-handler/${scheme}`]).stdout?.trim() !== file) return false;
  try {
    return readFileSync(join(applicationsFolder(), file), "utf8") === desktopEntry(scheme, appName, launcher);
  } catch {
    return false;
  }
}

/** Answers whether the system agreed. macOS gives schemes only to bundled applications. */
export function claimScheme(scheme: string, appName: string, launcher: Launcher): boolean {
  if (process.platform === "win32") {
    const add = (key: string, ...value: string[]) => run("reg.exe", ["add", key, "/f", ...value]).status === 0;
    // The first refusal stops the rest, and the command is written last.
    return (
      add(classKey(scheme), "/ve", "/d", `URL:${appName}`) &&
      add(classKey(scheme), "/v", "URL Protocol", "/d", "") &&
      add(`${classKey(scheme)}\\shell\\open\\command`, "/ve", "/d", windowsCommand(launcher))
    );
  }
  if (process.platform !== "linux") return false;
  // The entry has to be there before `xdg-mime` is told its name, and a new user may not have the
  // folder yet.
  mkdirSync(applicationsFolder(), { recursive: true });
  writeFileSync(join(applicationsFolder(), desktopFile(scheme)), desktopEntry(scheme, appName, launcher));
  return run("xdg-mime", ["default", desktopFile(scheme), `x-scheme-handler/${scheme}`]).status === 0;
}

const classKey = (scheme: string): string => `HKCU\\Software\\Classes\\${scheme}`;

/**
 * Windows puts the address in place of %1. The quotes keep a path with spaces in one piece.
 */
const windowsCommand = ({ program, args }: Launcher): string =>
  [program, ...args, "%1"].map((part) => `"${part}"`).join(" ");

const applicationsFolder = (): string =>
  join(process.env.XDG_DATA_HOME || join(homedir(), ".local", "share"), "applications");

const desktopFile = (scheme: string): string => `${scheme}-handler.desktop`;

/**
 * The system puts the address in place of %u, which therefore stays outside the quotes. A part
 * such as a$b is written as "a\\$b": one backslash for the command, doubled for the file.
 */
const desktopEntry = (scheme: string, appName: string, { program, args }: Launcher): string => `[Desktop Entry]
Type=Application
Name=${appName}
Exec=${[program, ...args].map(quoted).join(" ")} %u
MimeType=x-scheme-handler/${scheme};
NoDisplay=true
Terminal=false
`;

/** By the rules of desktop entries: the file's own escapes lie over those of the command. */
const quoted = (part: string): string =>
  `"${part
    .replaceAll(/["`$\\]/g, "\\$&")
    .replaceAll("\\", "\\\\")
    .replaceAll("%", "%%")}"`;
