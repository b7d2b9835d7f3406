import type { AudioEngineCommand } from "@corvane/agent";
import { isFiniteNumber } from "@corvane/sound-catalog";

/** One moment, the start of playback, on the page's audio clock and on the host's schedule clock. */
export interface ScheduleTimes {
  productPlaybackAudioStartTime: number | null;
  sidecarPlaybackScheduleStartTime: number | null;
}

/** The same moment on the host's clock. */
export function shiftToHostScheduleTime(pageSeconds: number, pageStart: number, hostStart: number): number {
  return hostStart + (pageSeconds - pageStart);
}

/** Without a start to go by, times stay as they are. */
export function withHostScheduleTimes(
  commands: readonly AudioEngineCommand[],
  { productPlaybackAudioStartTime: pageStart, sidecarPlaybackScheduleStartTime: hostStart }: ScheduleTimes,
): readonly AudioEngineCommand[] {
  if (pageStart === null || hostStart === null) return commands;
  return commands.map((command) =>
    "timeSeconds" in command && isFiniteNumber(command.timeSeconds)
      ? { ...command, timeSeconds: shiftToHostScheduleTime(command.timeSeconds, pageStart, hostStart) }
      : command,
  );
}
