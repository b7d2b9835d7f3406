import { type ChildProcess, spawn } from "node:child_process";
import { once } from "node:events";
import { mkdtempSync, readFileSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { fileURLToPath } from "node:url";

const PROGRAM = fileURLToPath(new URL("../../../../../service/src/main.ts", import.meta.url));

export interface ServiceProgram {
  readonly url: string;
  readonly dataFolder: string;
  readonly child: ChildProcess;
  /** Asks what only the owner of the data folder may. */
  askAsOwner<Answer>(route: string, body?: object): Promise<Answer>;
  /** Lets it end in order. Its data stay, for a next start. */
  stop(): Promise<void>;
}

/** The hosted service as a program of its own, with its data in a new folder unless one is given. */
export async function startServiceProgram({
  dataFolder = mkdtempSync(join(tmpdir(), "corvane-service-")),
  environment = {},
}: {
  dataFolder?: string;
  environment?: NodeJS.ProcessEnv;
} = {}): Promise<ServiceProgram> {
  const child = spawn(process.execPath, [PROGRAM], {
    stdio: ["pipe", "pipe", "inherit"],
    env: { ...process.env, PORT: "0", RAVO_SERVICE_DATA: dataFolder, ...environment },
  });
  const [line] = await Promise.race([once(child.stdout!, "data"), once(child, "exit")]);
  if (child.exitCode !== null) throw new Error(`The service ended with ${child.exitCode}.`);
  const url: string = JSON.parse(String(line)).listening;
  return {
    url,
    dataFolder,
    child,
    async askAsOwner(route, body = {}) {
      const answer = await fetch(url + route, {
        method: "POST",
        headers: { "X-Ravo-Owner-Key": readFileSync(join(dataFolder, "owner-key"), "utf8") },
        body: JSON.stringify(body),
      });
      if (!answer.ok) throw new Error(await answer.text());
      return answer.json();
    },
    async stop() {
      const isOver = child.exitCode !== null || child.signalCode !== null;
      child.stdin?.end();
      if (!isOver) await once(child, "exit");
    },
  };
}

export async function stopServiceProgram(service: ServiceProgram): Promise<void> {
  await service.stop();
  rmSync(service.dataFolder, { recursive: true, force: true });
}
