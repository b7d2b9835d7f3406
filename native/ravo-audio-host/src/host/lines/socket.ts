import { timingSafeEqual } from "node:crypto";
import { rmSync } from "node:fs";
import { chmod, lstat, mkdir } from "node:fs/promises";
import { createServer, type Socket } from "node:net";
import { dirname } from "node:path";
import { isRecord } from "@corvane/sound-catalog";

const WINDOWS_PIPES = "\\\\.\\pipe\\";
/** As long as the studio itself waits for its attempt to connect. */
const AUTH_TIMEOUT_MS = 30_000;
const MAX_AUTH_BYTES = 4096;

/** Listens at a socket's path, or at a named pipe on Windows, and passes on connections that know the token. */
export async function listen(place: string, token: string, onConnection: (socket: Socket) => void): Promise<void> {
  const isPipe = process.platform === "win32";
  if (!isPipe) await prepareFolder(dirname(place));
  const server = createServer(async (socket) => {
    socket.on("error", () => {});
    if (await authenticate(socket, token)) onConnection(socket);
  });
  await new Promise<void>((resolve, reject) => {
    server.once("error", reject);
    server.listen(isPipe ? WINDOWS_PIPES + place : place, resolve);
  });
  if (isPipe) return;
  // The studio removes it, too, unless it was killed.
  process.once("exit", () => rmSync(place, { force: true }));
  await chmod(place, 0o600);
}

/** Makes sure that nobody else can write to the folder: they could replace the socket by one of their own. */
async function prepareFolder(folder: string): Promise<void> {
  await mkdir(folder, { recursive: true, mode: 0o700 });
  const found = await lstat(folder);
  const isOurs = found.isDirectory() && found.uid === process.getuid?.();
  if (!isOurs || (found.mode & 0o022) !== 0) {
    throw new Error(`The socket's folder "${folder}" is a link, or others may write there.`);
  }
}

async function authenticate(socket: Socket, token: string): Promise<boolean> {
  const line = await readLine(socket);
  const ok = line !== undefined && holdsToken(line, token);
  const reply = `${JSON.stringify({ type: "auth", ok })}\n`;
  if (ok) socket.write(reply);
  else socket.end(reply);
  return ok;
}

/** Reads the first line, and nothing of what follows it. Undefined when none comes. */
function readLine(socket: Socket): Promise<string | undefined> {
  const { promise, resolve } = Promise.withResolvers<string | undefined>();
  let text = Buffer.alloc(0);
  const timer = setTimeout(() => resolve(undefined), AUTH_TIMEOUT_MS);
  const read = (chunk: Buffer) => {
    text = Buffer.concat([text, chunk]);
    const end = text.indexOf("\n");
    if (end < 0 && text.length <= MAX_AUTH_BYTES) return;
    socket.off("data", read).pause();
    if (end >= 0) socket.unshift(text.subarray(end + 1));
    resolve(end < 0 ? undefined : text.toString("utf8", 0, end));
  };
  socket.on("data", read).on("close", () => resolve(undefined));
  return promise.finally(() => clearTimeout(timer));
}

function holdsToken(line: string, token: string): boolean {
  let auth: unknown;
  try {
    auth = JSON.parse(line);
  } catch {
    return false;
  }
  if (!isRecord(auth) || auth.type !== "auth" || typeof auth.token !== "string") return false;
  const [given, expected] = [Buffer.from(auth.token), Buffer.from(token)];
  return given.length === expected.length && timingSafeEqual(given, expected);
}
