/*
 * Takes a dropped file into a project as a chat attachment. The path is resolved, the file is
 * copied into a staging directory, and all later steps work on that copy: outline, schema check,
 * then storage. Storage comes last, so a file that fails an earlier step leaves no asset behind.
 * Failures on the way become a ChatAttachmentError whose code tells a bad file from a full disk or
 * an unsupported type. The staged copy is disposed of on success and on failure.
 */
import { randomUUID } from "node:crypto";
import { readFile, rm } from "node:fs/promises";
import type { ChatAttachmentTarget } from "@corvane/agent";
import {
  CHAT_ATTACHMENT_KINDS,
  CHAT_ATTACHMENT_MAX_FILE_NAME_LENGTH,
  type ChatAttachmentData,
  type ChatAttachmentKind,
  chatAttachmentDataSchema,
  chatAttachmentKindOfFileName,
  cleanDisplayText,
  MIDI_MEDIA_TYPE,
} from "@corvane/agent-contracts";
import {
  mapMediaIpcError,
  type ProbedAudioFile,
  type ProbeSampleFile,
  probeAudioFileForImport,
  storeProbedAudioFile,
} from "../audioFiles/index.ts";
import { FileBrowserError, resolveDroppedPath, type StagedFile, stageSource } from "../fileBrowser/index.ts";
import { statRegularFile } from "../localProject/assetFiles/assetFileStore.ts";
import type { SqliteLocalProjectRepository } from "../localProject/index.ts";
import { isDiskFull, isWriteRefused } from "../localProject/storageFaults.ts";
import { ChatAttachmentError } from "./chatAttachmentErrors.ts";
import { type MidiFileWorker, MidiWorkerTimeoutError } from "./midiFileWorker.ts";

export const CHAT_ATTACHMENT_STAGING_DIR_NAME = "chat-attachment-intake";

interface ChatAttachmentIntakeOptions {
  readonly repo: () => SqliteLocalProjectRepository;
  readonly stagingDir: () => string;
  readonly userDataPath: () => string;
  readonly summarizeMidi: MidiFileWorker["summarize"];
  /**
   * Overrides the size limit for single kinds; a kind left out keeps the limit from
   * CHAT_ATTACHMENT_KINDS.
   */
  readonly maxBytes?: Partial<Record<ChatAttachmentKind, number>>;
  readonly probeSampleFile?: ProbeSampleFile;
}

export interface ChatAttachmentIntake {
  /** Takes a dropped file into the chat's project. It is kept for a day, and for good once its message is sent. */
  attach(path: string, target: ChatAttachmentTarget): Promise<ChatAttachmentData>;
}

/** Also clears away what an earlier run has left. */
export function createChatAttachmentIntake(options: ChatAttachmentIntakeOptions): ChatAttachmentIntake {
  // Starts at once, without holding up the creation. A failed sweep is swallowed, since old
  // leftovers are no reason to refuse new files.
  const swept = rm(options.stagingDir(), { recursive: true, force: true }).catch(() => {});
  return {
    async attach(path, target) {
      // Without this wait the sweep could delete the copy that this call is about to stage.
      await swept;
      // Comes before the file is touched, so an unknown project costs no copy.
      if (!(await options.repo().getCatalogProject(target.projectId))) {
        throw new ChatAttachmentError("project_not_found", "The project for this attachment was not found");
      }
      const { absolutePath, displayName } = await resolveDroppedPath(path).catch((error) => {
        throw sourceFailure(error);
      });
      // The kind follows from the name that resolveDroppedPath answers, not from the path as it
      // was dropped.
      const kind = chatAttachmentKindOfFileName(displayName);
      if (!kind) throw unsupportedType();
      const staged = await stage(absolutePath, displayName, kind, options);
      try {
        // The await is needed: a bare return would let the finally block dispose of the copy while
        // it is still being read or stored.
        return await takeIn(staged.path, displayName, kind, target, options);
      } finally {
        await staged.dispose();
      }
    },
  };
}

/** What the user reads; it is never empty. */
export function sanitizeAttachmentFileName(name: string, kind: ChatAttachmentKind): string {
  // The first extension listed for the kind serves as the fallback, so its order in the list
  // matters.
  const [extension] = CHAT_ATTACHMENT_KINDS[kind].extensions;
  // A name of nothing but control characters is cleaned to an empty string and becomes
  // "attachment.mid" for MIDI.
  return cleanDisplayText(name, CHAT_ATTACHMENT_MAX_FILE_NAME_LENGTH) || `attachment.${extension}`;
}

function stage(
  absolutePath: string,
  displayName: string,
  kind: ChatAttachmentKind,
  { stagingDir, maxBytes }: ChatAttachmentIntakeOptions,
): Promise<StagedFile> {
  const limit = maxBytes?.[kind] ?? CHAT_ATTACHMENT_KINDS[kind].maxBytes;
  // "Song.MID" gives "mid": whatever follows the last dot, in lower case.
  const extension = displayName.slice(displayName.lastIndexOf(".") + 1).toLowerCase();
  return stageSource(absolutePath, stagingDir(), limit, extension).catch((error) => {
    throw sourceFailure(error);
  });
}

