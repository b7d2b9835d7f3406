/*
 * Says which files the import dialog offers and which media type belongs to a file extension.
 */
import { AUDIO_FILE_EXTENSIONS, type AudioFileFormat, audioFileFormatOf } from "@corvane/agent-contracts";
import type { FileFilter } from "@corvane/desktop";

export const AUDIO_IMPORT_DIALOG_FILTERS: FileFilter[] = [{ name: "Audio", extensions: [...AUDIO_FILE_EXTENSIONS] }];

const MEDIA_TYPE_BY_FORMAT: Readonly<Record<AudioFileFormat, string>> = {
  wav: "audio/wav",
  aiff: "audio/aiff",
  flac: "audio/flac",
  mp3: "audio/mpeg",
  ogg: "audio/ogg",
};

/**
 * Case doesn't matter: "WAV" gives audio/wav. An extension of no known format gets the general
 * binary type, not an error.
 */
export function inferAudioMediaType(extension: string): string {
  const format = audioFileFormatOf(extension.toLowerCase());
  return format ? MEDIA_TYPE_BY_FORMAT[format] : "application/octet-stream";
}
