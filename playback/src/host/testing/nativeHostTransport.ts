import { spawn } from "node:child_process";
import { fileURLToPath } from "node:url";
import { buildSidecarRequestLine, NdjsonLineReader } from "@corvane/agent";
import { onTestFinished } from "vitest";
import type { PageRequest, SidecarTransport } from "../sidecarTransport.ts";
import { TransportListeners } from "../transportListeners.ts";

const LAUNCHER = fileURLToPath(
  new URL("../../../../native/ravo-audio-host/target/release/ravo-audio-host", import.meta.url),
);

/** The real audio host, on its standard streams and without the main process between. It ends with the test. */
export class NativeHostTransport extends TransportListeners implements SidecarTransport {
  readonly #host = spawn(LAUNCHER, ["--stdio", "--parent-pid", String(process.pid)]);

  constructor() {
    super();
    new NdjsonLineReader(this.#host.stdout, {
      onLine: (line) => {
        const message = JSON.parse(line);
        // The main process gives an answer the type that the page knows it by.
        this.deliver({ type: message.ok ? "answer" : "error", ...message });
      },
    });
    let log = "";
    this.#host.stderr.on("data", (text) => (log += text));
    this.#host.once("exit", () => this.emit("error", new Error(`The audio host has ended: ${log.slice(-500)}`)));
    onTestFinished(() => void this.#host.kill("SIGKILL"));
  }

  async send({ id, type, ...members }: PageRequest): Promise<void> {
    this.#host.stdin.write(buildSidecarRequestLine(id, type, members));
  }

  async close(): Promise<void> {
    this.emit("close", 0);
  }
}
