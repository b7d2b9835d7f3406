/*
 * Declares the calls by which the page has chat attachments stored, bound to messages, fetched,
 * read as MIDI and prepared for listening. Each channel joins a wire name, a schema for its
 * arguments and the failures it may answer with; `channel` adds INVALID_REQUEST to them. Arguments
 * are checked at run time, while results are typed for the compiler only. Most schemas are strict,
 * so a field that isn't declared refuses the call instead of being dropped.
 */
import {
  CHAT_ATTACHMENT_KIND_NAMES,
  CHAT_ATTACHMENT_KINDS,
  CHAT_ATTACHMENT_MAX_PER_MESSAGE,
  CHAT_TURN_AUDIO_MAX_SECONDS,
  type ChatAttachmentData,
  importAttachmentRequestSchema,
  type MidiAttachmentImport,
  type MidiAttachmentReading,
  readAttachmentRequestSchema,
  uuidText,
} from "@corvane/agent-contracts";
import { textLength } from "@corvane/sound-catalog";
import { z } from "zod";
import { channel, failure } from "./edge.ts";

// The page never touches the files of chat attachments. It asks the main process, which keeps them in the project.

export const CHAT_ATTACHMENT_PATH_MAX_LENGTH = 4096;
/**
 * The limit for one `availability` call: 200 ids pass and 201 are refused. A page with more has to
 * split them over several calls.
 */
export const CHAT_ATTACHMENT_AVAILABILITY_MAX_ASSETS = 200;

/**
 * `as const` keeps the literal texts, from which both the union type and the `z.enum` of the
 * failure are made. A reason added here is thereby known to the compiler and to the run-time check
 * at once.
 */
export const CHAT_ATTACHMENT_NOT_AVAILABLE_REASONS = Object.freeze([
  "local_only_project",
  "signed_out",
  "not_in_cloud",
  "download_failed",
  "timeout",
  "missing",
] as const);

export const CHAT_ATTACHMENT_LISTENING_FAILURE_REASONS = Object.freeze([
  "undecodable",
  "timeout",
  "encoder_unavailable",
  "host_unavailable",
] as const);

export type ChatAttachmentNotAvailableReason = (typeof CHAT_ATTACHMENT_NOT_AVAILABLE_REASONS)[number];
export type ChatAttachmentListeningFailureReason = (typeof CHAT_ATTACHMENT_LISTENING_FAILURE_REASONS)[number];

/**
 * The code is also a literal in the failure's schema, so changing it changes what travels to the
 * page. A failure reaches the page as an answer only from channels that list it; thrown from
 * another, it is a rejection.
 */
export const chatAttachmentUnsupportedType = failure("unsupported_type");
export const chatAttachmentTooLarge = failure("too_large");
export const chatAttachmentUnreadable = failure("unreadable");
export const chatAttachmentFailedToParse = failure("failed_to_parse");
export const chatAttachmentProjectNotFound = failure("project_not_found");
export const chatAttachmentStorageFailed = failure("storage_failed");
/**
 * The ids have to be declared here to arrive: the schema of a failure drops fields that it doesn't
 * name.
 */
export const chatAttachmentMissing = failure("missing", { attachmentIds: z.array(z.string()) });
export const chatAttachmentNotFound = failure("not_found");
/**
 * One code for several causes: who handles it must look at `reason` to tell, for example,
 * "signed_out" from "timeout".
 */
export const chatAttachmentNotAvailable = failure("not_available", {
  reason: z.enum(CHAT_ATTACHMENT_NOT_AVAILABLE_REASONS),
});
export const chatAttachmentInvalidSelection = failure("invalid_selection");
export const chatAttachmentListeningFailed = failure("listening_failed", {
  reason: z.enum(CHAT_ATTACHMENT_LISTENING_FAILURE_REASONS),
});

/**
 * All three ids must be UUIDs, and a further key such as `path` refuses the whole target.
 */
export const targetSchema = z.strictObject({ projectId: uuidText, chatId: uuidText, attachmentId: uuidText });

/** The file as the attachment's record in the message tells it. */
export const expectedSchema = z
  .strictObject({
    assetId: uuidText,
    kind: z.enum(CHAT_ATTACHMENT_KIND_NAMES),
    byteLength: z.int().min(1),
  })
  .refine(({ kind, byteLength }) => byteLength <= CHAT_ATTACHMENT_KINDS[kind].maxBytes, {
    path: ["byteLength"],
    error: "byteLength is over the limit for this kind",
  });

/**
 * Both fields may be left out, so an empty object passes. Zero seconds are refused, fractions are
 * allowed, and the maximum itself still passes.
 */
export const listeningOptionsSchema = z.strictObject({
  maxSeconds: z.number().positive().max(CHAT_TURN_AUDIO_MAX_SECONDS).optional(),
  warmOnly: z.boolean().optional(),
});

/**
 * The rules of these two requests belong to the contracts package; a change there changes what
 * `readMidi` and `parseMidi` accept.
 */
export const readRequestSchema = readAttachmentRequestSchema;
export const importRequestSchema = importAttachmentRequestSchema;

