/*
 * Brings a sent attachment onto this device and reads or parses it if it is MIDI. Both ways start
 * from the hold that ties the attachment to its chat. Without a local file, ensureLocal asks the
 * cloud for leave, compares the size, records the attachment and only then has it downloaded. MIDI
 * work goes to the worker with the asset id as key and a function that loads the file, and
 * selected turns the worker's answers and errors into the classes the page knows.
 */
import type { ChatAttachmentLocalState, ChatAttachmentTarget, ExpectedChatAttachment } from "@corvane/agent";
import {
  CHAT_ATTACHMENT_KINDS,
  type ImportAttachmentRequest,
  MIDI_FILE_MAX_BYTES,
  MIDI_MEDIA_TYPE,
  type MidiAttachmentImport,
  type MidiAttachmentReading,
  type ReadAttachmentRequest,
} from "@corvane/agent-contracts";
import { type AssetApiClient, AssetApiError, type AssetDownloadAuthorization } from "../assets/index.ts";
import { FileBrowserError, openChecked, readAll } from "../fileBrowser/index.ts";
import type { SqliteLocalProjectRepository } from "../localProject/index.ts";
import { ChatAttachmentHoldConflictError } from "../localProject/repository/chats/adoptedChatAttachment.ts";
import type { ChatAttachmentHold } from "../localProject/repository/chats/chatAttachmentLookup.ts";
import {
  attachmentNotFound,
  ChatAttachmentNotAvailableError,
  ChatAttachmentReadError,
} from "./chatAttachmentErrors.ts";
import type { MidiFileSource, MidiFileWorker } from "./midiFileWorker.ts";
import type { InvalidSelection } from "./midiWorkerMessages.ts";

export const CHAT_ATTACHMENT_DOWNLOAD_TIMEOUT_MS = 60_000;

export interface AttachmentDownloader {
  downloadNow(projectId: string, assetId: string, timeoutMs: number): Promise<string>;
}

interface ChatAttachmentReaderOptions {
  readonly repo: () => SqliteLocalProjectRepository;
  readonly api: () => AssetApiClient;
  /** None while no transfers are made. */
  readonly downloader: () => AttachmentDownloader | null;
  readonly readMidi: MidiFileWorker["read"];
  readonly parseMidi: MidiFileWorker["parse"];
  readonly downloadTimeoutMs?: number;
}

export interface ChatAttachmentReader {
  /** Sees to it that the file is on this device. */
  ensureLocal(target: ChatAttachmentTarget, expected: ExpectedChatAttachment): Promise<ChatAttachmentLocalState>;
  readMidi(target: ChatAttachmentTarget, request: ReadAttachmentRequest): Promise<MidiAttachmentReading>;
  parseMidi(target: ChatAttachmentTarget, request: ImportAttachmentRequest): Promise<MidiAttachmentImport>;
}

export function createChatAttachmentReader(options: ChatAttachmentReaderOptions): ChatAttachmentReader {
  const { repo, readMidi, parseMidi } = options;

  // Null means that nothing is recorded under this id, which lets ensureLocal go on to the cloud.
  // A state other than "bound", such as an unsent draft, is answered as not found.
  function boundHold({ projectId, chatId, attachmentId }: ChatAttachmentTarget): ChatAttachmentHold | null {
    const lookup = repo().lookupChatAttachmentHold(projectId, chatId, attachmentId);
    if (lookup.state === "none") return null;
    if (lookup.state !== "bound") throw attachmentNotFound();
    return lookup.hold;
  }

  function midiSource(target: ChatAttachmentTarget): MidiFileSource {
    const hold = boundHold(target);
    // A null hold ends here too, since its kind reads as undefined.
    if (hold?.kind !== "midi") throw attachmentNotFound();
    const { assetId, localPath } = hold;
    if (localPath === null) throw new ChatAttachmentNotAvailableError("missing");
    // The file is read when load is called, not here, so a refused lookup costs no disk access.
    return { key: assetId, load: () => readLocalMidi(localPath) };
  }

  return {
    async ensureLocal(target, expected) {
      const hold = boundHold(target);
      // A caller that expects another asset or kind gets the same answer as for an unknown
      // attachment.
      if (hold && (hold.assetId !== expected.assetId || hold.kind !== expected.kind)) throw attachmentNotFound();
      if (hold?.localPath) {
        // A file without a recorded hash can't be answered as present, because the caller is
        // promised its hash.
        if (!hold.contentHash) throw new ChatAttachmentNotAvailableError("missing");
        return { state: "present", contentHash: hold.contentHash };
      }
      // The hold is looked up anew when asked, because the file may arrive while the download is
      // waited for.
      const contentHash = await download(target, expected, options, () => Boolean(boundHold(target)?.localPath));
      return { state: "downloaded", contentHash };
    },
    async readMidi(target, request) {
      const { reading } = await selected(readMidi(midiSource(target), request));
      return reading;
    },
    async parseMidi(target, request) {
      const { parsed } = await selected(parseMidi(midiSource(target), request));
      return parsed;
    },
  };
}

