import { randomUUID } from "node:crypto";
import { access, constants } from "node:fs/promises";
import { parse } from "node:path";
import type { AudioImportResult } from "@corvane/agent";
import { AUDIO_FILE_MAX_BYTES, audioFileFormatOf, audioImportDurationWarning } from "@corvane/agent-contracts";
import type { DesktopDialogs } from "@corvane/desktop";
import { computeContentHash, statRegularFile } from "../localProject/assetFiles/assetFileStore.ts";
import { inferExtensionFromPath } from "../localProject/assetFiles/assetPaths.ts";
import type { SqliteLocalProjectRepository } from "../localProject/index.ts";
import { FORBIDDEN_CHARACTERS } from "../midiDrag/fileNames.ts";
import { AUDIO_IMPORT_DIALOG_FILTERS, inferAudioMediaType } from "./audioFileTypes.ts";
import { AudioImportError } from "./mediaErrors.ts";
import { type ProbeSampleFile, writeAudioPeakCacheForFile } from "./writeFilePeaks.ts";

export type AudioImportRepository = Pick<
  SqliteLocalProjectRepository,
  "importCollectedAsset" | "scheduleUnreferencedAssetGc"
>;

interface ImportTarget {
  repo: AudioImportRepository;
  userDataPath: string;
  projectId: string;
  /** For the new asset. */
  assetId?: string;
}

interface PickedAudioImport extends ImportTarget {
  dialogs: Pick<DesktopDialogs, "openFiles">;
  /** Where the dialog begins. */
  defaultPath?: string;
  /** Called before the file is read, which may take long. */
  onPicked?: () => void;
}

export async function pickAndImportAudioForProject({
  dialogs,
  defaultPath,
  onPicked,
  ...target
}: PickedAudioImport): Promise<{ cancelled: true } | { cancelled: false; importResult: AudioImportResult }> {
  const absolutePath = await pickAudioPath(dialogs, { defaultPath });
  if (absolutePath === undefined) return { cancelled: true };
  onPicked?.();
  // Its error says why the file can't be read; deeper down, it could be about a file of the studio's own.
  await access(absolutePath, constants.R_OK);
  return { cancelled: false, importResult: await importAudioFileForProject({ ...target, absolutePath }) };
}

export async function pickAudioPath(
  dialogs: Pick<DesktopDialogs, "openFiles">,
  { defaultPath }: { defaultPath?: string } = {},
): Promise<string | undefined> {
  const [path] = await dialogs.openFiles({
    title: "Import audio",
    button: "Import",
    kind: "file",
    filters: AUDIO_IMPORT_DIALOG_FILTERS,
    ...(defaultPath && { startPath: defaultPath }),
  });
  return path;
}

interface AudioFileImport extends ImportTarget {
  absolutePath: string;
  /** Else it is named after the file. */
  clipName?: string;
  /** Else as much as a file may have that the user picks. */
  maxBytes?: number;
  probeSampleFile?: ProbeSampleFile;
}

/** Brings a sound file into a project. Nothing is left in the project when that fails. */
export async function importAudioFileForProject(input: AudioFileImport): Promise<AudioImportResult> {
  const { repo, projectId, assetId = randomUUID(), absolutePath, clipName = sanitizeClipName(absolutePath) } = input;
  const file = await probeAudioFileForImport(input);
  await storeProbedAudioFile({ repo, projectId, assetId, file });
  const { contentHash, byteLength, mediaType, durationSeconds, channels, sampleRate, extension } = file;
  const durationWarning = file.isCutOff
    ? `“${clipName}” seems incomplete: it ends after ${Math.round(durationSeconds)} s, in the middle of its sound. Copy or export it again, then import it.`
    : audioImportDurationWarning(durationSeconds);
  return {
    assetId,
    contentHash,
    byteLength,
    mediaType,
    durationSeconds,
    channels,
    sampleRate,
    extension,
    clipName,
    ...(durationWarning && { durationWarning }),
  };
}

export interface ProbedAudioFile {
  absolutePath: string;
  extension: string;
  format: string;
  byteLength: number;
  contentHash: string;
  mediaType: string;
  durationSeconds: number;
  channels: number;
  sampleRate: number;
  isCutOff: boolean;
}

/** Finds out everything about a file that its import needs, and keeps the outline of its sound. */
export async function probeAudioFileForImport({
  userDataPath,
  absolutePath,
  maxBytes = AUDIO_FILE_MAX_BYTES,
  probeSampleFile,
}: Pick<AudioFileImport, "userDataPath" | "absolutePath" | "maxBytes" | "probeSampleFile">): Promise<ProbedAudioFile> {
  const extension = inferExtensionFromPath(absolutePath);
  const format = audioFileFormatOf(extension);
  if (!format) throw new AudioImportError(`Unsupported audio format ".${extension}"`, "unsupported_format");
  const { byteLength } = statRegularFile(absolutePath);
  if (byteLength > maxBytes) {
    const limit = Math.round(maxBytes / 1024 / 1024);
    throw new AudioImportError(`Audio file exceeds the ${limit} MB import limit`, "too_large");
  }
  const contentHash = await computeContentHash(absolutePath);
  const { durationSeconds, channels, sampleRate, isCutOff } = await writeAudioPeakCacheForFile({
    userDataPath,
    sourcePath: absolutePath,
    extension,
    contentHash,
    probeSampleFile,
  });
  const mediaType = inferAudioMediaType(extension);
  return {
    absolutePath,
    extension,
    format,
    byteLength,
    contentHash,
    mediaType,
    durationSeconds,
    channels,
    sampleRate,
    isCutOff,
  };
}

interface ProbedFileStorage {
  repo: AudioImportRepository;
  projectId: string;
  assetId: string;
  file: ProbedAudioFile;
  /** For a file that is attached to a chat message. */
  chatAttachment?: Parameters<AudioImportRepository["importCollectedAsset"]>[0]["chatAttachment"];
}

/** Copies a file that has been looked at into the project. */
export async function storeProbedAudioFile(input: ProbedFileStorage): Promise<void> {
  const { repo, projectId, assetId, file, chatAttachment } = input;
  const { absolutePath: sourcePath, mediaType, durationSeconds, channels, sampleRate } = file;
  const facts = { mediaType, durationSeconds, channels, sampleRate };
  const stored = await repo.importCollectedAsset({ projectId, assetId, sourcePath, ...facts, chatAttachment });
  if (stored.contentHash === file.contentHash && stored.byteLength === file.byteLength) return;
  // A clip that says other things of its sound than the project does could never be sent to the hosted service.
  repo.scheduleUnreferencedAssetGc(projectId, assetId);
  throw new AudioImportError("The audio file was changed while it was imported");
}

export function sanitizeClipName(path: string): string {
  return parse(path).name.replace(FORBIDDEN_CHARACTERS, "").trim() || "Audio";
}
