import { spawn } from "node:child_process";
import { once } from "node:events";
import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { fileURLToPath } from "node:url";

const PROGRAM = fileURLToPath(new URL("../../../../../service/src/testing/scriptedModel.ts", import.meta.url));

/** What the model answers to a message that fits `when`, a regular expression for "user: …" or "tool: …". */
export interface ScriptLine {
  when?: string;
  once?: boolean;
  text?: string;
  toolCalls?: { name: string; input: unknown }[];
  status?: number;
  error?: object;
  breaks?: boolean;
  delayMs?: number;
}

export interface ScriptedModel {
  /** For the service's `RAVO_MODEL_BASE_URL`. */
  readonly url: string;
  /** Everything that it was asked, in the OpenAI protocol's form. */
  requests(): Promise<{ messages: { role: string; content: unknown }[]; tools?: object[]; model: string }[]>;
  stop(): Promise<void>;
}

export async function startScriptedModel(script: readonly ScriptLine[]): Promise<ScriptedModel> {
  const folder = mkdtempSync(join(tmpdir(), "corvane-script-"));
  const path = join(folder, "script.json");
  writeFileSync(path, JSON.stringify(script));
  const child = spawn(process.execPath, [PROGRAM, path], { stdio: ["pipe", "pipe", "inherit"] });
  const [line] = await once(child.stdout, "data");
  const url: string = JSON.parse(String(line)).listening;
  return {
    url,
    requests: async () => (await fetch(`${url}/requests`)).json(),
    async stop() {
      child.stdin.end();
      await once(child, "exit");
      rmSync(folder, { recursive: true });
    },
  };
}
