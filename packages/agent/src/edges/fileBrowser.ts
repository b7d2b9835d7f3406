/*
 * Sets out what the page can ask about the user's audio and MIDI files, and what it gets back. A
 * call names a file by root id and relative path, or by the path of a dropped file; the channel's
 * args tuple states what is accepted, and its failure list which refusals the caller must expect.
 * The failure lists are spread into one another and then into the channels, so each constant has
 * to stand above its users. One event goes the other way and brings an automation driver's drop to
 * the page.
 */
import { z } from "zod";
import { channel, edgeEvent, failure, idSchema } from "./edge.ts";
import type { FileBrowserEntry } from "./fileBrowserEntries.ts";
import type { AudioImportResult } from "./plain/audioImport.ts";

export {
  classifyFileBrowserFileName,
  compareFileBrowserEntries,
  FILE_BROWSER_SEARCH_MAX_RESULTS,
  type FileBrowserEntry,
  type FileBrowserFileKind,
  fileBrowserQueryTerms,
  matchesFileBrowserTerms,
} from "./fileBrowserEntries.ts";

// The page sees the folders that the user has added, and nothing of the disk beside them. Lengths count UTF-16 units.

export const FILE_BROWSER_SEARCH_MAX_QUERY_LENGTH = 256;
export const FILE_BROWSER_PREVIEW_ID_MAX_LENGTH = 128;
export const FILE_BROWSER_DROPPED_PATH_MAX_LENGTH = 4096;
export const FILE_BROWSER_DRIVER_DROP_MAX_PATHS = 64;

/**
 * Holds no disk path: the page names a place in it by this id as rootId, together with a relPath.
 */
export interface FileBrowserRoot {
  id: string;
  name: string;
  status: "available" | "missing";
}

/**
 * The page hands the id back through addSuggestion and never learns a path from it.
 */
export interface FileBrowserSuggestion {
  id: string;
  name: string;
}

/**
 * The literal false lets a caller of addRoot tell this from { cancelled: true }, after which root
 * can be read.
 */
export interface AddedFileBrowserRoot {
  cancelled: false;
  root: FileBrowserRoot;
  alreadyAdded: boolean;
}

export interface FileBrowserListing {
  entries: FileBrowserEntry[];
  truncated: boolean;
}

export interface FileBrowserSearchAnswer {
  /** The one asked with, by which the page knows its latest search. */
  requestId: string;
  results: FileBrowserEntry[];
  stoppedBy: "results" | "visited" | null;
}

export interface LoadedFilePreview {
  previewId: string;
  durationSeconds: number;
  channels: number;
  sampleRate: number;
  cached: boolean;
}

/**
 * Checks length alone: "" fails, and so does a path of 4097 units. It bounds dropped sources and
 * driver drops alike.
 */
const absolutePath = z.string().min(1).max(FILE_BROWSER_DROPPED_PATH_MAX_LENGTH);

/** A file of a root, or one that was dropped on the page from the desktop. */
export const importSourceSchema = z.discriminatedUnion("kind", [
  z.strictObject({ kind: z.literal("browser"), rootId: idSchema, relPath: z.string() }),
  z.strictObject({ kind: z.literal("dropped"), droppedPath: absolutePath }),
]);
/**
 * Narrow on kind before reading a path. The objects are strict, so a "dropped" source that also
 * has a rootId is refused, not stripped of it.
 */
export type FileImportSource = z.infer<typeof importSourceSchema>;

/**
 * Coordinates have no range here, so negative and fractional ones pass.
 */
export const driverDropTargetSchema = z.discriminatedUnion("kind", [
  z.strictObject({ kind: z.literal("point"), x: z.number(), y: z.number() }),
  z.strictObject({ kind: z.literal("testid"), testid: z.string().min(1).max(256) }),
]);

/** What an automation driver drops, in a person's place. */
export const driverDropSchema = z.strictObject({
  paths: z.array(absolutePath).min(1).max(FILE_BROWSER_DRIVER_DROP_MAX_PATHS),
  target: driverDropTargetSchema,
  /** Whether the platform's command key is held. */
  mod: z.boolean(),
  /** The drag only moves over the target. */
  hover: z.boolean().optional(),
});
export type DriverDrop = z.infer<typeof driverDropSchema>;

/**
 * The client accepts an error only if a failure schema of that channel matches it. A code that a
 * handler sends but its channel doesn't list reaches the caller as an EdgeResponseError, and
 * matchEdgeFailure then gives null.
 */
