import {
  type SidecarAnalyzeOfflineRequest,
  type SidecarRenderOfflineRequest,
  validateAudioEngineCommandBatch,
  validateAudioEngineConfig,
  validateSidecarAnalyzeOfflineRequest,
  validateSidecarRenderOfflineRequest,
} from "@corvane/agent";

/** The page can't ask for a render that needs an idle engine: there it always stands ready to play. */
export const PRODUCT_RENDER_OFFLINE_WORKSPACE_POLICY = "allow_configured_workspace";

const RENDER_FIELDS = [
  "config",
  "setupBatch",
  "playbackPlan",
  "durationSeconds",
  "sampleRate",
  "channels",
  "tailPolicy",
  "outputFormat",
] as const satisfies readonly (keyof SidecarRenderOfflineRequest)[];

const ANALYSIS_FIELDS = [
  "config",
  "setupBatch",
  "playbackPlan",
  "target",
  "rangeStartSeconds",
  "rangeEndSeconds",
  "tailPolicy",
] as const satisfies readonly (keyof SidecarAnalyzeOfflineRequest)[];

// Only what is known goes on. Another member could name a file for the host to read or write.

export function validateProductRenderOfflinePayload(payload: object): SidecarRenderOfflineRequest {
  const request: SidecarRenderOfflineRequest = {
    ...pick(payload as SidecarRenderOfflineRequest, RENDER_FIELDS),
    workspacePolicy: PRODUCT_RENDER_OFFLINE_WORKSPACE_POLICY,
  };
  validateAudioEngineConfig(request.config);
  if (request.setupBatch !== undefined) validateAudioEngineCommandBatch(request.setupBatch);
  return validateSidecarRenderOfflineRequest(request);
}

export function validateProductAnalyzeOfflinePayload(payload: object): SidecarAnalyzeOfflineRequest {
  return validateSidecarAnalyzeOfflineRequest(pick(payload as SidecarAnalyzeOfflineRequest, ANALYSIS_FIELDS));
}

function pick<Value extends object, Field extends keyof Value>(value: Value, fields: readonly Field[]) {
  return Object.fromEntries(
    fields.filter((field) => value[field] !== undefined).map((field) => [field, value[field]]),
  ) as Pick<Value, Field>;
}
