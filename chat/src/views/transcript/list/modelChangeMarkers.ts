/*
 * Walks once through the chat and notes where a reply was written by another model, or with
 * another effort, than the reply before it. Each marker names the later reply, so that it can be
 * drawn above it.
 */
import { EFFORT_LEVEL_LABELS } from "@corvane/agent-contracts";
import { findChatModelOption } from "@corvane/page/models";
import type { ChatMessage } from "../../../session/chatMessage.ts";

/** Says between two replies that another model has written the second, or with another effort. */
export interface ModelChangeMarker {
  /** The reply before which it stands. */
  readonly messageId: string;
  readonly kind: "model" | "effort";
  readonly text: string;
  /** Of that reply. */
  readonly model: string;
}

export function buildModelChangeMarkers(messages: readonly ChatMessage[]): ModelChangeMarker[] {
  const markers: ModelChangeMarker[] = [];
  let last: { readonly model: string; readonly effort: string | undefined } | undefined;
  for (const { id: messageId, role, metadata } of messages) {
    // Messages of the user and replies without a model are passed over and leave `last` as it is,
    // so the comparison reaches across them.
    const { agentModel: model, agentEffort } = (role === "assistant" && metadata) || {};
    if (!model) continue;
    // An empty effort counts as none, so the two don't make a marker between them.
    const effort = agentEffort || undefined;
    // If both have changed, the model alone is told. The first reply has nothing before it and
    // gets no marker.
    if (last && last.model !== model) {
      const text = `Model changed: ${chatModelLabel(last.model)} → ${chatModelLabel(model)}`;
      markers.push({ messageId, kind: "model", text, model });
    } else if (last && last.effort !== effort) {
      const text = `Effort changed: ${effortMarkerLabel(last.effort)} → ${effortMarkerLabel(effort)}`;
      markers.push({ messageId, kind: "effort", text, model });
    }
    last = { model, effort };
  }
  return markers;
}

export const chatModelLabel = (id: string): string => findChatModelOption(id)?.label ?? id;

export function effortMarkerLabel(level: string | undefined): string {
  if (level === undefined) return "Default";
  return Object.hasOwn(EFFORT_LEVEL_LABELS, level)
    ? EFFORT_LEVEL_LABELS[level as keyof typeof EFFORT_LEVEL_LABELS]
    : level;
}
