/*
 * Reads and writes the clipboard through the page of a connected window first, and through command
 * line programs when the page gives no answer. Both directions share one function, which takes a
 * missing text to mean reading. Reading runs inside withPermission.
 */
import type { Desktop } from "./desktop.ts";
import type { PageConnection } from "./page/pageConnection.ts";
import type { PermissionHandlers } from "./permissions.ts";
import { hasProgram, runProgram } from "./system/runProgram.ts";

/** The window's browser reaches the clipboard while the window has the focus; without it, a program of the system does. */
export function createClipboard(
  connection: () => PageConnection | undefined,
  { withPermission }: Pick<PermissionHandlers, "withPermission">,
): Desktop["clipboard"] {
  async function ask(channel: string, text?: string): Promise<string> {
    // No connection and a failed request both end as a falsy answer, which leads on to the
    // programs.
    const answer = (await connection()
      ?.askFrame(channel, text)
      .catch(() => null)) as { text: string } | null | undefined;
    if (answer) return answer.text;
    for (const { program, args } of text === undefined ? READERS : WRITERS) {
      if (!hasProgram(program)) continue;
      // A program that is installed but fails, such as one without its display server, gives way
      // to the next in the list.
      const result = await runProgram(program, args, text);
      if (result.code === 0) return result.output;
    }
    throw new Error("The clipboard can't be reached while another window is in front.");
  }
  return {
    async writeText(text) {
      await ask("write-clipboard", text);
    },
    readText: () => withPermission("clipboard-read", () => ask("read-clipboard")),
  };
}

const WRITERS = [
  { program: "pbcopy", args: [] },
  { program: "wl-copy", args: [] },
  { program: "xclip", args: ["-selection", "clipboard"] },
  { program: "xsel", args: ["--input", "--clipboard"] },
];
const READERS = [
  { program: "pbpaste", args: [] },
  { program: "wl-paste", args: ["--no-newline"] },
  { program: "xclip", args: ["-selection", "clipboard", "-out"] },
  { program: "xsel", args: ["--output", "--clipboard"] },
];
