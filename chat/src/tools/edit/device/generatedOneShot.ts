import type { EditDeviceWorkflowInput } from "@corvane/agent-contracts";
import { pageLogger } from "@corvane/page/log";
import { resolveTrackSynthPatch } from "@corvane/playback/plans";
import type { ToolRunContext } from "../../clientTool.ts";
import { resolveChatProjectId } from "../../resolveChatProjectId.ts";
import type { ToolResultEnvelope } from "../../results/toolResultEnvelope.ts";

export const GENERATED_ONE_SHOT_ACTION_PREFIX = "generated_one_shot.";

export const ONE_SHOT_RESULT_DATA = Object.freeze({
  tool: "edit_device",
  action: "generate_one_shot",
  generationKind: "one_shot",
  heardAudio: false,
} as const);

export interface OneShotInvocation extends Pick<ToolRunContext, "port" | "isCurrent" | "commit"> {
  readonly projectId: string;
  readonly invocationId: string;
}

export type RunGenerateOneShot = (
  input: EditDeviceWorkflowInput,
  invocation: OneShotInvocation,
) => Promise<ToolResultEnvelope>;

/** Holds the place of the workflow, which isn't built yet: it says so, and changes nothing. */
const runGenerateOneShot: RunGenerateOneShot = async () => {
  throw new Error("Generated one-shots are not available in this version of the studio.");
};

/** Has a sound generated and puts it on an oscillator of the track's synthesizer. */
export async function generateAudibleOneShot(
  input: EditDeviceWorkflowInput,
  context: ToolRunContext,
  generate: RunGenerateOneShot = runGenerateOneShot,
): Promise<ToolResultEnvelope> {
  const { port, isCurrent, commit, callId } = context;
  const projectId = port.getSnapshot().projectId || resolveChatProjectId(context.projectId);
  if (!projectId) throw new Error("Project context is unavailable");
  const result = await generate(input, { projectId, port, invocationId: callId, isCurrent, commit });
  if (result.status === "success") {
    try {
      await commit(() => switchOnOscillator(input, context));
    } catch (error) {
      // The sound is in its place all the same.
      pageLogger.warn("[edit_device] The oscillator of a generated sound could not be switched on", error);
    }
  }
  return result;
}

/** On an oscillator that is off, the new sound would not be heard. */
async function switchOnOscillator(
  { workflow: { trackId, oscillator } }: EditDeviceWorkflowInput,
  { port, callId }: ToolRunContext,
): Promise<void> {
  const track = port.getSnapshot().entities.tracks.get(trackId);
  if (!track) return;
  const patch = resolveTrackSynthPatch(track.presetId || track.instrumentId, track.instrumentSource);
  if (patch[oscillator].enabled) return;
  await port.applyProjectOperations({
    operations: [{ type: "device.applyPatch", trackId, patch: { [oscillator]: { enabled: true } } }],
    expectedWorkingGeneration: port.getWorkingGeneration(),
    clientOpId: `${callId}:oscillator`,
  });
}