/**
 * Sorts the errors of resolving and copying. The file browser's own codes are asked first, then
 * the signs of a full or refusing disk; what is left, such as a file that is gone, counts as
 * unreadable.
 */
function sourceFailure(cause: unknown): ChatAttachmentError {
  const code = cause instanceof FileBrowserError ? cause.code : undefined;
  if (code === "unsupported_type") return unsupportedType(cause);
  if (code === "too_large") return tooLarge(cause);
  if (isNotStored(cause)) return notStored(cause);
  return new ChatAttachmentError("unreadable", "This file could not be read", { cause });
}

/** Before a file is stored, it is copied and its outline is written. */
const isNotStored = (error: unknown): boolean => isDiskFull(error) || isWriteRefused(error);

const unsupportedType = (cause?: unknown) =>
  new ChatAttachmentError("unsupported_type", "This kind of file cannot be attached", { cause });
const tooLarge = (cause: unknown) => new ChatAttachmentError("too_large", "File is too large to attach", { cause });
const notStored = (cause: unknown) =>
  new ChatAttachmentError("storage_failed", "This file could not be stored", { cause });
const failedToParse = (message: string, cause?: unknown) =>
  new ChatAttachmentError("failed_to_parse", message, { cause });

async function takeIn(
  path: string,
  displayName: string,
  kind: ChatAttachmentKind,
  { projectId, chatId, attachmentId }: ChatAttachmentTarget,
  options: ChatAttachmentIntakeOptions,
): Promise<ChatAttachmentData> {
  const { byteLength } = statRegularFile(path);
  // An empty file is refused here, before a parser or probe sees it, so the user gets a clearer
  // message.
  if (byteLength === 0) throw failedToParse("This file is empty");
  const assetId = randomUUID();
  const fileName = sanitizeAttachmentFileName(displayName, kind);
  const base = { version: 1, attachmentId, assetId, fileName, byteLength, kind };
  // Goes into the store together with the asset, which ties the asset to its chat and attachment
  // id.
  const chatAttachment = { attachmentId, chatId, kind };
  const repo = options.repo();

  if (kind === "midi") {
    const summary = await summarize(path, options.summarizeMidi);
    // Must stay before the import: data that fails the schema then throws while nothing has been
    // stored yet.
    const data = validated({ ...base, mediaType: MIDI_MEDIA_TYPE, summary });
    const asset = { projectId, assetId, sourcePath: path, mediaType: MIDI_MEDIA_TYPE, chatAttachment };
    await stored(repo.importCollectedAsset(asset));
    return data;
  }
  const file = await probe(path, options);
  const { mediaType, format, durationSeconds, sampleRate, channels, isCutOff } = file;
  // The flag is spread in only when it is true, so the summary of a whole sound has no isCutOff
  // key at all.
  const summary = { format, durationSeconds, sampleRate, channels, ...(isCutOff && { isCutOff }) };
  const data = validated({ ...base, mediaType, summary });
  await stored(storeProbedAudioFile({ repo, projectId, assetId, file, chatAttachment }));
  return data;
}

async function summarize(path: string, summarizeMidi: MidiFileWorker["summarize"]) {
  try {
    // Loads the whole file into memory, which the size limit applied while staging keeps bounded.
    return await summarizeMidi(new Uint8Array(await readFile(path)));
  } catch (error) {
    console.error("[chat-attachments] summarizing the MIDI file failed", error);
    // A timeout gets its own wording, because the file may be valid and merely too much work; the
    // code is failed_to_parse in both cases.
    const isTimeout = error instanceof MidiWorkerTimeoutError;
    const message = isTimeout ? "This MIDI file is too complex to read" : "This MIDI file could not be parsed";
    throw failedToParse(message, error);
  }
}

async function probe(
  absolutePath: string,
  { userDataPath, probeSampleFile }: ChatAttachmentIntakeOptions,
): Promise<ProbedAudioFile> {
  try {
    return await probeAudioFileForImport({ userDataPath: userDataPath(), absolutePath, probeSampleFile });
  } catch (error) {
    const { code } = mapMediaIpcError(error);
    if (code === "unsupported_format") throw unsupportedType(error);
    if (code === "too_large") throw tooLarge(error);
    // Asked of the raw error before the general answer, so that a full disk during the probe isn't
    // reported as bad sound.
    if (isNotStored(error)) throw notStored(error);
    throw failedToParse("The audio in this file could not be decoded", error);
  }
}

/**
 * Answers the schema's output rather than the object passed in, so callers get the data in the
 * form the schema gives it.
 */
function validated(data: object): ChatAttachmentData {
  const checked = chatAttachmentDataSchema.safeParse(data);
  if (checked.success) return checked.data;
  throw failedToParse("This file could not be summarized", checked.error);
}

/**
 * Whatever goes wrong while storing becomes storage_failed. The page gets only a general message,
 * so the real cause is logged here.
 */
async function stored(storage: Promise<unknown>): Promise<void> {
  try {
    await storage;
  } catch (cause) {
    console.error("[chat-attachments] storing the attachment failed", cause);
    throw notStored(cause);
  }
}
