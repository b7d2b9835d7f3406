/*
 * Builds a small song together with the requests to export it. One list of two tracks feeds the
 * stored snapshot, the render plans and the request, so their track ids agree. A request carries
 * only the payload of its own kind: notes for MIDI, one plan for the mix, or one plan per track
 * for the stems. Project and generation are the same throughout, which ties each plan to the
 * request around it.
 */
import {
  type AudioEngineCommand,
  type ExportKind,
  type ExportRenderPlan,
  type MediaExportRequest,
  type PlaybackPlan,
  playbackPlanSimpleSynthClip,
  type SidecarOfflineTailPolicy,
} from "@corvane/agent";
import { type EngineProjectSnapshot, workingGeneration } from "@corvane/project-ops";
import { PROJECT_ID, testClip, testId, testSnapshot, testTrack } from "../../localProject/testing/projects.ts";

const config = {
  version: 4,
  sampleRate: 48_000,
  blockSize: 128,
  maxTracks: 8,
  maxBuses: 4,
  maxEffectsPerTrack: 8,
  maxVoices: 64,
} as const;

const LIMITER: AudioEngineCommand = {
  type: "set_output_effect",
  slot: 0,
  effect: {
    kind: "limiter",
    enabled: true,
    thresholdDb: -1,
    releaseMs: 50,
    ceilingDb: -0.3,
    lookaheadMs: 2,
    mode: 1,
    rampMs: 0,
  },
};

const TAIL: SidecarOfflineTailPolicy = { mode: "hard_cut" };

/**
 * The beats are the length of the note, the seconds that of the track's own stem. At 48,000 Hz the
 * stems are planned for 48,000 and 96,000 frames, so an export has to bring them to one length.
 */
const tracks = [
  { id: testId(11), name: "Bass", beats: 1, seconds: 1 },
  { id: testId(12), name: "Lead", beats: 4, seconds: 2 },
];

/** A song of two tracks that play together, the second for longer. */
export const song: EngineProjectSnapshot = testSnapshot({
  tracks: tracks.map(({ id, name }, orderIndex) => testTrack({ id, name, orderIndex })),
  clips: tracks.map(({ id }, index) => testClip({ id: testId(21 + index), trackId: id, ravoscript: "C4 q" })),
});

/** As the page plans it: the mix goes through the output limiter, a stem doesn't. */
export function renderPlan(only?: number): ExportRenderPlan {
  // Whatever isn't replaced below, such as the instrument, comes from the first track of the
  // ready-made plan. Both tracks thus sound alike except for pitch, length, gain and pan.
  const [lead] = playbackPlanSimpleSynthClip.tracks;
  const all = tracks.map(({ id, beats }, index) => ({
    ...lead,
    trackId: id,
    engineTrackId: index + 1,
    gain: 0.4,
    pan: index === 0 ? -0.3 : 0.5,
    eventLanes: lead.eventLanes.map((lane) => ({
      ...lane,
      clipId: testId(21 + index),
      events: lane.events.map((event) => ({
        ...event,
        ...pitch(48 + 19 * index),
        durationBeats: beats,
        voiceId: index + 1,
      })),
    })),
  })) as PlaybackPlan["tracks"];
  // Compared with undefined because 0 is a valid index: renderPlan(0) is the stem of the first
  // track, and renderPlan() is the mix of both, 2 seconds long like the longer one.
  const commands: AudioEngineCommand[] = only === undefined ? [LIMITER] : [];
  return {
    projectId: PROJECT_ID,
    workingGeneration: workingGeneration(1),
    config,
    setupBatch: { version: 4, sequence: 1, commands },
    playbackPlan: { ...playbackPlanSimpleSynthClip, tracks: only === undefined ? all : [all[only]] },
    durationSeconds: only === undefined ? 2 : tracks[only].seconds,
    tailPolicy: TAIL,
    sampleRegistrations: [],
  };
}

/**
 * Equal temperament with note 69 at 440 Hz, and 12 notes to a doubling. The two tracks use 48 and
 * 67, about 130.8 Hz and 392 Hz.
 */
const pitch = (note: number) => ({ pitch: note, frequencyHz: 440 * 2 ** ((note - 69) / 12) });

const KINDS = { export_midi: "midi", export_mix: "mix", export_stems: "stems" } as const;

/**
 * The additions are spread last and replace whole top-level fields, so a readiness given there
 * must be complete.
 */
export function exportRequest(
  action: keyof typeof KINDS,
  clientOpId: string,
  more: Partial<MediaExportRequest> = {},
): MediaExportRequest {
  const kind: ExportKind = KINDS[action];
  // Goes into the request and its readiness alike. It has to match what renderPlan names, or the
  // parts would speak of different states of the project.
  const binding = { projectId: PROJECT_ID, workingGeneration: workingGeneration(1) };
  const notes = [{ pitch: 60, startBeats: 0, durationBeats: 1, velocity: 100 }];
  return {
    action,
    ...binding,
    requestId: `request-${clientOpId}`,
    clientOpId,
    readiness: {
      ...binding,
      kind,
      ready: true,
      engineReady: true,
      hasRenderableContent: true,
      missingAssetIds: [],
      blockers: [],
    },
    projectName: "Wait...",
    ...(kind === "midi" && {
      midi: { tracks: tracks.map(({ id, name }) => ({ trackId: id, name, notes })), tempo: 90 },
    }),
    ...(kind === "mix" && { mixPlan: renderPlan() }),
    ...(kind === "stems" && {
      stemPlans: tracks.map(({ id, name }, index) => ({ trackId: id, name, plan: renderPlan(index) })),
    }),
    ...more,
  };
}
