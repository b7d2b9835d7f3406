/*
 * Gathers snapshots of the player for traces. The full trace joins three views: totals over the
 * loaded samplers, a summary of each track, and the engine's own figures brought to a fixed set of
 * fields. They are read from the live player at the call, not kept up to date in between. Without
 * a bridge the engine's part and the output level are null, while the rest is still told.
 */
import type { SidecarDiagnostics } from "@corvane/agent";
import type { DeepReadonly } from "@corvane/project-ops";
import { DISABLED_TRACK_EFFECT_KIND_SET, TRACK_EFFECT_KINDS, type TrackEffects } from "@corvane/sound-catalog";
import type { MultiTrackPlayer } from "./multiTrackPlayer.ts";

// What the player can tell of itself when something doesn't sound as it should.

/** What the player counts. The counts of single runs begin anew with each run. */
export const NO_PLAYER_COUNTS = {
  /** Notes whose key had gone up, or got another instrument, before they could sound. */
  monitor_drop_epoch: 0,
  monitor_drop_released: 0,
  monitor_drop_no_node: 0,
  stuck_voice_count_after_stop: 0,
  audio_recovery_attempt_count: 0,
  audio_recovery_success_count: 0,
  audio_recovery_failure_count: 0,
};

/** The page renders no sound itself. Traces have these fields all the same, so that they can be compared by name. */
const NO_RENDERER = {
  active_audio_node_count: 0,
  peak_active_audio_node_count: 0,
  renderer_active_layer_count: 0,
  renderer_peak_active_layer_count: 0,
  renderer_failed_track_count: 0,
  renderer_non_finite_output_count: 0,
  renderer_emergency_clamp_count: 0,
  renderer_dropped_command_count: 0,
  track_effect_node_count: 0,
  peak_track_effect_node_count: 0,
  audio_context_state: null,
  audio_context_sample_rate: null,
  last_renderer_failure_message: null,
  last_renderer_failure_stage: null,
};

/**
 * An rms of 0.000001 gives exactly this level; anything quieter but above 0 is told as -120 too,
 * not as null.
 */
const QUIETEST_DB = -120;

export function getDiagnosticsSnapshot(player: MultiTrackPlayer) {
  // Only instruments that have finished loading are asked, since a track's node is null until
  // then. A track on the engine's synthesizer adds nothing to the sums.
  const stats = player.getSamplerInstruments().map((node) => node.getRuntimeDiagnostics());
  // Peaks are added up as well: samplers that peaked at 3 and 5 sources give 8, even if they did
  // so at different moments. Without samplers the sum is 0.
  const sumOf = (count: keyof (typeof stats)[number]) => stats.reduce((sum, each) => sum + each[count], 0);
  // A kind of effect counts once for each track that has it enabled, so the same kind on two
  // tracks adds 2.
  const effects = [...player.states.values()].map((state) => getEnabledEffectCount(state.effects));
  const enabledEffectCount = effects.reduce((sum, count) => sum + count, 0);
  return {
    ...player.counts,
    ...NO_RENDERER,
    is_playing: player.isPlaying,
    active_track_count: player.states.size,
    active_voice_count: sumOf("activeVoiceCount"),
    active_source_count: sumOf("activeSourceCount"),
    peak_active_source_count: sumOf("peakActiveSourceCount"),
    projected_over_budget_count: sumOf("projectedOverBudgetCount"),
    rejected_note_on_count: sumOf("rejectedNoteOnCount"),
    peak_selected_layer_count: Math.max(0, ...stats.map((each) => each.peakSelectedLayerCount)),
    track_effects_enabled_count: enabledEffectCount,
    peak_track_effects_enabled_count: enabledEffectCount,
    track_effect_routed_node_count: enabledEffectCount,
    peak_track_effect_routed_node_count: enabledEffectCount,
    current_beats: player.transport.getCurrentTimeBeats(),
    master_output_level_db: getMasterOutputLevelDb(player.getAudioEngineBridge()?.getDiagnostics() ?? null),
  };
}

/**
 * While a sampler loads, its track has nodeType "none" and voice counts of 0. engineSynthetic is
 * asked first, because a synthesizer's track has a null node as well. The effects are the state's
 * own object, not a copy.
 */
