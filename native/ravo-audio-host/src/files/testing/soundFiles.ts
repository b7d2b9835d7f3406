import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { fileURLToPath } from "node:url";
import { onTestFinished } from "vitest";

/** 0.2 s at 22.05 kHz: 441 Hz on the left and 882 Hz on the right, both at half of full scale. */
export const TONE_FILES = ["tone.flac", "tone.mp3", "tone.ogg"].map((name) =>
  fileURLToPath(new URL(name, import.meta.url)),
);

/** A folder that is gone after the test. */
export function testFolder(): string {
  const folder = mkdtempSync(join(tmpdir(), "sound-files-"));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  return folder;
}

export function testFile(content: Uint8Array, name = "sound"): string {
  const path = join(testFolder(), name);
  writeFileSync(path, content);
  return path;
}

/** The parts of a file that is made of named chunks: texts, numbers as they are given, and bytes. */
export function bytes(...parts: (string | readonly number[] | Uint8Array)[]): Uint8Array {
  return Buffer.concat(
    parts.map((part) => (typeof part === "string" ? Buffer.from(part, "latin1") : Buffer.from(part))),
  );
}

export function chunk(name: string, content: Uint8Array, isLittleEndian: boolean): Uint8Array {
  return bytes(name, u32(content.length, isLittleEndian), content, content.length % 2 ? [0] : []);
}

export function u16(value: number, isLittleEndian: boolean): number[] {
  const digits = [value >> 8, value & 255];
  return isLittleEndian ? digits.reverse() : digits;
}

export function u32(value: number, isLittleEndian: boolean): number[] {
  const digits = [24, 16, 8, 0].map((shift) => (value >>> shift) & 255);
  return isLittleEndian ? digits.reverse() : digits;
}

/** A WAV file; what is put before the sound should be passed over. */
export function wav(kind: number, channels: number, rate: number, bits: number, data: Uint8Array): Uint8Array {
  const frameBytes = (channels * bits) / 8;
  const format = [kind, channels].flatMap((value) => u16(value, true));
  format.push(...u32(rate, true), ...u32(rate * frameBytes, true), ...u16(frameBytes, true), ...u16(bits, true));
  const content = bytes(
    "WAVE",
    chunk("LIST", bytes("odd"), true),
    chunk("fmt ", bytes(format), true),
    chunk("data", data, true),
    chunk("cue ", bytes([1, 2, 3, 4]), true),
  );
  return chunk("RIFF", content, true);
}

/** An AIFF file, or with an encoding the later form of it. */
export function aiff(channels: number, bits: number, frames: number, data: Uint8Array, encoding?: string): Uint8Array {
  // 44,100 as a number of 80 bits.
  const rate = [0x40, 0x0e, 0xac, 0x44, 0, 0, 0, 0, 0, 0];
  const common = bytes(
    u16(channels, false),
    u32(frames, false),
    u16(bits, false),
    rate,
    encoding ?? "",
    encoding ? [0, 0] : [],
  );
  const content = bytes(
    encoding ? "AIFC" : "AIFF",
    chunk("COMM", common, false),
    chunk("SSND", bytes(u32(4, false), u32(0, false), [9, 9, 9, 9], data), false),
  );
  return chunk("FORM", content, false);
}
