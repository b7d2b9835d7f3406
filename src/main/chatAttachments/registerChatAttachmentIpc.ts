/*
 * Connects the chat attachment channels to the services behind them. Registration builds the
 * intake, the reader and the listening service, and combines their methods with calls to the
 * project repository into one set of handlers. A request then goes through serveChatAttachments,
 * which lets serveEdge run the matching handler and logs what that throws. The repository, the
 * transfer worker and the user data directory are handed over as functions, so registering doesn't
 * call them here.
 */
import { join } from "node:path";
import {
  chatAttachmentLocalStateSchema,
  chatAttachmentsEdge,
  type EdgeHandlers,
  type EdgeResult,
  registerEdge,
  serveEdge,
} from "@corvane/agent";
import type { Desktop, PageRequest } from "@corvane/desktop";
import { getAssetApiClient } from "../assets/index.ts";
import { allocateOfflineRenderOutputPath, getAudioSidecarService } from "../audioSidecar/index.ts";
import { assertRavoEncodeBinaryUsable, resolveRavoEncodePathForApp } from "../export/ravoEncodePath.ts";
import { runRavoEncode } from "../export/ravoEncodeRunner.ts";
import {
  getLocalProjectRepository,
  getUserDataDirectory,
  type SqliteLocalProjectRepository,
} from "../localProject/index.ts";
import { chatAttachmentFailureOf } from "./chatAttachmentErrors.ts";
import {
  CHAT_ATTACHMENT_STAGING_DIR_NAME,
  type ChatAttachmentIntake,
  createChatAttachmentIntake,
} from "./chatAttachmentIntake.ts";
import { type ChatAttachmentListening, createChatAttachmentListening } from "./chatAttachmentListening.ts";
import {
  type AttachmentDownloader,
  type ChatAttachmentReader,
  createChatAttachmentReader,
} from "./chatAttachmentReader.ts";
import { chatListeningCacheDir } from "./listeningCache.ts";
import { midiFileWorker } from "./midiFileWorker.ts";

interface ChatAttachmentChannelsOptions {
  readonly desktop: Pick<Desktop, "app" | "requests">;
  /**
   * It returns nothing, so throwing is its way to refuse a request.
   */
  readonly assertTrustedSender: (request: PageRequest) => void;
  /** The worker starts after the channels, and ends before them. */
  readonly getTransferWorker: () => AttachmentDownloader | null;
}

export function registerChatAttachmentIpc({
  desktop,
  assertTrustedSender,
  getTransferWorker,
}: ChatAttachmentChannelsOptions): void {
  // This is the getter itself, not a repository: it is called later, where one is needed.
  const repo = getLocalProjectRepository;
  // The intake and the reader share this one object: the first summarizes files with it, the
  // second reads and parses them. Its functions are passed on without it, so they can't rely on
  // being called as its methods.
  const midiFiles = midiFileWorker();
  const handlers = createChatAttachmentHandlers({
    repo,
    intake: createChatAttachmentIntake({
      repo,
      // Joined anew on each call, so the path follows whatever user data directory is current
      // then.
      stagingDir: () => join(getUserDataDirectory(), CHAT_ATTACHMENT_STAGING_DIR_NAME),
      userDataPath: getUserDataDirectory,
      summarizeMidi: midiFiles.summarize,
    }),
    reader: createChatAttachmentReader({
      repo,
      api: getAssetApiClient,
      downloader: getTransferWorker,
      readMidi: midiFiles.read,
      parseMidi: midiFiles.parse,
    }),
    listening: createAppListening(resolveRavoEncodePathForApp(desktop.app)),
  });
  registerEdge(
    desktop.requests,
    chatAttachmentsEdge,
    (channel, args) => serveChatAttachments(handlers, channel, args),
    assertTrustedSender,
  );
}

/**
 * The encoder's path is settled once, at registration, while the directories and the audio sidecar
 * are looked up when the callbacks run.
 */
const createAppListening = (encoderPath: string): ChatAttachmentListening =>
  createChatAttachmentListening({
    repo: getLocalProjectRepository,
    cacheDir: () => chatListeningCacheDir(getUserDataDirectory()),
    decodePcm: (source, options) => getAudioSidecarService().decodeListeningPcm(source, options),
    assertEncoderReady: () => assertRavoEncodeBinaryUsable(encoderPath),
    encode: (inputPath, outputPath, signal) => {
      // At 64 kbit/s a minute of sound takes about 480 kB (64,000 × 60 / 8 bytes). The const
      // assertion keeps the format typed as "mp3" instead of any string.
      const encoding = { format: "mp3", bitrateKbps: 64, sampleRate: 48_000 } as const;
      // The sound is encoded as mono. The signal is passed on so that the caller's cancellation
      // reaches the encoder run.
      return runRavoEncode({ binaryPath: encoderPath, inputPath, outputPath, encoding, channels: 1 }, signal);
    },
    allocateMp3Path: () =>
      allocateOfflineRenderOutputPath(getUserDataDirectory(), { prefix: "listening", extension: "mp3" }),
  });

interface ChatAttachmentParts {
  /**
   * Called within the handlers, so none of them keeps a repository from one request to the next.
   */
  readonly repo: () => SqliteLocalProjectRepository;
  readonly intake: ChatAttachmentIntake;
  readonly reader: ChatAttachmentReader;
  readonly listening: ChatAttachmentListening;
}

function createChatAttachmentHandlers({
  repo,
  intake,
  reader,
  listening,
}: ChatAttachmentParts): EdgeHandlers<typeof chatAttachmentsEdge> {
  // Members such as attach and readMidi are taken off their services and called on this object, so
  // they must not depend on this being the service.
  return {
    attach: intake.attach,
    bind: (projectId, chatId, attachmentIds) => repo().bindChatAttachments(projectId, chatId, attachmentIds),
    unbind: (projectId, chatId, attachmentIds) => repo().unbindChatAttachments(projectId, chatId, attachmentIds),
    discard: (projectId, attachmentId) => repo().discardChatAttachment(projectId, attachmentId),
    releaseChat: (projectId, chatId) => repo().releaseChatAttachments(projectId, chatId),
    // Pairs become a plain object: an entry ["a", state] ends up as { a: state }.
    availability: (projectId, assetIds) => Object.fromEntries(repo().chatAttachmentAvailability(projectId, assetIds)),
    // The state is checked before it leaves: parse throws on one that doesn't fit the schema, and
    // the request then fails instead of passing it on.
    ensureLocal: async (target, expected) =>
      chatAttachmentLocalStateSchema.parse(await reader.ensureLocal(target, expected)),
    readMidi: reader.readMidi,
    parseMidi: reader.parseMidi,
    prepareListening: listening.prepareListening,
  };
}

/** The page learns of the failures that it knows. What else went wrong is for the log. */
async function serveChatAttachments(
  handlers: EdgeHandlers<typeof chatAttachmentsEdge>,
  channel: string,
  args: readonly unknown[],
): Promise<EdgeResult> {
  try {
    const serve = serveEdge(chatAttachmentsEdge, handlers, { deepChecks: false, failureOf: chatAttachmentFailureOf });
    // The await matters: without it a rejected promise would leave the function past the catch,
    // unlogged and with its own message.
    return await serve(channel, args);
  } catch (error) {
    console.error(`[chat-attachments:${channel}]`, error);
    throw new Error("Chat attachment request failed");
  }
}
