/*
 * Replaces the audio service's calls for recording with ones that write a tone to the disk. The
 * variable growing holds the path of the running take and links the calls: a start sets it, a stop
 * renames that file to the wanted path and clears it, and killHost clears it but leaves the file.
 */
import { randomUUID } from "node:crypto";
import { closeSync, openSync, renameSync, writeSync } from "node:fs";
import { join } from "node:path";
import {
  AudioSidecarError,
  type InputCaptureStopPayload,
  type SidecarDiagnostics,
  type TakeStart,
} from "@corvane/agent";
import { vi } from "vitest";
import { getAudioSidecarService } from "../../audioSidecar/index.ts";
import { writeTone } from "../../audioSidecar/testing/writeTone.ts";

/** Records a second of a tone where there is no microphone, with the same files and answers as the audio host. */
export function standInCapture(userData: string) {
  const service = getAudioSidecarService();
  const hostProcess = vi.spyOn(service.host, "processId", "get").mockReturnValue(1);
  let growing: string | null = null;
  vi.spyOn(service, "ensureStarted").mockResolvedValue({} as never);
  vi.spyOn(service, "openDevice").mockResolvedValue({} as never);
  const startInputCapture = vi.spyOn(service, "startInputCapture").mockImplementation(async () => {
    // The name has to match the pattern that isTakeRecord demands of growingFile, or a record that
    // mentions it would be read as null.
    growing = join(userData, "audio-recording-captures", `take-${randomUUID()}.wav`);
    writeTone(growing);
    // The largest number that four bytes hold stands in the header while the take grows; the real
    // length follows at the stop.
    writeLength(growing, 2 ** 32 - 1);
    return { transportStartSeconds: 2, takeFilePath: growing };
  });
  const stopInputCapture = vi.spyOn(service, "stopInputCapture").mockImplementation(async (outputFilePath) => {
    if (!growing) throw new AudioSidecarError("invalid_request", "Nothing is being recorded.");
    // 48,000 frames of one channel at two bytes each make 96,000 bytes, in line with the
    // frameCount of capture.
    writeLength(growing, 96_000);
    renameSync(growing, outputFilePath);
    growing = null;
    return { ...capture, outputFilePath };
  });
  return {
    startInputCapture,
    stopInputCapture,
    isRecording: () => growing !== null,
    /** As it is reported while a take runs. */
    reportTakeStart(takeStart: TakeStart) {
      vi.spyOn(service.host, "latestDiagnostics", "get").mockReturnValue({ takeStart } as SidecarDiagnostics);
    },
    /** What it has written stays. */
    killHost() {
      // The header keeps its unfinished length, and a later stop throws, as after any take that
      // has ended.
      growing = null;
      hostProcess.mockReturnValue(2);
    },
  };
}

/**
 * The numbers belong together: 48,000 frames at 48,000 per second last 1 second, from 2 to 3 on
 * the transport. The stop fills in outputFilePath.
 */
export const capture: InputCaptureStopPayload = {
  durationSeconds: 1,
  transportStartSeconds: 2,
  transportEndSeconds: 3,
  sampleRate: 48_000,
  channels: 1,
  frameCount: 48_000,
  placementOffsetSeconds: 0,
  placementBeat: null,
  leadingTrimSeconds: 0,
  timingAvailable: true,
  outputFilePath: "",
  isCut: false,
  missingFrames: 0,
};

function writeLength(path: string, bytes: number): void {
  // Opened with "r+" to change four bytes in place; "w" would empty the file first.
  const file = openSync(path, "r+");
  const length = Buffer.alloc(4);
  length.writeUInt32LE(bytes);
  writeSync(file, length, 0, 4, 40);
  closeSync(file);
}
