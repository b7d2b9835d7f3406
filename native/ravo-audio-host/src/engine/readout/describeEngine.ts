/*
 * Gathers one flat record from the engine's transport, counters, voices, tracks and output. Tracks
 * that are leaving are dropped first, and the sums, costs and track list are built from the rest.
 * Reading isn't free of effects: it also hands the spectrum taps to the track that has the focus.
 * That must happen before the tracks are described, because their spectra are read through those
 * taps.
 */
import type {
  SidecarCommandDiagnostics,
  SidecarDiagnostics,
  SidecarLoadDiagnostics,
  SidecarTransportDiagnostics,
} from "@corvane/agent/audioEngine";
import type { AudioEngine } from "../engine.ts";
import { describeTrack } from "./describeTrack.ts";

/** The engine's part of the host's diagnostics. */
export type EngineDiagnostics = SidecarTransportDiagnostics &
  SidecarCommandDiagnostics &
  Omit<SidecarLoadDiagnostics, "underrunCount"> &
  Pick<
    SidecarDiagnostics,
    "peakOutput" | "rmsOutput" | "calibrationActive" | "sampleBufferCount" | "tracks" | "preview"
  > &
  Pick<SidecarDiagnostics, "engineSampleRate" | "diagnosticsFocusTrackId" | "synthModulation">;

/** As many as the studio names. */
const SHOWN_COSTS = 5;

export function describeEngine(engine: AudioEngine): EngineDiagnostics {
  const { output, counts, playback, voices, focusId } = engine;
  const tracks = engine.tracks.all.filter(({ isLeaving }) => !isLeaving);
  // Adds up a figure over the tracks that stay, so voices and commands of a leaving track aren't
  // in these sums.
  const sumOf = (count: (track: (typeof tracks)[number]) => number) =>
    tracks.reduce((sum, track) => sum + count(track), 0);
  const scheduled = new Map<string, number>();
  for (const { schedule } of tracks) {
    // A group may be spread over several tracks: two commands on one and one on another give a
    // count of 3. Entries without a group id are passed over here, though the total of pending
    // commands comes from `schedule.count`.
    for (const groupId of schedule.groupIds) if (groupId) scheduled.set(groupId, (scheduled.get(groupId) ?? 0) + 1);
  }
  const focused = engine.tracks.find(focusId);
  // Repeated at each reading, as effects may have been replaced since the last one. Without a
  // focused track, this takes the taps back from the effects that were watched.
  engine.focus.set(focused);
  const synthModulation = focused?.instrument.describeModulation(focusId);
  // Laid out flat with the track's id, since the counts and the ranking of costs below go across
  // all these tracks.
  const effects = tracks.flatMap((track) =>
    track.effects.effects.map(({ slot, descriptor, cost, effect }) => {
      return {
        trackId: track.id,
        slot,
        kind: descriptor.kind,
        renderMs: cost.ms,
        isRinging: effect.isRinging,
        descriptor,
      };
    }),
  );

  // Both rankings sort arrays that `map` has just made, so the order of the tracks stays as it is.
  // A track with 0.4 ms for voices and 0.3 ms for effects ranks with 0.7 ms. Tracks without a
  // mixer count in the sums and rankings but are left out of `tracks`. With no modulation to show,
  // `synthModulation` is absent rather than undefined.
  return {
    ...playback.read(),
    scheduleClockSeconds: engine.clock / engine.sampleRate,
    engineSampleRate: engine.sampleRate,
    playbackPlanLastReplace: counts.lastReplace,
    planInstallCount: counts.planInstalls,
    planInstallLastMs: counts.planInstallMs,
    planInstallPeakMs: counts.planInstallPeakMs,

    lastCommandBatchSequence: counts.lastBatch,
    acceptedCommandTotal: counts.accepted,
    droppedCommandTotal: counts.dropped,
    droppedCommandCount: counts.dropped,
    lateScheduledCommandCount: counts.late,
    pendingScheduledCommandCount: sumOf(({ schedule }) => schedule.count),
    scheduledCommandGroups: [...scheduled].map(([scheduleGroupId, pendingCount]) => ({
      scheduleGroupId,
      pendingCount,
    })),

    activeSamplerVoiceCount: sumOf(({ instrument }) => instrument.countSampled()),
    activeSynthVoiceCount: sumOf(({ instrument }) => instrument.countSynth()),
    activePlaybackSamplerVoiceCount: sumOf(({ instrument }) => instrument.countSampled("playback")),
    activePlaybackSynthVoiceCount: sumOf(({ instrument }) => instrument.countSynth("playback")),
    rejectedNoteOnCount: voices.monitor.rejectedNotes,
    stolenVoiceCount: voices.synth.stolenCount + voices.sampled.stolenCount,

    processCount: engine.blockCount,
    ...engine.load.read(),
    nonFiniteOutputCount: voices.monitor.brokenBlocks,
    effectiveEffectCount: effects.filter(({ descriptor }) => descriptor.enabled).length,
    routedEffectCount: effects.filter(({ descriptor }) => "route" in descriptor && descriptor.route === "send").length,
    tailActiveCount: effects.filter(({ isRinging }) => isRinging).length,
    renderCostTopTracks: tracks
      .map(({ id, voiceCost, effectCost }) => ({
        trackId: id,
        renderMs: voiceCost.ms + effectCost.ms,
        voiceRenderMs: voiceCost.ms,
        effectRenderMs: effectCost.ms,
        spectrumRenderMs: 0,
      }))
      .sort((a, b) => b.renderMs - a.renderMs)
      .slice(0, SHOWN_COSTS),
    renderCostTopEffects: effects
      .map(({ trackId, slot, kind, renderMs }) => ({ trackId, slot, kind, renderMs }))
      .sort((a, b) => b.renderMs - a.renderMs)
      .slice(0, SHOWN_COSTS),

    peakOutput: output.meter.peak,
    rmsOutput: output.meter.rms,
    calibrationActive: output.calibration.isSounding,
    sampleBufferCount: engine.samples.size,
    tracks: tracks.filter(({ hasMixer }) => hasMixer).map((track) => describeTrack(track, track === focused)),
    preview: output.describePreview(),
    diagnosticsFocusTrackId: focusId,
    ...(synthModulation && { synthModulation }),
  };
}
