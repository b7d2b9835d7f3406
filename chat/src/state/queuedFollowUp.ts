import type { ChatAttachmentData } from "@corvane/agent-contracts";
import type { PointedAt } from "../session/chatMessage.ts";

/** "steer": goes into the running answer. "queue": is the next turn. */
export type FollowUpDelivery = "queue" | "steer";

/** What the user wrote while the agent was at work. A chat has one at a time. */
export interface QueuedFollowUp {
  readonly id: string;
  readonly projectId: string;
  readonly text: string;
  readonly attachments: readonly ChatAttachmentData[];
  readonly pointedAt?: readonly PointedAt[];
  readonly delivery: FollowUpDelivery;
  readonly queuedAt: number;
}

export const normalizeQueuedFollowUp = (followUp: QueuedFollowUp): QueuedFollowUp => ({
  ...followUp,
  delivery: followUp.delivery === "steer" ? "steer" : "queue",
  attachments: Array.isArray(followUp.attachments) ? followUp.attachments : [],
});

export const withFollowUpDelivery = (followUp: QueuedFollowUp, delivery: FollowUpDelivery): QueuedFollowUp => ({
  ...followUp,
  delivery,
});

export const isSendableFollowUp = ({ text, attachments }: QueuedFollowUp): boolean =>
  text.trim() !== "" || attachments.length > 0;
