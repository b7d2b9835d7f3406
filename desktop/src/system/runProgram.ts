import { execFile } from "node:child_process";
import { accessSync, constants } from "node:fs";
import { delimiter, join } from "node:path";

export interface ProgramResult {
  code: number;
  output: string;
  complaint: string;
}

/** Arguments go to the program as they are, never through a shell. */
export function runProgram(program: string, args: string[], input?: string): Promise<ProgramResult> {
  return new Promise((resolve) => {
    const child = execFile(program, args, { encoding: "utf8", windowsHide: true }, (error, output, complaint) => {
      const code = !error ? 0 : typeof error.code === "number" ? error.code : 127;
      resolve({ code, output, complaint: complaint.trim() || (error?.message ?? "") });
    });
    child.stdin?.on("error", () => {});
    child.stdin?.end(input);
  });
}

/** Whether a program of that name can be started by its name alone. */
export function hasProgram(name: string): boolean {
  return (process.env.PATH ?? "").split(delimiter).some((folder) => {
    try {
      accessSync(join(folder, name), constants.X_OK);
      return true;
    } catch {
      return false;
    }
  });
}

/** Passed on standard input, so that no text of ours is part of a command line. */
export const runPowerShell = (script: string): Promise<ProgramResult> =>
  runProgram("powershell.exe", ["-NoProfile", "-NonInteractive", "-STA", "-Command", "-"], `${script}\n\nexit\n`);

/** A text of any content as a PowerShell expression. PowerShell reads a script in the system's old code page. */
export const powerShellText = (text: string): string =>
  `([Text.Encoding]::UTF8.GetString([Convert]::FromBase64String('${Buffer.from(text).toString("base64")}')))`;
