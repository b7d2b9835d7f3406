/*
 * Declares the tool that generates one sample or loop and places it as a clip on an audio track
 * that already exists. It is offered under a feature flag of its own, apart from the one that lets
 * the device tool make synth one-shots.
 */
import { generateAudioInputSchema } from "../generation/generateAudioInput.ts";
import { defineTool } from "../toolKit.ts";
import { TOOL } from "../toolNames.ts";

/**
 * The request's kind decides how its length is given: durationSeconds for a sample, a number of
 * bars for a loop. The ranges in the text are typed by hand and have to agree with the input
 * schema.
 */
export const generateAudioTool = defineTool({
  name: "generate_audio",
  order: 170,
  strategy: "prepare-then-queue",
  writes: "project",
  card: { kind: "mutation", label: "Generate audio", progress: "Generating audio" },
  provider: { repairStringifiedFields: ["request"] },
  inputSchema: generateAudioInputSchema,
  // Reads the flag for audio tracks, so this tool can be off while synth one-shots are on, or the
  // reverse.
  available: (features) => features.audioTrackSoundGenerationEnabled,
  description: `Generate one sample, or one loop aligned to whole bars, on an existing audio track and add it as a clip. One-shots for the synth stay with ${TOOL.edit_device}.
- Sample: { trackName, startBeat?, clipName?, request: { kind: "sample", prompt, durationSeconds } }, with durationSeconds from 1 to 30.
- Loop: { trackName, startBeat?, clipName?, request: { kind: "loop", prompt, bars } }, with bars 1, 2, 4 or 8.
Call ${TOOL.inspect_tracks} first: trackName must name an existing audio track. Create a missing track with ${TOOL.edit_tracks}; ${TOOL.generate_audio} never creates tracks. Leave out startBeat to let the studio choose the start.
Every call generates exactly one normalized output and creates one ordinary clip. The user reviews it through ordinary playback of the project, and can undo it in the usual way or ask for another generation.
Never ask for a number of candidates, an acceptance mode or a file path.`,
});