/** The main process checks its own answer with this before it is sent. */
export const chatAttachmentLocalStateSchema = z.strictObject({
  state: z.enum(["present", "downloaded"]),
  contentHash: z.string().regex(/^[0-9a-f]{64}$/),
});

export type ChatAttachmentTarget = z.infer<typeof targetSchema>;
export type ExpectedChatAttachment = z.infer<typeof expectedSchema>;
export type ChatAttachmentListeningOptions = z.infer<typeof listeningOptionsSchema>;
export type ChatAttachmentLocalState = z.infer<typeof chatAttachmentLocalStateSchema>;
export type ChatAttachmentAvailability = Record<string, "present" | "missing">;

/**
 * No schema stands behind this type: what the handler returns isn't checked on either side, so the
 * handler alone answers for its form.
 */
export interface ChatAttachmentListeningCopy {
  /** The MP3 file; empty when only warming was asked for. */
  bytes: Uint8Array;
  sentSeconds: number;
  totalSeconds: number;
}

/**
 * `textLength` gives a list of checks, hence the spread. A path one character over the maximum is
 * refused before a handler sees it.
 */
const pathSchema = z.string().check(...textLength(1, CHAT_ATTACHMENT_PATH_MAX_LENGTH));
/**
 * At least one id, unlike `availability`, which takes an empty list. Repeated ids pass, so a
 * handler can't count on distinct ones.
 */
const attachmentIdsSchema = z.array(uuidText).min(1).max(CHAT_ATTACHMENT_MAX_PER_MESSAGE);

/**
 * Shared by `readMidi` and `parseMidi`, so an entry added here is declared for both. `channel`
 * copies the list before it adds its own failure, and this array stays as it is.
 */
const midiFileFailures = [
  chatAttachmentNotFound,
  chatAttachmentNotAvailable,
  chatAttachmentTooLarge,
  chatAttachmentUnreadable,
  chatAttachmentInvalidSelection,
];

/**
 * The keys are the operations that handlers and the page's client go by; `name` is what is sent,
 * as in `ensureLocal` and "chatattachments/ensure-local". The order of a tuple is the order of the
 * call's arguments, and issues are reported by that position. `unbind`, `discard`, `releaseChat`
 * and `availability` list no failures, so INVALID_REQUEST is the only one they can answer with.
 */
export const chatAttachmentsEdge = {
  attach: channel<[path: string, target: ChatAttachmentTarget], ChatAttachmentData>({
    name: "chatattachments/attach",
    args: z.tuple([pathSchema, targetSchema]),
    failures: [
      chatAttachmentUnsupportedType,
      chatAttachmentTooLarge,
      chatAttachmentUnreadable,
      chatAttachmentFailedToParse,
      chatAttachmentProjectNotFound,
      chatAttachmentStorageFailed,
    ],
  }),
  /** Binds all of them or none. */
  bind: channel<[projectId: string, chatId: string, attachmentIds: string[]], void>({
    name: "chatattachments/bind",
    args: z.tuple([uuidText, uuidText, attachmentIdsSchema]),
    failures: [chatAttachmentMissing],
  }),
  unbind: channel<[projectId: string, chatId: string, attachmentIds: string[]], void>({
    name: "chatattachments/unbind",
    args: z.tuple([uuidText, uuidText, attachmentIdsSchema]),
  }),
  /** Drops a draft; a bound attachment is left alone. */
  discard: channel<[projectId: string, attachmentId: string], void>({
    name: "chatattachments/discard",
    args: z.tuple([uuidText, uuidText]),
  }),
  releaseChat: channel<[projectId: string, chatId: string], void>({
    name: "chatattachments/release-chat",
    args: z.tuple([uuidText, uuidText]),
  }),
  availability: channel<[projectId: string, assetIds: string[]], ChatAttachmentAvailability>({
    name: "chatattachments/availability",
    args: z.tuple([uuidText, z.array(uuidText).max(CHAT_ATTACHMENT_AVAILABILITY_MAX_ASSETS)]),
  }),
  ensureLocal: channel<[target: ChatAttachmentTarget, expected: ExpectedChatAttachment], ChatAttachmentLocalState>({
    name: "chatattachments/ensure-local",
    args: z.tuple([targetSchema, expectedSchema]),
    failures: [chatAttachmentNotFound, chatAttachmentNotAvailable],
  }),
  readMidi: channel<[target: ChatAttachmentTarget, request: z.infer<typeof readRequestSchema>], MidiAttachmentReading>({
    name: "chatattachments/read-midi",
    args: z.tuple([targetSchema, readRequestSchema]),
    failures: midiFileFailures,
  }),
  parseMidi: channel<
    [target: ChatAttachmentTarget, request: z.infer<typeof importRequestSchema>],
    MidiAttachmentImport
  >({
    name: "chatattachments/parse-midi",
    args: z.tuple([targetSchema, importRequestSchema]),
    failures: midiFileFailures,
  }),
  prepareListening: channel<
    [target: ChatAttachmentTarget, options: ChatAttachmentListeningOptions],
    ChatAttachmentListeningCopy
  >({
    name: "chatattachments/prepare-listening",
    args: z.tuple([targetSchema, listeningOptionsSchema]),
    failures: [chatAttachmentNotFound, chatAttachmentNotAvailable, chatAttachmentListeningFailed],
  }),
};
