/*
 * Starts the engine's transport with one batch, after a pending stop is cancelled, the engine is
 * running and earlier commands are through. It answers false without a player, after disposal or
 * when the engine doesn't get ready. A timed start is anchored before the waits and mapped to the
 * host's clock again after them.
 */
import type { AudioEngineCommand } from "@corvane/agent";
import { isFiniteNumber } from "@corvane/sound-catalog";
import type { BridgeParts } from "../bridgeParts.ts";

type Parts = Pick<
  BridgeParts,
  | "anchors"
  | "client"
  | "commandBatch"
  | "monitorInput"
  | "planInstaller"
  | "playbackStop"
  | "readiness"
  | "state"
  | "utilityTone"
  | "voices"
>;

/** Lets the engine play from these beats on, at a time of the page's audio clock or at once. */
export async function startTransport(
  parts: Parts,
  positionBeats: number,
  startSeconds: number | undefined,
): Promise<boolean> {
  const { state, client, commandBatch, playbackStop, planInstaller, readiness, anchors } = parts;
  if (!state.player || state.isDisposed) return false;
  // Has to be read before the cancel below; it decides whether a failed start must finish the stop
  // itself.
  const cutsStopOff = playbackStop.hasPendingStop();
  playbackStop.cancelPendingStopForPlaybackStart();
  const isTimed = isFiniteNumber(startSeconds);
  if (isTimed) anchors.confirm(startSeconds);
  if (!readiness.isLivePlaybackEngineReady() && !(await readiness.waitForProcessorRunning())) {
    if (cutsStopOff && client.isStarted()) await finishStop(parts);
    return false;
  }
  await commandBatch.awaitQueue();
  if (isTimed) {
    // The waits above took time, so the host's clock is read afresh before capture works out the
    // start from it.
    await parts.utilityTone.refreshHostClock();
    anchors.capture();
  }
  parts.voices.clearPlaybackScope();
  // Missing diagnostics count as not playing. Readiness is asked again, since the waits may have
  // changed it.
  const isWarm =
    client.getLatestDiagnostics()?.playing !== true &&
    readiness.isLivePlaybackEngineReady() &&
    planInstaller.hasInstalledPlan();
  const commands = buildPlaybackStartCommands(parts, positionBeats, isTimed ? startSeconds : undefined, isWarm);
  return commandBatch.sendAndAwait(commands, isWarm ? "onPlaybackStart:transport" : "onPlaybackStart");
}

/** An engine that stands with its plan has nothing to silence, and begins at full level. */
function buildPlaybackStartCommands(
  { state, planInstaller, utilityTone, monitorInput }: Parts,
  positionBeats: number,
  timeSeconds: number | undefined,
  isWarm: boolean,
): readonly AudioEngineCommand[] {
  // A null fence leaves the field out of the command.
  const planFence = planInstaller.playFence();
  // Tails are spared while live input sounds, as resetting them would cut it, too.
  const voices = { voiceScope: "playback", resetTails: !monitorInput.hasLiveMonitorInput() } as const;
  return [
    { type: "set_master", gain: state.masterGain, rampMs: isWarm ? 0 : 10 },
    ...utilityTone.buildSilenceSyntheticSourceCommands({ includeUtilityTracks: false }),
    ...(isWarm
      ? []
      : [{ type: "kill_sampler_voices", ...voices } as const, { type: "kill_synth_voices", ...voices } as const]),
    {
      type: "set_transport",
      playing: true,
      positionBeats,
      tempoBpm: state.tempoBpm,
      clearScheduledCommands: false,
      ...(planFence && { planFence }),
      ...(timeSeconds !== undefined && { timeSeconds }),
    },
  ];
}

/** The start has cancelled a stop, and can't take its place. */
async function finishStop({ state, commandBatch }: Parts): Promise<void> {
  // Voices are silenced before the master returns to full level, so nothing left over is heard
  // again.
  const voices = { voiceScope: "playback", resetTails: true } as const;
  await commandBatch.sendAndAwait(
    [
      { type: "kill_sampler_voices", ...voices },
      { type: "kill_synth_voices", ...voices },
      { type: "set_transport", playing: false, resetTails: true, clearScheduledCommands: false },
      { type: "set_master", gain: state.masterGain, rampMs: 0 },
    ],
    "onPlaybackStart:failed-readiness-stop-recovery",
  );
}