const fileBrowserRootNotFound = failure("root_not_found");
const fileBrowserRootMissing = failure("root_missing");
const fileBrowserPathEscape = failure("path_escape");
const fileBrowserNotFound = failure("not_found");
const fileBrowserNotADirectory = failure("not_a_directory");
const fileBrowserPermissionDenied = failure("permission_denied");
const fileBrowserSuggestionNotFound = failure("suggestion_not_found");
const fileBrowserUnsupportedType = failure("unsupported_type");
const fileBrowserTooLarge = failure("too_large");
const fileBrowserUndecodable = failure("undecodable");
const fileBrowserIncomplete = failure("incomplete");
const fileBrowserDiskFull = failure("disk_full");
const fileBrowserReadOnly = failure("read_only");
const fileBrowserEngineDown = failure("engine_down");
const fileBrowserPreviewUnavailable = failure("preview_unavailable");
const fileBrowserPreviewBusy = failure("preview_busy");

const placeFailures = [
  fileBrowserRootNotFound,
  fileBrowserRootMissing,
  fileBrowserPathEscape,
  fileBrowserNotFound,
  fileBrowserPermissionDenied,
];
/** Of what the studio keeps in its own folder. */
const storageFailures = [fileBrowserDiskFull, fileBrowserReadOnly];
/**
 * For adding a folder, which is no root yet: the two root codes and path_escape don't apply, but
 * storing it can fail.
 */
const folderFailures = [fileBrowserNotFound, fileBrowserNotADirectory, fileBrowserPermissionDenied, ...storageFailures];

/**
 * The five place codes and two about the file itself. Shared by import, MIDI reading and preview,
 * so a code added here reaches all three.
 */
export const importSourceFailures = [...placeFailures, fileBrowserUnsupportedType, fileBrowserTooLarge];

/**
 * The page picks this id and gets it back in LoadedFilePreview. "take_2-a" passes; "take 2" and
 * the empty string fail.
 */
const previewId = z
  .string()
  .regex(/^[A-Za-z0-9_-]+$/)
  .max(FILE_BROWSER_PREVIEW_ID_MAX_LENGTH);

/**
 * The result types are not checked at run time: the client's reply schema takes data as unknown.
 * Whoever changes one must change the handler with it.
 */
export const fileBrowserEdge = {
  listRoots: channel<[], FileBrowserRoot[]>({ name: "filebrowser/list-roots", args: z.tuple([]) }),
  /** The user chooses the folder. */
  addRoot: channel<[], { cancelled: true } | AddedFileBrowserRoot>({
    name: "filebrowser/add-root",
    args: z.tuple([]),
    failures: folderFailures,
  }),
  removeRoot: channel<[rootId: string], { removed: boolean }>({
    name: "filebrowser/remove-root",
    args: z.tuple([idSchema]),
    failures: storageFailures,
  }),
  listDir: channel<[rootId: string, relPath: string], FileBrowserListing>({
    name: "filebrowser/list-dir",
    args: z.tuple([idSchema, z.string()]),
    failures: [...placeFailures, fileBrowserNotADirectory],
  }),
  search: channel<[query: string, requestId: string], FileBrowserSearchAnswer>({
    name: "filebrowser/search",
    args: z.tuple([z.string().max(FILE_BROWSER_SEARCH_MAX_QUERY_LENGTH), idSchema]),
  }),
  listSuggestions: channel<[], FileBrowserSuggestion[]>({
    name: "filebrowser/list-suggestions",
    args: z.tuple([]),
  }),
  addSuggestion: channel<[suggestionId: string], AddedFileBrowserRoot>({
    name: "filebrowser/add-suggestion",
    args: z.tuple([idSchema]),
    failures: [fileBrowserSuggestionNotFound, ...folderFailures],
  }),
  /** Says it of each, before any of them is read. */
  areTooLarge: channel<[sources: FileImportSource[]], boolean[]>({
    name: "filebrowser/are-too-large",
    args: z.tuple([z.array(importSourceSchema)]),
  }),
  importAudio: channel<[source: FileImportSource, projectId: string], AudioImportResult>({
    name: "filebrowser/import-audio",
    args: z.tuple([importSourceSchema, idSchema]),
    failures: [
      ...importSourceFailures,
      fileBrowserUndecodable,
      fileBrowserIncomplete,
      ...storageFailures,
      fileBrowserEngineDown,
    ],
  }),
  readMidi: channel<[source: FileImportSource], { bytes: Uint8Array }>({
    name: "filebrowser/read-midi",
    args: z.tuple([importSourceSchema]),
    failures: importSourceFailures,
  }),
  previewLoad: channel<[rootId: string, relPath: string, previewId: string], LoadedFilePreview>({
    name: "filebrowser/preview-load",
    args: z.tuple([idSchema, z.string(), previewId]),
    failures: [...importSourceFailures, fileBrowserUndecodable, fileBrowserPreviewUnavailable, fileBrowserPreviewBusy],
  }),
};

/**
 * subscribeEdgeEvent checks the payload on arrival: a drop with no paths, or with 65, is logged
 * and never reaches the listener.
 */
export const fileBrowserEvents = {
  driverDrop: edgeEvent<DriverDrop>({ name: "filebrowser/driver-drop", payload: driverDropSchema }),
};