/** Answers the hash of the file's content. */
async function download(
  { projectId, chatId, attachmentId }: ChatAttachmentTarget,
  { assetId, kind, byteLength }: ExpectedChatAttachment,
  { repo, api, downloader, downloadTimeoutMs = CHAT_ATTACHMENT_DOWNLOAD_TIMEOUT_MS }: ChatAttachmentReaderOptions,
  isPresent: () => boolean,
): Promise<string> {
  // Comes before the sign-in check, so a local project is named as the reason even to a user who
  // is signed out.
  if (!repo().chatAttachmentProjectIsCloudBacked(projectId)) {
    throw new ChatAttachmentNotAvailableError("local_only_project");
  }
  const authorization = await authorize(api(), projectId, assetId);
  // When the cloud names no media type, MIDI gets its fixed one and audio gets null.
  const { contentHash, mediaType = kind === "midi" ? MIDI_MEDIA_TYPE : null } = authorization;
  // Must come before the adoption, so that a size that doesn't match or is over the limit leaves
  // no record. With 100 bytes expected and 101 authorized it ends here.
  if (Number(authorization.byteLength) !== byteLength || byteLength > CHAT_ATTACHMENT_KINDS[kind].maxBytes) {
    throw new ChatAttachmentNotAvailableError("download_failed");
  }
  try {
    const file = { assetId, kind, contentHash, byteLength, mediaType };
    // downloadNow is given only the ids, so the hash, size and kind have to be in the repository
    // before it is called.
    repo().adoptRemoteChatAttachment({ projectId, chatId, attachmentId, ...file });
  } catch (error) {
    // A conflict means the record belongs elsewhere, and the caller learns no more than "not
    // found". Other errors go on unchanged.
    throw error instanceof ChatAttachmentHoldConflictError ? attachmentNotFound(error) : error;
  }
  // Without a downloader the outcome is undefined, and the call ends as download_failed.
  const outcome = await downloader()?.downloadNow(projectId, assetId, downloadTimeoutMs);
  if (outcome === "timeout") throw new ChatAttachmentNotAvailableError("timeout");
  // The queue may have brought it by itself meanwhile.
  if (outcome === "completed" || (outcome !== undefined && isPresent())) return contentHash;
  throw new ChatAttachmentNotAvailableError("download_failed");
}

async function authorize(api: AssetApiClient, projectId: string, assetId: string): Promise<AssetDownloadAuthorization> {
  // Saves a request that has no token to send.
  if (!api.getAuthToken()) throw new ChatAttachmentNotAvailableError("signed_out");
  try {
    return await api.authorizeProjectAssetDownload(projectId, assetId);
  } catch (cause) {
    // A failure without an answer from the service, such as a broken connection, counts as status
    // 0 and so ends as download_failed.
    const status = cause instanceof AssetApiError ? cause.status : 0;
    if (status === 401 || status === 403) throw new ChatAttachmentNotAvailableError("signed_out", { cause });
    // These statuses are taken to mean that the cloud doesn't have the file, which is a different
    // reason from a failed transfer.
    const isGone = [404, 409, 410].includes(status);
    throw new ChatAttachmentNotAvailableError(isGone ? "not_in_cloud" : "download_failed", { cause });
  }
}

/**
 * The worker can answer, answer that the selection is invalid, or reject. Only the first comes
 * back from here; the other two are thrown.
 */
async function selected<Outcome extends object>(
  answer: Promise<Outcome | InvalidSelection>,
): Promise<Exclude<Outcome, InvalidSelection>> {
  const outcome = await answer.catch((cause) => {
    // These come from loading the file and already say what is wrong, so they mustn't be covered
    // by "unreadable".
    if (cause instanceof ChatAttachmentReadError || cause instanceof ChatAttachmentNotAvailableError) throw cause;
    throw new ChatAttachmentReadError("unreadable", "The MIDI file could not be read", { cause });
  });
  // The worker's text is passed on as the message, since it names the parts that do exist.
  if ("invalidSelection" in outcome) throw new ChatAttachmentReadError("invalid_selection", outcome.invalidSelection);
  return outcome as Exclude<Outcome, InvalidSelection>;
}

export async function readLocalMidi(localPath: string): Promise<Uint8Array> {
  try {
    const { file } = await openChecked(localPath, MIDI_FILE_MAX_BYTES, "import");
    try {
      // The limit is given again for the reading, so the size found at opening isn't relied on
      // alone.
      return await readAll(file, MIDI_FILE_MAX_BYTES);
    } finally {
      await file.close();
    }
  } catch (cause) {
    const code = cause instanceof FileBrowserError ? cause.code : undefined;
    // A vanished file is an availability problem rather than a reading error, so the page gets the
    // reason "missing" with it.
    if (code === "not_found") throw new ChatAttachmentNotAvailableError("missing", { cause });
    throw code === "too_large"
      ? new ChatAttachmentReadError("too_large", "The attachment is too large to read", { cause })
      : new ChatAttachmentReadError("unreadable", "The attachment could not be read", { cause });
  }
}
