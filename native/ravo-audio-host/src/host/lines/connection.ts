import type { Readable, Writable } from "node:stream";
import {
  AUDIO_SIDECAR_MAX_RESPONSE_LINE_BYTES,
  NdjsonLineReader,
  SIDECAR_MAX_NDJSON_LINE_BYTES,
  type SidecarEvent,
  type SidecarResponse,
} from "@corvane/agent/audioEngine";
import { isRecord } from "@corvane/sound-catalog";
import { describeError, HostError } from "../hostError.ts";
import { logError } from "../log.ts";
import type { Members } from "../members.ts";

export type Serve = (type: string, members: Members, id: string) => unknown;

/** A client of the host, over a socket or the standard streams. Both sides send one JSON object to a line. */
export class Connection {
  readonly #output: Writable;
  readonly #serve: Serve;
  /** Events are sent only after the client's first request: before it, they could get lost. */
  #hasAsked = false;

  constructor(input: Readable, output: Writable, serve: Serve) {
    this.#output = output;
    this.#serve = serve;
    new NdjsonLineReader(input, {
      onLine: (line) => this.#read(line),
      onProtocolError: logError,
      maxLineBytes: SIDECAR_MAX_NDJSON_LINE_BYTES,
    });
    input.resume();
    // Writing fails once the other side has gone. The end of the input tells of that.
    output.on("error", () => {});
  }

  get hasAsked(): boolean {
    return this.#hasAsked;
  }

  send(event: SidecarEvent): void {
    // Back-pressure: a reader that doesn't keep up gets the next diagnostics in place of these.
    if (event.event === "diagnostics" && this.#output.writableNeedDrain) return;
    if (this.#hasAsked) this.#write(event);
  }

  /** Closes the connection once everything has been read, or at least handed over. */
  async end(): Promise<void> {
    await new Promise<void>((resolve) => this.#output.end(resolve));
  }

  #read(line: string) {
    const request = parse(line);
    if (!isRecord(request) || typeof request.id !== "string") {
      logError("A line that is no request with an id was ignored.");
      return;
    }
    this.#hasAsked = true;
    void this.#answer(request.id, request);
  }

  async #answer(id: string, { type, ...members }: Members) {
    try {
      const payload = (await this.#serve(String(type), members, id)) ?? null;
      this.#reply({ id, ok: true, payload });
    } catch (error) {
      this.#reply({ id, ok: false, error: describeError(error) });
    }
  }

  #reply(response: SidecarResponse) {
    if (this.#write(response)) return;
    const error = describeError(new HostError("runtime_error", "The answer is too long for a line.", false));
    this.#write({ id: response.id, ok: false, error });
  }

  /** False for a message that is too long. */
  #write(message: SidecarResponse | SidecarEvent): boolean {
    const line = JSON.stringify(message);
    if (Buffer.byteLength(line) > AUDIO_SIDECAR_MAX_RESPONSE_LINE_BYTES) return false;
    if (this.#output.writable) this.#output.write(`${line}\n`);
    return true;
  }
}

function parse(line: string): unknown {
  try {
    return JSON.parse(line);
  } catch {
    return undefined;
  }
}
