/*
 * Settles how one launch of the audio host is reached, and with what arguments, environment and
 * folders it runs. The transport mode leads to an endpoint, from which the spawn arguments and the
 * environment are built; afterwards the endpoint's socket file is removed. The address travels on
 * the command line, the token in the environment. On Unix the socket goes into a folder that the
 * user owns and nobody else can enter.
 */
import { randomUUID } from "node:crypto";
import { chmodSync, lstatSync, mkdirSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { delimiter, join } from "node:path";
import {
  AudioSidecarError,
  RAVO_AUDIO_HOST_ALLOWED_OFFLINE_OUTPUT_ROOTS_ENV,
  RAVO_AUDIO_HOST_ALLOWED_PLAYBACK_PLAN_INPUT_ROOTS_ENV,
  RAVO_AUDIO_HOST_ALLOWED_SAMPLE_ROOTS_ENV,
  RAVO_AUDIO_HOST_AUTH_TOKEN_ENV,
} from "@corvane/agent";
import { AUDIO_HOST_BINARY_BASENAME } from "./audioHostProgram.ts";
import { resolveOfflineOutputAllowedRoots } from "./paths/offlineOutputPath.ts";
import { resolvePlaybackPlanInputAllowedRoots } from "./paths/playbackPlanInputPath.ts";
import { resolveAudioRecordingAllowedRoots } from "./paths/recordingCapturePath.ts";
import { resolveSampleAssetAllowedRoots } from "./paths/sampleAssetPath.ts";

export const WINDOWS_PIPE_PREFIX = "\\\\.\\pipe\\";

export type SidecarTransportMode = "socket" | "stdio";

export interface SocketEndpoint {
  mode: "socket";
  /** What the host is told to listen on: a path, or a pipe's bare name. */
  socketArg: string;
  /**
   * What this side connects to. It differs from `socketArg` only on Windows, where the pipe prefix
   * is added.
   */
  connectPath: string;
  authToken: string;
}

/** How one launch of the audio host is spoken to. Nothing of it is used for the next one. */
export type SidecarLaunchEndpoint = SocketEndpoint | { mode: "stdio" };

export function resolveSidecarTransportMode(
  isPackaged: boolean,
  env: NodeJS.ProcessEnv = process.env,
  platform: NodeJS.Platform = process.platform,
): SidecarTransportMode {
  // Asked first, so it wins on every platform. The Windows variable below has no effect elsewhere.
  if (env.RAVO_AUDIO_HOST_USE_STDIO === "1") return "stdio";
  if (platform === "darwin" || platform === "linux") return "socket";
  if (platform === "win32") return env.RAVO_AUDIO_HOST_FORCE_STDIO_WIN32 === "1" ? "stdio" : "socket";
  return isPackaged ? "socket" : "stdio";
}

export function createSidecarLaunchEndpoint(mode: SidecarTransportMode): SidecarLaunchEndpoint {
  if (mode === "stdio") return { mode };
  const id = randomUUID();
  const authToken = randomUUID();
  if (process.platform === "win32") {
    const pipe = `${AUDIO_HOST_BINARY_BASENAME}-${id}`;
    return { mode, socketArg: pipe, connectPath: WINDOWS_PIPE_PREFIX + pipe, authToken };
  }
  const path = join(ownSocketDirectory(), `${id}.sock`);
  // Still needed after the folder was chosen, because `resolveUnixSocketDirectory` returns its
  // preferred folder even when neither fits.
  if (isUnixSocketPathTooLong(path)) {
    throw new Error(`Unix socket path exceeds platform limit (${maxUnixSocketPathLength()} bytes): ${path}`);
  }
  return { mode, socketArg: path, connectPath: path, authToken };
}

/** On macOS the user's own temporary folder has too long a name. */
export function resolveUnixSocketDirectory(
  name: string = AUDIO_HOST_BINARY_BASENAME,
  temporary: string = tmpdir(),
  platform: NodeJS.Platform = process.platform,
): string {
  // Tried with a throwaway UUID, since all have the same length. A slash, 36 characters and
  // `.sock` take 42 bytes, which leaves 62 for the folder on macOS and 66 elsewhere.
  const fits = (directory: string) => !isUnixSocketPathTooLong(join(directory, `${randomUUID()}.sock`), platform);
  const preferred = join(temporary, name);
  return [preferred, join("/tmp", name)].find(fits) ?? preferred;
}

export function isUnixSocketPathTooLong(path: string, platform: NodeJS.Platform = process.platform): boolean {
  // The limit is in bytes, so a folder name with accented letters uses it up sooner than its
  // length suggests.
  return platform !== "win32" && Buffer.byteLength(path) > maxUnixSocketPathLength(platform);
}

export function maxUnixSocketPathLength(platform: NodeJS.Platform = process.platform): number {
  return platform === "darwin" ? 104 : 108;
}

/** The temporary folder is everybody's, and whoever controls the socket's folder can take the host's place. */
function ownSocketDirectory(): string {
  // When another user already holds the plain name, the one with the user's id is tried. Windows
  // has returned before this, as `getuid` doesn't exist there.
  for (const name of [AUDIO_HOST_BINARY_BASENAME, `${AUDIO_HOST_BINARY_BASENAME}-${process.getuid!()}`]) {
    const directory = resolveUnixSocketDirectory(name);
    if (takeDirectory(directory)) return directory;
  }
  throw new AudioSidecarError(
    "spawn_failed",
    `The folder "${resolveUnixSocketDirectory()}" belongs to somebody else, so the audio engine can't be reached.`,
  );
}

function takeDirectory(directory: string): boolean {
  try {
    // An existing folder is no error here, but it also keeps its old mode, hence the checks that
    // follow.
    mkdirSync(directory, { recursive: true, mode: 0o700 });
    // Unlike `stat` this doesn't follow links, so a link to a folder isn't taken for a folder.
    const status = lstatSync(directory);
    if (!status.isDirectory() || status.uid !== process.getuid!()) return false;
    // Any right for group or others counts: 0o755 leaves 0o055 and is tightened, 0o700 leaves 0.
    // Ownership is checked first, since changing the mode is for the owner.
    if ((status.mode & 0o077) !== 0) chmodSync(directory, 0o700);
    return true;
  } catch (error) {
    console.debug(`[audio-sidecar] "${directory}" can't be used:`, error);
    return false;
  }
}

export function buildSidecarSpawnArgs(endpoint: SidecarLaunchEndpoint, parentPid: number): string[] {
  const place = endpoint.mode === "socket" ? ["--socket", endpoint.socketArg] : ["--stdio"];
  return [...place, "--parent-pid", String(parentPid)];
}

export interface AudioHostRoots {
  samples: readonly string[];
  offlineOutputs: readonly string[];
  playbackPlanInputs: readonly string[];
}

/** Where the host may read and write. */
export function resolveAudioHostRoots(userDataPath: string): AudioHostRoots {
  // Recordings share the list of offline outputs, as there is no variable of their own for them.
  return {
    samples: resolveSampleAssetAllowedRoots(userDataPath),
    offlineOutputs: [
      ...resolveOfflineOutputAllowedRoots(userDataPath),
      ...resolveAudioRecordingAllowedRoots(userDataPath),
    ],
    playbackPlanInputs: resolvePlaybackPlanInputAllowedRoots(userDataPath),
  };
}

export function buildSidecarSpawnEnv(
  endpoint: SidecarLaunchEndpoint,
  parentEnv: NodeJS.ProcessEnv,
  roots: AudioHostRoots,
): NodeJS.ProcessEnv {
  // The parent's variables come first so that these replace inherited ones. With stdio the token
  // is undefined, and Node leaves such a variable out, so an inherited token isn't passed on
  // either.
  return {
    ...parentEnv,
    [RAVO_AUDIO_HOST_AUTH_TOKEN_ENV]: endpoint.mode === "socket" ? endpoint.authToken : undefined,
    [RAVO_AUDIO_HOST_ALLOWED_SAMPLE_ROOTS_ENV]: roots.samples.join(delimiter),
    [RAVO_AUDIO_HOST_ALLOWED_OFFLINE_OUTPUT_ROOTS_ENV]: roots.offlineOutputs.join(delimiter),
    [RAVO_AUDIO_HOST_ALLOWED_PLAYBACK_PLAN_INPUT_ROOTS_ENV]: roots.playbackPlanInputs.join(delimiter),
  };
}

export function cleanupSocketEndpoint(endpoint: SidecarLaunchEndpoint): void {
  if (endpoint.mode === "stdio" || process.platform === "win32") return;
  try {
    // With `force`, a file that is already gone is no error.
    rmSync(endpoint.connectPath, { force: true });
  } catch (error) {
    console.debug("[audio-sidecar] The socket's file stays:", error);
  }
}
