// The files that the studio takes in, as attachments and as plain imports.

const MIB = 1024 * 1024;

export const MIDI_FILE_MAX_BYTES = 10 * MIB;
export const MIDI_FILE_EXTENSIONS = Object.freeze(["mid", "midi"] as const);
export const MIDI_MEDIA_TYPE = "audio/midi";

export const AUDIO_FILE_MAX_BYTES = 256 * MIB;
export const AUDIO_FILE_EXTENSIONS = Object.freeze(["wav", "aiff", "aif", "flac", "mp3", "ogg"] as const);
export const AUDIO_FILE_FORMATS = Object.freeze(["wav", "aiff", "flac", "mp3", "ogg"] as const);

type AudioFileExtension = (typeof AUDIO_FILE_EXTENSIONS)[number];
export type AudioFileFormat = (typeof AUDIO_FILE_FORMATS)[number];

export const AUDIO_FILE_FORMAT_BY_EXTENSION: Readonly<Record<AudioFileExtension, AudioFileFormat>> = Object.freeze({
  wav: "wav",
  aiff: "aiff",
  aif: "aiff",
  flac: "flac",
  mp3: "mp3",
  ogg: "ogg",
});

export const AUDIO_IMPORT_SOFT_DURATION_WARNING_SECONDS = 120;

/** Takes the extension in lower case and without its dot. */
export function isAudioFileExtension(extension: string): extension is AudioFileExtension {
  return Object.hasOwn(AUDIO_FILE_FORMAT_BY_EXTENSION, extension);
}

export function audioFileFormatOf(extension: string): AudioFileFormat | undefined {
  return isAudioFileExtension(extension) ? AUDIO_FILE_FORMAT_BY_EXTENSION[extension] : undefined;
}

export function audioImportDurationWarning(durationSeconds: number): string | undefined {
  if (!(durationSeconds > AUDIO_IMPORT_SOFT_DURATION_WARNING_SECONDS)) return undefined;
  return `This file is ${Math.round(durationSeconds)}s long. Long audio is preloaded for playback and may use significant memory until streaming ships.`;
}
