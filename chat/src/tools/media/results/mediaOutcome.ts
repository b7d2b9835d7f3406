import type { MediaExportSummary } from "@corvane/agent";
import type { PublicMediaAudioAsset } from "@corvane/agent-contracts";
import type { ProjectMutationReceipt } from "@corvane/page/project/core";
import type { ReceiptEntityNames } from "../../results/receiptNames.ts";
import type { ToolError, ToolWarning } from "../../results/toolResultEnvelope.ts";

/** A clip that was imported or recorded, as the agent is told of it. */
export interface CommittedMediaClip {
  readonly trackName?: string;
  readonly clipName?: string;
  readonly startBeat?: number;
  /** Only for notes. */
  readonly noteCount?: number;
  /** Only for sound. */
  readonly asset?: PublicMediaAudioAsset;
  readonly warnings?: readonly ToolWarning[];
  readonly receipt: ProjectMutationReceipt;
  readonly extras: ReceiptEntityNames;
}

export type MediaActionOutcome =
  | { readonly status: "canceled"; readonly error: ToolError }
  /** An export that could not be undone says what it has left behind. */
  | { readonly status: "failure"; readonly error: ToolError; readonly export?: MediaExportSummary }
  | ({ readonly status: "success"; readonly kind: "clip" } & CommittedMediaClip)
  | {
      readonly status: "success";
      readonly kind: "export";
      readonly export: MediaExportSummary;
      readonly warnings?: readonly ToolWarning[];
    };

export const mediaActionCanceled = (
  message = "Media request canceled",
  code = "TOOL_CANCELED",
): Extract<MediaActionOutcome, { status: "canceled" }> => ({
  status: "canceled",
  error: { code, message, retryable: false },
});

export const mediaActionFailure = (
  code: string,
  message: string,
  retryable = true,
): Extract<MediaActionOutcome, { status: "failure" }> => ({ status: "failure", error: { code, message, retryable } });