export const getDebugTrackSummary = (player: MultiTrackPlayer) =>
  Array.from(player.states, ([trackId, { presetId, node, engineSynthetic, effects }]) => ({
    trackId,
    presetId,
    hasNode: node !== null,
    nodeType: engineSynthetic ? "synthetic" : node ? "multisampled" : "none",
    activeVoiceCount: node?.getRuntimeDiagnostics().activeVoiceCount ?? 0,
    activeSourceCount: node?.getRuntimeDiagnostics().activeSourceCount ?? 0,
    activeAudioNodeCount: 0,
    effectNodeCount: 0,
    enabledEffectCount: getEnabledEffectCount(effects),
    effects,
    rendererDiagnostics: null,
    monitoredPitches: player.monitorNotes.pitchesOf(trackId),
  }));

export function getDebugTraceSnapshot(player: MultiTrackPlayer) {
  const bridge = player.getAudioEngineBridge();
  return {
    diagnostics: getDiagnosticsSnapshot(player),
    trackState: getDebugTrackSummary(player),
    engineKind: bridge?.engineKind ?? null,
    audioEngine: normalizeEngineDiagnostics(bridge?.getDiagnostics() ?? null),
  };
}

/**
 * A kind in the disabled set doesn't count even when the track has it enabled, and one that the
 * track lacks counts as off.
 */
const getEnabledEffectCount = (effects: DeepReadonly<TrackEffects>): number =>
  TRACK_EFFECT_KINDS.filter((kind) => !DISABLED_TRACK_EFFECT_KIND_SET.has(kind) && effects[kind]?.enabled).length;

/** Null for silence. */
export function getMasterOutputLevelDb(diagnostics: Pick<SidecarDiagnostics, "rmsOutput"> | null): number | null {
  const { rmsOutput = 0 } = diagnostics ?? {};
  // An rms of 1 gives 0 dB and 0.5 about -6. The check comes before the logarithm, which would be
  // minus infinity for 0 and NaN for a negative number.
  return Number.isFinite(rmsOutput) && rmsOutput > 0 ? Math.max(QUIETEST_DB, 20 * Math.log10(rmsOutput)) : null;
}

/**
 * The keys decide which figures normalizeEngineDiagnostics passes on, and the values stand in
 * where the engine says nothing. Apart from rmsOutput and playing, a figure that isn't listed here
 * is dropped.
 */
const NO_LOAD = {
  tracks: [] as NonNullable<SidecarDiagnostics["tracks"]>,
  activeSamplerVoiceCount: 0,
  activeSynthVoiceCount: 0,
  sampleBufferCount: 0,
  currentProcessMs: 0,
  peakProcessMs: 0,
  p95ProcessMs: 0,
  p99ProcessMs: 0,
  renderBudgetMs: 0,
  processUtilization: 0,
  overloadCount: 0,
  underrunCount: 0,
  effectiveEffectCount: 0,
  routedEffectCount: 0,
  tailActiveCount: 0,
  droppedCommandCount: 0,
  lateScheduledCommandCount: 0,
  rejectedNoteOnCount: 0,
  stolenVoiceCount: 0,
  failedNoteOnCommandCount: 0,
  pendingScheduledCommandCount: 0,
  queuedScheduledCommandCount: 0,
  maxScheduledCommandCount: 0,
};

/** The engine doesn't measure these. Traces have them all the same, so that they can be compared by name. */
const NOT_MEASURED = { insertRenderCost: 0, timeEffectRenderCost: 0, inputActive: false, sharedTimeEffectCount: 0 };

/** What the engine says of itself, with nothing missing that displays count on. */
export type EngineDiagnostics = typeof NO_LOAD &
  typeof NOT_MEASURED &
  Partial<Pick<SidecarDiagnostics, "rmsOutput" | "playing">>;

/** Other names that an engine may use for the same fields. */
const OTHER_NAMES: Record<string, string> = {
  activeSamplerVoiceCount: "activeSamplerVoices",
  activeSynthVoiceCount: "activeSynthVoices",
  droppedCommandCount: "droppedCommandTotal",
};

export function normalizeEngineDiagnostics(diagnostics: Partial<SidecarDiagnostics> | null): EngineDiagnostics | null {
  if (!diagnostics) return null;
  const said = diagnostics as Record<string, unknown>;
  // The field's own name wins, then its other name, then the default. A reported 0 is kept:
  // droppedCommandCount 0 beside droppedCommandTotal 4 gives 0, while null or undefined moves on
  // to the next.
  const load = Object.entries(NO_LOAD).map(([name, none]) => [name, said[name] ?? said[OTHER_NAMES[name]] ?? none]);
  // These two get no default, so a level or state that the engine didn't tell stays undefined and
  // can't be taken for 0 or false.
  const { rmsOutput, playing } = diagnostics;
  return { ...(Object.fromEntries(load) as typeof NO_LOAD), ...NOT_MEASURED, rmsOutput, playing };
}
