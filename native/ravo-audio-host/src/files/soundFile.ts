import { open } from "node:fs/promises";
import { INCOMPLETE_SOUND_MESSAGE } from "@corvane/agent/audioEngine";
import { readAiffLayout } from "./aiffLayout.ts";
import { readBytes } from "./chunks.ts";
import { openCompressedSound } from "./compressedSound.ts";
import { pcmSound } from "./pcmSound.ts";
import { damaged, SoundFileError } from "./soundFileError.ts";
import type { SoundSource } from "./soundSource.ts";
import { readWavLayout } from "./wavLayout.ts";

const KIND_BYTES = 12;

/**
 * Opens a WAV, AIFF, FLAC, Ogg or MP3 file. The content decides on the format, since file names are often wrong. When
 * only the first seconds are needed, a compressed file is decoded no further.
 */
export async function openSoundFile(path: string, maxSeconds = Number.POSITIVE_INFINITY): Promise<SoundSource> {
  try {
    await using file = await open(path);
    const { size } = await file.stat();
    if (size < KIND_BYTES) throw damaged(INCOMPLETE_SOUND_MESSAGE);
    const kind = String.fromCharCode(...new Uint8Array((await readBytes(file, 0, KIND_BYTES)).buffer));
    if (/^(RIFF|RF64|BW64).{4}WAVE/s.test(kind)) return pcmSound(path, await readWavLayout(file, size));
    if (/^FORM.{4}AIF[FC]/s.test(kind)) return pcmSound(path, await readAiffLayout(file, size, kind.endsWith("C")));
    return await openCompressedSound(path, maxSeconds);
  } catch (error) {
    throw error instanceof SoundFileError ? error : damaged("The file can't be read.", error);
  }
}
