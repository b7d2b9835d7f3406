import { open } from "node:fs/promises";
import type { InputCaptureStopPayload } from "@corvane/agent";
import type { TakeRecord } from "./takeRecord.ts";

const HEADING_BYTES = 44;

/**
 * A take whose audio host ended before it could say how long it is. Its file gets the length that it has. Where it was
 * played is known if the song had begun.
 */
export async function readCutOffTake(
  path: string,
  { transportStartSeconds, takeStart }: Pick<TakeRecord, "transportStartSeconds" | "takeStart">,
): Promise<InputCaptureStopPayload> {
  const { channels, sampleRate, frameCount } = await setWavLength(path);
  const durationSeconds = frameCount / sampleRate;
  return {
    durationSeconds,
    transportStartSeconds,
    transportEndSeconds: transportStartSeconds + durationSeconds,
    sampleRate,
    channels,
    frameCount,
    placementOffsetSeconds: 0,
    placementBeat: takeStart?.beat ?? null,
    placementTempoBpm: takeStart?.tempoBpm,
    leadingTrimSeconds: Math.max(0, -(takeStart?.seconds ?? 0)),
    timingAvailable: takeStart !== undefined,
    outputFilePath: path,
    isCut: true,
    missingFrames: 0,
  };
}

/** For a file as the audio host writes it: a heading of 44 bytes, and then nothing but sound. */
async function setWavLength(path: string): Promise<{ channels: number; sampleRate: number; frameCount: number }> {
  await using file = await open(path, "r+");
  const heading = Buffer.alloc(HEADING_BYTES);
  const { bytesRead } = await file.read(heading, 0, HEADING_BYTES, 0);
  const [channels, sampleRate, frameBytes] = [
    heading.readUInt16LE(22),
    heading.readUInt32LE(24),
    heading.readUInt16LE(32),
  ];
  // The computer ended before anything of it was on the disk.
  if (bytesRead < HEADING_BYTES) return { channels: 1, sampleRate: 48_000, frameCount: 0 };
  const isTake = heading.toString("latin1", 0, 4) === "RIFF" && heading.toString("latin1", 36, 40) === "data";
  if (!isTake || frameBytes === 0 || sampleRate === 0) {
    throw new Error(`"${path}" is no recorded take`);
  }
  const { size } = await file.stat();
  const frameCount = Math.floor((size - HEADING_BYTES) / frameBytes);
  const dataBytes = frameCount * frameBytes;
  // Each part of a WAV file ends on an even byte.
  const paddedBytes = dataBytes + (dataBytes % 2);
  await file.truncate(HEADING_BYTES + paddedBytes);
  heading.writeUInt32LE(HEADING_BYTES - 8 + paddedBytes, 4);
  heading.writeUInt32LE(dataBytes, 40);
  await file.write(heading, 0, HEADING_BYTES, 0);
  return { channels, sampleRate, frameCount };
}
