/*
 * Resolves the chat's model from the user's settings and the presets, and tells whether it accepts
 * audio. Without settings or a resolved model, the answer is no.
 */
import { modelAcceptsAudioInput } from "@corvane/agent-contracts";
import { useModelPresetsState } from "@corvane/page/models";
import { useOptionalUserSettings } from "@corvane/page/settings";
import { resolveChatModelSelection } from "../../../session/chatModelSelection.ts";

export function useCurrentModelCanListen(): boolean {
  const settings = useOptionalUserSettings()?.settings;
  const presets = useModelPresetsState();
  if (!settings) return false;
  const { resolvedModel } = resolveChatModelSelection({ settings, ...presets });
  return resolvedModel !== undefined && modelAcceptsAudioInput(resolvedModel);
}
