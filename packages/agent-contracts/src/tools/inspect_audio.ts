/*
 * Declares the tool that measures audio from a clip, a track, the mix or, where audioAttachments
 * is set, an attached file. That flag picks the model's schema and the wording of the description
 * together. Most of the text tells the model how to read the result: the units, which figures each
 * target yields, and what may not be concluded from them.
 */
import { inspectAudioInputSchema, inspectAudioProjectInputSchema } from "../inspect/audioInput.ts";
import { type AgentToolFeatures, defineTool } from "../toolKit.ts";
import { TOOL } from "../toolNames.ts";

export const inspectAudioTool = defineTool({
  name: "inspect_audio",
  order: 90,
  strategy: "unqueued",
  writes: "none",
  card: { kind: "inspect", label: "Inspect audio", progress: "Inspecting audio" },
  provider: { repairStringifiedFields: ["target"] },
  inputSchema: inspectAudioInputSchema,
  // Has to branch on the same flag as the description; otherwise the model would read about
  // attachment targets that its schema lacks, or the reverse.
  modelInputSchema: ({ audioAttachments }) =>
    audioAttachments ? inspectAudioInputSchema : inspectAudioProjectInputSchema,
  description: inspectAudioDescription,
});

/**
 * Asks for just the one flag it reads, so it can be called without the full set of features.
 */
export function inspectAudioDescription({ audioAttachments }: Pick<AgentToolFeatures, "audioAttachments">): string {
  // The default range goes from narrow to wide: a clip target is measured over the clip, a track
  // target over the loop if one is enabled, and otherwise over the whole arrangement.
  const targets = audioAttachments
    ? "Targets: an audio clip (trackName and clipName), a track (trackName), the mix, or an audio attachment of this chat (attachmentId, with optional startSeconds and endSeconds in seconds of the file; by default its first 600 seconds). The optional beat range applies to project targets and defaults to the clip, else the enabled loop, else the whole arrangement."
    : "Targets: an audio clip (trackName and clipName), a track (trackName) or the mix. The optional beat range defaults to the clip, else the enabled loop, else the whole arrangement.";
  const fullContent = audioAttachments ? "A clip or attachment target returns" : "A clip target returns";
  // Two figures are differences and can be checked by hand: a sample peak of -3 dBFS with an RMS
  // of -15 gives a crest factor of 12 dB, and a true peak of -1 dBTP with an integrated loudness
  // of -14 LUFS gives a PLR of 13. Nulls mean silence and not a failed measurement. The statuses
  // for an unclear tempo or key are results to pass on, so the model isn't driven to guess.
  return [
    `Measure audio with a local, deterministic analysis of the project state captured when the inspection starts. Call ${TOOL.inspect_audio} again after edits.`,
    `${targets} For a MIDI clip, measure its track over the clip's beats. Ask for the smallest useful target and beat range.`,
    "Levels are in dBFS, differences in dB, frequencies in Hz; null means silence. Use the applicability and confidence stated with onset and pitch estimates.",
    'In full tiers, tempo and key come from the rendered audio: a tempo has status "detected" with bpm and an optional alternateBpm (a plausible half or double time, or a 3:2 grouping), or status "no_clear_tempo"; a key has status "detected" with tonic, mode and confidence, or status "no_clear_key". Report an unclear tempo or key as unclear and never guess. When a full-tier result has no tempo or key, this studio version cannot estimate them: say so, and never infer them from project settings or file names.',
    `${fullContent} full content measurements. A track target returns measurements before and after its effects, plus level-only post-fader deltas. The mix returns master measurements, plus per-track contributors and level-only contributors of the fixed returns.`,
    "Every level has sample peak, true peak (dBTP, 4x oversampled, after ITU-R BS.1770-4 Annex 2), RMS and crest factor (sample peak in dB minus RMS in dB). Full tiers add the maximum momentary loudness (400 ms window, LUFS), the maximum short-term loudness (3 s window, LUFS), the loudness range (EBU Tech 3342) and PLR (true peak minus integrated loudness). The tracks of a mix add stereo balance, correlation and width and the eight band energies in their fixed order; band energies and balance are rounded to 0.1 dB. When a mix result would exceed 64 KiB, per-track bands are left out, starting with the tracks of lowest level, and truncated is true.",
    "Never claim to have heard or listened in a semantic sense, and never infer instrument, genre, mood, quality or production intent.",
    "AUDIO_ENGINE_BUSY means that another analysis is already running, not that playback is active.",
  ].join("\n");
}
