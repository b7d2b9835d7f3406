/*
 * Makes a small MP3 of an audio attachment for the agent and keeps it in a cache. A request first
 * looks up the attachment, then joins a preparation that is running for the same asset or starts
 * one. That preparation answers from the cache, or waits for a slot, decodes to PCM, encodes and
 * commits the result. The bytes are read and cut to length afterwards, for the single request. The
 * map of preparations also tells the cache cap which copies to spare.
 */
import { access, readFile, rm, stat } from "node:fs/promises";
import {
  AudioSidecarError,
  type ChatAttachmentListeningCopy,
  type ChatAttachmentListeningOptions,
  type ChatAttachmentTarget,
} from "@corvane/agent";
import { audioFileFormatOf, CHAT_TURN_AUDIO_MAX_BYTES, CHAT_TURN_AUDIO_MAX_SECONDS } from "@corvane/agent-contracts";
import { joinRunning } from "../audioFiles/joinRunning.ts";
import { type AudioSidecarService, inferProjectAssetExtension, isAudioHostDown } from "../audioSidecar/index.ts";
import type { SqliteLocalProjectRepository } from "../localProject/index.ts";
import {
  attachmentNotFound,
  ChatAttachmentListeningError,
  ChatAttachmentNotAvailableError,
  ChatAttachmentReadError,
} from "./chatAttachmentErrors.ts";
import {
  CHAT_LISTENING_CACHE_MAX_BYTES,
  commitListeningCopy,
  enforceListeningCacheCap,
  type ListeningCopy,
  readListeningCopy,
} from "./listeningCache.ts";
import { trimMp3ToSeconds } from "./mp3Frames.ts";
import { createSlots } from "./slots.ts";

/** For the wait until it is an attachment's turn, and again for the work itself. */
export const CHAT_LISTENING_TIMEOUT_MS = 45_000;
export const CHAT_LISTENING_MAX_CONCURRENT_TRANSCODES = 2;

interface ChatAttachmentListeningDependencies {
  readonly repo: () => SqliteLocalProjectRepository;
  readonly cacheDir: () => string;
  readonly decodePcm: AudioSidecarService["decodeListeningPcm"];
  readonly assertEncoderReady: () => void;
  /** Makes the small MP3 from the decoded sound. */
  readonly encode: (pcmPath: string, mp3Path: string, signal: AbortSignal) => Promise<unknown>;
  readonly allocateMp3Path: () => string;
  readonly timeoutMs?: number;
  readonly cacheMaxBytes?: number;
}

export interface ChatAttachmentListening {
  /** Answers an attachment's sound as a small MP3 that goes with a question to the agent. */
  prepareListening(
    target: ChatAttachmentTarget,
    options: ChatAttachmentListeningOptions,
  ): Promise<ChatAttachmentListeningCopy>;
}

interface HeldAudio {
  readonly assetId: string;
  readonly localPath: string;
  readonly contentHash: string;
}

