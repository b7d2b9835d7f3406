/*
 * Brings a chat attachment, audio or MIDI, into the project as one committed change. A call
 * answers from an earlier commit if there is one; otherwise the file is resolved and checked, and
 * a plan is prepared outside the commit step. Inside it, the plan is applied to the project as it
 * is at that moment, and the receipt is turned into names and warnings. Track checks use the state
 * at the time of resolving, so they do not replace the planning against the newer state.
 */
import {
  type ChatAttachmentData,
  type ImportAttachmentInput,
  importAttachmentInputSchema,
} from "@corvane/agent-contracts";
import { countImport } from "@corvane/editors/media";
import type { ImportOpsBuilder } from "@corvane/page/project/edit";
import { type ChatAttachmentsClient, getChatAttachmentsClient } from "../../state/chatAttachmentsClient.ts";
import { defineClientTool, type ToolRunContext } from "../clientTool.ts";
import { mayDownloadInstruments } from "../edit/device/resolveAssignments.ts";
import { overfullTracks } from "../edit/overfullTracks.ts";
import { recordingsOutOfTime } from "../edit/recordingsOutOfTime.ts";
import { automationOfNewClips, retimedMusic } from "../edit/unaskedChanges.ts";
import type { ProjectToolPort } from "../ports/projectToolPort.ts";
import {
  type ReceiptOutcome,
  receiptEntityNames,
  replayCommittedToolMutation,
  stateAfterCommit,
} from "../results/receiptNames.ts";
import { compactReceiptToolResults } from "../results/resultFamilies.ts";
import { ImportAttachmentError } from "../results/toolError.ts";
import { throwIfToolCancelled } from "../toolCancellation.ts";
import { buildToolProjectState } from "../toolProjectState.ts";
import { attachmentImportBasis, attachmentTrackCheck } from "./attachments/importPlan.ts";
import { missingDrums } from "./attachments/missingDrums.ts";
import { planAudioAttachment } from "./attachments/planAudioAttachment.ts";
import { planMidiAttachment } from "./attachments/planMidiAttachment.ts";
import { type Acceptance, invalidInput, resolveToolAttachment } from "./attachments/resolveToolAttachment.ts";

export const importAttachmentToolEntry = defineClientTool<ReceiptOutcome>({
  tool: "import_attachment",
  // A call without input is parsed as an empty object, so the schema decides what is missing.
  run: (input, context) =>
    countImport(
      runImportAttachment(importAttachmentInputSchema.parse(input ?? {}), context, getChatAttachmentsClient()),
    ),
  results: compactReceiptToolResults,
});

export async function runImportAttachment(
  input: ImportAttachmentInput,
  context: ToolRunContext,
  client: ChatAttachmentsClient | null,
): Promise<ReceiptOutcome> {
  const { port, clientOpId, isCurrent, commit, onSideEffect } = context;
  // Comes before the attachment is resolved, so a repeated call neither loads the file nor adds
  // its music a second time.
  const earlier = await replayCommittedToolMutation(port, clientOpId);
  if (earlier) return earlier;

  const resolved = await resolveToolAttachment(context, client, input.attachmentId, acceptFor(input, port));
  if ("error" in resolved) throw new ImportAttachmentError(resolved.error);
  const { attachment, contentHash } = resolved;
  // Both planners give a function and not finished operations. The slow work on the file is done
  // here, and the operations are made only when the commit step has its turn.
  const plan =
    attachment.kind === "audio"
      ? planAudioAttachment(attachment, contentHash, input)
      : await planMidiAttachment(attachment, resolved, input, mayDownloadInstruments(context.clientContext));
  throwIfToolCancelled(isCurrent);

  const { trackId, ...outcome } = await commit(async () => {
    // The snapshot and the generation are read with no await between them, so the operations are
    // planned for the very state they are sent with.
    const snapshot = port.getSnapshot();
    const expectedWorkingGeneration = port.getWorkingGeneration();
    const before = buildToolProjectState(snapshot);
    const { builder, data, notices = [] } = plan(attachmentImportBasis(before, snapshot.trackId));
    // The last point at which a stop still leaves the project as it was.
    throwIfToolCancelled(isCurrent);
    const receipt = await port.applyProjectOperations({
      operations: builder.ops,
      expectedWorkingGeneration,
      ...(clientOpId && { clientOpId }),
    });
    // The project is read again after the commit, because several warnings compare the state
    // before the import with the one after it.
    const after = stateAfterCommit(port, before);
    const warnings = [
      ...notices,
      ...displacedClips(builder),
      ...overfullTracks(receipt, after),
      ...recordingsOutOfTime(before, after),
      ...retimedMusic(after, before),
      ...missingDrums(receipt, after),
      ...automationOfNewClips(receipt, after, before),
    ];
    // The data of the plan comes after the names from the receipt and wins where both have the
    // same key. Without warnings the key is left out altogether.
    const told = { ...receiptEntityNames(receipt, after, before), ...data, ...(warnings.length > 0 && { warnings }) };
    return { receipt, extras: told, trackId: builder.primary?.trackId };
  });
  // The track id was taken out of the outcome above, so it serves only the selection and is not
  // told to the agent. A stopped call keeps its import but does not move the user's selection.
  if (trackId && isCurrent()) onSideEffect({ type: "select_track", trackId });
  return outcome;
}

/** A file covers all of its length, also where the user has asked for a part of it. */
function displacedClips({ displaced: { replaced, cut } }: ImportOpsBuilder): string[] {
  // With "Bass" replaced and "Pad" cut, the sentence lists "Bass", a part of "Pad".
  const names = [...replaced.map((name) => `"${name}"`), ...cut.map((name) => `a part of "${name}"`)];
  return names.length > 0 ? [`It has taken the place of ${names.join(", ")}. Tell the user.`] : [];
}

/**
 * Gives the check that resolveToolAttachment is handed, so that an attachment which does not fit
 * the input is turned down before it is planned.
 */
const acceptFor =
  (input: ImportAttachmentInput, port: ProjectToolPort): Acceptance<ChatAttachmentData> =>
  (attachment) => {
    const { parts, layout, applyTiming } = input;
    // Compares with undefined, so a field that was set to false also counts as given and is
    // refused for audio.
    if (attachment.kind === "audio" && [parts, layout, applyTiming].some((field) => field !== undefined)) {
      const message = `${attachment.fileName} is audio, so it has no parts to choose and no timing to apply.`;
      return { error: invalidInput(message) };
    }
    // Reads the project when the check is called and not when it is made, so it sees the tracks as
    // they are then.
    const check = attachmentTrackCheck(attachment, input, buildToolProjectState(port.getSnapshot()));
    return "error" in check ? check : { accepted: attachment };
  };
