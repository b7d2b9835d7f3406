/*
 * Turns requests to start and stop a recording into calls of `capture`. Without an offset, 0 is
 * taken; the other settings stay undefined.
 */
import { type AllowedFolders, allowedOutput } from "../allowedFolders.ts";
import type { InputCapture } from "../capture/inputCapture.ts";
import { numberMember, optional, textMember } from "../members.ts";
import type { Handlers } from "./handlers.ts";

export function captureRequests(
  capture: InputCapture,
  { outputs }: AllowedFolders,
): Handlers<"start_input_capture" | "stop_input_capture"> {
  return {
    start_input_capture: (members) =>
      capture.start({
        recordingOffsetMs: optional(numberMember, members, "recordingOffsetMs") ?? 0,
        transportStartSeconds: optional(numberMember, members, "transportStartSeconds"),
        deviceId: optional(textMember, members, "deviceId"),
      }),
    stop_input_capture: async (members) => {
      // Read before the capture is stopped, so a request without a path fails while the recording
      // still runs.
      const outputFilePath = textMember(members, "outputFilePath");
      return { ...(await capture.stop(() => allowedOutput(outputFilePath, outputs))), outputFilePath };
    },
  };
}
