// Plays, records, renders and measures for the studio, which starts this program and speaks to it in lines of JSON.
import type { Readable, Writable } from "node:stream";
import { parseArgs } from "node:util";
import { RAVO_AUDIO_HOST_AUTH_TOKEN_ENV } from "@corvane/agent/audioEngine";
import { allowedFoldersOf } from "./host/allowedFolders.ts";
import { startAudioHost } from "./host/audioHost.ts";
import { nodeSoundCards } from "./host/device/nodeSoundCards.ts";
import { Connection } from "./host/lines/connection.ts";
import { listen } from "./host/lines/socket.ts";
import { logError, logInfo } from "./host/log.ts";
import { watchParent } from "./host/watchParent.ts";

/** The studio ends this program by force after 3 s. */
const MAX_STOP_MS = 2500;

const { values: options } = parseArgs({
  options: { socket: { type: "string" }, stdio: { type: "boolean" }, "parent-pid": { type: "string" } },
});
const output = options.stdio ? takeStandardOutput() : null;
const connections = new Set<Connection>();
let isStopping = false;

const host = startAudioHost({
  cards: nodeSoundCards,
  folders: allowedFoldersOf(process.env),
  isMuted: process.env.RAVO_AUDIO_HOST_OUTPUT_MUTED === "1",
  onEvent(event) {
    for (const connection of connections) connection.send(event);
  },
  onFailure(reason) {
    if (isStopping) return;
    logError(`The engine has failed: ${reason}`);
    process.exit(1);
  },
  onShutdown: () => stop("the studio asked for it"),
});

const parentPid = Number(options["parent-pid"]);
if (parentPid > 0) watchParent(parentPid, () => stop("the studio has gone"));
for (const signal of ["SIGTERM", "SIGINT"] as const) process.on(signal, () => stop(signal));

if (output) {
  connect(process.stdin, output);
  process.stdin.on("close", () => stop("the studio has closed its end"));
} else if (options.socket) {
  const token = process.env[RAVO_AUDIO_HOST_AUTH_TOKEN_ENV];
  if (!token) throw new Error(`${RAVO_AUDIO_HOST_AUTH_TOKEN_ENV} is missing.`);
  await listen(options.socket, token, (socket) => connect(socket, socket));
} else {
  throw new Error("Either --stdio or --socket with a place is needed.");
}

function connect(input: Readable, output: Writable) {
  const connection = new Connection(input, output, host.serve);
  connections.add(connection);
  input.on("close", () => {
    connections.delete(connection);
    // One that was never used may be an attempt that the studio gave up. Another will follow.
    if (connection.hasAsked) stop("the studio has closed the connection");
  });
}

/** Keeps standard output for the protocol. What libraries and threads print goes to standard error instead. */
function takeStandardOutput(): Writable {
  const { stdout } = process;
  Object.defineProperty(process, "stdout", { value: process.stderr });
  return stdout;
}

async function stop(reason: string) {
  if (isStopping) return;
  isStopping = true;
  logInfo(`Ending, since ${reason}.`);
  setTimeout(() => process.exit(0), MAX_STOP_MS);
  await host.stop().catch((error) => logError(String(error)));
  await Promise.all([...connections].map((connection) => connection.end()));
  process.exit(0);
}
