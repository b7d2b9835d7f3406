/*
 * Works out the model request from the given settings and the presets as they stand at the call,
 * so a later call can answer differently.
 */
import { readModelPresetsState } from "@corvane/page/models";
import { type ModelSettings, resolveChatModelSelection } from "../session/chatModelSelection.ts";
import { type ModelRequest, withResolvedModel } from "../session/modelRequest.ts";

/** The model that the user wants now. */
export function readModelRequest(settings: ModelSettings): ModelRequest {
  const { requestFields, resolvedModel } = resolveChatModelSelection({ settings, ...readModelPresetsState() });
  return withResolvedModel(requestFields, resolvedModel);
}