export function createChatAttachmentListening(
  dependencies: ChatAttachmentListeningDependencies,
): ChatAttachmentListening {
  const { repo, cacheDir, timeoutMs = CHAT_LISTENING_TIMEOUT_MS } = dependencies;
  const { cacheMaxBytes = CHAT_LISTENING_CACHE_MAX_BYTES } = dependencies;
  const preparations = new Map<string, Promise<ListeningCopy>>();
  const runInSlot = createSlots(CHAT_LISTENING_MAX_CONCURRENT_TRANSCODES);

  // includeDraft also accepts an attachment whose message isn't sent yet, so its copy can be made
  // ahead of the question.
  function heldAudio({ projectId, chatId, attachmentId }: ChatAttachmentTarget): HeldAudio {
    const lookup = repo().lookupChatAttachmentHold(projectId, chatId, attachmentId, { includeDraft: true });
    if (!("hold" in lookup) || lookup.hold.kind !== "audio") throw attachmentNotFound();
    const { assetId, localPath, contentHash } = lookup.hold;
    // The path is needed to decode the sound and the hash to look up and label its copy, so
    // lacking either counts as missing.
    if (!localPath || !contentHash) throw new ChatAttachmentNotAvailableError("missing");
    return { assetId, localPath, contentHash };
  }

  /** It may have been discarded while its copy was being made. */
  function assertStillHeld(target: ChatAttachmentTarget, assetId: string): void {
    const { projectId, chatId, attachmentId } = target;
    const lookup = repo().lookupChatAttachmentHold(projectId, chatId, attachmentId, { includeDraft: true });
    const hold = "hold" in lookup ? lookup.hold : null;
    // Another asset under the same attachment id counts as gone too, since the copy was made from
    // the old one.
    if (hold?.kind !== "audio" || hold.assetId !== assetId || !hold.localPath) throw attachmentNotFound();
  }

  /** Whoever asks for the same sound meanwhile gets the same copy. */
  function cachedOrTranscoded(target: ChatAttachmentTarget, held: HeldAudio): Promise<ListeningCopy> {
    // Ids that differ only in letter case share one preparation. A joined caller also shares its
    // failure, but not its maxSeconds, which is applied later.
    return joinRunning(preparations, held.assetId.toLowerCase(), () => prepare(target, held));
  }

  async function prepare(target: ChatAttachmentTarget, held: HeldAudio): Promise<ListeningCopy> {
    // Taken before the cache and file checks, so their time counts towards the wait for a slot.
    const deadline = Date.now() + timeoutMs;
    // Asked before a slot is taken, so a cached copy doesn't wait behind running transcodes.
    const cached = await readListeningCopy(cacheDir(), held.assetId, held.contentHash, new Date());
    if (cached) return cached;
    await access(held.localPath).catch((error: NodeJS.ErrnoException) => {
      // Only a missing file ends the work here. Other access errors are passed over, and the
      // decoder is left to meet them.
      if (error.code === "ENOENT") throw new ChatAttachmentNotAvailableError("missing", { cause: error });
    });
    return runInSlot(() => transcode(target, held), { deadline, lateError: tookTooLong });
  }

  async function transcode(target: ChatAttachmentTarget, held: HeldAudio): Promise<ListeningCopy> {
    const { assetId, localPath: inputFilePath, contentHash } = held;
    // A downloaded sound says only in its record what it is.
    const mediaType = (await repo().getProjectAsset(target.projectId, assetId))?.mediaType;
    const format = audioFileFormatOf(inferProjectAssetExtension(inputFilePath, mediaType));
    if (!format) throw undecodable("This audio format cannot be prepared for listening");
    try {
      // Comes before the decoding, so that a missing encoder doesn't cost the work of a decode.
      dependencies.assertEncoderReady();
    } catch (cause) {
      throw new ChatAttachmentListeningError("encoder_unavailable", "The MP3 encoder is not available", { cause });
    }

    // Starts only once the slot is granted, so the wait doesn't shorten the work. With the
    // default, 45 seconds of waiting and 45 of work can add up to about 90.
    const signal = AbortSignal.timeout(timeoutMs);
    const temporaryPaths: string[] = [];
    try {
      const source = { inputFilePath, format, maxSeconds: CHAT_TURN_AUDIO_MAX_SECONDS };
      const pcm = await dependencies.decodePcm(source, { signal, timeoutMs });
      temporaryPaths.push(pcm.pcmPath);
      // The decoder may still have answered after the time ran out; this stops the encoder from
      // starting then.
      signal.throwIfAborted();
      const mp3Path = dependencies.allocateMp3Path();
      // Noted before the encoder runs, so that a half-written MP3 is removed as well.
      temporaryPaths.push(mp3Path);
      await dependencies.encode(pcm.pcmPath, mp3Path, signal);
      signal.throwIfAborted();

      // 48,000 frames at 48,000 Hz give 1 second, and a longer sound is capped at the maximum for
      // a turn.
      const sentSeconds = Math.min(pcm.frames / pcm.sampleRate, CHAT_TURN_AUDIO_MAX_SECONDS);
      // Keeps the total from falling below what is sent: a reported 0.99 seconds with 1 second
      // decoded gives 1.
      const totalSeconds = Math.max(pcm.sourceDurationSeconds, sentSeconds);
      // Has to come right before the commit, or the copy of a sound discarded meanwhile would land
      // in the cache.
      assertStillHeld(target, assetId);
      const meta = { contentHash, sentSeconds, totalSeconds };
      const copy = await commitListeningCopy(cacheDir(), assetId, mp3Path, meta);
      // Among them this one.
      await enforceListeningCacheCap(cacheDir(), cacheMaxBytes, new Set(preparations.keys()));
      return copy;
    } catch (error) {
      // The signal is asked because an aborted step may reject with an error of some other class.
      throw listeningFailureOf(error, signal.aborted);
    } finally {
      await Promise.all(temporaryPaths.map((path) => rm(path, { force: true }).catch(() => {})));
    }
  }

  return {
    async prepareListening(target, { maxSeconds = Number.POSITIVE_INFINITY, warmOnly }) {
      // heldAudio runs for the caller itself before it can join a preparation, so sharing a copy
      // doesn't skip the lookup in its own chat.
      const { mp3Path, meta } = await cachedOrTranscoded(target, heldAudio(target));
      const { sentSeconds, totalSeconds } = meta;
      // Warming only fills the cache, so the bytes are left empty and the file isn't read.
      if (warmOnly) return { bytes: new Uint8Array(), sentSeconds, totalSeconds };
      const bytes = await readCacheBytes(mp3Path);
      if (maxSeconds >= sentSeconds) return { bytes, sentSeconds, totalSeconds };
      // The cut falls on whole frames, so the answer takes its seconds from the result: 0.5 asked
      // at 48,000 Hz gives 20 frames of 1152 samples, or 0.48.
      const trimmed = trimMp3ToSeconds(bytes, maxSeconds);
      return { bytes: trimmed.bytes, sentSeconds: trimmed.seconds, totalSeconds };
    },
  };
}

async function readCacheBytes(path: string): Promise<Uint8Array> {
  try {
    // Checked before the file is loaded, and against the whole copy, even if a cut would make it
    // smaller.
    if ((await stat(path)).size > CHAT_TURN_AUDIO_MAX_BYTES) {
      throw undecodable("The listening MP3 is over the per-turn size limit");
    }
    return new Uint8Array(await readFile(path));
  } catch (error) {
    throw listeningFailureOf(error, false);
  }
}

/** The host works, and can't do this now. */
const HOST_BUSY_CODES: readonly unknown[] = ["unknown_command", "runtime_error", "listening_busy"];

/**
 * The order decides. An error that already has its class is passed on even after a timeout; then
 * come the timeout, the host's state and, for all the rest, undecodable.
 */
export function listeningFailureOf(cause: unknown, isTimedOut: boolean): Error {
  const known = [ChatAttachmentListeningError, ChatAttachmentReadError, ChatAttachmentNotAvailableError];
  if (cause instanceof Error && known.some((type) => cause instanceof type)) return cause;
  const hostCode = cause instanceof AudioSidecarError ? cause.code : undefined;
  if (isTimedOut || hostCode === "timeout") return tookTooLong(cause);
  if (isAudioHostDown(cause) || HOST_BUSY_CODES.includes(hostCode)) {
    return new ChatAttachmentListeningError("host_unavailable", "The audio engine is not available", { cause });
  }
  return undecodable("The audio could not be prepared for listening", cause);
}

/**
 * The cause is optional because this also serves as lateError for the slots, where no earlier
 * error need exist.
 */
const tookTooLong = (cause?: unknown) =>
  new ChatAttachmentListeningError("timeout", "Preparing the audio took too long", { cause });
const undecodable = (message: string, cause?: unknown) =>
  new ChatAttachmentListeningError("undecodable", message, { cause });
